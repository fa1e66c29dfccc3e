// The core library's LAPACK auxiliaries. Lengths of option texts come last, by value.
#pragma once

#include "common/zqr.h"

#define ZQR_LAPACK_AUXILIARIES(l, T)                                                                                  \
    /* 'E': relative precision of one rounding, 'P': twice that, 'S': the smallest number with a finite reciprocal */ \
    T zqr_lapack_##l##lamch(const char* which);                                                                       \
    /* Would narrow the two when the exponents of the format were too wide for square roots. */                       \
    void zqr_lapack_##l##labad(T* small, T* large);                                                                   \
    /* a + b, rounded */                                                                                              \
    T zqr_lapack_##l##lamc3(const T* a, const T* b);                                                                  \
    /* a = a to / from, for a full matrix (type "G") */                                                               \
    void zqr_lapack_##l##lascl(const char* type, const int* kl, const int* ku, const T* from, const T* to,            \
                               const int* m, const int* n, T* a, const int* lda, int* info, int);                     \
    /* b = a, for a full matrix (uplo "F") */                                                                         \
    void zqr_lapack_##l##lacpy(const char* uplo, const int* m, const int* n, const T* a, const int* lda, T* b,        \
                               const int* ldb, int);                                                                  \
    /* Root i, 1 or 2, of the secular equation 1 / rho + sum z(j)^2 / (d(j)^2 - sigma^2) = 0 of order 2, with          \
       delta = d - sigma and work = d + sigma */                                                                      \
    void zqr_lapack_##l##lasd5(const int* i, const T* d, const T* z, T* delta, const T* rho, T* sigma, T* work);      \
    /* The root tau of rho + sum z(j) / (d(j) - tau), j = 1 to 3, nearest to 0: between d(2) and d(3) if upper, else   \
       between d(1) and d(2). at_zero is the value at 0; info is 1 if there is no convergence. */                     \
    void zqr_lapack_##l##laed6(const int* iteration, const int* upper, const T* rho, const T* d, const T* z,          \
                               const T* at_zero, T* tau, int* info);
// Adds the squares of n magnitudes to scale^2 sum. An empty sum is scale 0, sum 1.
#define ZQR_LAPACK_SQUARES(l, T) \
    void zqr_lapack_##l##lassq(const int* n, const T* x, const int* incx, zqr::Real<T>* scale, zqr::Real<T>* sum);

namespace zqr::lapack {
extern "C" {
ZQR_SD(ZQR_LAPACK_AUXILIARIES)
ZQR_SDCZ(ZQR_LAPACK_SQUARES)
}
} // namespace zqr::lapack
#undef ZQR_LAPACK_AUXILIARIES
#undef ZQR_LAPACK_SQUARES
