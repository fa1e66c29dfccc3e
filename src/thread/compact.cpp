#include "thread/route.h"

#define COMPACT(name) ZQR_ROUTE(zqr_blas_##name##_compact, zqr_blas_r7v_x##name##_compact)
#define ALL(l) COMPACT(l##gepack) COMPACT(l##geunpack) COMPACT(l##gemm) COMPACT(l##trsm)
ALL(s) ALL(d) ALL(c) ALL(z)
