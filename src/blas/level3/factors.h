// What the products on triangles and with symmetric matrices add to l3.h.
#pragma once

#include "blas/gemm/desc.h"
#include "blas/level3/l3.h"

namespace zqr {

// C = beta C, all of it; beta 0 clears it unread.
#define SCALE(l, T)                                                           \
    inline void scale_matrix(int m, int n, T beta, T* c, int ldc)             \
    {                                                                         \
        if (!(beta == 1)) zqr_blas_r7v_##l##gemm_mscale(&m, &n, &beta, c, &ldc); \
    }
ZQR_SDCZ(SCALE)
#undef SCALE

// The product alpha op(A) op(B), of which any rectangle can be had.
template <class T> struct Factors {
    char transa, transb;
    int k;
    T alpha;
    const T* a;
    int lda;
    const T* b;
    int ldb;

    // C = beta C + the rectangle that starts at row i and column j.
    void multiply(int i, int rows, int j, int columns, T beta, T* c, int ldc) const
    {
        gemm(transa, transb, rows, columns, k, alpha, a + i * (is(&transa, 'N') ? 1 : lda), lda,
             b + j * (is(&transb, 'N') ? ldb : 1), ldb, beta, c, ldc);
    }
};

} // namespace zqr
