/*
 * Exports the compressed row products for c, including the complex-only set.
 */
#include "spblas/csr/products.h"

namespace zqr::spblas {

ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_EXPORT, c)
ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(ZQR_SPBLAS_EXPORT, c)

} // namespace zqr::spblas
