/*
 * Tests the inversion of small matrices from their LU factors, with and without row exchanges.
 * plain_inverse repeats the arithmetic step by step for a comparison to the bit, and the product
 * of the factors with the inverse is checked against the identity. Further tests pin down what
 * info and the workspace report for empty, negative and singular cases, and the signs of zeros in
 * complex results.
 */
#include "small.h"

// Ties the two routines of a precision to its type, so that invert can select them by T.
#define ROUTINES(p, T)                                                          \
    DECLARE(zqr_lapack_ps_r7v_##p##getri_small)                                 \
    DECLARE(zqr_lapack_ps_r7v_##p##getrinp_small)                               \
    template <> struct Inverse<T> {                                             \
        static constexpr auto getri = zqr_lapack_ps_r7v_##p##getri_small;       \
        static constexpr auto getrinp = zqr_lapack_ps_r7v_##p##getrinp_small;   \
    };
template <class T> struct Inverse;
ZQR_SDCZ(ROUTINES)

EACH_PRECISION(SmallInverse)

namespace {

// Put into info before a call, it tells a routine that left info alone from one that stored 0.
constexpr int no_info = -99;

template <class T> void invert(bool pivoting, int n, T* a, int lda, const int* ipiv, T* work, int lwork, int* info)
{
    if (pivoting) Inverse<T>::getri(&n, a, &lda, ipiv, work, &lwork, info);
    else Inverse<T>::getrinp(&n, a, &lda, work, &lwork, info);
}

// Element by element, in the roundings that callers rely on
template <class T> void plain_inverse(bool pivoting, Small<T>& a, const int* ipiv)
{
    const int n = a.n;
    // First the upper factor is inverted in place: column j is multiplied by the block already
    // inverted to its left, then by the negated inverse of its own pivot.
    for (int j = 0; j < n; j++) {
        // The two forms differ for complex pivots in the sign of a zero imaginary part, as the
        // test SignsOfZeros shows for 2.
        a(j, j) = pivoting ? scaled_quotient(T(1), a(j, j)) : scaled_reciprocal(a(j, j));
        for (int k = 0; k < j; k++) {
            for (int i = 0; i < k; i++) a(i, j) += a(k, j) * a(i, k);
            // a(k, j) is replaced only now because the loop above still needed its old value.
            a(k, j) = a(k, j) * a(k, k);
        }
        for (int i = 0; i < j; i++) a(i, j) = -a(j, j) * a(i, j);
    }
    // Then the unit lower factor is removed, from the right column to the left. Its entries share
    // the array with the result, so each column is saved in l and cleared before it is
    // overwritten.
    for (int j = n - 2; j >= 0; j--) {
        std::vector<T> l(n);
        for (int i = j + 1; i < n; i++) l[i] = a(i, j), a(i, j) = 0;
        for (int k = j + 1; k < n; k++)
            for (int i = 0; i < n; i++) {
                const T product = -l[k] * a(i, k);
                // Without pivoting and up to order 6, the first product is stored as it is instead
                // of added to the cleared 0. That keeps a -0, which 0 + -0 would turn into 0.
                a(i, j) = !pivoting && n <= 6 && i > j && k == j + 1 ? product : a(i, j) + product;
            }
    }
    // Row exchanges of the factorization become column exchanges of the inverse, undone in reverse
    // order. ipiv counts from 1, and its last entry is not needed.
    for (int j = n - 2; pivoting && j >= 0; j--)
        for (int i = 0; i < n; i++) std::swap(a(i, j), a(i, ipiv[j] - 1));
}

} // namespace

TYPED_TEST(SmallInverse, TimesTheMatrixIsOne)
{
    using T = TypeParam;
    for (const bool pivoting : {false, true})
        for (int n = 1; n <= 11; n++) {
            SCOPED_TRACE(testing::Message() << n << ", pivoting " << pivoting);
            Small<T> lu(n, n);
            lu.fill(true);
            if (n > 1) lu(1, 0) = 0;  // its zero products are added too
            Small<T> inverse = lu, expected = lu;
            int ipiv[11], info = no_info;
            // Each entry lies between i + 1 and n, as a factorization would give: for n = 4 the
            // formula yields 2, 2, 4, 4.
            for (int i = 0; i < n; i++) ipiv[i] = i + 1 + (i * 5 + 1) % (n - i);
            ipiv[n - 1] = 1 << 30;  // never read
            Array<T> work(n, 0);
            // The routine is told lwork = 0 although n elements are there, and must still work and
            // report n in work[0].
            invert(pivoting, n, inverse.data(), inverse.lda, ipiv, work.data(), 0, &info);
            EXPECT_EQ(info, 0);
            plain_inverse(pivoting, expected, ipiv);
            inverse.expect_bits(expected);
            EXPECT_TRUE(work.data()[0] == T(Real<T>(n)));
            EXPECT_TRUE(work.surroundings_kept());
            // Up to order 6 the rest of the workspace stays NaN. Above that it holds the
            // multipliers of column 0, the last column to be saved.
            for (int i = 1; i < n; i++) {
                if (n <= 6) EXPECT_FALSE(work.data()[i] == work.data()[i]);
                else EXPECT_TRUE(work.data()[i] == lu(i, 0));
            }

            // Repeating the exchanges in the opposite order cancels them, which leaves the inverse
            // of L * U alone.
            for (int j = 0; pivoting && j < n - 1; j++)
                for (int i = 0; i < n; i++) std::swap(inverse(i, j), inverse(i, ipiv[j] - 1));
            // Element (i, j) of L * U, where the diagonal of L is 1 and not stored.
            const auto product = [&](int i, int j) {
                Wide sum = 0;
                for (int k = 0; k <= std::min(i, j); k++) sum += (k == i ? Wide(1) : wide(lu(i, k))) * wide(lu(k, j));
                return sum;
            };
            for (int j = 0; j < n; j++)
                for (int i = 0; i < n; i++) {
                    Wide sum = 0;
                    for (int k = 0; k < n; k++) sum += product(i, k) * wide(inverse(k, j));
                    EXPECT_TRUE(near(T(i == j), sum, 100 * n)) << i << ' ' << j;
                }
        }
}

TYPED_TEST(SmallInverse, ReportsOnlyWhatItShould)
{
    using T = TypeParam;
    for (const bool pivoting : {false, true})
        for (const int n : {-3, -1, 0, 1, 5, 8})
            for (const int lwork : {-1, 0}) {
                Small<T> a(std::max(n, 0), std::max(n, 0));
                a.fill(true);
                // Of two zero pivots the first counts, so info is 2 for orders 5 and 8. A negative
                // zero is zero too.
                if (n > 4) a(1, 1) = a(3, 3) = -T(0);
                if (n == 1) a(0, 0) = 0;
                Small<T> before = a;
                int info = no_info;
                T work[8];
                invert(pivoting, n, a.data(), a.lda, nullptr, work, lwork, &info);
                // A query with lwork = -1 and an empty matrix leave info alone, and a negative n
                // sets it to 0. Otherwise the matrix is singular and min(n, 2) is the number of
                // its first zero pivot.
                EXPECT_EQ(info, lwork == -1 || n == 0 ? no_info : n < 0 ? 0 : std::min(n, 2)) << n;
                EXPECT_TRUE(work[0] == T(Real<T>(std::max(n, 1))));
                // A zero pivot has to be found before anything is written, since the matrix must
                // come back unchanged.
                a.expect_bits(before);
            }
}

TEST(SmallInverseComplex, SignsOfZeros)
{
    const int one = 1;
    const auto inverse = [&](bool pivoting, Cx<double> a) {
        Cx<double> work;
        int info;
        invert(pivoting, 1, &a, 1, &one, &work, 0, &info);
        return a;
    };
    // An ordinary comparison takes 0.0 and -0.0 as equal, so the bits are compared. For 2 the
    // imaginary part is 0.0 with pivoting and -0.0 without.
    EXPECT_TRUE(same_bits(inverse(true, {2, 0}), {0.5, 0.0}));
    EXPECT_TRUE(same_bits(inverse(true, {0, 2}), {0.0, -0.5}));
    EXPECT_TRUE(same_bits(inverse(true, {-2, 0}), {-0.5, -0.0}));
    EXPECT_TRUE(same_bits(inverse(false, {2, 0}), {0.5, -0.0}));
}
