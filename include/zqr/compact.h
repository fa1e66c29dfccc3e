/* Batches of small matrices of one shape. They are packed in groups, the same element of all matrices of a group side
   by side: numbers of 16, 32 or 64 bytes in all for width 0, 1 or 2, which factorizations call format 181, 182 or 183
   (in complex batches the imaginary parts follow the real ones). Every argument is passed by address. layout is "C" for
   matrices by columns, "R" by rows; leading dimensions are in elements, also those of packed matrices. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* gepack packs the m by n matrices a[0] .. a[count - 1], and fills up the last group with identities; geunpack is the
   way back. Each matrix takes ldp n elements of packed (by rows ldp m), those that fill up the group too: with width 0
   ten matrices of floats need room for twelve, since a group has four. The others take the options and sizes of the
   routines for a single matrix:
       gemm   C = alpha op(A) op(B) + beta C
       trsm   B = alpha inv(op(A)) B, or alpha B inv(op(A)) for side "R" */
#define ZQR_BLAS_COMPACT(l, T)                                                                                       \
    void zqr_blas_##l##gepack_compact(const char* layout, const int* m, const int* n, const T* const* a,             \
                                      const int* lda, T* packed, const int* ldp, const int* width,                   \
                                      const int* count);                                                             \
    void zqr_blas_##l##geunpack_compact(const char* layout, const int* m, const int* n, T* const* a,                 \
                                        const int* lda, const T* packed, const int* ldp, const int* width,           \
                                        const int* count);                                                           \
    void zqr_blas_##l##gemm_compact(const char* layout, const char* transa, const char* transb, const int* m,        \
                                    const int* n, const int* k, const T* alpha, const T* a, const int* lda,          \
                                    const T* b, const int* ldb, const T* beta, T* c, const int* ldc,                 \
                                    const int* width, const int* count);                                             \
    void zqr_blas_##l##trsm_compact(const char* layout, const char* side, const char* uplo, const char* transa,      \
                                    const char* diag, const int* m, const int* n, const T* alpha, const T* a,        \
                                    const int* lda, T* b, const int* ldb, const int* width, const int* count);
ZQR_BLAS_COMPACT(s, float)
ZQR_BLAS_COMPACT(d, double)
ZQR_BLAS_COMPACT(c, void)
ZQR_BLAS_COMPACT(z, void)
#undef ZQR_BLAS_COMPACT

/* Factorizations of all matrices, also of those that fill up the last group. layout is 102 for matrices by columns, 101
   by rows, and format is 181, 182 or 183 where products take width 0, 1 or 2. info is always 0: no pivot is tested.
       getrfnp   A = L U without exchanges
       getrinp   the inverse from these factors
       potrf     A = U**H U for uplo 121, else L L**H
       geqrf     A = Q R; tau is packed like a vector of the matrices
   work holds n packed elements; lwork -1 only asks for its size, which its first number receives, in real numbers. */
#define ZQR_LAPACK_COMPACT(l, T)                                                                                     \
    void zqr_lapack_ps_r7v_##l##getrfnp_compact_ps(const int* layout, const int* m, const int* n, T* a,              \
                                                   const int* lda, int* info, const int* format, const int* count);  \
    void zqr_lapack_ps_r7v_##l##getrinp_compact_ps(const int* layout, const int* n, T* a, const int* lda, T* work,   \
                                                   const int* lwork, int* info, const int* format,                   \
                                                   const int* count);                                                \
    void zqr_lapack_ps_r7v_##l##potrf_compact_ps(const int* layout, const int* uplo, const int* n, T* a,             \
                                                 const int* lda, int* info, const int* format, const int* count);    \
    void zqr_lapack_ps_r7v_##l##geqrf_compact_ps(const int* layout, const int* m, const int* n, T* a,                \
                                                 const int* lda, T* tau, T* work, const int* lwork, int* info,       \
                                                 const int* format, const int* count);
ZQR_LAPACK_COMPACT(s, float)
ZQR_LAPACK_COMPACT(d, double)
ZQR_LAPACK_COMPACT(c, void)
ZQR_LAPACK_COMPACT(z, void)
#undef ZQR_LAPACK_COMPACT
#ifdef __cplusplus
}
#endif
