/* Sparse matrices behind handles. */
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
enum sparse_fill_mode { SPARSE_LOWER = 40, SPARSE_UPPER = 41, SPARSE_FULL = 42 };
enum sparse_diag_kind { SPARSE_NON_UNIT = 50, SPARSE_UNIT = 51 };
enum sparse_dense_layout { SPARSE_ROW_MAJOR = 101, SPARSE_COLUMN_MAJOR = 102 };
/* Whether optimizing gives the handle its own copy of the caller's arrays. */
enum sparse_memory_hint { SPARSE_CALLERS_ARRAYS = 80, SPARSE_OWN_ARRAYS = 81 };

#ifdef __cplusplus
}
#endif
