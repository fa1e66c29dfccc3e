/*
 * Tests Cholesky factorization of small matrices in four precisions. plain_cholesky repeats the
 * expected arithmetic element by element, rounding included, and the main test compares the
 * routine's factor with it bit for bit. It also multiplies the factor out again, so that an error
 * shared by routine and reference would not pass. Matrices from definite hold NaN where nothing
 * may be read, and some get a negative diagonal element to make a chosen step fail. Allocation
 * counters are checked around the call.
 */
#include "tests/memory.h"
#include "small.h"

DECLARE(zqr_lapack_ps_r7v_spotrf_small)
DECLARE(zqr_lapack_ps_r7v_dpotrf_small)
DECLARE(zqr_lapack_ps_r7v_cpotrf_small)
DECLARE(zqr_lapack_ps_r7v_zpotrf_small)

EACH_PRECISION(SmallCholesky)

namespace {

template <class T> int potrf(char uplo, Small<T>& a)
{
    // double and Cx<float> both have 8 bytes, so double has to be ruled out by type before the
    // size tells the complex ones apart.
    const auto routine = std::is_same_v<T, float> ? zqr_lapack_ps_r7v_spotrf_small
                         : std::is_same_v<T, double> ? zqr_lapack_ps_r7v_dpotrf_small
                         : sizeof(T) == 8 ? zqr_lapack_ps_r7v_cpotrf_small : zqr_lapack_ps_r7v_zpotrf_small;
    int info = -99;
    routine(&uplo, &a.n, a.data(), &a.lda, &info);
    return info;
}

// The triangle as a lower one, element by element, in the roundings that callers rely on
template <class T, class Element> int plain_cholesky(char uplo, int n, Element a)
{
    using zqr::real;
    constexpr bool single = sizeof(T) == 4;
    const bool upper = uplo == 'U', small = n <= 5;
    // Column by column, each element loses the products of the finished columns to its left. For
    // an upper triangle the caller swaps the indices, and conj(x) * y stays right without further
    // conjugation.
    for (int j = 0; j < n; j++) {
        for (int i = j; i < n; i++) {
            T& t = a(i, j);
            // The imaginary part of the diagonal is NaN in the input and must be dropped before it
            // enters a sum.
            if (i == j) t = real(t);
            const int most = single ? 4 : 2;
            // Sums are split into lanes only for real matrices above order 5: 4 for float and 2
            // for double in an upper triangle, and in a lower one 2 for the diagonal of double
            // alone.
            const int lanes = small || is_complex<T> ? 1 : upper ? most : i == j && !single ? 2 : 1;
            // The element itself starts lane 0, and the other lanes start from zero and collect
            // products to subtract.
            T sums[4] = {t};
            int k = 0;
            // Full groups only: for float, upper, j = 7, the columns 0 to 3 go into lanes and 4 to
            // 6 follow singly after the lanes are folded.
            for (; j - k >= lanes; k += lanes)
                for (int l = 0; l < lanes; l++) {
                    const T x = a(j, k + l), y = a(i, k + l);
                    if constexpr (is_complex<T>) {
                        if (small) {
                            sums[0].re = sums[0].re - x.re * y.re - x.im * y.im;
                            // The imaginary part rounds differently by column: for k = 0 the two
                            // products are applied one after the other, later their difference is
                            // formed first. On the diagonal it stays 0.
                            if (i > j && !k) sums[0].im = sums[0].im + x.im * y.re - x.re * y.im;
                            if (i > j && k) sums[0].im += x.im * y.re - x.re * y.im;
                            continue;
                        }
                    }
                    sums[l] -= conj(x) * y;
                }
            if (lanes == 4 && k) sums[0] += sums[2], sums[1] += sums[3];
            if (lanes > 1 && k) sums[0] += sums[1];
            for (; k < j; k++) sums[0] -= conj(a(j, k)) * a(i, k);
            t = sums[0];
            if (i > j) {
                // In real matrices up to order 5 the last element below the diagonal, row n - 1 of
                // column n - 2, is divided by the pivot; elsewhere a reciprocal is multiplied,
                // which can differ in the last bit.
                const bool divide = !is_complex<T> && small && j == n - 2;
                t = divide ? zqr::quotient(t, a(j, j)) : t * zqr::scaled_reciprocal(a(j, j));
            } else {
                // Written as a negation so that NaN fails as well. The reduced pivot has been
                // stored by now, but no root is taken, and the step number counts from 1.
                if (!(real(t) > 0)) return j + 1;
                t = zqr::with_real(t, std::sqrt(real(t)));
            }
        }
    }
    return 0;
}

// A positive definite matrix, and NaN where nothing may be read
template <class T> Small<T> definite(char uplo, int n, int gap)
{
    Small<T> a(n, n, gap);
    for (int j = 0; j < n; j++)
        for (int i = 0; i < n; i++) {
            // The diagonal is set for either triangle; the other elements only where uplo says so.
            a(i, j) = (uplo == 'U') == (i <= j) || i == j ? number<T>() : T(Real<T>(NAN));
            if (i == j) {
                a(i, i) += T(2 * n);
                if constexpr (is_complex<T>) a(i, i).im = NAN;
            }
        }
    return a;
}

} // namespace

TYPED_TEST(SmallCholesky, FactorTimesItselfIsTheMatrix)
{
    using T = TypeParam;
    for (const char uplo : {'U', 'L'})
        for (int n = 1; n <= 18; n++)
            // A negative diagonal element fails its step and leaves all behind it alone.
            for (int failing = 0; failing <= n; failing += 3) {
                SCOPED_TRACE(testing::Message() << uplo << n << ", failing " << failing);
                const bool pages_apart = n > 16;
                // Above order 16 the gap brings columns exactly 4096 bytes apart: 1024 rows for
                // float, 256 for Cx<double>.
                Small<T> a = definite<T>(uplo, n, pages_apart ? 4096 / sizeof(T) - n : 2);
                if (failing) a(failing - 1, failing - 1) = -1;
                Small<T> factor = a, expected = a;
                // Reset after the matrices are made, so that their own memory does not count as
                // the routine's.
                memory::requests = memory::held = 0;
                // The limit alternates between 0 and INT_MAX, and the factor must have the same
                // bits either way.
                memory::left = (n + failing) % 2 ? 0 : INT_MAX;
                EXPECT_EQ(potrf(uplo, factor), failing);
                EXPECT_EQ(memory::requests, pages_apart && uplo == 'U');  // for a copy
                EXPECT_EQ(memory::held, 0);
                const auto lower = [&](int i, int j) -> T& { return uplo == 'U' ? expected(j, i) : expected(i, j); };
                plain_cholesky<T>(uplo, n, lower);
                const auto stored = [&](Small<T>& m, int i, int j) { return uplo == 'U' ? conj(m(j, i)) : m(i, j); };
                for (int j = 0; j < n; j++)
                    for (int i = 0; i < n; i++) {
                        const bool inside = uplo == 'U' ? i <= j : i >= j;
                        // After a failure the block from the failing pivot on must be as it was,
                        // except that pivot, which holds its reduced value. For failing = 3 and n
                        // = 4, lower, (2, 2) is new while (3, 2) and (3, 3) are untouched.
                        if (!inside || (failing && i >= failing - 1 && j >= failing - 1 && (i != j || i >= failing)))
                            EXPECT_TRUE(same_bits(factor(i, j), a(i, j))) << i << ' ' << j;
                        else EXPECT_TRUE(same_bits(factor(i, j), expected(i, j))) << i << ' ' << j;
                    }
                EXPECT_TRUE(factor.gaps_kept());
                // Only one triangle is multiplied out, as the product is Hermitian, and the
                // diagonal is compared with the real part because its imaginary part was NaN.
                for (int j = 0; !failing && j < n; j++)
                    for (int i = j; i < n; i++) {
                        Wide sum = 0;
                        for (int k = 0; k <= j; k++)
                            sum += wide(stored(factor, i, k)) * conj(wide(stored(factor, j, k)));
                        EXPECT_TRUE(near(i == j ? T(zqr::real(a(i, i))) : stored(a, i, j), sum, 8 * n)) << i << j;
                    }
            }
}

TYPED_TEST(SmallCholesky, OddCases)
{
    using T = TypeParam;
    using R = Real<T>;
    // Without rows the routine reports success and must not read the matrix or lda, both null.
    for (const int n : {0, -4}) {
        int info = -99;
        zqr_lapack_ps_r7v_dpotrf_small("L", &n, nullptr, nullptr, &info);
        EXPECT_EQ(info, 0);
    }
    // A 1 by 1 matrix: 4 becomes 2 and infinity passes as positive, while -0 and -1 fail with info
    // 1 and stay as they are, the sign of zero included.
    for (const auto& [before, after] : {std::pair<R, R>(4, 2), {-0.0, -0.0}, {-1, -1}, {INFINITY, INFINITY}}) {
        Small<T> a(1, 1);
        a(0, 0) = before;
        EXPECT_EQ(potrf('n', a), after <= 0);
        EXPECT_TRUE(same_bits(a(0, 0), T(after)));
    }
    Small<T> a(1, 1);
    a(0, 0) = R(NAN);
    EXPECT_EQ(potrf('u', a), 1);
}
