// A few unknowns, many right-hand sides. These fill the lanes of the registers, so that every option and precision
// takes the same steps. Callers rely on the rounding: in which order the terms of an unknown add up is settled once for
// all right-hand sides.
#include "blas/level3/triangular_tile.h"
#include "common/division.h"
#include <cmath>

namespace zqr::blas {
namespace {

template <class T> T reciprocal(T d, Op) { return zqr::quotient(T(1), d); }
template <> Cx<double> reciprocal(Cx<double> d, Op op)
{
    if (op != Op::adjoint) return zqr::quotient(Cx<double>(1), d);
    const bool by_real = std::abs(d.re) > std::abs(d.im);
    const double large = by_real ? d.re : d.im, small = by_real ? d.im : d.re;
    const double ratio = small / large, q = 1 / (large + small * ratio);
    return by_real ? Cx<double>(q, -(ratio * q)) : Cx<double>(ratio * q, -q);
}

// Complex sums may run over periods: of 2 terms, one for each of two sums, or of 4, the even ones of which have two
// sums. Odd is, on the left, the last unknown that fills no pair, and on the right, a row that fills no group of four.
template <class T> int period(bool left, Op op, int order, bool odd)
{
    if (!is_complex<T>) return 1;
    if (sizeof(T) == 8) return left || op == Op::plain ? 1 : 2;
    return odd && (left || order > 5) && op != Op::adjoint ? 4 : 1;
}

// How many terms of an unknown go into each sum, and how many of them are then added to all sums together. The last
// term may be taken from the right-hand side before these.
struct Terms { int sum[3], more, apart; };

template <class T, bool left> struct Tile {
    static constexpr int most = is_complex<T> ? 32 : 64;
    // A real unknown on the right loses one term after the other, all others the sum of their terms.
    static constexpr bool one_by_one = !left && !is_complex<T>;

    const int order;
    const bool forward, unit;
    alignas(64) Unknown<T> x[most];
    Terms terms[most];
    // In the order of use; after the terms of an unknown the reciprocal of its own factor.
    Factor<T> factors[most * (most + 1) / 2];
    const Unknown<T>* solved[most * (most - 1) / 2];

    int place(int i) const { return forward ? i : order - 1 - i; }  // of the unknown that is solved as number i

    Tile(const TriangularSystem<T>& s, bool odd_rows) : order(s.order()), forward(s.forward()), unit(s.unit)
    {
        Factor<T>* f = factors;
        const Unknown<T>** u = solved;
        for (int i = 0; i < order; i++) {
            const int j = place(i);
            const auto take = [&](int from, int end, int step) {
                int count = 0;
                for (int k = from; k != end; k += step, count++) {
                    const T factor = left ? s.factor(j, k) : s.factor(k, j);
                    f++->set(one_by_one ? -factor : factor);
                    *u++ = x + k;
                }
                return count;
            };
            // On the left they are solved by fours, then a pair, then a single one. The terms of earlier groups come
            // first, from the lowest on, then those of the same group as they are solved. The last one may stay apart.
            const bool in_fours = i < (order & -4);
            const int earlier = left ? i & (in_fours ? -4 : -2) : one_by_one && s.op != Op::plain ? 0 : i;
            const int each = period<T>(left, s.op, order, left ? order % 2 && i == order - 1 : odd_rows);
            const int lowest = forward ? 0 : order - earlier, whole = each > 1 ? earlier / each * each : 0;
            Terms& t = terms[i] = {};
            if (each > 1)
                for (int sum = 0, from = lowest; sum < (each + 2) / 2; sum++, from++)
                    t.sum[sum] = take(from, from + whole, sum == 1 ? 2 : each);
            t.more = take(lowest + whole, lowest + earlier, 1);
            t.more += take(place(earlier), j, forward ? 1 : -1);
            if (left && i > earlier && (!in_fours || !forward || i == earlier + 3)) {
                t.apart = sizeof(T) == 16 || (is_complex<T> ? !unit : s.op == Op::plain);
                t.more -= t.apart;
            }
            if (!unit) f++->set(reciprocal(s.factor(j, j), s.op));
        }
    }

    template <int vectors> __attribute__((noinline)) void run()
    {
        const Factor<T>* f = factors;
        const Unknown<T>** u = solved;
        for (int i = 0; i < order; i++) {
            Unknown<T>& own = x[place(i)];
            const Terms& t = terms[i];
            Vector<T> sum[vectors] = {};
            const auto add = [&](int count) __attribute__((always_inline)) {
#pragma GCC unroll 4
                for (; count > 0; count--, u++) {
                    const auto factor = f++->load();
                    for (int v = 0; v < vectors; v++) sum[v] += (*u)->times(factor, v);
                }
            };
            if (one_by_one) for (int v = 0; v < vectors; v++) sum[v] = own.part[0][v];
            if constexpr (is_complex<T>) {
                for (int k = 0; k < 3 && t.sum[k]; k++) {
                    Vector<T> before[vectors];
                    for (int v = 0; v < vectors; v++) before[v] = sum[v], sum[v] = Vector<T>{};
                    add(t.sum[k]);
                    for (int v = 0; v < vectors; v++) sum[v] += before[v];
                }
            }
            add(t.more);
            if (t.apart) {
                const auto factor = f++->load();
                for (int v = 0; v < vectors; v++) own.part[0][v] -= (*u)->times(factor, v);
                u++;
            }
            for (int v = 0; v < vectors; v++) own.set(v, one_by_one ? sum[v] : own.part[0][v] - sum[v]);
            if (unit) continue;
            const auto factor = f++->load();
            for (int v = 0; v < vectors; v++) own.set(v, own.times(factor, v));
        }
    }
};

template <class T, bool left> void solve_tiles(const TriangularSystem<T>& s)
{
    // In double complex the rows that fill no group of four are the last ones of a forward solve, else the first.
    const auto solve = [&](int first, int count, bool odd_rows) {
        if (count == 0) return;
        Tile<T, left> tile(s, odd_rows);
        run_tiles<left>(s.part(0, s.order(), first, count), tile);
    };
    const int sides = s.right_hand_sides(), odd = sizeof(T) == 16 && !left ? sides % 4 : 0;
    solve(s.forward() ? 0 : odd, sides - odd, false);
    solve(s.forward() ? sides - odd : 0, odd, true);
}
} // namespace

template <class T> void solve_small(const TriangularSystem<T>& s)
{
    s.by_blocks(Tile<T, true>::most, s.right_hand_sides(), s.left ? solve_tiles<T, true> : solve_tiles<T, false>);
}
#define INSTANCE(l, T) template void solve_small(const TriangularSystem<T>&);
ZQR_SDCZ(INSTANCE)

} // namespace zqr::blas
