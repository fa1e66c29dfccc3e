// The eight kernel sets: a dispatcher, the main kernels it chooses from, and the kernel for rows left over.
#include "blas/gemm/desc.h"
#include "blas/kernels/tail.h"

namespace zqr::blas {
namespace {

// Callers fix by template whether B is packed and whether C is overwritten, so beta is ignored.
// All m rows go to multiply.
template <class S, bool packed, bool store, class T = typename S::Element>
void block(const char*, const char* transb, const int* m, const int* n, const int* k, const void*, const T* a,
           const int* lda, const T* b, const int* ldb, const void*, T* c, const int* ldc, T* work)
{
    multiply<S, store>(transb, *m, *n, *k, a, *lda, b, *ldb, c, *ldc, work, packed);
}

template <class S, class T = typename S::Element>
void dispatch(const char*, const char* transb, const int* m, const int* n, const int* k, const void*, const T* a,
              const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc, T* work, int mode)
{
    // Where rows left over are summed like those of a tile, a tile does them faster.
    constexpr bool tiles_only = S::second && sizeof(typename S::Number) == 4;
    // lda is the distance between panels of A. With S::rows 8 and m 21, rows is 16 and left is 5,
    // so tail starts at a + 2 * lda and c + 16.
    const int left = tiles_only ? 0 : *m % S::rows, rows = *m - left;
    // A null beta means adding to C. Beta is only compared with zero here: with any other value
    // the plain product is added.
    const bool store = beta && *beta == 0, packed = mode == gemm_b_packed;
    const auto main = store ? multiply<S, true> : multiply<S, false>;
    // The rows left over use B again while it is in the cache.
    const int columns = left ? 64 : *n;
    // With rows left over and n = 150, the widths are 64, 64 and 22; otherwise one pass takes all
    // columns.
    for (int j = 0; j < *n; j += columns, c += columns * *ldc) {
        const int width = *n - j < columns ? *n - j : columns;
        if (rows) main(transb, rows, width, *k, a, *lda, b, *ldb, c, *ldc, work, packed);
        if (left) tail<S>(transb, left, width, *k, a + rows / S::rows * *lda, b, *ldb, store, c + rows, *ldc, packed);
        // A packed B moves on by whole panels, ldb apart, so 64 must stay a multiple of
        // S::columns. Columns of an unpacked B lie ldb apart if plain, side by side if not.
        if (packed) b += columns / S::columns * *ldb;
        else b += op<T>(transb) == Op::plain ? columns * *ldb : columns;
    }
}

// Works only on fewer rows than a tile has, which lie in one panel of A, so lda is not needed.
// With more rows it does nothing. Beta must not be null here.
template <class S, class T = typename S::Element>
void rows_left(const char*, const char* transb, const int* m, const int* n, const int* k, const void*, const T* a,
               const int*, const T* b, const int* ldb, const T* beta, T* c, const int* ldc, int mode)
{
    if (*m < S::rows) tail<S>(transb, *m, *n, *k, a, b, *ldb, *beta == 0, c, *ldc, mode == gemm_b_packed);
}
} // namespace

// Names with ker0_0 take a packed B, those with ker0_1 an unpacked one; _b0 overwrites C.
#define KERNELS(l, T, set, second)                                                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_ker0##set, dispatch<KernelSet<T, second>>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_0, block<KernelSet<T, second>, true, false>)    \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_1, block<KernelSet<T, second>, false, false>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_0_b0, block<KernelSet<T, second>, true, true>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_1_b0, block<KernelSet<T, second>, false, true>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm##set##_ker0_pst, rows_left<KernelSet<T, second>>)
// The empty argument pastes to nothing, so names of the first set have no suffix.
#define BOTH_SETS(l, T) KERNELS(l, T, , false) KERNELS(l, T, _wqe, true)
ZQR_SDCZ(BOTH_SETS)

// ---- Names of an interface that these kernels don't need

static void nothing() {}

#define EMPTY(name) ZQR_EXPORT_AS(zqr_blas_r7v_##name, nothing)
#define EVERY(l)                                                                                        \
    EMPTY(l##gemm_map_thread_to_kernel) EMPTY(l##gemm_initialize_kernel_info) EMPTY(l##gemm_initialize_buffers) \
    EMPTY(x##l##gemm_internal) EMPTY(x##l##gemm_internal_team)
#define BDZ(l)                                                                                          \
    EMPTY(l##gemm_blk_info_bdz) EMPTY(l##gemm_blk_info_hi_thr_bdz) EMPTY(l##gemm_getbufs_bdz)              \
    EMPTY(l##gemm_kernel_0_bdz) EMPTY(x##l##gemm_bdz) EMPTY(x##l##gemm_hi_thr_bdz)
EVERY(s) EVERY(d) EVERY(c) EVERY(z)
BDZ(s) BDZ(d) BDZ(z)

} // namespace zqr::blas
