// Some rows of blocks times a dense matrix
#include "common/memory.h"
#include "common/simd.h"
#include "zqr/sparse.h"

namespace zqr::sparse {
namespace {

// A dense matrix, or some rows of it: lines are its rows or its columns
template <class T> struct Dense {
    T* at;
    // Steps between neighbouring rows and neighbouring columns, counted in numbers. The matrices
    // that multiply sets up have 1 for at least one of them: by rows with a leading dimension of
    // 10, element (2, 3) lies at 2 * 10 + 3 = 23.
    int row, column;
    T* operator()(int i, int j) const { return at + i * row + j * column; }
};

// to += alpha A from for a block A and `count` columns
template <class T>
void add_product(int size, const T* a, int row_step, int column_step, T alpha, Dense<const T> from, Dense<T> to,
                 int count, bool by_rows)
{
    // The two steps hide the order of numbers inside a block: for order 3, element (1, 2) is a[5]
    // by rows and a[7] by columns.
    const auto element = [=](int r, int s) ZQR_LAMBDA { return all(a[r * row_step + s * column_step]); };
    const Pack<T> by = all(alpha);
    // Orders 2 and 3 add up the products of a row before alpha multiplies the sum, with one load
    // and store of each number of C. Other orders multiply alpha into one factor first and add the
    // products to C one by one, so the two ways may round differently.
    if (size == 2 || size == 3)
        for (int r = 0; r < size; r++)
            sweep<T>(count, 0, [=](auto at) ZQR_LAMBDA {
                Pack<T> sum =
                    at.load(from(0, 0), from.column) * element(r, 0) + at.load(from(1, 0), from.column) * element(r, 1);
                if (size == 3) sum += at.load(from(2, 0), from.column) * element(r, 2);
                at.store(to(r, 0), to.column, at.load(to(r, 0), to.column) + sum * by);
            });
    else if (by_rows)
        for (int s = 0; s < size; s++)
            for (int r = 0; r < size; r++)
                sweep<T>(count, 0, [=, t = element(r, s) * by](auto at) ZQR_LAMBDA {
                    at.store(to(r, 0), at.load(to(r, 0)) + at.load(from(s, 0)) * t);
                });
    else
        for (int k = 0; k < count; k++)
            for (int s = 0; s < size; s++)
                sweep<T>(size, 0, [=, t = all(*from(s, k)) * by](auto at) ZQR_LAMBDA {
                    at.store(to(0, k), at.load(to(0, k)) + at.load(a + s * column_step, row_step) * t);
                });
}

// Real blocks by columns times columns: C is always read, and alpha comes to whole sums. Those of order 2 and 3 go over
// the row, others over one block.
template <int order, class T>
void sum_columns(int first, int end, int n, int size, const int* starts, const int* columns, const T* values, T alpha,
                 const T* b, int ldb, T beta, T* c, int ldc, int base)
{
    const int m = order ? order : size;
    const Pack<T> by_alpha = all(alpha), by_beta = all(beta);
    for (int k = 0; k < n; k++, b += ldb, c += ldc)
        for (int i = first; i < end; i++)
            sweep<T>(m, 0, [&](auto at) ZQR_LAMBDA {
                T* const to = c + i * m;
                Pack<T> sum = {}, old = at.load(to) * by_beta;
                for (int p = starts[i] - base; p < starts[i + 1] - base; p++) {
                    const T *const block = values + p * m * m, *const x = b + (columns[p] - base) * m;
                    // For other orders the sum of each block gets alpha and joins old by itself,
                    // so it starts from zero here. For orders 2 and 3 it must last from block to
                    // block until the store.
                    if (!order) sum = Pack<T>{};
                    for (int s = 0; s < m; s++) sum += at.load(block + s * m) * all(x[s]);
                    if (!order) old += sum * by_alpha;
                }
                at.store(to, order ? old + sum * by_alpha : old);
            });
}

// Block rows `first` to before `end` of C = alpha A B + beta C. Both b and c belong to the whole
// matrices and i counts from their start, so calls for separate ranges write separate rows of C.
template <class T>
int multiply(int first, int end, int, int n, int size, int by_columns, const int* starts, const int* columns,
             const T* values, T alpha, int dense_by_columns, const T* b, int ldb, T beta, T* c, int ldc, int base)
{
    if constexpr (!is_complex<T>)
        if (by_columns == 1 && dense_by_columns == 1) {
            (size == 2 ? sum_columns<2, T> : size == 3 ? sum_columns<3, T> : sum_columns<0, T>)(
                first, end, n, size, starts, columns, values, alpha, b, ldb, beta, c, ldc, base);
            return SPARSE_SUCCESS;
        }
    const bool by_rows = !dense_by_columns;
    // For order 4 and 10 columns, a row of blocks of C is 4 lines of 10 numbers by rows, or 10
    // lines of 4 by columns.
    const int lines = by_rows ? size : n, length = by_rows ? n : size, row_step = by_columns ? 1 : size;
    const int column_step = by_columns ? size : 1;
    // One row of blocks of the product; without it, C itself.
    const Work<T> sums(uint64_t(n > 0 ? n : 0) * size);
    // Without room for sums the products go straight into C, so beta must be applied to C before
    // the first product instead of after the last.
    const bool apart = sums;
    const Pack<T> by_beta = all(beta);
    for (int i = first; i < end; i++) {
        T* const ci = c + i * size * (by_rows ? ldc : 1);
        T* const target = apart ? +sums : ci;
        const int ld = apart ? length : ldc;
        for (int l = 0; l < lines; l++)
            sweep<T>(length, 0, [=, line = target + l * ld](auto at) ZQR_LAMBDA {
                // With beta 0 the old C is not read, so a NaN in it cannot reach the result.
                at.store(line, apart || beta == 0 ? Pack<T>{} : at.load(line) * by_beta);
            });
        const Dense<T> to = {target, by_rows ? ld : 1, by_rows ? 1 : ld};
        for (int p = starts[i] - base; p < starts[i + 1] - base; p++) {
            const int j = columns[p] - base;
            const Dense<const T> from = {b + j * size * (by_rows ? ldb : 1), by_rows ? ldb : 1, by_rows ? 1 : ldb};
            add_product(size, values + p * size * size, row_step, column_step, alpha, from, to, n, by_rows);
        }
        // Only sums kept apart still have to be joined with C; their lines lie `length` apart,
        // those of C `ldc`.
        for (int l = 0; apart && l < lines; l++)
            sweep<T>(length, 0, [=, line = ci + l * ldc, from = target + l * ld](auto at) ZQR_LAMBDA {
                at.store(line, beta == 0 ? at.load(from) : at.load(line) * by_beta + at.load(from));
            });
    }
    return SPARSE_SUCCESS;
}

} // namespace

#define PRODUCTS(l, T) ZQR_EXPORT_AS(zqr_sparse_##l##_bsr_ng_n_mm_rows_i4_r7v, multiply<T>)
ZQR_SDCZ(PRODUCTS)

} // namespace zqr::sparse
