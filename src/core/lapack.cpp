// LAPACK auxiliaries of the core library
#include "common/zqr.h"
#include <cmath>
#include <limits>

namespace zqr {
namespace {

// The relative precision of one rounding for 'E', twice that for 'P', the smallest number with a finite reciprocal for
// 'S'. Words count by their first letter.
template <class T> T machine_parameter(const char* which)
{
    using Limits = std::numeric_limits<T>;
    if (is(which, 'E')) return Limits::epsilon() / 2;
    if (is(which, 'P')) return Limits::epsilon();
    return is(which, 'S') ? Limits::min() : 0;
}

// scale^2 sum grows by the squares of n magnitudes. Their own sum needs no scaling: a wider format holds every square.
template <class T> void add_squares(const int* n, const T* x, const int* incx, Real<T>* scale, Real<T>* sum)
{
    using R = Real<T>;
    Wider<R> squares = 0;
    for (int i = 0; i < *n; i++) {
        const R* part = (const R*)(x + i * *incx);
        for (unsigned k = 0; k < sizeof(T) / sizeof(R); k++) squares += Wider<R>(part[k]) * part[k];
    }
    const R norm = std::sqrt(squares);
    if (norm == 0) return;
    // Equal ones have ratio 1 even when they are infinite.
    const auto ratio = [](R small, R large) { return small == large ? 1 : small / large; };
    if (norm > *scale) {
        const R r = ratio(*scale, norm);
        *sum = *sum * r * r + 1;
        *scale = norm;
    } else {
        const R r = ratio(norm, *scale);
        *sum += r * r;
    }
}

template <class R> R sum(const R* a, const R* b) { return *a + *b; }

// IEEE formats have no exponents too wide for square roots.
template <class R> void narrow(R*, R*) {}

template <class R>
void scale(const char*, const int*, const int*, const R* from, const R* to, const int* m, const int* n, R* a,
           const int* lda, int* info, int)
{
    for (int j = 0; j < *n; j++)
        for (int i = 0; i < *m; i++) a[i + j * *lda] = Wider<R>(a[i + j * *lda]) * *to / *from;
    *info = 0;
}

template <class R>
void copy(const char*, const int* m, const int* n, const R* a, const int* lda, R* b, const int* ldb, int)
{
    for (int j = 0; j < *n; j++)
        for (int i = 0; i < *m; i++) b[i + j * *ldb] = a[i + j * *lda];
}

// With x = sigma^2 - d(p)^2 for one of the poles, the equation is quadratic in x. Measured from the nearer pole,
// d - sigma does not cancel.
template <class R> void two_pole_root(const int* i, const R* d, const R* z, R* delta, const R* rho, R* sigma, R* work)
{
    using W = Wider<R>;
    const W apart = (W(d[1]) - d[0]) * (W(d[1]) + d[0]), first = W(*rho) * z[0] * z[0], second = W(*rho) * z[1] * z[1];
    int pole = 0;
    W x = 0;
    if (*i == 1) {
        const W b = apart + first + second, c = first * apart;
        x = 2 * c / (b + std::sqrt(std::abs(b * b - 4 * c)));
    }
    if (*i == 2 || x > apart / 2) {
        pole = 1;
        const W b = first + second - apart, c = second * apart, root = std::sqrt(b * b + 4 * c);
        if (*i == 2) x = b > 0 ? (b + root) / 2 : 2 * c / (root - b);
        else x = b > 0 ? -2 * c / (b + root) : (b - root) / 2;
    }
    const W shift = x / (d[pole] + std::sqrt(W(d[pole]) * d[pole] + x));
    *sigma = d[pole] + shift;
    for (int j = 0; j < 2; j++) {
        delta[j] = W(d[j]) - d[pole] - shift;
        work[j] = W(d[j]) + d[pole] + shift;
    }
}

// The constant rho came out of a cancellation: the value at 0 takes its place. Each step solves the equation for the
// two poles around the root that has the same value and first two derivatives.
template <class R>
void three_pole_root(const int*, const int* upper, const R*, const R* d, const R* z, const R* at_zero, R* tau,
                     int* info)
{
    using W = Wider<R>;
    const R *const left = d + (*upper != 0), *const right = left + 1;
    W low = *at_zero < 0 ? 0 : *left, high = *at_zero < 0 ? *right : 0, x = 0;
    *info = 0;
    for (int steps = 0; steps < 40; steps++) {
        W f = *at_zero, size = std::abs(f), f1 = 0, f2 = 0;  // f1 is the derivative, f2 half the second one
        for (int j = 0; j < 3; j++) {
            const W r = 1 / (d[j] - x), t = z[j] * r;
            f += t * x / d[j];
            size += std::abs(t * x / d[j]);
            f1 += t * r;
            f2 += t * r * r;
        }
        *tau = x;
        if (std::abs(f) <= 4 * std::numeric_limits<W>::epsilon() * size) return;
        (f < 0 ? low : high) = x;  // f rises
        const W p = *left - x, q = *right - x, a = (p + q) * f - p * q * f1, b = p * q * f;
        const W c = f - (p + q) * f1 + p * q * f2;
        const W root = std::sqrt(std::abs(a * a - 4 * b * c));
        W step = c == 0 ? b / a : a <= 0 ? (a - root) / (2 * c) : 2 * b / (a + root);
        if (!(f * step < 0)) step = -f / f1;
        *tau = x + step;
        if (std::abs(step) <= std::numeric_limits<R>::epsilon() / 4 * std::abs(x)) return;
        x = x + step > low && x + step < high ? x + step : (low + high) / 2;
    }
    *info = 1;
}

} // namespace

ZQR_EXPORT float zqr_lapack_slamch(const char* which) { return machine_parameter<float>(which); }
ZQR_EXPORT double zqr_lapack_dlamch(const char* which) { return machine_parameter<double>(which); }

#define SQUARES(l, T) ZQR_EXPORT_AS(zqr_lapack_##l##lassq, add_squares<T>)
ZQR_SDCZ(SQUARES)

#define AUXILIARIES(l, T)                            \
    ZQR_EXPORT_AS(zqr_lapack_##l##labad, narrow<T>)  \
    ZQR_EXPORT_AS(zqr_lapack_##l##lamc3, sum<T>)     \
    ZQR_EXPORT_AS(zqr_lapack_##l##lascl, scale<T>)   \
    ZQR_EXPORT_AS(zqr_lapack_##l##lacpy, copy<T>)    \
    ZQR_EXPORT_AS(zqr_lapack_##l##lasd5, two_pole_root<T>) \
    ZQR_EXPORT_AS(zqr_lapack_##l##laed6, three_pole_root<T>)
ZQR_SD(AUXILIARIES)

} // namespace zqr
