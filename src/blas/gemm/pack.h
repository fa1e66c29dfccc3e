// Packed panels: the operands of a product in the order in which the kernels read them.
//
// A panel is cut into slices of `width` lines, a line being a row of op(A) or a column of op(B), and runs
// along the steps of the inner dimension, filled up with zeros to a multiple of `granule`. A slice holds
// one step after the other, or pairs of them: then a line's two numbers stand side by side (`unit` 2).
#pragma once

#include "common/op.h"

namespace zqr::blas {

// The register tile that a kernel set computes at a time, and its granule. The second set serves processors with
// SSE4.1.
template <class T, bool second> struct GemmTile {
    static constexpr int rows = 16 / sizeof(Real<T>);
    static constexpr int columns = second && !is_complex<T> ? 4 : 2;
    static constexpr int granule = columns;
    static constexpr int unit = second || is_complex<T> ? 1 : 2;
};

// Stores a number of a step: as it is, or `split`: the real parts of all lines, then their imaginary parts.
template <bool split, int width, class T> ZQR_INLINE void put(T* step, int place, T t)
{
    if constexpr (split) {
        auto parts = (Real<T>*)step;
        parts[place] = t.re;
        parts[width + place] = t.im;
    } else step[place] = t;
}

// Packs `slices` neighbouring slices, each of `lines` lines. `across`: neighbours in memory belong to one
// step, not to one line.
template <int width, int slices, int unit, bool split, bool across, class T, class Value>
ZQR_INLINE void pack_slices(int lines, int k, int padded, const T* src, int ld, T* dst, int stride, Value value)
{
    const auto steps = [&](int p, bool whole) __attribute__((always_inline)) {
#pragma GCC unroll 16
        for (int s = 0; s < slices; s++) {
            T read[width * unit];  // all before the first is written, for the compiler's vectors
#pragma GCC unroll 8
            for (int x = 0; x < width * unit; x++) {
                const int line = x / unit, step = p + x % unit;
                const bool there = whole || (line < lines && step < k);
                const int at = s * width + line;
                read[x] = there ? value(src[across ? at + step * ld : at * ld + step]) : T(0);
            }
#pragma GCC unroll 8
            for (int x = 0; x < width * unit; x++) put<split, width>(dst + s * stride + width * p, x, read[x]);
        }
    };
    int p = 0;
    if (lines == width)
        for (; p + unit <= k; p += unit) {
            // Each step or line reads another page: fetch what the pass after next will want.
            if (slices > 1)
                for (int u = 0; u < unit; u++) __builtin_prefetch(src + 2 * slices * width + (p + u) * ld);
            if (!across && p % (64 / (int)sizeof(T)) == 0)
                for (int x = 0; x < width; x++) __builtin_prefetch(src + (2 * width + x) * ld + p);
            steps(p, true);
        }
    for (; p < padded; p += unit) steps(p, false);
}

// Packs a panel of n lines; the last slice is `least` wide if that is enough for it.
template <int width, int least, int unit, int granule, bool split, bool across, class T, class Value>
void pack(int n, int k, const T* src, int ld, T* dst, int stride, Value value)
{
    if (k <= 0) return;
    const int padded = (k + granule - 1) / granule * granule, line = across ? 1 : ld;
    constexpr int slices = across ? 64 / (width * sizeof(T)) : 1;  // whole cache lines of the source
    for (; n >= slices * width; n -= slices * width, src += slices * width * line, dst += slices * stride)
        pack_slices<width, slices, unit, split, across>(width, k, padded, src, ld, dst, stride, value);
    for (; n > least; n -= width, src += width * line, dst += stride)
        pack_slices<width, 1, unit, split, across>(n < width ? n : width, k, padded, src, ld, dst, stride, value);
    if (n > 0) pack_slices<least, 1, unit, split, across>(n, k, padded, src, ld, dst, stride, value);
}

// Packs alpha op(A), m rows by k steps.
template <class T, bool second, Op op>
void pack_a(int m, int k, const T* a, int lda, T* dst, int stride, T alpha)
{
    using Tile = GemmTile<T, second>;
    pack<Tile::rows, Tile::rows, Tile::unit, Tile::granule, is_complex<T>, op == Op::plain>(m, k, a, lda, dst, stride,
        [=](T t) __attribute__((always_inline)) { return alpha * (op == Op::adjoint ? conj(t) : t); });
}

// Packs op(B), k steps by n columns.
template <class T, bool second, Op op>
void pack_b(int k, int n, const T* b, int ldb, T* dst, int stride)
{
    using Tile = GemmTile<T, second>;
    pack<Tile::columns, Tile::columns / 2, Tile::unit, Tile::granule, false, op != Op::plain>(n, k, b, ldb, dst, stride,
        [](T t) __attribute__((always_inline)) { return op == Op::adjoint ? conj(t) : t; });
}

} // namespace zqr::blas
