// What updates of a triangle are made of.
#pragma once

#include "blas/level3/l3.h"

namespace zqr::blas {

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

} // namespace zqr::blas
