// What the letters of matrix copies ask for, and what becomes of an element on its way.
#pragma once

#include "common/simd.h"

namespace zqr::trans {

// In this order ten kernels add any two operands.
enum Operation { conjugate, plain, transpose, adjoint, unknown };

constexpr bool transposes(Operation op) { return op >= transpose; }
constexpr bool conjugates(Operation op) { return op == conjugate || op == adjoint; }

template <class T> Operation operation(char letter)
{
    switch (letter & ~0x20) {
    case 'R': return is_complex<T> ? conjugate : plain;
    case 'N': return plain;
    case 'T': return transpose;
    case 'C': return is_complex<T> ? adjoint : transpose;
    default: return unknown;
    }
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
