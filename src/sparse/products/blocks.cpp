// Products and sums of the dense blocks of which BSR matrices consist, and the rows that products have in a dense
// result.
#include "common/simd.h"
#include "sparse/products/rows.h"
#include "spblas/spsp/term.h"
#include "zqr/sparse.h"
#include <algorithm>
#include <utility>

namespace zqr::sparse {
namespace {

// A block or a part of a dense matrix: element (i, j) at i rows + j columns
template <class T> struct Block {
    // The two numbers below are strides, not sizes. In a 3 by 3 block stored by rows they are 3
    // and 1, which puts element (1, 2) at 5; stored by columns they are 1 and 3, and it is at 7.
    T* at;
    int rows, columns;
    T* row(int i) const { return at + i * rows; }
    T& operator()(int i, int j) const { return at[i * rows + j * columns]; }
};
template <class T> Block<T> block(T* at, int size, int by_columns)
{
    return by_columns ? Block<T>{at, 1, size} : Block<T>{at, size, 1};
}

// C = A B or C += A B, where each element of C receives its sum in one addition.
template <bool add, class T> ZQR_INLINE void multiply(int n, Block<const T> a, Block<const T> b, Block<T> c)
{
    // Row i of C is the sum over k of a(i, k) times row k of B, computed for several columns at
    // once. C must not overlap A or B: its first rows are stored while later ones still have to
    // read both operands.
    for (int i = 0; i < n; i++)
        sweep<T>(n, 0, [=](auto at) {
            Pack<T> sum = {};
            for (int k = 0; k < n; k++) sum += at.load(b.row(k), b.columns) * all(a(i, k));
            // The sum is complete before C is read, so C is loaded and stored once per pack,
            // however large n is.
            at.store(c.row(i), c.columns, (add ? at.load(c.row(i), c.columns) : Pack<T>{}) + sum);
        });
}

template <bool add, class T>
void multiply_blocks(int size, int layout_a, const T* a, int layout_b, const T* b, T* c)
{
    // A and B each come in their own layout, while the result is always written by rows.
    multiply<add, T>(size, block(a, size, layout_a), block(b, size, layout_b), block(c, size, 0));
}

template <class T> void transpose_block(int size, const T* from, T* to, int conjugated)
{
    const auto value = [=](T x) { return conjugated ? conj(x) : x; };
    // Starting at the diagonal visits each pair of mirrored elements once. From j = 0 a block
    // transposed in place would have its pairs swapped twice and end up as it began.
    for (int i = 0; i < size; i++)
        for (int j = i; j < size; j++) {
            const T upper = from[i * size + j], lower = from[j * size + i];  // `to` may be the same block
            // On the diagonal both writes go to the same element with the same value, so it is
            // conjugated once, not twice.
            to[i * size + j] = value(lower);
            to[j * size + i] = value(upper);
        }
}
template <class T> void transpose_real_block(int size, const T* from, T* to) { transpose_block(size, from, to, 0); }

// ---- Row i of C = A B, from the entries or blocks in that row of A

// Clears the first `to_clear` numbers of the row, then adds to it.
template <class T>
int multiply_row(int, int nnz, int i, int base, const int* columns, const T* values, int to_clear, int base_b,
                 const T* values_b, const int* starts_b, const int* ends_b, const int* columns_b, T* c, int layout,
                 int ldc)
{
    const Rows<T> b = {base_b, values_b, columns_b, starts_b, ends_b};
    // Neighbours in a row are ldc apart when C is stored by columns. With i = 2 and ldc = 5,
    // column 3 is at 2 + 3 * 5 = 17 there, and at 2 * 5 + 3 = 13 when stored by rows.
    const int step = layout == SPARSE_COLUMN_MAJOR ? ldc : 1;
    T* const row = c + i * (layout == SPARSE_COLUMN_MAJOR ? 1 : ldc);
    // With to_clear = 0 the product is added to what the row already holds.
    for (int j = 0; j < to_clear; j++) row[j * step] = T(0);
    for (int p = 0; p < nnz; p++) {
        // The column of an entry of A, counted from 0, selects the row of B that is added,
        // multiplied by that entry. The entries may come in any order, and repeated columns simply
        // add up.
        const int k = columns[p] - base;
        const auto factor = spblas::factor_of(values + p);
        for (int q = b.start(k), end = b.end(k); q < end; q++)
            spblas::add_term(row + b.column(q) * step, b.values + q, factor);
    }
    return 0;
}

template <class T, bool by_columns>
int multiply_block_row(int, int blocks, int i, int base, int size, int layout_a, const int* columns, const T* values,
                       int block_columns, int base_b, int layout_b, const T* values_b, const int* starts_b,
                       const int* ends_b, const int* columns_b, T* c, int ldc)
{
    const Rows<T> b = {base_b, values_b, columns_b, starts_b, ends_b};
    const Block<T> dense = by_columns ? Block<T>{c, 1, ldc} : Block<T>{c, ldc, 1};
    // block_columns counts blocks, n the single columns of the dense result; ldc counts single
    // numbers too.
    const int elements = size * size, n = size * block_columns;
    // The outer loop takes the direction with stride ldc, so that the inner one clears
    // neighbouring numbers. The whole block row has to be zero because multiply below only adds.
    for (int outer = 0; outer < (by_columns ? n : size); outer++)
        for (int inner = 0; inner < (by_columns ? size : n); inner++)
            (by_columns ? dense(i * size + inner, outer) : dense(i * size + outer, inner)) = T(0);
    for (int p = 0; p < blocks; p++) {
        const int k = columns[p] - base;
        for (int q = b.start(k); q < b.end(k); q++) {
            Block<T> to = dense;
            // Moves the view to the first element of the target block and keeps its strides. With
            // size 2, i = 1 and block column 3 that is element (2, 6), at 2 * 8 + 6 = 22 if C is
            // stored by rows with ldc = 8.
            to.at = &dense(i * size, b.column(q) * size);
            multiply<true, T>(size, block(values + p * elements, size, layout_a),
                              block(b.values + q * elements, size, layout_b), to);
        }
    }
    return 0;
}

// ---- A row of C = alpha A + B. Blocks of one-based operands are stored by columns, those of C by rows.

template <class T> struct Sum {
    // The bases also serve as the layout argument of block(): 0 reads the operand's blocks by
    // rows, 1 by columns.
    int size, base_a, base_b;
    T alpha;

    // Passes the old element of C along as well. Only add uses it, so scale and copy may write to
    // memory that was never set.
    template <class F> void each(T* c, F f) const
    {
        for (int i = 0; i < size; i++)
            for (int j = 0; j < size; j++) c[i * size + j] = f(i, j, c[i * size + j]);
    }
    void scale(const T* a, T* c) const
    {
        each(c, [s = alpha, a = block(a, size, base_a)](int i, int j, T) { return s * a(i, j); });
    }
    void copy(const T* b, T* c) const
    {
        each(c, [b = block(b, size, base_b)](int i, int j, T) { return b(i, j); });
    }
    // Needs a block that scale or copy has filled before.
    void add(const T* b, T* c) const
    {
        each(c, [b = block(b, size, base_b)](int i, int j, T sum) { return sum + b(i, j); });
    }
};

// Both rows ascend.
template <class T>
void merge_rows(int size, int, int base_a, int base_b, const int* start_a, const int* end_a, const int* columns_a,
                const T* a, const int* start_b, const int* end_b, const int* columns_b, const T* b, int, int* columns_c,
                T* c, T alpha)
{
    const Sum<T> sum = {size, base_a, base_b, alpha};
    // Here the columns and values of A and B already begin at this row, so only the lengths are
    // taken from start and end, and the base cancels out.
    const int elements = size * size, left_a = *end_a - *start_a, left_b = *end_b - *start_b;
    for (int p = 0, q = 0; p < left_a || q < left_b; c += elements) {
        // The 0 for a row that has run out is never used as a column, as the flags below test the
        // position first. Columns 0, 2 in A and 2, 3 in B give 0 from A, 2 from both and 3 from B.
        const int column_a = p < left_a ? columns_a[p] - base_a : 0, column_b = q < left_b ? columns_b[q] - base_b : 0;
        const bool in_a = p < left_a && (q >= left_b || column_a <= column_b);
        const bool in_b = q < left_b && (p >= left_a || column_b <= column_a);
        *columns_c++ = in_a ? column_a : column_b;
        // A goes first because it overwrites the block, to which B is then added. Both flags are
        // settled by now, so advancing p does not disturb them.
        if (in_a) sum.scale(a + p++ * elements, c);
        if (in_b) in_a ? sum.add(b + q * elements, c) : sum.copy(b + q * elements, c);
        q += in_b;
    }
}

// Rows in any order; the marker of a column of A is the number, from 1, of its block in C.
template <class T>
void gather_rows(int size, int, int base_a, int base_b, int* marker, const int* start_a, const int* end_a,
                 const int* columns_a, const T* a, const int* start_b, const int* end_b, const int* columns_b,
                 const T* b, const int* first, int* columns_c, T* c, T alpha)
{
    const Sum<T> sum = {size, base_a, base_b, alpha};
    const int elements = size * size;
    // c is the start of all blocks of C and is indexed by this number, whereas columns_c already
    // points to the place of this row.
    int to = *first;
    for (int p = *start_a - base_a; p < *end_a - base_a; p++) {
        const int column = columns_a[p] - base_a;
        *columns_c++ = column;
        sum.scale(a + p * elements, c + to * elements);
        // Counting from 1 leaves 0 to mean that A has no such column. If the row starts at block 5
        // and its first column is 3, marker[3] becomes 6, and a block of B in column 3 is added to
        // block 5.
        marker[column] = ++to;
    }
    for (int q = *start_b - base_b; q < *end_b - base_b; q++) {
        const int column = columns_b[q] - base_b;
        if (marker[column]) sum.add(b + q * elements, c + (marker[column] - 1) * elements);
        else {
            *columns_c++ = column;
            sum.copy(b + q * elements, c + to++ * elements);
        }
    }
    // The markers must be zero on entry, and this makes them so again for the next row. Going
    // through the columns of A touches just those that were set, instead of the full width of the
    // matrix.
    for (int p = *start_a - base_a; p < *end_a - base_a; p++) marker[columns_a[p] - base_a] = 0;
}

} // namespace

// The block row kernel is exported once for each layout of the dense result, which is therefore no
// argument of it.
#define BLOCKS(l, T)                                                                                     \
    ZQR_EXPORT_AS(zqr_sparse_##l##_block_mult_add_i4_r7v, multiply_blocks<true, T>)                      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_block_mult_set_i4_r7v, multiply_blocks<false, T>)                     \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_spmmd_ker_i4_r7v, multiply_row<T>)                           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ng_n_spmmd_row_major_ker_i4_r7v, multiply_block_row<T, false>)    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ng_n_spmmd_column_major_ker_i4_r7v, multiply_block_row<T, true>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_add_ker1_i4_r7v, merge_rows<T>)                                       \
    ZQR_EXPORT_AS(zqr_sparse_##l##_add_ker2_i4_r7v, gather_rows<T>)
ZQR_SDCZ(BLOCKS)
#define REAL_BLOCKS(l, T) ZQR_EXPORT_AS(zqr_sparse_##l##_copy_blocks_0t_i4_r7v, transpose_real_block<T>)
#define COMPLEX_BLOCKS(l, T) ZQR_EXPORT_AS(zqr_sparse_##l##_copy_blocks_0t_i4_r7v, transpose_block<T>)
ZQR_SD(REAL_BLOCKS) ZQR_CZ(COMPLEX_BLOCKS)

} // namespace zqr::sparse
