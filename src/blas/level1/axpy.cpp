// y = alpha x + y
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

template <class T> void axpy(const int* count, const T* factor, const T* x, const int* xstep, T* y, const int* ystep)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    const T alpha = *factor;
    if (n < 1 || alpha == 0) return;
    const By<T> by(alpha);
    x = start(x, n, incx);
    if (sizeof(T) == 8 && incy == 0 && n >= 8) {  // one double takes all: eight partial sums
        Sums<T> sum = {load1(y)};
        int i = 2 * add<4>(sum, 0, n / 8 * 4, [&](int k) { return by(gather(x, incx, 2 * k)); });
        T s = total(sum);
        for (; i < n; i++) s += x[i * incx] * alpha;
        *y = s;
        return;
    }
    y = start(y, n, incy);
    each(n, incx, y, incy, [&](auto i, auto j) { j.store(y, by(i.load(x)) + j.load(y)); });
}

enum Kernel { usual, second };

// What y is added to first: the finished product alpha x or one of its two halves. Callers rely on the rounding, which
// depends on where x and y lie.
enum class First { product, re_alpha, im_alpha, re_x };

template <class T> First added_first(Kernel kernel, const T* x, int incx, const T* y, int incy)
{
    const unsigned past_x = (uintptr_t)x % 16, past_y = (uintptr_t)y % 16;
    if (incx != 1 || incy != 1) return First::product;
    if (kernel == second) return First::re_alpha;
    if (past_x % 8 || past_y % 8) return First::product;
    if (past_x == past_y) return First::re_alpha;
    if (past_x) return First::im_alpha;
    return sizeof(T) == 16 ? First::re_x : First::product;
}

// `quick` returns when alpha is zero.
template <class T, bool quick, Kernel kernel>
void complex_axpy(const int* count, const T* factor, const T* x, const int* xstep, T* y, const int* ystep)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    const T alpha = *factor;
    if (n < 1 || (quick && alpha == 0)) return;
    x = start(x, n, incx);
    if (quick && sizeof(T) == 16 && incy == 0 && n > 1) {  // one number takes all: two partial sums
        T even = *y, odd = 0;
        for (int i = 0; i < n - 1; i += 2) even += x[i * incx] * alpha, odd += x[(i + 1) * incx] * alpha;
        *y = even + odd;
        if (n % 2) *y += x[(n - 1) * incx] * alpha;
        return;
    }
    y = start(y, n, incy);

    const By<T> by(alpha);
    const auto add = [&](auto sum) ZQR_LAMBDA {
        each<T, true>(n, incx, y, incy, [&](auto i, auto j) {
            const Pack<T> a = keep(i.load(x)), im = keep(by.im(a)), re = keep(by.re(a));  // else g++ loads x twice
            j.store(y, sum(i, j.load(y), re, im));
        });
    };
    switch (added_first(kernel, x, incx, y, incy)) {
    case First::product: return add([](auto, auto b, auto re, auto im) { return b + (re + im); });
    case First::re_alpha:  // single numbers beside whole registers get the finished product
        return add([](auto i, auto b, auto re, auto im) { return i.whole ? keep(b + re) + im : b + (re + im); });
    case First::im_alpha: return add([](auto, auto b, auto re, auto im) { return (b + im) + re; });
    case First::re_x:
        // The first and the last part of y, which no aligned register covers, get the finished product.
        const T first = x[0] * alpha + y[0], last = x[n - 1] * alpha + y[n - 1];
        const Pack<T> by_re = all(alpha), by_im = all(T(-alpha.im, alpha.re));
        each(n, 1, y, 1, [&](auto i, auto j) {
            const auto a = i.load(x).v;
            j.store(y, {(j.load(y).v + spread<0>(a) * by_re.v) + spread<1>(a) * by_im.v});
        });
        y[0].re = first.re;
        y[n - 1].im = last.im;
    }
}
} // namespace

#define REAL(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpy, axpy<T>)
ZQR_SD(REAL)

#define COMPLEX(l, T, last)                                                                                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpy_yfo, complex_axpy<T, true, usual>)                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##axpy_a_yfo, complex_axpy<T, false, usual>)                                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##axpy, Entry<complex_axpy<T, true, usual>, complex_axpy<T, true, last>>::call) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##axpy_a, Entry<complex_axpy<T, false, usual>, complex_axpy<T, false, last>>::call)
COMPLEX(c, Cx<float>, usual)
COMPLEX(z, Cx<double>, second)
ZQR_EXPORT_AS(zqr_blas_r7v_xzaxpy_wqe, complex_axpy<Cx<double>, true, second>)
ZQR_EXPORT_AS(zqr_blas_r7v_zaxpy_a_wqe, complex_axpy<Cx<double>, false, second>)

} // namespace zqr::blas
