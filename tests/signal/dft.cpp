/*
 * Compares the discrete Fourier transforms, in double and float, with direct sums and with each
 * other. A typical test creates a plan, transforms, wraps the output in a lambda that finds bin k,
 * hands it to expect together with the sums from naive, and frees the plan. A null work buffer
 * makes the transform get memory of its own where it needs some. Later tests call inner passes and
 * drivers under their exported names. Tests that limit memory::left must set it back to INT_MAX,
 * since the counter is shared.
 */
#include "signal/dft/plan.h"
#include "tests/memory.h"
#include "spectra.h"
#include <zqr/signal.h>

// The functions of one precision.
template <class T> struct Api;
// Joins the names of one kind of plan: PLAN(split, rvosDFT, C_64f) gives split_init, split_buffer
// and split_free. A plan must be freed by the function of its own kind; complex_free refuses a
// split plan.
#define PLAN(member, name, kind)                                                \
    static constexpr auto member##_init = zqr_dft_r7v_##name##InitAlloc_##kind; \
    static constexpr auto member##_buffer = zqr_dft_r7v_##name##GetBufSize_##kind; \
    static constexpr auto member##_free = zqr_dft_r7v_##name##Free_##kind;
#define API(T, bits)                                                                  \
    template <> struct Api<T> {                                                       \
        PLAN(complex, rvosDFT, C_##bits##fc)                                          \
        PLAN(split, rvosDFT, C_##bits##f)                                             \
        PLAN(real, rvosDFT, R_##bits##f)                                              \
        PLAN(reversed, rvosDFTOutOrd, C_##bits##fc)                                   \
        static constexpr auto complex_sizes = zqr_dft_r7v_rvosDFTGetSize_C_##bits##fc; \
        static constexpr auto complex_place = zqr_dft_r7v_rvosDFTInit_C_##bits##fc;   \
        static constexpr auto real_sizes = zqr_dft_r7v_rvosDFTGetSize_R_##bits##f;    \
        static constexpr auto real_place = zqr_dft_r7v_rvosDFTInit_R_##bits##f;       \
        static constexpr auto to_perm = zqr_dft_r7v_rvosDFTFwd_RToPerm_##bits##f;     \
        static constexpr auto to_pack = zqr_dft_r7v_rvosDFTFwd_RToPack_##bits##f;     \
        static constexpr auto to_ccs = zqr_dft_r7v_rvosDFTFwd_RToCCS_##bits##f;       \
        static constexpr auto from_perm = zqr_dft_r7v_rvosDFTInv_PermToR_##bits##f;   \
        static constexpr auto from_pack = zqr_dft_r7v_rvosDFTInv_PackToR_##bits##f;   \
        static constexpr auto from_ccs = zqr_dft_r7v_rvosDFTInv_CCSToR_##bits##f;     \
        static constexpr auto forward = zqr_dft_r7v_rvosDFTFwd_CToC_##bits##fc;       \
        static constexpr auto inverse = zqr_dft_r7v_rvosDFTInv_CToC_##bits##fc;       \
        static constexpr auto split_forward = zqr_dft_r7v_rvosDFTFwd_CToC_##bits##f;  \
        static constexpr auto split_inverse = zqr_dft_r7v_rvosDFTInv_CToC_##bits##f;  \
        static constexpr auto reversed_forward = zqr_dft_r7v_rvosDFTOutOrdFwd_CToC_##bits##fc; \
        static constexpr auto reversed_inverse = zqr_dft_r7v_rvosDFTOutOrdInv_CToC_##bits##fc; \
    };
API(double, 64)
API(float, 32)

template <class T> class Dft : public Spectra<T> {
protected:
    using A = Api<T>;
};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Dft, Precisions);

// Every length with a kernel, powers of two, products of two codelets and of one with longer lines, products of small
// factors run level by level and depth first, direct sums, convolutions of a longer length and of a prime less one.
static vector<int> lengths()
{
    vector<int> n = {45, 47, 48, 53, 60, 64, 81, 89, 90, 91, 94, 97, 100, 107, 133, 178, 194, 210, 298, 323, 500, 506,
        596, 667, 720, 729, 867, 924, 1000, 1001, 1024, 1155, 1536, 1763, 1768, 2001, 2018, 2048, 2100, 2584};
    for (int k = 1; k <= 40; k++) n.push_back(k);
    return n;
}

TYPED_TEST(Dft, ComplexOfAnyLength)
{
    using A = typename TestFixture::A;
    for (const int n : lengths()) {
        const auto x = this->complex_numbers(n);
        const auto want = this->naive(x);
        auto y = x;
        zqr_dft_spec* spec;
        // The third argument sets the scaling, as the tests here use it: 1 divides the forward
        // transform by n, 2 the inverse, 4 the forward one by sqrt(n), and 8 neither.
        ASSERT_EQ(A::complex_init(&spec, n, 1, 0), 0) << n;
        ASSERT_EQ(A::inverse(x.data(), y.data(), spec, nullptr), 0);
        // The inverse differs from the forward transform by the sign of the exponent, so bin k of
        // the one is bin n - k of the other. The modulo maps k = 0 to 0.
        this->expect(want, [&](int k) { return y[(n - k) % n]; }, "inverse");
        y = x;
        ASSERT_EQ(A::forward(y.data(), y.data(), spec, nullptr), 0);
        for (auto& t : y) t *= n;
        this->expect(want, [&](int k) { return y[k]; }, "forward in place, divided by the length");

        // The caller's buffer and data as badly aligned as they may be.
        int size;
        ASSERT_EQ(A::complex_buffer(spec, &size), 0);
        vector<char> buffer(size);
        vector<TypeParam> shifted(2 * n + 1);
        const auto out = (std::complex<TypeParam>*)(shifted.data() + 1);
        ASSERT_EQ(A::inverse(x.data(), out, spec, size ? buffer.data() : nullptr), 0);
        this->expect(want, [&](int k) { return out[(n - k) % n]; }, "inverse with a buffer");
        ASSERT_EQ(A::complex_free(spec), 0);
    }
}

TYPED_TEST(Dft, SplitComplexOfAnyLength)
{
    using A = typename TestFixture::A;
    using T = TypeParam;
    for (const int n : lengths()) {
        const auto x = this->complex_numbers(n);
        const auto want = this->naive(x);
        vector<T> re(n), im(n), y_re(n), y_im(n);
        for (int k = 0; k < n; k++) re[k] = x[k].real(), im[k] = x[k].imag();
        zqr_dft_spec* spec;
        ASSERT_EQ(A::split_init(&spec, n, 4, 0), 0) << n;
        ASSERT_EQ(A::split_forward(re.data(), im.data(), y_re.data(), y_im.data(), spec, nullptr), 0);
        const T root = std::sqrt(T(n));
        // The plan divided by sqrt(n); multiplying here brings the result back to the plain sum.
        this->expect(want, [&](int k) { return Complex(y_re[k] * root, y_im[k] * root); }, "split forward");
        ASSERT_EQ(A::split_free(spec), 0);

        // In place with the arrays exchanged.
        ASSERT_EQ(A::split_init(&spec, n, 8, 0), 0);
        // The real result goes to im and the imaginary one to re, so input and output overlap
        // crosswise; the lambda below reads them in that exchanged order.
        ASSERT_EQ(A::split_inverse(re.data(), im.data(), im.data(), re.data(), spec, nullptr), 0);
        this->expect(want, [&](int k) { return Complex(im[(n - k) % n], re[(n - k) % n]); }, "split inverse");
        ASSERT_EQ(A::split_free(spec), 0);
    }
}

// Lengths that no longer fit into the cache take their input apart first.
TYPED_TEST(Dft, LongComplex)
{
    using A = typename TestFixture::A;
    using T = TypeParam;
    for (const int n : {8192, 10007, 10858, 32768, 33957, 40420, 278528}) {
        // Both naive and expect get this step, so that they agree on the bins it picks. A direct
        // sum costs n products for one bin, which is too slow for the full spectrum at such
        // lengths.
        const int step = n / 13;
        auto x = this->complex_numbers(n), y = x;
        const auto want = this->naive(x, step);
        vector<T> re(n), im(n);
        for (int k = 0; k < n; k++) re[k] = x[k].real(), im[k] = x[k].imag();
        zqr_dft_spec *spec, *split;
        ASSERT_EQ(A::complex_init(&spec, n, 8, 0), 0);
        ASSERT_EQ(A::split_init(&split, n, 8, 0), 0);
        ASSERT_EQ(A::forward(x.data(), y.data(), spec, nullptr), 0);
        // Runs second, because it overwrites x. The two results must be equal exactly, not just
        // close.
        ASSERT_EQ(A::forward(x.data(), x.data(), spec, nullptr), 0);
        EXPECT_EQ(x, y) << "in place, length " << n;
        this->expect(want, [&](int k) { return y[k]; }, "long", step);
        ASSERT_EQ(A::split_forward(re.data(), im.data(), re.data(), im.data(), split, nullptr), 0);
        this->expect(want, [&](int k) { return Complex(re[k], im[k]); }, "long split", step);
        A::complex_free(spec);
        A::split_free(split);
    }
}

// All three orders, there and back, in place and not. Nothing behind the spectrum is touched.
TYPED_TEST(Dft, RealOfAnyLength)
{
    using A = typename TestFixture::A;
    using T = TypeParam;
    auto all = lengths();
    for (const int n : {63, 75, 105, 169, 243, 257, 315, 1309, 2187}) all.push_back(n);
    for (const int n : all) {
        const auto x = this->numbers(n);
        auto want = this->naive({x.begin(), x.end()});
        // For real input bin n - k is the conjugate of bin k, so bins 0 to n / 2 say everything.
        want.resize(n / 2 + 1);
        const bool even = n % 2 == 0;
        zqr_dft_spec* spec;
        ASSERT_EQ(A::real_init(&spec, n, 2, 0), 0) << n;
        // Runs one storage order both ways. size is how many numbers the order writes, and
        // place(k) is where the real part of bin k lies, with the imaginary part right behind it.
        const auto check = [&](auto to, auto from, int size, auto place, const char* what) {
            // Sevens fill the three places past n. The longest order takes n + 2 numbers for even
            // n, which still leaves a seven at index size. Comparing y with z as a whole covers
            // the places behind as well.
            vector<T> y(x), z(n + 3, 7);
            y.resize(n + 3, 7);
            ASSERT_EQ(to(y.data(), y.data(), spec, nullptr), 0);
            ASSERT_EQ(to(x.data(), z.data(), spec, nullptr), 0);
            EXPECT_EQ(y, z) << what << ", length " << n << ", in place";
            EXPECT_EQ(z[size], 7) << what << ", length " << n;
            // The imaginary parts of bins 0 and n / 2 are zero for real input, and two of the
            // orders have no place for them.
            const auto bin = [&](int k) { return Complex(z[place(k)], k == 0 || 2 * k == n ? 0 : z[place(k) + 1]); };
            this->expect(want, bin, what);
            ASSERT_EQ(from(z.data(), y.data(), spec, nullptr), 0);
            ASSERT_EQ(from(z.data(), z.data(), spec, nullptr), 0);
            this->expect({x.begin(), x.end()}, [&](int k) { return y[k]; }, "real inverse");
            this->expect({x.begin(), x.end()}, [&](int k) { return z[k]; }, "real inverse in place");
        };
        // For n = 6 this order is R0 R3 R1 I1 R2 I2: bin 3 has only a real part, which takes the
        // place of the missing I0. For n = 5 it is R0 R1 I1 R2 I2.
        check(A::to_perm, A::from_perm, n, [&](int k) { return k == 0 ? 0 : 2 * k == n ? 1 : 2 * k - !even; }, "perm");
        // For n = 6: R0 R1 I1 R2 I2 R3. With odd n this is the same as the order above.
        check(A::to_pack, A::from_pack, n, [&](int k) { return k == 0 ? 0 : 2 * k - 1; }, "pack");
        // Whole pairs from bin 0 on, so n = 6 takes 8 numbers and n = 5 takes 6.
        check(A::to_ccs, A::from_ccs, n / 2 * 2 + 2, [&](int k) { return 2 * k; }, "ccs");
        ASSERT_EQ(A::real_free(spec), 0);
    }
}

// Rounding errors that all numbers share would add up. The spectrum of a pulse is flat.
TYPED_TEST(Dft, SumsOfManyReals)
{
    using A = typename TestFixture::A;
    using T = TypeParam;
    for (const int n : {65521, 100003}) {
        vector<T> x(n), y(n), flat(n);
        double sum = 0;
        // The samples are multiples of 1 / 32768 from -1 to below 1, which float holds exactly, so
        // sum is the true sum with no rounding error.
        for (T& sample : x) sum += sample = int(this->random() % 65536) / 32768. - 1;
        // Both lengths are odd, so index 0 and the odd ones are the real parts. They become 1 and
        // the imaginary parts 0. The undivided inverse of that is n at index 0 and zero elsewhere.
        for (int k = 0; k < n; k++) flat[k] = k == 0 || k % 2;
        vector<Complex> pulse(n);
        pulse[0] = n;
        zqr_dft_spec* spec;
        ASSERT_EQ(A::real_init(&spec, n, 8, 0), 0);
        ASSERT_EQ(A::to_perm(x.data(), y.data(), spec, nullptr), 0);
        EXPECT_NEAR(y[0], sum, (this->d ? 1e-15 : 5e-7) * std::sqrt(n)) << n;
        ASSERT_EQ(A::from_perm(flat.data(), y.data(), spec, nullptr), 0);
        this->expect(pulse, [&](int k) { return y[k]; }, "pulse");
        EXPECT_EQ(A::real_free(spec), 0);
    }
}

// Memory of the size asked for and no more, as badly aligned as it may be. Nothing is written behind it.
class Given {
    static constexpr char untouched = 7;
    vector<char> memory;
    const int size;

public:
    explicit Given(int size) : memory(size + 256, untouched), size(size) {}
    // Rounds the start up to a multiple of 64 and adds 4, so the address is 4 past a boundary of
    // 64. That skips at most 67 of the 256 extra bytes and leaves at least 189 as a guard behind
    // the memory. A size of 0 gives null.
    char* get() { return size ? memory.data() + (-(uintptr_t)memory.data() & 63) + 4 : nullptr; }
    bool is_intact()
    {
        return !size || std::all_of(get() + size, &memory.back() + 1, [](char c) { return c == untouched; });
    }
};

TYPED_TEST(Dft, PlanInTheCallersMemory)
{
    using A = typename TestFixture::A;
    for (const int n : {5, 17, 18, 32, 97, 100, 133, 274, 323, 548, 1024, 1155, 2018})
        for (const bool real : {false, true}) {
            int spec_size, init_size, buffer_size;
            // Three sizes come back: the plan itself, memory needed while the plan is built, and
            // the work buffer of the transforms.
            ASSERT_EQ((real ? A::real_sizes : A::complex_sizes)(n, 8, 0, &spec_size, &init_size, &buffer_size), 0);
            Given spec(spec_size), init(init_size), buffer(buffer_size);
            const auto handle = (zqr_dft_spec*)spec.get();
            ASSERT_EQ((real ? A::real_place : A::complex_place)(n, 8, 0, handle, init.get()), 0);
            auto x = this->complex_numbers(n);
            if (real) for (auto& z : x) z = z.real();
            auto want = this->naive(x);
            if (real) {
                vector<TypeParam> y;
                for (const auto& z : x) y.push_back(z.real());
                ASSERT_EQ(A::to_perm(y.data(), y.data(), handle, buffer.get()), 0);
                // Keeps the bins below n / 2. For even n that leaves out bin n / 2, whose single
                // number lies at index 1 and does not fit the formula of the lambda.
                want.resize((n + 1) / 2);
                const auto bin = [&](int k) { return k ? Complex(y[2 * k - n % 2], y[2 * k + 1 - n % 2]) : y[0]; };
                this->expect(want, bin, "placed real plan");
            }
            else {
                ASSERT_EQ(A::forward(x.data(), x.data(), handle, buffer.get()), 0);
                this->expect(want, [&](int k) { return x[k]; }, "placed plan");
            }
            EXPECT_TRUE(spec.is_intact() && init.is_intact() && buffer.is_intact()) << n << (real ? " real" : "");
        }
}

// Callers may know them from elsewhere, and give no more.
TEST(DftPlan, Sizes)
{
    const struct { int length, spec, init, buffer; } plans[] = {{5, 640, 0, 0}, {18, 1024, 384, 512}};
    for (const auto& p : plans) {
        int spec, init, buffer;
        ASSERT_EQ(zqr_dft_r7v_rvosDFTGetSize_C_64fc(p.length, 8, 0, &spec, &init, &buffer), 0);
        EXPECT_TRUE(spec == p.spec && init == p.init && buffer == p.buffer)
            << p.length << ": " << spec << " " << init << " " << buffer;
    }
    // Too long for a convolution, but with small enough factors.
    for (const int n : {2 * 89 * 89 * 79 * 31, 2 * 67 * 67 * 67 * 67}) {
        int spec, init, buffer;
        EXPECT_EQ(zqr_dft_r7v_rvosDFTGetSize_C_64fc(n, 8, 0, &spec, &init, &buffer), 0) << n;
        // One complex double has 16 bytes, so the buffer may be little more than one copy of the
        // data. The product 17 * n still fits into int for both lengths.
        EXPECT_LT(buffer, 17 * n) << n;
    }
}

// Under their exported names the mixed-radix drivers also take plans that have a faster method.
extern "C" {
void zqr_dft_r7v_ownscDftFwd_PrimeFact_64fc(const zqr_dft_spec*, const void* src, void* dst, void* work);
void zqr_dft_r7v_ownscrDftFwd_PrimeFact_64f(const zqr_dft_spec*, const double* re, const double* im, double* dst_re,
    double* dst_im, void* work);
void zqr_dft_r7v_ownsrDftFwd_PrimeFact_64f(const zqr_dft_spec*, const double* src, double* dst, void* work);
}
TEST(DftPlan, MixedRadixDriversTakeAllFactoredLengths)
{
    using A = Api<double>;
    // The drivers take no size, so this must be enough for length 4000, whose data alone are 64000
    // bytes.
    alignas(64) static char work[1 << 17];
    for (const int n : {18, 60, 133, 201, 240, 274, 298, 4000}) {
        vector<Complex> x(n), y(n), z(n);
        for (int i = 0; i < n; i++) x[i] = {std::sin(i), std::cos(3 * i)};
        const auto re = (const double*)x.data();
        const auto to = (double*)y.data(), driven_to = (double*)z.data();
        zqr_dft_spec *spec, *split, *real;
        ASSERT_EQ(A::complex_init(&spec, n, 8, 0) || A::split_init(&split, n, 8, 0) || A::real_init(&real, n, 8, 0), 0);

        ASSERT_EQ(A::forward(x.data(), y.data(), spec, nullptr), 0);
        zqr_dft_r7v_ownscDftFwd_PrimeFact_64fc(spec, x.data(), z.data(), work);
        EXPECT_EQ(y, z) << n;
        // Reads the 2 * n doubles of x as n real parts and then n imaginary parts. That is another
        // signal than before, but both calls get the same one.
        ASSERT_EQ(A::split_forward(re, re + n, to, to + n, split, nullptr), 0);
        zqr_dft_r7v_ownscrDftFwd_PrimeFact_64f(split, re, re + n, driven_to, driven_to + n, work);
        EXPECT_EQ(y, z) << n << " split";
        if (n % 2) {
            ASSERT_EQ(A::to_perm(re, to, real, nullptr), 0);
            zqr_dft_r7v_ownsrDftFwd_PrimeFact_64f(real, re, driven_to, work);
            // A real result fills n doubles, half of y and z; the other halves are still equal
            // from the split transforms.
            EXPECT_EQ(y, z) << n << " real";
        }

        // A buffer of the size that GetSize gives serves allocated plans as well.
        int size, given, unread;
        EXPECT_EQ(A::complex_buffer(spec, &size) || A::complex_sizes(n, 8, 0, &unread, &unread, &given), 0);
        // GetSize may ask for more than the plan needs, but not for less, or a buffer sized before
        // the plan exists would be too short.
        EXPECT_GE(given, size) << n;
        EXPECT_EQ(A::real_buffer(real, &size) || A::real_sizes(n, 8, 0, &unread, &unread, &given), 0);
        EXPECT_GE(given, size) << n << " real";
        EXPECT_EQ(A::complex_free(spec) || A::split_free(split) || A::real_free(real), 0);
    }
}

// So do convolutions.
extern "C" {
int zqr_dft_r7v_ownscDft_Conv_32fc(const zqr_dft_spec*, const void* src, void* dst, int n, int direction, void* work);
int zqr_dft_r7v_ownsrDftFwd_Conv_32f(const zqr_dft_spec*, const float* src, float* dst, void* work);
int zqr_dft_r7v_ownsrDftInv_Conv_32f(const zqr_dft_spec*, const float* src, float* dst, void* work);
}
TEST(DftPlan, ConvolutionsTakeAllTheirLengths)
{
    using A = Api<float>;
    alignas(64) char work[8192];
    for (const int n : {53, 59, 61, 67}) {
        zqr_dft_spec *complex, *real;
        ASSERT_EQ(A::complex_init(&complex, n, 8, 0) || A::real_init(&real, n, 8, 0), 0);
        vector<std::complex<float>> x(n), y(n), z(n);
        for (int i = 0; i < n; i++) x[i] = {std::sin(float(i)), std::cos(float(3 * i))};
        // The first n of the 2 * n floats in x serve as real input for both directions; the
        // inverse takes them as a spectrum.
        const auto reals = (const float*)x.data();
        vector<float> want(n), got(n);

        EXPECT_EQ(A::forward(x.data(), y.data(), complex, nullptr), 0);
        // The argument before work is the direction, 1 for forward and -1 for inverse. Results are
        // compared exactly, so the driver and the public function must round alike.
        EXPECT_EQ(zqr_dft_r7v_ownscDft_Conv_32fc(complex, x.data(), z.data(), n, 1, work), 0);
        EXPECT_EQ(z, y) << n;
        EXPECT_EQ(A::inverse(x.data(), y.data(), complex, nullptr), 0);
        EXPECT_EQ(zqr_dft_r7v_ownscDft_Conv_32fc(complex, x.data(), z.data(), n, -1, work), 0);
        EXPECT_EQ(z, y) << n;
        EXPECT_EQ(A::to_perm(reals, want.data(), real, nullptr), 0);
        EXPECT_EQ(zqr_dft_r7v_ownsrDftFwd_Conv_32f(real, reals, got.data(), work), 0);
        EXPECT_EQ(got, want) << n;
        EXPECT_EQ(A::from_perm(reals, want.data(), real, nullptr), 0);
        EXPECT_EQ(zqr_dft_r7v_ownsrDftInv_Conv_32f(real, reals, got.data(), work), 0);
        EXPECT_EQ(got, want) << n;
        EXPECT_EQ(A::complex_free(complex) || A::real_free(real), 0);
    }
}

// The order of long spectra: output j of factors f[0] ... f[last], counted in t as the passes split them.
TYPED_TEST(Dft, OutOfOrder)
{
    using A = typename TestFixture::A;
    const vector<vector<int>> plans = {{4, 4, 3, 3, 5, 7}, {2, 4, 3, 17, 19}, {2, 3, 7, 11, 13}, {4, 4, 4, 4, 4, 3, 5},
        {4, 4, 4, 4, 4, 4, 3}, {4, 4, 4, 3, 3, 11}, {4, 4, 3, 13, 13}};
    for (const auto& factors : plans) {
        // order[j] is the natural bin number of output j. It starts with the last factor and is
        // widened by one earlier factor a round: for {2, 3} the order 0 1 2 becomes 0 3 1 4 2 5.
        vector<int> order(factors.back());
        for (int i = 0; i < factors.back(); i++) order[i] = i;
        for (int k = factors.size() - 2; k >= 0; k--) {
            const vector<int> outer = order;
            order.clear();
            for (const int t : outer)
                for (int i = 0; i < factors[k]; i++) order.push_back(t + i * outer.size());
        }
        const int n = order.size();
        const auto x = this->complex_numbers(n);
        auto y = x, z = x, natural = x;
        zqr_dft_spec *spec, *ordered;
        ASSERT_EQ(A::reversed_init(&spec, n, 2, 0), 0);
        ASSERT_EQ(A::complex_init(&ordered, n, 8, 0), 0);
        ASSERT_EQ(A::reversed_forward(x.data(), y.data(), spec, nullptr), 0);
        ASSERT_EQ(A::forward(x.data(), natural.data(), ordered, nullptr), 0);
        const auto bin = [&](int k) { return y[std::find(order.begin(), order.end(), k) - order.begin()]; };
        this->expect({natural.begin(), natural.end()}, bin, "reversed");
        ASSERT_EQ(A::reversed_inverse(y.data(), z.data(), spec, nullptr), 0);
        this->expect({x.begin(), x.end()}, [&](int k) { return z[k]; }, "there and back");
        EXPECT_EQ(A::reversed_free(spec), 0);
        EXPECT_EQ(A::complex_free(ordered), 0);
    }
}

TYPED_TEST(Dft, Refusals)
{
    using A = typename TestFixture::A;
    zqr_dft_spec* spec = nullptr;
    // One of 1, 2, 4 or 8 is required: none, two together (3 and 5) or another bit give -16.
    for (const int flag : {0, 3, 5, 16}) EXPECT_EQ(A::complex_init(&spec, 100, flag, 0), -16);
    EXPECT_EQ(A::complex_init(&spec, 0, 8, 0), -6);
    EXPECT_EQ(A::complex_init(&spec, (1 << (TestFixture::d ? 26 : 27)) + 1, 8, 0), -6);
    EXPECT_EQ(A::complex_init(nullptr, 8, 8, 0), -8);
    EXPECT_EQ(spec, nullptr);
    int size[3] = {7, 7, 7};
    // A convolution whose work area cannot be counted any more.
    EXPECT_EQ(A::complex_sizes(TestFixture::d ? 33554393 : 67108859, 8, 0, size, size + 1, size + 2), -9);
    // Set again, so that the next check does not rest on what the refusal above left there.
    size[0] = 7;
    EXPECT_EQ(A::complex_sizes(0, 8, 0, size, size + 1, size + 2), -6);
    EXPECT_EQ(size[0], 7);
    vector<char> memory(2000);
    // Length 16 takes a null init pointer, as it needs no such memory; length 18 needs some and
    // refuses null with -8.
    EXPECT_EQ(A::complex_place(16, 8, 0, memory.data(), nullptr), 0);
    EXPECT_EQ(A::complex_place(18, 8, 0, memory.data(), nullptr), -8);

    ASSERT_EQ(A::split_init(&spec, 18, 8, 0), 0);
    std::complex<TypeParam> x[18] = {}, y[18] = {};
    const auto re = (TypeParam*)x;
    EXPECT_EQ(A::forward(x, y, spec, nullptr), -17);
    // A refused free leaves the plan alive, so split_free below still has to release it.
    EXPECT_EQ(A::complex_free(spec), -17);
    EXPECT_EQ(A::split_forward(re, re, re, nullptr, spec, nullptr), -8);
    EXPECT_EQ(A::split_forward(re, re, re, re, nullptr, nullptr), -8);
    EXPECT_EQ(A::split_buffer(spec, nullptr), -8);
    EXPECT_EQ(A::split_free(spec), 0);
    EXPECT_EQ(A::split_free(nullptr), -8);
}

// Whichever block is refused, alone or with all later ones, the planner gives the others back and leaves the caller's
// pointer alone.
TYPED_TEST(Dft, OutOfMemory)
{
    using A = typename TestFixture::A;
    // Raises the number of granted blocks from 0 until init succeeds. A failed round must report
    // -9, leave spec null and hold no more memory than before. granted is a counter of the memory
    // helper, passed by reference: left or before_gap.
    const auto try_all_but = [](std::atomic<int>& granted, int n, auto init, auto release) {
        const int before = memory::held;
        zqr_dft_spec* spec = nullptr;
        int status, refused = 0;
        for (;; refused++) {
            granted = refused;
            status = init(&spec, n, 8, 0);
            granted = INT_MAX;
            if (status == 0) break;
            ASSERT_EQ(status, -9);
            ASSERT_EQ(spec, nullptr);
            ASSERT_EQ(memory::held, before) << "length " << n << ", block " << refused;
        }
        // The loop count at success is the number of blocks that init asks for, which must be two
        // or more for these lengths.
        EXPECT_GE(refused, 2);
        EXPECT_EQ(release(spec), 0);
        EXPECT_EQ(memory::held, before) << "length " << n;
    };
    const auto try_all = [&](int n, auto init, auto release) {
        try_all_but(memory::left, n, init, release);
        try_all_but(memory::before_gap, n, init, release);
    };
    for (const int n : {17, 60, 100, 107, 17 * 17 * 3, 194, 214}) {
        try_all(n, A::complex_init, A::complex_free);
        try_all(n, A::real_init, A::real_free);
    }
    // The product 2 * 4 * 3 * 17 * 19, one of the factor lists in OutOfOrder.
    try_all(7752, A::reversed_init, A::reversed_free);

    for (const int n : {60, 100}) {  // the shorter ones need no work memory
        zqr_dft_spec* spec;
        ASSERT_EQ(A::complex_init(&spec, n, 8, 0), 0);
        std::complex<TypeParam> x[100] = {};
        memory::left = 0;
        // -9 shows that the transform of length 100 gets its work memory by itself when the buffer
        // is null; x is long enough for both lengths.
        EXPECT_EQ(A::forward(x, x, spec, nullptr), n == 60 ? 0 : -9);
        memory::left = INT_MAX;
        EXPECT_EQ(A::complex_free(spec), 0);
    }
}

// Real passes under their exported names: the spectra of P columns joined to one and parted again, by the pass of
// the factor and by the one for any factor.
template <class T> using Columns = void(const T*, int stride, T*, int count, int starts, const int* start);
// The passes for any factor take a table of roots and scratch memory, which those for a fixed
// factor do without.
template <class T>
using AnyColumns = void(const T*, int stride, T*, int length, int count, const T* direct, T* scratch);
template <class T> using Level = void(const T*, T*, int m, int count, const T* twiddles);
template <class T> using AnyLevel = void(const T*, T*, int fact, int m, const T* direct, const T* twiddles, T* scratch);
// Declares the four passes of factor P: Prime transforms columns, Fact joins or parts their
// spectra, Fwd and Inv being the two directions.
#define FIXED(T, s, P)                                                                                         \
    extern "C" Columns<T> zqr_dft_r7v_ownsrDftFwd_Prime##P##_##s, zqr_dft_r7v_ownsrDftInv_Prime##P##_##s;      \
    extern "C" Level<T> zqr_dft_r7v_ownsrDftFwd_Fact##P##_##s, zqr_dft_r7v_ownsrDftInv_Fact##P##_##s;
#define ENTRY(s, P)                                                                          \
    {P, zqr_dft_r7v_ownsrDftFwd_Prime##P##_##s, zqr_dft_r7v_ownsrDftInv_Prime##P##_##s,      \
        zqr_dft_r7v_ownsrDftFwd_Fact##P##_##s, zqr_dft_r7v_ownsrDftInv_Fact##P##_##s}
// Collects the passes of one precision under role names. analyse then join leads to the spectrum,
// part then synthesise back to the numbers.
#define PASSES(T, s)                                                                                                \
    FIXED(T, s, 3) FIXED(T, s, 5) FIXED(T, s, 7) FIXED(T, s, 11) FIXED(T, s, 13)                                    \
    extern "C" AnyColumns<T> zqr_dft_r7v_ownsrDftFwd_Prime_##s, zqr_dft_r7v_ownsrDftInv_Prime_##s;                  \
    extern "C" AnyLevel<T> zqr_dft_r7v_ownsrDftFwd_Fact_##s, zqr_dft_r7v_ownsrDftInv_Fact_##s;                      \
    extern "C" T* zqr_dft_r7v_ownsCreateTabDftBase_##s(int n);                                                      \
    extern "C" T* zqr_dft_r7v_ownsCreateTabDftDir_##s(int n, const T* base, int order);                             \
    template <> struct Passes<T> {                                                                                  \
        static constexpr struct { int P; Columns<T> *analyse, *synthesise; Level<T> *join, *part; } fixed[] = {     \
            ENTRY(s, 3), ENTRY(s, 5), ENTRY(s, 7), ENTRY(s, 11), ENTRY(s, 13)};                                     \
        static constexpr auto analyse = zqr_dft_r7v_ownsrDftFwd_Prime_##s;                                          \
        static constexpr auto synthesise = zqr_dft_r7v_ownsrDftInv_Prime_##s;                                       \
        static constexpr auto join = zqr_dft_r7v_ownsrDftFwd_Fact_##s;                                              \
        static constexpr auto part = zqr_dft_r7v_ownsrDftInv_Fact_##s;                                              \
        static constexpr auto roots = zqr_dft_r7v_ownsCreateTabDftBase_##s;                                         \
        static constexpr auto direct = zqr_dft_r7v_ownsCreateTabDftDir_##s;                                         \
    };
// The declaration may follow the macro, which is plain text until PASSES is used below, but must
// come before that use.
template <class T> struct Passes;
PASSES(double, 64f)
PASSES(float, 32f)

TYPED_TEST(Dft, RealPasses)
{
    using T = TypeParam;
    using S = Passes<T>;
    for (const auto& inner : S::fixed)
        for (const auto& outer : S::fixed) {
            // Transforms n = P * m numbers as P columns of length m that are then joined. The
            // factors are odd, so n is odd too and bin k lies at 2 * k - 1 and 2 * k.
            const int m = inner.P, P = outer.P, n = P * m, start = 0;
            T* const base = S::roots(n);
            T* const inner_table = S::direct(m, base, n);
            T* const outer_table = S::direct(P, base, n);
            // Twiddle factors: the root i * j for column i and bin j, stored as pairs. i * j stays
            // below n, so no modulo is needed. The passes of a fixed factor leave out i = 0, where
            // the factor is 1; those for any factor want it.
            vector<T> all, but_first, scratch(4 * n);
            for (int j = 0; j < m; j++)
                for (int i = 0; i < P; i++)
                    for (int part = 0; part < 2; part++) {
                        all.push_back(base[2 * i * j + part]);
                        if (i) but_first.push_back(all.back());
                    }

            const vector<T> x = this->numbers(n);
            vector<Complex> want = this->naive({x.begin(), x.end()});
            want.resize(n / 2 + 1);
            vector<T> columns(n), spectrum(n), any_columns(n), any_spectrum(n);
            inner.analyse(x.data(), 1, columns.data(), P, 1, &start);
            outer.join(columns.data(), spectrum.data(), m, 1, but_first.data());
            S::analyse(x.data(), 1, any_columns.data(), m, P, inner_table, scratch.data());
            S::join(any_columns.data(), any_spectrum.data(), P, m, outer_table, all.data(), scratch.data());
            for (const auto& y : {spectrum, any_spectrum}) {
                const auto bin = [&](int k) { return k ? Complex(y[2 * k - 1], y[2 * k]) : Complex(y[0]); };
                this->expect(want, bin, "joined");
            }

            // Undoes the steps in reverse order: first part the spectrum into columns, then go
            // back to numbers. Nothing divides by n on the way, so the check does.
            outer.part(spectrum.data(), columns.data(), m, 1, but_first.data());
            inner.synthesise(columns.data(), 1, spectrum.data(), P, 1, &start);
            S::part(any_spectrum.data(), any_columns.data(), P, m, outer_table, all.data(), scratch.data());
            S::synthesise(any_columns.data(), 1, any_spectrum.data(), m, P, inner_table, scratch.data());
            for (const auto& y : {spectrum, any_spectrum})
                this->expect({x.begin(), x.end()}, [&](int k) { return y[k] / n; }, "parted");
            // roots and direct return memory that the caller must give back.
            for (T* table : {base, inner_table, outer_table}) zqr_serv_deallocate(table);
        }
}

// Callers may name the factors in a record of their own, have it completed, and run the passes. It names no method.
extern "C" int zqr_dft_r7v_ownsInitAllocDftPrimeFact_64f(void* plan, int n, const double* base, int order);
// A plain fixture for one precision, so that the helpers of Dft can be called without this->.
class CallersPlan : public Dft<double> {};
TEST_F(CallersPlan, RunsThroughThePasses)
{
    constexpr int n = 3 * 5 * 7;
    alignas(64) char work[4096];
    double* const base = Passes<double>::roots(n);
    const auto x = complex_numbers(n);
    vector<Complex> y(n);
    vector<double> reals = numbers(n), half(n);
    for (const bool real : {false, true}) {
        zqr::signal::DftPlan<double> plan{};
        plan.is_odd_real = real;
        plan.is_factored = 1;
        // Three factors, 3, 5 and 7, make two joins, so the last level with twiddles is 1.
        plan.last_level = 1;
        for (int k = 0; k < 3; k++) plan.levels[k].factor = 3 + 2 * k;
        // Completes the record by allocating the starts and the twiddles of levels 0 and 1, which
        // are freed at the end of the round, while the record itself is on the stack. base stays
        // the caller's and serves both rounds.
        ASSERT_EQ(zqr_dft_r7v_ownsInitAllocDftPrimeFact_64f(&plan, n, base, n), 0);
        const auto spec = (const zqr_dft_spec*)&plan;
        if (real) {
            zqr_dft_r7v_ownsrDftFwd_PrimeFact_64f(spec, reals.data(), half.data(), work);
            vector<Complex> want = naive({reals.begin(), reals.end()});
            want.resize(n / 2 + 1);
            expect(want, [&](int k) { return k ? Complex(half[2 * k - 1], half[2 * k]) : half[0]; }, "reals");
        }
        else {
            zqr_dft_r7v_ownscDftFwd_PrimeFact_64fc(spec, x.data(), y.data(), work);
            expect(naive(x), [&](int k) { return y[k]; }, "complex numbers");
        }
        for (void* table : {(void*)plan.starts, (void*)plan.levels[0].twiddles, (void*)plan.levels[1].twiddles})
            zqr_serv_deallocate(table);
    }
    zqr_serv_deallocate(base);
}

// x[0] comes first, then one pair after the other.
TYPED_TEST(Dft, SumsOfLargeRealFactorsKeepTheirOrder)
{
    using T = TypeParam;
    constexpr int n = 31;
    T* const roots = Passes<T>::roots(n);
    const vector<T> x = this->numbers(n);
    vector<T> y(n), scratch(n);
    // With a length that is one prime factor, the roots serve as the direct table without a
    // change.
    Passes<T>::analyse(x.data(), 1, y.data(), n, 1, roots, scratch.data());
    for (int k = 1; k <= n / 2; k++) {
        T re = x[0], im = 0;
        for (int i = 1; i <= n / 2; i++) {
            // x[i] and x[n - i] meet conjugate roots, so their sum goes with the real part and
            // their difference with the imaginary one. i * k is taken modulo n, the period of the
            // roots. The order of additions matters, as the comparison below is exact and
            // floating-point sums depend on it.
            re += (x[i] + x[n - i]) * roots[2 * (i * k % n)];
            im += (x[i] - x[n - i]) * roots[2 * (i * k % n) + 1];
        }
        EXPECT_TRUE(y[2 * k - 1] == re && y[2 * k] == im) << k;
    }
    zqr_serv_deallocate(roots);
}

TEST(RealTransform, ChecksItsPlanAndMemory)
{
    zqr_dft_spec *split, *real;
    double x[140] = {};
    ASSERT_EQ(zqr_dft_r7v_rvosDFTInitAlloc_C_64f(&split, 60, 8, 0), 0);
    ASSERT_EQ(zqr_dft_r7v_rvosDFTInitAlloc_R_64f(&real, 140, 8, 0), 0);
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFwd_RToPerm_64f(x, x, nullptr, nullptr), -8);
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFwd_RToPerm_64f(x, x, split, nullptr), -17);
    memory::left = 0;
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFwd_RToPerm_64f(x, x, real, nullptr), -9);
    EXPECT_EQ(zqr_dft_r7v_rvosDFTInv_PermToR_64f(x, x, real, nullptr), -9);
    // A split plan of 60 needs work memory, though OutOfMemory lets the complex one of 60 run
    // without.
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFwd_CToC_64f(x, x, x, x, split, nullptr), -9);
    memory::left = INT_MAX;
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFree_C_64f(split), 0);
    EXPECT_EQ(zqr_dft_r7v_rvosDFTFree_R_64f(real), 0);
}
