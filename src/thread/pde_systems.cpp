// Steps of the Poisson solvers: a tridiagonal system for each mode of the transformed axes. In double precision always:
// on long axes the systems of the slowest modes are nearly singular.
#include "common/simd.h"
#include "pde/spectrum.h"
#include "thread/pde.h"
#include <algorithm>
#include <emmintrin.h>
#include <limits>

namespace zqr::pde {
namespace {

// Row j:  (own + mode * part) u(j) + link (u(j) - u(j + 1)) + (link of row j - 1) (u(j) - u(j - 1)) = f(j)
// With links apart, elimination only adds positive numbers, and what small modes add to the links is not lost.
struct Row {
    double own, part, link;
    bool repeated = false;  // the rows before and after are the same
};

// Two numbers, in either precision
template <class T> ZQR_INLINE void store_narrow(T* p, Pack<double> a)
{
    if constexpr (sizeof(T) == 8) store(p, a);
    else *(AnyDouble*)p = _mm_cvtsd_f64(_mm_castps_pd(_mm_cvtpd_ps(a.v)));
}

// Systems that differ in the mode only, as many side by side as fit into a line of the cache. In a ring the last row is
// linked to the first one too.
class Systems {
    static constexpr int registers = 4;
    typedef Pack<double> Lanes[registers];

    const int n;
    const bool ring;
    // Small problems keep them here: requests for memory took half of their time.
    const Work<Row, 2048> rows;
    const Work<Lanes, 4096> inverse, right, to_last;  // what elimination leaves of each row
    const Work<double, 4096> aside;                   // columns that do not lie side by side

    template <class F> static ZQR_INLINE void each(F f) { unroll<registers>(f); }

    // Solves in place; x has a number of each system, then those of the next row. With `grounded` the first system has
    // no single solution: the one whose last unknown is 0 is as good as any.
    template <class T> void solve(T* x, int64_t step, const double* modes, bool grounded) const
    {
        const int last = n - 1;
        const Pack<double> one = all(1.);
        constexpr double rounding = 2 * std::numeric_limits<double>::epsilon();
        const double nothing = 1e-40 * rows[last].link * rows[last].link;
        Lanes mode, f, surplus, share, column, ground = {}, last_surplus, last_f;
        each([&](auto k) ZQR_LAMBDA {
            mode[k] = load(modes + k * Pack<double>::size);
            f[k] = surplus[k] = share[k] = last_surplus[k] = last_f[k] = Pack<double>{};
            column[k] = all(rows[last].link);
        });
        // What a row has by itself and gets from the one before
        const auto enter = [&](int j) ZQR_LAMBDA {
            each([&](auto k) ZQR_LAMBDA {
                f[k] = Pack<double>{widen(x + j * step + k * Pack<double>::size)} + share[k] * f[k];
            });
        };
        const auto add_surplus = [&](const Row& row) ZQR_LAMBDA {
            each([&](auto k) ZQR_LAMBDA {
                surplus[k] = all(row.own) + all(row.part) * mode[k] + share[k] * surplus[k];
            });
        };

        bool settled = false;          // the divisors of repeated rows soon repeat too,
        int linked = ring ? last : 0;  // and rows from here on no longer notice the link to the last one
        for (int j = 0; j < last; j++) {
            const Row& row = rows[j];
            const Pack<double> link = all(row.link);
            enter(j);
            settled = settled && row.repeated;
            if (j < linked || !settled) add_surplus(row);
            if (0 < j && j < linked) {
                auto noticed = one.v != one.v;
                each([&](auto k) ZQR_LAMBDA {
                    column[k] = share[k] * column[k];
                    noticed |= column[k].v * column[k].v > nothing;
                });
                if (!(noticed[0] | noticed[1])) linked = j;
            }
            if (settled) each([&](auto k) ZQR_LAMBDA { inverse[j][k] = inverse[j - 1][k]; });
            else {
                auto moving = one.v != one.v;
                each([&](auto k) ZQR_LAMBDA {
                    const auto before = ground[k].v;
                    ground[k] = j < linked ? surplus[k] + column[k] : surplus[k];
                    const auto change = ground[k].v - before, least = rounding * ground[k].v;
                    moving |= change * change > least * least;
                    inverse[j][k].v = one.v / (link + ground[k]).v;
                    share[k] = link * inverse[j][k];
                });
                settled = row.repeated && !(moving[0] | moving[1]);
            }
            each([&](auto k) ZQR_LAMBDA { right[j][k] = f[k]; });
            if (j < linked) each([&](auto k) ZQR_LAMBDA {
                to_last[j][k] = column[k];
                const Pack<double> part = column[k] * inverse[j][k];
                last_surplus[k] += part * surplus[k];
                last_f[k] += part * f[k];
            });
        }

        enter(last);
        add_surplus(rows[last]);
        Lanes u, end;
        each([&](auto k) ZQR_LAMBDA { end[k].v = (f[k] + last_f[k]).v / (surplus[k] + last_surplus[k]).v; });
        if (grounded) end[0].v[0] = 0;
        each([&](auto k) ZQR_LAMBDA { store_narrow(x + last * step + k * Pack<double>::size, u[k] = end[k]); });
        for (int j = last - 1; j >= 0; j--) {
            const Pack<double> link = all(rows[j].link);
            each([&](auto k) ZQR_LAMBDA {
                Pack<double> sum = right[j][k] + link * u[k];
                if (j < linked) sum += to_last[j][k] * end[k];
                u[k] = sum * inverse[j][k];
                store_narrow(x + j * step + k * Pack<double>::size, u[k]);
            });
        }
    }

    // Takes the part out of the first right-hand side that no solution can reach.
    void balance() const
    {
        double sum = 0, parts = 0;
        for (int j = 0; j < n; j++) sum += aside[j * lanes], parts += rows[j].part;
        for (int j = 0; j < n; j++) aside[j * lanes] -= rows[j].part * (sum / parts);
    }

public:
    static constexpr int lanes = registers * Pack<double>::size;

    // make(j): row j. `before` and `behind` link the first and the last row to values that are known.
    template <class Make> Systems(int count, bool is_ring, double before, double behind, Make make)
        : n(std::max(count, 0)), ring(is_ring), rows(n), inverse(n), right(n), to_last(ring ? n : 0),
          aside(uint64_t(lanes) * n)
    {
        if (!ready() || !n) return;
        for (int j = 0; j < n; j++) rows[j] = make(j);
        const auto equal = [&](int i, int j) {
            return rows[i].own == rows[j].own && rows[i].part == rows[j].part && rows[i].link == rows[j].link;
        };
        for (int j = 1; j < n - 1; j++) rows[j].repeated = equal(j - 1, j) && equal(j, j + 1);
        rows[0].own += before;
        rows[n - 1].own += behind;
    }
    bool ready() const { return rows && inverse && right && to_last && aside; }

    // Solves one to `lanes` systems, whose columns lie `next` apart, for the modes mode(0), mode(1) ... The first of
    // them may be degenerate.
    template <class T, class Mode>
    void operator()(T* x, int64_t step, int64_t next, int count, Mode mode, bool degenerate) const
    {
        if (n < 1) return;
        double modes[lanes];
        for (int l = 0; l < lanes; l++) modes[l] = mode(std::min(l, count - 1));
        if (count == lanes && next == 1 && !degenerate) return solve(x, step, modes, false);

        for (int j = 0; j < n; j++)
            for (int l = 0; l < lanes; l++) aside[j * lanes + l] = l < count ? x[j * step + l * next] : 0;
        if (degenerate) balance();
        solve(+aside, lanes, modes, degenerate);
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

template <class T> void find_modes(Task& t, int axis, int last, const T* stored, double above, double* found)
{
    const T* const par = t.par.as<T>();
    const int pair = pde::pair(t.ipar, axis), n = intervals(t, axis), first = t.compact && pair == dd;
    const double unit = par[last], q = axis == 0 ? par[Q] * (unit * unit) : 0;
    for (int i = 0; i <= places(t, axis).last; i++)
        found[i] = restored(stored[i], above, eigenvalue(angles(pair), n, i + first, 2 * unit / par[axis]), q);
}

// Along the last axis
template <class T, int axis, int pair> bool even(Task& t)
{
    const Grid grid(t);
    const int n = intervals(t, axis);
    const Range u = unknowns(pair, n);
    const Systems systems(u.last - u.first + 1, pair == pp, u.first, pair == pp ? 0 : n - u.last, [&](int j) {
        const bool half = (j == 0 && (pair == nd || pair == nn)) || (u.first + j == n && (pair == dn || pair == nn));
        return Row{0, half ? 0.5 : 1, 1};
    });
    const Range x = places(t, 0), y = axis == 2 ? places(t, 1) : Range{0, 0};
    const Work<double, 512> x_modes(x.last + 1), y_modes(y.last + 1);
    if (!systems.ready() || !x_modes || !y_modes) return false;
    find_modes<T>(t, 0, axis, axis == 2 ? t.box_modes[0].as<T>() : t.modes.as<T>(), 3 - axis, x_modes);
    if (axis == 2) find_modes<T>(t, 1, axis, t.box_modes[1].as<T>(), 1, y_modes);
    else y_modes[0] = 0;

    constexpr int lanes = Systems::lanes;
    const int64_t step = grid.stride[axis];
    T *const f = t.grid.as<T>(), *const start = f + (t.compact ? 0 : u.first * step);
    for (int j = y.first; j <= y.last; j++)
        for (int i = x.first; i <= x.last; i += lanes)
            systems(start + j * grid.stride[1] + i, step, 1, std::min(lanes, x.last - i + 1),
                    [&](int l) { return x_modes[i + l] + y_modes[j]; }, t.degenerate && i == 0 && j == 0);
    if (!t.compact) close(f, grid.nodes[axis], step, step, pair);
    return true;
}

// Along x, with steps of different lengths
template <int pair> bool uneven(Task& t)
{
    const Grid grid(t);
    const int n = intervals(t, 0);
    const Range u = unknowns(pair, n);
    const float* const link = t.par.s + t.ipar[RECIPROCALS];
    const auto part = [&](int j) {
        const int i = u.first + j;
        return (i > 0 || pair == pp ? 0.5 / link[i > 0 ? i - 1 : n - 1] : 0) + (i < n ? 0.5 / link[i] : 0);
    };
    const int count = u.last - u.first + 1;
    const Systems systems(count, pair == pp, u.first ? link[0] : 0, pair != pp && u.last < n ? link[n - 1] : 0,
                          [&](int j) { return Row{0, part(j), u.first + j < n ? link[u.first + j] : 0}; });
    const Work<float, 512> factors(std::max(count, 0));
    if (!systems.ready() || !factors) return false;
    // On sides with derivatives the right-hand side has been halved, like the cell.
    for (int j = 0; j < count; j++) {
        const int i = u.first + j;
        factors[j] = part(j) * ((i == 0 && pair != pp) || i == n ? 2 : 1);
    }
    constexpr int lanes = Systems::lanes;
    const Range y = places(t, 1), z = places(t, 2);
    const float *const z_modes = t.box_modes[0].s, *const y_modes = t.box_modes[1].s;
    for (int k = z.first; k <= z.last; k++)
        for (int j = y.first; j <= y.last; j += lanes) {
            float* const f = t.grid.s + k * grid.stride[2] + j * grid.stride[1];
            float* const start = f + (t.compact ? 0 : u.first);
            const int lines = std::min(lanes, y.last - j + 1);
            for (int l = 0; l < lines; l++)
                for (int i = 0; i < count; i++) start[l * grid.stride[1] + i] *= factors[i];
            systems(start, 1, grid.stride[1], lines,
                    [&](int l) { return double(t.par.s[Q]) + z_modes[k] + y_modes[j + l]; },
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
    const double q = t.q<T>(), h = par[1];
    T* const f = t.grid.as<T>();
    const double cosine = std::cos(h / 2), cap = 2 * std::sin(h / 4) * std::sin(h / 4) / h;
    const auto link = [&](int j) { return (double(s[j]) + s[j + 1]) / (2 * cosine); };
    const auto pole = [&](int j) { return std::fabs(s[j]) <= par[TOLERANCE]; };

    const Systems others(nt - 1, false, link(0), link(nt - 1), [&](int j) {
        return Row{q * s[j + 1], 1. / s[j + 1], link(j + 1)};
    });
    const int first = pole(0) ? 0 : 1, last = pole(nt) ? nt : nt - 1;
    const Systems mean(last - first + 1, false, first ? link(0) : 0, last < nt ? link(last) : 0, [&](int j) {
        const int i = first + j;
        const double area = pole(i) ? cap : s[i];
        return Row{q * area, area, i < nt ? link(i) : 0};
    });
    const bool no_row = nt == 1 && pole(0) && pole(1);
    if (no_row || !others.ready() || !mean.ready()) return false;
    // The right-hand side has been multiplied by the sine: at a pole it is the neighbour's.
    if (pole(0)) f[0] = cap * f[step] / s[1];
    if (pole(nt)) f[nt * step] = cap * f[(nt - 1) * step] / s[nt - 1];
    mean(f + first * step, step, 1, 1, [](int) { return 0.; }, t.degenerate);
    constexpr int lanes = Systems::lanes;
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
