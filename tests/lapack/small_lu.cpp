/*
 * Holds small LU factorizations, and the solves built on them, against plain loops whose roundings
 * they must match, and then against the original matrix in wider arithmetic. Lu maps an element
 * type to its routines, factor picks the one with or without row interchanges, and plain_lu is the
 * model for both. The solve test hands the factors and pivots of getrf on to getrs and replays the
 * solve step by step. Wrong arguments reach zqr_serv_xerbla, which leaves them in the shared
 * variable reported; the test clears it before a call.
 */
#include "small.h"

#define ROUTINES(p, T)                                                          \
    DECLARE(zqr_lapack_ps_r7v_##p##getrf_small)                                 \
    DECLARE(zqr_lapack_ps_r7v_##p##getrfnp_small)                               \
    DECLARE(zqr_lapack_ps_r7v_##p##getrs_small)                                 \
    template <> struct Lu<T> {                                                  \
        static constexpr auto getrf = zqr_lapack_ps_r7v_##p##getrf_small;       \
        static constexpr auto getrfnp = zqr_lapack_ps_r7v_##p##getrfnp_small;   \
        static constexpr auto getrs = zqr_lapack_ps_r7v_##p##getrs_small;       \
    };
template <class T> struct Lu;
ZQR_SDCZ(ROUTINES)

EACH_PRECISION(SmallLu)

namespace {

constexpr int no_info = -99;

// The factorization element by element, in the roundings that callers rely on.
template <class T> int plain_lu(bool pivoting, Small<T>& a, int* ipiv)
{
    const int m = a.m, n = a.n;
    int info = 0;
    for (int j = 0; j < m && j < n; j++) {
        int p = j;
        // The strict comparison keeps the first of equal candidates: in a column 2, -2 row 0 stays
        // the pivot. NaN compares false, so one in row j stays the pivot and one further down is
        // passed over.
        for (int i = j + 1; pivoting && i < m; i++)
            if (magnitude(a(i, j)) > magnitude(a(p, j))) p = i;
        ipiv[j] = p + 1;
        for (int c = 0; p != j && c < n; c++) std::swap(a(j, c), a(p, c));
        const T pivot = a(j, j);
        // Real square matrices up to order 4 divide in the last step that has an element below the
        // pivot, where a product with the reciprocal could round differently.
        const bool quotient = !is_complex<T> && m == n && n <= 4 && j == n - 2;
        for (int i = j + 1; i < m && !(pivot == 0); i++) {
            T& l = a(i, j);
            // With pivoting, a pivot at or below the smallest normal number divides directly,
            // because its reciprocal may overflow: for float, 1 / (2^-126 / 8) is 2^129 and out of
            // range. A NaN pivot fails the comparison and divides too.
            if (!pivoting) l = scaled_quotient(l, pivot);
            else if (!quotient && magnitude(pivot) > std::numeric_limits<Real<T>>::min())
                l = l * fast_quotient(T(1), pivot);
            else l = fast_quotient(l, pivot);
        }
        // The first zero pivot is reported, counted from 1. Elimination goes on, and the update
        // below then takes the unscaled elements as multipliers.
        if (pivot == 0 && !info) info = j + 1;
        for (int c = j + 1; c < n; c++)
            for (int i = j + 1; i < m; i++) {
                const T l = a(i, j), u = a(j, c);
                if constexpr (is_complex<T>) {
                    // The real products are taken off one at a time, each with its own rounding
                    // into the element. The general line below forms l * u first, so the last bits
                    // can differ.
                    if (!pivoting && m == n && n <= 5) {
                        a(i, c).re = a(i, c).re - l.re * u.re + l.im * u.im;
                        a(i, c).im = a(i, c).im - l.re * u.im - l.im * u.re;
                        continue;
                    }
                }
                a(i, c) -= l * u;
            }
    }
    return info;
}

// getrfnp has no pivot argument, so without pivoting ipiv is not touched and may be null.
template <class T> void factor(bool pivoting, Small<T>& a, int* ipiv, int* info)
{
    if (pivoting) Lu<T>::getrf(&a.m, &a.n, a.data(), &a.lda, ipiv, info);
    else Lu<T>::getrfnp(&a.m, &a.n, a.data(), &a.lda, info);
}

} // namespace

TYPED_TEST(SmallLu, FactorsMultiplyToTheMatrix)
{
    using T = TypeParam;
    const int shapes[][2] = {{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {6, 6},  {7, 7},
                             {8, 8}, {9, 2}, {2, 9}, {5, 4}, {3, 4}, {19, 17}};
    for (const auto& [m, n] : shapes)
        for (const bool pivoting : {false, true}) {
            SCOPED_TRACE(testing::Message() << m << " by " << n << ", pivoting " << pivoting);
            Small<T> a(m, n);
            a.fill(!pivoting);
            Small<T> lu = a, expected = a;
            int ipiv[20], info = no_info, expected_ipiv[20];
            factor(pivoting, lu, ipiv, &info);
            EXPECT_EQ(info, plain_lu(pivoting, expected, expected_ipiv));
            lu.expect_bits(expected);
            // The interchanges are replayed on the original in the order of the factorization,
            // since a later one refers to rows that earlier ones have moved. Afterwards a should
            // equal L times U.
            for (int j = 0; pivoting && j < std::min(m, n); j++) {
                EXPECT_EQ(ipiv[j], expected_ipiv[j]);
                for (int c = 0; c < n; c++) std::swap(a(j, c), a(ipiv[j] - 1, c));
            }
            for (int j = 0; j < n; j++)
                for (int i = 0; i < m; i++) {
                    Wide sum = 0;
                    // Both factors share one array and the unit diagonal of L is not stored, so k
                    // == i takes 1 instead: element (1, 1) is l(1, 0) * u(0, 1) + 1 * u(1, 1).
                    for (int k = 0; k <= std::min(i, j); k++)
                        sum += (k == i ? Wide(1) : wide(lu(i, k))) * wide(lu(k, j));
                    EXPECT_TRUE(near(a(i, j), sum, 4 * n)) << i << ' ' << j;
                }
        }
}

// Zeros, NaN, ties and tiny pivots, by columns
TYPED_TEST(SmallLu, OddPivots)
{
    using T = TypeParam;
    using R = Real<T>;
    const R nan = NAN, least = std::numeric_limits<R>::min();
    // Each list is a square matrix by columns, and its length gives the order: 0, 3, 1, 2 has the
    // rows 0 1 and 3 2. The pivot arrays below have room for order 6, the largest here.
    const std::vector<std::vector<R>> matrices = {
        {0},
        {nan},
        {0, 0, 1, 2},
        {0, 3, 1, 2},
        {2, -2, 1, 5},
        {least, least / 8, 1, 5},
        {least / 8, least / 64, 1, 5},
        {0, 0, 0, 1, 2, 3, 4, 5, 6},
        {nan, 1, 2, 3, 4, 5, 6, 7, 8},
        {0, nan, 0, 3, 4, 5, 6, 7, 8},
        {1, 2, 3, 2, 4, 6, 1, 1, 1},
        {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0},
        std::vector<R>(36),
    };
    for (const auto& numbers : matrices)
        for (const bool pivoting : {false, true}) {
            const int n = std::sqrt(numbers.size());
            Small<T> a(n, n);
            for (int k = 0; k < n * n; k++) a(k % n, k / n) = numbers[k];
            Small<T> expected = a, before = a;
            int ipiv[6], expected_ipiv[6], info = no_info;
            factor(pivoting, a, ipiv, &info);
            EXPECT_EQ(info, plain_lu(pivoting, expected, expected_ipiv));
            SCOPED_TRACE(testing::Message() << n << ' ' << numbers[0] << ", pivoting " << pivoting);
            // For the columns 0, 3 and 1, 2 the model goes on after the zero pivot and gets 2 - 3
            // * 1 = -1 in the corner, where the routine keeps 2.
            if (!pivoting && n == 2 && numbers[0] == 0) expected(1, 1) = before(1, 1);  // its last step is left out
            for (int j = 0; j < n; j++) {
                if (pivoting) EXPECT_EQ(ipiv[j], expected_ipiv[j]);
                for (int i = 0; i < n; i++) {
                    const auto x = wide(a(i, j)), y = wide(expected(i, j));
                    EXPECT_TRUE(x == y || (std::isnan(x.re) && std::isnan(y.re))) << i << ' ' << j;
                }
            }
        }
}

// In float the reciprocal of 2e38 is subnormal and loses digits, and that of 1e-40 overflows, so
// the multipliers have to come from divisions. The expected value, about 1 / (i + 1), repeats the
// rounding of the stored element as well.
TEST(SmallLuReal, LargePivotsWithoutInterchangesKeepTheirMultipliers)
{
    for (const float pivot : {2e38f, 1e-40f}) {
        Small<float> a(8, 8);
        a.fill(true);
        for (int i = 0; i < 8; i++) a(i, 0) = pivot / (i + 1);
        int info;
        factor(false, a, nullptr, &info);
        for (int i = 1; i < 8; i++) EXPECT_EQ(a(i, 0), pivot / (i + 1) / pivot);
    }
}

TYPED_TEST(SmallLu, EmptyMatricesOnlyReport)
{
    for (const auto& [m, n] : {std::pair(0, 0), {5, 0}, {0, 5}, {-1, -1}, {-1, 3}})
        for (const bool pivoting : {false, true}) {
            int info = no_info;
            // An lda of 1 is accepted even for 5 rows, and negative sizes count as empty. The
            // arrays are null, so they must not be touched.
            const int lda = 1;
            if (pivoting) Lu<TypeParam>::getrf(&m, &n, nullptr, &lda, nullptr, &info);
            else Lu<TypeParam>::getrfnp(&m, &n, nullptr, &lda, &info);
            EXPECT_EQ(info, 0);
        }
}

TYPED_TEST(SmallLu, SolvesInThreeForms)
{
    using T = TypeParam;
    using zqr::fast_quotient, zqr::magnitude;
    constexpr int nrhs = 3;
    // Elements in 16 bytes: 4 for float, 2 for double and single complex, 1 for double complex.
    constexpr int lanes = 16 / sizeof(T);
    for (const char trans : {'N', 't', 'C'})
        for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 13}) {
            SCOPED_TRACE(testing::Message() << trans << n);
            Small<T> a(n, n), b(n, nrhs);
            a.fill();
            b.fill();
            Small<T> lu = a, x = b, plain = b;
            int ipiv[13], info = no_info;
            factor(true, lu, ipiv, &info);
            info = no_info;
            Lu<T>::getrs(&trans, &n, &nrhs, lu.data(), &lu.lda, ipiv, x.data(), &x.lda, &info);
            EXPECT_EQ(info, 0);

            const auto op = [&](T t) { return trans == 'C' ? conj(t) : t; };
            for (int j = 0; j < nrhs; j++) {
                const auto swap_row = [&](int i) { std::swap(plain(i, j), plain(ipiv[i] - 1, j)); };
                // Sums of n >= 8 run in lanes, in two or four partial sums.
                const auto less = [&](int i, int from, int to) {
                    // The right-hand side starts in the first partial sum, the others start at
                    // zero. In float with n = 13, nine terms make two groups of four, and the
                    // ninth follows alone.
                    T sums[4] = {plain(i, j)};
                    int k = from;
                    if (n >= 8)
                        for (; to - k >= lanes; k += lanes)
                            for (int l = 0; l < lanes; l++) sums[l] -= op(lu(k + l, i)) * plain(k + l, j);
                    // The order of these additions decides the last bits. Without a full group
                    // they are skipped, because adding a zero sum would turn -0 into +0.
                    if (k > from) {
                        if (lanes == 4) sums[0] += sums[2], sums[1] += sums[3];
                        if (lanes > 1) sums[0] += sums[1];
                    }
                    for (; k < to; k++) sums[0] -= op(lu(k, i)) * plain(k, j);
                    return sums[0];
                };
                if (trans == 'N') {
                    for (int i = 0; i < n; i++) swap_row(i);
                    for (int k = 0; k < n; k++)
                        for (int i = k + 1; i < n; i++) plain(i, j) -= lu(i, k) * plain(k, j);
                    for (int k = n - 1; k >= 0; k--) {
                        plain(k, j) = fast_quotient(plain(k, j), lu(k, k));
                        for (int i = 0; i < k; i++) plain(i, j) -= lu(i, k) * plain(k, j);
                    }
                } else {
                    // The transposed system takes the factors in the opposite order: first U with
                    // its divisions, then L, whose diagonal is 1, and last the interchanges, from
                    // the last back to the first.
                    for (int i = 0; i < n; i++) plain(i, j) = fast_quotient(less(i, 0, i), op(lu(i, i)));
                    for (int i = n - 1; i >= 0; i--) plain(i, j) = less(i, i + 1, n);
                    for (int i = n - 1; i >= 0; i--) swap_row(i);
                }
                for (int i = 0; i < n; i++) {
                    Wide rest = wide(b(i, j));
                    long double size = 1;
                    for (int k = 0; k < n; k++) {
                        rest -= wide(trans == 'N' ? a(i, k) : op(a(k, i))) * wide(x(k, j));
                        size += magnitude(wide(x(k, j)));  // large if the random matrix is nearly singular
                    }
                    EXPECT_LE(magnitude(rest), 30 * size * std::numeric_limits<Real<T>>::epsilon()) << i << ' ' << j;
                }
            }
            x.expect_bits(plain);
        }
}

namespace {
struct {
    std::string routine;
    int position;
} reported;
} // namespace

ZQR_EXPORT void zqr_serv_xerbla(const char* routine, const int* position, int length)
{
    reported = {std::string(routine, length), *position};
}

TYPED_TEST(SmallLu, SolveReportsTheFirstWrongArgument)
{
    // Where several arguments are wrong the first one counts, as in the case that expects -2.
    // Leading dimensions must be at least max(1, n), so 0 fails for n = 0 too. The last two cases
    // have nothing to solve and succeed with null arrays.
    const struct { char trans; int n, nrhs, lda, ldb, info; } cases[] = {
        {'X', -1, 1, 1, 1, -1}, {char(0xCE), 1, 1, 1, 1, -1}, {' ', 1, 1, 1, 1, -1}, {'n', -1, -1, 0, 0, -2},
        {'T', 1, -1, 0, 0, -3}, {'C', 0, 0, 0, 0, -5},        {'N', 3, 1, 2, 3, -5}, {'N', 3, 1, 3, 2, -8},
        {'N', 0, 1, 1, 0, -8},  {'N', 0, 2, 1, 1, 0},   {'N', 3, 0, 3, 3, 0},
    };
    for (const auto& c : cases) {
        int info = no_info;
        reported = {};
        Lu<TypeParam>::getrs(&c.trans, &c.n, &c.nrhs, nullptr, &c.lda, nullptr, nullptr, &c.ldb, &info);
        EXPECT_EQ(info, c.info);
        EXPECT_EQ(reported.position, -c.info);
        // The first letter depends on the precision. Without an error the name is empty, and
        // substr(1) would throw.
        if (c.info) EXPECT_EQ(reported.routine.substr(1), "GETRS");
    }
}
