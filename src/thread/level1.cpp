// Vector routines
#include "thread/route.h"

// The letter is pasted into each name: VECTOR(s) yields saxpy and, with the i in front, isamax.
#define VECTOR(l)                                                                                               \
    ZQR_BLAS_ROUTE(l##axpy) ZQR_BLAS_ROUTE(l##axpby) ZQR_BLAS_ROUTE(l##copy) ZQR_BLAS_ROUTE(l##swap)            \
    ZQR_BLAS_ROUTE(l##scal) ZQR_BLAS_ROUTE(l##rot) ZQR_BLAS_ROUTE(i##l##amax) ZQR_BLAS_ROUTE(i##l##amin)        \
    ZQR_BLAS_X_ROUTE(l##axpy)
// Only names that exist for all four letters fit the macro. Those that mix types, such as csscal,
// or differ between real and complex, such as sdot and cdotu, are listed singly below.
VECTOR(s) VECTOR(d) VECTOR(c) VECTOR(z)
ZQR_BLAS_ROUTE(csscal) ZQR_BLAS_ROUTE(zdscal)
ZQR_BLAS_ROUTE(csrot) ZQR_BLAS_ROUTE(zdrot) ZQR_BLAS_ROUTE(srotm) ZQR_BLAS_ROUTE(drotm)
ZQR_BLAS_ROUTE(sdot) ZQR_BLAS_ROUTE(ddot) ZQR_BLAS_ROUTE(dsdot) ZQR_BLAS_ROUTE(sdsdot)
ZQR_BLAS_ROUTE(cdotu) ZQR_BLAS_ROUTE(cdotc) ZQR_BLAS_ROUTE(zdotu) ZQR_BLAS_ROUTE(zdotc)
ZQR_BLAS_ROUTE(sasum) ZQR_BLAS_ROUTE(dasum) ZQR_BLAS_ROUTE(scasum) ZQR_BLAS_ROUTE(dzasum)
ZQR_BLAS_ROUTE(snrm2) ZQR_BLAS_ROUTE(dnrm2) ZQR_BLAS_ROUTE(scnrm2) ZQR_BLAS_ROUTE(dznrm2)
ZQR_BLAS_X_ROUTE(sdot) ZQR_BLAS_X_ROUTE(ddot)
