#include "spblas/coo/products.h"
#include "dft/backends/moves.h"

namespace zqr::spblas {

ZQR_SPBLAS_COO_PRODUCTS(ZQR_SPBLAS_EXPORT, s)
ZQR_SPBLAS_COO_PRODUCTS(ZQR_SPBLAS_EXPORT, d)
ZQR_SPBLAS_COO_PRODUCTS(ZQR_SPBLAS_EXPORT, c)
ZQR_SPBLAS_COO_PRODUCTS(ZQR_SPBLAS_EXPORT, z)
ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(ZQR_SPBLAS_EXPORT, c)
ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(ZQR_SPBLAS_EXPORT, z)

// The product with B by columns, formed in the rows of two panels of max(m, k) rows and `last` columns. `sums` holds
// what it adds to; `panel` ends up with the sums by columns.
template <class T>
void multiply_in_panels(const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,
                        const int* rowind, const int* colind, const int* nnz, const T* b, const int* ldb, const void*,
                        const void*, T* panel, T* sums)
{
    constexpr Letters general = {'_', 'c', 'n', 'g', '_', '_'};
    const int width = *last, height = *m > *k ? *m : *k;
    dft::gather_lines(width, *k, panel, width, b, *ldb, 1);
    const Coo<T> a = {val, rowind, colind, *nnz};
    multiply_columns<general>(1, *first, *last, a, *alpha, panel, width, sums, width);
    dft::scatter_lines(width, height, sums, width, panel, height, 1);
}

#define PANELS(type, T) ZQR_EXPORT_AS(zqr_spblas_r7v_##type##coo1ng__c__mmout_par, multiply_in_panels<T>)
ZQR_SDCZ(PANELS)

} // namespace zqr::spblas
