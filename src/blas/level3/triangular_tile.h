// Triangles of a few unknowns with many right-hand sides, which fill the lanes of the registers: every option and
// precision takes the same steps then.
#pragma once

#include "blas/level3/trsm.h"
#include "common/simd.h"
#include "trans/tiles.h"
#include <type_traits>

namespace zqr::blas {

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

// Neighbouring rows of B, each a register with its numbers in the columns of `at`. Squares are turned in the registers.
template <int rows, class T, bool whole>
ZQR_INLINE trans::Tile<T, rows> load_rows(At<T, whole> at, const T* b, int ldb)
{
    if constexpr (whole && rows == Pack<T>::size) return transposed(trans::TileAt<T, rows>{}.load(b + at.i * ldb, ldb));
    trans::Tile<T, rows> x;
    for (int r = 0; r < rows; r++) x.row[r] = at.load(b + r, ldb);
    return x;
}
template <int rows, class T, bool whole>
ZQR_INLINE void store_rows(At<T, whole> at, T* b, int ldb, const trans::Tile<T, rows>& x)
{
    if constexpr (whole && rows == Pack<T>::size)
        return trans::TileAt<T, rows>{}.store(b + at.i * ldb, ldb, transposed(x));
    for (int r = 0; r < rows; r++) at.store(b + r, ldb, x.row[r]);
}

// Runs a tile on all right-hand sides, as many at a time as its unknowns hold, the last ones half as many.
template <bool left, class T, class Tile> void run_tiles(const TriangularSystem<T>& s, Tile& tile)
{
    constexpr int vectors = Unknown<T>::vectors, width = Unknown<T>::width, half = width / 2;
    const int sides = s.right_hand_sides(), ldb = s.ldb;
    // `count` is a constant for whole tiles: their copies are short straight runs then.
    const auto run = [&](int i, auto used, auto count) __attribute__((always_inline)) {
        const auto for_each = [&](auto move) __attribute__((always_inline)) {
            T* b = s.b + (left ? i * ldb : i);
            const auto take = [&](int k, auto rows) __attribute__((always_inline)) {
                sweep<T>(count, 0, [&](auto at) __attribute__((always_inline)) {
                    move(at, rows, tile.x + k, b + k * (left ? 1 : ldb));
                });
            };
            constexpr int together = left ? Pack<T>::size : 1;
            int k = 0;
            for (; k + together <= tile.order; k += together) take(k, std::integral_constant<int, together>());
            for (; k < tile.order; k++) take(k, std::integral_constant<int, 1>());
        };
        for_each([&](auto at, auto rows, Unknown<T>* x, const T* b) {
            if (!left) return at.store((T*)x, at.load(b));
            const auto t = load_rows<rows>(at, b, ldb);
            for (int r = 0; r < rows; r++) at.store((T*)&x[r], t.row[r]);
        });
        tile.template run<used>();
        for_each([&](auto at, auto rows, const Unknown<T>* x, T* b) {
            if (!left) return at.store(b, at.load((const T*)x));
            trans::Tile<T, rows> t;
            for (int r = 0; r < rows; r++) t.row[r] = at.load((const T*)&x[r]);
            store_rows(at, b, ldb, t);
        });
    };
    constexpr std::integral_constant<int, vectors> all;
    constexpr std::integral_constant<int, vectors / 2> few;
    int i = 0;
    for (; i + width <= sides; i += width) run(i, all, std::integral_constant<int, width>());
    if (i + half <= sides) run(i, few, std::integral_constant<int, half>()), i += half;
    if (i == sides) return;
    memset(tile.x, 0, tile.order * sizeof *tile.x);
    run(i, few, sides - i);
}

} // namespace zqr::blas
