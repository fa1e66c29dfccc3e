// Triangular band matrices with k diagonals beside the main one.
#pragma once

#include "blas/level2/triangular.h"
#include <zqr/blas.h>

namespace zqr::blas {

// The rows that column j has beside its diagonal.
struct Range { int from, to; };
ZQR_INLINE Range beside(bool upper, int j, int n, int k)
{
    return upper ? Range{std::max(j - k, 0), j} : Range{j + 1, std::min(j + k + 1, n)};
}

// What callers pass. A band is a full matrix with a leading dimension smaller by one; x moves to its first element.
template <class T, void (*run)(const Options& how, int n, int k, Full<const T> column, T* x, int inc)>
void on_band(const char* uplo, const char* trans, const char* diag, const int* order, const int* diagonals, const T* a,
    const int* lda, T* x, const int* incx)
{
    const int n = *order, k = *diagonals, inc = *incx;
    if (n < 1) return;
    const Options how(uplo, trans, diag);
    run(how, n, k, {how.upper ? a + k : a, *lda - 1}, start(x, n, inc), inc);
}

// ---- By one vector routine per column

// No number is written in two parts and read as one, which would cost a dozen cycles.
template <class T> void add_multiple(int n, Pack<T> factor, const T* a, T* x, int inc)
{
    const int one = 1;
    T alpha;
    store1(&alpha, factor);
    (sizeof(T) == 8 ? zqr_blas_r7v_caxpy_a : zqr_blas_r7v_zaxpy_a)(&n, &alpha, a, &one, x, &inc);
}
template <class T> Pack<T> dot_product(int n, bool conjugate, const T* a, const T* x, int inc)
{
    constexpr auto dotu = sizeof(T) == 8 ? zqr_blas_r7v_xcdotu : zqr_blas_r7v_xzdotu;
    constexpr auto dotc = sizeof(T) == 8 ? zqr_blas_r7v_xcdotc : zqr_blas_r7v_xzdotc;
    const int one = 1;
    T result;
    (conjugate ? dotc : dotu)(&result, &n, a, &one, x, &inc);
    return {typename Pack<T>::Vector{result.re, result.im}};
}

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

} // namespace zqr::blas
