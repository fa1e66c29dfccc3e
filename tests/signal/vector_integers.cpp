// Scaled integer arithmetic against an exact model.
#include "common/zqr.h"
#include "vectors.h"
#include <gtest/gtest.h>
#include <zqr/signal.h>

#include <algorithm>
#include <cfenv>
#include <climits>
#include <cmath>
#include <functional>
#include <string>

using std::string;
using std::vector;
using zqr::Cx;
using zqr::Real;

// Holds every exact result: none has more than 64 bits.
using Wide = long double;
// A real number becomes a complex one with a zero imaginary part, so one model serves both kinds.
template <class T> Cx<Wide> wide(T a) { return a; }
template <class T> Cx<Wide> wide(Cx<T> a) { return {Wide(a.re), Wide(a.im)}; }

// Gives v / 2^factor, rounded to nearest with ties to even in the default rounding mode, then
// saturated to T. With factor 1, 5 becomes 2.5 and then 2, while 7 becomes 3.5 and then 4.
template <class T> T rounded(Wide v, int factor)
{
    using Limits = std::numeric_limits<T>;
    // The factor is clamped before it is negated, since -INT_MIN would overflow. At 1000 the
    // result is already 0 or beyond the limits of T.
    const Wide r = std::rint(std::ldexp(v, -std::clamp(factor, -1000, 1000)));
    // Saturation has to come before the conversion, which is undefined for values that T cannot
    // hold.
    return T(std::clamp<Wide>(r, Limits::min(), Limits::max()));
}
// Rounds and saturates each part on its own. For a real D the imaginary part is dropped.
template <class D> D stored(Cx<Wide> v, int factor)
{
    if constexpr (zqr::is_complex<D>) return {rounded<Real<D>>(v.re, factor), rounded<Real<D>>(v.im, factor)};
    else return rounded<D>(v.re, factor);
}

using Product = std::multiplies<>;
using Sum = std::plus<>;
// Two vectors of 32-bit integers are multiplied in double precision.
struct RoundedProduct {
    // The cast drops the bits of the product that a double cannot hold, before any scaling.
    Cx<Wide> operator()(Cx<Wide> a, Cx<Wide> b) const { return Wide(double(a.re * b.re)); }
};

enum Second { constant, second_vector };
// Bit flags, tested with & in check.
enum Forms { out_of_place = 1, in_place = 2, both = 3 };

// An operation under all its names.
template <class Op, Second second, class X, class Y = X, class D = X> struct Operation {
    string name;
    int forms = both;

    // Runs the function on random data: NAMEmode and NAME_Imode.
    void check(const string& mode, int factor, int argument, const string& in_place_mode,
               const Y* value = nullptr) const
    {
        const int n = random_bits() % 20 + 1, offset = random_bits() % 16;
        const vector<X> x = random_vector<X>(n);
        vector<Y> y = random_vector<Y>(n);
        // A constant is modelled as a vector of equal numbers, so the loop below fits both kinds
        // of operand.
        if (second == constant) std::fill(y.begin(), y.end(), value ? *value : Y(y[0]));
        vector<D> expected(n);
        for (int i = 0; i < n; i++) expected[i] = stored<D>(Op{}(wide(x[i]), wide(y[i])), factor);
        const auto verify = [&](Placed<D>& dst, const string& name) {
            EXPECT_TRUE(dst.values() == expected && dst.guards_intact()) << name << ", factor " << factor;
        };
        if (forms & out_of_place) {
            Placed<D> dst(n, offset);
            if constexpr (second == constant) call(name + mode, x.data(), y[0], dst.get(), n, argument);
            else call(name + mode, x.data(), y.data(), dst.get(), n, argument);
            verify(dst, name + mode);
        }
        if (forms & in_place) {
            // An in-place call reads one operand from the destination, so that operand needs the
            // type of the result. With a constant it is the first operand.
            if constexpr (second == constant && std::is_same_v<X, D>) {
                Placed<D> dst(x, offset);
                call(name + in_place_mode, y[0], dst.get(), n, argument);
                verify(dst, name + in_place_mode);
            }
            // With two vectors the destination holds the second operand, so here Y has to match D.
            if constexpr (second == second_vector && std::is_same_v<Y, D>) {
                Placed<D> dst(y, offset);
                call(name + in_place_mode, x.data(), dst.get(), n, argument);
                verify(dst, name + in_place_mode);
            }
        }
    }

    // The kernels, each for the factors that it serves: right shifts up to `right`, left ones up to `left`.
    void kernels(int right, int left, bool bound, const Y* value = nullptr, const string& ovf = "") const
    {
        // Derives the in-place name by putting _I before the mode: _PosSfs becomes _I_PosSfs.
        const auto mode = [&](const string& mode, int factor, int argument = 0) {
            check(mode, factor, argument, "_I" + mode, value);
        };
        for (int repeat = 0; repeat < 20; repeat++) {
            mode(ovf.empty() ? "" : "_" + ovf, 0);
            mode("_1" + ovf + "Sfs", 1);
            for (int f = 2; f <= right; f++) mode("_Pos" + ovf + "Sfs", f, f);
            // The model takes a left shift as a negative factor, while the kernel gets the
            // positive count.
            for (int f = 1; f <= left; f++) mode("_Neg" + ovf + "Sfs", -f, f);
            // One step past the largest left shift, each nonzero result reaches a limit of its
            // type. For bytes with left = 7 the factor is -8, and even 1 becomes 256, stored as
            // 255. The kernel therefore needs no shift count.
            if (bound) mode("_Bound" + ovf, -left - 1);
        }
    }

    // The public operation takes every factor.
    void any_factor() const
    {
        // The range goes past the width of the products on both sides, where results are only
        // zeros or limits.
        for (int f = -70; f <= 70; f++) check("_Sfs", f, f, "_ISfs");
        // INT_MIN has no positive counterpart, so a function that simply negates the factor would
        // fail here.
        for (int f : {INT_MIN, INT_MAX}) check("_Sfs", f, f, "_ISfs");
    }
};

using u8 = uint8_t;
using u16 = uint16_t;
using s16 = int16_t;
using s32 = int32_t;

TEST(Integers, ProductsOfBytes)
{
    // The largest product is 255 * 255 = 65025. Shifted by 16 it still rounds to 1, but by 17 it
    // is below one half and gives 0, so larger shifts need no kernel.
    Operation<Product, constant, u8>{"ownsMulC_8u"}.kernels(16, 7, false);
    Operation<Product, second_vector, u8>{"ownsMul_8u"}.kernels(16, 7, true);
    Operation<Product, constant, u8>{"rvosMulC_8u"}.any_factor();
    Operation<Product, second_vector, u8>{"rvosMul_8u"}.any_factor();
}

TEST(Integers, ProductsOf16Bits)
{
    // The largest product is 2^30. A shift by 30 gives 1, and a shift by 31 gives exactly one
    // half, which rounds to the even 0.
    Operation<Product, constant, s16>{"ownsMulC_16s"}.kernels(30, 15, true);
    Operation<Product, second_vector, s16>{"ownsMul_16s"}.kernels(30, 15, true);
    Operation<Product, constant, s16>{"rvosMulC_16s"}.any_factor();
    Operation<Product, second_vector, s16>{"rvosMul_16s"}.any_factor();
    Operation<Product, constant, s16>{"rvosMulC_16s", in_place}.check("", 0, 0, "_I");
    Operation<Product, second_vector, s16>{"rvosMul_16s"}.check("", 0, 0, "_I");

    // 65535 * 32768 is just below 2^31, so a shift by 31 can still give 1, one more than for two
    // signed factors.
    Operation<Product, second_vector, u16, s16, s16>{"ownsMul_16u16s", out_of_place}.kernels(31, 14, true);
    Operation<Product, second_vector, u16, s16, s16>{"rvosMul_16u16s", out_of_place}.any_factor();
    const Operation<Product, second_vector, s16, s16, s32> to_32_bits{"ownsMul_16s32s", out_of_place};
    to_32_bits.kernels(30, 0, false);
    Operation<Product, second_vector, s16, s16, s32>{"rvosMul_16s32s", out_of_place}.any_factor();
}

TEST(Integers, ComplexProductsOf16Bits)
{
    using Pair = Cx<s16>;
    const Operation<Product, constant, Pair> by_constant{"ownsMulC_16sc", in_place};
    by_constant.kernels(31, 15, true);
    // The imaginary part of these constants is -32768, whose negative does not fit in 16 bits.
    // They go to the kernels with Ovf in their names.
    for (const Pair value : {Pair(-32768, -32768), Pair(0, -32768), Pair(32767, -32768)}) {
        by_constant.kernels(31, 15, true, &value, "Ovf");
    }
    Operation<Product, second_vector, Pair>{"ownsMul_16sc"}.kernels(31, 15, true);
    Operation<Product, constant, Pair>{"rvosMulC_16sc"}.any_factor();
    Operation<Product, second_vector, Pair>{"rvosMul_16sc"}.any_factor();

    // 2^31, which no other operands give.
    for (const auto& [factor, im] : {std::pair{0, 32767}, {16, 32767}, {17, 16384}, {31, 1}, {32, 0}, {-1, 32767}}) {
        zqr_16sc a{-32768, -32768};
        // The square of -32768 - 32768i is 2^31 i. Factor 17 gives 16384, factor 16 gives 32768
        // and saturates, and factor 32 gives one half, which rounds to 0.
        EXPECT_EQ(zqr_dft_r7v_rvosMul_16sc_ISfs(&a, &a, 1, factor), 0);
        EXPECT_TRUE(a.re == 0 && a.im == im) << factor;
    }
}

TEST(Integers, ProductsOf32Bits)
{
    using Pair = Cx<s32>;
    Operation<Product, constant, s32>{"rvosMulC_32s"}.any_factor();
    Operation<Product, constant, Pair>{"rvosMulC_32sc"}.any_factor();
    Operation<Product, second_vector, Pair>{"rvosMul_32sc"}.any_factor();
    Operation<Product, second_vector, s32, Pair, Pair>{"rvosMul_32s32sc"}.any_factor();
    Operation<RoundedProduct, second_vector, s32>{"rvosMul_32s"}.any_factor();
    const Operation<RoundedProduct, second_vector, s32> kernel{"ownsMul_32s"};
    kernel.check("", 0, 0, "_I");
    // Products reach 2^62, so 62 is the last shift that can give a nonzero result: at 63 the
    // largest becomes one half and rounds to 0.
    for (int f = -31; f <= 62; f++) kernel.check("_Sfs", f, f, "_I_Sfs");

    for (const auto& [factor, im] : {std::pair{0, INT_MAX}, {63, 1}, {64, 0}, {-32, INT_MAX}}) {  // 2^63
        zqr_32sc a{INT_MIN, INT_MIN};
        EXPECT_EQ(zqr_dft_r7v_rvosMul_32sc_ISfs(&a, &a, 1, factor), 0);
        EXPECT_TRUE(a.re == 0 && a.im == im) << factor;
    }
    // The two ways to multiply differ where a double is too short.
    const int a = INT_MAX, b = (1 << 30) + 2;
    int exact, as_double;
    zqr_dft_r7v_rvosMulC_32s_Sfs(&a, b, &exact, 1, 31);
    zqr_dft_r7v_rvosMul_32s_Sfs(&a, &b, &as_double, 1, 31);
    // The product divided by 2^31 is just under b - 1/2, so it rounds down to b - 1. Doubles near
    // 2^61 are 512 apart, which loses the final -2 and leaves exactly b - 1/2, a tie that goes to
    // the even b.
    EXPECT_EQ(exact, b - 1);
    EXPECT_EQ(as_double, b);
}

TEST(Integers, Sums)
{
    Operation<Sum, constant, u8>{"ownsAddC_8u"}.kernels(31, 8, false);
    Operation<Sum, second_vector, u8>{"ownsAdd_8u"}.kernels(31, 8, true);
    Operation<Sum, constant, s16>{"ownsAddC_16s"}.kernels(31, 15, true);
    Operation<Sum, second_vector, s16>{"ownsAdd_16s"}.kernels(31, 15, true);
    Operation<Sum, constant, Cx<s16>>{"ownsAddC_16sc"}.kernels(31, 16, true);
    // The lowest sum is -2^32, so a shift by 32 can still give -1.
    Operation<Sum, constant, s32>{"ownsAddC_32s"}.kernels(32, 31, false);
    Operation<Sum, second_vector, s32>{"ownsAdd_32s"}.kernels(32, 31, false);
    Operation<Sum, constant, Cx<s32>>{"ownsAddC_32sc"}.kernels(32, 31, false);

    // These two are bounds of a product: the constant is missing.
    const u8 x[] = {0, 1, 255, 0, 128};
    u8 y[5], z[] = {7, 0, 1};
    // Zero stays zero and anything else becomes 255, whatever its size.
    call("ownsAddC_8u_Bound", (const u8*)x, y, 5);
    EXPECT_EQ(memcmp(y, "\0\xff\xff\0\xff", 5), 0);
    call("ownsAddC_8u_I_Bound", z, 3);
    EXPECT_EQ(memcmp(z, "\xff\0\xff", 3), 0);
}

TEST(Integers, LongerResults)
{
    // Each check draws a new length, offset and data, so the repeats cover many combinations.
    for (int repeat = 0; repeat < 50; repeat++) {
        Operation<Product, second_vector, u8, u8, u16>{"ownsMul_8u16u", out_of_place}.check("", 0, 0, "");
        Operation<Product, second_vector, u8, u8, u16>{"rvosMul_8u16u", out_of_place}.check("", 0, 0, "");
        Operation<Sum, second_vector, u8, u8, u16>{"ownsAdd_8u16u", out_of_place}.check("", 0, 0, "");
        Operation<Sum, second_vector, u16>{"ownsAdd_16u", out_of_place}.check("", 0, 0, "");
        Operation<Sum, second_vector, s16, s32, s32>{"ownsAdd_16s32s", in_place}.check("", 0, 0, "_I");
    }
    const vector<s16> x = random_vector<s16>(100), y = random_vector<s16>(100);
    vector<float> products(100), sums(100);
    EXPECT_EQ(zqr_dft_r7v_rvosMul_16s32f(x.data(), y.data(), products.data(), 100), 0);
    call("ownsAdd_16s32f", x.data(), y.data(), sums.data(), 100);
    for (int i = 0; i < 100; i++) {
        // The product of two 16-bit numbers is exact in an int, so the only rounding is the one to
        // float.
        EXPECT_EQ(products[i], float(x[i] * y[i]));
        EXPECT_EQ(sums[i], float(x[i] + y[i]));
    }
}

TEST(Integers, FromFloat)
{
    const float x[] = {2.5f, 2.7f, -2.7f, 4e4f, -4e4f, 3e9f, -3e9f, NAN, 3, 5, -3, 32767.4f};
    constexpr int n = std::size(x);
    // Multiplies by 1, so only the conversion and the optional factor change the numbers.
    const auto converted = [&](auto convert, auto... factor) {
        vector<s16> y(n);
        EXPECT_EQ(convert(x, 1, y.data(), n, factor...), 0);
        return y;
    };
    const auto plain = zqr_dft_r7v_rvosMulC_Low_32f16s;
    const auto scaled = zqr_dft_r7v_rvosMulC_32f16s_Sfs;
    const vector<s16> whole{2, 3, -3, 32767, -32768, 32767, -32768, 32767, 3, 5, -3, 32767};
    // Halving shows ties to even: 3 gives 1.5 and then 2, and 5 gives 2.5 and also 2. 4e4 now fits
    // as 20000.
    const vector<s16> halves{1, 1, -1, 20000, -20000, 32767, -32768, 32767, 2, 2, -2, 16384};
    // Without a factor, 4e4 saturates to 32767, but 3e9 and NaN, which no 32-bit integer can hold,
    // give -32768.
    EXPECT_EQ(converted(plain), (vector<s16>{2, 3, -3, 32767, -32768, -32768, -32768, -32768, 3, 5, -3, 32767}));
    EXPECT_EQ(converted(scaled, 0), whole);
    EXPECT_EQ(converted(scaled, 1), halves);
    // Factors past 126 and -127 have to act like these two.
    EXPECT_EQ(converted(scaled, INT_MAX), converted(scaled, 126));
    EXPECT_EQ(converted(scaled, INT_MIN), converted(scaled, -127));

    // Scaled results don't depend on the caller's rounding mode, which is his again afterwards.
    std::fesetround(FE_TOWARDZERO);
    const vector<s16> truncated = converted(plain), halved = converted(scaled, 1);
    const int a[] = {3, 5, -3}, one[] = {1, 1, 1};
    int b[3];
    zqr_dft_r7v_rvosMul_32s_Sfs(a, one, b, 3, 1);
    // The mode is read before the reset, to see what the functions left behind. The checks wait
    // until rounding is back to nearest.
    const int mode = std::fegetround();
    std::fesetround(FE_TONEAREST);
    EXPECT_EQ(mode, FE_TOWARDZERO);
    // The plain conversion does follow the caller's mode: 2.7 is cut to 2.
    EXPECT_EQ(truncated[1], 2);
    EXPECT_EQ(halved, halves);
    EXPECT_TRUE(b[0] == 2 && b[1] == 2 && b[2] == -2);
}

TEST(Integers, BadArguments)
{
    s16 x = 5, y = 7;
    // The null pointer is reported before the bad length and the odd factor.
    EXPECT_EQ(zqr_dft_r7v_rvosMul_16s_Sfs(&x, nullptr, &y, 0, 99), -8);
    EXPECT_EQ(zqr_dft_r7v_rvosMul_16s_Sfs(&x, &x, &y, 0, 99), -6);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_16s_ISfs(0, nullptr, 1, 0), -8);
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_16s_ISfs(0, &y, -1, 0), -6);
    // 2^30 numbers of 2 bytes make 2^31 bytes, too many for an int.
    EXPECT_EQ(zqr_dft_r7v_rvosMulC_16s_ISfs(0, &y, 1 << 30, 99), -6);
    EXPECT_EQ(y, 7);
}
