// Small orders as constants. When every loop over a local matrix is unrolled, by `#pragma GCC unroll`, the matrix stays
// in registers: up to three times faster, as long as its elements are real.
#pragma once

#include "blas/level1/level1.h"

namespace zqr::lapack {

// Calls f<n>() for real T and 2 <= n <= most, else f<0>().
template <class T, int most, class F> ZQR_INLINE auto with_order(int n, F f)
{
    static_assert(most >= 5 && most <= 7);
    if constexpr (!is_complex<T>) switch (n) {
        case 2: return f.template operator()<2>();
        case 3: return f.template operator()<3>();
        case 4: return f.template operator()<4>();
        case 5: return f.template operator()<5>();
        case 6: return f.template operator()<(most >= 6 ? 6 : 0)>();
        case 7: return f.template operator()<(most >= 7 ? 7 : 0)>();
    }
    return f.template operator()<0>();
}

// Calls work(local) with a copy of the N by N matrix, whose leading dimension is N, and stores the copy.
template <int N, class T, class Work> ZQR_INLINE int in_registers(T* a, int lda, Work work)
{
    T local[N * N];
#pragma GCC unroll 8
    for (int j = 0; j < N; j++)
#pragma GCC unroll 8
        for (int i = 0; i < N; i++) local[i + j * N] = a[i + j * lda];
    const int result = work(local);
#pragma GCC unroll 8
    for (int j = 0; j < N; j++)
#pragma GCC unroll 8
        for (int i = 0; i < N; i++) a[i + j * lda] = local[i + j * N];
    return result;
}

// x += t y, or with sign -1 x -= t y, for n rows. N is the order where it is a constant, else 0.
template <int N, int sign, class T> ZQR_INLINE void add_multiple(int n, T* x, T t, const T* y)
{
    const auto add = [](auto a, auto b) { return sign > 0 ? a + b : a - b; };
    if constexpr (N > 0) {
#pragma GCC unroll 8
        for (int i = 0; i < n; i++) x[i] = add(x[i], y[i] * t);
    } else
        sweep<T>(n, 0, [&, by = blas::By<T>(t)](auto at) { at.store(x, add(at.load(x), by(at.load(y)))); });
}

} // namespace zqr::lapack
