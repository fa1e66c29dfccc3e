// Vector routines of the thread layer for templates
#pragma once

#include "common/zqr.h"
#include <zqr/blas.h>

namespace zqr::spblas {

// The routines take every argument by address, so the stride between neighbouring numbers needs an
// object of its own.
inline constexpr int one = 1;

// Computes y += alpha x over n adjacent numbers; overloads on T let a template call axpy without
// knowing the type's letter.
#define AXPY(l, T) \
    inline void axpy(int n, T alpha, const T* x, T* y) { zqr_blas_##l##axpy(&n, &alpha, x, &one, y, &one); }
ZQR_SDCZ(AXPY)
#undef AXPY

// Without conjugation
#define REAL_DOT(l, T) \
    ZQR_INLINE T dot(int n, const T* x, const T* y) { return zqr_blas_##l##dot(&n, x, &one, y, &one); }
#define COMPLEX_DOT(l, T)                           \
    ZQR_INLINE T dot(int n, const T* x, const T* y)     \
    {                                               \
        T sum;                                      \
        zqr_blas_##l##dotu(&sum, &n, x, &one, y, &one); \
        return sum;                                 \
    }
ZQR_SD(REAL_DOT)
ZQR_CZ(COMPLEX_DOT)
#undef REAL_DOT
#undef COMPLEX_DOT

} // namespace zqr::spblas
