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

// Updates of a triangle without work memory, by plain loops. A real beta makes a complex C Hermitian.
template <class T, class Scalar>
void rank_k_unbuffered(const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, const T* a,
                       const int* lda, const Scalar* beta, T* c, const int* ldc);
template <class T, class Beta>
void rank_2k_unbuffered(const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, const T* a,
                        const int* lda, const T* b, const int* ldb, const Beta* beta, T* c, const int* ldc);
template <class T>
void triangular_part_unbuffered(const char* uplo, const char* transa, const char* transb, const int* n, const int* k,
                                const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta,
                                T* c, const int* ldc);

} // namespace zqr::blas
