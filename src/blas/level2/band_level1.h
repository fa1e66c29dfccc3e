// Complex triangular band matrices by one vector routine per column.
#pragma once

#include "blas/level2/triangular.h"
#include <zqr/blas.h>

namespace zqr {

// No number is written in two parts and read as one, which would cost a dozen cycles.
#define VECTORS(l, T)                                                                                      \
    inline void add_multiple(int n, Pack<T> factor, const T* a, T* x, int inc)                             \
    {                                                                                                      \
        const int one = 1;                                                                                 \
        T alpha;                                                                                           \
        store1(&alpha, factor);                                                                            \
        zqr_blas_r7v_##l##axpy_a(&n, &alpha, a, &one, x, &inc);                                            \
    }                                                                                                      \
    inline Pack<T> dot_product(int n, bool conjugate, const T* a, const T* x, int inc)                     \
    {                                                                                                      \
        const int one = 1;                                                                                 \
        T result;                                                                                          \
        (conjugate ? zqr_blas_r7v_x##l##dotc : zqr_blas_r7v_x##l##dotu)(&result, &n, a, &one, x, &inc);    \
        return {Pack<T>::Vector{result.re, result.im}};                                                     \
    }
ZQR_CZ(VECTORS)
#undef VECTORS

// Calls step(&x(j), &A(j, j), length, a, run) for each column j: a and run are what stands beside the diagonal and the
// elements of x that belong to it, at their lowest address.
template <class T, class Step>
void by_columns(bool upper, bool forward, int n, int k, Full<const T> column, T* x, int inc, Step step)
{
    for (int i = 0; i < n; i++) {
        const int j = forward ? i : n - 1 - i;
        const auto [from, to] = beside(upper, j, n, k);
        step(x + j * inc, column(j) + j, to - from, column(j) + from, x + (inc > 0 ? from : to - 1) * inc);
    }
}

} // namespace zqr
