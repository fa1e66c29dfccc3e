// Products on triangles and with symmetric matrices
#include "thread/route.h"

// Hermitian products exist for c and z alone, so they stand outside this list. Of these four, only
// syrk takes the second route macro too.
#define PRODUCTS(l)                                                                                   \
    ZQR_BLAS_ROUTE(l##syrk) ZQR_BLAS_ROUTE(l##syr2k) ZQR_BLAS_ROUTE(l##symm) ZQR_BLAS_ROUTE(l##gemmt) \
    ZQR_BLAS_X_ROUTE(l##syrk)
PRODUCTS(s) PRODUCTS(d) PRODUCTS(c) PRODUCTS(z)
ZQR_BLAS_ROUTE(cherk) ZQR_BLAS_ROUTE(zherk) ZQR_BLAS_ROUTE(cher2k) ZQR_BLAS_ROUTE(zher2k)
ZQR_BLAS_ROUTE(chemm) ZQR_BLAS_ROUTE(zhemm)
