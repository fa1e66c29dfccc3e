// C = alpha x y**T + beta C: the matrix product with an inner dimension of one.
#include "blas/gemm/pack.h"
#include "blas/level3/factors.h"
#include "common/simd.h"

namespace zqr::blas {
namespace {

// Negative increments go back from the first element. The letters T and N both leave a vector as it is.
template <class T>
void gemmger(const char* transa, const char* transb, const int* m, const int* n, const T* alpha, const T* x,
             const int* incx_, const T* y, const int* incy, const T* beta_, T* c, const int* ldc)
{
    if (*m < 1 || *n < 1) return;
    if (*alpha == 0) return scale_matrix(*m, *n, *beta_, c, *ldc);
    const bool conj_x = op<T>(transa) == Op::adjoint, conj_y = op<T>(transb) == Op::adjoint;
    const int incx = *incx_;
    const T beta = *beta_;
    const bool clear = beta == 0, keep = beta == 1;
    for (int j = 0; j < *n; j++, c += *ldc) {
        const T yj = y[j * *incy];
        const Pack<T> t = all(*alpha * (conj_y ? conj(yj) : yj)), b = all(beta);
        sweep<T>(*m, 0, [&](auto at) {
            const Pack<T> s = conj(incx == 1 ? at.load(x) : at.load(x, incx), conj_x) * t;
            at.store(c, clear ? s : (keep ? at.load(c) : at.load(c) * b) + s);
        });
    }
}
} // namespace

#define GEMMGER(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemmger, gemmger<T>)
ZQR_SDCZ(GEMMGER)

} // namespace zqr::blas
