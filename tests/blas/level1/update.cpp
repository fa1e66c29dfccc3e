// Routines that change vectors, element by element.
#include "vector.h"

namespace zqr {
namespace {

TYPED_TEST_SUITE(OfType, AllTypes);

TYPED_TEST(OfType, AxpyScalCopySwap)
{
    using T = TypeParam;
    for_all_vectors<T>([](int n, int incx, int incy, int ox, int oy) {
        const Vector<T> x(n, incx, ox), y(n, incy, oy);
        const T alpha = random_number<T>();
        const auto near = [&](T got, Wide want, T a, T b) {
            const long double bound = 4 * epsilon<T> * (size(wide(alpha)) * size(wide(a)) + size(wide(b)));
            EXPECT_LE(size(wide(got) - want), bound);
        };

        Vector<T> sum = y, scaled = x, copy = y, left = x, right = y;
        Blas<T>::axpy(&n, &alpha, x.data(), &incx, sum.data(), &incy);
        Blas<T>::scal(&n, &alpha, scaled.data(), &incx);
        Blas<T>::copy(&n, x.data(), &incx, copy.data(), &incy);
        Blas<T>::swap(&n, left.data(), &incx, right.data(), &incy);
        for (int i = 0; i < n; i++) {
            near(sum[i], wide(alpha) * wide<T>(x[i]) + wide<T>(y[i]), x[i], y[i]);
            near(scaled[i], wide(alpha) * wide<T>(x[i]), x[i], 0);
            EXPECT_EQ(T(copy[i]), T(x[i]));
            EXPECT_EQ(T(left[i]), T(y[i]));
            EXPECT_EQ(T(right[i]), T(x[i]));
        }
        for (const auto& v : {sum, scaled, copy, left, right}) EXPECT_TRUE(v.untouched_between());
    });
}

TYPED_TEST(OfType, StepZeroTakesEachInTurn)
{
    using T = TypeParam;
    const int n = 19, one = 1, zero = 0;
    const T alpha = 2;
    Vector<T> x(n, 1, 0), y(1, 1, 0);
    T sum = 1, power = 1;
    for (int i = 0; i < n; i++) x[i] = i, sum += T(2 * i), power = power * alpha;
    y[0] = 1;
    Blas<T>::axpy(&n, &alpha, x.data(), &one, y.data(), &zero);
    EXPECT_EQ(T(y[0]), sum);
    y[0] = 1;
    Blas<T>::scal(&n, &alpha, y.data(), &zero);
    EXPECT_EQ(T(y[0]), power);
    Blas<T>::swap(&n, x.data(), &one, y.data(), &zero);
    EXPECT_EQ(T(x[0]), power);
    EXPECT_EQ(T(x[n - 1]), T(n - 2));
    EXPECT_EQ(T(y[0]), T(n - 1));
}

TYPED_TEST(OfType, SpecialFactors)
{
    using T = TypeParam;
    const int n = 5, one = 1;
    Vector<T> x(n, 1, 0), y(n, 1, 0);
    const Vector<T> old = y;
    for (int i = 0; i < n; i++) x[i] = INFINITY;
    const T zero = -0.0;
    Blas<T>::axpy(&n, &zero, x.data(), &one, y.data(), &one);
    EXPECT_EQ(y, old);
    Blas<T>::scal(&n, &zero, x.data(), &one);
    const T nan = NAN;
    Blas<T>::axpy(&n, &nan, old.data(), &one, y.data(), &one);
    for (int i = 0; i < n; i++) EXPECT_TRUE(std::isnan(size(wide<T>(x[i]))) && std::isnan(size(wide<T>(y[i]))));
}

// Signalling NaNs keep their bits in every place and on every path.
TYPED_TEST(OfType, MovesKeepAllBits)
{
    using T = TypeParam;
    const int n = 11;
    for (int inc : {1, -1, 2}) {
        Vector<T> x(n, inc, 4), y(n, 1, 0);
        const int one = 1;
        for (int i = 0; i < n; i++)
            for (unsigned k = 0; k < sizeof(T); k += sizeof(Real<T>)) {
                const uint64_t s = 0x7ff0000000000001 + i, f = 0x7f800001 + i;
                memcpy(x[i].at + k, sizeof(Real<T>) == 4 ? &f : &s, sizeof(Real<T>));
            }
        const Vector<T> old = x;
        const auto arrived = [&] {
            for (int i = 0; i < n; i++)
                if (memcmp(old[i].at, y[i].at, sizeof(T))) return false;
            return true;
        };
        Blas<T>::copy(&n, x.data(), &inc, y.data(), &one);
        EXPECT_TRUE(arrived());
        memset(y.data(), 0, n * sizeof(T));
        Blas<T>::swap(&n, x.data(), &inc, y.data(), &one);
        EXPECT_TRUE(arrived());
    }
}

TEST(Scal, RealFactorOfComplexVector)
{
    for (int n : {0, 1, 4, 9})
        for (int inc : {-2, -1, 1, 2}) {
            const Vector<Cx<float>> c(n, inc, 8);
            const Vector<Cx<double>> z(n, inc, 8);
            Vector<Cx<float>> sc = c;
            Vector<Cx<double>> sz = z;
            const float f = 0.7f;
            const double d = 0.7;
            zqr_blas_r7v_xcsscal(&n, &f, sc.data(), &inc);
            zqr_blas_r7v_xzdscal(&n, &d, sz.data(), &inc);
            for (int i = 0; i < n; i++) {
                const Cx<float> a = c[i];
                const Cx<double> b = z[i];
                EXPECT_TRUE(Cx<float>(sc[i]) == Cx<float>(a.re * f, a.im * f));
                EXPECT_TRUE(Cx<double>(sz[i]) == Cx<double>(b.re * d, b.im * d));
            }
            EXPECT_TRUE(sc.untouched_between() && sz.untouched_between());
        }
}

} // namespace
} // namespace zqr
