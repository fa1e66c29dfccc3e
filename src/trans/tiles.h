// Matrices walked in square tiles that fit into registers: transposing one costs little more than copying it.
#pragma once

#include "common/simd.h"
#include <algorithm>
#include <xmmintrin.h>

namespace zqr::trans {

template <class T, int size> struct Tile {
    Pack<T> row[size];

    // Each register becomes f(register).
    template <class F> ZQR_INLINE friend Tile apply(const F& f, Tile t)
    {
        for (auto& row : t.row) row = f(row);
        return t;
    }
    ZQR_INLINE friend Tile operator+(Tile a, const Tile& b)
    {
        for (int r = 0; r < size; r++) a.row[r] += b.row[r];
        return a;
    }
    ZQR_INLINE friend Tile transposed(const Tile& t)
    {
        if constexpr (size == 1) return t;
        else if constexpr (size == 2) {
            const auto a = (Doubles)t.row[0].v, b = (Doubles)t.row[1].v;
            using V = typename Pack<T>::Vector;
            return {{{(V)__builtin_shufflevector(a, b, 0, 2)}, {(V)__builtin_shufflevector(a, b, 1, 3)}}};
        } else {
            Tile r = t;
            _MM_TRANSPOSE4_PS(r.row[0].v, r.row[1].v, r.row[2].v, r.row[3].v);
            return r;
        }
    }
};

// The tile with element (i, j) in its corner, or with size 1 that element alone.
template <class T, int tile_size> struct TileAt {
    static constexpr int size = tile_size;
    size_t i, j;

    ZQR_INLINE Tile<T, size> load(const T* p, size_t ld) const
    {
        Tile<T, size> t;
        for (int r = 0; r < size; r++) t.row[r] = size > 1 ? zqr::load(p + (i + r) * ld + j) : load1(p + i * ld + j);
        return t;
    }
    ZQR_INLINE void store(T* p, size_t ld, const Tile<T, size>& t) const
    {
        for (int r = 0; r < size; r++)
            size > 1 ? zqr::store(p + (i + r) * ld + j, t.row[r]) : store1(p + i * ld + j, t.row[r]);
    }
    // Its mirror image, in the same or another matrix.
    ZQR_INLINE TileAt mirrored() const { return {j, i}; }
};

// Elements in a cache line
template <class T> constexpr size_t block = 64 / sizeof(T);

// Calls step(tile, x, y) for the tiles of a, m lines of n elements: x is where one begins, y where its mirror image in
// b does. Strips of a as wide as a cache line are taken from the first line to the last; what is left of the columns is
// one more strip, since several would each read all cache lines again. If m or n is no multiple of the size, the last
// tiles overlap those before them.
template <size_t size, int wide = 4, class T, class U, class Step>
ZQR_INLINE void turn_tiles(size_t m, size_t n, T* a, size_t lda, U* b, size_t ldb, Step step)
{
    const auto strip = [=](auto tiles, size_t j, size_t last) ZQR_LAMBDA {
        const auto across = [=](auto high, size_t i) ZQR_LAMBDA {
            unroll<tiles>([&](auto column) ZQR_LAMBDA {
                unroll<high>([&](auto line) ZQR_LAMBDA {
                    const size_t k = i + line * size, l = column + 1 < tiles ? j + column * size : last;
                    step(TileAt<std::remove_const_t<T>, size>{}, a + k * lda + l, b + l * ldb + k);
                });
            });
        };
        constexpr int high = size == 1 && tiles > 1 ? 2 : 1;  // long lines of b prefer two elements at a time
        size_t i = 0;
        for (; i + high * size <= m; i += high * size) across(std::integral_constant<int, high>(), i);
        if (i < m) across(std::integral_constant<int, 1>(), m - size);
    };
    size_t j = 0;
    for (; j + wide * size <= n; j += wide * size) strip(std::integral_constant<int, wide>(), j, j + (wide - 1) * size);
    const int rest = (n - j + size - 1) / size;
    unroll<wide>([&](auto k) ZQR_LAMBDA {
        if (rest == k + 1) strip(std::integral_constant<int, k + 1>(), j, n - size);
    });
}

} // namespace zqr::trans
