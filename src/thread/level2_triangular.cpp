/*
 * Ties five triangular matrix-vector routines to their targets, with both names spelled out.
 */
#include "thread/route.h"
ZQR_ROUTE(zqr_blas_strmv, zqr_blas_r7v_xstrmv)
ZQR_ROUTE(zqr_blas_dtrmv, zqr_blas_r7v_xdtrmv)
ZQR_ROUTE(zqr_blas_ctrmv, zqr_blas_r7v_xctrmv)
ZQR_ROUTE(zqr_blas_ztrmv, zqr_blas_r7v_xztrmv)
ZQR_ROUTE(zqr_blas_dtrsv, zqr_blas_r7v_xdtrsv)
