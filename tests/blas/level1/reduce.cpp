// Routines that make one number of vectors.
#include "vector.h"

namespace zqr {
namespace {

TYPED_TEST_SUITE(OfType, AllTypes);

// Picks the routine by type at compile time. Real results are returned, complex ones are written
// through the first argument. The NAN at the start makes comparisons fail for a type that no
// branch handles.
template <class T> T dotu(int n, const T* x, int incx, const T* y, int incy)
{
    T s = NAN;
    if constexpr (std::is_same_v<T, float>) s = zqr_blas_r7v_xsdot(&n, x, &incx, y, &incy);
    if constexpr (std::is_same_v<T, double>) s = zqr_blas_r7v_xddot(&n, x, &incx, y, &incy);
    if constexpr (std::is_same_v<T, Cx<float>>) zqr_blas_r7v_xcdotu(&s, &n, x, &incx, y, &incy);
    if constexpr (std::is_same_v<T, Cx<double>>) zqr_blas_r7v_xzdotu(&s, &n, x, &incx, y, &incy);
    return s;
}
// Conjugates x, which changes nothing for real types, so these go to dotu.
template <class T> T dotc(int n, const T* x, int incx, const T* y, int incy)
{
    T s = NAN;
    if constexpr (!is_complex<T>) s = dotu(n, x, incx, y, incy);
    if constexpr (std::is_same_v<T, Cx<float>>) zqr_blas_r7v_xcdotc(&s, &n, x, &incx, y, &incy);
    if constexpr (std::is_same_v<T, Cx<double>>) zqr_blas_r7v_xzdotc(&s, &n, x, &incx, y, &incy);
    return s;
}

TYPED_TEST(OfType, Sums)
{
    using T = TypeParam;
    for_all_vectors<T>([](int n, int incx, int incy, int ox, int oy) {
        const Strided<T> x(n, incx, ox), y(n, incy, oy);
        Wide u = 0, c = 0;
        long double products = 0, magnitudes = 0, squares = 0;
        for (int i = 0; i < n; i++) {
            const Wide a = wide(x[i]), b = wide(y[i]);
            u += a * b, c += conj(a) * b;
            // These sums give the scale for the allowed errors. The size of a dot product itself
            // would not do, since its terms can cancel to almost nothing.
            products += size(a) * size(b), magnitudes += std::abs(a.re) + std::abs(a.im), squares += (a * conj(a)).re;
        }
        // The allowance grows with a quarter of the length: n = 10 gives 2 + 4 = 6 epsilons. For n
        // = 0 the scales are 0, so the results must be exactly 0.
        const long double e = (n / 4 + 4) * epsilon<T>;
        EXPECT_LE(size(wide(dotu<T>(n, x.data(), incx, y.data(), incy)) - u), e * products);
        EXPECT_LE(size(wide(dotc<T>(n, x.data(), incx, y.data(), incy)) - c), e * products);
        // The sum of magnitudes takes |re| + |im| of a complex number, not its length.
        EXPECT_NEAR(Blas<T>::asum(&n, x.data(), &incx), magnitudes, e * magnitudes);
        const long double norm = std::sqrt(squares);
        // The norm is held to one epsilon whatever the length.
        EXPECT_NEAR(Blas<T>::nrm2(&n, x.data(), &incx), norm, epsilon<T> * norm);
    });
}

TEST(Dot, InDouble)
{
    // Products of singles are exact in double; the sum of them is too, here.
    for (int n : {-1, 0, 1, 2, 5, 8})
        for (int inc : {-2, -1, 0, 1, 3}) {
            // A step of 0 reads the first element again and again. The vector itself still needs a
            // real step, so it is built with 1.
            const Strided<float> x(n, inc ? inc : 1, 0), y(n, 1, 4);
            const float b = 0x1p-20f;
            const int one = 1;
            double sum = 0;
            for (int i = 0; i < n; i++) {
                // The small parts multiply to 2^-24, which a product rounded to single would lose:
                // the first one is -3 - 2^-11 + 2^-24.
                x[i] = i + 1 + 0x1p-12f, y[i] = i - 3 + 0x1p-12f;
                sum += double(inc ? x[i] : x[0]) * y[i];
            }
            EXPECT_EQ(zqr_blas_r7v_xdsdot(&n, x.data(), &inc, y.data(), &one), sum);
            // b is added in double and the total is rounded once. For n <= 0 just b remains.
            EXPECT_EQ(zqr_blas_r7v_xsdsdot(&n, &b, x.data(), &inc, y.data(), &one), float(sum + b));
        }
}

// Which of the partial sums a term goes to, and how those are added up. Another order can give the same sum by chance.
void check_dots()
{
    const int one = 1, two = 2;
    alignas(16) double ones[80], x[80], p[80];
    alignas(16) float ones_f[160], f[160];
    // Multiplying by ones is exact, so rounding comes from the additions alone. The division by 7
    // fills the low bits, which makes a different order likely to show.
    for (int i = 0; i < 80; i++) ones[i] = 1, x[i] = number<double>() / 7;
    for (int i = 0; i < 160; i++) ones_f[i] = 1, f[i] = number<float>() / 7;

    int n = 8;
    for (int i = 0; i < n; i++) p[i] = x[2 * i];
    // With a step other than 1, even and odd terms are summed apart.
    EXPECT_EQ(zqr_blas_r7v_xddot(&n, x, &two, ones, &one),
              ((p[0] + p[2]) + (p[4] + p[6])) + ((p[1] + p[3]) + (p[5] + p[7])));

    // x and y one number apart: pairs of a group of 32 go to four sums by this list.
    n = 1 + 32 + 4 + 2;
    // One entry for each pair: 16 for the group of 32, then 2 for the four numbers behind it. Sum
    // 3 gets a single pair, sum 2 gets seven.
    const int place[] = {0, 1, 2, 3, 0, 1, 2, 2, 0, 1, 2, 2, 0, 1, 2, 2, 0, 1};
    double sum[4][2] = {};
    const double* q = x + 1;  // behind the number that brings y to its boundary
    for (int i = 0; i < 36; i++) sum[place[i / 2]][i % 2] += q[i];
    double want = x[0];
    want += ((sum[0][0] + sum[1][0]) + (sum[2][0] + sum[3][0])) + ((sum[0][1] + sum[1][1]) + (sum[2][1] + sum[3][1]));
    // The last two numbers are added one by one to the joined sum.
    want += q[36], want += q[37];
    EXPECT_EQ(zqr_blas_r7v_xddot(&n, x, &one, ones + 1, &one), want);

    // Singles, also apart: eight of the last numbers continue the sum in lanes of their own.
    n = 8;
    // f + 1 is 4 bytes past a boundary and ones_f is on one. The lanes are joined crosswise here,
    // 0 with 2 and 1 with 3, unlike in the next case.
    const float lane[] = {f[1] + f[5], f[2] + f[6], f[3] + f[7], f[4] + f[8]};
    EXPECT_EQ(zqr_blas_r7v_xsdot(&n, f + 1, &one, ones_f, &one), (lane[0] + lane[2]) + (lane[1] + lane[3]));

    n = 3 + 64 + 8 + 1;  // together, three numbers before the boundary
    float four[4][4] = {}, s = (f[1] + f[2]) + f[3], t[4];
    // 64 numbers go round four sums of four lanes; the eight behind them all go to sum 0.
    for (int i = 0; i < 72; i++) four[i < 64 ? i / 4 % 4 : 0][i % 4] += f[4 + i];
    for (int l = 0; l < 4; l++) t[l] = (four[0][l] + four[1][l]) + (four[2][l] + four[3][l]);
    // Neighbouring lanes are joined first here, and f[76] comes last on its own.
    s += (t[0] + t[1]) + (t[2] + t[3]);
    s += f[76];
    EXPECT_EQ(zqr_blas_r7v_xsdot(&n, f + 1, &one, ones_f + 1, &one), s);
}

void check_sums()
{
    alignas(16) double x[22];
    alignas(16) float f[20];
    // Positive numbers, so the expected sums need no absolute values.
    for (double& a : x) a = std::abs(number<double>());
    for (float& a : f) a = std::abs(number<float>());

    int n = 11, inc = 2;
    double a[11];
    for (int i = 0; i < n; i++) a[i] = x[2 * i];
    const double eight = ((a[0] + a[2]) + (a[4] + a[6])) + ((a[1] + a[3]) + (a[5] + a[7]));
    // Eight terms are summed as in the dot product with steps, and the remaining three follow in
    // turn.
    EXPECT_EQ(zqr_blas_r7v_xdasum(&n, x, &inc), ((eight + a[8]) + a[9]) + a[10]);

    n = 20, inc = 1;
    float t[4];
    // The last four numbers join the first four before the other blocks are added.
    for (int l = 0; l < 4; l++) t[l] = ((f[l] + f[16 + l]) + f[4 + l]) + (f[8 + l] + f[12 + l]);
    EXPECT_EQ(zqr_blas_r7v_xsasum(&n, f, &inc), (t[0] + t[1]) + (t[2] + t[3]));
}

TEST(Reductions, OrderOfAdditions)
{
    // A wrong order can round to the right sum in one draw, hardly in ten.
    for (int draw = 0; draw < 10; draw++) check_dots(), check_sums();
}

// Complex products are summed in two sets: in turn within blocks, in the first set behind them.
template <class T> T expected_dotu(int n, const T* x, const T* y, bool single_first)
{
    // A 16-byte lane pair holds two single complex numbers or one double. For 71 singles without a
    // first one, 0 to 63 switch sets after every two numbers, and 64 to 70 all go to set 0.
    const int lanes = 16 / sizeof(T), block = lanes == 2 ? 32 : 2;
    Real<T> sum[2][2][4] = {};
    const auto add = [&](int i, int set, int lane) {
        // The four kinds of products stay apart up to the end, where one subtraction and one
        // addition make the result.
        const Real<T> products[] = {x[i].re * y[i].re, x[i].im * y[i].im, x[i].im * y[i].re, x[i].re * y[i].im};
        for (int k = 0; k < 4; k++) sum[set][lane][k] += products[k];
    };
    if (single_first) add(0, 0, 0);
    for (int i = 0, m = n - single_first; i < m; i++)
        add(i + single_first, i < m / block * block ? i / lanes % 2 : 0, i % lanes);
    Real<T> s[4];
    // The sets are joined before the lanes.
    for (int k = 0; k < 4; k++) s[k] = (sum[0][0][k] + sum[1][0][k]) + (sum[0][1][k] + sum[1][1][k]);
    return {s[0] - s[1], s[2] + s[3]};
}

TEST(Dot, OrderOfComplexAdditions)
{
    for (int n : {1, 2, 3, 32, 33, 34, 71, 100})
        for (int ox : {0, 8})
            for (int oy : {0, 8}) {
                const Strided<Cx<float>> x(n, 1, ox), y(n, 1, oy);
                // When both vectors start 8 bytes past a boundary, one single complex number
                // brings them to it. A double complex number has 16 bytes and can't, hence false
                // below.
                EXPECT_TRUE(dotu(n, x.data(), 1, y.data(), 1) == expected_dotu(n, x.data(), y.data(), ox && oy)) << n;
                const Strided<Cx<double>> zx(n, 1, ox), zy(n, 1, oy);
                EXPECT_TRUE(dotu(n, zx.data(), 1, zy.data(), 1) == expected_dotu(n, zx.data(), zy.data(), false)) << n;
            }
}

TEST(Dot, CancelledPartIsPositiveZero)
{
    const int n = 3, one = 1;
    alignas(16) Cx<double> x[] = {{1, 2}, {3, -4}, {5, 6}}, s;
    zqr_blas_r7v_xzdotc(&s, &n, x, &one, x, &one);
    EXPECT_EQ(s.re, 91);
    // -0 equals 0 in a comparison, so the sign has to be checked separately.
    EXPECT_FALSE(std::signbit(s.im) || s.im);
}

TEST(Norm, FullRange)
{
    const int n = 2, one = 1;
    // The square of 1e30 is beyond single precision, though the norm is not. For 3e38 the norm
    // itself, about 4.2e38, is too large, so infinity is right.
    const float f[] = {1e30f, 1e30f}, f_max[] = {3e38f, 3e38f};
    EXPECT_FLOAT_EQ(zqr_blas_r7v_xsnrm2(&n, f, &one), 1.4142135e30f);
    EXPECT_EQ(zqr_blas_r7v_xsnrm2(&n, f_max, &one), INFINITY);
    const double d[] = {1e200, 1e200}, tiny[] = {4.9406564584124654e-324, 0};
    EXPECT_DOUBLE_EQ(zqr_blas_r7v_xdnrm2(&n, d, &one), 1.4142135623730951e200);
    // The square of the smallest subnormal number is 0 in double, yet the norm must return the
    // number itself.
    EXPECT_EQ(zqr_blas_r7v_xdnrm2(&n, tiny, &one), tiny[0]);
    EXPECT_EQ(zqr_blas_r7v_xdznrm2(&one, tiny, &one), tiny[0]);
}

TYPED_TEST(OfType, PlaceOfFirstExtreme)
{
    using T = TypeParam;
    for (int n = 1; n < 42; n++)
        for (int inc : {1, 2, 3})
            for (int offset = 0; offset < 16; offset += sizeof(Real<T>)) {
                const Strided<T> x(n, inc, offset);
                // The background is 3, 5, 7, so the magnitude 9 is the largest and 1 the smallest.
                // Both are set as negative numbers, which a comparison with signs would get wrong.
                for (int i = 0; i < n; i++) x[i] = (i % 3 - 1) * 2 + 5;
                // The extreme may stand at two places, and the first must win. Results count from
                // 1.
                const int first = rand() % n, again = first + rand() % (n - first);
                x[first] = x[again] = -9;
                ASSERT_EQ(Blas<T>::amax(&n, x.data(), &inc), first + 1) << n << ' ' << inc << ' ' << offset;
                x[first] = x[again] = -1;
                ASSERT_EQ(Blas<T>::amin(&n, x.data(), &inc), first + 1) << n << ' ' << inc << ' ' << offset;
            }
    const T x[5] = {1};
    // An empty vector or a step that isn't positive gives 0, which is no valid place.
    const int none = 0, five = 5, back = -1, one = 1;
    EXPECT_EQ(Blas<T>::amax(&none, x, &one), 0);
    EXPECT_EQ(Blas<T>::amin(&five, x, &none), 0);
    EXPECT_EQ(Blas<T>::amax(&five, x, &back), 0);
}

// A NaN takes over only where elements are compared one by one, and the next element takes over from it.
TEST(Place, WithNaNs)
{
    const auto place = [](std::vector<float> v) {
        std::vector<float> spread(2 * v.size());
        // The gaps hold zeros, and the step of 2 must skip them.
        for (size_t i = 0; i < v.size(); i++) spread[2 * i] = v[i];
        const int n = v.size(), two = 2;
        return zqr_blas_r7v_xisamax(&n, spread.data(), &two);
    };
    EXPECT_EQ(place({5, 1, NAN, 0, 0}), 3);
    EXPECT_EQ(place({NAN, 1, 2, 3, 4}), 1);
    // The last element is reported although 4 is larger, because it follows the NaN's reign.
    EXPECT_EQ(place({NAN, 1, 2, 3, 4, 0.5}), 6);
    const Cx<double> z[] = {{1, 0}, {NAN, 0}, {0.5, 0}};
    const int three = 3, one = 1;
    EXPECT_EQ(zqr_blas_r7v_xizamax(&three, z, &one), 3);
}

TEST(Place, ComplexMagnitude)
{
    const int n = 2, one = 1;
    const Cx<float> c[] = {{0, 6}, {3, 4}}, same[] = {{1, 0}, {1, 0x1p-24f}};
    const Cx<double> z[] = {{1, 0}, {1, 0x1p-24}};
    // |re| + |im| is 6 against 7. By true length it would be 6 against 5, and the first would win.
    EXPECT_EQ(zqr_blas_r7v_xicamax(&n, c, &one), 2);
    EXPECT_EQ(zqr_blas_r7v_xicamin(&n, c, &one), 1);
    // 1 + 2^-24 rounds to 1 in single precision, so this is a tie and the first wins; in double
    // the second is larger.
    EXPECT_EQ(zqr_blas_r7v_xicamax(&n, same, &one), 1);
    EXPECT_EQ(zqr_blas_r7v_xizamax(&n, z, &one), 2);
}

TEST(DotOfFloats, InDoublePrecisionWithItsOwnSteps)
{
    const int n = 2, one = 1, two = 2;
    const float x[] = {1, 2}, y[] = {3, 9, 5};
    // 1 * 3 + 2 * 5 = 13; the 9 lies between the steps of y.
    EXPECT_EQ(zqr_blas_r7v_xdsdot(&n, x, &one, y, &two), 13);
}

} // namespace
} // namespace zqr
