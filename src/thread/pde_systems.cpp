// Steps of the Poisson solvers: a tridiagonal system for each mode of the transformed axes.
#include "common/simd.h"
#include "thread/pde.h"
#include <algorithm>
#include <cmath>

namespace zqr::pde {
namespace {

// Row j:  (own + mode * part) u(j) - link u(j + 1) - (link of row j - 1) u(j - 1) = f(j)
template <class T> struct Row {
    T own, part, link;
    bool repeated = false;  // the rows before and after are the same
};

// Systems that differ in the mode only, as many side by side as fit into a line of the cache. In a ring the last row is
// linked to the first one too.
template <class T> class Systems {
    static constexpr int registers = 4;
    typedef Pack<T> Lanes[registers];

    const int n;
    const bool ring;
    const Work<Row<T>> rows;
    const Work<Lanes> inverse, right, to_last;  // what elimination leaves of each row
    const Work<T> aside;                        // columns that do not lie side by side

    template <class F> static ZQR_INLINE void each(F f) { unroll<registers>(f); }
    static bool same(const Lanes& a, const Lanes& b) { return !memcmp(a, b, sizeof a); }

    // Solves in place; x has a number of each system, then those of the next row. With `grounded` the first system has
    // no single solution: the one whose last unknown is 0 is as good as any.
    template <bool ring> void solve(T* x, int64_t step, const T* modes, bool grounded) const
    {
        const int last = n - 1, chain = ring ? last : n;
        const Pack<T> one = all(T(1));
        Lanes mode, f, link, column = {}, last_own, last_right;
        each([&](auto k) ZQR_LAMBDA {
            mode[k] = load(modes + k * Pack<T>::size);
            f[k] = link[k] = Pack<T>{};
            if (ring) {
                column[k] = all(rows[last].link);
                last_own[k] = all(rows[last].own) + all(rows[last].part) * mode[k];
                last_right[k] = load(x + last * step + k * Pack<T>::size);
            }
        });

        bool settled = false;  // the divisors of repeated rows soon repeat too
        for (int j = 0; j < chain; j++) {
            const Row<T>& row = rows[j];
            const T* const b = x + j * step;
            settled = settled && row.repeated;
            if (!settled) each([&](auto k) ZQR_LAMBDA {
                const Pack<T> before = j ? all(rows[j - 1].link) : Pack<T>{};
                inverse[j][k].v = one.v / (all(row.own) + all(row.part) * mode[k] - before * link[k]).v;
            });
            else each([&](auto k) ZQR_LAMBDA { inverse[j][k] = inverse[j - 1][k]; });
            each([&](auto k) ZQR_LAMBDA {
                right[j][k] = f[k] = load(b + k * Pack<T>::size) + link[k] * f[k];
            });
            if (ring) each([&](auto k) ZQR_LAMBDA {
                if (j) column[k] = link[k] * column[k];
                if (j == last - 1) column[k] += all(row.link);
                to_last[j][k] = column[k];
                const Pack<T> share = column[k] * inverse[j][k];
                last_own[k] -= share * column[k];
                last_right[k] += share * f[k];
            });
            if (!settled) {
                each([&](auto k) ZQR_LAMBDA { link[k] = all(row.link) * inverse[j][k]; });
                settled = row.repeated && j && same(inverse[j], inverse[j - 1]);
            }
        }

        Lanes u, end = {};
        if (ring) each([&](auto k) ZQR_LAMBDA { end[k].v = last_right[k].v / last_own[k].v; });
        else each([&](auto k) ZQR_LAMBDA { end[k] = right[last][k] * inverse[last][k]; });
        if (grounded) end[0].v[0] = 0;
        each([&](auto k) ZQR_LAMBDA {
            store(x + last * step + k * Pack<T>::size, end[k]);
            u[k] = ring ? Pack<T>{} : end[k];
        });
        for (int j = last - 1; j >= 0; j--) {
            const Pack<T> link = all(rows[j].link);
            each([&](auto k) ZQR_LAMBDA {
                Pack<T> sum = right[j][k] + link * u[k];
                if (ring) sum += to_last[j][k] * end[k];
                u[k] = sum * inverse[j][k];
                store(x + j * step + k * Pack<T>::size, u[k]);
            });
        }
    }

    // The part of the right-hand side that no solution can reach
    void balance(T* x, int64_t step) const
    {
        T sum = 0, parts = 0;
        for (int j = 0; j < n; j++) sum += x[j * step], parts += rows[j].part;
        for (int j = 0; j < n; j++) x[j * step] -= rows[j].part * (sum / parts);
    }

public:
    static constexpr int lanes = registers * Pack<T>::size;

    // make(j): row j
    template <class Make> Systems(int count, bool is_ring, Make make)
        : n(std::max(count, 0)), ring(is_ring), rows(n), inverse(n), right(n), to_last(ring ? n : 0),
          aside(uint64_t(lanes) * n)
    {
        if (!ready()) return;
        for (int j = 0; j < n; j++) rows[j] = make(j);
        const auto equal = [&](int i, int j) {
            return rows[i].own == rows[j].own && rows[i].part == rows[j].part && rows[i].link == rows[j].link;
        };
        for (int j = 1; j < n - 1; j++) rows[j].repeated = equal(j - 1, j) && equal(j, j + 1);
        if (ring && n == 1) rows[0].own -= 2 * rows[0].link;
    }
    bool ready() const { return rows && inverse && right && to_last && aside; }

    // Solves one to `lanes` systems, whose columns lie `next` apart, for the modes mode(0), mode(1) ... The first of
    // them may be degenerate.
    template <class Mode> void operator()(T* x, int64_t step, int64_t next, int count, Mode mode, bool degenerate) const
    {
        if (n < 1) return;
        if (degenerate) balance(x, step);
        T modes[lanes];
        for (int l = 0; l < lanes; l++) modes[l] = mode(std::min(l, count - 1));
        const auto run = ring ? &Systems::solve<true> : &Systems::solve<false>;
        if (count == lanes && next == 1) return (this->*run)(x, step, modes, degenerate);

        for (int j = 0; j < n; j++)
            for (int l = 0; l < lanes; l++) aside[j * lanes + l] = l < count ? x[j * step + l * next] : 0;
        (this->*run)(aside, lanes, modes, degenerate);
        for (int j = 0; j < n; j++)
            for (int l = 0; l < count; l++) x[j * step + l * next] = aside[j * lanes + l];
    }
};

// The places of the modes along an axis
Range places(const Task& t, int axis)
{
    const int n = t.n[axis];
    return t.compact ? Range{0, n} : modes(pair(t.ipar, axis), n);
}

// ---- Planes and boxes

// What the solution does not reach: 0 where it is known, and on periodic axes the first values once more.
template <class T> void close(T* f, int nodes, int64_t step, int64_t width, int pair)
{
    T* const end = f + (nodes - 1) * step;
    if (unknowns(pair, 1).first) std::fill_n(f, width, T(0));
    if (pair == pp) std::copy_n(f, width, end);
    else if (unknowns(pair, 1).last < 1) std::fill_n(end, width, T(0));
}

// Along the last axis
template <class T, int axis, int pair> bool even(Task& t)
{
    const Grid grid(t);
    const int n = intervals(t, axis);
    const Range u = unknowns(pair, n);
    const Systems<T> systems(u.last - u.first + 1, pair == pp, [&](int j) {
        const bool half = (j == 0 && (pair == nd || pair == nn)) || (u.first + j == n && (pair == dn || pair == nn));
        return Row<T>{0, half ? T(0.5) : T(1), 1};
    });
    if (!systems.ready()) return false;
    constexpr int lanes = Systems<T>::lanes;
    const Range x = places(t, 0), y = axis == 2 ? places(t, 1) : Range{0, 0};
    const T* const x_modes = axis == 2 ? t.box_modes[0].as<T>() : t.modes.as<T>();
    const T* const y_modes = t.box_modes[1].as<T>();
    const int64_t step = grid.stride[axis];
    T *const f = t.grid.as<T>(), *const start = f + (t.compact ? 0 : u.first * step);
    for (int j = y.first; j <= y.last; j++)
        for (int i = x.first; i <= x.last; i += lanes) {
            const T shift = axis == 2 ? y_modes[j] : 0;
            systems(start + j * grid.stride[1] + i, step, 1, std::min(lanes, x.last - i + 1),
                    [&](int l) { return x_modes[i + l] + shift; }, t.degenerate && i == 0 && j == 0);
        }
    if (!t.compact) close(f, grid.nodes[axis], step, step, pair);
    return true;
}

// Along x, with steps of different lengths
template <int pair> bool uneven(Task& t)
{
    using T = float;
    const Grid grid(t);
    const int n = intervals(t, 0);
    const Range u = unknowns(pair, n);
    const T* const link = t.par.s + t.ipar[RECIPROCALS];
    const auto row = [&](int j) {
        const int i = u.first + j;
        Row<T> r = {};
        const auto add = [&](T to_neighbour) { r.own += to_neighbour, r.part += 1 / to_neighbour / 2; };
        if (i > 0 || pair == pp) add(link[i > 0 ? i - 1 : n - 1]);
        if (i < n) add(r.link = link[i]);
        return r;
    };
    const int count = u.last - u.first + 1;
    const Systems<T> systems(count, pair == pp, row);
    const Work<T> factors(std::max(count, 0));
    if (!systems.ready() || !factors) return false;
    // On sides with derivatives the right-hand side has been halved, like the cell.
    for (int j = 0; j < count; j++) {
        const int i = u.first + j;
        factors[j] = row(j).part * ((i == 0 && pair != pp) || i == n ? 2 : 1);
    }
    constexpr int lanes = Systems<T>::lanes;
    const Range y = places(t, 1), z = places(t, 2);
    const T *const z_modes = t.box_modes[0].s, *const y_modes = t.box_modes[1].s;
    for (int k = z.first; k <= z.last; k++)
        for (int j = y.first; j <= y.last; j += lanes) {
            T* const f = t.grid.s + k * grid.stride[2] + j * grid.stride[1];
            T* const start = f + (t.compact ? 0 : u.first);
            const int lines = std::min(lanes, y.last - j + 1);
            for (int l = 0; l < lines; l++)
                for (int i = 0; i < count; i++) start[l * grid.stride[1] + i] *= factors[i];
            systems(start, 1, grid.stride[1], lines, [&](int l) { return t.par.s[Q] + z_modes[k] + y_modes[j + l]; },
                    t.degenerate && j == 0 && k == 0);
            for (int l = 0; l < lines && !t.compact; l++) close(f + l * grid.stride[1], n + 1, 1, 1, pair);
        }
    return true;
}

// ---- Spheres

// Along theta. At a pole mode 0 alone differs from 0.
template <class T> bool sphere(Task& t)
{
    const int np = t.n[0], nt = t.n[1];
    const int64_t step = np + 1;
    const T *const s = t.sines.as<T>(), *const par = t.par.as<T>(), *const lambda = t.modes.as<T>();
    const T q = t.q<T>();
    T* const f = t.grid.as<T>();
    const double h = par[1];
    const T cosine = std::cos(h / 2), cap = 2 * std::sin(h / 4) * std::sin(h / 4) / h;
    const auto link = [&](int j) { return (s[j] + s[j + 1]) / (2 * cosine); };
    const auto pole = [&](int j) { return std::fabs(s[j]) <= par[TOLERANCE]; };

    const Systems<T> others(nt - 1, false, [&](int j) {
        return Row<T>{link(j) + link(j + 1) + q * s[j + 1], 1 / s[j + 1], link(j + 1)};
    });
    const int first = pole(0) ? 0 : 1, last = pole(nt) ? nt : nt - 1;
    const Systems<T> mean(last - first + 1, false, [&](int j) {
        const int i = first + j;
        const T area = pole(i) ? cap : s[i];
        return Row<T>{(i > 0 ? link(i - 1) : 0) + (i < nt ? link(i) : 0) + q * area, area, i < nt ? link(i) : 0};
    });
    const bool no_row = nt == 1 && pole(0) && pole(1);
    if (no_row || !others.ready() || !mean.ready()) return false;
    // The right-hand side has been multiplied by the sine: at a pole it is the neighbour's.
    if (pole(0)) f[0] = cap * f[step] / s[1];
    if (pole(nt)) f[nt * step] = cap * f[(nt - 1) * step] / s[nt - 1];
    mean(f + first * step, step, 1, 1, [](int) { return T(0); }, t.degenerate);
    constexpr int lanes = Systems<T>::lanes;
    for (int i = 1; i < np; i += lanes)
        others(f + step + i, step, 1, std::min(lanes, np - i), [&](int l) { return lambda[i + l]; }, false);
    for (int j : {0, nt}) std::fill_n(f + j * step + pole(j), np - pole(j), T(0));
    return true;
}

} // namespace

#define STEPS(s, T, pair)                                                 \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_lu_2d_##pair, step<even<T, 1, pair>>)   \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_lu_3d_##pair, step<even<T, 2, pair>>)
#define ALL_STEPS(s, T)                                                                \
    STEPS(s, T, dd) STEPS(s, T, dn) STEPS(s, T, nd) STEPS(s, T, nn) STEPS(s, T, pp)    \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_lu_sph_2d_dd, step<sphere<T>>)                       \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_lu_sph_2d_pp, step<sphere<T>>)
ZQR_SD(ALL_STEPS)
#define UNEVEN(pair) ZQR_EXPORT_AS(zqr_pdepl_s_lu_nonuniform_3d_##pair, step<uneven<pair>>)
UNEVEN(dd) UNEVEN(dn) UNEVEN(nd) UNEVEN(nn) UNEVEN(pp)

} // namespace zqr::pde
