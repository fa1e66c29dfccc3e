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

/* Norms: which is "M" for the largest absolute value, "1" or "O" for the largest sum of a column, "I" for that of a row,
   "F" or "E" for the root of the sum of squares. work has a number for each row. */
#define ZQR_LAPACK_NORMS(l, T, Real)                                                                                 \
    Real zqr_lapack_ps_r7v_x##l##lange(const char* which, const int* m, const int* n, const T* a, const int* lda,    \
                                       Real* work);                                                                  \
    Real zqr_lapack_ps_r7v_x##l##lansy(const char* which, const char* uplo, const int* n, const T* a,                \
                                       const int* lda, Real* work);
ZQR_LAPACK_NORMS(s, float, float)
ZQR_LAPACK_NORMS(d, double, double)
ZQR_LAPACK_NORMS(c, void, float)
ZQR_LAPACK_NORMS(z, void, double)
#undef ZQR_LAPACK_NORMS
float zqr_lapack_ps_r7v_xclanhe(const char* which, const char* uplo, const int* n, const void* a, const int* lda,
                                float* work);
double zqr_lapack_ps_r7v_xzlanhe(const char* which, const char* uplo, const int* n, const void* a, const int* lda,
                                 double* work);

/* c = H c (side "L") or c H, with the reflector H = I - tau v v^H. work has a number for each column or row. */
void zqr_lapack_ps_r7v_dlarfx(const char* side, const int* m, const int* n, const double* v, const double* tau,
                              double* c, const int* ldc, double* work);
void zqr_lapack_ps_r7v_clarfx(const char* side, const int* m, const int* n, const void* v, const void* tau, void* c,
                              const int* ldc, void* work);

#ifdef __cplusplus
}
#endif
