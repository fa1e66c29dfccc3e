// Vector routines
#include "thread/route.h"

#define VECTOR(l)                                            \
    ZQR_ROUTE(zqr_blas_##l##axpy, zqr_blas_r7v_x##l##axpy)   \
    ZQR_ROUTE(zqr_blas_##l##axpby, zqr_blas_r7v_x##l##axpby) \
    ZQR_ROUTE(zqr_blas_##l##copy, zqr_blas_r7v_x##l##copy)   \
    ZQR_ROUTE(zqr_blas_##l##rot, zqr_blas_r7v_x##l##rot)     \
    ZQR_ROUTE(zqr_blas_##l##scal, zqr_blas_r7v_x##l##scal)   \
    ZQR_ROUTE(zqr_blas_##l##swap, zqr_blas_r7v_x##l##swap)   \
    ZQR_ROUTE(zqr_blas_i##l##amax, zqr_blas_r7v_xi##l##amax) \
    ZQR_ROUTE(zqr_blas_i##l##amin, zqr_blas_r7v_xi##l##amin) \
    ZQR_ROUTE(zqr_blas_x##l##axpy, zqr_blas_r7v_x##l##axpy)
VECTOR(s) VECTOR(d) VECTOR(c) VECTOR(z)

#define NAMED(name) ZQR_ROUTE(zqr_blas_##name, zqr_blas_r7v_x##name)
NAMED(csscal) NAMED(zdscal) NAMED(csrot) NAMED(zdrot) NAMED(srotm) NAMED(drotm)
NAMED(sdot) NAMED(ddot) NAMED(dsdot) NAMED(sdsdot)
NAMED(cdotu) NAMED(cdotc) NAMED(zdotu) NAMED(zdotc)
NAMED(sasum) NAMED(dasum) NAMED(scasum) NAMED(dzasum)
NAMED(snrm2) NAMED(dnrm2) NAMED(scnrm2) NAMED(dznrm2)

ZQR_ROUTE(zqr_blas_xsdot, zqr_blas_r7v_xsdot)
ZQR_ROUTE(zqr_blas_xddot, zqr_blas_r7v_xddot)
