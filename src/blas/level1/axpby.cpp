// y = alpha x + beta y. A zero beta means that y is not read.
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

template <class T>
void axpby(const int* count, const T* x_factor, const T* x, const int* xstep, const T* y_factor, T* y, const int* ystep)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    const T alpha = *x_factor, beta = *y_factor;
    if (n < 1 || (alpha == 0 && beta == 1)) return;
    x = start(x, n, incx), y = start(y, n, incy);
    const By<T> by_alpha(alpha), by_beta(beta);

    // Vectors of double complex numbers add the two products; all others add the parts of beta y one by one.
    const bool products = sizeof(T) == 16 && incx == 1 && incy == 1 && (uintptr_t)x % 8 == 0 && (uintptr_t)y % 8 == 0;
    if (beta == 0)
        each(n, incx, y, incy, [&](auto i, auto j) { j.store(y, by_alpha(i.load(x))); });
    else if (!is_complex<T> || products)
        each(n, incx, y, incy, [&](auto i, auto j) { j.store(y, by_alpha(i.load(x)) + by_beta(j.load(y))); });
    else if constexpr (is_complex<T>)
        each(n, incx, y, incy, [&](auto i, auto j) {
            const Pack<T> b = j.load(y);
            j.store(y, (by_alpha(i.load(x)) + by_beta.re(b)) + by_beta.im(b));
        });
}
} // namespace

#define REAL(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpby, axpby<T>)
#define COMPLEX(l, T)                                       \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpby_yfo, axpby<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpby, Entry<axpby<T>>::call)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)
ZQR_EXPORT_AS(zqr_blas_r7v_xzaxpby_wqe, axpby<Cx<double>>)

} // namespace zqr::blas
