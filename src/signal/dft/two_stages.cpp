// Transforms of n = f m numbers with a codelet for each factor: f of length m, each on every f-th number, then m of length
// f across their spectra.
#include "planner.h"
#include "signal/codelets/codelets.h"
#include "signal/gen/lanes.h"

#include <algorithm>

namespace zqr::signal {
namespace {

template <class T> constexpr int columns = 16 / sizeof(Cx<T>);  // in a register

} // namespace

template <class T> int second_factor(int n)
{
    // In single precision, the passes for small factors are as fast.
    int rest = n;
    for (int p : {2, 3, 5, 7, 11, 13}) while (rest % p == 0) rest /= p;
    if (n <= longest_codelet) return 0;
    for (int f = longest_joining; f > 1; f--) {
        if (n % f == 0 && f * f <= n) return n / f <= longest_codelet ? f : 0;
    }
    return 0;
}

template <class T> int build_two_stages(DftCtx<T>& plan, int f, int m, const Cx<T>* base, int order, PlanMemory& tables)
{
    plan.levels[0] = {f, m, 1, 1, nullptr, nullptr};
    plan.levels[1].factor = m;
    Cx<T>*& twiddles = plan.levels[0].twiddles;
    const int64_t element = sizeof(Cx<T>);
    if (!tables.take(twiddles, element * (m + m % columns<T>) * (f - 1))) return no_memory;
    if (Cx<T>* out = twiddles) {
        const int step = order / (f * m);
        for (int j = 0; j < m; j += columns<T>)
            for (int digit = 1; digit < f; digit++)
                for (int i = j; i < j + columns<T>; i++) *out++ = base[std::min(i, m - 1) * digit * step];
    }
    return set_buffer(plan.work_size, element * f * m + 128);
}

template <class T, int sign>
void two_stages(const DftCtx<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work, T factor)
{
    const auto& [f, m, stride, run, direct, twiddles] = plan.levels[0];
    const auto transform = codelet<T>(m);
    Cx<T>* const spectra = src == dst ? work : dst;
    // An inverse transform is a forward one that reads x[0], x[n - 1], x[n - 2] ... The numbers that include x[0] would
    // wrap around: they stay in order and go through an inverse codelet.
    constexpr int step = sign == forward ? 1 : -1;
    transform({src, f, 0}, {spectra, 1, 0}, 1, sign == inverse, factor);
    const Cx<T>* const next = sign == forward ? src + 1 : src + f * m - 1;
    transform({next, step * f, step}, {spectra + m, 1, m}, f - 1, false, factor);
    joining_codelet<T>(f)(spectra, dst, m, twiddles);
}

#define TWO_STAGES(T)                                                                          \
    template int second_factor<T>(int);                                                        \
    template int build_two_stages(DftCtx<T>&, int, int, const Cx<T>*, int, PlanMemory&);       \
    template void two_stages<T, forward>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*, T);   \
    template void two_stages<T, inverse>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*, T);
TWO_STAGES(float)
TWO_STAGES(double)

} // namespace zqr::signal
