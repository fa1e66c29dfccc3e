// What sibling libraries do for sparse matrices behind handles: conversions of plain arrays, and the analyses that
// optimizing runs.
#pragma once

#include "sparse/products/rows.h"
#include "sparse/record.h"

// The functions of one family, by the type of a handle's values
#define ZQR_BY_TYPE(before, after) {before##d##after, before##s##after, before##z##after, before##c##after}
// X gets a bare letter, so it has to be a macro that pastes it into names. The order is free here
// because the expansions only declare functions. It differs from that of ZQR_BY_TYPE, which makes
// a list whose positions matter: d, s, z, c.
#define ZQR_FOR_TYPES(X) X(s) X(d) X(c) X(z)

extern "C" {
// With `job` as in the conversions of the classic sparse routines; all but the void one answer a status.
#define ZQR_SPARSE_CONVERSIONS(l)                                                                                      \
    int zqr_sparse_##l##_convert_csc_to_csr_omp_i4(const int* job, const int* order, void* to_values, int* to_indices, \
                                                   int* to_start, const void* values, const int* indices,              \
                                                   const int* start, int conjugated);                                  \
    int zqr_sparse_##l##_convert_coo_to_csr_i4(sparse_handle*, int** start, int** indices, void** values);             \
    void zqr_spblas_zqr_##l##csrbsr(const int* job, const int* rows, const int* block_size, const int* stride,         \
                                    void* values, int* indices, int* start, void* blocks, int* block_indices,          \
                                    int* block_start, int* info);                                                      \
    int zqr_sparse_##l##_csrbsr_i4(const int* job, const int* rows, const int* block_size, const int* stride,          \
                                   void* values, int* indices, int* start, void* blocks, int* block_indices,           \
                                   int* block_start);                                                                  \
    int zqr_sparse_##l##_bsrbsr_i4(sparse_handle*, int block_size, int layout, int operation, sparse_handle** out);    \
    int zqr_sparse_##l##_convert_bsr_transpose_i4(sparse_handle*, int block_size, int layout, int operation,           \
                                                  sparse_handle** out);
// Values are passed as void pointers, so the four functions of a family have one signature and fit
// into one table made with ZQR_BY_TYPE. The letter in the name alone tells what the pointers refer
// to, and the compiler can't notice a wrong choice. The function without a status has `info` as
// its last parameter instead.
ZQR_FOR_TYPES(ZQR_SPARSE_CONVERSIONS)

// Products C = op(A) B, op(A) op(A)^T and op(A) B op(A)^T, the last two as upper triangles. Sparse results are new
// arrays of a zero-based matrix.
#define ZQR_SPARSE_PRODUCTS(l)                                                                                         \
    int zqr_sparse_##l##_csr__g_n_spmm_i4(int operation, int rows, int columns, int b_columns, AnyRows a, AnyRows b,   \
                                          int, void** values, int** indices, int** start);                             \
    int zqr_sparse_##l##_bsr__g_n_spmm_i4(int operation, int rows, int columns, int b_columns, int block_size,         \
                                          AnyBlockRows a, AnyBlockRows b, int, void** values, int** indices,           \
                                          int** start);                                                                \
    int zqr_sparse_##l##_csr__g_n_syrk_i4(int operation, int rows, int columns, AnyRows a, int, void** values,         \
                                          int** indices, int** start);                                                 \
    int zqr_sparse_##l##_csr__g_n_syrk_2s_i4(int operation, int rows, int columns, AnyRows a, int upper,               \
                                             const sparse_format_data* b, int, void** values, int** indices,           \
                                             int** start);                                                             \
    int zqr_sparse_##l##_csr_ng_n_spmmd_i4(int rows, AnyRows a, int b_columns, AnyRows b, void* c, int layout,         \
                                           int ldc);                                                                   \
    int zqr_sparse_##l##_bsr_ng_n_spmmd_i4(int rows, int base, int block_size, int layout, const void* values,         \
                                           const int* columns, const int* starts, const int* ends, int b_columns,      \
                                           AnyBlockRows b, void* c, int c_layout, int ldc);
using AnyRows = zqr::sparse::Rows<void>;
using AnyBlockRows = zqr::sparse::BlockRows<void>;
// The two aliases have to stand before this line but not before the macro, whose text is looked up
// only where it is expanded. Rows are passed by value through functions with C linkage, whose
// names carry no parameter types. A caller and a definition that disagree about the layout of Rows
// or BlockRows, or about the order of parameters, would therefore still link. The dense products
// take `c` as a plain pointer with a leading dimension, while the sparse ones take the addresses
// of three array pointers.
ZQR_FOR_TYPES(ZQR_SPARSE_PRODUCTS)

// Gives a handle its own copy of the caller's arrays.
int zqr_sparse_copy_sparse_matrix_i4(sparse_handle*);

// sparse_analysis is a function type, so this declares nine functions of one signature and no
// variables. A pointer to any of them can thus be stored in the same place. A definition can't be
// written with the alias and has to spell out its parameters, which must then match the type.
sparse_analysis zqr_sparse_optimize_csr_mv_i4, zqr_sparse_optimize_bsr_mv_i4, zqr_sparse_optimize_csr_dotmv_i4,
    zqr_sparse_optimize_csr_mm_i4, zqr_sparse_optimize_bsr_mm_i4, zqr_sparse_optimize_csr_trsv_i4,
    zqr_sparse_optimize_bsr_trsv_i4, zqr_sparse_optimize_bsr_trsm_i4, zqr_sparse_optimize_csr_symgs_i4;
}
