// Programs call from threads with small stacks.
#include "common/zqr.h"
#include <gtest/gtest.h>
#include <pthread.h>
#include <tuple>
#include <vector>
#include <zqr/blas.h>

using namespace zqr;

namespace {

// Bytes that body() touches of a stack.
template <class Body> size_t stack_used(Body body)
{
    constexpr size_t size = 256 << 10;
    // The fill value marks bytes that nobody has written. The extra 4096 bytes leave room to round
    // the start up to a page.
    std::vector<char> stack(size + 4096, 0x5a);
    char* start = (char*)(((uintptr_t)stack.data() + 4095) & -4096);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    // The thread gets size - 4096 bytes, that is 252 KiB; the filled page above them stays outside
    // its stack.
    pthread_attr_setstack(&attributes, start, size - 4096);
    pthread_t thread;
    // A lambda without captures converts to the plain function pointer that pthread_create wants.
    // body lives on the caller's stack, which is fine because the join comes before the return.
    const auto run = [](void* b) -> void* { return (*(Body*)b)(), nullptr; };
    if (pthread_create(&thread, &attributes, run, &body)) abort();
    pthread_join(thread, nullptr);
    // The stack grows downwards, so the bytes still untouched are counted from the low end in
    // steps of 64. If the first change shows at 100 KiB, the use is 252 - 100 = 152 KiB. Space
    // that is reserved but not written does not count.
    size_t untouched = 0;
    while (untouched < size && start[untouched] == 0x5a) untouched += 64;
    return size - 4096 - untouched;
}

// Serves as an argument of any precision.
struct Numbers {
    // The conversion reinterprets the floats and does not convert them; a pair of ones read as a
    // double is just another finite number.
    float* at;
    template <class T> operator T*() const { return (T*)at; }
};

TEST(Stack, StaysSmall)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the address sanitizer needs more";
#endif
    constexpr int ld = 200;
    // Four floats per element make room for ld x ld complex doubles of 16 bytes, the largest type.
    std::vector<float> ones(ld * ld * 4, 1), result = ones;
    const Numbers a{ones.data()}, c{result.data()};
    // An empty body shows what the thread itself needs, which is subtracted from each measurement.
    const size_t idle = stack_used([] {});
    for (const auto [m, n, k] : {std::tuple(100, 100, 100), {90, 4, 50}, {2, 90, 50}, {3, 200, 40}, {90, 90, 4}}) {
        // The copies m = m and so on are needed because lambdas could not capture structured
        // bindings directly before C++20.
        const auto check = [&, m = m, n = n, k = k](const char* name, auto body) {
            EXPECT_LT(stack_used(body) - idle, 64u << 10) << name << ' ' << m << 'x' << n << 'x' << k;
        };
// The macro expands inside the loop over shapes. t and t + 1 pass the two letters of one string. c
// is carried from call to call without a reset, since just the stack is measured.
#define GENERAL(l, T)                                                                                                \
        for (const char* t : {"NN", "NT", "TN", "TT", "CC"}) {                                                       \
            check(#l "gemm", [&] { zqr_blas_##l##gemm(t, t + 1, &m, &n, &k, a, a, &ld, a, &ld, a, c, &ld); });       \
            check(#l "gemmt", [&] { zqr_blas_##l##gemmt("U", t, t + 1, &m, &k, a, a, &ld, a, &ld, a, c, &ld); });    \
        }                                                                                                            \
        for (const char* t : {"N", "T"}) {                                                                           \
            check(#l "syrk", [&] { zqr_blas_##l##syrk("U", t, &m, &k, a, a, &ld, a, c, &ld); });                     \
            check(#l "syr2k", [&] { zqr_blas_##l##syr2k("L", t, &m, &k, a, a, &ld, a, &ld, a, c, &ld); });           \
            for (const char* side : {"L", "R"}) {                                                                    \
                check(#l "trsm", [&] { zqr_blas_##l##trsm(side, "U", t, "N", &m, &n, a, a, &ld, c, &ld); });         \
                check(#l "trmm", [&] { zqr_blas_##l##trmm(side, "L", t, "N", &m, &n, a, a, &ld, c, &ld); });         \
                check(#l "symm", [&] { zqr_blas_##l##symm(side, "U", &m, &n, a, a, &ld, a, &ld, a, c, &ld); });      \
            }                                                                                                        \
        }
#define HERMITIAN(l, T)                                                                                              \
        for (const char* t : {"N", "C"}) {                                                                           \
            check(#l "herk", [&] { zqr_blas_##l##herk("L", t, &m, &k, a, a, &ld, a, c, &ld); });                     \
            check(#l "her2k", [&] { zqr_blas_##l##her2k("U", t, &m, &k, a, a, &ld, a, &ld, a, c, &ld); });           \
        }
        ZQR_SDCZ(GENERAL) ZQR_CZ(HERMITIAN)
    }
}

} // namespace
