// What factorizations of compact batches share. No pivot is tested: a singular matrix ends as infinities and NaNs of
// its own lane.
#pragma once

#include "blas/compact/lanes.h"
#include "zqr/service.h"
#include <algorithm>
#include <cstdint>
#include <emmintrin.h>

namespace zqr::compact {

// Calls factor(a, group, lane) for each register of matrices; their format code tells how many stand together. The last
// group is full, whatever it holds.
template <class T, class Factor>
void factor_batch(int layout, int m, int n, Real<T>* a, int lda, int format, int count, Factor factor)
{
    const int lanes = lanes_of<T>(format - 181u, 0);
    if (!lanes || m < 1 || n < 1 || count < 1) return;
    const bool by_rows = layout != 102;
    const Batch<T> batch{a, lanes, lda, by_rows ? m : n, by_rows};
    for_registers<T>((count - 1) / lanes + 1, lanes, [&](int group, int lane) {
        factor(batch.template get<Vector<T>>(group, lane), group, lane);
    });
}

// Tells the size of a workspace of n elements of each matrix of a group, in a form that fits into a number.
template <class T> void report_size(int n, int format, Real<T>* work)
{
    constexpr int most = 0x7fffff80;  // converts to float and back
    const int lanes = lanes_of<T>(format - 181u, -1);
    const int size = std::clamp<int64_t>(int64_t(n) * lanes * (is_complex<T> ? 2 : 1), -most, most);
    if constexpr (sizeof *work == 4) *work = zqr_serv_int2f_ceil(&size);
    else *work = zqr_serv_int2d_ceil(&size);
}

// ---- Arithmetic of lanes

template <class V> ZQR_INLINE V larger(V a, V b) { return a > b ? a : b; }
template <class V> ZQR_INLINE V smaller(V a, V b) { return a < b ? a : b; }

template <class V> ZQR_INLINE V real(V a) { return a; }
template <class V> ZQR_INLINE V real(Cx<V> a) { return a.re; }
template <class V> ZQR_INLINE V with_real(V, V re) { return re; }
template <class V> ZQR_INLINE Cx<V> with_real(Cx<V> a, V re) { return {re, a.im}; }
template <class V> ZQR_INLINE V square(V a) { return a * a; }
template <class V> ZQR_INLINE V square(Cx<V> a) { return a.re * a.re + a.im * a.im; }

// In single precision an estimate and one step of Newton's; numbers too small for an estimate count as zeros.
ZQR_INLINE Vector<float> root(Vector<float> a)
{
    using V = Vector<float>;
    const V r = magnitude(a) >= 0x1p-126f ? (V)_mm_rsqrt_ps((__m128)a) : V{};
    const V t = a * r;
    return t * (r * t - 3) * -0.5f;
}
ZQR_INLINE Vector<double> root(Vector<double> a) { return (Vector<double>)_mm_sqrt_pd((__m128d)a); }

} // namespace zqr::compact
