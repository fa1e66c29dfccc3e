// Division, parts and magnitudes for templates that take real and complex numbers alike.
#pragma once

#include "lapack/kernel.h"
#include <concepts>

namespace zqr::lapack {

template <std::floating_point R> ZQR_INLINE R quotient(R x, R q) { return x / q; }
template <class R> ZQR_INLINE Cx<R> quotient(Cx<R> x, R q) { return {x.re / q, x.im / q}; }
template <std::floating_point R> ZQR_INLINE R scaled_quotient(R x, R q) { return x / q; }
template <std::floating_point R> ZQR_INLINE R scaled_reciprocal(R q) { return 1 / q; }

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

template <std::floating_point R> ZQR_INLINE R real(R x) { return x; }
template <class R> ZQR_INLINE R real(Cx<R> x) { return x.re; }

// x with the real part r
template <std::floating_point R> ZQR_INLINE R with_real(R, R r) { return r; }
template <class R> ZQR_INLINE Cx<R> with_real(Cx<R> x, R r) { return {r, x.im}; }

// What pivots are compared by
template <std::floating_point R> ZQR_INLINE R magnitude(R x) { return std::abs(x); }
template <class R> ZQR_INLINE R magnitude(Cx<R> x) { return std::abs(x.re) + std::abs(x.im); }

} // namespace zqr::lapack
