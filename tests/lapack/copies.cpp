/*
 * Checks sums of whole or trapezoidal matrices, beta * b + alpha * a, with b in a full or a packed
 * array, and the rank-1 update of a packed complex symmetric triangle. Plain loops over copies of
 * the operands give the expected arrays.
 */
#include "../blas/level2/operands.h"
#include <climits>

namespace {

#define COPIES(l, T) DECLARE(zqr_lapack_ps_r7v_##l##lacpy2) DECLARE(zqr_lapack_ps_r7v_##l##lacpy3)
ZQR_SDCZ(COPIES)
DECLARE(zqr_lapack_ps_r7v_cspr)

template <class T> void check_sums(Routine* full, Routine* packed)
{
    struct { int m, n; } sizes[] = {{0, 3}, {3, 0}, {1, 1}, {6, 6}, {3, 9}, {9, 3}};
    for (auto [m, n] : sizes)
        for (const char* uplo : {"U", "l", "x"}) {
            // Leading dimensions beyond m leave gaps between the columns, and those of b must stay
            // as they were.
            const int lda = m + 1, ldb = m + 2;
            const auto a = numbers<T>(lda * n);
            const T alpha = number<T>(), beta = number<T>();
            auto b = numbers<T>(ldb * n), p = numbers<T>(m * n), expected_b = b, expected_p = p;
            int next = 0;
            for (int j = 0; j < n; j++)
                for (int i = 0; i < m; i++) {
                    // `next` moves on for stored elements alone: a 3 x 9 upper trapezoid packs 1 +
                    // 2 + 7 * 3 = 24 of its 27 elements.
                    if (*uplo == 'x' || (*uplo == 'U' ? i > j : i < j)) continue;
                    for (T* t : {&expected_b[i + j * ldb], &expected_p[next++]})
                        *t = beta * *t + alpha * a[i + j * lda];
                }
            full(uplo, &m, &n, a.data(), &lda, &alpha, b.data(), &ldb, &beta);
            packed(uplo, &m, &n, a.data(), &lda, &alpha, p.data(), &beta);
            EXPECT_TRUE(same(b, expected_b) && same(p, expected_p)) << m << 'x' << n << *uplo;
        }
}

TEST(Trapezoids, Sums)
{
#define CHECK(l, T) check_sums<T>(zqr_lapack_ps_r7v_##l##lacpy2, zqr_lapack_ps_r7v_##l##lacpy3);
    ZQR_SDCZ(CHECK)
}

TEST(Trapezoids, WithoutRowsNothingIsAdded)
{
    const int m = INT_MIN, n = 3, lda = 1;
    const double a[n] = {}, one = 1;
    double b = 5;
    // A negative row count must count as no rows; b is a single element that would show an update.
    for (const char* uplo : {"U", "L"}) zqr_lapack_ps_r7v_dlacpy3(uplo, &m, &n, a, &lda, &one, &b, &one);
    EXPECT_EQ(b, 5);
}

TEST(PackedSymmetric, Rank1Update)
{
    using T = Cx<float>;
    for (int n : {0, 1, 3, 8})
        for (int inc : {1, -1, 2, 0})
            for (const char* uplo : {"u", "L"})
                for (T alpha : {T(0), number<T>()}) {
                    auto x = numbers<T>(2 * n + 1), a = numbers<T>(n * (n + 1) / 2), expected = a;
                    if (n > 2 && inc) x[2] = 0;
                    // A negative inc walks backwards: with n = 3 and inc = -1, k = 0 reads x[2].
                    // With inc 0, x[0] serves for every k.
                    const auto at = [&](int k) { return x[(inc < 0 ? k - n + 1 : k) * inc]; };
                    int next = 0;
                    for (int j = 0; j < n; j++)
                        for (int i = *uplo == 'u' ? 0 : j; i < (*uplo == 'u' ? j + 1 : n); i++, next++)
                            if (!(alpha == 0) && !(at(j) == 0)) expected[next] += at(i) * (alpha * at(j));
                    zqr_lapack_ps_r7v_cspr(uplo, &n, &alpha, x.data(), &inc, a.data());
                    EXPECT_TRUE(same(a, expected)) << n << ' ' << inc << *uplo;
                }
}

} // namespace
