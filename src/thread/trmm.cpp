#include "thread/route.h"

#define TRMM(l) ZQR_ROUTE(zqr_blas_##l##trmm, zqr_blas_r7v_x##l##trmm)
TRMM(s) TRMM(d) TRMM(c) TRMM(z) TRMM(sp) TRMM(dp)
