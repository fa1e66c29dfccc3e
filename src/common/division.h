// Quotients, parts and magnitudes for templates that take real and complex numbers alike. There are four ways to divide
// complex numbers: their last bits, signs of zeros and speeds differ.
#pragma once

#include "common/simd.h"
#include <cmath>
#include <concepts>
#include <type_traits>

namespace zqr {

template <class R> ZQR_INLINE Wider<R> squared_modulus(Cx<R> q)
{
    const Wider<R> re = q.re, im = q.im;
    return re * re + im * im;
}

// x / q, both parts divided by |q|^2
template <std::floating_point R> ZQR_INLINE R quotient(R x, R q) { return x / q; }
template <class R> ZQR_INLINE Cx<R> quotient(Cx<R> x, R q) { return {x.re / q, x.im / q}; }
template <class R> ZQR_INLINE Cx<R> quotient(Cx<R> x, Cx<R> q)
{
    const Wider<R> a = x.re, b = x.im, re = q.re, im = q.im, square = squared_modulus(q);
    return {R((a * re + b * im) / square), R((b * re - a * im) / square)};
}

// x / q, both parts multiplied by 1 / |q|^2
template <class R> ZQR_INLINE Cx<R> quotient_by_reciprocal(Cx<R> x, Cx<R> q)
{
    const Wider<R> a = x.re, b = x.im, re = q.re, im = q.im, s = 1 / squared_modulus(q);
    return {R((a * re + b * im) * s), R((b * re - a * im) * s)};
}

// x / q, in double complex with one division: the extended format is slow at them.
template <class T> ZQR_INLINE T fast_quotient(T x, T q)
{
    if constexpr (sizeof(T) < 16) return quotient(x, q);
    else {
        T t = quotient_by_reciprocal(x, q);
        // Each part comes from its own x87 store. One load of both would have to wait for the two.
        asm("" : "+x"(t.re), "+x"(t.im));
        return t;
    }
}

// x / q in the precision of the operands; the smaller part of q is scaled by the larger one.
template <std::floating_point R> ZQR_INLINE R scaled_quotient(R x, R q) { return x / q; }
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
template <std::floating_point R> ZQR_INLINE R scaled_reciprocal(R q) { return 1 / q; }
template <class R> ZQR_INLINE Cx<R> scaled_reciprocal(Cx<R> q)
{
    if (std::abs(q.re) >= std::abs(q.im)) {
        const R r = q.im / q.re, d = q.re + q.im * r;
        return {1 / d, -r / d};
    }
    const R r = q.re / q.im, d = q.im + q.re * r;
    return {r / d, -1 / d};
}

template <std::floating_point R> ZQR_INLINE R real(R x) { return x; }
template <class R> ZQR_INLINE R real(Cx<R> x) { return x.re; }

// x with the real part r
template <std::floating_point R> ZQR_INLINE R with_real(R, R r) { return r; }
template <class R> ZQR_INLINE Cx<R> with_real(Cx<R> x, R r) { return {r, x.im}; }

// The absolute value, rounded once
template <std::floating_point R> ZQR_INLINE R modulus(R x) { return std::abs(x); }
template <class R> ZQR_INLINE R modulus(Cx<R> x) { return std::sqrt(squared_modulus(x)); }

// What pivots are compared by
template <std::floating_point R> ZQR_INLINE R magnitude(R x) { return std::abs(x); }
template <class R> ZQR_INLINE R magnitude(Cx<R> x) { return std::abs(x.re) + std::abs(x.im); }

} // namespace zqr
