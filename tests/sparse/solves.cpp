/*
 * Tests triangular solves with block sparse matrices. Each test picks a solution x, multiplies it
 * by the dense form of the triangle in question, hands the product to the solver and expects alpha
 * * x back within a tolerance. The solvers are reached at three levels: whole solves that need no
 * earlier analysis, kernels for a single block row that must be called in the order of
 * substitution, and kernels that divide by one factored diagonal block.
 */
#include "../memory.h"
#include "handles.h"
#include "zqr/lapack.h"
#include <cmath>

using namespace zqr;

namespace zqr {
// As the asm labels fix the symbols by letter alone, these signatures have to be kept equal to
// those of the kernels by hand. factor overwrites a column-major n x n block with its LU factors
// and fills n pivots, the form in which the kernels get their diagonal blocks.
#define OVERLOADS(l, T)                                                                                                \
    int solve_vector(int, int, int, T, const T*, const int*, const int*, const int*, const T*, T*, int, int, char)     \
        asm("zqr_sparse_" #l "_bsr_nt_sv_noopt_i4_r7v");                                                               \
    int solve_matrix(int, int, int, int, T, const T*, const int*, const int*, const int*, const T*, T*, int, int, int, \
                     char) asm("zqr_sparse_" #l "_bsr_nt_sm_noopt_i4_r7v");                                            \
    int lower_row(int, int, int, int, T, const T*, const int*, const int*, const int*, const int*, const T*, T*, int,  \
                  const sparse_block_lu_data<T>*, int, int) asm("zqr_sparse_" #l "_bsr_ntl_sv_ker_i4_r7v");            \
    int upper_row(int, int, int, int, T, const T*, const int*, const int*, const int*, const int*, const T*, T*, int,  \
                  const sparse_block_lu_data<T>*, int, int) asm("zqr_sparse_" #l "_bsr_ntu_sv_ker_i4_r7v");            \
    int divide_vector(int, int, int, T, int, const T*, T*, const sparse_block_lu_data<T>*)                             \
        asm("zqr_sparse_" #l "_bsr_ntd_sv_ker_i4_r7v");                                                                \
    int divide_matrix(int, int, int, int, int, T, const T*, T*, const sparse_block_lu_data<T>*)                        \
        asm("zqr_sparse_" #l "_bsr_ntd_sm_ker_i4_r7v");                                                                \
    inline void factor(int n, T* a, int* pivots)                                                                       \
    {                                                                                                                  \
        int info;                                                                                                      \
        zqr_lapack_ps_r7v_##l##getrf_small(&n, &n, a, &n, pivots, &info);                                              \
    }
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

template <class T> class Solves : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Solves, Types);

// Absolute, not relative, distances; the complex overload takes the modulus of the difference.
double distance(float a, float b) { return std::abs(a - b); }
double distance(double a, double b) { return std::abs(a - b); }
template <class T> double distance(Cx<T> a, Cx<T> b) { return std::hypot(a.re - b.re, a.im - b.im); }

// A sample with strong diagonals, and what of it a solve uses
template <class T> struct System {
    static constexpr int m = 5;
    int size, base;
    Sample<T> a;
    // For each block row, the position of its diagonal block counted from base, or the place where
    // it would be if the row has none.
    std::vector<int> diagonals;

    System(int size, int base) : size(size), base(base), a(SPARSE_BSR, base, m, m, size, 60, false)
    {
        const sparse_format_data& data = *a->format_data;
        for (int i = 0; i < m; i++) {
            // The search relies on ascending columns within a row: it stops at the first block
            // that is on or right of the diagonal, or at the end of the row.
            int p = data.start[i] - base;
            while (p < data.end[i] - base && data.indices[p] - base < i) p++;
            diagonals.push_back(p + base);
            // A missing diagonal block stays missing; has_diagonal tells such rows apart later.
            if (p == data.end[i] - base || data.indices[p] - base != i) continue;
            for (int r = 0; r < size; r++) {
                // The value goes into the handle's storage and into the dense copy together, or
                // the two would describe different matrices. Blocks are stored by rows: with size
                // 3, block 2 and r = 1, the index is (6 + 1) * 3 + 1 = 22, that is 18 for the
                // blocks before it and 4 within it.
                const int k = i * size + r;
                ((T*)data.values)[(p * size + r) * size + r] = a.a(k, k) = T(40 + r);
            }
        }
    }
    // Works because the constructor puts 40 in the first element of every diagonal block that is
    // stored, while a block that is absent is zero in the dense copy.
    bool has_diagonal(int i) const { return !(a.a(i * size, i * size) == 0); }

    // Blocks of the other triangle are zero, and those of the diagonal are ones for rows that have none.
    Dense<T> part(bool lower, bool unit, bool elements) const
    {
        // With elements set, only the wanted triangle inside a diagonal block is kept too;
        // otherwise the whole block counts. For size 2 and lower, elements keeps (1, 0) and clears
        // (0, 1).
        Dense<T> b(m * size, m * size);
        for (int i = 0; i < b.rows; i++)
            for (int j = 0; j < b.columns; j++) {
                const int r = i / size, c = j / size;
                if (r != c) b(i, j) = (c < r) == lower ? a.a(i, j) : T(0);
                else if (!has_diagonal(r) || unit) b(i, j) = T(i == j);
                else b(i, j) = !elements || i == j || (j < i) == lower ? a.a(i, j) : T(0);
            }
        return b;
    }
};

// found must be laid out as x.values is, so callers transpose x for results by columns. The ASSERT
// returns from this function only; a caller that wants to stop has to ask for the failure itself.
template <class T> void expect_near(const T* found, const Dense<T>& x, T alpha)
{
    for (size_t i = 0; i < x.values.size(); i++)
        ASSERT_LT(distance(found[i], alpha * x.values[i]), (sizeof(Real<T>) == 8 ? 1e-9 : 1e-2)) << i;
}

TYPED_TEST(Solves, WithoutAnalysis)
{
    using T = TypeParam;
    srand(15);
    const T alpha = T(2);
    for (int base : {0, 1})
        for (int size = 1; size <= 6; size++)
            for (bool lower : {true, false})
                for (bool unit : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << "blocks of " << size << " base " << base << " lower " << lower << unit);
                    const System<T> s(size, base);
                    const int n = s.m * size, diagonal = unit ? SPARSE_UNIT : SPARSE_NON_UNIT;
                    const sparse_format_data& data = *s.a.handle->format_data;
                    // Growth would cost more digits than single precision has.
                    auto x = random_matrix<T>(n, 3, 100);
                    // The whole diagonal block takes part here, not just a triangle of it, unless
                    // unit replaces it by ones.
                    const auto right = s.part(lower, unit, false) * x;
                    // Ones in place of the strong diagonal let errors grow from row to row. This
                    // also skips the memory check further down for these cases.
                    if (unit && sizeof(Real<T>) == 4) continue;
                    for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
                        const bool by_rows = layout == SPARSE_ROW_MAJOR;
                        // Dense keeps its values by rows, so the transposed matrix has the three
                        // right-hand sides one after another, as the column-major layout wants.
                        const auto b = by_rows ? right : transposed(right);
                        std::vector<T> y(3 * n);
                        ASSERT_EQ(solve_matrix(s.m, 3, size, base, alpha, (const T*)data.values, data.indices,
                                               data.start, data.end, b.values.data(), y.data(), layout, diagonal, base,
                                               lower ? 'L' : 'U'),
                                  0);
                        expect_near(y.data(), by_rows ? x : transposed(x), alpha);
                        // The vector solve reads n consecutive values from the start of b, which
                        // are the first right-hand side only when the layout is by columns.
                        if (by_rows) continue;
                        ASSERT_EQ(solve_vector(s.m, size, base, alpha, (const T*)data.values, data.indices, data.start,
                                               data.end, b.values.data(), y.data(), diagonal, base, lower ? 'L' : 'U'),
                                  0);
                        // A matrix of one row, so that its values are the first column of x in
                        // consecutive places.
                        Dense<T> first(1, n);
                        for (int i = 0; i < n; i++) first(0, i) = x(i, 0);
                        expect_near(y.data(), first, alpha);
                    }
                    // One request is granted and the next refused. A single element is passed for
                    // both vectors of n, so the call has to give up before it works on them.
                    memory::left = 1;
                    T y = T(7);
                    EXPECT_EQ(solve_vector(s.m, size, base, alpha, (const T*)data.values, data.indices, data.start,
                                           data.end, &y, &y, diagonal, base, 'L'),
                              SPARSE_NO_MEMORY);
                    // Must be lifted before the next round, which needs memory for its solves.
                    memory::left = INT_MAX;
                }
    EXPECT_EQ(memory::held, 0);
}

TYPED_TEST(Solves, RowByRow)
{
    using T = TypeParam;
    srand(16);
    const T alpha = T(2);
    for (int base : {0, 1})
        for (int size = 1; size <= 5; size++)
            for (bool lower : {true, false})
                for (int kind : {SPARSE_TRIANGULAR, SPARSE_BLOCK_TRIANGULAR})
                    for (int transposed_factors : {0, 1}) {
                        const System<T> s(size, base);
                        const int m = s.m, n = m * size;
                        const sparse_format_data& data = *s.a.handle->format_data;
                        std::vector<T> factors(n * size), y(n), whole(n * size);
                        std::vector<int> pivots(n), order(m);
                        for (int i = 0; i < m; i++) {
                            // The upper solve starts from the last row: step 0 is row 4, step 4 is
                            // row 0.
                            order[i] = lower ? i : m - 1 - i;
                            for (int e = 0; e < size * size; e++) {
                                const int r = e % size, c = e / size;  // by columns
                                // Whether the block is transposed before factoring depends on both
                                // settings: base 0 with plain factors or base 1 with transposed
                                // ones turns it, and the other two pairs leave it as it is.
                                const bool turned = (base == 0) != (transposed_factors != 0);
                                whole[i * size * size + e] = s.a.a(i * size + r, i * size + c);
                                factors[i * size * size + e] =
                                    s.a.a(i * size + (turned ? c : r), i * size + (turned ? r : c));
                            }
                            factor(size, &factors[i * size * size], &pivots[i * size]);
                        }
                        const sparse_block_lu_data<T> lu = {factors.data(), pivots.data()};
                        const auto x = random_matrix<T>(n, 1, 100);
                        // For SPARSE_TRIANGULAR only a triangle of each diagonal block belongs to
                        // the matrix, for SPARSE_BLOCK_TRIANGULAR the full block does.
                        const auto b = s.part(lower, false, kind == SPARSE_TRIANGULAR) * x;
                        // Each step uses the parts of y solved in the steps before it, so the
                        // calls cannot be reordered.
                        for (int step = 0; step < m; step++) {
                            const int i = order[step];
                            // Rows without their diagonal block are solved as if it were one.
                            const int bounds[] = {lower ? data.start[i] : data.end[i], INT_MIN};  // one row's alone
                            // The pointer is moved back by i so that entry i of it is bounds[0]:
                            // the start of the row for a lower solve, its end for an upper one.
                            // The other end of the range follows from the position of the
                            // diagonal.
                            const auto solve = [&](auto row) {
                                row(!s.has_diagonal(i), step, size, base, alpha, (const T*)data.values, data.indices,
                                    bounds - i, order.data(), s.diagonals.data(), b.values.data(), y.data(), base, &lu,
                                    kind, transposed_factors);
                            };
                            // The overloaded kernels are wrapped in lambdas so that solve can take
                            // either of them.
                            if (lower) solve([](auto... a) { lower_row(a...); });
                            else solve([](auto... a) { upper_row(a...); });
                        }
                        expect_near(y.data(), x, alpha);
                        if (testing::Test::HasFatalFailure()) return;
                    }
}

TYPED_TEST(Solves, Diagonals)
{
    using T = TypeParam;
    srand(17);
    const int m = 3, size = 4, n = m * size, count = 3;
    const T alpha = T(2);
    // Zero outside the three 4 x 4 diagonal blocks, so each block can be solved on its own and the
    // order of the calls below does not matter.
    Dense<T> a(n, n);
    std::vector<T> factors(n * size);
    std::vector<int> pivots(n);
    for (int i = 0; i < m; i++) {
        for (int e = 0; e < size * size; e++) {
            // e runs down the columns of a block: e = 6 is row 2 of column 1. The same element
            // goes to a and to the copy that is factored in place.
            const int r = i * size + e % size, c = i * size + e / size;
            factors[i * size * size + e] = a(r, c) = r == c ? T(20) : whole_number<T>();
        }
        factor(size, &factors[i * size * size], &pivots[i * size]);
    }
    const sparse_block_lu_data<T> lu = {factors.data(), pivots.data()};
    const auto x = random_matrix<T>(n, count, 100), b = a * x;
    for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
        const bool by_rows = layout == SPARSE_ROW_MAJOR;
        const auto from = by_rows ? b : transposed(b);
        std::vector<T> y(n * count);
        // Each call solves one block row for all three right-hand sides and writes only its share
        // of y, which is complete after the last one.
        for (int i = 0; i < m; i++) divide_matrix(i, m, size, layout, count, alpha, from.values.data(), y.data(), &lu);
        expect_near(y.data(), by_rows ? x : transposed(x), alpha);
    }
    // The same factors must also serve the transposed blocks, which 'T' asks for, so the right
    // side is made with the transpose of a.
    const auto one = random_matrix<T>(n, 1, 100), right = transposed(a) * one;
    std::vector<T> y(n);
    for (int i = 0; i < m; i++) divide_vector('T', i, size, alpha, 0, right.values.data(), y.data(), &lu);
    expect_near(y.data(), one, alpha);
}

} // namespace
