// The kernels for matrices whose rows an analysis has cut into slices, and Gauss-Seidel steps on plain rows: one name
// for all types of numbers. Structures stand for arguments that follow each other.
#pragma once

#include "sparse/exec/slice.h"
#include "sparse/record.h"

namespace zqr::sparse {

// Slices that follow each other, from some slice on. `starts` counts entries of one row.
template <class T> struct Section {
    const int* columns;
    const T* values;
    const int* starts;

    ZQR_INLINE Slice<T> next(int height)
    {
        const Slice<T> slice = {values, columns, (starts[1] - starts[0]) * height};
        starts++, columns += slice.length, values += slice.length;
        return slice;
    }
};

// Entries whose column is a row of the same slice, as compressed rows. Only `starts` begins with the range of a call.
template <class T> struct Inner {
    const int *starts, *columns;
    const T* values;
};

// Of `slices` slices the last one has `rest` rows if that is not 0. Vectors begin with the first row of the range, all
// but `all_x`; going backward, with the first row of the last slice.
#define ZQR_SPARSE_ANALYSED(l, T)                                                                                     \
    void multiply_all(int height, int slices, int rest, Section<T>, Section<T>, const T* all_x, T* y, const T* x,     \
                      const T* diagonal) asm("zqr_sparse_" #l "_mv_all_ker_i4_r7v");                                  \
    void multiply_all_dot(int height, int slices, int rest, Section<T>, Section<T>, const T* all_x, T* y, const T* x, \
                          const T* diagonal, Real<T>* dot) asm("zqr_sparse_" #l "_dotmv_all_ker_i4_r7v");             \
    void multiply_first(int height, int slices, int rest, Section<T>, const T* all_x,                                 \
                        T* y) asm("zqr_sparse_" #l "_mv_fwd_ker_i4_r7v");                                             \
    void multiply_second(int height, int slices, int rest, Section<T>, const T* all_x, T* y, const T* x,              \
                         const T* diagonal) asm("zqr_sparse_" #l "_mv_bwd_ker_i4_r7v");                               \
    void multiply_rows(const sparse_sliced_data<T>*, int kind, int fill, int, const T* x, T* y,                       \
                       int thread) asm("zqr_sparse_" #l "_mv_symgs_ker_i4_r7v");                                      \
    void multiply_rows_dot(const sparse_sliced_data<T>*, int kind, int fill, int, const T* x, T* y, int thread,       \
                           Real<T>* dot) asm("zqr_sparse_" #l "_dotmv_symgs_ker_i4_r7v");                             \
    void forward_unit(int height, int slices, int rest, Section<T>, const int* applied, int, Inner<T>, const T* b,    \
                      const T* all_x, T* x) asm("zqr_sparse_" #l "_sv_fwd_ker_u_i4_r7v");                             \
    void forward(int height, int slices, int rest, Section<T>, const int* applied, int, Inner<T>, const T* b,         \
                 const T* all_x, T* x, const T* reciprocal) asm("zqr_sparse_" #l "_sv_fwd_ker_n_i4_r7v");             \
    void forward_keep(int height, int slices, int rest, Section<T>, const int* applied, int, Inner<T>, const T* b,    \
                      const T* all_x, T* x, T* right,                                                                 \
                      const T* reciprocal) asm("zqr_sparse_" #l "_sv_fwd_ker0_i4_r7v");                               \
    void forward_less(int height, int slices, int rest, Section<T>, const int* applied, int, Inner<T>, const T* b,    \
                      const T* all_x, T* x, T* right, T* less,                                                        \
                      const T* reciprocal) asm("zqr_sparse_" #l "_sv_fwd_ker1_i4_r7v");                               \
    void backward_unit(int height, int slices, int rest, Section<T>, int, Inner<T>, const T* b, const T* all_x,       \
                       T* x) asm("zqr_sparse_" #l "_sv_bwd_ker0_u_i4_r7v");                                           \
    void backward(int height, int slices, int rest, Section<T>, int, Inner<T>, const T* b, const T* all_x, T* x,      \
                  const T* reciprocal) asm("zqr_sparse_" #l "_sv_bwd_ker0_i4_r7v");                                   \
    void backward_keep(int height, int slices, int rest, Section<T>, int, Inner<T>, const T* b, const T* all_x, T* x, \
                       T* sums, const T* reciprocal) asm("zqr_sparse_" #l "_sv_bwd_ker1_i4_r7v");                     \
    int sweep_rows(int n, const T* values, const int* starts, const int* ends, const int* columns, T alpha,           \
                   const T* b, T* x, int, int fill) asm("zqr_sparse_" #l "_csr__g_n_symgs_def_i4_r7v");               \
    int sweep_rows_multiply(int n, const T* values, const int* starts, const int* ends, const int* columns, T alpha,  \
                            const T* b, T* x, T* y, int,                                                              \
                            int fill) asm("zqr_sparse_" #l "_csr__g_n_symgs_mv_def_i4_r7v");
ZQR_SDCZ(ZQR_SPARSE_ANALYSED)
#undef ZQR_SPARSE_ANALYSED

} // namespace zqr::sparse
