// Integer products with offsets: C = alpha (op(A) + ao) (op(B) + bo) + beta C + co, rounded and saturated.
// They run as real products of doubles, which add such small integers exactly.
#include "blas/blocks.h"
#include "common/memory.h"
#include "blas/gemm/elements.h"
#include "blas/gemm/gemm.h"
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace zqr::blas {
namespace {

// The block of op(X) at row i and column j, each element with an offset.
template <class X, class Offset>
void widen(Op op, int rows, int columns, const X* x, int ldx, int i, int j, Offset offset, double* to)
{
    each_element(op, rows, columns, block_at(op, x, ldx, i, j), ldx,
                 [=](int i, int j, X t) { to[i + j * rows] = t + offset; });
}

// Halves go away from zero, NaN to the least number.
ZQR_INLINE int narrow(double t)
{
    t += __builtin_copysign(0.5, t);
    t = t > -2147483648.0 ? t : -2147483648.0;
    return t < 2147483647.0 ? t : 2147483647.0;
}

template <class A, class B, const char* name>
void igemm(const char* transa, const char* transb, const char* offsetc, const int* m, const int* n, const int* k,
           const float* alpha, const A* a, const int* lda, const A* ao, const B* b, const int* ldb,
           const std::make_signed_t<B>* bo, const float* beta, int* c, const int* ldc, const int* co)
{
    if (*m < 1 || *n < 1) return;
    const int mb = std::min(*m, 512), nb = std::min(*n, 512), kb = std::clamp(*k, 0, 256);
    Work<double> work(mb * kb + kb * nb + mb * nb, nullptr);
    if (zqr_serv_check_ptr(work, name)) return;
    double *const pa = work, *const pb = pa + mb * kb, *const pc = pb + kb * nb;
    const Op op_a = is(transa, 'T') ? Op::transposed : Op::plain, op_b = is(transb, 'T') ? Op::transposed : Op::plain;
    const int by_row = is(offsetc, 'C'), by_column = is(offsetc, 'R'), ld = *ldc;
    const double factor = *alpha, old_factor = *beta;
    blocks(*n, nb, true, [&](Block j) {
        blocks(*m, mb, true, [&](Block i) {
            memset(pc, 0, i.size * j.size * sizeof *pc);
            blocks(*k, kb, true, [&](Block l) {
                widen(op_a, i.size, l.size, a, *lda, i.at, l.at, *ao, pa);
                widen(op_b, l.size, j.size, b, *ldb, l.at, j.at, *bo, pb);
                gemm('N', 'N', i.size, j.size, l.size, 1.0, pa, i.size, pb, l.size, 1.0, pc, i.size);
            });
            for (int y = 0; y < j.size; y++) {
                const double* p = pc + y * i.size;
                int* to = c + i.at + (j.at + y) * ld;
                const int* offset = co + by_row * i.at + by_column * (j.at + y);
                for (int x = 0; x < i.size; x++) {
                    const double t = old_factor == 0 ? p[x] * factor : p[x] * factor + to[x] * old_factor;
                    to[x] = narrow(t + offset[by_row * x]);
                }
            }
        });
    });
}
constexpr char s16_name[] = "GEMM_S16S16S32", s8_name[] = "GEMM_S8U8S32";

// Other branches prepare integer kernels here; doubles need none.
void nothing() {}
} // namespace

#define KERNEL_INTERFACE(l)                                                \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_map_thread_to_kernel, nothing)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_initialize_kernel_info, nothing) \
    ZQR_EXPORT_AS(zqr_blas_r7v_gemm_##l##_initialize_buffers, nothing)
KERNEL_INTERFACE(s16s16s32)
KERNEL_INTERFACE(s8u8s32)
ZQR_EXPORT_AS(zqr_blas_r7v_xgemm_s16s16s32, igemm<int16_t, int16_t, s16_name>)
ZQR_EXPORT_AS(zqr_blas_r7v_xgemm_s8u8s32, igemm<int8_t, uint8_t, s8_name>)

} // namespace zqr::blas
