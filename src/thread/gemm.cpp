#include "thread/route.h"

#define GEMM(l)                                       \
    ZQR_ROUTE(zqr_blas_##l##gemm, zqr_blas_r7v_x##l##gemm) \
    ZQR_ROUTE(zqr_blas_x##l##gemm, zqr_blas_r7v_x##l##gemm)
GEMM(s) GEMM(d) GEMM(c) GEMM(z)
