// The forwarding functions that change their arguments or choose where to go; forward_plain.cpp covers the others.
#include <cstdint>
#include <dlfcn.h>
#include <gtest/gtest.h>

struct Words { uint32_t word[18]; };

class Forward : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        void* layer = dlopen("layers/recorder/libzqr_kvl_thread.so", RTLD_NOW);  // below the build folder
        ASSERT_TRUE(layer) << dlerror();
        name = (const char**)dlsym(layer, "recorded_name");
        got = (Words*)dlsym(layer, "recorded_words");
    }

    // This program is linked with a thread layer, whose functions hide those that forward to it.
    static void call(const char* function, Words w)
    {
        static void* const library = dlopen("libzqr_r7v.so", RTLD_NOW);
        ((void (*)(Words))dlsym(library, (std::string("zqr_blas_") + function).c_str()))(w);
    }

    static inline const char** name;
    static inline Words* got;
};

TEST_F(Forward, BatchesPassAnExtraOne)
{
    Words w;
    for (int i = 0; i < 18; i++) w.word[i] = 100 + i;
    const auto check = [&](int at) {
        for (int i = 0; i < 18; i++) EXPECT_EQ(got->word[i], i < at ? 100u + i : i == at ? 1u : 99u + i) << *name << i;
    };
    call("dgemm_batch", w);
    check(15);
    call("dtrsm_batch", w);
    check(13);
}

TEST_F(Forward, DirectFormsPassSmallCallsToTheXFunction)
{
    struct Case {
        const char *function, *target;
        int flag_at, flag, first;  // positions from 1; `size` stands from position `first` on
        int size[3];
    };
    const Case cases[] = {
        {"sgemm_direct", "xsgemm", 14, 0, 3, {34, 34, 34}},
        {"sgemm_direct", "sgemm", 14, 0, 3, {35, 34, 34}},
        {"sgemm_direct", "xsgemm", 14, 1, 3, {1000, 1000, 1000}},
        {"sgemm_direct", "sgemm", 14, 2, 3, {1000, 1000, 1000}},
        {"sgemm_direct", "xsgemm", 14, 0, 3, {-1, -1, -1}},
        {"dgemm_direct", "xdgemm", 14, 0, 3, {60, 10, 10}},
        {"dgemm_direct", "dgemm", 14, 0, 3, {61, 10, 10}},
        {"dgemm_direct", "dgemm", 14, 0, 3, {50, 1, 5}},
        {"cgemm3m_direct", "xcgemm3m", 14, 0, 3, {8, 8, 1000}},
        {"cgemm3m_direct", "cgemm3m", 14, 0, 3, {9, 8, 9}},
        {"dsyrk_direct", "xdsyrk", 11, 0, 3, {22, 44}},
        {"dsyrk_direct", "dsyrk", 11, 0, 3, {22, 45}},
        {"ztrsm_direct", "xztrsm", 12, 0, 5, {32, 24}},
        {"ztrsm_direct", "ztrsm", 12, 0, 5, {32, 25}},
        {"daxpy_direct", "xdaxpy", 7, 0, 1, {1500}},
        {"daxpy_direct", "daxpy", 7, 0, 1, {1501}},
        {"ddot_direct", "xddot", 0, 0, 1, {1500}},
        {"ddot_direct", "ddot", 0, 0, 1, {1501}},
    };
    for (const Case& c : cases) {
        Words w = {};
        for (int i = 0; i < 18; i++) w.word[i] = 100 + i;
        for (int i = 0; i < 3; i++) w.word[c.first - 1 + i] = (uint32_t)&c.size[i];
        if (c.flag_at) w.word[c.flag_at - 1] = (uint32_t)&c.flag;
        call(c.function, w);
        EXPECT_STREQ(*name, c.target);
        const int words = !c.flag_at ? 5 : c.first == 1 ? 6 : c.flag_at;  // up to the first after the flag, if any
        for (int i = 0; i < words; i++) {
            EXPECT_EQ(got->word[i], w.word[i + (c.flag_at && i >= c.flag_at - 1)]) << *name << i;
        }
    }
}
