/* Sparse matrices of the classic storage forms, times dense vectors and matrices; triangular solves with them; at the
   end conversions between the forms, and sums and products of sparse matrices.

   Most kernels are named after what they do: zqr_spblas_r7v_ then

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

   as in zqr_spblas_r7v_dcsr1ng__f__mvout_par. With structure a, c means the conjugate of A. Arguments are addresses.

   Lists name the kernels: X(type, form, task, base, layout, op, structure, triangle, diagonal) stands for each. They
   stay defined, since the sources of the library export all kernels by them, and its tests call them. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* ---- What the lists are made of */

#define ZQR_SPBLAS_BASES(X, type, form, task, ...) /* zero-based by rows, one-based by columns */ \
    X(type, form, task, 0, c, __VA_ARGS__) X(type, form, task, 1, f, __VA_ARGS__)
#define ZQR_SPBLAS_LAYOUTS(X, type, form, task, ...) /* either base by rows and by columns */ \
    ZQR_SPBLAS_BASES(X, type, form, task, __VA_ARGS__)                                        \
    X(type, form, task, 0, f, __VA_ARGS__) X(type, form, task, 1, c, __VA_ARGS__)
#define ZQR_SPBLAS_TRIANGLES(EACH, X, type, form, task, op, structure)                               \
    EACH(X, type, form, task, op, structure, l, n) EACH(X, type, form, task, op, structure, l, u)       \
    EACH(X, type, form, task, op, structure, u, n) EACH(X, type, form, task, op, structure, u, u)
#define ZQR_SPBLAS_SKEW(EACH, X, type, form, task, op) \
    EACH(X, type, form, task, op, a, l, _) EACH(X, type, form, task, op, a, u, _)

/* Others are declared by X(letter, numbers) for each type. */
#define ZQR_SPBLAS_TYPES(X) X(s, float) X(d, double) X(c, void) X(z, void)

#define ZQR_SPBLAS_TYPE_s float
#define ZQR_SPBLAS_TYPE_d double
#define ZQR_SPBLAS_TYPE_c void
#define ZQR_SPBLAS_TYPE_z void
#define ZQR_SPBLAS_NAME(type, form, task, base, layout, op, structure, triangle, diagonal) \
    zqr_spblas_r7v_##type##form##base##op##structure##triangle##diagonal##layout##__##task
#define ZQR_SPBLAS_DECLARE(type, form, task, base, layout, op, structure, triangle, diagonal)     \
    void ZQR_SPBLAS_NAME(type, form, task, base, layout, op, structure, triangle, diagonal)       \
        ZQR_SPBLAS_##form##_##task(ZQR_SPBLAS_TYPE_##type);

/* ---- Compressed rows, as in zqr_spblas_r7v_dcsr0ng__c__mvout_par

   Row i has the values val[p] in the columns indx[p] for pntrb[i] <= p < pntre[i], where p counts from pntrb[0]: val
   and indx are the addresses of the first row's entries. Rows may lie apart and need not be sorted. The matrix has m
   rows and k columns.

   y = alpha op(A) x + beta y, for the rows first to last of A. With op n and s, and structure g and t, these are the
   rows of y too. Other kernels scale all k elements of y and add to any of them: split work needs a y for each part,
   which begins with beta 0, and the sum of them (split_par and its kin). With structure s, an upper triangle, the
   stored diagonal and op n, x and y begin at row first. */
#define ZQR_SPBLAS_csr_mvout_par(T)                                                                                  \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* indx,   \
     const int* pntrb, const int* pntre, const T* x, T* y, const T* beta)
#define ZQR_SPBLAS_csr_mvout_seq(T)                                                                                  \
    (const int* m, const int* k, const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre,  \
     const T* x, T* y, const T* beta)

/* C = alpha op(A) B + beta C, for the columns first to last of B and C. With op n and s, structure g and matrices by
   rows it is for the rows first to last of A and C, and all n columns. */
#define ZQR_SPBLAS_csr_mmout_par(T)                                                                                  \
    (const int* first, const int* last, const int* m, const int* n, const int* k, const T* alpha, const T* val,      \
     const int* indx, const int* pntrb, const int* pntre, const T* b, const int* ldb, T* c, const int* ldc,          \
     const T* beta)
#define ZQR_SPBLAS_csr_mmout_seq(T)                                                                                  \
    (const int* m, const int* n, const int* k, const T* alpha, const T* val, const int* indx, const int* pntrb,      \
     const int* pntre, const T* b, const int* ldb, T* c, const int* ldc, const T* beta)

#define ZQR_SPBLAS_CSR_OPS(EACH, X, type, task, plain, transposed) \
    EACH(X, type, csr, task##_par, plain, g, _, _) EACH(X, type, csr, task##_par, transposed, g, _, _) \
    ZQR_SPBLAS_TRIANGLES(EACH, X, type, csr, task##_par, plain, t)
#define ZQR_SPBLAS_CSR_REAL(EACH, X, type, task)                     \
    ZQR_SPBLAS_CSR_OPS(EACH, X, type, task, n, t)                    \
    ZQR_SPBLAS_TRIANGLES(EACH, X, type, csr, task##_par, n, s)       \
    ZQR_SPBLAS_SKEW(EACH, X, type, csr, task##_par, n)               \
    EACH(X, type, csr, task##_seq, n, d, _, n) EACH(X, type, csr, task##_seq, n, d, _, u)
#define ZQR_SPBLAS_CSR_COMPLEX(EACH, X, type, task)                  \
    ZQR_SPBLAS_CSR_OPS(EACH, X, type, task, s, c)                    \
    ZQR_SPBLAS_TRIANGLES(EACH, X, type, csr, task##_par, c, s)       \
    ZQR_SPBLAS_TRIANGLES(EACH, X, type, csr, task##_par, n, h)       \
    ZQR_SPBLAS_TRIANGLES(EACH, X, type, csr, task##_par, t, h)       \
    ZQR_SPBLAS_SKEW(EACH, X, type, csr, task##_par, c)               \
    EACH(X, type, csr, task##_seq, c, d, _, n)

/* All products of one type; the complex ones come on top. Transposed triangles times a vector are not split. */
#define ZQR_SPBLAS_CSR_PRODUCTS(X, type)                                              \
    ZQR_SPBLAS_CSR_REAL(ZQR_SPBLAS_BASES, X, type, mvout)                             \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, csr, mvout_seq, t, t)             \
    ZQR_SPBLAS_CSR_REAL(ZQR_SPBLAS_LAYOUTS, X, type, mmout)                           \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_LAYOUTS, X, type, csr, mmout_par, t, t)
#define ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(X, type)                                      \
    ZQR_SPBLAS_CSR_COMPLEX(ZQR_SPBLAS_BASES, X, type, mvout)                          \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, csr, mvout_seq, c, t)             \
    ZQR_SPBLAS_CSR_COMPLEX(ZQR_SPBLAS_LAYOUTS, X, type, mmout)                        \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_LAYOUTS, X, type, csr, mmout_par, c, t)

ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, s)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, d)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_PRODUCTS(ZQR_SPBLAS_DECLARE, z)
ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(ZQR_SPBLAS_DECLARE, z)

/* Solves op(A) x = y and, for the columns first to last, op(A) X = C in place. Each row holds first what is left of the
   diagonal, then the diagonal, then the rest. Only diagonal matrices use alpha: they multiply by alpha / a_ii. The
   columns of A are indx - indxshift counted from 0, or indx + indxshift counted from 1. */
#define ZQR_SPBLAS_csr_svout_seq(T)                                                                                  \
    (const int* m, const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre, T* y)
#define ZQR_SPBLAS_csr_smout_par(T)                                                                                  \
    (const int* first, const int* last, const int* m, const int* n, const T* alpha, const T* val, const int* indx,   \
     const int* pntrb, const int* pntre, T* c, const int* ldc, const int* indxshift)

#define ZQR_SPBLAS_CSR_SOLVES_FOR(X, type, task, plain, transposed)               \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, csr, task, plain, t)          \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, csr, task, transposed, t)
#define ZQR_SPBLAS_CSR_SOLVES(X, type)                                                                       \
    ZQR_SPBLAS_CSR_SOLVES_FOR(X, type, svout_seq, n, t) ZQR_SPBLAS_BASES(X, type, csr, svout_seq, n, d, _, n) \
    ZQR_SPBLAS_CSR_SOLVES_FOR(X, type, smout_par, n, t) ZQR_SPBLAS_BASES(X, type, csr, smout_par, n, d, _, n)
#define ZQR_SPBLAS_CSR_COMPLEX_SOLVES(X, type)                                                               \
    ZQR_SPBLAS_CSR_SOLVES_FOR(X, type, svout_seq, s, c) ZQR_SPBLAS_BASES(X, type, csr, svout_seq, c, d, _, n) \
    ZQR_SPBLAS_CSR_SOLVES_FOR(X, type, smout_par, s, c) ZQR_SPBLAS_BASES(X, type, csr, smout_par, c, d, _, n)

ZQR_SPBLAS_CSR_SOLVES(ZQR_SPBLAS_DECLARE, s)
ZQR_SPBLAS_CSR_SOLVES(ZQR_SPBLAS_DECLARE, d)
ZQR_SPBLAS_CSR_SOLVES(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_SOLVES(ZQR_SPBLAS_DECLARE, z)
ZQR_SPBLAS_CSR_COMPLEX_SOLVES(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_CSR_COMPLEX_SOLVES(ZQR_SPBLAS_DECLARE, z)

/* y = A x for the rows first to last; row i ends where row i + 1 begins. Reads neither alpha, beta, m, k nor pntre. */
void zqr_spblas_r7v_dcsr1ng__f__gemvout_par ZQR_SPBLAS_csr_mvout_par(double);

/* The sum of a product that was split. Whoever computed a part with beta 0 left it in a vector of its own.
       split_par        y += the nthreads - 1 vectors in work, ldwork apart, in the rows first to last
       split_syml_par   n rows of y, the block number ithread, += the vectors workptr[ithread - 1 .. nthreads - 2],
                        which are as long as all of y: the parts of a lower triangle that reach this block
       split_symu_par   n rows of y, the block number nprev counted from 0, += the vectors workptr[1 .. nprev], of which
                        vector u begins with block u; blocks have nb rows: the same for an upper triangle */
#define ZQR_SPBLAS_SPLIT(type, T)                                                                                   \
    void zqr_spblas_r7v_##type##split_par(const int* first, const int* last, const int* nthreads, const int* ldwork, \
                                          const T* work, T* y);                                                     \
    void zqr_spblas_r7v_##type##split_syml_par(const int* nthreads, const int* n, const int* ithread,               \
                                               const void* unused, const T* const* workptr, T* y);                  \
    void zqr_spblas_r7v_##type##split_symu_par(const int* n, const int* nb, const int* nprev, const void* unused,   \
                                               const T* const* workptr, T* y);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_SPLIT)

/* y += A x for a symmetric matrix of order n with sorted rows, of which one triangle is stored: row i has the positions
   pntr[i] to before pntr[i + 1], which count from 0, and its diagonal is the first of them or, if `lower` is not 0, the
   last. base is that of indx. */
void zqr_spblas_r7v_dcsrsymmvs(const int* lower, const int* n, const double* val, const int* indx, const int* pntr,
                               const double* x, double* y, const void* unused, const int* base);

/* b = (I + L)^-1 b and y = (I + L^T)^-1 D^-1 b, where L is strictly lower and stored by columns, with row numbers and
   positions from 0, and D has the numbers diag. */
void zqr_spblas_r7v_dcscgss(const int* n, const double* val, const int* indx, const int* pntr, double* b, double* y,
                            const double* diag);

/* ---- Single entries, as in zqr_spblas_r7v_dcoo0ng__c__mvout_par

   Entry p is val[p] in row rowind[p] and column colind[p], for 0 <= p < nnz. They come in any order; entries in the
   same place add up. Entries sorted by rows are the fastest.

   y += alpha op(A) x, for the entries first to last. Zero-based general and all triangular kernels take all entries
   whatever these are, and a diagonal of ones is added by every call: such products can't be split. Calls at the same
   time need a y each. */
#define ZQR_SPBLAS_coo_mvout_par(T)                                                                                 \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* rowind, \
     const int* colind, const int* nnz, const T* x, T* y)
#define ZQR_SPBLAS_coo_mvout_seq(T)                                                                                 \
    (const int* m, const int* k, const T* alpha, const T* val, const int* rowind, const int* colind, const int* nnz, \
     const T* x, T* y)

/* C = alpha op(A) B + beta C, for the columns first to last of B and C. beta scales m rows, with structure t k rows. */
#define ZQR_SPBLAS_coo_mmout_par(T)                                                                                 \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* rowind, \
     const int* colind, const int* nnz, const T* b, const int* ldb, T* c, const int* ldc, const T* beta)

/* Solves op(A) x = y and, for the columns first to last, op(A) X = B in place. k, alpha and x are not read. */
#define ZQR_SPBLAS_coo_svout_seq(T) ZQR_SPBLAS_coo_mvout_seq(T)
#define ZQR_SPBLAS_coo_smout_par(T)                                                                                 \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* rowind, \
     const int* colind, const int* nnz, T* b, const int* ldb)

#define ZQR_SPBLAS_COO_OP(X, type, task, op)                                 \
    ZQR_SPBLAS_BASES(X, type, coo, task, op, g, _, _)                        \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, task, op, t)        \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, task, op, s)        \
    ZQR_SPBLAS_SKEW(ZQR_SPBLAS_BASES, X, type, coo, task, op)
#define ZQR_SPBLAS_COO_PRODUCTS(X, type)                                                                          \
    ZQR_SPBLAS_COO_OP(X, type, mvout_par, n) ZQR_SPBLAS_COO_OP(X, type, mmout_par, n)                             \
    ZQR_SPBLAS_BASES(X, type, coo, mvout_seq, n, d, _, n) ZQR_SPBLAS_BASES(X, type, coo, mvout_seq, n, d, _, u)   \
    ZQR_SPBLAS_BASES(X, type, coo, mmout_par, n, d, _, n) ZQR_SPBLAS_BASES(X, type, coo, mmout_par, n, d, _, u)
#define ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(X, type)                                                                  \
    ZQR_SPBLAS_COO_OP(X, type, mvout_par, s) ZQR_SPBLAS_COO_OP(X, type, mmout_par, s)                             \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, mvout_par, n, h)                                         \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, mmout_par, n, h)                                         \
    ZQR_SPBLAS_BASES(X, type, coo, mvout_seq, s, d, _, n) ZQR_SPBLAS_BASES(X, type, coo, mmout_par, s, d, _, n)

/* Real matrices, too, have a kernel for several right-hand sides and op s. */
#define ZQR_SPBLAS_COO_SOLVES(X, type)                                                                            \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, svout_seq, n, t)                                         \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, smout_par, n, t)                                         \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, smout_par, s, t)                                         \
    ZQR_SPBLAS_BASES(X, type, coo, svout_seq, n, d, _, n) ZQR_SPBLAS_BASES(X, type, coo, smout_par, n, d, _, n)
#define ZQR_SPBLAS_COO_COMPLEX_SOLVES(X, type)                                                                    \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_BASES, X, type, coo, svout_seq, s, t)                                         \
    ZQR_SPBLAS_BASES(X, type, coo, svout_seq, s, d, _, n) ZQR_SPBLAS_BASES(X, type, coo, smout_par, s, d, _, n)

#define ZQR_SPBLAS_DECLARE_COO(type) \
    ZQR_SPBLAS_COO_PRODUCTS(ZQR_SPBLAS_DECLARE, type) ZQR_SPBLAS_COO_SOLVES(ZQR_SPBLAS_DECLARE, type)
ZQR_SPBLAS_DECLARE_COO(s)
ZQR_SPBLAS_DECLARE_COO(d)
ZQR_SPBLAS_DECLARE_COO(c)
ZQR_SPBLAS_DECLARE_COO(z)
ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_COO_COMPLEX_PRODUCTS(ZQR_SPBLAS_DECLARE, z)
ZQR_SPBLAS_COO_COMPLEX_SOLVES(ZQR_SPBLAS_DECLARE, c)
ZQR_SPBLAS_COO_COMPLEX_SOLVES(ZQR_SPBLAS_DECLARE, z)

/* sums += alpha A B for the columns first to last of a matrix B by columns, with one-based indices. `panel` and `sums`
   have room for max(m, k) rows of `last` numbers. `sums` is stored by rows; `panel` ends up with the same numbers by
   columns. */
#define ZQR_SPBLAS_COO_PANELS(type, T)                                                                               \
    void zqr_spblas_r7v_##type##coo1ng__c__mmout_par(                                                                \
        const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val,                 \
        const int* rowind, const int* colind, const int* nnz, const T* b, const int* ldb, const void* unused1,       \
        const void* unused2, T* panel, T* sums);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_COO_PANELS)

/* The entries of a triangle by rows, for any type and for zero-based (0coo2csr) and one-based (coo2csr) indices:
   entry_order gets the positions, counted from 1, of the ntri entries below (l) or above (u) the diagonal; row_count,
   which the caller clears, grows by their number in each row. With the stored diagonal (n) diag_pos gets the position
   of that of each row that has one. error_flag is set to 1 if memory is refused, and else left alone. */
#define ZQR_SPBLAS_COO_LISTS(name)                                                                                   \
    void zqr_spblas_r7v_scoofill_##name##_data_ln(const int* m, const int* rowind, const int* colind, const int* nnz, \
                                                  int* diag_pos, int* row_count, int* ntri, int* entry_order,        \
                                                  int* error_flag);                                                  \
    void zqr_spblas_r7v_scoofill_##name##_data_un(const int* m, const int* rowind, const int* colind, const int* nnz, \
                                                  int* diag_pos, int* row_count, int* ntri, int* entry_order,        \
                                                  int* error_flag);                                                  \
    void zqr_spblas_r7v_scoofill_##name##_data_lu(const int* m, const int* rowind, const int* colind, const int* nnz, \
                                                  int* row_count, int* ntri, int* entry_order, int* error_flag);     \
    void zqr_spblas_r7v_scoofill_##name##_data_uu(const int* m, const int* rowind, const int* colind, const int* nnz, \
                                                  int* row_count, int* ntri, int* entry_order, int* error_flag);
ZQR_SPBLAS_COO_LISTS(0coo2csr)
ZQR_SPBLAS_COO_LISTS(coo2csr)

/* ---- Diagonals, as in zqr_spblas_r7v_ddia1ng__f__mvout_par

   Column j of val, of lval elements, holds the stored diagonal j, whose distance idiag[j] is column - row: the element
   of row i is val[i + j * lval]. What lies outside the matrix is not read. Dense matrices are stored by columns.

   y += alpha op(A) x and C += alpha op(A) B, the latter for the columns first to last; mv kernels do all the work
   whatever these are. op(A) has m rows and k columns. Symmetric, Hermitian and skew matrices need as many numbers in x
   as in y. With structure a, op t takes the values from the other triangle than the one it names. */
#define ZQR_SPBLAS_dia_mvout_par(T)                                                                              \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* lval, \
     const int* idiag, const int* ndiag, const T* x, T* y)
#define ZQR_SPBLAS_dia_mmout_par(T)                                                                              \
    (const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* lval, \
     const int* idiag, const int* ndiag, const T* b, const int* ldb, const void* unused, T* c, const int* ldc)

#define ZQR_SPBLAS_DIA(X, t, form, task, ...) X(t, form, task, 1, f, __VA_ARGS__)
#define ZQR_SPBLAS_DIA_OP(X, type, task, op)                        \
    ZQR_SPBLAS_DIA(X, type, dia, task, op, g, _, _)                 \
    ZQR_SPBLAS_SKEW(ZQR_SPBLAS_DIA, X, type, dia, task, op)         \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, op, t)
#define ZQR_SPBLAS_DIA_PRODUCTS(X, type, task)                                                        \
    ZQR_SPBLAS_DIA_OP(X, type, task, n) ZQR_SPBLAS_DIA_OP(X, type, task, t)                              \
    ZQR_SPBLAS_DIA(X, type, dia, task, n, d, _, n) ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, n, s)
#define ZQR_SPBLAS_DIA_COMPLEX_PRODUCTS(X, type, task)                                                \
    ZQR_SPBLAS_DIA_PRODUCTS(X, type, task) ZQR_SPBLAS_DIA_OP(X, type, task, c)                           \
    ZQR_SPBLAS_DIA(X, type, dia, task, c, d, _, n) ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, c, s) \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, n, h)                                    \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, t, h)
#define ZQR_SPBLAS_ALL_DIA_PRODUCTS(X, task)                                              \
    ZQR_SPBLAS_DIA_PRODUCTS(X, s, task) ZQR_SPBLAS_DIA_PRODUCTS(X, d, task)               \
    ZQR_SPBLAS_DIA_COMPLEX_PRODUCTS(X, c, task) ZQR_SPBLAS_DIA_COMPLEX_PRODUCTS(X, z, task)

ZQR_SPBLAS_ALL_DIA_PRODUCTS(ZQR_SPBLAS_DECLARE, mvout_par)
ZQR_SPBLAS_ALL_DIA_PRODUCTS(ZQR_SPBLAS_DECLARE, mmout_par)

/* Solves op(A) x = y and op(A) X = B in place, where A is a triangle, whose distances must increase. find_diag_par
   tells the places that a solve needs, counted from 1: dfirst to dlast are the diagonals beside the main one, tfirst to
   tlast include it. dinfo is -1 if the main diagonal is needed and not stored. */
#define ZQR_SPBLAS_FIND_DIAGONALS(triangle)                                                                         \
    void zqr_spblas_r7v_find_diag_par_##triangle(const int* idiag, const int* ndiag, int* dfirst, int* dlast,       \
                                                 int* tfirst, int* tlast, int* dinfo);
ZQR_SPBLAS_FIND_DIAGONALS(ln) ZQR_SPBLAS_FIND_DIAGONALS(lu) ZQR_SPBLAS_FIND_DIAGONALS(un) ZQR_SPBLAS_FIND_DIAGONALS(uu)

#define ZQR_SPBLAS_dia_svout_seq(T, ...)                                                                               \
    (const int* m, const T* val, const int* lval, const int* idiag, T* y, const int* dfirst,                           \
     const int* dlast __VA_ARGS__)
#define ZQR_SPBLAS_dia_smout_par(T, ...)                                                                            \
    (const int* first, const int* last, const int* m, const T* val, const int* lval, const int* idiag,              \
     const void* unused, T* b, const int* ldb, const int* dfirst, const int* dlast __VA_ARGS__)
/* What follows dlast, by triangle and diagonal */
#define ZQR_SPBLAS_PLACES_ln , const int *tfirst, const int *tlast
#define ZQR_SPBLAS_PLACES_un , const int* tfirst
#define ZQR_SPBLAS_PLACES_lu
#define ZQR_SPBLAS_PLACES_uu

#define ZQR_SPBLAS_DIA_SOLVES(X, type, task)                       \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, n, t) \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, type, dia, task, t, t)
#define ZQR_SPBLAS_ALL_DIA_SOLVES(X, task)                              \
    ZQR_SPBLAS_DIA_SOLVES(X, s, task) ZQR_SPBLAS_DIA_SOLVES(X, d, task) \
    ZQR_SPBLAS_DIA_SOLVES(X, c, task) ZQR_SPBLAS_DIA_SOLVES(X, z, task) \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, c, dia, task, c, t)         \
    ZQR_SPBLAS_TRIANGLES(ZQR_SPBLAS_DIA, X, z, dia, task, c, t)

#define ZQR_SPBLAS_DECLARE_SOLVE(t, form, task, base, layout, op, structure, triangle, diagonal) \
    void ZQR_SPBLAS_NAME(t, form, task, base, layout, op, structure, triangle, diagonal)         \
        ZQR_SPBLAS_##form##_##task(ZQR_SPBLAS_TYPE_##t, ZQR_SPBLAS_PLACES_##triangle##diagonal);
ZQR_SPBLAS_ALL_DIA_SOLVES(ZQR_SPBLAS_DECLARE_SOLVE, svout_seq)
ZQR_SPBLAS_ALL_DIA_SOLVES(ZQR_SPBLAS_DECLARE_SOLVE, smout_par)

/* The same where A is diagonal: every stored diagonal of distance 0 divides. */
#define ZQR_SPBLAS_DIA_DIVISIONS(X, task)                                                             \
    ZQR_SPBLAS_DIA(X, s, dia, task, n, d, _, n) ZQR_SPBLAS_DIA(X, d, dia, task, n, d, _, n)           \
    ZQR_SPBLAS_DIA(X, c, dia, task, n, d, _, n) ZQR_SPBLAS_DIA(X, z, dia, task, n, d, _, n)           \
    ZQR_SPBLAS_DIA(X, c, dia, task, c, d, _, n) ZQR_SPBLAS_DIA(X, z, dia, task, c, d, _, n)
#define ZQR_SPBLAS_DIVIDE_svout_seq(T) \
    (const int* m, const T* val, const int* lval, const int* idiag, const int* ndiag, T* y)
#define ZQR_SPBLAS_DIVIDE_smout_seq(T)                                                                        \
    (const int* m, const int* n, const T* val, const int* lval, const int* idiag, const int* ndiag, T* b,     \
     const int* ldb)
#define ZQR_SPBLAS_DECLARE_DIVISION(t, form, task, ...) \
    void ZQR_SPBLAS_NAME(t, form, task, __VA_ARGS__) ZQR_SPBLAS_DIVIDE_##task(ZQR_SPBLAS_TYPE_##t);
ZQR_SPBLAS_DIA_DIVISIONS(ZQR_SPBLAS_DECLARE_DIVISION, svout_seq)
ZQR_SPBLAS_DIA_DIVISIONS(ZQR_SPBLAS_DECLARE_DIVISION, smout_seq)

/* ---- Skylines, as in zqr_spblas_r7v_dskymmgk

   A triangle line by line: the rows of a lower one, the columns of an upper one. Line j holds its elements from the
   first one that is stored to the diagonal at val[pntr[j] - pntr[0]] and after. Matrices have n rows, dense ones are
   stored by columns. The kernels need not know which triangle it is: `lower` and `plain` are flags, of which only
   counts whether both are set or neither; set `plain` for A and not for its transpose. With `diagonal` 0 products leave
   the diagonal out, and solves take it for ones.

       mmgk    C += alpha op(A) B for the triangle itself
       mmsk    C += alpha A B where A is symmetric
       mmkk    C += alpha op(A) B where A is skew-symmetric: lower rows minus their mirror image
       svk     solves op(A) x = y in place */
#define ZQR_SPBLAS_SKYLINE(l, T)                                                                                    \
    void zqr_spblas_r7v_##l##skymmgk(const int* plain, const void* unused, const int* n, const int* columns,        \
                                     const int* lower, const int* diagonal, const T* alpha, const T* val,           \
                                     const int* pntr, const T* b, const int* ldb, T* c, const int* ldc);            \
    void zqr_spblas_r7v_##l##skymmsk(const void* unused, const int* n, const int* columns, const int* diagonal,     \
                                     const T* alpha, const T* val, const int* pntr, const T* b, const int* ldb,     \
                                     T* c, const int* ldc);                                                         \
    void zqr_spblas_r7v_##l##skymmkk(const int* plain, const void* unused, const int* n, const int* columns,        \
                                     const int* lower, const T* alpha, const T* val, const int* pntr, const T* b,   \
                                     const int* ldb, T* c, const int* ldc);                                         \
    void zqr_spblas_r7v_##l##skysvk(const int* plain, const void* unused, const int* lower, const int* diagonal,    \
                                    const int* n, const T* val, const int* pntr, T* x);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_SKYLINE)

/* ---- Blocks of a dense matrix, as in zqr_spblas_r7v_dbsr0ng__c__gemvout_par

   A matrix in block sparse rows has m rows of square blocks of order lb. Row i has the blocks number p, at
   val[p * lb * lb], in the columns of blocks indx[p], for pntrb[i] <= p < pntre[i]; p counts from pntrb[0]. A kernel
   whose name has cspblas, or a 0, takes blocks and dense matrices by rows and columns of blocks that count from 0; the
   others take both by columns and count from 1.

   y = alpha A x + beta y for the rows of blocks first to last; and without beta y += alpha A x for symmetric A, given
   by one triangle, which adds to other rows as well. For an upper triangle x and y begin at row `first`. */
#define ZQR_SPBLAS_bsr_gemvout_par(T)                                                                                \
    (const int* first, const int* last, int unused, const int* lb, const T* alpha, const T* val, const int* indx,    \
     const int* pntrb, const int* pntre, const T* x, const T* beta, T* y)
#define ZQR_SPBLAS_bsr_mvout_par(T)                                                                                  \
    (const int* first, const int* last, int unused, const int* lb, const T* alpha, const T* val, const int* indx,    \
     const int* pntrb, const int* pntre, const T* x, T* y)
#define ZQR_SPBLAS_BSR_PRODUCTS_OF(X, type)                \
    ZQR_SPBLAS_BASES(X, type, bsr, gemvout_par, n, g, _, _) \
    ZQR_SPBLAS_BASES(X, type, bsr, mvout_par, n, s, l, n) ZQR_SPBLAS_BASES(X, type, bsr, mvout_par, n, s, u, n)
#define ZQR_SPBLAS_BSR_PRODUCTS(X)                                         \
    ZQR_SPBLAS_BSR_PRODUCTS_OF(X, s) ZQR_SPBLAS_BSR_PRODUCTS_OF(X, d)      \
    ZQR_SPBLAS_BSR_PRODUCTS_OF(X, c) ZQR_SPBLAS_BSR_PRODUCTS_OF(X, z)
ZQR_SPBLAS_BSR_PRODUCTS(ZQR_SPBLAS_DECLARE)

/* C += alpha op(A) B for all n columns of B and C. Zero-based kernels subtract `shift` from each element of indx, the
   others add it.

       mmgen   op 1: A, 0: its transpose, 2: its conjugate transpose
       mmtr    op 1: A, else its transpose; triangle 1: lower, else upper; diagonal 1: as stored, else ones in each
               block of the diagonal that is stored
       mmsym   triangle as before; diagonal 0: left out; op 2: the conjugate of a complex matrix
       mmher   likewise; op 0: A, 1: its transpose
       mmskew  only the triangle is a choice
       mmdiag  the diagonal of A for diagonal 1, else of ones

   One-based mmtr, mmskew and mmdiag take one column, whatever n is. */
#define ZQR_SPBLAS_BLOCK_OPERANDS(T)                                                                                 \
    const int *m, const int *n, const int *lb, const T *alpha, const T *val, const int *indx, const int *pntrb,      \
        const int *pntre, const T *b, const int *ldb, T *c, const int *ldc, const int *shift
#define ZQR_SPBLAS_BLOCK_PRODUCTS(name, T)                                                                           \
    void zqr_spblas_r7v_##name##bsrmmgen(const int* op, ZQR_SPBLAS_BLOCK_OPERANDS(T));                               \
    void zqr_spblas_r7v_##name##bsrmmtr(const int* op, const int* triangle, const int* diagonal,                     \
                                        ZQR_SPBLAS_BLOCK_OPERANDS(T));                                               \
    void zqr_spblas_r7v_##name##bsrmmsym(const int* op, const int* triangle, const int* diagonal,                    \
                                         ZQR_SPBLAS_BLOCK_OPERANDS(T));                                              \
    void zqr_spblas_r7v_##name##bsrmmskew(const int* triangle, ZQR_SPBLAS_BLOCK_OPERANDS(T));                        \
    void zqr_spblas_r7v_##name##bsrmmdiag(const int* diagonal, ZQR_SPBLAS_BLOCK_OPERANDS(T));
#define ZQR_SPBLAS_HERMITIAN_BLOCK_PRODUCTS(name)                                                                    \
    void zqr_spblas_r7v_##name##bsrmmher(const int* op, const int* triangle, const int* diagonal,                    \
                                         ZQR_SPBLAS_BLOCK_OPERANDS(void));
#define ZQR_SPBLAS_ALL_BLOCK_PRODUCTS(l, T) ZQR_SPBLAS_BLOCK_PRODUCTS(l, T) ZQR_SPBLAS_BLOCK_PRODUCTS(cspblas_##l, T)
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_ALL_BLOCK_PRODUCTS)
ZQR_SPBLAS_HERMITIAN_BLOCK_PRODUCTS(c) ZQR_SPBLAS_HERMITIAN_BLOCK_PRODUCTS(cspblas_c)
ZQR_SPBLAS_HERMITIAN_BLOCK_PRODUCTS(z) ZQR_SPBLAS_HERMITIAN_BLOCK_PRODUCTS(cspblas_z)

/* Pieces of solves with the triangle of a matrix, in place. The blocks of a row before and after the one on the
   diagonal are those on its left and right. One-based kernels take the columns of x one after the other, ldx apart,
   zero-based ones x by rows. Of a missing block on the diagonal the elements are zero.

       bsr_gauss     solves with the lower triangle if `forward` is set, else with the upper one
       bsc_gauss     solves with the transpose of the upper triangle if `forward` is set, else of the lower one
       bsr_invdiag   divides by the diagonals of the blocks on the diagonal; the one-based kernels take one column
       bsrbv         y += A x for the block that begins at val[*block], and the numbers from x[*row] on */
#define ZQR_SPBLAS_BLOCK_GAUSS(name, T)                                                                                \
    void zqr_spblas_r7v_##name(const int* forward, const int* non_unit, const int* m, const int* n, const int* lb,     \
                               const T* val, const int* indx, const int* pntrb, const int* pntre, T* x,                \
                               const int* ldx, const int* shift);
#define ZQR_SPBLAS_BLOCK_DIVISION(name, T)                                                                             \
    void zqr_spblas_r7v_##name(const int* m, const int* n, const int* lb, const T* val, const int* indx,               \
                               const int* pntrb, const int* pntre, T* x, const int* ldx, const int* shift);
#define ZQR_SPBLAS_BLOCK_TIMES_VECTOR(name, T)                                                                         \
    void zqr_spblas_r7v_##name(const int* lb, const int* block, const int* row, const T* val, const T* x, T* y);
#define ZQR_SPBLAS_BLOCK_SOLVES(l, T)                                                                \
    ZQR_SPBLAS_BLOCK_GAUSS(l##bsr_gauss, T) ZQR_SPBLAS_BLOCK_GAUSS(l##bsr_cspblas_gauss, T)          \
    ZQR_SPBLAS_BLOCK_GAUSS(l##bsc_gauss, T) ZQR_SPBLAS_BLOCK_GAUSS(l##bsc_cspblas_gauss, T)          \
    ZQR_SPBLAS_BLOCK_DIVISION(l##bsr_invdiag, T) ZQR_SPBLAS_BLOCK_DIVISION(l##bsr_cspblas_invdiag, T) \
    ZQR_SPBLAS_BLOCK_TIMES_VECTOR(l##bsrbv, T) ZQR_SPBLAS_BLOCK_TIMES_VECTOR(cspblas_##l##bsrbv, T)
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_BLOCK_SOLVES)

/* ---- Other forms of a matrix in compressed rows, as in zqr_spblas_r7v_zqr_dcsrbsr

   Of compressed rows, CSR, ia has the positions and the end of the last one, ja the columns. All indices and positions
   have a base of 0 or 1. `info` is 0, or says what kept the work from being done.

       job[0]  0 converts from the form that is named first, anything else to it
       job[1]  index base of the form named first; of a dense matrix whether it is stored by rows (0) or by columns
       job[2]  index base of the other form
       job[3]  part of the matrix, see below
       job[4]  how many entries the result has room for
       job[5]  what to fill: other than 0 and unless said otherwise, everything

   csc    compressed columns of a square matrix; job[5] = 0 leaves out values.
   coo    coordinates, in any order. Filled are rows (job[5] = 1), rows and columns (2), everything (3); of CSR
          positions (1), the rest (2), everything (0); the rest as it comes, from coordinates that ascend by rows.
          job[0] = 2 also sorts each row.
          info 1: more than job[4] entries; 2: no such job[5]
   bsr    square blocks, `stride` apart, stored by rows if zero-based and by columns if one-based. There has to be room
          for every block that holds an entry: job[5] = -1 only counts these, into ib[0]; 0 leaves out values. m counts
          rows, but blocks of rows on the way back, where job[3] = 1 leaves out zeros.
          info 1: block_size below 1; 2: its square above `stride`; -1: no memory
   dia    diagonals, ld apart, with their distances from the main one. job[5] = 10 takes all that hold entries, for
          which there has to be room, the fullest first; 0 takes those given; plus 1 it puts what lies elsewhere into a
          second CSR matrix. On the way back job[5] = 0 leaves out zeros.
          info -1: no memory, or m below 1. Success leaves info alone: set it to 0 before.
   sky    rows of the lower triangle (job[3] = 0) or columns of the upper one, without gaps up to the diagonal;
          job[5] = 1 fills positions only.
          info 1: more than job[4] elements. Only the way to values writes info.
   dns    a dense m x n matrix: its lower triangle (job[3] = 0), its upper one (1) or all of it (2); job[5] = 0 fills
          positions only. The way back is job[0] = 1.
          info i: row i, counted from 1, does not fit into job[4] entries, or has a column outside the matrix */
#define ZQR_SPBLAS_CONVERSIONS(l, T)                                                                                   \
    void zqr_spblas_r7v_zqr_##l##csrcsc(const int* job, const int* m, T* a, int* ja, int* ia, T* b, int* jb, int* ib,  \
                                        int* info);                                                                    \
    void zqr_spblas_r7v_zqr_##l##csrcoo(const int* job, const int* m, T* a, int* ja, int* ia, int* entries, T* b,      \
                                        int* rows, int* columns, int* info);                                           \
    void zqr_spblas_r7v_zqr_##l##csrbsr(const int* job, const int* m, const int* block_size, const int* stride, T* a,  \
                                        int* ja, int* ia, T* b, int* jb, int* ib, int* info);                          \
    void zqr_spblas_r7v_zqr_##l##csrdia(const int* job, const int* m, T* a, int* ja, int* ia, T* b, const int* ld,     \
                                        int* distances, int* diagonals, T* rest, int* rest_ja, int* rest_ia,           \
                                        int* info);                                                                    \
    void zqr_spblas_r7v_zqr_##l##csrsky(const int* job, const int* m, T* a, int* ja, int* ia, T* b, int* ib,           \
                                        int* info);                                                                    \
    void zqr_spblas_r7v_zqr_##l##dnscsr(const int* job, const int* m, const int* n, T* dense, const int* ld, T* a,     \
                                        int* ja, int* ia, int* info);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_CONVERSIONS)

/* ---- Sums and products of sparse matrices, all one-based, as in zqr_spblas_r7v_dmcsr_notr

   request 0 computes C while its nzmax entries last; 1 counts the entries of each row; 2 fills rows that have been
   counted. multcsr_trom and multcsr_tr turn the counts into positions ic. The others leave the number of row i, counted
   from 0, in ic[i + 1]: set ic[0] to 1 and add them up. info is 0, positive if C has more than nzmax entries, -1 or -3
   without memory.

   mcsr_notr      rows first to last of C = A B, after `before` entries of earlier ones
   multcsr_trom   C = op(A) B, from `block` or more columns of the m x k matrix A at a time; sort 0 to 3 sorts the rows
                  of C; threads is lowered to the number of whole blocks, if that is less
   multcsr_tr     the same with sorted rows and without zeros
   mcsradd_notr   C = A + beta B; sort 1 first sorts A in place, 2 B, 3 both: their rows must ascend. first and last
                  only tell how many rows these are: for later ones pass ia, ib and ic from there on.
   mcsradd_tr     C = A + beta op(B) for an m x n matrix A, from `block` or more columns of B at a time
   csrmultd_ker   rows first to last of a dense C = A B, stored by columns; with _t C = op(A) B

   Where `conjugated` is 1, op(A) is the conjugate transpose; csrmultd_ker then takes the conjugate of A. */
#define ZQR_SPBLAS_SPARSE_PRODUCTS(l, T)                                                                               \
    void zqr_spblas_r7v_##l##mcsr_notr(const int* first, const int* last, const int* n, const int* request,            \
                                       const int* sort, const T* a, const int* ja, const int* ia, const T* b,          \
                                       const int* jb, const int* ib, T* c, int* jc, int* ic, const int* nzmax,         \
                                       const int* before, const int* threads, int* info);                              \
    void zqr_spblas_r7v_##l##multcsr_trom(const int* conjugated, const int* m, const int* k, const int* n,             \
                                          const int* request, const int* sort, const int* block, const T* a,           \
                                          const int* ja, const int* ia, const T* b, const int* jb, const int* ib,      \
                                          T* c, int* jc, int* ic, const int* nzmax, int* threads, int* info);          \
    void zqr_spblas_r7v_##l##multcsr_tr(const int* conjugated, const int* m, const int* k, const int* n,               \
                                        const int* request, const int* block, const T* a, const int* ja,               \
                                        const int* ia, const T* b, const int* jb, const int* ib, T* c, int* jc,        \
                                        int* ic, const int* nzmax, int* info);                                         \
    void zqr_spblas_r7v_##l##mcsradd_notr(const int* first, const int* last, const int* request, const int* sort,      \
                                          T* a, int* ja, const int* ia, const T* beta, T* b, int* jb, const int* ib,   \
                                          T* c, int* jc, int* ic, const int* nzmax, int* info);                        \
    void zqr_spblas_r7v_##l##mcsradd_tr(const int* conjugated, const int* m, const int* n, const int* request,         \
                                        const int* sort, T* a, int* ja, const int* ia, const T* beta, T* b, int* jb,   \
                                        const int* ib, T* c, int* jc, int* ic, const int* nzmax, const int* block,     \
                                        int* info);                                                                    \
    void zqr_spblas_r7v_##l##csrmultd_ker(const int* conjugated, const int* first, const int* last, const int* n,      \
                                          const T* a, const int* ja, const int* ia, const T* b, const int* jb,         \
                                          const int* ib, T* c, const int* ldc);                                        \
    void zqr_spblas_r7v_##l##csrmultd_ker_t(const int* conjugated, const int* m, const int* k, const int* n,           \
                                            const T* a, const int* ja, const int* ia, const T* b, const int* jb,       \
                                            const int* ib, T* c, const int* ldc);

ZQR_SPBLAS_TYPES(ZQR_SPBLAS_SPARSE_PRODUCTS)

/* Pieces of these. `next` holds a position in each row of the sparse matrix that is taken by columns: the first one
   that belongs to the columns from `first` on. They move it on to the next columns.

       mcsr_trans     sums += rows first to last of op(A) B, a dense block by columns that are ld apart
       mcsr_trnnz     puts 1 into `marks` where that block gets a term
       mcsradd_gloc   lists the rows of B that have each of `width` columns, ld numbers apart for the same column, with
                      the positions of these entries unless only_rows is 1, and counts them */
#define ZQR_SPBLAS_SPARSE_PIECES(l, T)                                                                                 \
    void zqr_spblas_r7v_##l##mcsr_trans(const int* conjugated, const int* m, const int* ld, const int* first,          \
                                        const int* last, const T* a, const int* ja, const int* ia, const T* b,         \
                                        const int* jb, const int* ib, T* sums, int* next);                             \
    void zqr_spblas_r7v_##l##mcsr_trnnz(const int* m, const int* ld, const int* first, const int* last,                \
                                        const void* unused1, const int* ja, const int* ia, const void* unused2,        \
                                        const int* jb, const int* ib, int* next, int* marks);                          \
    void zqr_spblas_r7v_##l##mcsradd_gloc(const int* only_rows, const int* n, const int* first, const int* width,      \
                                          const int* jb, const int* ib, int* next, int* rows, int* positions,          \
                                          int* counts, const int* ld);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_SPARSE_PIECES)

/* ---- Small services for those who handle such arrays

       spmalloc    memory for so many bytes, null for 0 or if it is refused; spfree gives back what *block names
       zeros       n numbers become 0; ones: x becomes 1; neones: x becomes -x; zerocheck: not_zero becomes 0 or 1
       sortrow     sorts rows first to last, which count from 1, by columns. Positions count from 1 too; from 0 only in
                   calls that begin with row 1.
       matcopy     B = A + beta B for dense m x n matrices by columns */
void* zqr_spblas_r7v_spmalloc(const int* bytes);
void zqr_spblas_r7v_spfree(void** block);
#define ZQR_SPBLAS_SERVICES(l, T)                                                                                      \
    void zqr_spblas_r7v_##l##zeros(T* x, const int* n);                                                                \
    void zqr_spblas_r7v_##l##ones(T* x);                                                                               \
    void zqr_spblas_r7v_##l##neones(T* x);                                                                             \
    void zqr_spblas_r7v_##l##zerocheck(const T* x, int* not_zero);                                                     \
    void zqr_spblas_r7v_##l##sortrow(const int* first, const int* last, const int* ia, int* ja, T* a);                 \
    void zqr_spblas_r7v_##l##matcopy(const int* m, const int* n, T* b, const int* ldb, const T* a, const int* lda,     \
                                     const T* beta);
ZQR_SPBLAS_TYPES(ZQR_SPBLAS_SERVICES)

#ifdef __cplusplus
}
#endif
