// Kernels that build a sparse or dense product row by row. Whoever forms the whole product calls them by name.
#pragma once

#include "common/zqr.h"

namespace zqr::sparse {

// A matrix as it is passed by value, and how its entries are found: each array and the base are arguments of their own
// to a caller that knows nothing of this.
template <class T> struct Rows {
    int base;
    const T* values;
    const int *columns, *starts, *ends;

    int start(int row) const { return starts[row] - base; }
    int end(int row) const { return ends[row] - base; }
    int column(int p) const { return columns[p] - base; }
};
// The same for blocks, which `layout` has stored by columns unless it is 0
template <class T> struct BlockRows {
    int base, layout;
    const T* values;
    const int *columns, *starts, *ends;

    operator Rows<T>() const { return {base, values, columns, starts, ends}; }
};
template <class T> struct Result {
    int base;
    T* values;
    int* columns;
    const int* starts;
};
static_assert(sizeof(Rows<double>) == 20 && sizeof(BlockRows<double>) == 24 && sizeof(Result<double>) == 16);

extern "C" {
// Those named struct count the entries of each row, which the caller then makes room for. Every marker is -1 before a
// pass. C = A B; the upper triangle of A B, where B is the transpose of A; the upper triangle of A B R, where R is.
#define ZQR_SPARSE_PRODUCT_KERNELS(l, T)                                                                               \
    void zqr_sparse_##l##_csr__g_n_spmm_notr_row_struct_i4_r7v(int* marker, int first, int end, int, int, Rows<T> a,   \
                                                               Rows<T> b, int* row_nnz);                               \
    void zqr_sparse_##l##_csr__g_n_spmm_notr_row_i4_r7v(int* marker, int first, int end, int, int, Rows<T> a,          \
                                                        Rows<T> b, Result<T> c);                                       \
    void zqr_sparse_##l##_csr__g_n_syrk_notr_row_struct_i4_r7v(int* marker, int* skip, int first, int end, Rows<T> a,  \
                                                               Rows<T> b, int* row_nnz, int* row_products);            \
    void zqr_sparse_##l##_csr__g_n_syrk_notr_row_i4_r7v(int* marker, int* skip, int first, int end, Rows<T> a,         \
                                                        Rows<T> b, Result<T> c);                                       \
    void zqr_sparse_##l##_csr__g_n_syrk_2s_notr_row_struct_i4_r7v(int* marker, int* list, int* skip, int first,        \
                                                                  int end, Rows<T> a, Rows<T> b, Rows<T> r,            \
                                                                  int* row_nnz, int* row_products);                    \
    void zqr_sparse_##l##_csr__g_n_syrk_2s_notr_row_i4_r7v(int* marker, int* list, T* work, int* skip, int first,      \
                                                           int end, Rows<T> a, Rows<T> b, Rows<T> r, Result<T> c);     \
    int zqr_sparse_##l##_csr_ng_n_spmmd_ker_i4_r7v(                                                                    \
        int, int nnz, int row, int base, const int* columns, const T* values, int to_clear, int base_b,                \
        const T* values_b, const int* starts_b, const int* ends_b, const int* columns_b, T* c, int layout, int ldc);   \
    int zqr_sparse_##l##_bsr_ng_n_spmmd_row_major_ker_i4_r7v(                                                          \
        int, int blocks, int row, int base, int block_size, int layout, const int* columns, const T* values,           \
        int block_columns, int base_b, int layout_b, const T* values_b, const int* starts_b, const int* ends_b,        \
        const int* columns_b, T* c, int ldc);                                                                          \
    int zqr_sparse_##l##_bsr_ng_n_spmmd_column_major_ker_i4_r7v(                                                       \
        int, int blocks, int row, int base, int block_size, int layout, const int* columns, const T* values,           \
        int block_columns, int base_b, int layout_b, const T* values_b, const int* starts_b, const int* ends_b,        \
        const int* columns_b, T* c, int ldc);                                                                          \
    void zqr_sparse_##l##_block_mult_add_i4_r7v(int block_size, int layout_a, const T* a, int layout_b, const T* b,    \
                                                T* c);                                                                 \
    void zqr_sparse_##l##_block_mult_set_i4_r7v(int block_size, int layout_a, const T* a, int layout_b, const T* b,    \
                                                T* c);
ZQR_SDCZ(ZQR_SPARSE_PRODUCT_KERNELS)
#define ZQR_SPARSE_COPY_BLOCK(l, T) void zqr_sparse_##l##_copy_blocks_0t_i4_r7v(int block_size, const T* from, T* to);
#define ZQR_SPARSE_COPY_COMPLEX_BLOCK(l, T) \
    void zqr_sparse_##l##_copy_blocks_0t_i4_r7v(int block_size, const T* from, T* to, int conjugated);
ZQR_SD(ZQR_SPARSE_COPY_BLOCK) ZQR_CZ(ZQR_SPARSE_COPY_COMPLEX_BLOCK)
}

} // namespace zqr::sparse
