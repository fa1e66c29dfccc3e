// Products of sparse matrices with a dense result, stored by columns.
#include "spblas/common/columns.h"
#include "spblas/spsp/term.h"
#include <algorithm>

namespace zqr::spblas {
namespace {

// Adds `factor` times the entries of B from `first` up to `end` to the row of C that begins at c.
template <class T>
ZQR_INLINE void add_row(Value<T> factor, int first, int end, const T* b, const int* jb, T* c, int ldc)
{
    // Here q counts from 0 while the columns in jb count from 1, and the columns of C lie ldc
    // apart. With ldc = 10, an entry of B in column 3 goes to c + 20.
    for (int q = first; q < end; q++) add_term(c + (jb[q] - 1) * ldc, b + q, factor);
}

// Each entry of A in row i adds a multiple of one row of B to row i of C. Only rows `first` to
// `last` of C are cleared and written, so calls for separate ranges of rows do not touch each
// other's results.
template <class T>
void multiply(const int* conjugated, const int* first, const int* last, const int* columns, const T* a, const int* ja,
              const int* ia, const T* b, const int* jb, const int* ib, T* c, const int* ldc)
{
    const bool conjugates = *conjugated;
    const int ld = *ldc, rows_end = *last;
    // The loops below only add to C, so its rows have to start from zero.
    clear_lines(*columns, rows_end - *first + 1, c + *first - 1, ld);
    for (int i = *first; i <= rows_end; i++)
        for (int p = ia[i - 1] - 1, end = ia[i] - 1; p < end; p++)
            add_row(factor_of(a + p, conjugates), ib[ja[p] - 1] - 1, ib[ja[p]] - 1, b, jb, c + i - 1, ld);
}

// Nothing is transposed here: an entry of A in row i and column j adds row i of B to row j of C.
// The rows of C are thus reached in no order, which is why all of C is cleared first and no range
// of rows is taken.
template <class T>
void multiply_transposed(const int* conjugated, const int* rows, const int* c_rows, const int* columns, const T* a,
                         const int* ja, const int* ia, const T* b, const int* jb, const int* ib, T* c, const int* ldc)
{
    const bool conjugates = *conjugated;
    const int ld = *ldc, m = *rows;
    clear_lines(*columns, *c_rows, c, ld);
    for (int i = 0; i < m; i++) {
        const int b_first = ib[i] - 1, b_end = ib[i + 1] - 1;
        for (int p = ia[i] - 1, end = ia[i + 1] - 1; p < end; p++)
            add_row(factor_of(a + p, conjugates), b_first, b_end, b, jb, c + ja[p] - 1, ld);
    }
}

// b = a + beta b
template <class T>
void update(const int* rows, const int* columns, T* b, const int* ldb, const T* a, const int* lda, const T* beta)
{
    const T factor = *beta;
    for (int j = 0; j < *columns; j++, a += *lda, b += *ldb) {
        // With a factor of 0, b is not read, so a NaN or an unset value in it cannot get into the
        // result.
        if (factor == 0) std::copy_n(a, std::max(*rows, 0), b);
        else sweep<T>(*rows, 0, [=](auto at) { at.store(b, at.load(b) * all(factor) + at.load(a)); });
    }
}

} // namespace

#define DENSE_PRODUCTS(l, T)                                                    \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##csrmultd_ker, multiply<T>)                \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##csrmultd_ker_t, multiply_transposed<T>)   \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##matcopy, update<T>)
ZQR_SDCZ(DENSE_PRODUCTS)

} // namespace zqr::spblas
