// Transforms of n = f m numbers: f lines of m, each of every f-th number, then m columns of f across their spectra.
// Columns have codelets; lines have one too, or a plan of their own.
#include "two_stages.h"
#include "signal/codelets/columns.h"
#include "trans/copy.h"

#include <algorithm>

namespace zqr::signal {
namespace {

template <class T> constexpr int columns = 16 / sizeof(Cx<T>);  // in a register

// Of the twiddles of one direction.
template <class T> int table_size(int f, int m) { return 2 * (m + m % columns<T>) * (f - 1); }

// Writes both directions at once: the first table_size numbers multiply by w, the next by its
// conjugate, so they differ in the signs of the imaginary parts alone. A twiddle takes two complex
// numbers: its real part twice, and its imaginary part with either sign.
template <class T> void fill_for_codelet(Cx<T>* out, int f, int m, const Cx<T>* base, int step)
{
    const int size = table_size<T>(f, m);
    // With an odd m, the last pair of float columns steps back over the one before: for m = 5 the
    // groups are 0 1, 2 3 and 3 4. That is why table_size rounds m up. m must be at least
    // columns<T>.
    for (int j = 0; j < m; j += columns<T>)
        for (int digit = 1; digit < f; digit++, out += columns<T>)
            for (int i = std::min(j, m - columns<T>), end = i + columns<T>; i < end; i++, out++) {
                const Cx<T> w = base[i * digit * step];
                out[0] = out[size] = {w.re, w.re};
                out[columns<T>] = {-w.im, w.im};
                out[columns<T> + size] = {w.im, -w.im};
            }
}

} // namespace

template <class T>
int build_two_stages(DftPlan<T>& plan, int f, int m, const Cx<T>* base, int order, PlanMemory& tables,
    PlanMemory& scratch)
{
    plan.levels[0] = {f, m, 1, 1, nullptr, nullptr};
    plan.levels[1].factor = m;
    Cx<T>*& twiddles = plan.levels[0].twiddles;
    const int64_t element = sizeof(Cx<T>);
    // The table base has order roots, and order must be a multiple of f m. The largest index, (f -
    // 1)(m - 1) step, stays below order: f = 4, m = 6 and order = 48 give step 2 and at most 30.
    const int step = order / (f * m);
    // This choice fixes the layout of the twiddles. two_stages asks the same question again to
    // read them, so both must get the same answer.
    const bool joins = joins_at_once<T>(f, f * m);
    if (!tables.take(twiddles, element * (joins ? 2 * table_size<T>(f, m) : f * m))) return no_memory;
    // A successful take can leave twiddles null: then nothing is filled, but the work size is
    // still set below.
    if (twiddles && joins) fill_for_codelet(twiddles, f, m, base, step);
    else if (twiddles)
        for (int r = 0; r < f; r++)
            for (int k = 0; k < m; k++) twiddles[r * m + k] = base[r * k * step];
    return build_lines(plan, m, element * f * m, tables, scratch);
}

template <class T>
int build_lines(DftPlan<T>& plan, int m, int64_t own_work, PlanMemory& tables, PlanMemory& scratch)
{
    // More than the sum of the parts is needed, as two_stages gives the lines aligned(work + n),
    // which can lie past work + n.
    if (m <= longest_codelet) return set_buffer(plan.work_size, own_work + 128);
    DftPlan<T> inner;
    const int status = build_inner_plan(plan, inner, m, tables, scratch);
    return status ? status : set_buffer(plan.work_size, own_work + inner.work_size + 192);
}

template <class T, int sign>
void transform_long_lines(const DftPlan<T>& plan, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, T factor,
    Cx<T>* work)
{
    const DftPlan<T>& inner = *plan.inner;
    const int m = plan.levels[0].columns;
    // Transforms of a prime length gather their numbers: in the cache, they do so from where these are.
    const bool gathers = inner.method == Method::rader && count * m < 1 << 19;
    // The copy is told neither from.dist nor to.stride and relies on both being 1. If from.at
    // equals to.at, the lines must already lie contiguously in place.
    if (!gathers && from.at != to.at)
        trans::copy_transposed(m, count, [](auto x) { return x; }, from.at, from.stride, to.at, to.dist);
    for (int r = 0; r < count; r++, from.at += from.dist, to.at += to.dist) {
        if (gathers) rader<T, sign>(inner, from.at, from.stride, to.at, m, work);
        else transform<T, sign>(inner, to.at, to.at, m, work);
        if (factor != 1) scale(&to.at->re, 2 * m, factor);
    }
}

template <class T, int sign>
void two_stages(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work, T factor)
{
    const auto& [f, m, stride, run, direct, twiddles] = plan.levels[0];
    constexpr bool backward = sign == inverse;
    const int n = f * m;
    // The lines go completely into work before dst is written, so src and dst may be the same. The
    // factor is applied here, which is why the columns get none.
    transform_lines<T, sign>(plan, {src, f, 1}, {work, 1, m}, f, factor, aligned(work + n));
    if (joins_at_once<T>(f, n))
        return joining_codelet<T>(f)(work, dst, m, twiddles + backward * table_size<T>(f, m), backward);
    const Cx<T>* const w = twiddles;
    sweep<Cx<T>>(n, 0, [&](auto at) { at.store(work, conj(at.load(w), backward) * at.load(work)); });
    codelet<T>(f)({work, m, 1}, {dst, m, 1}, m, backward, 1);
}

#define STAGES(T, sign)                                                                                  \
    template void two_stages<T, sign>(const DftPlan<T>&, const Cx<T>*, Cx<T>*, Cx<T>*, T);               \
    template void transform_long_lines<T, sign>(const DftPlan<T>&, Strided<const Cx<T>>, Strided<Cx<T>>, \
        int, T, Cx<T>*);
#define TWO_STAGES(T)                                                                                  \
    template int build_two_stages(DftPlan<T>&, int, int, const Cx<T>*, int, PlanMemory&, PlanMemory&); \
    template int build_lines(DftPlan<T>&, int, int64_t, PlanMemory&, PlanMemory&);                     \
    STAGES(T, forward)                                                                                 \
    STAGES(T, inverse)
TWO_STAGES(float)
TWO_STAGES(double)

} // namespace zqr::signal
