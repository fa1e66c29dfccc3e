/*
 * Runs small unblocked factorisations on random and hand-made matrices, mostly checking them by
 * multiplying the factors back in long double and comparing with a copy of the input. The complete
 * pivoting and Cholesky kernels are reached through Unblocked<T> by typed tests, while the
 * symmetric indefinite ones are passed to check_symmetric as arguments. Where a routine works on
 * one triangle, the other is filled with NaN in the random cases, so that reading it would spoil
 * the result. info starts at -99 there to show whether it was written.
 */
#include "small.h"

#define ROUTINES(p, T)                                                  \
    DECLARE(zqr_lapack_ps_r7v_##p##getc2)                               \
    DECLARE(zqr_lapack_ps_r7v_##p##potrf_l_small)                       \
    DECLARE(zqr_lapack_ps_r7v_##p##potrf_u_small)                       \
    template <> struct Unblocked<T> {                                   \
        static constexpr auto getc2 = zqr_lapack_ps_r7v_##p##getc2;     \
        static constexpr auto potrf_l = zqr_lapack_ps_r7v_##p##potrf_l_small; \
        static constexpr auto potrf_u = zqr_lapack_ps_r7v_##p##potrf_u_small; \
    };
// Declared without a body, so a type that the list below leaves out fails to compile. It must come
// before the list is expanded, as the macro only makes specialisations.
template <class T> struct Unblocked;
ZQR_SDCZ(ROUTINES)
DECLARE(zqr_lapack_ps_r7v_ssytrf_l_small)
DECLARE(zqr_lapack_ps_r7v_ssytrf_u_small)
DECLARE(zqr_lapack_ps_r7v_dsytrf_l_small)
DECLARE(zqr_lapack_ps_r7v_dsytrf_u_small)

EACH_PRECISION(UnblockedFactors)

constexpr int no_info = -99;

TYPED_TEST(UnblockedFactors, CompletePivoting)
{
    using T = TypeParam;
    for (const int n : {1, 2, 3, 8, 15}) {
        Small<T> a(n, n);
        a.fill();
        Small<T> lu = a;
        int ipiv[15], jpiv[15], info = no_info;
        Unblocked<T>::getc2(&n, lu.data(), &lu.lda, ipiv, jpiv, &info);
        EXPECT_EQ(info, 0);
        EXPECT_TRUE(lu.gaps_kept());
        // Brings the input into the order in which the factors multiply out. The pivots count from
        // 1 and are successive interchanges, not a permutation, so they are applied from the first
        // step on: {3, 3, 3} swaps rows 0 and 2, then 1 and 2.
        for (int k = 0; k < n; k++)
            for (int i = 0; i < n; i++) std::swap(a(k, i), a(ipiv[k] - 1, i));
        for (int k = 0; k < n; k++)
            for (int i = 0; i < n; i++) std::swap(a(i, k), a(i, jpiv[k] - 1));
        for (int j = 0; j < n; j++)
            for (int i = 0; i < n; i++) {
                Wide sum = 0;
                // L and U share one array and the unit diagonal of L is not stored, so the term k
                // == i takes 1 instead of the element there, which belongs to U. For i = 1, j = 2
                // the sum is l10 * u02 + u12.
                for (int k = 0; k <= std::min(i, j); k++) sum += (k == i ? Wide(1) : wide(lu(i, k))) * wide(lu(k, j));
                EXPECT_TRUE(near(a(i, j), sum, 4 * n)) << n << ' ' << i << ' ' << j;
                // The diagonal leads its rows and columns.
                if (i < j) EXPECT_LE(zqr::magnitude(lu(i, j)), zqr::magnitude(lu(i, i)));
            }
    }
}

TYPED_TEST(UnblockedFactors, CompletePivotingReplacesSmallPivots)
{
    using T = TypeParam;
    using R = Real<T>;
    // The least pivot that may stand when the elements are tiny: zeros are replaced by it, while
    // -small just reaches it and is kept with info 0.
    const R small = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    // Elements are listed by columns. In {1, 2, 2, 1} the later 2, in row 1 and column 2, wins, so
    // only columns are swapped and the last pivot is 2 - 1 * 1 / 2 = 1.5. In {4, 2, 2, 1} it is 1
    // - 2 * 2 / 4 = 0, which is replaced by epsilon times the largest element. info names the last
    // step that replaced a pivot, hence 2 for four zeros.
    const struct { std::vector<R> a; int info; std::vector<int> ipiv, jpiv; R last; } cases[] = {
        {{0}, 1, {1}, {1}, small},
        {{-small}, 0, {1}, {1}, -small},
        {{0, 0, 0, 0}, 2, {2, 2}, {2, 2}, small},
        {{1, 2, 2, 1}, 0, {1, 2}, {2, 2}, 1.5},                                        // the last of equals wins
        {{4, 2, 2, 1}, 2, {1, 2}, {1, 2}, 4 * std::numeric_limits<R>::epsilon()},      // singular
        {{R(NAN), R(NAN), R(NAN), R(NAN)}, 0, {1, 2}, {1, 2}, R(NAN)},
    };
    for (const auto& c : cases) {
        const int n = c.ipiv.size();
        Small<T> a(n, n, 0);
        // Written as one run, which is right only while the columns follow each other without a
        // gap.
        for (int k = 0; k < n * n; k++) a.data()[k] = c.a[k];
        int ipiv[2], jpiv[2], info = no_info;
        Unblocked<T>::getc2(&n, a.data(), &a.lda, ipiv, jpiv, &info);
        SCOPED_TRACE(testing::Message() << n << ' ' << c.a[0]);
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(std::vector(ipiv, ipiv + n), c.ipiv);
        EXPECT_EQ(std::vector(jpiv, jpiv + n), c.jpiv);
        const R last = zqr::real(a(n - 1, n - 1));
        EXPECT_TRUE(last == c.last || (last != last && c.last != c.last)) << last;
    }
}

TYPED_TEST(UnblockedFactors, Cholesky)
{
    using T = TypeParam;
    using R = Real<T>;
    for (const bool upper : {false, true})
        for (const int n : {1, 2, 5, 20})
            for (const int failing : {0, 1, n}) {
                SCOPED_TRACE(testing::Message() << n << " failing " << failing << " upper " << upper);
                Small<T> a(n, n);
                for (int j = 0; j < n; j++)
                    for (int i = 0; i < n; i++) a(i, j) = (upper ? i > j : i < j) ? T(R(NAN)) : number<T>();
                // A diagonal element has a real part of at least 2n - 1, and the n - 1 others in
                // its row stay below 1.5 in magnitude, so the matrix is positive definite. Complex
                // types get an imaginary part here too, which the expected value below drops.
                for (int i = 0; i < n; i++) a(i, i) = T(2 * n) + number<T>();
                // The first step is made to fail by NaN, the last by a negative number, from which
                // elimination only subtracts more.
                if (failing) a(failing - 1, failing - 1) = failing == 1 ? R(NAN) : -1;
                Small<T> f = a;
                int info = no_info;
                (upper ? Unblocked<T>::potrf_u : Unblocked<T>::potrf_l)("?", &n, f.data(), &f.lda, &info);
                EXPECT_EQ(info, failing ? failing : no_info);  // untouched on success
                EXPECT_TRUE(f.gaps_kept());
                // Reads either triangle as the lower one: U^H U is L L^H with L = U^H, so one loop
                // checks both.
                const auto row = [&](Small<T>& m, int i, int j) { return wide(upper ? conj(m(j, i)) : m(i, j)); };
                for (int j = 0; j < n; j++)
                    for (int i = j; i < n; i++) {
                        if (i != j) EXPECT_TRUE(std::isnan(zqr::real(f(upper ? i : j, upper ? j : i))));
                        // From the failing column on, the elements off the diagonal must equal the
                        // input; the diagonal is not compared there. The columns before it are
                        // complete and are multiplied back as usual.
                        if (failing && j >= failing - 1) {
                            if (i > j) EXPECT_TRUE(row(f, i, j) == row(a, i, j));
                            continue;
                        }
                        Wide sum = 0;
                        for (int k = 0; k <= j; k++) sum += row(f, i, k) * conj(row(f, j, k));
                        const Wide expected = i == j ? Wide(row(a, i, j).re) : row(a, i, j);
                        EXPECT_TRUE(near(narrow<T>(expected), sum, 8 * n)) << i << ' ' << j;
                    }
            }
}

template <class R, class Routine> void check_symmetric(bool upper, Routine routine)
{
    for (const int n : {0, 1, 2, 3, 6, 17, 24})
        for (const int kind : {0, 1, 2}) {  // the diagonal: like the rest, zero, large
            SCOPED_TRACE(testing::Message() << n << " kind " << kind << " upper " << upper);
            Small<R> a(n, n);
            for (int j = 0; j < n; j++)
                for (int i = 0; i < n; i++) a(i, j) = (upper ? i > j : i < j) ? R(NAN) : number<R>();
            // Zeros on the diagonal call for blocks of two, while n on it favours single pivots.
            for (int i = 0; i < n && kind; i++) a(i, i) = kind == 1 ? 0 : n;
            Small<R> f = a;
            std::vector<int> ipiv(n);
            int info = no_info;
            routine(upper ? "U" : "L", &n, f.data(), &f.lda, ipiv.data(), &info);
            EXPECT_EQ(info, n == 1 && kind == 1);
            EXPECT_TRUE(f.gaps_kept());

            // D first, then each step's multipliers and interchange on both sides, the last step first
            std::vector<long double> w(n * n);
            const auto at = [&](int i, int j) -> long double& { return w[i + j * n]; };
            const int way = upper ? -1 : 1;
            std::vector<std::pair<int, int>> steps;  // first and last column of the block
            // A positive pivot stands for a block of one column, a negative one for a block of
            // two, and the next block begins beyond the last column of this one. For the lower
            // triangle {1, -3, -3} gives the steps (0, 0) and (1, 2).
            for (int k = upper ? n - 1 : 0; k >= 0 && k < n; k = steps.back().second + way)
                steps.push_back({k, ipiv[k] > 0 ? k : k + way});
            while (!steps.empty()) {
                const auto [k, last] = steps.back();
                steps.pop_back();
                at(k, k) = f(k, k);
                at(last, last) = f(last, last);
                if (k != last) at(k, last) = at(last, k) = f(last, k);
                // The identity with this step's multipliers in the columns of its block. With way
                // = -1 it is upper triangular despite the name. For a single pivot k and last are
                // equal and the column is written twice.
                std::vector<long double> lower(n * n);
                for (int i = 0; i < n; i++) lower[i + i * n] = 1;
                for (int i = last + way; i >= 0 && i < n; i += way)
                    for (int j : {k, last}) lower[i + j * n] = f(i, j);
                auto product = w;
                for (int side = 0; side < 2; side++) {  // W = (L W)^T twice is L W L^T
                    for (int i = 0; i < n; i++)
                        for (int j = 0; j < n; j++) {
                            long double sum = 0;
                            for (int m = 0; m < n; m++) sum += lower[i + m * n] * w[m + j * n];
                            product[j + i * n] = sum;
                        }
                    w = product;
                }
                // In a block of two it is the column last, not k, that was interchanged. The swap
                // comes after the multiplication because elimination swapped first and this runs
                // backwards.
                const int p = std::abs(ipiv[last]) - 1;
                for (int i = 0; i < n && p != last; i++) std::swap(at(i, p), at(i, last));
                for (int i = 0; i < n && p != last; i++) std::swap(at(p, i), at(last, i));
            }
            for (int j = 0; j < n; j++)
                for (int i = 0; i < n; i++) {
                    if (upper ? i > j : i < j) continue;
                    EXPECT_NEAR(at(i, j), a(i, j), 30 * (n + kind * n) * epsilon<R>) << i << ' ' << j;
                }
        }

    // Columns of zeros are skipped, and the first one is reported.
    const int n = 3;
    R a[9] = {2, 0, 0, 0, 0, 0, 0, 0, 0};
    int ipiv[3], info;
    // The letter names neither triangle, so the result has to follow from the routine alone.
    routine("?", &n, a, &n, ipiv, &info);
    // First in the order of elimination: the lower routine starts at column 1 and meets zeros in
    // column 2, the upper one starts at column 3.
    EXPECT_EQ(info, upper ? 3 : 2);
    EXPECT_EQ(std::vector(ipiv, ipiv + 3), (std::vector{1, 2, 3}));

    // The other row's diagonal element is large enough to be a pivot by itself.
    const int two = 2, pivot = upper ? 1 : 2;
    R b[4] = {R(upper ? 100 : 1), 10, 10, R(upper ? 1 : 100)};
    routine("?", &two, b, &two, ipiv, &info);
    EXPECT_EQ(std::vector(ipiv, ipiv + 2), (std::vector{pivot, pivot}));
}

TEST(UnblockedReal, SymmetricIndefinite)
{
    check_symmetric<float>(false, zqr_lapack_ps_r7v_ssytrf_l_small);
    check_symmetric<float>(true, zqr_lapack_ps_r7v_ssytrf_u_small);
    check_symmetric<double>(false, zqr_lapack_ps_r7v_dsytrf_l_small);
    check_symmetric<double>(true, zqr_lapack_ps_r7v_dsytrf_u_small);
}
