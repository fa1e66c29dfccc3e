// Transforms of n = f m numbers with a codelet for each factor: f of length m, each on every f-th number, then m of
// length f across their spectra.
#include "planner.h"
#include "signal/codelets/columns.h"
#include "signal/gen/lanes.h"

#include <algorithm>

namespace zqr::signal {
namespace {

template <class T> constexpr int columns = 16 / sizeof(Cx<T>);  // in a register

// Of the twiddles of one direction.
template <class T> int table_size(int f, int m) { return 2 * (m + m % columns<T>) * (f - 1); }

} // namespace

template <class T> int second_factor(int n)
{
    if (n <= longest_codelet) return 0;
    const int f = column_factor(n);
    // Single precision takes an odd last column twice: for small factors, passes are faster then.
    return f && sizeof(T) == 4 && beside_butterflies(n) == 1 && n / f % 2 ? 0 : f;
}

template <class T> int build_two_stages(DftCtx<T>& plan, int f, int m, const Cx<T>* base, int order, PlanMemory& tables)
{
    plan.levels[0] = {f, m, 1, 1, nullptr, nullptr};
    plan.levels[1].factor = m;
    Cx<T>*& twiddles = plan.levels[0].twiddles;
    const int64_t element = sizeof(Cx<T>);
    const int size = table_size<T>(f, m);
    if (!tables.take(twiddles, 2 * element * size)) return no_memory;
    if (Cx<T>* out = twiddles) {
        const int step = order / (f * m);
        for (int j = 0; j < m; j += columns<T>)
            for (int digit = 1; digit < f; digit++, out += columns<T>)
                for (int i = std::min(j, m - columns<T>), end = i + columns<T>; i < end; i++, out++) {
                    const Cx<T> w = base[i * digit * step];
                    out[0] = out[size] = {w.re, w.re};
                    out[columns<T>] = {-w.im, w.im};
                    out[columns<T> + size] = {w.im, -w.im};
                }
    }
    return set_buffer(plan.work_size, element * f * m + 128);
}

template <class T, int sign> void join_lines(const DftCtx<T>& plan, const Cx<T>* spectra, Cx<T>* dst)
{
    const auto& [f, m, stride, run, direct, twiddles] = plan.levels[0];
    constexpr bool backward = sign == inverse;
    joining_codelet<T>(f)(spectra, dst, m, twiddles + backward * table_size<T>(f, m), backward);
}

template <class T, int sign>
void two_stages(const DftCtx<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work, T factor)
{
    const auto& [f, m, stride, run, direct, twiddles] = plan.levels[0];
    constexpr bool backward = sign == inverse;
    transform_stage<T>(m, {src, f, 1}, {work, 1, m}, f, backward, factor);
    join_lines<T, sign>(plan, work, dst);
}

#define TWO_STAGES(T)                                                                          \
    template int second_factor<T>(int);                                                        \
    template int build_two_stages(DftCtx<T>&, int, int, const Cx<T>*, int, PlanMemory&);       \
    template void join_lines<T, forward>(const DftCtx<T>&, const Cx<T>*, Cx<T>*);              \
    template void join_lines<T, inverse>(const DftCtx<T>&, const Cx<T>*, Cx<T>*);              \
    template void two_stages<T, forward>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*, T);   \
    template void two_stages<T, inverse>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*, T);
TWO_STAGES(float)
TWO_STAGES(double)

} // namespace zqr::signal
