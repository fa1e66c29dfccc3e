// Triangles of a few unknowns with many right-hand sides, which fill the lanes of the registers: every option and
// precision takes the same steps then.
#pragma once

#include "blas/level3/trsm.h"
#include "common/simd.h"
#include <type_traits>

namespace zqr::blas {

template <class T> using Vector = typename Pack<T>::Vector;

// A vector full of the 8 bytes at p.
template <class Vector> ZQR_INLINE Vector repeat8(const void* p)
{
    const double d = load8(p);
    return (Vector)Doubles{d, d};
}

// Complex numbers are multiplied by (re, re) and, with their parts exchanged, by (-im, im).
template <class T> constexpr int parts = is_complex<T> ? 2 : 1;

template <class T> struct Factor {
    struct Loaded { Vector<T> part[parts<T>]; };
    Real<T> part[parts<T>][std::is_same_v<T, double> ? 1 : 2];

    void set(T t)
    {
        if constexpr (is_complex<T>) part[0][0] = part[0][1] = t.re, part[1][0] = -t.im, part[1][1] = t.im;
        else for (T& p : part[0]) p = t;
    }
    ZQR_INLINE Loaded load() const
    {
        Loaded f;
        for (int i = 0; i < parts<T>; i++)
            f.part[i] = sizeof *part == 16 ? zqr::load(part[i]).v : repeat8<Vector<T>>(part[i]);
        return f;
    }
};

// An unknown of as many right-hand sides as the registers hold sums for.
template <class T> struct Unknown {
    static constexpr int vectors = 4, width = vectors * Pack<T>::size;
    Vector<T> part[parts<T>][vectors];

    ZQR_INLINE void set(int v, Vector<T> t)
    {
        part[0][v] = t;
        if constexpr (is_complex<T>) part[1][v] = exchange<sizeof(T) / 8>(t);
    }
    ZQR_INLINE Vector<T> times(const typename Factor<T>::Loaded& f, int v) const
    {
        Vector<T> t = part[0][v] * f.part[0];
        if constexpr (is_complex<T>) t += part[1][v] * f.part[1];
        return t;
    }
};

// Runs a tile on all right-hand sides, as many at a time as its unknowns hold.
template <bool left, class T, class Tile> void run_tiles(const TriangularSystem<T>& s, Tile& tile)
{
    constexpr int width = Unknown<T>::width;
    const int sides = s.right_hand_sides(), ldb = s.ldb;
    // `count` is a constant for whole tiles: their copies are short straight runs then.
    const auto run = [&](int i, auto count) __attribute__((always_inline)) {
        const auto for_each = [&](auto move) __attribute__((always_inline)) {
            T* b = s.b + (left ? i * ldb : i);
            for (int k = 0; k < tile.order; k++, b += left ? 1 : ldb)
                sweep<T>(count, 0, [&](auto at) __attribute__((always_inline)) { move(at, (T*)&tile.x[k], b); });
        };
        for_each([&](auto at, T* x, const T* b) { at.store(x, left ? at.load(b, ldb) : at.load(b)); });
        tile.run();
        for_each([&](auto at, const T* x, T* b) { left ? at.store(b, ldb, at.load(x)) : at.store(b, at.load(x)); });
    };
    int i = 0;
    for (; i + width <= sides; i += width) run(i, std::integral_constant<int, width>());
    if (i == sides) return;
    memset(tile.x, 0, tile.order * sizeof *tile.x);
    run(i, sides - i);
}

} // namespace zqr::blas
