/*
 * Wraps the packing templates in functions that take their scalars by address, and exports one for
 * each element type, operand and form of op. Alpha goes into A alone, so a product of the two
 * panels carries it once.
 */
#include "blas/gemm/pack.h"

namespace zqr::blas {
namespace {

template <class T, bool second, Op op>
void copya(const int* m, const int* k, const T* a, const int* lda, T* dst, const int* stride, const T* alpha)
{
    pack_a<T, second, op>(*m, *k, a, *lda, dst, *stride, *alpha);
}
template <class T, bool second, Op op>
void copyb(const int* k, const int* n, const T* b, const int* ldb, T* dst, const int* stride)
{
    pack_b<T, second, op>(*k, *n, b, *ldb, dst, *stride);
}
} // namespace

#define COPIES(l, T, o, op)                                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copya##o, copya<T, false, op>)      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copyb##o, copyb<T, false, op>)      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copya##o##_wqe, copya<T, true, op>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copyb##o##_wqe, copyb<T, true, op>)
#define PLAIN(l, T) COPIES(l, T, n, Op::plain) COPIES(l, T, t, Op::transposed)
// Only complex types get these, since for real ones the adjoint is the transpose.
#define CONJUGATED(l, T) COPIES(l, T, c, Op::adjoint)
ZQR_SDCZ(PLAIN)
ZQR_CZ(CONJUGATED)

} // namespace zqr::blas
