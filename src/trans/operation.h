// What the letters of matrix copies ask for, and what becomes of an element on its way.
#pragma once

#include "common/op.h"
#include "common/simd.h"

namespace zqr::trans {

constexpr Op unknown{-1};

template <class T> Op operation(char letter)
{
    if (is(&letter, 'R')) return is_complex<T> ? Op::conjugated : Op::plain;
    return is(&letter, 'N') || is(&letter, 'T') || is(&letter, 'C') ? op<T>(&letter) : unknown;
}

// alpha * x or alpha * conj(x)
template <class T, bool conjugated> struct Scaled {
    Pack<T> alpha;

    explicit Scaled(T a) : alpha(all(a)) {}
    ZQR_INLINE Pack<T> operator()(Pack<T> x) const { return conj(x, conjugated) * alpha; }
};

template <class T, bool conjugated> struct Unscaled {
    ZQR_INLINE Pack<T> operator()(Pack<T> x) const { return zqr::conjugate(x, conjugated); }
};

// Matrices of m lines are as many columns to one who counts by columns.
template <class Call> void by_ordering(char ordering, size_t rows, size_t columns, Call call)
{
    if (is(&ordering, 'R')) call(rows, columns);
    else if (is(&ordering, 'C')) call(columns, rows);
}

} // namespace zqr::trans
