/*
 * Checks products of sparse matrices with dense ones, for matrices stored by rows and by blocks,
 * against dense arithmetic. Each kernel gets only some of the rows, and `check` verifies both the
 * product there and that all other rows of C kept their old values. Matrices by columns are made
 * by transposing, and the result is transposed back before the comparison. One test fixes the
 * order of summation through its rounding.
 */
#include "../memory.h"
#include "handles.h"
#include <cmath>

using namespace zqr;

namespace zqr {
#define OVERLOADS(l, T)                                                                                                \
    int by_rows(int, int, int, T, const T*, const int*, const int*, const int*, const T*, int, T*, int, T, int)        \
        asm("zqr_sparse_" #l "_csr_ng_n_mm_c_ker_i4_r7v");                                                             \
    int by_columns(int, int, int, T, const T*, const int*, const int*, const int*, const T*, int, T*, int, T, int)     \
        asm("zqr_sparse_" #l "_csr_ng_n_mm_f_ker_i4_r7v");                                                             \
    int blocks(int, int, int, int, int, int, const int*, const int*, const T*, T, int, const T*, int, T, T*, int, int) \
        asm("zqr_sparse_" #l "_bsr_ng_n_mm_rows_i4_r7v");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

template <class T> class DenseProducts : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(DenseProducts, Types);

// C = alpha A B + beta C for the rows `first` to before `end` of C
template <class T>
void check(const Dense<T>& a, const Dense<T>& b, const Dense<T>& old, const Dense<T>& c, int first, int end, T alpha,
           T beta)
{
    // The whole product is formed even though only the rows in the range use it. Equality is
    // exact, so the data must not cause rounding.
    const auto product = a * b;
    for (int i = 0; i < c.rows; i++)
        for (int j = 0; j < c.columns; j++)
            ASSERT_TRUE(c(i, j) == (i < first || i >= end ? old(i, j) : alpha * product(i, j) + beta * old(i, j)));
}

TYPED_TEST(DenseProducts, OfRows)
{
    using T = TypeParam;
    srand(13);
    const T alpha = whole_number<T>(), beta = T(3);
    for (int base : {0, 1})
        for (int share : {10, 100})
            for (int n = 1; n <= 21; n++) {
                const int m = 9, k = 12;
                const Csr<T> a(random_matrix<T>(m, k, share), base, false);
                const auto b = random_matrix<T>(k, n, 100), old = random_matrix<T>(m, n, 100);
                auto c = old;
                // The ends of rows are null and both strides 0 here, so the kernel has to take the
                // rows of B and C as n wide and without gaps.
                ASSERT_EQ(by_rows(2, 7, n, alpha, a.values.data(), a.index.data(), a.start.data(), nullptr,
                                  b.values.data(), 0, c.values.data(), 0, beta, base),
                          0);
                check(a.dense(), b, old, c, 2, 7, alpha, beta);
                const auto bt = transposed(b);
                auto ct = transposed(old);
                // Here the strides are the column lengths 12 and 9. B is moved back by `base`, so
                // that an index counted from 1 finds its element: index 1 from data - 1 is
                // data[0]. C is not moved, as its rows count from 0 in either case.
                ASSERT_EQ(by_columns(2, 7, n, alpha, a.values.data(), a.index.data(), a.start.data(),
                                     a.start.data() + 1, bt.values.data() - base, k, ct.values.data(), m, beta, base),
                          0);
                check(a.dense(), b, old, transposed(ct), 2, 7, alpha, beta);
            }
}

// From nine entries a row on, the products are summed in two parts.
TYPED_TEST(DenseProducts, LongRowsHaveTwoSums)
{
    using T = TypeParam;
    // The smallest power of two at which adding 1 is lost to rounding in this type.
    const Real<T> large = sizeof(Real<T>) == 8 ? 0x1p53 : 0x1p24;
    const std::vector<T> values = {T(large), T(1), T(-large), T(1), T(0), T(0), T(0), T(0), T(0)}, b(9, T(1));
    const int columns[] = {0, 1, 2, 3, 4, 5, 6, 7, 8}, start[] = {0, 9, 9};
    for (int rows : {1, 2}) {
        T c[2] = {T(0), T(0)};
        by_columns(0, rows, 1, T(1), values.data(), columns, start, start + 1, b.data(), 9, c, 2, T(0), 0);
        // In one sum, large + 1 rounds to large, subtracting large gives 0, and the last 1 makes
        // 1. In two alternating sums, large - large is 0 and 1 + 1 is 2. A single row is summed
        // the second way, two rows together the first way, even though the second row is empty.
        EXPECT_TRUE(c[0] == T(rows == 1 ? 2 : 1));
    }
}

TYPED_TEST(DenseProducts, OfBlocks)
{
    using T = TypeParam;
    srand(14);
    const T alpha = whole_number<T>();
    for (int base : {0, 1})
        for (int size = 1; size <= 5; size++)
            for (int n : {1, 4, 7})
                for (int by_columns : {0, 1, 2})
                    for (T beta : {T(0), T(3)})
                        for (bool refused : {false, true}) {
                            const int m = 4, rows = m * size;
                            Sample<T> a(SPARSE_BSR, base, m, 3, size, 60, false);
                            const auto b = random_matrix<T>(3 * size, n, 100), old = random_matrix<T>(rows, n, 100);
                            auto from = by_columns ? transposed(b) : b, to = by_columns ? transposed(old) : old;
                            const sparse_format_data& data = *a->format_data;
                            // With nothing left the kernel must still return 0 and the same
                            // product. The limit is lifted before the assertions, since a failing
                            // one returns at once and would leave it in place for later tests.
                            memory::left = refused ? 0 : INT_MAX;
                            const int status = blocks(1, 3, 0, n, size, base, data.start, data.indices,
                                                      (const T*)data.values, alpha, by_columns, from.values.data(),
                                                      from.columns, beta, to.values.data(), to.columns, base);
                            memory::left = INT_MAX;
                            ASSERT_EQ(status, 0);
                            // Rows of blocks 1 and 2 are rows `size` to before 3 * `size`: for
                            // blocks of 2, rows 2 to 5 of 8.
                            check(a.a, b, old, by_columns ? transposed(to) : to, size, 3 * size, alpha, beta);
                            // A fatal assertion inside `check` ends only that function, so the
                            // loops are left here.
                            if (testing::Test::HasFatalFailure()) return;
                        }
}

} // namespace
