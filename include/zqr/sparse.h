/* Sparse matrices behind handles:

       struct sparse_handle *a, *aa;
       zqr_sparse_d_create_csr_i4_r7v(&a, 0, m, n, start, start + 1, columns, values);
       zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 1000);
       zqr_sparse_optimize_i4_r7v(a);
       zqr_sparse_d_mv(SPARSE_PLAIN, alpha, a, SPARSE_GENERAL, 0, 0, x, beta, y);
       zqr_sparse_syrk_i4_r7v(SPARSE_TRANSPOSED, a, &aa);
       zqr_sparse_destroy_i4_r7v(aa);
       zqr_sparse_destroy_i4_r7v(a);

   Functions of one type of values have its letter: s and d for real numbers in single and double precision, c and z for
   complex ones, whose scalars are passed as two numbers. Nearly all answer a sparse_status. Which part of a matrix
   counts, and how, is said by a kind, a fill mode and a kind of diagonal; the last two have no meaning for general
   matrices. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

struct sparse_handle;

enum sparse_status {
    SPARSE_SUCCESS = 0,
    SPARSE_NULL_POINTER = 1,
    SPARSE_NO_MEMORY = 2,
    SPARSE_INVALID_VALUE = 3, /* also: no such entry is stored */
    SPARSE_INTERNAL_ERROR = 5,
    SPARSE_NOT_SUPPORTED = 6
};
enum sparse_data_type { SPARSE_DOUBLE = 0, SPARSE_SINGLE = 1, SPARSE_DOUBLE_COMPLEX = 2, SPARSE_SINGLE_COMPLEX = 3 };
enum sparse_storage_format { SPARSE_COO = 0, SPARSE_CSR = 1, SPARSE_CSC = 2, SPARSE_BSR = 3 };
enum sparse_index_base { SPARSE_ZERO_BASED = 0, SPARSE_ONE_BASED = 1 };
enum sparse_operation { SPARSE_PLAIN = 10, SPARSE_TRANSPOSED = 11, SPARSE_CONJUGATE_TRANSPOSED = 12 };
enum sparse_matrix_kind {
    SPARSE_GENERAL = 20,
    SPARSE_SYMMETRIC = 21,
    SPARSE_HERMITIAN = 22,
    SPARSE_TRIANGULAR = 23,
    SPARSE_DIAGONAL = 24,
    SPARSE_BLOCK_TRIANGULAR = 25,
    SPARSE_BLOCK_DIAGONAL = 26
};
enum sparse_fill_mode { SPARSE_LOWER = 40, SPARSE_UPPER = 41, SPARSE_FULL = 42 /* counts as SPARSE_UPPER */ };
enum sparse_diag_kind { SPARSE_NON_UNIT = 50, SPARSE_UNIT = 51 };
enum sparse_dense_layout { SPARSE_ROW_MAJOR = 101, SPARSE_COLUMN_MAJOR = 102 };
/* Whether optimizing may copy the matrix in order to prepare it, or only make the transpose that was announced */
enum sparse_memory_hint { SPARSE_CALLERS_ARRAYS = 80, SPARSE_OWN_ARRAYS = 81 };

/* ---- Handles. They use the caller's arrays, which must outlive them. Nothing checks whether indices fit the base and
   the sizes. Row i has the entries from starts[i] up to ends[i], both in the index base, in any order, and those in the
   same place add up. One array of rows + 1 positions serves as starts and, from its second element on, as ends. A
   matrix of single entries (coo) has one or more.

   Operations only read a handle, so that threads may share it. What callers change in their arrays counts from the next
   operation on, with an optimized handle from the next optimize on. */
#define ZQR_SPARSE_HANDLES(l, T, SCALAR)                                                                               \
    int zqr_sparse_##l##_create_coo_i4_r7v(struct sparse_handle** a, int base, int rows, int columns, int entries,     \
                                           int* row_indices, int* column_indices, T* values);                          \
    int zqr_sparse_##l##_create_csr_i4_r7v(struct sparse_handle** a, int base, int rows, int columns, int* starts,     \
                                           int* ends, int* column_indices, T* values);                                 \
    int zqr_sparse_##l##_create_csc_i4_r7v(struct sparse_handle** a, int base, int rows, int columns, int* starts,     \
                                           int* ends, int* row_indices, T* values);                                    \
    /* Sizes count blocks. Blocks are stored by rows in zero-based matrices, by columns in one-based ones. */          \
    int zqr_sparse_##l##_create_bsr_i4_r7v(struct sparse_handle** a, int base, int block_layout, int rows,             \
                                           int columns, int block_size, int* starts, int* ends, int* column_indices,   \
                                           T* values);                                                                 \
    /* The arrays of the handle itself, which go with it unless they are the caller's */                               \
    int zqr_sparse_##l##_export_csr_i4_r7v(const struct sparse_handle* a, int* base, int* rows, int* columns,          \
                                           int** starts, int** ends, int** column_indices, T** values);                \
    int zqr_sparse_##l##_export_bsr_i4_r7v(const struct sparse_handle* a, int* base, int* block_layout, int* rows,     \
                                           int* columns, int* block_size, int** starts, int** ends,                    \
                                           int** column_indices, T** values);                                          \
    /* Changes an entry that is stored, the first one of its place. Row and column are in the index base, and those    \
       of a number, not of its block. Optimize again after the last change. */                                         \
    int zqr_sparse_##l##_set_value_i4_r7v(struct sparse_handle* a, int row, int column, SCALAR(value));
/* A copy has arrays of its own. kind, fill and diagonal are checked, but the whole matrix is copied. */
int zqr_sparse_copy_i4_r7v(const struct sparse_handle* a, int kind, int fill, int diagonal,
                           struct sparse_handle** copy);
int zqr_sparse_destroy_i4_r7v(struct sparse_handle* a);

/* op(A) in another form, with arrays of its own. But CSR made of CSR with SPARSE_PLAIN shares those of A: destroy b
   first. If A was made with separate starts and ends, converting gives it arrays of its own, too: from then on it does
   not see what callers change in theirs. Blocks must fit the sizes of A; their layout goes with the base as above. */
int zqr_sparse_convert_csr_i4_r7v(struct sparse_handle* a, int operation, struct sparse_handle** b);
int zqr_sparse_convert_bsr_i4_r7v(struct sparse_handle* a, int block_size, int block_layout, int operation,
                                  struct sparse_handle** b);

/* ---- What will be called, about how often, and the preparation for it. It makes these faster: products of CSR
   matrices and vectors, solves with triangles of CSR and with blocks of BSR matrices, Gauss-Seidel steps with CSR
   matrices. The answer is SPARSE_NOT_SUPPORTED for COO and CSC matrices, from dotmv and symgs for BSR and from sm for
   CSR ones. Preparation fills rows up with zeros, so that an infinity in x can give NaN in place of an infinity, and in
   rows that do not use it. */
int zqr_sparse_set_mv_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal, int calls);
int zqr_sparse_set_dotmv_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal,
                                     int calls);
int zqr_sparse_set_sv_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal, int calls);
int zqr_sparse_set_symgs_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal,
                                     int calls);
int zqr_sparse_set_mm_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal, int layout,
                                  int columns, int calls);
int zqr_sparse_set_sm_hint_i4_r7v(struct sparse_handle* a, int operation, int kind, int fill, int diagonal, int layout,
                                  int columns, int calls);
int zqr_sparse_set_memory_hint_i4_r7v(struct sparse_handle* a, int hint);
int zqr_sparse_optimize_i4_r7v(struct sparse_handle* a);

/* ---- Products of sparse matrices: C = op(A) B; op(A) op(A)^T and op(A) B op(A)^T with a symmetric B, of whose
   description only `fill` is read: the triangle that counts. The last two give upper triangles; for
   SPARSE_CONJUGATE_TRANSPOSED they are A^H A and A^H B A. All matrices are CSR, which zqr_sparse_convert_csr_i4_r7v
   makes of others, or for op(A) B both BSR. Results are zero-based, and their rows are not sorted. */
int zqr_sparse_spmm_i4_r7v(int operation, const struct sparse_handle* a, const struct sparse_handle* b,
                           struct sparse_handle** c);
int zqr_sparse_syrk_i4_r7v(int operation, const struct sparse_handle* a, struct sparse_handle** c);
int zqr_sparse_syrk_2s_i4_r7v(int operation, const struct sparse_handle* a, const struct sparse_handle* b, int kind,
                              int fill, int diagonal, struct sparse_handle** c);

/* ---- Products and solves with dense operands. The matrix is op(A), after `kind`, `fill` and `diagonal` have said what
   A is: a triangle that counts for both (SPARSE_SYMMETRIC, SPARSE_HERMITIAN) or alone (SPARSE_TRIANGULAR), or the
   diagonal. Triangles and diagonals of blocks take these as a whole: with BSR matrices the answer to SPARSE_UNIT is
   SPARSE_NOT_SUPPORTED. In other matrices each number is a block. */
#define ZQR_SPARSE_OPERATIONS(l, T, SCALAR, REAL)                                                                      \
    /* y = alpha op(A) x + beta y */                                                                                   \
    int zqr_sparse_##l##_mv(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,           \
                            int diagonal, const T* x, SCALAR(beta), T* y);                                             \
    /* The same for a square matrix, then dot = x y, of complex numbers the real part; nothing is conjugated. */       \
    int zqr_sparse_##l##_dotmv(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,        \
                               int diagonal, const T* x, SCALAR(beta), T* y, REAL* dot);                               \
    /* C = alpha op(A) B + beta C, with so many columns */                                                             \
    int zqr_sparse_##l##_mm(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,           \
                            int diagonal, int layout, const T* b, int columns, int ldb, SCALAR(beta), T* c, int ldc);  \
    /* op(A) x = alpha b, and op(A) X = alpha B, for triangles and diagonals, also of blocks */                        \
    int zqr_sparse_##l##_trsv(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,         \
                              int diagonal, const T* b, T* x);                                                         \
    int zqr_sparse_##l##_trsm(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,         \
                              int diagonal, int layout, const T* b, int columns, int ldb, T* x, int ldx);              \
    /* From alpha x, one sweep forward and one backward of Gauss-Seidel for A x = b, with a SPARSE_SYMMETRIC A; then   \
       y = A x. Without a stored diagonal the answer is SPARSE_INVALID_VALUE. */                                       \
    int zqr_sparse_##l##_symgs(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,        \
                               int diagonal, const T* b, T* x);                                                        \
    int zqr_sparse_##l##_symgs_mv(int operation, SCALAR(alpha), const struct sparse_handle* a, int kind, int fill,     \
                                  int diagonal, const T* b, T* x, T* y);

#define ZQR_SPARSE_PRODUCTS(l, T, SCALAR)                                                                              \
    /* op(A) B into a dense C */                                                                                       \
    int zqr_sparse_##l##_spmmd_i4_r7v(int operation, const struct sparse_handle* a, const struct sparse_handle* b,     \
                                      int layout, T* c, int ldc);

#define ZQR_SPARSE_S(x) float x
#define ZQR_SPARSE_D(x) double x
#define ZQR_SPARSE_C(x) float x##_re, float x##_im
#define ZQR_SPARSE_Z(x) double x##_re, double x##_im
#define ZQR_SPARSE_ALL(l, T, SCALAR, REAL)                                                                             \
    ZQR_SPARSE_HANDLES(l, T, SCALAR) ZQR_SPARSE_OPERATIONS(l, T, SCALAR, REAL) ZQR_SPARSE_PRODUCTS(l, T, SCALAR)
ZQR_SPARSE_ALL(s, float, ZQR_SPARSE_S, float)
ZQR_SPARSE_ALL(d, double, ZQR_SPARSE_D, double)
ZQR_SPARSE_ALL(c, void, ZQR_SPARSE_C, float)
ZQR_SPARSE_ALL(z, void, ZQR_SPARSE_Z, double)
#undef ZQR_SPARSE_ALL
#undef ZQR_SPARSE_HANDLES
#undef ZQR_SPARSE_OPERATIONS
#undef ZQR_SPARSE_PRODUCTS
#undef ZQR_SPARSE_S
#undef ZQR_SPARSE_D
#undef ZQR_SPARSE_C
#undef ZQR_SPARSE_Z

#ifdef __cplusplus
}
#endif
