// Steps of the Poisson solvers: transforms along one axis. Mode i belongs to eigenvalue i.
#include "pde/staggered.h"
#include "thread/pde.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <zqr/pde.h>
#include <zqr/trans.h>

namespace zqr::pde {
namespace {

// Periodic lines of any length n, whose modes are the real and, from the other end, the imaginary parts. Their plan is
// made on the way there and given back on the way back.
template <class T, bool forward> class Periodic {
    const int n;
    const Work<T, 1024> spectrum;
    Handle& plan;

public:
    Periodic(int length, Handle& shared) : n(length), spectrum(n + 2), plan(shared)
    {
        if (forward &&
            ((sizeof(T) == 8 ? DftiCreateDescriptor_d_1d : DftiCreateDescriptor_s_1d)(&plan, DFTI_REAL, n) ||
             DftiSetValue(plan, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX) ||
             DftiSetValue(plan, DFTI_PLACEMENT, DFTI_NOT_INPLACE) ||
             DftiSetValue(plan, DFTI_FORWARD_SCALE, 1.0 / n) || DftiCommitDescriptor(plan)))
            DftiFreeDescriptor(&plan);
    }
    ~Periodic()
    {
        if (!forward) DftiFreeDescriptor(&plan);
    }
    Periodic(const Periodic&) = delete;

    bool ready() const { return spectrum && plan; }
    bool operator()(T* x) const
    {
        if (forward) {
            if (DftiComputeForward(plan, x, +spectrum)) return false;
            for (int k = 0; k <= n / 2; k++) {
                x[n - k] = spectrum[2 * k + 1];
                x[k] = spectrum[2 * k];
            }
            return true;
        }
        for (int k = 0; k <= n / 2; k++) {
            spectrum[2 * k] = x[k];
            spectrum[2 * k + 1] = k && 2 * k < n ? x[n - k] : 0;
        }
        const int failed = DftiComputeBackward(plan, +spectrum, x);
        x[n] = x[0];
        return !failed;
    }
};

// What is known on a side stands beside it in the right-hand side, and may be far larger than the rest. Slow modes get
// too little of it for the digits of single precision. So it stays out of the transform: its wave is known.
template <class T> T leave_out(T& beside, T next)
{
    const bool large = sizeof(T) == 4 && std::fabs(beside) > 8 * std::fabs(next);
    return large ? std::exchange(beside, T(0)) : T(0);
}

// Adds what both ends of a line leave in its modes: `first` times a wave, `last` times the same with alternating signs.
// The wave has a number for each node, 0 for the ends.
template <class T> void add_waves(const T* wave, int n, T first, T last, T* x)
{
    const T odd = first + last, even = first - last;
    for (int k = 0; k < n; k += 2) x[k] += even * wave[k], x[k + 1] += odd * wave[k + 1];
}

// The sine or cosine transform that the problem's commit has prepared. On sides with derivatives the commit has halved
// the values.
template <class T> struct ToModes {
    const int pair, n;
    Handle plan;
    int* const ipar;
    const T* const tables;
    const bool has_values;  // on the sides, where they stay for the way back
    const Work<T, 2048> sines{sizeof(T) == 4 && pair == dd ? uint64_t(n) + 1 : 0};  // the wave of what is left out
    bool made = false;

    bool transform(T* x)
    {
        int status;
        if constexpr (sizeof(T) == 8) zqr_pdett_r7v_d_forward_trig_transform(x, &plan, ipar, tables, &status);
        else zqr_pdett_r7v_s_forward_trig_transform(x, &plan, ipar, tables, &status);
        return !status;
    }
    bool operator()(T* x)
    {
        if (pair == nn) {
            x[0] *= 2, x[n] *= 2;
            return transform(x);
        }
        const T low = x[0], high = std::exchange(x[n], T(0));
        const T first = 2 * leave_out(x[1], x[2]) / n, last = 2 * leave_out(x[n - 1], x[n - 2]) / n;
        if (!transform(x)) return false;
        if (first || last) {
            if (!std::exchange(made, true)) {
                for (int k = 1; 2 * k <= n; k++) sines[k] = sines[n - k] = tables[k + 1];
                sines[0] = sines[n] = 0;
            }
            add_waves(+sines, n, first, last, x);
        }
        if (has_values) x[0] = low, x[n] = high;
        return true;
    }
};

// The same back, but transposed: its running sums go over the modes, which soon get small, and not over the solution.
// That keeps the digits of single precision. Spectra are in Perm order: R(0), then, if n is even, R(n/2), then pairs
// R(k), I(k).
template <class T> struct FromModes {
    const int pair, n;
    const Handle plan;
    const T* const tables;

    const int m = n / 2, odd = n % 2, pairs = (n - 1) / 2;

    // Calls put(p, even, sum) for each pair k: its place, mode 2k, and the sum of the odd modes behind that. Answers
    // the sum of all odd modes.
    template <class Put> T add_odd_modes(T* x, T sum, Put put) const
    {
        for (int k = pairs; k > 0; k--) {
            T* const p = x + 2 * k - odd;
            const T even = p[odd], before = sum;
            sum += p[!odd];
            put(p, even, odd ? before : sum);
        }
        return odd ? sum : sum + x[1];
    }
    bool sine(T* x) const
    {
        x[0] = add_odd_modes(x, 0, [](T* p, T even, T sum) { p[0] = sum / 2, p[1] = -even / 2; }) / 2;
        if (!odd) x[1] = 0;
        if (DftiComputeBackward(plan, x)) return false;
        for (int j = 0; j < pairs; j++) {
            const T a = x[j + 1], b = x[n - 1 - j], t = tables[j] * (a + b), d = (a - b) / 2;
            x[j + 1] = t + d;
            x[n - 1 - j] = t - d;
        }
        if (!odd) x[m] *= 2 * tables[m - 1];  // apart: pairs that don't overlap fill the registers
        x[0] = x[n] = 0;
        return true;
    }
    bool cosine(T* x) const
    {
        const T sum = add_odd_modes(x, odd ? x[n] / 2 : 0, [](T* p, T even, T sum) { p[0] = even, p[1] = -sum; });
        if (!odd) x[1] = x[n];
        if (DftiComputeBackward(plan, x)) return false;
        const T first = x[0] / 2;
        x[0] = first + sum;
        x[n] = first - sum;
        for (int j = 0; j < pairs; j++) {
            const T a = x[j + 1], b = x[n - 1 - j];
            const T mean = (a + b) / 4, t = tables[2 * j] * sum - tables[2 * j + 1] * (a - b) / 2;
            x[j + 1] = mean + t;
            x[n - 1 - j] = mean - t;
        }
        if (!odd) x[m] /= 2;
        return true;
    }
    bool operator()(T* x) const { return pair == dd ? sine(x) : cosine(x); }
};

// The same between sides with values. These take many waves, and on long axes single precision has no digits for them:
// so a straight line between the sides goes back by itself where that helps.
template <class T> struct BetweenValues {
    const FromModes<T> rest;
    const int n = rest.n;
    const Work<T, 2048> falling{uint64_t(n) + 1};  // the wave of a line from 1 to 0
    bool made = false;

    // With a large q or rough values the solution leaves the sides at once, and a line would only add rounding. Fast
    // waves tell, since they come from jumps: a line has to take a third of them away.
    bool helps(const T* x, T low, T high) const
    {
        T before = 0, after = 0;
        const int first = n / 8 * 2;
        for (int k = first; k < first + 8; k++) {
            before += std::fabs(x[k]);
            after += std::fabs(x[k] - (k % 2 ? low + high : low - high) * falling[k]);
        }
        return T(1.5) * after < before;
    }
    bool operator()(T* x)
    {
        const T low = x[0], high = x[n];
        if (n < 64 || (!low && !high)) return rest(x);  // short axes have digits enough
        if (!std::exchange(made, true)) {
            const double step = std::tan(std::numbers::pi / 2 / n);
            double tangent = step;  // of k steps
            for (int k = 1; 2 * k <= n; k++, tangent = (tangent + step) / (1 - tangent * step))
                falling[k] = 1 / (n * tangent), falling[n - k] = tangent / n;
            falling[0] = falling[n] = 0;
        }
        if (!helps(x, low, high)) return rest(x);
        add_waves(+falling, n, -low, -high, x);
        if (!rest(x)) return false;
        for (int i = 1; i < n; i++) x[i] += low + (high - low) / n * i;
        return true;
    }
};

// The staggered cosine transform, with work memory for all lines.
template <class T, bool forward> struct Mixed {
    const int pair, n;
    const Handle plan;
    const Staggered<T> staggered;
    const Work<T, 1024> work{uint64_t(n)};

    void add_wave(T* x, T size) const
    {
        const T* const sines = staggered.tables + n;  // of (2k + 1) pi / 2n; the other half mirrors them
        const auto sign = [=](int k) { return k % 2 ? -size : size; };
        for (int k = 0; k < n / 2; k++) x[k] += sign(k) * sines[k];
        if (n % 2) x[n / 2] += sign(n / 2);
        for (int k = 0; k < n / 2; k++) x[n - 1 - k] += sign(n - 1 - k) * sines[k];
    }
    bool operator()(T* x) const
    {
        if (forward) {
            if (pair == dn) std::reverse(x, x + n + 1);
            x[0] *= 2;
            const T known = leave_out(x[n - 1], x[n - 2]);
            staggered.leave_nodes(x, work);
            if (DftiComputeBackward(plan, +work)) return false;
            staggered.reach_halves(work, x, T(1) / n);
            if (known) add_wave(x, 2 * known / n);
        } else {
            staggered.leave_halves(x, work);
            if (DftiComputeForward(plan, +work)) return false;
            staggered.reach_nodes(work, x, T(0.5));
        }
        x[n] = 0;
        if (!forward && pair == dn) std::reverse(x, x + n + 1);
        return true;
    }
};

template <class T> void transpose(int rows, int columns, const T* a, int lda, T* b, int ldb)
{
    if constexpr (sizeof(T) == 8) zqr_trans_r7v_zqr_domatcopy('C', 'T', rows, columns, 1, a, lda, b, ldb);
    else zqr_trans_r7v_zqr_somatcopy('C', 'T', rows, columns, 1, a, lda, b, ldb);
}

// Takes all lines along an axis through `transform`. A line's first number stands at `in` before it, at `out` after it.
// Lines that lie across the memory go together with their neighbours, so that each access serves several.
template <class T, class Line> bool each_line(Task& task, int axis, int n, int in, int out, Line& transform)
{
    const Grid grid(task);
    const int nodes = grid.nodes[axis], room = ((n + 2) | 15) + 1;
    const int64_t step = grid.stride[axis], next_plane = grid.stride[axis + 1];
    const int together = step == 1 ? 1 : 64 / sizeof(T);
    const Work<T, 4096> line(uint64_t(room) * together);
    if (!line) return false;

    for (int64_t plane = 0; plane < grid.stride[3]; plane += next_plane)
        for (int64_t i = 0; i < step; i += together) {
            const int count = std::min<int64_t>(together, step - i);
            T* const f = task.grid.as<T>() + plane + i;
            if (step == 1 && nodes == n + 1) {  // a whole line needs no copy
                if (!transform(f)) return false;
                continue;
            }
            if (step == 1) std::copy_n(f, nodes, line + in);
            else transpose<T>(count, nodes, f, step, line + in, room);
            for (int l = 0; l < count; l++) if (!transform(line + l * room)) return false;
            if (step == 1) std::copy_n(line + out, nodes, f);
            else transpose<T>(nodes, count, line + out, room, f, step);
        }
    return true;
}

template <class T, bool forward, int axis, int slot, bool plane, int pair> bool transform(Task& task)
{
    const int n = intervals(task, axis);
    if (pair == pp) {
        const Periodic<T, forward> line(n, task.plans[slot]);
        return line.ready() && each_line<T>(task, axis, n, 0, 0, line);
    }
    const T* const table = tables(task.par.as<T>(), task.ipar, slot, pair, plane);
    const Handle plan = plane ? task.transform : task.box_transforms[slot];
    const int node = task.compact ? unknowns(pair, n).first : 0, mode = task.compact ? modes(pair, n).first : 0;
    const int in = forward ? node : mode, out = forward ? mode : node;
    if constexpr (mixed(pair)) {
        const Mixed<T, forward> line{pair, n, plan, {n, table + 2}};
        return line.work && each_line<T>(task, axis, n, in, out, line);
    }
    if constexpr (forward) {
        ToModes<T> line{pair, n, plan, task.ipar + TRANSFORM + 20 * slot, table, task.has_values != 0};
        return line.sines && each_line<T>(task, axis, n, in, out, line);
    } else if constexpr (plane && pair == dd && sizeof(T) == 4) {
        BetweenValues<T> line{{pair, n, plan, table + 2}};
        return line.falling && each_line<T>(task, axis, n, in, out, line);
    } else {
        const FromModes<T> line{pair, n, plan, table + 2};
        return each_line<T>(task, axis, n, in, out, line);
    }
}

} // namespace

#define STEPS(s, T, name, pair, ...)                                                               \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_ft_##name##_##pair, step<transform<T, true, __VA_ARGS__, pair>>) \
    ZQR_EXPORT_AS(zqr_pdepl_##s##_inv_ft_##name##_##pair, step<transform<T, false, __VA_ARGS__, pair>>)
// The axis, the number of its transform, whether in the plane
#define AXIS(s, T, name, ...)                                                   \
    STEPS(s, T, name, dd, __VA_ARGS__) STEPS(s, T, name, dn, __VA_ARGS__)       \
    STEPS(s, T, name, nd, __VA_ARGS__) STEPS(s, T, name, nn, __VA_ARGS__)       \
    STEPS(s, T, name, pp, __VA_ARGS__)
#define AXES(s, T) AXIS(s, T, 2d, 0, 0, true) AXIS(s, T, 3d_x, 0, 0, false) AXIS(s, T, 3d_y, 1, 1, false)
ZQR_SD(AXES)
AXIS(s, float, 3d_z, 2, 0, false)

ZQR_EXPORT void zqr_pdepl_pl_get_max_thread(int* count, int*) { *count = 1; }

} // namespace zqr::pde
