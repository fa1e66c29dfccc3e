/*
 * Exports the compressed row products for d, without a complex-only set.
 */
#include "spblas/csr/products.h"

namespace zqr::spblas {

ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_EXPORT, d)

} // namespace zqr::spblas
