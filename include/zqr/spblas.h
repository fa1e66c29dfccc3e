/* Sparse matrices of the classic storage forms, times dense vectors and matrices, and triangular solves with them.

   A kernel is named after what it does: zqr_spblas_r7v_ then

       s d c z      float, double, complex float, complex double; complex numbers are (re, im)
       csr ...      the storage form
       0 1          the base of all indices
       n t c s      op(A): A, its transpose, its conjugate transpose, its conjugate
       g t s h a d  A is general, triangular, symmetric, Hermitian, skew-symmetric or diagonal
       l u _        the triangle that counts: entries of the other one are passed over
       n u _        the diagonal is the stored one, or all ones
       c f          dense matrices are stored by rows (c) or by columns (f); without any, it follows the base
       __mvout_par  the task: mv times a vector, mm times a matrix, sv and sm solve with a vector or a matrix;
                    _par kernels do the part `first` to `last` of the work, counted from 1, _seq kernels all of it

   as in zqr_spblas_r7v_dcsr1ng__f__mvout_par. With structure a, c means the conjugate of A. Every argument is an address.

   Lists name the kernels: X(type, form, task, base, layout, op, structure, triangle, diagonal) stands for each. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* ---- What the lists are made of */

#define ZQR_SPBLAS_BASES(X, t, form, task, ...) /* zero-based by rows, one-based by columns */ \
    X(t, form, task, 0, c, __VA_ARGS__) X(t, form, task, 1, f, __VA_ARGS__)
#define ZQR_SPBLAS_LAYOUTS(X, t, form, task, ...) /* either base by rows and by columns */ \
    ZQR_SPBLAS_BASES(X, t, form, task, __VA_ARGS__)                                        \
    X(t, form, task, 0, f, __VA_ARGS__) X(t, form, task, 1, c, __VA_ARGS__)
#define ZQR_SPBLAS_TRIANGLES(EACH, X, t, form, task, op, structure)                               \
    EACH(X, t, form, task, op, structure, l, n) EACH(X, t, form, task, op, structure, l, u)       \
    EACH(X, t, form, task, op, structure, u, n) EACH(X, t, form, task, op, structure, u, u)
#define ZQR_SPBLAS_SKEW(EACH, X, t, form, task, op) \
    EACH(X, t, form, task, op, a, l, _) EACH(X, t, form, task, op, a, u, _)

#define ZQR_SPBLAS_TYPE_s float
#define ZQR_SPBLAS_TYPE_d double
#define ZQR_SPBLAS_TYPE_c void
#define ZQR_SPBLAS_TYPE_z void
#define ZQR_SPBLAS_NAME(t, form, task, base, layout, op, structure, triangle, diagonal) \
    zqr_spblas_r7v_##t##form##base##op##structure##triangle##diagonal##layout##__##task
#define ZQR_SPBLAS_DECLARE(t, form, task, base, layout, op, structure, triangle, diagonal)     \
    void ZQR_SPBLAS_NAME(t, form, task, base, layout, op, structure, triangle, diagonal)       \
        ZQR_SPBLAS_##form##_##task(ZQR_SPBLAS_TYPE_##t);

/* ---- Compressed rows

   Row i has the values val[p] in the columns indx[p] for pntrb[i] <= p < pntre[i], where p counts from pntrb[0]: val and
   indx are the addresses of the first row's entries. Rows may lie apart and need not be sorted. The matrix has m rows and
   k columns.

   y = alpha op(A) x + beta y, for the rows first to last of A. With op n and s, and structure g and t, these are the rows
   of y too. Other kernels scale all k elements of y and add to any of them: split work needs a y for each part, which
   begins with beta 0, and the sum of them (split_par and its kin). With structure s, an upper triangle, the stored diagonal
   and op n, x and y begin at row first. */
#define ZQR_SPBLAS_csr_mvout_par(T)                                                                                  \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* indx,   \
     const int* pntrb, const int* pntre, const T* x, T* y, const T* beta)

#define ZQR_SPBLAS_CSR_PRODUCTS(X, t) ZQR_SPBLAS_BASES(X, t, csr, mvout_par, n, g, _, _)
#define ZQR_SPBLAS_CSR_CONJUGATE_PRODUCTS(X, t) ZQR_SPBLAS_BASES(X, t, csr, mvout_par, s, g, _, _)

ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, s)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, d)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, z)
ZQR_SPBLAS_CSR_CONJUGATE_PRODUCTS(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_CONJUGATE_PRODUCTS(ZQR_SPBLAS_DECLARE, z)

#ifdef __cplusplus
}
#endif
