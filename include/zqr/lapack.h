/* Kernels of LAPACK routines. Every argument is passed by address; matrices are stored by columns, ld elements apart.
   uplo is "U" for the upper triangle, anything else for the lower one. Complex numbers are (re, im). */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* Steps of the reduction to tridiagonal form. Only k columns of the triangle take part: the last of an upper one, the
   first of a lower one. Vectors have no gaps, and what is unnamed is ignored.
       symv_nb, hemv_nb      y = beta y + alpha A x, with A zero outside these columns and their mirror images
       syr2_nb, her2_nb      A = A + alpha x y^H + conj(alpha) y x^H
       syr2k_nb, her2k_nb    C = C - A B^H - B A^H, with A and B of k columns */
#define ZQR_LAPACK_PANELS(name, l, T)                                                                                \
    void zqr_lapack_ps_r7v_##l##name##mv_nb(const char* uplo, const int* n, const int* k, const T* alpha,            \
                                            const T* a, const int* lda, const T* x, const void*, const T* beta,      \
                                            T* y);                                                                   \
    void zqr_lapack_ps_r7v_##l##name##r2_nb(const char* uplo, const int* n, const int* k, const T* alpha,            \
                                            const T* x, const void*, const T* y, const void*, T* a, const int* lda); \
    void zqr_lapack_ps_r7v_##l##name##r2k_nb(const char* uplo, const void*, const int* n, const int* k,              \
                                             const int* columns, const void*, const T* a, const int* lda,            \
                                             const T* b, const int* ldb, const void*, T* c, const int* ldc);
ZQR_LAPACK_PANELS(sy, s, float)
ZQR_LAPACK_PANELS(sy, d, double)
ZQR_LAPACK_PANELS(he, c, void)
ZQR_LAPACK_PANELS(he, z, void)
#undef ZQR_LAPACK_PANELS

#ifdef __cplusplus
}
#endif
