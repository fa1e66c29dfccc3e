// Triangles of a few unknowns with many right-hand sides, which fill the lanes of the registers: every option and
// precision takes the same steps then.
#pragma once

#include "blas/level1/level1.h"
#include "blas/level3/trsm.h"
#include "trans/tiles.h"
#include <type_traits>

namespace zqr::blas {

template <class T> constexpr int parts = is_complex<T> ? 2 : 1;
template <int n> constexpr std::integral_constant<int, n> number;

// A copy of a number whose parts fill 8 bytes each, so that a single load spreads them over a register.
template <class T> struct Twice {
    Real<T> part[parts<T>][8 / sizeof(Real<T>)];

    Twice() = default;
    ZQR_INLINE explicit Twice(const T* p)
    {
        if constexpr (sizeof part == 16) {
            // In a register: g++ 12.2 would read ahead, past the end of a matrix.
            Vector<T> t = load1(p).v;
            if constexpr (sizeof t[0] == 4) t = __builtin_shufflevector(t, t, 0, 0, 1, 1);
            memcpy(part, &t, 16);
        } else for (T& t : part[0]) t = *p;
    }
};

// A number that multiplies whole registers: each of its parts in all lanes.
template <class T> struct Factor {
    Vector<T> part[parts<T>];

    ZQR_INLINE explicit Factor(const Twice<T>* p)
    {
        for (int i = 0; i < parts<T>; i++) {
            const double d = load8(p->part[i]);
            part[i] = (Vector<T>)Doubles{d, d};
        }
    }

    ZQR_INLINE explicit Factor(const T* p)
    {
        if constexpr (sizeof(T) == 16) {
            for (int i = 0; i < 2; i++) part[i] = gather(&p->re + i, 0).v;
        } else {
            const Vector<T> t = gather(p, 0).v;
            if constexpr (is_complex<T>) part[0] = spread<0>(t), part[1] = spread<1>(t);
            else part[0] = t;
        }
    }
};

// An unknown of as many right-hand sides as the registers hold sums for. Complex numbers (re, im) stand beside
// (-im, re), which the imaginary part of a factor multiplies, or beside (im, -re) where factors are conjugated.
template <class T> struct Unknown {
    static constexpr int vectors = 4, width = vectors * Pack<T>::size;
    Vector<T> part[parts<T>][vectors];

    static Vector<T> signs(bool conjugated)
    {
        if constexpr (is_complex<T>) return all(conjugated ? T(0, -0.0) : T(-0.0, 0)).v;
        else return Vector<T>{};
    }
    ZQR_INLINE void set(int v, Vector<T> t, Vector<T> signs)
    {
        part[0][v] = t;
        if constexpr (is_complex<T>) part[1][v] = flip(exchange<sizeof(T) / 8>(t), signs);
    }
    ZQR_INLINE Vector<T> times(const Factor<T>& f, int v) const
    {
        Vector<T> t = part[0][v] * f.part[0];
        if constexpr (is_complex<T>) t += part[1][v] * f.part[1];
        return t;
    }
};

// Larger triangles are cut.
template <class T> constexpr int most_unknowns = is_complex<T> ? 32 : 64;

// What products and solves share: a small triangle, its unknowns, and sums of their products.
template <class T, bool left> struct TriangularTile {
    static constexpr int most = most_unknowns<T>;

    const TriangularSystem<T>& s;
    const int order = s.order();
    const bool forward = s.forward(), conjugated = s.op == Op::adjoint;
    const Vector<T> signs = Unknown<T>::signs(conjugated);
    alignas(64) Unknown<T> x[most];
    Twice<T> factors[most * (most + 1) / 2];  // arranged in the order of use

    explicit TriangularTile(const TriangularSystem<T>& s) : s(s) {}

    // What multiplies unknowns beside the factors of A, which they conjugate.
    T own_factor(T t) const { return conjugated ? conj(t) : t; }
    ZQR_INLINE Vector<T> product(const Factor<T>& f, Vector<T> t) const
    {
        Unknown<T> u;
        u.set(0, t, signs);
        return u.times(f, 0);
    }

    // sum += the terms of result i with `count` unknowns, `step` apart; `next` is the next arranged factor.
    template <int vectors, bool arranged, bool minus = false>
    ZQR_INLINE void add(Vector<T>* sum, const Twice<T>*& next, int i, int k, int count, int step) const
    {
#pragma GCC unroll 2
        for (; count > 0; count--, k += step) {
            const Factor<T> f = arranged ? Factor<T>(next++) : Factor<T>(place(i, k));
            for (int v = 0; v < vectors; v++) {
                if (minus) sum[v] -= x[k].times(f, v);
                else sum[v] += x[k].times(f, v);
            }
        }
    }
    void copy(Twice<T>*& next, int i, int k, int count, int step) const
    {
        for (; count > 0; count--, k += step) *next++ = Twice<T>(place(i, k));
    }

private:
    ZQR_INLINE const T* place(int i, int k) const { return left ? s.place(i, k) : s.place(k, i); }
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
    const bool arranged = sides > (is_complex<T> ? 2 : 4) * width;  // else A is read where it stands
    if (arranged) tile.arrange();
    // `whole` is a constant, so that most copies are short straight runs; `rest` more follow.
    const auto run = [&](int i, auto used, auto whole, auto rest) ZQR_LAMBDA {
        const auto for_each = [&](auto move) ZQR_LAMBDA {
            T* b = s.b + (left ? i * ldb : i);
            const auto take = [&](int k, auto rows) ZQR_LAMBDA {
                const auto step = [&](auto at) ZQR_LAMBDA {
                    move(at, rows, tile.x + k, b + k * (left ? 1 : ldb));
                };
                sweep<T>(whole, 0, step);
                sweep<T>(rest, 0, [&](auto at) ZQR_LAMBDA { step(decltype(at){at.i + whole}); });
            };
            constexpr int together = left ? Pack<T>::size : 1;
            int k = 0;
            for (; k + together <= tile.order; k += together) take(k, number<together>);
            for (; k < tile.order; k++) take(k, number<1>);
        };
        for_each([&](auto at, auto rows, Unknown<T>* x, const T* b) {
            if (!left) return at.store((T*)x, at.load(b));
            const auto t = load_rows<rows>(at, b, ldb);
            for (int r = 0; r < rows; r++) at.store((T*)&x[r], t.row[r]);
        });
        arranged ? tile.template run<used, true>() : tile.template run<used, false>();
        for_each([&](auto at, auto rows, const Unknown<T>* x, T* b) {
            if (!left) return at.store(b, at.load((const T*)x));
            trans::Tile<T, rows> t;
            for (int r = 0; r < rows; r++) t.row[r] = at.load((const T*)&x[r]);
            store_rows(at, b, ldb, t);
        });
    };
    int i = 0;
    for (; i + width <= sides; i += width) run(i, number<vectors>, number<width>, number<0>);
    const int rest = sides - i;
    if (rest == 0) return;
    if (rest == half) return run(i, number<vectors / 2>, number<half>, number<0>);
    memset(tile.x, 0, tile.order * sizeof *tile.x);
    rest > half ? run(i, number<vectors>, number<half>, rest - half) : run(i, number<vectors / 2>, number<0>, rest);
}

// Up to four unknowns on the left of A stay in registers. Calls step(x, f) with the unknowns in the order in which they
// are solved; f[i][k] is the factor of unknown k in equation i, f[i][i] what `diagonal` makes of it.
constexpr int most_in_registers = 4;
template <int order = most_in_registers, class T, class Diagonal, class Step>
void in_registers(const TriangularSystem<T>& s, Diagonal diagonal, Step step)
{
    if constexpr (order > 1)
        if (s.order() < order) return in_registers<order - 1>(s, diagonal, step);
    const auto place = [&](int i) { return s.forward() ? i : order - 1 - i; };
    T* b[order];
    By<T> f[order][order];
    for (int i = 0; i < order; i++) {
        b[i] = s.b + place(i) * s.ldb;
        for (int k = 0; k < i; k++) f[i][k] = s.factor(place(k), place(i));
        f[i][i] = s.unit ? T(1) : diagonal(s.factor(place(i), place(i)));
    }
    sweep<T>(s.m, 0, [&](auto at) ZQR_LAMBDA {
        Pack<T> x[order];
        for (int i = 0; i < order; i++) x[i] = at.load(b[i]);
        step(x, f);
        for (int i = 0; i < order; i++) at.store(b[i], x[i]);
    });
}

} // namespace zqr::blas
