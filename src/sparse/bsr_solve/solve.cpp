// Triangular solves with matrices of square blocks, whose diagonal blocks are factored on the way or have been before.
#include "common/division.h"
#include "common/memory.h"
#include "sparse/bsr_mv/block.h"
#include "sparse/bsr_solve/factors.h"
#include "sparse/record.h"

namespace zqr::sparse {
namespace {

// Solves triangular systems of blocks for x, with alpha b on the right. Each row of blocks first
// gets alpha b_i, then loses the products of its blocks with parts of x already solved, and is
// last divided by its diagonal block, so rows must come in an order that has those parts ready.
// solve_vector and solve_matrix go through all rows and factor each diagonal block as they meet
// it. solve_row does one row with factors made before, and divide_vector and divide_matrix do only
// the scaling and the division.
template <class T> constexpr auto minus = [](Pack<T> x) ZQR_LAMBDA { return Pack<T>{-x.v}; };

// x = alpha b for some rows of one or more columns
template <class T> void scale(int lines, int length, int ld, T alpha, const T* b, T* x)
{
    for (int i = 0; i < lines; i++, b += ld, x += ld)
        sweep<T>(length, 0, [=](auto at) ZQR_LAMBDA { at.store(x, at.load(b) * all(alpha)); });
}

// The right-hand sides of one row of blocks: columns side by side, or one after the other
template <class T> struct Columns {
    // Number k of block row's line i is at i * ld + k by rows, and at k * ld + i otherwise.
    int count, ld;
    bool by_rows;

    T* row(T* x, int i) const { return x + i * (by_rows ? ld : 1); }

    // to -= A from for one block
    void subtract(int n, const T* a, bool a_by_columns, const T* from, T* to) const
    {
        // Number (i, j) of the block is a[i * row_step + j * column_step]: for n = 2, (1, 0) is
        // a[2] by rows and a[1] by columns.
        const int row_step = a_by_columns ? 1 : n, column_step = a_by_columns ? n : 1;
        if (by_rows) {
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++)
                    sweep<T>(count, 0,
                             [to, from, ld = ld, i, j, t = all(a[i * row_step + j * column_step])](auto at) ZQR_LAMBDA {
                                 at.store(to + i * ld, at.load(to + i * ld) - at.load(from + j * ld) * t);
                             });
        } else
            for (int k = 0; k < count; k++)
                for (int j = 0; j < n; j++)
                    sweep<T>(
                        n, 0,
                        [to, a, ld = ld, j, k, row_step, column_step, t = all(from[j + k * ld])](auto at) ZQR_LAMBDA {
                            at.store(to + k * ld, at.load(to + k * ld) - at.load(a + j * column_step, row_step) * t);
                        });
    }

    // x = op(A)^-1 x; `column` has room for one
    void divide(char trans, int n, const T* factors, const int* pivots, T* x, T* column) const
    {
        // LAPACK takes right-hand sides as columns. Laid out by rows, each one is copied to
        // `column`, solved and copied back; otherwise `column` is not used and may be null.
        if (!by_rows) return solve(trans, n, count, factors, pivots, x, ld);
        for (int k = 0; k < count; k++) {
            for (int i = 0; i < n; i++) column[i] = x[i * ld + k];
            solve(trans, n, 1, factors, pivots, column, n);
            for (int i = 0; i < n; i++) x[i * ld + k] = column[i];
        }
    }
};

// The matrix and all that is known of it beforehand: nothing more
template <class T> struct Matrix {
    int rows, size;
    bool by_columns;
    const T* values;
    const int *columns, *starts, *ends;
    int diagonal, base;
    char uplo;
};

template <class T, class Subtract>
int solve_all(const Matrix<T>& a, const Columns<T>& c, T alpha, const T* b, T* x, Subtract subtract)
{
    const int n = a.size, elements = n * n;
    const Work<T> factors(uint64_t(n) * n), column(n);
    const Work<int> pivots(n);
    // Checked before the first row, so x is untouched when memory runs out.
    if (!factors || !column || !pivots) return SPARSE_NO_MEMORY;
    for (int step = 0; step < a.rows; step++) {
        // Lower triangles go from the first row down, upper ones from the last row up, so each x_j
        // is final before another row uses it.
        const int i = a.uplo == 'U' ? a.rows - 1 - step : step, at = i * n * (c.by_rows ? c.ld : 1);
        T* const xi = x + at;
        scale(c.by_rows ? n : c.count, c.by_rows ? c.count : n, c.ld, alpha, b + at, xi);
        const T* pivot = nullptr;
        // Blocks may lie in any order within the row. Those across the diagonal are skipped, and
        // of several diagonal blocks the last one counts.
        for (int p = a.starts[i] - a.base; p < a.ends[i] - a.base; p++) {
            const int j = a.columns[p] - a.base;
            const T* const block = a.values + p * elements;
            if (i == j) pivot = block;
            else if (a.uplo == (j < i ? 'L' : 'U')) subtract(block, x + j * n * (c.by_rows ? c.ld : 1), xi);
        }
        // With SPARSE_UNIT or without a diagonal block, the block acts as the identity and x_i is
        // done.
        if (!pivot || a.diagonal == SPARSE_UNIT) continue;
        // Read by columns, this is the transpose of the block.
        for (int r = 0; r < n; r++)
            for (int s = 0; s < n; s++) factors[r * n + s] = pivot[a.by_columns ? s * n + r : r * n + s];
        // The factors are those of the transpose, so 'T' solves with the block itself. 'C' would
        // conjugate complex numbers as well.
        factor(n, factors, pivots);
        c.divide('T', n, factors, pivots, xi, column);
    }
    return SPARSE_SUCCESS;
}

template <class T>
int solve_vector(int rows, int size, int by_columns, T alpha, const T* values, const int* columns, const int* starts,
                 const int* ends, const T* b, T* x, int diagonal, int base, char uplo)
{
    const Matrix<T> a = {rows, size, by_columns != 0, values, columns, starts, ends, diagonal, base, uplo};
    // A single column is contiguous, so add_block with a negated x does the work of
    // Columns::subtract.
    return solve_all(a, Columns<T>{1, rows * size, false}, alpha, b, x, [=](const T* block, const T* from, T* to) {
        by_columns ? add_block<false>(size, block, from, to, minus<T>)
                   : add_block<true>(size, block, from, to, minus<T>);
    });
}

template <class T>
int solve_matrix(int rows, int count, int size, int by_columns, T alpha, const T* values, const int* columns,
                 const int* starts, const int* ends, const T* b, T* x, int layout, int diagonal, int base, char uplo)
{
    const Matrix<T> a = {rows, size, by_columns != 0, values, columns, starts, ends, diagonal, base, uplo};
    const bool by_rows = layout == SPARSE_ROW_MAJOR;
    // Right-hand sides lie without gaps: a row has count numbers, a column rows * size.
    const Columns<T> c = {count, by_rows ? count : rows * size, by_rows};
    return solve_all(a, c, alpha, b, x, [=](const T* block, const T* from, T* to) {
        c.subtract(size, block, by_columns, from, to);
    });
}

// ---- One row of blocks, with what an analysis found out

template <class T> ZQR_INLINE T divide(T x, T q)
{
    if constexpr (sizeof(T) == 16) return quotient_by_reciprocal(x, q);
    else return quotient(x, q);
}

// x = D^-1 x for one triangle of a block
template <bool lower, class T, class Element> void solve_block(int n, bool unit, Element d, T* x)
{
    // Each x[k] needs those solved before it: for n = 3, an upper triangle gives x[2], then x[1]
    // from d(1, 2), then x[0]. The other triangle is not read, nor is the diagonal if `unit` is
    // set.
    for (int step = 0; step < n; step++) {
        const int k = lower ? step : n - 1 - step;
        for (int j = lower ? 0 : k + 1; j < (lower ? k : n); j++) x[k] -= d(k, j) * x[j];
        x[k] = divide(x[k], unit ? T(1) : d(k, k));
    }
}

// `bounds` are the starts of all rows or their ends. Blocks are stored from left to right without gaps.
template <class T, bool lower>
int solve_row(int unit, int step, int n, int by_columns, T alpha, const T* values, const int* columns,
              const int* bounds, const int* order, const int* diagonals, const T* b, T* x, int base,
              const sparse_block_lu_data<T>* factors, int kind, int factors_transposed)
{
    // `order` must list a row after all rows it depends on. diagonals[i] marks the diagonal block
    // or, if there is none, the place between the blocks left and right of it.
    const int i = order[step], elements = n * n, place = diagonals[i] - base;
    // Without a diagonal block, the next row may have one of the same column at this place. Solves with lower triangles
    // can't tell: they know no ends.
    const bool stored = (lower || place < bounds[i] - base) && columns[place] - base == i;
    T* const xi = x + i * n;
    scale(1, n, n, alpha, b + i * n, xi);
    // With base 1, diagonals[i] = 6 and bounds[i] = 8, an upper row takes block 6 if the diagonal
    // block is stored at 5, and blocks 5 and 6 if it is not.
    for (int p = lower ? bounds[i] - base : place + stored; p < (lower ? place : bounds[i] - base); p++) {
        const T *const block = values + p * elements, *const from = x + (columns[p] - base) * n;
        if (n == 2 || n == 3)
            for (int r = 0; r < n; r++) {
                const auto term = [=](int c) ZQR_LAMBDA { return block[by_columns ? c * n + r : r * n + c] * from[c]; };
                T sum = term(0) + term(1);
                if (n == 3) sum += term(2);
                xi[r] -= sum;
            }
        else
            by_columns ? add_block<false>(n, block, from, xi, minus<T>) : add_block<true>(n, block, from, xi, minus<T>);
    }
    const T* const d = values + place * elements;
    // A missing diagonal block divides by 1 with `unit` and by 0 without. Kinds other than the two
    // block kinds use one triangle of the block as stored; for the block kinds the whole block
    // counts, through its factors, or as the identity with `unit`. Blocks by rows that were
    // factored as they lie need 'T', as do blocks by columns factored as transposes.
    const auto element = [=](int r, int c) { return d[by_columns ? c * n + r : r * n + c]; };
    if (!stored)
        for (int r = 0; r < n; r++) xi[r] = quotient(xi[r], Real<T>(unit != 0));
    else if (kind != SPARSE_BLOCK_TRIANGULAR && kind != SPARSE_BLOCK_DIAGONAL) solve_block<lower>(n, unit, element, xi);
    else if (!unit)
        solve((by_columns != 0) == (factors_transposed != 0) ? 'T' : 'N', n, 1, factors->factors + i * elements,
              factors->pivots + i * n, xi, n);
    return SPARSE_SUCCESS;
}

template <class T>
int divide_vector(int trans, int i, int n, T alpha, int, const T* b, T* x, const sparse_block_lu_data<T>* factors)
{
    // x_i depends on b_i and the diagonal block alone, so rows can be done in any order.
    scale(1, n, n, alpha, b + i * n, x + i * n);
    solve(char(trans), n, 1, factors->factors + i * n * n, factors->pivots + i * n, x + i * n, n);
    return SPARSE_SUCCESS;
}

template <class T>
int divide_matrix(int i, int rows, int n, int layout, int count, T alpha, const T* b, T* x,
                  const sparse_block_lu_data<T>* factors)
{
    const bool by_rows = layout == SPARSE_ROW_MAJOR;
    const Columns<T> c = {count, by_rows ? count : rows * n, by_rows};
    // For i = 2, n = 3 and count = 4, the row of blocks begins at 24 by rows and at 6 by columns.
    const int at = i * n * (by_rows ? count : 1);
    scale(by_rows ? n : count, by_rows ? count : n, c.ld, alpha, b + at, x + at);
    const T* const f = factors->factors + i * n * n;
    const int* const pivots = factors->pivots + i * n;
    if (!by_rows) {
        c.divide('N', n, f, pivots, x + at, nullptr);
        return SPARSE_SUCCESS;
    }
    // x_i already holds alpha b_i if this fails.
    const Work<T, 512> column(n);
    if (!column) return SPARSE_NO_MEMORY;
    c.divide('N', n, f, pivots, x + at, column);
    return SPARSE_SUCCESS;
}

} // namespace

// solve_row wants the starts of the rows as `bounds` when its flag is true, and their ends when it
// is false.
#define SOLVES(l, T)                                                                    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_nt_sv_noopt_i4_r7v, solve_vector<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_nt_sm_noopt_i4_r7v, solve_matrix<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ntl_sv_ker_i4_r7v, solve_row<T, true>)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ntu_sv_ker_i4_r7v, solve_row<T, false>)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ntd_sv_ker_i4_r7v, divide_vector<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ntd_sm_ker_i4_r7v, divide_matrix<T>)
ZQR_SDCZ(SOLVES)

} // namespace zqr::sparse
