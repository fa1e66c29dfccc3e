#include "thread/route.h"

#define TRSM(l)                                            \
    ZQR_ROUTE(zqr_blas_##l##trsm, zqr_blas_r7v_x##l##trsm) \
    ZQR_ROUTE(zqr_blas_x##l##trsm, zqr_blas_r7v_x##l##trsm)
TRSM(s) TRSM(d) TRSM(c) TRSM(z)
