// Groups of products and solves that share their options and sizes. Each argument is an array with an entry per
// group, matrices one with an entry per product.
#include "common/zqr.h"
#include "zqr/blas.h"

namespace zqr {
namespace {

// Runs batches of matrix products and triangular solves one after the other, through a routine
// that is fixed as a template argument. Both functions walk the groups with g, which selects
// options, sizes and scalars, and the matrices with i, which runs on from group to group.
template <class T, auto product>
void gemm_batch(const char* transa, const char* transb, const int* m, const int* n, const int* k, const T* alpha,
                const T* const* a, const int* lda, const T* const* b, const int* ldb, const T* beta, T* const* c,
                const int* ldc, const int* groups, const int* sizes)
{
    for (int g = 0, i = 0; g < *groups; g++) {
        // With sizes 2 and 3, the first group takes matrices 0 and 1 and the second 2 to 4. A
        // group of size 0 is skipped and leaves i where it is.
        for (const int end = i + sizes[g]; i < end; i++) {
            product(transa + g, transb + g, m + g, n + g, k + g, alpha + g, a[i], lda + g, b[i], ldb + g, beta + g,
                    c[i], ldc + g);
        }
    }
}

template <class T, auto solve>
void trsm_batch(const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n,
                const T* alpha, const T* const* a, const int* lda, T* const* b, const int* ldb, const int* groups,
                const int* sizes)
{
    for (int g = 0, i = 0; g < *groups; g++) {
        for (const int end = i + sizes[g]; i < end; i++) {
            // Options go on by address, so the solves of a group all read the same entries.
            solve(side + g, uplo + g, transa + g, diag + g, m + g, n + g, alpha + g, a[i], lda + g, b[i], ldb + g);
        }
    }
}
} // namespace

#define GEMM_BATCH(l, T) ZQR_EXPORT_AS(zqr_blas_##l##_batch, gemm_batch<T, zqr_blas_##l>)
#define TRSM_BATCH(l, T) ZQR_EXPORT_AS(zqr_blas_##l##trsm_batch, trsm_batch<T, zqr_blas_##l##trsm>)
// The 3m products take the same arguments as the ordinary ones, so they share the template.
GEMM_BATCH(sgemm, float) GEMM_BATCH(dgemm, double) GEMM_BATCH(cgemm, Cx<float>) GEMM_BATCH(zgemm, Cx<double>)
GEMM_BATCH(cgemm3m, Cx<float>) GEMM_BATCH(zgemm3m, Cx<double>)
ZQR_SDCZ(TRSM_BATCH)

} // namespace zqr
