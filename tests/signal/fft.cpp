/*
 * Tests the power-of-two FFT functions of zqr/signal.h in double and float, from making a plan to
 * releasing it. Api<T> collects the C functions of one precision, so one typed test body serves
 * both. The transform tests compare a spectrum with a naive one, compare the call variants exactly
 * and go back to the input. The others pin down sizes, plans in the caller's memory, error codes
 * and failed allocations. memory::left and memory::held are shared state, so a test that lowers
 * left sets it back to INT_MAX.
 */
#include "tests/memory.h"
#include "spectra.h"
#include <zqr/signal.h>

#include <memory>

// The argument lists differ between interleaved, split and real data, so both pointer types are
// deduced from the initialiser.
template <class Data, class InPlace> struct Entry {
    Data transform;
    InPlace in_place;
};
// create allocates the plan itself, while sizes and place let the caller provide the memory. The
// functions return 0 or a negative error code.
struct Plan {
    int (*create)(zqr_fft_spec**, int order, int flag, int hint);
    int (*sizes)(int order, int flag, int hint, int* spec, int* init, int* buffer);
    int (*place)(zqr_fft_spec**, int order, int flag, int hint, void* memory, void* init);
    int (*buffer_size)(const zqr_fft_spec*, int*);
    int (*release)(zqr_fft_spec*);
};

// The functions of one precision.
template <class T> struct Api;
// The order of the names has to follow the members of Plan, which is initialised by position.
#define PLAN(kind)                                                                                                 \
    {zqr_dft_r7v_rvosFFTInitAlloc_##kind, zqr_dft_r7v_rvosFFTGetSize_##kind, zqr_dft_r7v_rvosFFTInit_##kind,       \
        zqr_dft_r7v_rvosFFTGetBufSize_##kind, zqr_dft_r7v_rvosFFTFree_##kind}
#define ENTRY(name) {zqr_dft_r7v_rvosFFT##name, zqr_dft_r7v_rvosFFT##name##_I}
#define API(T, bits)                                                                          \
    template <> struct Api<T> {                                                               \
        static constexpr Plan complex = PLAN(C_##bits##fc), split = PLAN(C_##bits##f), real = PLAN(R_##bits##f); \
        static constexpr Entry forward = ENTRY(Fwd_CToC_##bits##fc), inverse = ENTRY(Inv_CToC_##bits##fc);       \
        static constexpr Entry split_forward = ENTRY(Fwd_CToC_##bits##f), split_inverse = ENTRY(Inv_CToC_##bits##f); \
        static constexpr Entry to_perm = ENTRY(Fwd_RToPerm_##bits##f), from_perm = ENTRY(Inv_PermToR_##bits##f); \
        static constexpr Entry to_pack = ENTRY(Fwd_RToPack_##bits##f), from_pack = ENTRY(Inv_PackToR_##bits##f); \
        static constexpr Entry to_ccs = ENTRY(Fwd_RToCCS_##bits##f), from_ccs = ENTRY(Inv_CCSToR_##bits##f);     \
    };
API(double, 64)
API(float, 32)

template <class T> class Fft : public Spectra<T> {
protected:
    // A naive sum takes n steps per bin, too slow for every bin of a long transform. For n = 1024
    // the step is 1024 / 8 + 3 = 131, and 0, 131, ... 917 are eight bins.
    static int step_for(int n) { return n > 512 ? n / 8 + 3 : 1; }
};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Fft, Precisions);

// Up to the last that stays in the cache, the first beyond, and the first whose numbers are reversed in tiles.
template <class T> static vector<int> orders()
{
    vector<int> orders(12);
    for (int i = 0; i < 12; i++) orders[i] = i;
    for (int i = 0; i < 3; i++) orders.push_back((sizeof(T) == 8 ? 16 : 17) + i);
    return orders;
}

// In place and not, at any address, scaled by either direction, with the caller's buffer and without.
TYPED_TEST(Fft, Complex)
{
    using A = Api<TypeParam>;
    using Z = std::complex<TypeParam>;
    for (const int order : orders<TypeParam>()) {
        const int n = 1 << order, step = this->step_for(n);
        const auto x = this->complex_numbers(n);
        const auto want = this->naive(x, step);
        zqr_fft_spec* spec;
        // Flag 1 divides the forward transform by n and leaves the inverse unscaled. So y * n is
        // compared with want, and the inverse returns x without a factor.
        ASSERT_EQ(A::complex.create(&spec, order, 1, 0), 0);
        int size;
        ASSERT_EQ(A::complex.buffer_size(spec, &size), 0);
        // Some orders need no buffer; size is then 0 and null is passed.
        const std::unique_ptr<char[]> buffer(size ? new char[size] : nullptr);
        vector<TypeParam> memory(2 * n + 1);
        const auto shifted = (Z*)(memory.data() + 1);

        vector<Z> y(n), z = x;
        ASSERT_EQ(A::forward.transform(x.data(), y.data(), spec, buffer.get()), 0);
        ASSERT_EQ(A::forward.transform(x.data(), shifted, spec, nullptr), 0);
        ASSERT_EQ(A::forward.in_place(z.data(), spec, nullptr), 0);
        // Exact equality: neither the address nor the buffer nor working in place may change the
        // rounding.
        EXPECT_EQ(y, z) << order;
        EXPECT_TRUE(std::equal(y.begin(), y.end(), shifted)) << order;
        this->expect(want, [&](int k) { return Complex(y[k]) * double(n); }, "forward, divided by the length", step);

        ASSERT_EQ(A::inverse.in_place(shifted, spec, buffer.get()), 0);
        ASSERT_EQ(A::inverse.in_place(z.data(), spec, nullptr), 0);
        ASSERT_EQ(A::inverse.transform(y.data(), y.data(), spec, nullptr), 0);
        EXPECT_EQ(y, z) << order;
        EXPECT_TRUE(std::equal(y.begin(), y.end(), shifted)) << order;
        this->expect({x.begin(), x.end()}, [&](int k) { return y[k]; }, "there and back");
        EXPECT_EQ(A::complex.release(spec), 0);
    }
}

// The inverse transform is that of the conjugates, to the last bit.
TYPED_TEST(Fft, SplitComplex)
{
    using A = Api<TypeParam>;
    for (const int order : orders<TypeParam>()) {
        const int n = 1 << order, step = this->step_for(n);
        const auto x = this->complex_numbers(n);
        const auto want = this->naive(x, step);
        vector<TypeParam> re(n), im(n), y_re(n), y_im(n), conjugate(n);
        // With the same factor in both directions, inverse(conj(x)) = conj(forward(x)). The real
        // part of conj(x) is re itself.
        for (int k = 0; k < n; k++) re[k] = x[k].real(), im[k] = x[k].imag(), conjugate[k] = -im[k];
        zqr_fft_spec* spec;
        // Flag 4 divides by sqrt(n) in either direction, so there and back together divide by n.
        ASSERT_EQ(A::split.create(&spec, order, 4, 0), 0);
        ASSERT_EQ(A::split_forward.transform(re.data(), im.data(), y_re.data(), y_im.data(), spec, nullptr), 0);
        const double root = std::sqrt(n);
        this->expect(want, [&](int k) { return Complex(y_re[k], y_im[k]) * root; }, "split", step);

        auto z_re = re;  // one part in place, the other not
        vector<TypeParam> z_im(n);
        ASSERT_EQ(
            A::split_inverse.transform(z_re.data(), conjugate.data(), z_re.data(), z_im.data(), spec, nullptr), 0);
        // Conjugates the result, which then has to equal the forward spectrum exactly.
        for (auto& t : z_im) t = -t;
        EXPECT_EQ(y_re, z_re) << order;
        EXPECT_EQ(y_im, z_im) << order;

        ASSERT_EQ(A::split_inverse.in_place(y_re.data(), y_im.data(), spec, nullptr), 0);
        this->expect({x.begin(), x.end()}, [&](int k) { return Complex(y_re[k], y_im[k]); }, "split, there and back");
        EXPECT_EQ(A::split.release(spec), 0);
    }
}

// All three orders of the spectrum. Nothing behind it is touched.
TYPED_TEST(Fft, Real)
{
    using A = Api<TypeParam>;
    using T = TypeParam;
    for (const int order : orders<TypeParam>()) {
        const int n = 1 << order, step = this->step_for(n);
        const auto x = this->numbers(n);
        auto want = this->naive({x.begin(), x.end()}, step);
        // For real input, bin n - k is the conjugate of bin k, so bins 0 to n / 2 are enough. For
        // n = 1 that is bin 0 alone.
        want.resize(n / 2 + 1);
        zqr_fft_spec* spec;
        // Flag 2 leaves the forward transform unscaled and divides the inverse by n.
        ASSERT_EQ(A::real.create(&spec, order, 2, 0), 0);
        // size is how many numbers the format takes, and place(k) is the index of the real part of
        // bin k. The longest format takes n + 2, so n + 3 leaves a 7 behind it.
        const auto check = [&](auto to, auto from, int size, auto place, const char* what) {
            vector<T> y(x), z(n + 3, 7), back(n);
            y.resize(n + 3, 7);
            ASSERT_EQ(to.in_place(y.data(), spec, nullptr), 0);
            ASSERT_EQ(to.transform(x.data(), z.data(), spec, nullptr), 0);
            EXPECT_EQ(y, z) << what << ", order " << order;
            EXPECT_EQ(z[size], 7) << what << ", order " << order;
            // Bins 0 and n / 2 are real. Perm and pack store no imaginary part for them, so none
            // is read.
            const auto bin = [&](int k) { return Complex(z[place(k)], k == 0 || 2 * k == n ? 0 : z[place(k) + 1]); };
            this->expect(want, bin, what, step);
            // True for ccs alone, which stores the zero imaginary part of bin 0 at z[1]. The
            // inverse has to ignore what stands there.
            if (size > n) {
                EXPECT_EQ(z[1], 0);
                z[1] = 5;  // not a part of the spectrum
            }
            ASSERT_EQ(from.transform(z.data(), back.data(), spec, nullptr), 0);
            ASSERT_EQ(from.in_place(z.data(), spec, nullptr), 0);
            EXPECT_TRUE(std::equal(back.begin(), back.end(), z.begin()));
            this->expect({x.begin(), x.end()}, [&](int k) { return back[k]; }, "real, there and back");
        };
        // For n = 8 the order is R0 R4 R1 I1 R2 I2 R3 I3: bin n / 2 takes the free place behind
        // bin 0.
        check(A::to_perm, A::from_perm, n, [&](int k) { return k == 0 ? 0 : 2 * k == n ? 1 : 2 * k; }, "perm");
        // For n = 8 the order is R0 R1 I1 R2 I2 R3 I3 R4, so bin 4 is at 7.
        check(A::to_pack, A::from_pack, n, [&](int k) { return k == 0 ? 0 : 2 * k - 1; }, "pack");
        // The size is n + 2, 10 for n = 8, except that n = 1 has one bin and gives 2.
        check(A::to_ccs, A::from_ccs, n / 2 * 2 + 2, [&](int k) { return 2 * k; }, "ccs");
        EXPECT_EQ(A::real.release(spec), 0);
    }
}

// ---- Plans

struct Sizes {
    Plan plan;
    int order, spec, init, buffer;
};
TEST(FftPlan, Sizes)
{
    constexpr auto c64 = Api<double>::complex, r64 = Api<double>::real, c32 = Api<float>::complex,
                   r32 = Api<float>::real;
    // A real transform asks for the buffer of a complex one of half the length: real order 7 and
    // complex order 6 both give 1088 bytes in double and 576 in float. The largest term, 8 * 2^27
    // = 2^30, still fits an int.
    const Sizes all[] = {{c64, 0, 156, 0, 0}, {c64, 6, 1408, 0, 1088}, {c64, 11, 35136, 4224, 32832},
        {c32, 5, 152, 0, 0}, {c32, 6, 896, 0, 576}, {c32, 11, 18752, 2176, 16448}, {r64, 5, 156, 0, 0},
        {r64, 6, 704, 0, 0}, {r64, 7, 2432, 0, 1088}, {r64, 11, 34112, 4224, 16448}, {r32, 4, 152, 0, 0},
        {r32, 5, 320, 0, 0}, {r32, 6, 448, 0, 0}, {r32, 7, 1408, 0, 576},
        {c64, 17, 8 * (1 << 17) + 16 * (1 << 11) + 64 + (1 << 17) + 64 + 192, (1 << 18) + 128, 32768 + 64},
        {c64, 24, 8 * (1 << 24) + 16 * (1 << 16) + 64 + (1 << 16) + 1088 + 192, (1 << 25) + 128, 1048576 + 64},
        {c64, 27, 8 * (1 << 27) + 8 * (1 << 19) + 16 * (1 << 13) + 64 + (1 << 19) + 1088 + 192, (1 << 28) + 128,
            131072 + 64},
        {c32, 28, 4 * (1 << 28) + 4 * (1 << 20) + 8 * (1 << 14) + 64 + (1 << 18) + 4160 + 192, (1 << 28) + 128,
            131072 + 64}};
    for (const Sizes& want : all) {
        int spec, init, buffer;
        ASSERT_EQ(want.plan.sizes(want.order, 8, 0, &spec, &init, &buffer), 0);
        EXPECT_EQ(spec, want.spec) << want.order;
        EXPECT_EQ(init, want.init) << want.order;
        EXPECT_EQ(buffer, want.buffer) << want.order;
    }
}

// Tables end inside the memory that was asked for, at whatever address it is.
TYPED_TEST(Fft, PlanInTheCallersMemory)
{
    using A = Api<TypeParam>;
    for (const int order : {3, 6, 7, 11, 17, 18, 19, 20})
        for (const int shift : {0, 4}) {
            int spec_size, init_size, buffer_size;
            ASSERT_EQ(A::real.sizes(order, 8, 0, &spec_size, &init_size, &buffer_size), 0);
            // Exactly size bytes remain behind the shift, so a table that is too long leaves the
            // block.
            const auto block = [&](int size) { return std::unique_ptr<char[]>(new char[size + shift]); };
            const auto memory = block(spec_size), buffer = block(buffer_size);
            auto init = block(init_size);
            zqr_fft_spec* spec = nullptr;
            ASSERT_EQ(
                A::real.place(&spec, order, 8, 0, memory.get() + shift, init_size ? init.get() + shift : nullptr), 0);
            EXPECT_EQ((uintptr_t)spec % 64, 0u);
            // The init memory serves place alone; the transform below has to work after it is
            // freed.
            init.reset();
            vector<TypeParam> x(1 << order);
            // A single 1 at index 1 has the spectrum exp(-i * angle * k). Perm keeps bin 1 at x[2]
            // and x[3], which for order 3 are 0.7071 and -0.7071.
            x[1] = 1;
            ASSERT_EQ(A::to_perm.in_place(x.data(), spec, buffer.get() + shift), 0);
            const double angle = 2 * std::numbers::pi / x.size();
            EXPECT_NEAR(x[2], std::cos(angle), 1e-6);
            EXPECT_NEAR(x[3], -std::sin(angle), 1e-6);
            EXPECT_EQ(A::real.release(spec), 0);
            // The memory still belongs to the test, so the released plan can be looked at again
            // and has to be recognised as invalid.
            EXPECT_EQ(A::real.release(spec), -17);
        }
}

TYPED_TEST(Fft, Refusals)
{
    using A = Api<TypeParam>;
    const int largest = this->d ? 27 : 28;
    zqr_fft_spec* spec = nullptr;
    int size[3] = {7, 7, 7};
    char memory[300];
    // Flags 1, 2, 4 and 8 are accepted one at a time; 3 would be two at once.
    for (const int flag : {0, 3, 16}) {
        EXPECT_EQ(A::complex.create(&spec, 3, flag, 0), -16);
        EXPECT_EQ(A::complex.place(&spec, 3, flag, 0, memory, nullptr), -16);
        EXPECT_EQ(A::complex.sizes(3, flag, 0, size, size + 1, size + 2), -16);
    }
    for (const int order : {-1, largest + 1, 30, 31, INT_MIN}) {
        EXPECT_EQ(A::complex.create(&spec, order, 8, 0), -15);
        EXPECT_EQ(A::complex.place(&spec, order, 8, 0, memory, nullptr), -15);
        EXPECT_EQ(A::complex.sizes(order, 8, 0, size, size + 1, size + 2), -15);
    }
    EXPECT_EQ(A::complex.create(nullptr, 3, 8, 0), -8);
    EXPECT_EQ(A::complex.place(&spec, 3, 8, 0, nullptr, nullptr), -8);
    // Order 11 needs init memory, so null is refused. That has to happen before anything is
    // written, as 300 bytes are too few for this plan.
    EXPECT_EQ(A::complex.place(&spec, 11, 8, 0, memory, nullptr), -8);
    EXPECT_EQ(A::complex.sizes(3, 8, 0, size, nullptr, size + 2), -8);
    EXPECT_EQ(spec, nullptr);
    // A refused call writes nothing, not even through its valid pointers.
    EXPECT_EQ(size[0], 7);
    // A real transform works with half the length, so one order more is accepted. This call fills
    // size and has to come after the check for 7.
    EXPECT_EQ(A::real.sizes(largest + 1, 8, 0, size, size + 1, size + 2), 0);

    ASSERT_EQ(A::split.create(&spec, 6, 8, 0), 0);
    TypeParam x[128] = {};
    // The kind of plan is checked before the data: the result is -17 although the data is null
    // too.
    EXPECT_EQ(A::forward.in_place(nullptr, spec, nullptr), -17);
    EXPECT_EQ(A::forward.in_place(x, nullptr, nullptr), -8);
    EXPECT_EQ(A::to_ccs.transform(x, x, spec, nullptr), -17);
    EXPECT_EQ(A::split_forward.transform(x, x, x, nullptr, spec, nullptr), -8);
    EXPECT_EQ(A::complex.release(spec), -17);
    EXPECT_EQ(A::real.buffer_size(spec, size), -17);
    EXPECT_EQ(A::split.buffer_size(spec, nullptr), -8);
    // Without a caller's buffer, order 6 has to allocate one, and the failure comes back as -9.
    memory::left = 0;
    EXPECT_EQ(A::split_forward.in_place(x, x + 64, spec, nullptr), -9);
    memory::left = INT_MAX;
    EXPECT_EQ(A::split.release(spec), 0);
    EXPECT_EQ(A::split.release(nullptr), -8);
}

TYPED_TEST(Fft, OutOfMemory)
{
    using A = Api<TypeParam>;
    const int before = memory::held;
    zqr_fft_spec* spec = nullptr;
    // create fails with 0 or 1 allocations left and succeeds with 2, where the loop ends. left is
    // copied first because the call may use it up.
    for (memory::left = 0; memory::left < 2;) {
        const int left = memory::left;
        EXPECT_EQ(A::real.create(&spec, 12, 8, 0), -9);
        EXPECT_EQ(spec, nullptr);
        EXPECT_EQ(memory::held, before);
        memory::left = left + 1;
    }
    EXPECT_EQ(A::real.create(&spec, 12, 8, 0), 0);
    memory::left = INT_MAX;
    // Of the two allocations one remains after create, and release gives it back.
    EXPECT_EQ(memory::held, before + 1);
    EXPECT_EQ(A::real.release(spec), 0);
    EXPECT_EQ(memory::held, before);
}
