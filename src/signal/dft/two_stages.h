// What the transforms of complex numbers and of reals in two stages share.
#pragma once

#include "planner.h"
#include "signal/gen/lanes.h"

namespace zqr::signal {

// Whether one codelet turns and joins the spectra of f lines, n numbers. Its twiddles take four times the memory of the
// numbers: longer transforms keep them once, and turn first.
template <class T> bool joins_at_once(int f, int n) { return f <= longest_joining && n * sizeof(Cx<T>) < 2 << 20; }

// ---- The first stage: `count` lines of m numbers

// Lines without a codelet get a plan of their own, the inner one. Its work memory lies behind that of the stages.
template <class T>
int build_lines(DftPlan<T>& plan, int m, int64_t own_work, PlanMemory& tables, PlanMemory& scratch);

// From anywhere to contiguous lines.
template <class T, int sign>
void transform_long_lines(const DftPlan<T>& plan, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, T factor,
    Cx<T>* work);

// Long codelets for pairs of float lines and for single ones don't fit into the cache together, so an odd last line
// goes with the one before it again.
template <class T, int sign>
ZQR_INLINE void transform_lines(const DftPlan<T>& plan, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count,
    T factor, Cx<T>* work)
{
    if (plan.inner) return transform_long_lines<T, sign>(plan, from, to, count, factor, work);
    const int m = plan.levels[0].columns;
    const auto transform_line = codelet<T>(m);
    const bool again = sizeof(T) == 4 && m > 32 && count > 1 && count % 2;
    transform_line(from, to, count - again, sign == inverse, factor);
    if (!again) return;
    from.at += (count - 2) * from.dist;
    to.at += (count - 2) * to.dist;
    transform_line(from, to, 2, sign == inverse, factor);
}

} // namespace zqr::signal
