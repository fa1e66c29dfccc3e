// Quotients that neither overflow nor vanish on the way.
#pragma once

#include "common/zqr.h"

namespace zqr {

template <class T> ZQR_INLINE T quotient(T x, T d) { return x / d; }

// Complex ones in the next wider format, which holds the square of every divisor.
template <class Wide, class T> ZQR_INLINE Cx<T> wide_quotient(Cx<T> x, Cx<T> d)
{
    const Wide xr = x.re, xi = x.im, dr = d.re, di = d.im, s = dr * dr + di * di;
    return {T((dr * xr + di * xi) / s), T((dr * xi - di * xr) / s)};
}
ZQR_INLINE Cx<float> quotient(Cx<float> x, Cx<float> d) { return wide_quotient<double>(x, d); }
ZQR_INLINE Cx<double> quotient(Cx<double> x, Cx<double> d) { return wide_quotient<long double>(x, d); }

} // namespace zqr
