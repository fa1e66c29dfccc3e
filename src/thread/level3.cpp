// Products on triangles and with symmetric matrices
#include "thread/route.h"

#define PRODUCT(name) ZQR_ROUTE(zqr_blas_##name, zqr_blas_r7v_x##name)
#define PRODUCTS(l)                                             \
    PRODUCT(l##syrk) PRODUCT(l##syr2k) PRODUCT(l##symm) PRODUCT(l##gemmt) \
    ZQR_ROUTE(zqr_blas_x##l##syrk, zqr_blas_r7v_x##l##syrk)
PRODUCTS(s) PRODUCTS(d) PRODUCTS(c) PRODUCTS(z)
PRODUCT(cherk) PRODUCT(zherk) PRODUCT(cher2k) PRODUCT(zher2k) PRODUCT(chemm) PRODUCT(zhemm)
