// Dot products on the way of matrix-vector products
#pragma once

#include "common/simd.h"

namespace zqr::sparse {

// t + the real part of x y, unconjugated: in as many sums as a register has real numbers, complex ones one by one.
template <class T> ZQR_INLINE Real<T> add_dot(int n, const T* x, const T* y, Real<T> t)
{
    if constexpr (is_complex<T>) {
        for (int i = 0; i < n; i++) t += x[i].re * y[i].re - x[i].im * y[i].im;
        return t;
    } else {
        Pack<T> sum = load1(&t);
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA { sum += at.load(y) * at.load(x); }, sum);
        return sum.first();
    }
}

} // namespace zqr::sparse
