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

template <class T, bool left> struct Solve : TriangularTile<T, left> {
    using Tile = TriangularTile<T, left>;
    using Tile::s, Tile::x, Tile::order, Tile::forward, Tile::signs;
    // A real unknown on the right loses one term after the other, all others the sum of their terms.
    static constexpr bool one_by_one = !left && !is_complex<T>;
    const bool odd_rows;
    T reciprocals[Tile::most];

    Solve(const TriangularSystem<T>& s, bool odd_rows) : Tile(s), odd_rows(odd_rows)
    {
        if (s.unit) return;
        for (int i = 0; i < order; i++) reciprocals[i] = Tile::own_factor(reciprocal(s.factor(i, i), s.op));
    }

    // How unknown number i loses the terms of those solved before it.
    struct Order {
        int earlier;  // so many come first, from the lowest place on; the others follow as they were solved
        int period;   // whole periods of the earlier ones have sums of their own
        bool apart;   // the last one is taken from the right-hand side alone
    };
    ZQR_INLINE Order order_of(int i) const
    {
        if (!left) return {one_by_one && s.op != Op::plain ? 0 : i, period<T>(left, s.op, order, odd_rows), false};
        // They are solved by fours, then a pair, then a single one.
        const bool in_fours = i < (order & -4), single = order % 2 && i == order - 1;
        const int earlier = i & (in_fours ? -4 : -2);
        const bool may_be_apart = sizeof(T) == 16 || (is_complex<T> ? !s.unit : s.op == Op::plain);
        return {earlier, period<T>(left, s.op, order, single),
                may_be_apart && i > earlier && (!in_fours || !forward || i == earlier + 3)};
    }

    // For each unknown j start(j), then the solved ones whose terms it loses: those with sums of their own, and the
    // others. The last one may stay apart, for finish(j, last); else last is j.
    template <class Start, class Partial, class Add, class Finish>
    ZQR_INLINE void for_unknowns(Start start, Partial partial, Add add, Finish finish)
    {
        const int step = forward ? 1 : -1;
        const auto place = [=, this](int i) { return forward ? i : order - 1 - i; };  // of the one solved as number i
        for (int i = 0; i < order; i++) {
            const int j = place(i);
            const auto [earlier, period, apart] = order_of(i);
            const int lowest = forward ? 0 : order - earlier, whole = period > 1 ? earlier / period * period : 0;
            start(j);
            if (is_complex<T> && whole)
                for (int sum = 0; sum < (period + 2) / 2; sum++) {
                    const int away = sum == 1 ? 2 : period;
                    partial(j, lowest + sum, whole / away, away);
                }
            // Going forward, both kinds are neighbours.
            add(j, lowest + whole, (forward ? i - apart : earlier) - whole, 1);
            if (!forward && (left || one_by_one)) add(j, place(earlier), i - earlier - apart, -1);
            finish(j, apart ? j - step : j);
        }
    }

    void arrange()
    {
        Twice<T>* next = Tile::factors;
        const auto copy = [&](int j, int k, int count, int step) { Tile::copy(next, j, k, count, step); };
        for_unknowns([](int) {}, copy, copy, [&](int j, int last) { if (last != j) copy(j, last, 1, 1); });
    }

    template <int vectors, bool arranged> [[gnu::noinline]] void run()
    {
        const Twice<T>* next = Tile::factors;
        Vector<T> sum[vectors];
        const auto start = [&](int j) ZQR_LAMBDA {
            for (int v = 0; v < vectors; v++) sum[v] = one_by_one ? x[j].part[0][v] : Vector<T>{};
        };
        const auto add = [&](int j, int k, int count, int step) ZQR_LAMBDA {
            Tile::template add<vectors, arranged, one_by_one>(sum, next, j, k, count, step);
        };
        const auto partial = [&](int j, int k, int count, int step) ZQR_LAMBDA {
            Vector<T> before[vectors];
            for (int v = 0; v < vectors; v++) before[v] = sum[v], sum[v] = Vector<T>{};
            add(j, k, count, step);
            for (int v = 0; v < vectors; v++) sum[v] += before[v];
        };
        for_unknowns(start, partial, add, [&](int j, int last) ZQR_LAMBDA {
            Unknown<T>& own = x[j];
            if (last != j) Tile::template add<vectors, arranged, true>(own.part[0], next, j, last, 1, 1);
            const auto rest = [&](int v) ZQR_LAMBDA { return one_by_one ? sum[v] : own.part[0][v] - sum[v]; };
            if (s.unit) {
                for (int v = 0; v < vectors; v++) own.set(v, rest(v), signs);
                return;
            }
            const Factor<T> f(&reciprocals[j]);
            for (int v = 0; v < vectors; v++) own.set(v, Tile::product(f, rest(v)), signs);
        });
    }
};

// The same for a small A on the right
template <class T, bool newest_first> void solve_in_registers(const TriangularSystem<T>& s)
{
    const auto solve = [unit = s.unit]<int order>(Pack<T> (&x)[order], const By<T> (&f)[order][order]) ZQR_LAMBDA {
        for (int i = 0; i < order; i++) {
            Pack<T> sum = is_complex<T> ? Pack<T>{} : x[i];
            for (int n = 0; n < i; n++) {
                const int k = newest_first ? i - 1 - n : n;
                if (is_complex<T>) sum += f[i][k](x[k]);
                else sum -= f[i][k](x[k]);
            }
            if (is_complex<T>) sum = x[i] - sum;
            x[i] = unit ? sum : f[i][i](sum);
        }
    };
    in_registers(s, [op = s.op](T d) { return reciprocal(d, op); }, solve);
}

template <class T, bool left> void solve_tiles(const TriangularSystem<T>& s)
{
    if (!left && s.order() <= most_in_registers) {
        const bool newest_first = !s.forward() && (is_complex<T> || s.op == Op::plain);
        return newest_first ? solve_in_registers<T, true>(s) : solve_in_registers<T, false>(s);
    }
    // In double complex the rows that fill no group of four are the last ones of a forward solve, else the first.
    const auto solve = [&](int first, int count, bool odd_rows) {
        if (count == 0) return;
        Solve<T, left> tile(s, odd_rows);
        run_tiles<left>(s.part(0, s.order(), first, count), tile);
    };
    const int sides = s.right_hand_sides(), odd = sizeof(T) == 16 && !left ? sides % 4 : 0;
    solve(s.forward() ? 0 : odd, sides - odd, false);
    solve(s.forward() ? sides - odd : 0, odd, true);
}
} // namespace

template <class T> void solve_small(const TriangularSystem<T>& s)
{
    s.by_blocks(most_unknowns<T>, s.right_hand_sides(), s.left ? solve_tiles<T, true> : solve_tiles<T, false>);
}
#define INSTANCE(l, T) template void solve_small(const TriangularSystem<T>&);
ZQR_SDCZ(INSTANCE)

} // namespace zqr::blas
