// A few unknowns, many right-hand sides. These fill the lanes of the registers, so that every option and precision
// takes the same steps. An unknown loses the terms of those solved before it, from the lowest index on: a real one term
// by term, a complex one their sum.
#include "blas/level3/triangular_tile.h"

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

    __attribute__((noinline)) void run()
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
    run_tiles<left>(s, tile);
}
} // namespace

template <class T> void solve_small(const TriangularSystem<T>& s)
{
    s.by_blocks(Tile<T>::most, s.right_hand_sides(), s.left ? solve_tiles<T, true> : solve_tiles<T, false>);
}
#define INSTANCE(l, T) template void solve_small(const TriangularSystem<T>&);
ZQR_SDCZ(INSTANCE)

} // namespace zqr
