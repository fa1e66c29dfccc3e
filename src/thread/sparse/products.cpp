// Products of sparse matrices: the operands are brought into the order that the row kernels want, which then run twice,
// once to count and once to fill.
#include "sparse/arrange.h"
#include "sparse/products/product.h"
#include "sparse/services.h"
#include "spblas/common/columns.h"
#include <algorithm>

namespace zqr::sparse {
namespace {

// The rows of the result ascend, since those of A come one after the other.
template <class T> Matrix<T> transpose(int rows, int columns, Rows<T> a, bool conjugated = false)
{
    // An entry in row 2 and column 5 is handed on as row 5, column 2. Entries stored twice stay
    // two entries, side by side in the new row.
    return store<T>(columns, [=](auto f) {
        for (int i = 0; i < rows; i++)
            for (int p = a.start(i); p < a.end(i); p++) f(a.column(p), i, conjugated ? conj(a.values[p]) : a.values[p]);
    });
}

// The arrays are the caller's now.
template <class T> int hand_out(Matrix<T>& c, T** values, int** indices, int** start)
{
    *values = c.values.release();
    *indices = c.columns.release();
    *start = c.start.release();
    // c owns nothing after the releases, so its end frees none of the arrays.
    return SPARSE_SUCCESS;
}

// C from count(marker, row_nnz) and fill(marker, C)
template <class T, class Count, class Fill>
int form(int rows, int markers, Count count, Fill fill, int block_size, T** values, int** indices, int** start)
{
    // One more start than rows, added in 64 bits so that the sum can't overflow.
    Matrix<T> c = {allocate<int>(rows + int64_t(1)), nullptr, nullptr};
    const Work<int, 1024> marker(markers);
    if (!c.start || !marker) return SPARSE_NO_MEMORY;
    std::fill_n(c.start.get(), rows + 1, 0);
    // -1 can be neither a row nor a place, so no column looks as if it had been met already.
    std::fill_n(+marker, markers, -1);
    count(marker, c.start.get());
    int64_t total = 0;
    // The count of row i - 1 stands at start[i], and the running sum turns counts into starts: 0,
    // 2, 0, 3 becomes 0, 2, 2, 5. The sum is kept in 64 bits.
    for (int i = 1; i <= rows; i++) c.start[i] = total += c.start[i];
    c.columns = allocate<int>(total);
    c.values = allocate<T>(total, block_size, block_size);
    if (!c) return SPARSE_NO_MEMORY;
    // Counting leaves its own marks behind, which filling would take for places in C.
    std::fill_n(+marker, markers, -1);
    fill(marker, Result<T>{0, c.values.get(), c.columns.get(), c.start.get()});
    return hand_out(c, values, indices, start);
}

template <class T, auto count, auto fill>
int multiply(int operation, int rows, int columns, int b_columns, Rows<T> a, Rows<T> b, int, T** values, int** indices,
             int** start)
{
    // Declared out here because a refers to its arrays until the product is done.
    Matrix<T> t;
    if (operation != SPARSE_PLAIN) {
        t = transpose(rows, columns, a, operation == SPARSE_CONJUGATE_TRANSPOSED);
        if (!t) return SPARSE_NO_MEMORY;
        a = t;
        // The transpose has as many rows as A has columns.
        rows = columns;
    }
    Matrix<T> c;
    // The quick way is tried first. If it fails, the product is still formed by the row kernels
    // below.
    if (multiply_at_once(rows, b_columns, a, b, c.start, c.columns, c.values))
        return hand_out(c, values, indices, start);
    // Frees what the attempt has allocated before form asks for its own arrays.
    c = {};
    // The row kernels need less memory.
    return form<T>(
        rows, b_columns, [=](int* marker, int* row_nnz) { count(marker, 0, rows, 0, 0, a, b, row_nnz); },
        [=](int* marker, Result<T> c) { fill(marker, 0, rows, 0, 0, a, b, c); }, 1, values, indices, start);
}

// op(A) and its transpose, of which the conjugate one has only the left factor conjugated. No place is stored twice:
// the kernels would lose products.
template <class T> struct Factors {
    // The order of these members matters: skip and row_products are sized from inner and rows,
    // which must be initialized first. For a 3 by 5 matrix, a plain operation has rows 3 and inner
    // 5, a transposed one rows 5 and inner 3.
    int rows, inner, entries;
    Work<int, 1024> skip, row_products;
    Matrix<T> transposed, sorted;
    Rows<T> left, right;

    Factors(int operation, int a_rows, int a_columns, Rows<T> a)
        : rows(operation == SPARSE_PLAIN ? a_rows : a_columns), inner(a_rows + a_columns - rows), skip(inner),
          row_products(rows + 1ull), right()
    {
        // right is still empty at each early return, and that is what operator bool reports as
        // failure.
        if (!skip || !row_products) return;
        std::fill_n(+row_products, rows + 1, 0);
        const bool conjugates = operation == SPARSE_CONJUGATE_TRANSPOSED;
        transposed = transpose(a_rows, a_columns, a, conjugates);
        if (!transposed) return;
        // Transposing has sorted the entries, so equal places are now neighbours and can be added
        // up. Transposing back then gives A in order. Conjugating both times restores the original
        // values.
        if (!ascends(a.starts, a.ends, a.columns, a_rows, a.base)) {
            add_up(a_columns, 0, transposed.start.get(), transposed.columns.get(), transposed.values.get());
            sorted = transpose<T>(a_columns, a_rows, transposed, conjugates);
            if (!sorted) return;
            a = sorted;
        }
        // Read after add_up, so entries that were merged count once.
        entries = transposed.start[a_columns];
        left = transposed, right = a;
        // Plain, the product is A times its transpose; otherwise the transpose comes first.
        if (operation == SPARSE_PLAIN) std::swap(left, right);
    }
    explicit operator bool() const { return right.starts; }
    int* no_skips() const
    {
        // Counting and filling each ask for this anew, so neither sees what the other has left in
        // the array.
        std::fill_n(+skip, inner, 0);
        return skip;
    }
};

template <class T, auto count, auto fill>
int square(int operation, int rows, int columns, Rows<T> a, int, T** values, int** indices, int** start)
{
    const Factors<T> f(operation, rows, columns, a);
    if (!f) return SPARSE_NO_MEMORY;
    // Not worth it for a term or two in each place, nor where new pages for so much memory cost more than it gains
    const double terms = double(f.entries) * f.entries / f.inner, places = double(f.rows) * f.rows;
    // With 1000 rows and columns and 5000 entries, terms is 5000 * 5000 / 1000 = 25000, above 4000
    // and far below 1 << 24, so the quick way is tried. With 1500 entries it is 2250, and the row
    // kernels do the work.
    const bool at_once = terms > 4. * f.rows && std::min(terms, places) < 1 << 24;
    Matrix<T> c;
    if (at_once && multiply_at_once<true, T>(f.rows, f.rows, f.left, f.right, c.start, c.columns, c.values, f.inner,
                                             f.skip))
        return hand_out(c, values, indices, start);
    c = {};
    // The larger dimension is enough for the marker whichever way the operation turns A.
    return form<T>(
        f.rows, std::max(rows, columns),
        [&](int* marker, int* row_nnz) {
            count(marker, f.no_skips(), 0, f.rows, f.left, f.right, row_nnz, f.row_products);
        },
        [&](int* marker, Result<T> c) { fill(marker, f.no_skips(), 0, f.rows, f.left, f.right, c); }, 1, values,
        indices, start);
}

// B is symmetric: one triangle counts for both.
template <class T, auto count, auto fill>
int triple(int operation, int rows, int columns, Rows<T> a, int upper, const sparse_format_data* data, int, T** values,
           int** indices, int** start)
{
    // Checked further down: inner is set even if the rest fails, so B can be built before the
    // test.
    const Factors<T> f(operation, rows, columns, a);
    const Rows<T> given = {data->one_based, (const T*)data->values, data->indices, data->start, data->end};
    const auto b = store<T>(f.inner, [=, n = f.inner](auto put) {
        for (int i = 0; i < n; i++)
            for (int p = given.start(i); p < given.end(i); p++) {
                const int j = given.column(p);
                // Entries in the triangle that doesn't count are ignored, even if they are stored.
                if (upper ? j < i : j > i) continue;
                put(i, j, given.values[p]);
                // With an upper fill, an entry at (1, 3) also goes to (3, 1), while the diagonal
                // is put once. The mirrored value isn't conjugated, since B is symmetric and not
                // Hermitian.
                if (i != j) put(j, i, given.values[p]);
            }
    });
    const Work<int, 1024> list(f.inner);
    const Work<T, 1024> work(f.inner);
    if (!f || !b || !list || !work) return SPARSE_NO_MEMORY;
    return form<T>(
        f.rows, std::max(rows, columns),
        [&](int* marker, int* row_nnz) {
            count(marker, list, f.no_skips(), 0, f.rows, f.left, b, f.right, row_nnz, f.row_products);
        },
        [&](int* marker, Result<T> c) {
            fill(marker, list, work, f.no_skips(), 0, f.rows, f.left, b, f.right, c);
        },
        1, values, indices, start);
}

template <class T, auto row>
int multiply_densely(int rows, Rows<T> a, int b_columns, Rows<T> b, T* c, int layout, int ldc)
{
    // C is cleared here, line by line of memory: the kernel would do it row by row.
    const bool by_rows = layout == SPARSE_ROW_MAJOR;
    spblas::clear_lines(by_rows ? rows : b_columns, by_rows ? b_columns : rows, c, ldc);
    // Tells the kernel to add to C, which is already zero.
    constexpr int to_clear = 0;
    for (int i = 0; i < rows; i++) {
        const int first = a.start(i);
        // The kernel sees a single row: columns and values are moved to its first entry, so its
        // range runs from 0 to the length of the row.
        row(0, a.end(i) - first, i, a.base, a.columns + first, a.values + first, to_clear, b.base, b.values, b.starts,
            b.ends, b.columns, c, layout, ldc);
    }
    return SPARSE_SUCCESS;
}

// ---- Blocks

template <class T, auto count, auto add, auto set, auto copy>
int multiply_blocks(int operation, int rows, int columns, int b_columns, int size, BlockRows<T> given_a,
                    BlockRows<T> given_b, int, T** values, int** indices, int** start)
{
    const int elements = int64_t(size) * size, layout_a = given_a.layout, layout_b = given_b.layout;
    // Without the layout, since the counting kernel looks at places alone.
    Rows<T> a = given_a;
    const Rows<T> b = given_b;
    Matrix<int> structure;  // with the places of the blocks for values
    Array<T> blocks;
    if (operation != SPARSE_PLAIN) {
        // Moves block numbers instead of blocks, so that each block is copied once, straight to
        // its final place.
        structure = store<int>(columns, [=](auto f) {
            for (int i = 0; i < rows; i++)
                for (int p = a.start(i); p < a.end(i); p++) f(a.column(p), i, p);
        });
        if (!structure) return SPARSE_NO_MEMORY;
        const Rows<int> t = structure;
        const int number = t.starts[columns];
        blocks = allocate<T>(number, size, size);
        if (!blocks) return SPARSE_NO_MEMORY;
        for (int k = 0; k < number; k++) {
            // Block k of the transpose comes from the place that was stored as its value.
            const T* from = a.values + t.values[k] * elements;
            T* to = blocks.get() + k * elements;
            // Real kernels have no argument for conjugation, so the choice must be made at compile
            // time.
            if constexpr (is_complex<T>) copy(size, from, to, operation == SPARSE_CONJUGATE_TRANSPOSED);
            else copy(size, from, to);
        }
        // The new blocks are still passed on with layout_a. The columns and starts belong to
        // structure, which lives until the product is done.
        a = {0, blocks.get(), t.columns, t.starts, t.ends};
        rows = columns;
    }
    return form<T>(
        rows, b_columns, [=](int* marker, int* row_nnz) { count(marker, 0, rows, 0, 0, a, b, row_nnz); },
        [=](int* marker, Result<T> c) {
            for (int i = 0; i < rows; i++) {
                // The next free place in row i of C, which begins where the row does.
                int end = c.starts[i];
                for (int p = a.start(i); p < a.end(i); p++)
                    for (int k = a.column(p), q = b.start(k); q < b.end(k); q++) {
                        int& at = marker[b.column(q)];
                        // A place before the start of this row is left from an earlier row, or is
                        // -1. If row i starts at 7 and the mark is 5, the block is new and goes to
                        // 7; the next product for that column finds 7 and is added.
                        const bool first = at < c.starts[i];
                        // at refers to the marker itself, so this also records the place for later
                        // products in the row.
                        if (first) c.columns[at = end++] = b.column(q);
                        (first ? set : add)(size, layout_a, a.values + p * elements, layout_b, b.values + q * elements,
                                            c.values + at * elements);
                    }
            }
        },
        size, values, indices, start);
}

template <class T, auto by_rows, auto by_columns>
int multiply_blocks_densely(int rows, int base, int size, int layout, const T* values, const int* indices,
                            const int* starts, const int* ends, int b_columns, BlockRows<T> b, T* c, int c_layout,
                            int ldc)
{
    for (int i = 0; i < rows; i++) {
        // A block takes size * size values, so the row's values begin at first times that, while
        // its indices begin at first.
        const int first = starts[i] - base;
        (c_layout == SPARSE_COLUMN_MAJOR ? by_columns : by_rows)(
            0, ends[i] - starts[i], i, base, size, layout, indices + first, values + first * size * size, b_columns,
            b.base, b.layout, b.values, b.starts, b.ends, b.columns, c, ldc);
    }
    return SPARSE_SUCCESS;
}

} // namespace

#define KERNEL(l, name) zqr_sparse_##l##_##name##_i4_r7v
// Counting needs only the places of the blocks, so the block product shares the csr counting
// kernel and differs in how it fills. The kernels are template arguments, which gives each
// exported name its own instantiation.
#define PRODUCTS(l, T)                                                                                                 \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_spmm_i4,                                                                   \
                  multiply<T, KERNEL(l, csr__g_n_spmm_notr_row_struct), KERNEL(l, csr__g_n_spmm_notr_row)>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_i4,                                                                   \
                  square<T, KERNEL(l, csr__g_n_syrk_notr_row_struct), KERNEL(l, csr__g_n_syrk_notr_row)>)              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_syrk_2s_i4,                                                                \
                  triple<T, KERNEL(l, csr__g_n_syrk_2s_notr_row_struct), KERNEL(l, csr__g_n_syrk_2s_notr_row)>)        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_spmmd_i4, multiply_densely<T, KERNEL(l, csr_ng_n_spmmd_ker)>)              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr__g_n_spmm_i4,                                                                   \
                  multiply_blocks<T, KERNEL(l, csr__g_n_spmm_notr_row_struct), KERNEL(l, block_mult_add),              \
                                  KERNEL(l, block_mult_set), KERNEL(l, copy_blocks_0t)>)                               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ng_n_spmmd_i4,                                                                  \
                  multiply_blocks_densely<T, KERNEL(l, bsr_ng_n_spmmd_row_major_ker),                                  \
                                          KERNEL(l, bsr_ng_n_spmmd_column_major_ker)>)
ZQR_SDCZ(PRODUCTS)

} // namespace zqr::sparse
