/*
 * Routes the trmm entry points for six type prefixes.
 */
#include "thread/route.h"

#define TRMM(l) ZQR_BLAS_ROUTE(l##trmm)
TRMM(s) TRMM(d) TRMM(c) TRMM(z) TRMM(sp) TRMM(dp)
