// Matrices as callers pass them, and the factor beta of all products.
#pragma once

#include "blas/level1/level1.h"

namespace zqr::blas {

using zqr::load;
template <class T, class At> ZQR_INLINE Pack<T> load(At at, const T* x, int inc)
{
    return inc == 1 ? at.load(x) : at.load(x, inc);
}

// The columns of a matrix, each so placed that row i is its element i.
template <class T> struct Full {
    T* a;
    int lda;

    T* operator()(int j) const { return a + j * lda; }
};
template <class T> struct Packed {
    T* a;
    unsigned n;
    bool upper;

    T* operator()(unsigned j) const { return a + (upper ? j * (j + 1) / 2 : j * (2 * n - j - 1) / 2); }
};

// Left alone the processor reads several long columns a third slower than memory delivers one, and each begins late. So
// every line is asked for some time before its use; the distance is such that what waits stays within the first cache.
// `next` leads from a column to the one that is taken after it.
constexpr int long_column = 4096;
template <class T, bool whole, class A, int n>
ZQR_INLINE void fetch_ahead(At<T, whole> at, int rows, A* const (&a)[n], int next, int step = 1)
{
    constexpr int line = 64 / sizeof(A), distance = 12288 / n / sizeof(A);
    if (whole && __builtin_expect(rows >= long_column / (int)sizeof(A) && (at.i & (line - Pack<T>::size)) == 0, 0)) {
        const int i = at.i + distance, later = i < rows ? i * step : (i - rows) * step + next;
        for (int k = 0; k < n; k++) __builtin_prefetch(a[k] + later);
    }
}

// The n elements of y are one number: beta^n grows in as many lanes as a register has.
template <class T> void scale_repeatedly(int n, T beta, T* y)
{
    constexpr int lanes = Pack<T>::size;
    T product = *y;
    if (n >= lanes) {
        T lane[4] = {product, T(1), T(1), T(1)};
        for (int k = n / lanes; k > 0; k--) {
            for (T& t : lane) t = t * beta;
        }
        if (lanes == 4) product = (lane[0] * lane[2]) * (lane[1] * lane[3]);
        else product = lanes == 2 ? lane[0] * lane[1] : lane[0];
        n %= lanes;
    }
    for (; n > 0; n--) product = product * beta;
    *y = product;
}

// y := beta y, where a beta of 0 clears y without reading it. y is at its first element.
template <class T> ZQR_INLINE void scale(int n, T beta, T* y, int inc)
{
    if (beta == 1) return;
    if (beta == 0) {
        if (inc == 1) memset((void*)y, 0, n * sizeof(T));
        else for (int i = 0; i < n; i++) y[i * inc] = T(0);
    } else if (inc == 0) {
        scale_repeatedly(n, beta, y);
    } else {
        const Pack<T> b = all(beta);
        if (inc == 1) sweep<T>(n, 0, [&](auto at) { at.store(y, at.load(y) * b); });
        else for (int i = 0; i < n; i++) y[i * inc] = y[i * inc] * beta;
    }
}

// What every product begins with: x and y move to their first elements, beta is applied. Whether alpha asks for more.
template <class T>
ZQR_INLINE bool begin(T alpha, int lenx, const T*& x, int incx, T beta, int leny, T*& y, int incy)
{
    x = start(x, lenx, incx);
    y = start(y, leny, incy);
    scale(leny, beta, y, incy);
    return !(alpha == 0);
}

} // namespace zqr::blas
