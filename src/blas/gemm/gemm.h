// The matrix product as the rest of the library calls it: C = alpha op(A) op(B) + beta C.
#pragma once

#include "common/zqr.h"

namespace zqr::blas {

struct GemmDescriptor;

#define ZQR_GEMM_ARGUMENTS(T)                                                                         \
    const char *transa, const char *transb, const int *m, const int *n, const int *k, const T *alpha, \
        const T *a, const int *lda, const T *b, const int *ldb, const T *beta, T *c, const int *ldc

// x?gemm takes everything by address; x?gemm_par also the loop order (0 chooses) and a descriptor filled
// from the kernel table. gemm() is x?gemm with its scalars by value.
#define GEMM(l, T)                                                                                     \
    extern "C" void zqr_blas_r7v_x##l##gemm(ZQR_GEMM_ARGUMENTS(T));                                    \
    extern "C" int zqr_blas_r7v_x##l##gemm_par(ZQR_GEMM_ARGUMENTS(T), int order, GemmDescriptor*);     \
    inline void gemm(char transa, char transb, int m, int n, int k, T alpha, const T* a, int lda,      \
                     const T* b, int ldb, T beta, T* c, int ldc)                                       \
    {                                                                                                  \
        zqr_blas_r7v_x##l##gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); \
    }
ZQR_SDCZ(GEMM)
#undef GEMM

} // namespace zqr::blas
