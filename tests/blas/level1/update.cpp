// Routines that change vectors, element by element.
#include "vector.h"

namespace zqr {
namespace {

// Runs the routines that change vectors on copies of the same operands and compares each element
// with a result worked out beside it. Arithmetic on mixed lengths, steps and offsets is compared
// in Wide within a tolerance, while moves must be exact. Further tests fix what happens with step
// 0, with infinite or NaN operands, with zero factors and with signalling NaNs. The last part
// calls single complex axpy kernels and demands the exact rounding that follows from one order of
// additions.
TYPED_TEST_SUITE(OfType, AllTypes);

TYPED_TEST(OfType, AnyVectors)
{
    using T = TypeParam;
    for_all_vectors<T>([](int n, int incx, int incy, int ox, int oy) {
        // x and y stay as they are, and each routine changes its own copies, so that the expected
        // values can be taken from the originals afterwards.
        const Strided<T> x(n, incx, ox), y(n, incy, oy);
        const T alpha = number<T>(), beta = number<T>();
        const Real<T> c = number<Real<T>>();
        const auto near = [&](T got, Wide want) { EXPECT_LE(size(wide(got) - want), 200 * epsilon<T>); };

        Strided<T> sum = y, scaled = x, copy = y, left = x, right = y, both = y, turned_x = x, turned_y = y;
        Blas<T>::axpby(&n, &alpha, x.data(), &incx, &beta, both.data(), &incy);
        // alpha serves as the sine here. For complex numbers the cosine stays real and the sine is
        // complex, so y becomes c y - conj(s) x, with the conjugate on that side only.
        Blas<T>::rot(&n, turned_x.data(), &incx, turned_y.data(), &incy, &c, &alpha);
        Blas<T>::axpy(&n, &alpha, x.data(), &incx, sum.data(), &incy);
        Blas<T>::scal(&n, &alpha, scaled.data(), &incx);
        Blas<T>::copy(&n, x.data(), &incx, copy.data(), &incy);
        Blas<T>::swap(&n, left.data(), &incx, right.data(), &incy);
        for (int i = 0; i < n; i++) {
            const Wide a = wide(x[i]), b = wide(y[i]), f = wide(alpha);
            near(sum[i], f * a + b);
            near(scaled[i], f * a);
            near(both[i], f * a + wide(beta) * b);
            near(turned_x[i], wide(c) * a + f * b);
            near(turned_y[i], wide(c) * b - conj(f) * a);
            EXPECT_EQ(T(copy[i]), T(x[i]));
            EXPECT_EQ(T(left[i]), T(y[i]));
            EXPECT_EQ(T(right[i]), T(x[i]));
        }
        // For n of 0 or -1 the loop above compares nothing, and this is the check that remains.
        for (const auto& v : {sum, scaled, copy, left, right, both, turned_x, turned_y}) {
            EXPECT_TRUE(v.others_kept());
        }
    });
}

TYPED_TEST(OfType, StepZeroTakesEachInTurn)
{
    using T = TypeParam;
    // With step 0 all 19 operations hit the one element of y, each seeing the result of the one
    // before. The sum is 1 + 2 * (0 + ... + 18) = 343 and the power is 2 to the 19th, both exact
    // in float.
    const int n = 19, one = 1, zero = 0;
    const T alpha = 2;
    Strided<T> x(n, 1, 0), y(1, 1, 0);
    T sum = 1, power = 1;
    for (int i = 0; i < n; i++) x[i] = i, sum += T(2 * i), power = power * alpha;
    y[0] = 1;
    Blas<T>::axpy(&n, &alpha, x.data(), &one, y.data(), &zero);
    EXPECT_EQ(T(y[0]), sum);
    y[0] = 1;
    Blas<T>::scal(&n, &alpha, y.data(), &zero);
    EXPECT_EQ(T(y[0]), power);
    // Each swap hands on what the previous one left in y: x[0] gets the power, x[1] gets the old
    // x[0], and so on. So x ends with 17 and y with 18, the old last element.
    Blas<T>::swap(&n, x.data(), &one, y.data(), &zero);
    EXPECT_EQ(T(x[0]), power);
    EXPECT_EQ(T(x[n - 1]), T(n - 2));
    EXPECT_EQ(T(y[0]), T(n - 1));
}

TYPED_TEST(OfType, SpecialFactors)
{
    using T = TypeParam;
    const int n = 5, one = 1;
    Strided<T> x(n, 1, 0), y(n, 1, 0);
    const Strided<T> old = y;
    for (int i = 0; i < n; i++) x[i] = INFINITY;
    const T zero = -0.0;
    // Zero times infinity is NaN, so y can only stay equal if axpy returns on a zero factor, here
    // a negative zero, without multiplying.
    Blas<T>::axpy(&n, &zero, x.data(), &one, y.data(), &one);
    EXPECT_EQ(y, old);
    // scal has no such shortcut: a zero factor is multiplied like any other, and infinity becomes
    // NaN instead of 0.
    Blas<T>::scal(&n, &zero, x.data(), &one);
    const T nan = NAN;
    Blas<T>::axpy(&n, &nan, old.data(), &one, y.data(), &one);
    for (int i = 0; i < n; i++) EXPECT_TRUE(std::isnan(size(wide(x[i]))) && std::isnan(size(wide(y[i]))));
}

TYPED_TEST(OfType, ZeroBetaDoesNotReadY)
{
    using T = TypeParam;
    for (int incx : {1, 2})
        for (int n : {1, 6, 19}) {
            const int one = 1;
            const Strided<T> x(n, incx, 8);
            Strided<T> y(n, 1, 0);
            const T alpha = number<T>(), zero = -0.0, no = 0, unit = 1;
            // Any read of y would carry NaN into the result, even when multiplied by a zero beta.
            for (int i = 0; i < n; i++) y[i] = NAN;
            Blas<T>::axpby(&n, &alpha, x.data(), &incx, &zero, y.data(), &one);
            for (int i = 0; i < n; i++) EXPECT_TRUE(T(y[i]) == T(x[i]) * alpha);
            const Strided<T> old = y;
            // With alpha 0 and beta 1 nothing changes, and with alpha 0 and beta 2 y is exactly
            // doubled.
            Blas<T>::axpby(&n, &no, x.data(), &incx, &unit, y.data(), &one);
            EXPECT_EQ(y, old);
            const T two = 2;
            Blas<T>::axpby(&n, &no, x.data(), &incx, &two, y.data(), &one);
            for (int i = 0; i < n; i++) EXPECT_TRUE(T(y[i]) == T(old[i]) * two);
        }
}

// Signalling NaNs keep their bits in every place and on every path.
TYPED_TEST(OfType, MovesKeepAllBits)
{
    using T = TypeParam;
    const int n = 11;
    for (int inc : {1, -1, 2}) {
        Strided<T> x(n, inc, 4), y(n, 1, 0);
        const int one = 1;
        for (int i = 0; i < n; i++)
            for (unsigned k = 0; k < sizeof(T); k += sizeof(Real<T>)) {
                // The top bit of the fraction is clear and the rest is not 0, which makes a NaN
                // signalling; arithmetic on it would set that bit. Adding i gives each element its
                // own pattern, so that a misplaced one is noticed. The bits go in by memcpy, never
                // as a number.
                const uint64_t s = 0x7ff0000000000001 + i, f = 0x7f800001 + i;
                memcpy((char*)&x[i] + k, sizeof(Real<T>) == 4 ? &f : &s, sizeof(Real<T>));
            }
        const Strided<T> old = x;
        const auto arrived = [&] {
            for (int i = 0; i < n; i++)
                if (memcmp(&old[i], &y[i], sizeof(T))) return false;
            return true;
        };
        Blas<T>::copy(&n, x.data(), &inc, y.data(), &one);
        EXPECT_TRUE(arrived());
        // Without clearing y, the values left by copy would pass for those that swap has to bring.
        memset(y.data(), 0, n * sizeof(T));
        Blas<T>::swap(&n, x.data(), &inc, y.data(), &one);
        EXPECT_TRUE(arrived());
    }
}

TEST(Scal, RealFactorOfComplexVector)
{
    for (int n : {0, 1, 4, 9})
        for (int inc : {-2, -1, 1, 2}) {
            const Strided<Cx<float>> c(n, inc, 8);
            const Strided<Cx<double>> z(n, inc, 8);
            Strided<Cx<float>> sc = c;
            Strided<Cx<double>> sz = z;
            const float f = 0.7f;
            const double d = 0.7;
            zqr_blas_r7v_xcsscal(&n, &f, sc.data(), &inc);
            zqr_blas_r7v_xzdscal(&n, &d, sz.data(), &inc);
            for (int i = 0; i < n; i++) {
                const Cx<float> a = c[i];
                const Cx<double> b = z[i];
                // Each part is multiplied once by the real factor and rounded once, so the
                // comparison can be exact.
                EXPECT_TRUE(Cx<float>(sc[i]) == Cx<float>(a.re * f, a.im * f));
                EXPECT_TRUE(Cx<double>(sz[i]) == Cx<double>(b.re * d, b.im * d));
            }
            EXPECT_TRUE(sc.others_kept() && sz.others_kept());
        }
}

// What a complex alpha x + y adds up first depends on the bytes that x and y lie past a boundary of 16.
template <class T> void check_order(decltype(zqr_blas_r7v_xcaxpy)* axpy, bool second)
{
    using R = Real<T>;
    // Three orders are possible for each part. Either alpha x is finished before y is added, or y
    // is added to the product with the real part of alpha, or to the one with its imaginary part,
    // and the other product follows. They differ only in rounding.
    const auto expected = [&](int i, int n, int ox, int oy, T a, T x, T y) -> T {
        const R rr = a.re * x.re, ii = -a.im * x.im, ri = a.re * x.im, ir = a.im * x.re;
        const T finished = {(rr + ii) + y.re, (ri + ir) + y.im}, re_first = {(rr + y.re) + ii, (ri + y.im) + ir},
                im_first = {(ii + y.re) + rr, (ir + y.im) + ri};
        // Two float complex numbers fill 16 bytes. With y 8 bytes past a boundary the first
        // element stands alone, and for even n the last one too: n = 32 gives 1 + 15 pairs + 1.
        // With y on a boundary only the last of an odd n is alone.
        const bool single = sizeof(T) == 8 && (oy ? i == 0 || (n % 2 == 0 && i == n - 1) : n % 2 && i == n - 1);
        if (second) return re_first;
        // The order of these cases matters, since each one relies on the offsets ruled out above
        // it.
        if (ox % 8 || oy % 8) return finished;
        if (ox == oy) return single ? finished : re_first;
        if (oy == 0) return im_first;
        if (sizeof(T) == 8) return finished;
        // Here x is on a boundary and y 8 bytes past one, so 16 bytes of y hold the imaginary part
        // of one element and the real part of the next. The first real and the last imaginary part
        // are left over and get the finished product.
        return {i == 0 ? finished.re : re_first.re, i == n - 1 ? finished.im : im_first.im};
    };
    for (int n : {1, 2, 3, 32, 33})
        for (int ox : {0, 4, 8})
            for (int oy : {0, 4, 8}) {
                const Strided<T> x(n, 1, ox), y(n, 1, oy);
                Strided<T> sum = y;
                const T a = number<T>();
                const int one = 1;
                axpy(&n, &a, x.data(), &one, sum.data(), &one);
                for (int i = 0; i < n; i++) {
                    const T want = expected(i, n, ox, oy, a, x[i], y[i]);
                    ASSERT_TRUE(T(sum[i]) == want) << "n " << n << ", i " << i << ", offsets " << ox << ' ' << oy;
                }
            }
}

// The kernels are called by their own names, so that the expected order does not hang on which one
// a general call reaches.
extern "C" decltype(zqr_blas_r7v_xcaxpy) zqr_blas_r7v_xcaxpy_yfo, zqr_blas_r7v_caxpy_a_yfo, zqr_blas_r7v_xzaxpy_yfo,
    zqr_blas_r7v_zaxpy_a_yfo, zqr_blas_r7v_xzaxpy_wqe, zqr_blas_r7v_zaxpy_a_wqe;

TEST(ComplexAxpy, OrderOfAdditions)
{
    for (auto f : {zqr_blas_r7v_xcaxpy_yfo, zqr_blas_r7v_caxpy_a_yfo}) check_order<Cx<float>>(f, false);
    for (auto f : {zqr_blas_r7v_xzaxpy_yfo, zqr_blas_r7v_zaxpy_a_yfo}) check_order<Cx<double>>(f, false);
    for (auto f : {zqr_blas_r7v_xzaxpy_wqe, zqr_blas_r7v_zaxpy_a_wqe}) check_order<Cx<double>>(f, true);
}

TEST(ComplexAxpy, ZeroAlpha)
{
    const int one = 1;
    // The first routine returns on a zero alpha and never meets the infinity. The second
    // multiplies all the same, and zero times infinity turns y into NaN.
    const Cx<double> zero = 0, x = INFINITY;
    Cx<double> y = 1;
    zqr_blas_r7v_xzaxpy(&one, &zero, &x, &one, &y, &one);
    EXPECT_TRUE(y == 1);
    zqr_blas_r7v_zaxpy_a(&one, &zero, &x, &one, &y, &one);
    EXPECT_TRUE(std::isnan(y.re) && std::isnan(y.im));
}

} // namespace
} // namespace zqr
