// Plane rotations of pairs of vectors, plain and modified.
#include "blas/level1/level1.h"

namespace zqr::blas {
namespace {

// x = c x + s y, y = c y - conj(s) x
template <class T>
void rot(const int* count, T* x, const int* xstep, T* y, const int* ystep, const Real<T>* cosine, const T* sine)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    const By<Real<T>> by_c(*cosine);
    const By<T> by_s(*sine), by_conj_s(conj(*sine));
    if (n < 1) return;
    x = start(x, n, incx), y = start(y, n, incy);
    each(n, incx, y, incy, [&](auto i, auto j) {
        const Pack<T> a = i.load(x), b = j.load(y);
        i.store(x, Pack<T>{by_c({a.v}).v} + by_s(b));
        j.store(y, Pack<T>{by_c({b.v}).v} - by_conj_s(a));
    });
}

// The same for complex vectors with a real s, calculated in the x87 format and rounded at the end. Only the inner
// part of long single precision vectors is calculated in registers.
template <class T>
void real_rot(const int* count, Cx<T>* x, const int* xstep, Cx<T>* y, const int* ystep, const T* cosine, const T* sine)
{
    const int n = *count;
    int incx = *xstep, incy = *ystep;
    const T c = *cosine, s = *sine;
    if (n < 1) return;

    int first = n, last = n;  // of the inner part
    if (sizeof(T) == 4 && incx == incy && (incx == 1 || incx == -1)) {
        incx = incy = 1;
        const int head = peel(y), inner = n - head, least = ((uintptr_t)x - (uintptr_t)y) % 16 ? 16 : 24;
        if (head >= 0 && inner > least) first = head, last = head + (inner - 1) / 2 * 2;
    }
    x = start(x, n, incx), y = start(y, n, incy);

    const auto in_x87 = [&](int from, int to) {
        const long double cw = c, sw = s;
        const auto rotate = [&](T& a, T& b) {
            const long double aw = a, bw = b;
            a = T(aw * cw + bw * sw);
            b = T(bw * cw - aw * sw);
        };
        for (int i = from; i < to; i++) {
            rotate(x[i * incx].re, y[i * incy].re);
            rotate(x[i * incx].im, y[i * incy].im);
        }
    };
    in_x87(0, first);
    if (const int inner = 2 * (last - first); inner > 0) {
        const int one = 1;
        rot(&inner, &x[first].re, &one, &y[first].re, &one, &c, &s);
    }
    in_x87(last, n);
}

// (x, y) = H (x, y), where the flag param[0] tells which entries of H are given.
template <class T> void rotm(const int* count, T* x, const int* xstep, T* y, const int* ystep, const T* param)
{
    const int n = *count, incx = *xstep, incy = *ystep;
    const T flag = param[0];
    if (n < 1 || flag == -2) return;
    x = start(x, n, incx), y = start(y, n, incy);
    const auto apply = [&](auto new_x, auto new_y) {
        each(n, incx, y, incy, [&](auto i, auto j) {
            const Pack<T> a = i.load(x), b = j.load(y);
            i.store(x, new_x(a, b));
            j.store(y, new_y(a, b));
        });
    };
    using P = Pack<T>;
    const P h11 = all(param[1]), h21 = all(param[2]), h12 = all(param[3]), h22 = all(param[4]);
    if (flag < 0)
        apply([&](P a, P b) { return a * h11 + b * h12; }, [&](P a, P b) { return a * h21 + b * h22; });
    else if (flag == 0)
        apply([&](P a, P b) { return a + b * h12; }, [&](P a, P b) { return a * h21 + b; });
    else
        apply([&](P a, P b) { return a * h11 + b; }, [&](P a, P b) { return b * h22 - a; });
}
} // namespace

#define ROT(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##rot, rot<T>)
ZQR_SDCZ(ROT)
ZQR_EXPORT_AS(zqr_blas_r7v_xcsrot, real_rot<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_xzdrot, real_rot<double>)

#define ROTM(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##rotm, rotm<T>)
ZQR_SD(ROTM)

} // namespace zqr::blas
