// What the LAPACK kernels share: the core library's auxiliaries and four ways to divide complex numbers.
#pragma once

#include "common/simd.h"
#include <cmath>
#include <type_traits>

extern "C" {
// 'E': relative precision of one rounding, 'P': twice that, 'S': the smallest number with a finite reciprocal
float zqr_lapack_slamch(const char* which);
double zqr_lapack_dlamch(const char* which);

// Adds the squares of n magnitudes to scale^2 sum. An empty sum is scale 0, sum 1.
#define ZQR_LASSQ(l, T) \
    void zqr_lapack_##l##lassq(const int* n, const T* x, const int* incx, zqr::Real<T>* scale, zqr::Real<T>* sum);
ZQR_LASSQ(s, float) ZQR_LASSQ(d, double) ZQR_LASSQ(c, zqr::Cx<float>) ZQR_LASSQ(z, zqr::Cx<double>)
#undef ZQR_LASSQ
}

namespace zqr::lapack {

// Holds the square of every number, so that |q|^2 needs no scaling.
template <class R> using Wide = std::conditional_t<sizeof(R) == 4, double, long double>;

// x / q, both parts divided by |q|^2
template <class R> ZQR_INLINE Cx<R> quotient(Cx<R> x, Cx<R> q)
{
    const Wide<R> a = x.re, b = x.im, re = q.re, im = q.im, square = re * re + im * im;
    return {R((a * re + b * im) / square), R((b * re - a * im) / square)};
}

// x / q, both parts multiplied by 1 / |q|^2: one division, and other last bits
template <class R> ZQR_INLINE Cx<R> quotient_by_reciprocal(Cx<R> x, Cx<R> q)
{
    const Wide<R> a = x.re, b = x.im, re = q.re, im = q.im, s = 1 / (re * re + im * im);
    return {R((a * re + b * im) * s), R((b * re - a * im) * s)};
}

// x / q in the precision of the operands; the smaller part of q is scaled by the larger one.
template <class R> ZQR_INLINE Cx<R> scaled_quotient(Cx<R> x, Cx<R> q)
{
    if (std::abs(q.re) >= std::abs(q.im)) {
        const R r = q.im / q.re, d = q.re + q.im * r;
        return {(x.im * r + x.re) / d, (x.im - x.re * r) / d};
    }
    const R r = q.re / q.im, d = q.im + q.re * r;
    return {(x.re * r + x.im) / d, (x.im * r - x.re) / d};
}

// 1 / q likewise. The quotient above differs in the signs of zeros.
template <class R> ZQR_INLINE Cx<R> scaled_reciprocal(Cx<R> q)
{
    if (std::abs(q.re) >= std::abs(q.im)) {
        const R r = q.im / q.re, d = q.re + q.im * r;
        return {1 / d, -r / d};
    }
    const R r = q.re / q.im, d = q.im + q.re * r;
    return {r / d, -1 / d};
}

} // namespace zqr::lapack
