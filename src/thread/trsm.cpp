/*
 * Routes the trsm entry points, each in two forms.
 */
#include "thread/route.h"

#define TRSM(l) ZQR_BLAS_ROUTE(l##trsm) ZQR_BLAS_X_ROUTE(l##trsm)
TRSM(s) TRSM(d) TRSM(c) TRSM(z)
