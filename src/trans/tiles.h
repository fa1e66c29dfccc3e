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

// Squares as wide as a cache line: taken one after the other they use up each line at once, also when the lines of a
// column share a few places in the cache.
template <class T> constexpr size_t block = 64 / sizeof(T);

// Calls step(at) for the tiles of the block, or another square, at (i0, j0).
template <class T, size_t side = block<T>, class Step> ZQR_INLINE void for_block(size_t i0, size_t j0, Step step)
{
    constexpr int size = Pack<T>::size;
    for (size_t i = 0; i < side; i += size)
#pragma GCC unroll 4
        for (size_t j = 0; j < side; j += size) step(TileAt<T, size>{i0 + i, j0 + j});
}

// Calls step(at) for the tiles of m lines of n elements, block by block.
template <class T, class Step> void for_tiles(size_t m, size_t n, Step step)
{
    constexpr int size = Pack<T>::size;
    for (size_t i0 = 0; i0 < m; i0 += block<T>) {
        for (size_t j0 = 0; j0 < n; j0 += block<T>) {
            const size_t rows = std::min(block<T>, m - i0), columns = std::min(block<T>, n - j0);
            if (rows == block<T> && columns == block<T>) {
                for_block<T>(i0, j0, step);
                continue;
            }
            const size_t whole_rows = rows - rows % size, whole_columns = columns - columns % size;
            for (size_t i = 0; i < whole_rows; i += size)
                for (size_t j = 0; j < whole_columns; j += size) step(TileAt<T, size>{i0 + i, j0 + j});
            for (size_t i = 0; i < rows; i++)
                for (size_t j = i < whole_rows ? whole_columns : 0; j < columns; j++)
                    step(TileAt<T, 1>{i0 + i, j0 + j});
        }
    }
}

} // namespace zqr::trans
