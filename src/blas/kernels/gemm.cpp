// The eight kernel sets: a dispatcher, the main kernels it chooses from, and the kernel for rows left over.
#include "blas/gemm/desc.h"
#include "blas/kernels/tail.h"

namespace zqr {
namespace {

template <class S, bool packed, bool store>
void block(const char*, const char* transb, const int* m, const int* n, const int* k, const void*,
           const typename S::Element* a, const int* lda, const typename S::Element* b, const int* ldb, const void*,
           typename S::Element* c, const int* ldc, typename S::Element* work)
{
    multiply<S, store>(transb, *m, *n, *k, a, *lda, b, *ldb, c, *ldc, work, packed);
}

template <class S>
void dispatch(const char*, const char* transb, const int* m, const int* n, const int* k, const void*,
              const typename S::Element* a, const int* lda, const typename S::Element* b, const int* ldb,
              const typename S::Element* beta, typename S::Element* c, const int* ldc, typename S::Element* work, int mode)
{
    // Where rows left over are summed like those of a tile, a tile does them faster.
    constexpr bool tiles_only = S::second && sizeof(typename S::Number) == 4;
    const int left = tiles_only ? 0 : *m % S::rows, rows = *m - left;
    const bool store = beta && *beta == 0, packed = mode == gemm_b_packed;
    const auto main = store ? multiply<S, true> : multiply<S, false>;
    // The rows left over use B again while it is in the cache.
    const int columns = left ? 64 : *n;
    for (int j = 0; j < *n; j += columns, c += columns * *ldc) {
        const int width = *n - j < columns ? *n - j : columns;
        if (rows) main(transb, rows, width, *k, a, *lda, b, *ldb, c, *ldc, work, packed);
        if (left) tail<S>(transb, left, width, *k, a + rows / S::rows * *lda, b, *ldb, store, c + rows, *ldc, packed);
        if (packed) b += columns / S::columns * *ldb;
        else b += op<typename S::Element>(transb) == Op::plain ? columns * *ldb : columns;
    }
}

template <class S>
void rows_left(const char*, const char* transb, const int* m, const int* n, const int* k, const void*,
               const typename S::Element* a, const int*, const typename S::Element* b, const int* ldb,
               const typename S::Element* beta, typename S::Element* c, const int* ldc, int mode)
{
    if (*m < S::rows) tail<S>(transb, *m, *n, *k, a, b, *ldb, *beta == 0, c, *ldc, mode == gemm_b_packed);
}
} // namespace

#define KERNELS(l, T, set, wqe)                                                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_ker0##set, dispatch<KernelSet<T, wqe>>)                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_0, block<KernelSet<T, wqe>, true, false>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_1, block<KernelSet<T, wqe>, false, false>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_0_b0, block<KernelSet<T, wqe>, true, true>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_1_b0, block<KernelSet<T, wqe>, false, true>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_pst, rows_left<KernelSet<T, wqe>>)
#define BOTH_SETS(l, T) KERNELS(l, T, , false) KERNELS(l, T, _wqe, true)
ZQR_SDCZ(BOTH_SETS)

// ---- Names of an interface that these kernels don't need

static void nothing() {}

#define EMPTY(l)                                                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_map_thread_to_kernel, nothing) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_internal, nothing)            \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_internal_team, nothing)       \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_initialize_kernel_info, nothing) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_initialize_buffers, nothing)
#define EMPTY_BDZ(l)                                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_blk_info_bdz, nothing)         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_blk_info_hi_thr_bdz, nothing)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_getbufs_bdz, nothing)          \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_kernel_0_bdz, nothing)         \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_bdz, nothing)                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_hi_thr_bdz, nothing)
EMPTY(s) EMPTY(d) EMPTY(c) EMPTY(z)
EMPTY_BDZ(s) EMPTY_BDZ(d) EMPTY_BDZ(z)

} // namespace zqr
