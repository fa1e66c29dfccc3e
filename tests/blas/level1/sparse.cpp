// Compressed sparse vectors against dense ones.
#include "vector.h"

namespace zqr {
namespace {

// Checks the sparse routines on short index lists that count from 1, so that entry k of the list
// means y[k - 1]. Sparse picks the four routines for a number type, and the typed test sends one y
// through adding, gathering, clearing and scattering in that order. The dot product tests compare
// for equality, which fixes the order of additions where rounding shows it. The rotation tests
// work out their results by hand.
template <class T> struct Sparse;
#define ZQR_TEST_SPARSE(l, T)                               \
    template <> struct Sparse<T> {                          \
        static constexpr auto axpyi = zqr_blas_r7v_##l##axpyi;  \
        static constexpr auto gthr = zqr_blas_r7v_##l##gthr;    \
        static constexpr auto gthrz = zqr_blas_r7v_##l##gthrz;  \
        static constexpr auto sctr = zqr_blas_r7v_##l##sctr;    \
    };
ZQR_SDCZ(ZQR_TEST_SPARSE)
TYPED_TEST_SUITE(OfType, AllTypes);

TYPED_TEST(OfType, RepeatedIndicesActInOrder)
{
    using T = TypeParam;
    // Index 3 comes twice, so its element takes both terms: 30 + 2 * 1 + 2 * 3 = 38. A routine
    // that read all of y before writing would lose one of them.
    const int index[] = {3, 1, 3, 6, 5}, none = -1, n = 5;
    const T x[n] = {1, 2, 3, 4, 5}, alpha = 2, zero = 0;
    T y[6] = {10, 20, 30, 40, 50, 60}, g[n], z[n];

    // A zero factor and a negative count must both leave y alone, as the sums below start from the
    // first values.
    Sparse<T>::axpyi(&n, &zero, x, index, y);
    Sparse<T>::axpyi(&none, &alpha, x, index, y);
    Sparse<T>::axpyi(&n, &alpha, x, index, y);
    const T sum[6] = {14, 20, 38, 40, 60, 68}, gathered[n] = {38, 14, 38, 68, 60}, zeroed[n] = {38, 14, 0, 68, 60};
    for (int i = 0; i < 6; i++) EXPECT_TRUE(y[i] == sum[i]);
    Sparse<T>::gthr(&n, y, g, index);
    Sparse<T>::gthrz(&n, y, z, index);
    for (int i = 0; i < n; i++) EXPECT_TRUE(g[i] == gathered[i] && z[i] == zeroed[i]);
    // Gathering with clearing reads index 3 twice, so the second read finds 0. Scattering writes 1
    // and then 3 there, and the last one stays.
    const T left[6] = {0, 20, 0, 40, 0, 0}, scattered[6] = {2, 20, 3, 40, 5, 4};
    for (int i = 0; i < 6; i++) EXPECT_TRUE(y[i] == left[i]);
    Sparse<T>::sctr(&n, x, index, y);
    for (int i = 0; i < 6; i++) EXPECT_TRUE(y[i] == scattered[i]);
}

TEST(SparseDot, OrderOfAdditions)
{
    const int index[] = {4, 2, 1, 3}, n = 4, none = 0;
    // x starts on a 16-byte boundary and x + 1 lies 8 bytes past one. The first sums even and odd
    // terms apart, the second goes strictly in turn.
    alignas(16) double x[6];
    double y[4], p[4];
    for (double& a : x) a = number<double>();
    for (double& a : y) a = number<double>();
    for (int i = 0; i < n; i++) p[i] = x[i] * y[index[i] - 1];
    EXPECT_EQ(zqr_blas_r7v_ddoti(&n, x, index, y), (p[0] + p[2]) + (p[1] + p[3]));
    for (int i = 0; i < n; i++) p[i] = x[i + 1] * y[index[i] - 1];
    EXPECT_EQ(zqr_blas_r7v_ddoti(&n, x + 1, index, y), ((p[0] + p[1]) + p[2]) + p[3]);
    EXPECT_EQ(zqr_blas_r7v_ddoti(&none, x, index, y), 0);
    // In float 1 + 0x1p24f rounds back to 0x1p24f, so the running sum ends at 0. Adding in pairs
    // would give 2.
    const float xf[] = {1, 0x1p24f, 1, -0x1p24f}, ones[] = {1, 1, 1, 1};
    EXPECT_EQ(zqr_blas_r7v_sdoti(&n, xf, index, ones), 0);  // each 1 is lost in turn
}

template <class T, class F> void check_complex(F dotui, F dotci)
{
    const int index[] = {3, 1, 2, 3, 1, 2, 2};
    const T y[] = {{1, 2}, {-3, 1}, {0, 1}};
    for (int n = 0; n < 7; n++)
        for (int offset : {0, 8}) {
            const Strided<T> x(n, 1, offset);
            // NaN equals nothing, so a routine that writes no result for n = 0 fails here.
            T u = 0, c = 0, got_u = NAN, got_c = NAN;
            for (int i = 0; i < n; i++) {
                const T a = x[i] = {Real<T>(i + 1), Real<T>(2 - i)};
                u += a * y[index[i] - 1], c += conj(a) * y[index[i] - 1];
            }
            dotui(&got_u, &n, x.data(), index, y);
            dotci(&got_c, &n, x.data(), index, y);
            EXPECT_TRUE(got_u == u && got_c == c) << n;
        }
}
TEST(SparseDot, Complex)
{
    check_complex<Cx<float>>(zqr_blas_r7v_cdotui, zqr_blas_r7v_cdotci);
    check_complex<Cx<double>>(zqr_blas_r7v_zdotui, zqr_blas_r7v_zdotci);
}

TEST(SparseRotation, InTurn)
{
    const int n = 2, index[] = {2, 2};
    double x[] = {1, 2}, y[] = {9, 4};
    const double c = 0.5, s = 2, one = 1, zero = -0.0;
    zqr_blas_r7v_droti(&n, x, index, y, &one, &zero);
    zqr_blas_r7v_droti(&n, x, index, y, &c, &s);  // y: 4, then 0, then -4
    EXPECT_TRUE(x[0] == 8.5 && x[1] == 1 && y[0] == 9 && y[1] == -4);
}

TEST(SparseRotation, CosineOfOneStillRotates)
{
    const int n = 1, index = 1;
    const double c = 1, s = 2;
    double x = 1, y = 3;
    zqr_blas_r7v_droti(&n, &x, &index, &y, &c, &s);
    EXPECT_EQ(x, 7);
    EXPECT_EQ(y, 1);
}

} // namespace
} // namespace zqr
