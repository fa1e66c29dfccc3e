/*
 * Exports the compressed row products for z, including the complex-only set.
 */
#include "spblas/csr/products.h"

namespace zqr::spblas {

ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_EXPORT, z)
ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(ZQR_SPBLAS_EXPORT, z)

} // namespace zqr::spblas
