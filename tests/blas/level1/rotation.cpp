// Rotations beyond those that turn vectors of one type.
#include "vector.h"

namespace zqr {
namespace {

// Single precision rounds once per element where it calculates in the x87 format, three times in registers.
TEST(RealRotation, OfSingleComplexVectors)
{
    // Elements from first up to but not including last are expected from registers, the others
    // from the x87 format. In {26, 8, 8, 1, 25} elements 0 and 25 stand outside; equal bounds, as
    // for n = 24, mean that none is done in registers.
    struct { int n, ox, oy, first, last; } cases[] = {
        {24, 0, 0, 24, 24}, {25, 0, 0, 0, 24}, {26, 0, 0, 0, 24}, {27, 0, 0, 0, 26}, {48, 0, 0, 0, 46},
        {26, 8, 8, 1, 25},  {16, 8, 0, 16, 16}, {17, 8, 0, 0, 16}, {40, 0, 4, 40, 40},
    };
    const float c = 0.6f, s = -0.7f;
    for (auto [n, ox, oy, first, last] : cases)
        for (int inc : {1, -1}) {
            // Both vectors are laid out with step 1 even for the call with -1. Reversing both
            // keeps the same pairs together, so the expected values and the range stay the same.
            const Strided<Cx<float>> x(n, 1, ox), y(n, 1, oy);
            Strided<Cx<float>> a = x, b = y;
            zqr_blas_r7v_xcsrot(&n, a.data(), &inc, b.data(), &inc, &c, &s);
            for (int i = 0; i < n; i++) {
                const Cx<float> u = x[i], v = y[i];
                const float in_registers = c * u.im + s * v.im, other = c * v.re - s * u.re;
                // Products and sum are formed in long double, and only the final conversion rounds
                // to single.
                const float once = float((long double)c * u.im + (long double)s * v.im);
                const float other_once = float((long double)c * v.re - (long double)s * u.re);
                const bool inner = i >= first && i < last;
                // One part of each result is compared: im of the first vector and re of the
                // second.
                ASSERT_EQ(Cx<float>(a[i]).im, inner ? in_registers : once) << n << ' ' << i;
                ASSERT_EQ(Cx<float>(b[i]).re, inner ? other : other_once) << n << ' ' << i;
            }
        }
}

TEST(RealRotation, OfDoubleComplexVectors)
{
    const double c = 0.6, s = -0.7;
    const int n = 7;
    for (auto [incx, incy] : {std::pair{1, 1}, {-1, -1}, {2, -3}}) {
        const Strided<Cx<double>> x(n, incx, 0), y(n, incy, 8);
        Strided<Cx<double>> a = x, b = y;
        zqr_blas_r7v_xzdrot(&n, a.data(), &incx, b.data(), &incy, &c, &s);
        for (int i = 0; i < n; i++) {
            const Wide u = wide(x[i]), v = wide(y[i]);
            // The expected value is formed in Wide and rounded to double once, and the match must
            // be exact.
            EXPECT_EQ(Cx<double>(a[i]).re, double(u.re * c + v.re * s));
            EXPECT_EQ(Cx<double>(b[i]).im, double(v.im * c - u.im * s));
        }
        EXPECT_TRUE(a.others_kept() && b.others_kept());
    }
}

TEST(ModifiedRotation, EachFlag)
{
    // Entries that a flag leaves unused are NaN, so a routine that calculates with one of them
    // spoils its results.
    const double h11 = 0.5, h21 = -2, h12 = 3, h22 = 0.25, none = NAN;
    // h is stored by columns: h11, h21, h12, h22. Flag -2 means the identity, -1 takes all four
    // from param, 0 implies ones on the diagonal, and 1 implies h21 = -1 and h12 = 1.
    struct { double param[5], h[4]; } cases[] = {
        {{-2, none, none, none, none}, {1, 0, 0, 1}},
        {{-1, h11, h21, h12, h22}, {h11, h21, h12, h22}},
        {{0, none, h21, h12, none}, {1, h21, h12, 1}},
        {{1, h11, none, none, h22}, {h11, -1, 1, h22}},
    };
    for (const auto& [param, h] : cases)
        for (int n : {0, 1, 4, 9})
            for (auto [incx, incy] : {std::pair{1, 1}, {2, 2}, {-1, 2}}) {
                const Strided<double> x(n, incx, 8), y(n, incy, 0);
                const Strided<float> xs(n, incx, 4), ys(n, incy, 0);
                Strided<double> a = x, b = y;
                Strided<float> as = xs, bs = ys;
                float params[5];
                for (int k = 0; k < 5; k++) params[k] = param[k];
                zqr_blas_r7v_xdrotm(&n, a.data(), &incx, b.data(), &incy, param);
                zqr_blas_r7v_xsrotm(&n, as.data(), &incx, bs.data(), &incy, params);
                for (int i = 0; i < n; i++) {
                    // Double results must match exactly; the single ones below get a tolerance.
                    EXPECT_EQ(a[i], h[0] * x[i] + h[2] * y[i]);
                    EXPECT_EQ(b[i], h[1] * x[i] + h[3] * y[i]);
                    EXPECT_NEAR(as[i], h[0] * xs[i] + h[2] * ys[i], 1e-5);
                    EXPECT_NEAR(bs[i], h[1] * xs[i] + h[3] * ys[i], 1e-5);
                }
            }
}

TEST(MakeRotation, Real)
{
    // r replaces a and z replaces b. r has the sign of the input with the larger magnitude, or of
    // b on a tie. z is s when |a| > |b|, otherwise 1 / c, or 1 when c is 0: for 3 and 4 it is 1 /
    // 0.6. The last digits count, as the comparison is exact.
    struct { double a, b, r, z, c, s; } cases[] = {
        {0, 0, 0, 0, 1, 0},
        {3, 4, 4.999999999999999, 1.6666666666666665, 0.6000000000000001, 0.8000000000000002},
        {4, 3, 4.999999999999999, 0.6000000000000001, 0.8000000000000002, 0.6000000000000001},
        {-4, 3, -4.999999999999999, -0.6000000000000001, 0.8000000000000002, -0.6000000000000001},
        {0, 2, 2, 1, 0, 1},
        {1, -1, -1.4142135623730951, 1 / -0.7071067811865475, -0.7071067811865475, 0.7071067811865475},
    };
    // The values are copies, so the call can overwrite a and b without touching the table.
    for (auto [a, b, r, z, c, s] : cases) {
        double got_c, got_s;
        zqr_blas_r7v_drotg(&a, &b, &got_c, &got_s);
        EXPECT_EQ(a, r);
        EXPECT_EQ(b, z);
        EXPECT_EQ(got_c, c);
        EXPECT_EQ(got_s, s);
    }
}

// Sums and squares of these leave the range, the results do not.
TEST(MakeRotation, ExtremeNumbers)
{
    // The sum 4e38 is too large for single precision, but the length, sqrt(10) * 1e38, still fits.
    float a = 3e38f, b = 1e38f, c, s;
    zqr_blas_r7v_srotg(&a, &b, &c, &s);
    EXPECT_FLOAT_EQ(a, 3.1622777e38f);
    EXPECT_FLOAT_EQ(c, 0.9486833f);
    EXPECT_FLOAT_EQ(s, 0.31622777f);

    double x = 0x3p-1072, y = 0x4p-1072, dc, ds;  // subnormal
    zqr_blas_r7v_drotg(&x, &y, &dc, &ds);
    // 3, 4 and 5 times 2^-1072 are all exact subnormal numbers, so this result can be compared
    // exactly.
    EXPECT_EQ(x, 0x5p-1072);
    EXPECT_DOUBLE_EQ(dc, 0.6);
    EXPECT_DOUBLE_EQ(ds, 0.8);

    for (double size : {1e-30, 1e-10, 1.0, 1e20, 1e37}) {
        // u = 3i and v = 4 in units of size: c is 3 / 5, and the result keeps the direction of u,
        // which gives 5i. t takes that direction too, hence 0.8i.
        Cx<float> u = {0, float(3 * size)}, v = float(4 * size), t;
        zqr_blas_r7v_crotg(&u, &v, &c, &t);
        EXPECT_FLOAT_EQ(c, 0.6f) << size;
        EXPECT_FLOAT_EQ(t.im, 0.8f) << size;
        EXPECT_EQ(t.re, 0) << size;
        EXPECT_FLOAT_EQ(u.im, float(5 * size)) << size;
    }
    for (double size : {1e-300, 1.0, 1e300}) {
        Cx<double> u = 3 * size, v = {0, 4 * size}, t;
        double cd;
        zqr_blas_r7v_zrotg(&u, &v, &cd, &t);
        EXPECT_DOUBLE_EQ(cd, 0.6) << size;
        // Here v is the imaginary one, and its conjugate enters t, hence the minus sign.
        EXPECT_DOUBLE_EQ(t.im, -0.8) << size;
        EXPECT_DOUBLE_EQ(u.re, 5 * size) << size;
    }
    Cx<double> zero = 0, v = {1, 2}, t;
    double cd;
    zqr_blas_r7v_zrotg(&zero, &v, &cd, &t);
    // Without a first number there is no direction to keep: c is 0, t is 1 and v moves over
    // unchanged.
    EXPECT_TRUE(cd == 0 && t == 1 && zero == v);
}

// H (sqrt(d1) x1, sqrt(d2) y1) must have its length in the first part, whatever the flag.
template <class T> void check_modified(void (*make)(T*, T*, T*, const T*, T*), T d1, T d2, T x1, T y1, T flag)
{
    const long double length = (long double)d1 * x1 * x1 + (long double)d2 * y1 * y1;
    // The call overwrites x1 with the new first part, while y1 is passed as const and keeps its
    // value.
    const T old_x1 = x1;
    // NaN marks the entries that the call leaves alone; the last check relies on this.
    T p[5] = {NAN, NAN, NAN, NAN, NAN};
    make(&d1, &d2, &x1, &y1, p);
    EXPECT_EQ(p[0], flag);
    // Fills in the entries that the flag only implies: ones on the diagonal for 0, h21 = -1 and
    // h12 = 1 for 1.
    const T h11 = flag ? p[1] : 1, h21 = flag == 1 ? -1 : p[2], h12 = flag == 1 ? 1 : p[3], h22 = flag ? p[4] : 1;
    const long double near = 200 * epsilon<T>;
    EXPECT_NEAR(d1 * (long double)x1 * x1 / length, 1, near);
    EXPECT_NEAR(((long double)h11 * old_x1 + (long double)h12 * y1) / x1, 1, near);
    // Two terms of nearly equal size cancel, so the tolerance is measured by one of them.
    EXPECT_NEAR((long double)h21 * old_x1 + (long double)h22 * y1, 0, near * std::abs(h22 * y1));
    EXPECT_TRUE(std::isnan(p[1]) == (flag == 0) && std::isnan(p[2]) == (flag == 1));
}

TEST(MakeModifiedRotation, TurnsY1ToZero)
{
    // The larger of d1 * x1^2 and d2 * y1^2 decides the flag: 1 against 4 gives 1, and 50 against
    // 3 in the next line gives 0.
    check_modified<double>(zqr_blas_r7v_drotmg, 1, 1, 1, 2, 1);
    check_modified<double>(zqr_blas_r7v_drotmg, 2, 3, 5, 1, 0);
    // Weights this far from 1 are rescaled, which changes the implied ones too. All four entries
    // must then be stored, under flag -1.
    check_modified<double>(zqr_blas_r7v_drotmg, 1e9, 2, 3, 1, -1);
    check_modified<double>(zqr_blas_r7v_drotmg, 1e-20, 1e-21, 1, 2, -1);
    check_modified<float>(zqr_blas_r7v_srotmg, 1, 1, 1, 2, 1);
    check_modified<float>(zqr_blas_r7v_srotmg, 2, 3, 5, 1, 0);
}

TEST(MakeModifiedRotation, DegenerateInputReturns)
{
    double p[5] = {9, 9, 9, 9, 9}, d1 = 1, d2 = 0, x1 = 3, y1 = 4;
    zqr_blas_r7v_drotmg(&d1, &d2, &x1, &y1, p);
    // A second weight of 0 leaves nothing to turn: the flag is -2, and the other entries of p keep
    // their 9.
    EXPECT_TRUE(p[0] == -2 && p[1] == 9 && d1 == 1 && x1 == 3);
    d1 = -1, d2 = 1;
    zqr_blas_r7v_drotmg(&d1, &d2, &x1, &y1, p);
    // A negative first weight clears the matrix, both weights and x1.
    EXPECT_TRUE(p[0] == -1 && p[1] == 0 && p[4] == 0 && d1 == 0 && d2 == 0 && x1 == 0);
    // None of these may scale for ever.
    const double values[] = {INFINITY, -INFINITY, NAN, 1e308, -1e308, 1, -1, 1e-308, -1e-308, 5e-324, -5e-324, 0};
    for (double a : values)
        for (double b : values)
            for (double c : values)
                for (double d : values) {
                    // Fresh copies for each call, since it overwrites the first three numbers and
                    // the loops still need them.
                    double q[] = {a, b, c};
                    zqr_blas_r7v_drotmg(&q[0], &q[1], &q[2], &d, p);
                    // In single precision 1e308 turns into infinity and 1e-308 into 0. No result
                    // is checked here; it is enough that the calls return.
                    float f[] = {float(a), float(b), float(c)}, y = d, pf[5];
                    zqr_blas_r7v_srotmg(&f[0], &f[1], &f[2], &y, pf);
                }
}

} // namespace
} // namespace zqr
