/* Kernels of LAPACK routines. Every argument is passed by address; matrices are stored by columns, ld elements apart.
   uplo is "U" for the upper triangle, anything else for the lower one. Complex numbers are (re, im). */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* Steps of the reduction to tridiagonal form. Only some columns of the triangle take part: the last of an upper one,
   the first of a lower one. Vectors have no gaps, and what is unnamed is ignored.
       symv_nb, hemv_nb      y = beta y + alpha A x, with A zero outside these k columns and their mirror images; for
                             k = 0 y stays as it is
       syr2_nb, her2_nb      A = A + alpha x y^H + conj(alpha) y x^H, on k columns
       syr2k_nb, her2k_nb    C = C - A B^H - B A^H, on `columns` columns; k is the number of columns of A and B */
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

/* Norms: which is "M" for the largest absolute value, "1" or "O" for the largest sum of a column, "I" for that of a
   row, "F" or "E" for the root of the sum of squares. work has a number for each row. */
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

/* Matrices of any order, but made for small ones: the first few orders have code of their own. For large ones blocked
   routines over this library's BLAS are faster: at order 1000 getrf takes about twice as long as these would, potrf
   half as long again. info is 0, or the number of the first pivot that is zero (or, for potrf, not positive).
       getrf       LU factorization; row j was exchanged with row ipiv[j], counted from 1
       getrfnp     the same without exchanges
       getrs       solves A X = B with the factors of getrf, or with the transpose ("T") or conjugate transpose ("C")
       getri       the inverse from the factors of getrf; getrinp from those of getrfnp. work has n numbers.
       potrf       Cholesky factorization U^H U or L L^H
       geqrf       QR factorization: R, below it the vectors of the reflectors, and their factors tau. work has n
                   numbers. Q is H(0) H(1) ..., where H(j) = I - tau[j] v v^H has the v that stands in column j below
                   the diagonal, with a 1 on the diagonal, which is not stored, and zeros above. dlarfx and clarfx apply
                   it: to get Q C, the last H(j) first.
   lwork -1 only asks for the size of work, which its first number receives. */
#define ZQR_LAPACK_SMALL(l, T)                                                                                       \
    void zqr_lapack_ps_r7v_##l##getrf_small(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info); \
    void zqr_lapack_ps_r7v_##l##getrfnp_small(const int* m, const int* n, T* a, const int* lda, int* info);          \
    void zqr_lapack_ps_r7v_##l##getrs_small(const char* trans, const int* n, const int* nrhs, const T* a,            \
                                            const int* lda, const int* ipiv, T* b, const int* ldb, int* info);       \
    void zqr_lapack_ps_r7v_##l##getri_small(const int* n, T* a, const int* lda, const int* ipiv, T* work,            \
                                            const int* lwork, int* info);                                            \
    void zqr_lapack_ps_r7v_##l##getrinp_small(const int* n, T* a, const int* lda, T* work, const int* lwork,         \
                                              int* info);                                                            \
    void zqr_lapack_ps_r7v_##l##potrf_small(const char* uplo, const int* n, T* a, const int* lda, int* info);        \
    void zqr_lapack_ps_r7v_##l##geqrf_small(const int* m, const int* n, T* a, const int* lda, T* tau, T* work,       \
                                            const int* lwork, int* info);
ZQR_LAPACK_SMALL(s, float)
ZQR_LAPACK_SMALL(d, double)
ZQR_LAPACK_SMALL(c, void)
ZQR_LAPACK_SMALL(z, void)
#undef ZQR_LAPACK_SMALL

/* Tridiagonal systems of order n: dl below, d on and du above the diagonal.
       gtts2     solves A X = B with the factors that elimination with row exchanges gives: dl are its multipliers,
                 d, du and du2 the diagonals of the upper factor, from the main one on. ipiv[i] is i + 1, unless rows
                 i and i + 1 changed places. itrans is 0 for A, 1 for its transpose, 2 for the conjugate transpose.
       ptts2     the same for a positive definite matrix L D L^H, or U^H D U with iuplo 1: d is D, e the diagonal
                 beside the ones in L or U
       gtsv      factors and solves a general system; info is the number of the first zero pivot, or 0
       dttrfb    factors a diagonally dominant matrix, xdttrsb solves with these factors, dtsvb does both */
#define ZQR_LAPACK_TRIDIAGONAL(l, T)                                                                                 \
    void zqr_lapack_ps_r7v_##l##gtts2(const int* itrans, const int* n, const int* nrhs, const T* dl, const T* d,     \
                                      const T* du, const T* du2, const int* ipiv, T* b, const int* ldb);             \
    void zqr_lapack_ps_r7v_##l##dttrfb(const int* n, T* dl, T* d, const T* du, int* info);                           \
    void zqr_lapack_ps_r7v_x##l##dttrsb(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d,   \
                                        const T* du, T* b, const int* ldb, int* info);                               \
    void zqr_lapack_ps_r7v_##l##dtsvb(const int* n, const int* nrhs, T* dl, T* d, const T* du, T* b, const int* ldb, \
                                      int* info);
#define ZQR_LAPACK_REAL_TRIDIAGONAL(l, T)                                                                            \
    ZQR_LAPACK_TRIDIAGONAL(l, T)                                                                                     \
    void zqr_lapack_ps_r7v_##l##gtsv_small(const int* n, const int* nrhs, T* dl, T* d, T* du, T* b, const int* ldb,  \
                                           int* info);                                                               \
    void zqr_lapack_ps_r7v_##l##ptts2(const int* n, const int* nrhs, const T* d, const T* e, T* b, const int* ldb);
ZQR_LAPACK_REAL_TRIDIAGONAL(s, float)
ZQR_LAPACK_REAL_TRIDIAGONAL(d, double)
ZQR_LAPACK_TRIDIAGONAL(c, void)
ZQR_LAPACK_TRIDIAGONAL(z, void)
#undef ZQR_LAPACK_TRIDIAGONAL
#undef ZQR_LAPACK_REAL_TRIDIAGONAL
void zqr_lapack_ps_r7v_cptts2(const int* iuplo, const int* n, const int* nrhs, const float* d, const void* e, void* b,
                              const int* ldb);
void zqr_lapack_ps_r7v_zptts2(const int* iuplo, const int* n, const int* nrhs, const double* d, const void* e, void* b,
                              const int* ldb);

/* The divide-and-conquer singular value decomposition. lasd4 finds root i, from 1, of the secular equation
   1 / rho + sum z(j)^2 / (d(j)^2 - sigma^2) = 0, with delta = d - sigma and work = d + sigma (for n = 1 both are 1);
   info 1 is no convergence.

   lasd3 merges the decompositions of an upper part of nl rows and a lower one of nr rows, between which lies a row. The
   lower part has sqre (0 or 1) more columns than rows. The result is that of u2 M vt2, where M has the k numbers z for
   its first row and the poles dsigma, from 0 on, for its diagonal: the singular values d, ascending, and their vectors,
   which are columns of u and rows of vt. Column i of u2 and row i of vt2 belong to pole idxc[i] - 1. After the first
   they stand in three groups, of ctot[0], ctot[1] and ctot[2]: vectors of the upper part, of the lower part, and of
   both. q is work of ldq by k numbers, with ldq at least k. */
#define ZQR_LAPACK_SVD(l, T)                                                                                         \
    void zqr_lapack_ps_r7v_##l##lasd4(const int* n, const int* i, const T* d, const T* z, T* delta, const T* rho,    \
                                      T* sigma, T* work, int* info);                                                 \
    void zqr_lapack_ps_r7v_##l##lasd3(const int* nl, const int* nr, const int* sqre, const int* k, T* d, T* q,       \
                                      const int* ldq, T* dsigma, T* u, const int* ldu, T* u2, const int* ldu2,       \
                                      T* vt, const int* ldvt, T* vt2, const int* ldvt2, const int* idxc,             \
                                      const int* ctot, T* z, int* info);
ZQR_LAPACK_SVD(s, float)
ZQR_LAPACK_SVD(d, double)
#undef ZQR_LAPACK_SVD

#ifdef __cplusplus
}
#endif
