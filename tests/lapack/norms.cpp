/*
 * Checks matrix norm routines against plain sums in long double. check_norms fills random matrices
 * of several shapes, plants NaN where a routine must not read, derives the largest magnitude, row
 * sum, column sum and root of squares through element, and compares them with what each norm
 * letter returns. Lambdas give the routines one common signature, so general, symmetric and
 * Hermitian matrices share that body. Two further tests cover values whose squares leave the range
 * of double and sums of up to a million terms.
 */
#include "../blas/level2/operands.h"
#include "zqr/lapack.h"

namespace {

enum Kind { general, symmetric, hermitian };

template <class T> long double magnitude(T a) { return hypotl(wide(a).re, wide(a).im); }

// Element (i, j) of a matrix of which one triangle is stored
template <class T> T element(const std::vector<T>& a, int lda, Kind kind, bool upper, int i, int j)
{
    // An element outside the stored triangle is read from its mirror image: with the upper
    // triangle stored, (2, 0) comes from a[0 + 2 * lda]. It is not conjugated for a Hermitian
    // matrix, which does no harm because only magnitudes are taken from it.
    T t = kind != general && upper != (i <= j) ? a[j + i * lda] : a[i + j * lda];
    // check_norms puts NaN into this imaginary part, so the expected values have to drop it as the
    // routine must.
    if constexpr (is_complex<T>) if (kind == hermitian && i == j) t.im = 0;
    return t;
}

template <class T, class Norm> void check_norms(Kind kind, Norm norm)
{
    struct { int m, n; } sizes[] = {{1, 1}, {2, 2}, {3, 3}, {7, 7}, {40, 40}, {5, 3}, {3, 50}, {50, 3}};
    for (auto [m, n] : sizes)
        for (const char* uplo : {"u", "L"}) {
            if (kind != general && m != n) continue;
            // One spare row per column, filled with NaN below, shows up a routine that mistakes
            // lda for m.
            const int lda = m + 1;
            auto a = numbers<T>(lda * n);
            for (int j = 0; j < n; j++) {
                a[m + j * lda] = T(NAN);
                if constexpr (is_complex<T>) if (kind == hermitian) a[j + j * lda].im = NAN;
                // The triangle that uplo does not name becomes NaN: for "u" these are the elements
                // with i > j.
                if (kind != general)
                    for (int i = 0; i < n; i++) if (i != j && (*uplo == 'u') != (i < j)) a[i + j * lda] = T(NAN);
            }
            long double most = 0, squares = 0, row = 0, column = 0;
            const auto at = [&](int i, int j) { return magnitude(element(a, lda, kind, *uplo == 'u', i, j)); };
            for (int i = 0; i < m; i++) {
                long double sum = 0;
                for (int j = 0; j < n; j++) {
                    const auto t = at(i, j);
                    most = std::max(most, t);
                    sum += t;
                    squares += t * t;
                }
                row = std::max(row, sum);
            }
            for (int j = 0; j < n; j++) {
                long double sum = 0;
                for (int i = 0; i < m; i++) sum += at(i, j);
                column = std::max(column, sum);
            }
            // One element per row, which the row sums of "I" need when the matrix is walked by
            // columns.
            std::vector<Real<T>> work(m);
            const struct { const char* which; long double value; } cases[] = {
                {"M", most}, {"o", column},        {"1", column},       {"I", row},
                {"x", 0},    {"F", sqrtl(squares)}, {"e", sqrtl(squares)}};
            for (auto [which, value] : cases)
                EXPECT_TRUE(near(norm(which, uplo, m, n, a.data(), lda, work.data()), wide(value), m))
                    << which << uplo << m << 'x' << n;

            const int i = std::min(m, n) - 1;  // on the diagonal, which every kind reads
            // The NaN pass comes second and overwrites both infinities, so no infinity is left to
            // mix with it.
            for (Real<T> x : {Real<T>(INFINITY), Real<T>(NAN)}) {
                a[i + i * lda] = x;
                a[0] = x;
                for (const char* which : {"M", "1", "I", "F"})
                    EXPECT_TRUE(same(norm(which, uplo, m, n, a.data(), lda, work.data()), x))
                        << which << uplo << m << 'x' << n;
            }
        }
    // An empty matrix has norm 0, and neither the matrix nor the workspace may be touched, as both
    // are null.
    EXPECT_EQ(norm("M", "U", 0, 0, nullptr, 1, nullptr), 0);
}

TEST(Norms, EveryKindOfMatrix)
{
#define GENERAL(l, T)                                                                          \
    check_norms<T>(general, [](auto which, auto, int m, int n, auto a, int lda, auto work) {   \
        return zqr_lapack_ps_r7v_x##l##lange(which, &m, &n, a, &lda, work);                    \
    });
#define TRIANGLE(l, T, name, kind)                                                             \
    check_norms<T>(kind, [](auto which, auto uplo, int, int n, auto a, int lda, auto work) {   \
        return zqr_lapack_ps_r7v_x##l##name(which, uplo, &n, a, &lda, work);                   \
    });
#define SYMMETRIC(l, T) TRIANGLE(l, T, lansy, symmetric)
#define HERMITIAN(l, T) TRIANGLE(l, T, lanhe, hermitian)
    ZQR_SDCZ(GENERAL) ZQR_SDCZ(SYMMETRIC) ZQR_CZ(HERMITIAN)
}

TEST(Norms, NothingOverflowsOnTheWay)
{
    // The square of 3e200 is 9e400, beyond double's limit of about 1.8e308, and the square of
    // 3e-200 underflows to 0. A plain root of squares would thus give infinity or 0 instead of
    // 5e200 and 5e-200.
    const double a[] = {3e200, 4e200, 0, 0};
    const Cx<double> z[] = {{3e200, 4e200}, {3e-200, 4e-200}};
    const int one = 1, two = 2;
    EXPECT_DOUBLE_EQ(zqr_lapack_ps_r7v_xdlange("F", &two, &two, a, &two, nullptr), 5e200);
    EXPECT_DOUBLE_EQ(zqr_lapack_ps_r7v_xzlange("M", &one, &one, z, &one, nullptr), 5e200);
    EXPECT_DOUBLE_EQ(zqr_lapack_ps_r7v_xzlange("1", &one, &one, z + 1, &one, nullptr), 5e-200);
    // hypot of infinity and NaN is infinity by the C standard, so a magnitude taken that way would
    // hide the NaN.
    const Cx<float> mixed[] = {{INFINITY, NAN}};
    EXPECT_NE(zqr_lapack_ps_r7v_xclange("M", &one, &one, mixed, &one, nullptr), INFINITY);
}

TEST(Norms, LongSumsKeepTheirDigits)
{
    // Each shape holds a million elements, so the norm is 0.7 * sqrt(1000000) = 700 however they
    // are split into columns. One running sum would gather rounding errors over a million
    // additions.
    const struct { int rows, columns; } shapes[] = {{1000000, 1}, {1000, 1000}, {2, 500000}};
    const std::vector<double> a(1000000, 0.7);
    for (auto [m, n] : shapes) EXPECT_NEAR(zqr_lapack_ps_r7v_xdlange("F", &m, &n, a.data(), &m, nullptr), 700, 2e-11);

    const int rows = 100000, one = 1;
    const std::vector<Cx<float>> column(rows, {0.7f, 0});
    // Floats near 70000 lie 1/128 apart, so 0.3 allows about 38 such steps after 100000 additions.
    EXPECT_NEAR(zqr_lapack_ps_r7v_xclange("1", &rows, &one, column.data(), &rows, nullptr), 70000, 0.3);
}

} // namespace
