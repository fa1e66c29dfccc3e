// Large triangles: small ones along the diagonal, and the strips beside them, which are general matrices.
#pragma once

#include "blas/blocks.h"
#include "blas/level2/triangular.h"

namespace zqr::blas {

// y := alpha op(A) x + beta y. The last argument is the length of trans.
template <class T>
using Gemv = void(const char* trans, const int* m, const int* n, const T* alpha, const T* a, const int* lda, const T* x,
    const int* incx, const T* beta, T* y, const int* incy, int);

// A segment of a vector, given by its first element and passed on by its lowest address.
template <class T> struct Segment {
    T* first;
    int inc;
    T* operator()(int from, int count) const { return first + (inc > 0 ? from : from + count - 1) * inc; }
};

// Calls diagonal(at, size) for each block of a triangle and adds alpha times its strip. The order is such that a strip
// of a product reads what no block has changed yet, a strip of a solve what is solved already.
template <class T, class Diagonal>
ZQR_INLINE void by_blocks(int size, const Options& how, bool solve, const char* trans, int n, T alpha, const T* a,
    int lda, const Segment<const T>& source, const Segment<T>& x, Gemv<T>* gemv, Diagonal diagonal)
{
    if (n <= size) return diagonal(0, n);  // preparing a walk takes half as long as a small triangle
    const T one = 1;
    const bool forward = (how.upper == how.plain) != solve, strip_first = how.plain != solve;
    blocks(n, size, forward, [&](Block b) {
        const int from = how.upper ? 0 : b.at + b.size, rows = how.upper ? b.at : n - from;
        const auto add_strip = [&] {
            if (rows == 0) return;
            const T* const in = how.plain ? source(b.at, b.size) : source(from, rows);
            T* const out = how.plain ? x(from, rows) : x(b.at, b.size);
            gemv(trans, &rows, &b.size, &alpha, a + from + b.at * lda, &lda, in, &source.inc, &one, out, &x.inc, 1);
        };
        if (strip_first) add_strip();
        diagonal(b.at, b.size);
        if (!strip_first) add_strip();
    });
}

} // namespace zqr::blas
