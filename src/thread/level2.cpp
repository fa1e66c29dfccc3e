// Matrices with vectors
#include "thread/route.h"

#define ANY(l) ZQR_BLAS_ROUTE(l##gemv) ZQR_BLAS_ROUTE(l##trmv)
#define REAL(l) ZQR_BLAS_ROUTE(l##ger) ZQR_BLAS_ROUTE(l##symv) ZQR_BLAS_ROUTE(l##syr) ZQR_BLAS_ROUTE(l##syr2)
// Complex outer products come in two kinds, geru without and gerc with conjugation, so ger stays
// in REAL.
#define COMPLEX(l) ZQR_BLAS_ROUTE(l##geru) ZQR_BLAS_ROUTE(l##gerc)
ANY(s) ANY(d) ANY(c) ANY(z)
REAL(s) REAL(d)
COMPLEX(c) COMPLEX(z)
ZQR_BLAS_ROUTE(dtrsv)
