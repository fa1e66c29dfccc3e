/*
 * Applies both route macros to the general matrix product in four element types.
 */
#include "thread/route.h"

#define GEMM(l) ZQR_BLAS_ROUTE(l##gemm) ZQR_BLAS_X_ROUTE(l##gemm)
GEMM(s) GEMM(d) GEMM(c) GEMM(z)
