#include "thread/route.h"
ZQR_ROUTE(zqr_blas_sgemv, zqr_blas_r7v_xsgemv)
ZQR_ROUTE(zqr_blas_dgemv, zqr_blas_r7v_xdgemv)
ZQR_ROUTE(zqr_blas_cgemv, zqr_blas_r7v_xcgemv)
ZQR_ROUTE(zqr_blas_zgemv, zqr_blas_r7v_xzgemv)
