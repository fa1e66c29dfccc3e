// x = alpha x. No alpha has a short cut: infinities and NaNs in x must show.
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

// Alpha of x's own type, or real for a complex x.
template <class T, class A> void scal(const int* count, const A* factor, T* x, const int* step)
{
    const int n = *count, inc = *step;
    const A alpha = *factor;
    if (n < 1) return;
    x = start(x, n, inc);
    const By<A> by(alpha);
    each(n, x, inc, [&](auto i) { i.store(x, {by({i.load(x).v}).v}); });
}
} // namespace

ZQR_EXPORT_AS(zqr_blas_r7v_xsscal, scal<float, float>)
ZQR_EXPORT_AS(zqr_blas_r7v_xdscal, scal<double, double>)
ZQR_EXPORT_AS(zqr_blas_r7v_xcsscal, scal<Cx<float>, float>)
ZQR_EXPORT_AS(zqr_blas_r7v_xzdscal, scal<Cx<double>, double>)

#define COMPLEX(l, T)                                            \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##scal_yfo, scal<T, T>)       \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##scal, Entry<scal<T, T>>::call)
ZQR_CZ(COMPLEX)
ZQR_EXPORT_AS(zqr_blas_r7v_xzscal_wqe, scal<Cx<double>, Cx<double>>)

} // namespace zqr::blas
