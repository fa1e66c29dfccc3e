// A few unknowns, many right-hand sides. These fill the lanes of the registers, so that every option and precision
// takes the same steps. An unknown loses the terms of those solved before it, from the lowest index on: a real one term
// by term, a complex one their sum.
#include "blas/kernels/tile.h"
#include "blas/level3/trsm.h"
#include "common/simd.h"
#include <type_traits>

namespace zqr {
namespace {

template <class T> ZQR_INLINE T reciprocal(T d) { return 1 / d; }

// In the next wider format, where the square of no divisor overflows or vanishes. Infinite ones give NaN.
template <class Wide, class T> Cx<T> wide_reciprocal(Cx<T> d)
{
    const Wide re = d.re, im = d.im, s = re * re + im * im;
    return {T((re + 0 * im) / s), T((0 * re - im) / s)};
}
template <> Cx<float> reciprocal(Cx<float> d) { return wide_reciprocal<double>(d); }
template <> Cx<double> reciprocal(Cx<double> d) { return wide_reciprocal<long double>(d); }

template <class T> using Vector = typename Pack<T>::Vector;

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

template <class T> struct Tile {
    static constexpr int most = is_complex<T> ? 32 : 64;

    const int order;
    const bool forward, unit;
    alignas(64) Unknown<T> x[most];
    Factor<T> factors[most * (most + 1) / 2];  // in the order of use

    // Calls step(j, first, count) for each unknown j; the `count` ones from `first` on are solved then.
    template <class Step> ZQR_INLINE void substitute(Step step)
    {
        for (int solved = 0; solved < order; solved++) {
            const int j = forward ? solved : order - 1 - solved;
            step(j, forward ? 0 : j + 1, solved);
        }
    }

    explicit Tile(TriangularSystem<T> s) : order(s.order()), forward(s.forward()), unit(s.unit)
    {
        Factor<T>* f = factors;
        substitute([&](int j, int first, int count) {
            for (int k = first; k < first + count; k++) f++->set(-(s.left ? s.factor(j, k) : s.factor(k, j)));
            if (!unit) f++->set(reciprocal(s.factor(j, j)));
        });
    }

    __attribute__((noinline)) void solve()
    {
        constexpr int vectors = Unknown<T>::vectors;
        const Factor<T>* next = factors;
        substitute([&](int j, int first, int count) __attribute__((always_inline)) {
            Vector<T> sum[vectors];
            for (int v = 0; v < vectors; v++) sum[v] = is_complex<T> ? Vector<T>{} : x[j].part[0][v];
            const Unknown<T>* solved = x + first;
#pragma GCC unroll 4
            for (; count > 0; count--, solved++) {
                const auto f = next++->load();
                for (int v = 0; v < vectors; v++) sum[v] += solved->times(f, v);
            }
            for (int v = 0; v < vectors; v++) x[j].set(v, is_complex<T> ? x[j].part[0][v] + sum[v] : sum[v]);
            if (unit) return;
            const auto f = next++->load();
            for (int v = 0; v < vectors; v++) x[j].set(v, x[j].times(f, v));
        });
    }
};

template <class T, bool left> void solve_tiles(const TriangularSystem<T>& s)
{
    Tile<T> tile(s);
    constexpr int width = Unknown<T>::width;
    const int sides = s.right_hand_sides(), ldb = s.ldb;
    // `count` is a constant for whole tiles: their copies are short straight runs then.
    const auto solve = [&](int i, auto count) __attribute__((always_inline)) {
        const auto for_each = [&](auto move) __attribute__((always_inline)) {
            T* b = s.b + (left ? i * ldb : i);
            for (int k = 0; k < tile.order; k++, b += left ? 1 : ldb)
                sweep<T>(count, 0, [&](auto at) __attribute__((always_inline)) { move(at, (T*)&tile.x[k], b); });
        };
        for_each([&](auto at, T* x, const T* b) { at.store(x, left ? at.load(b, ldb) : at.load(b)); });
        tile.solve();
        for_each([&](auto at, const T* x, T* b) { left ? at.store(b, ldb, at.load(x)) : at.store(b, at.load(x)); });
    };
    int i = 0;
    for (; i + width <= sides; i += width) solve(i, std::integral_constant<int, width>());
    if (i == sides) return;
    memset(tile.x, 0, tile.order * sizeof *tile.x);
    solve(i, sides - i);
}
} // namespace

template <class T> void solve_small(const TriangularSystem<T>& s)
{
    s.by_blocks(Tile<T>::most, s.right_hand_sides(), s.left ? solve_tiles<T, true> : solve_tiles<T, false>);
}
#define INSTANCE(l, T) template void solve_small(const TriangularSystem<T>&);
ZQR_SDCZ(INSTANCE)

} // namespace zqr
