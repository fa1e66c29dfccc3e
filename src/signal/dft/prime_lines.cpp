// Transforms of n = f p numbers with a large prime p: f lines of p numbers, then p codelets across their spectra as in
// the transforms of two stages. The powers of a primitive root g order all numbers of a line but the first:
//     y[g^-s] = x[0] + sum over q of x[g^q] w^(g^(q - s)),    w = exp(-2 pi i / p).
// That is a cyclic convolution of p - 1 numbers, which has small factors where p has none.
#include "planner.h"
#include "signal/codelets/columns.h"
#include "signal/gen/sums.h"

#include <cmath>

namespace zqr::signal {

int large_prime(int n)
{
    int p = beside_butterflies(n);
    for (int d = largest_butterfly + 4; d * d <= p; d += 2)
        while (p % d == 0 && p > d) p /= d;
    // With larger factors of p - 1, results would lose digits.
    const bool pays = p > longest_codelet && n / p <= longest_joining && column_factor(p - 1) &&
                      beside_butterflies(p - 1) <= 17;
    return pays ? p : 0;
}

template <class T>
int build_prime_lines(DftCtx<T>& plan, int f, int p, const Cx<T>* base, int order, PlanMemory& tables,
    PlanMemory& scratch)
{
    constexpr int element = sizeof(Cx<T>);
    const int n = p - 1;
    plan.levels[0] = {f, p, 1, 1, nullptr, nullptr};
    if (f > 1)
        if (const int status = build_two_stages(plan, f, p, base, order, tables)) return status;
    if (!tables.take(plan.starts, 2 * n * int64_t(sizeof(int))) || !tables.take(plan.filter, n * int64_t(element)))
        return no_memory;
    DftCtx<T> inner;
    int status = build_inner_plan(plan, inner, n, tables, scratch);
    if (status) return status;
    plan.work_size = element * (f * p + n) + inner.work_size + 192;

    Cx<T>* work;
    if (!scratch.take(work, inner.work_size)) return no_memory;
    if (int* const power = plan.starts) {
        const int g = primitive_root(p);
        for (int q = 0, x = 1; q < 2 * n; q++, x = x * g % p) power[q] = x;
        for (int s = 0; s < n; s++) plan.filter[s] = base[power[n - s] * (order / p)];
        status = transform<T, forward>(inner, plan.filter, plan.filter, n, work, 1 / T(n));
        // All of its numbers but the first have the same size. Without their rounding errors the results have fewer.
        plan.filter[0] = T(-1.0 / n);
        for (int k = 1; k < n; k++) {
            const double re = plan.filter[k].re, im = plan.filter[k].im, scale = std::sqrt(p / (re * re + im * im)) / n;
            plan.filter[k] = {T(re * scale), T(im * scale)};
        }
    }
    scratch.give_back(work);
    return status;
}

namespace {

// Of numbers `step` apart.
template <class T, int sign> void transform_line(const DftCtx<T>& plan, const Cx<T>* x, int step, Cx<T>* y, Cx<T>* work)
{
    const int n = plan.levels[0].columns - 1;
    const int* const power = plan.starts;
    Cx<T>* const inner_work = aligned(work + n);
    const Cx<T> first = x[0];
    for (int q = 0; q < n; q++) store1(work + q, load1(x + power[q] * step));
    transform<T, forward>(*plan.convolution, work, work, n, inner_work);
    y[0] = first + work[0];
    sweep<Cx<T>>(n, 0, [&](auto at) { at.store(work, at.load(work) * at.load(plan.filter)); });
    work[0] = work[0] + first;
    transform<T, inverse>(*plan.convolution, work, work, n, inner_work);
    // The inverse at k is the forward transform at -k, and -1 is the middle power.
    const int* const place = power + (sign == inverse ? n / 2 : 0);
    for (int s = 0; s < n; s++) store1(y + place[n - s], load1(work + s));
}

} // namespace

template <class T, int sign> void prime_lines(const DftCtx<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work)
{
    const auto& [f, p, stride, run, direct, twiddles] = plan.levels[0];
    Cx<T>* const line_work = aligned(work + f * p);
    if (f == 1) return transform_line<T, sign>(plan, src, 1, dst, line_work);
    for (int r = 0; r < f; r++) transform_line<T, sign>(plan, src + r, f, work + r * p, line_work);
    join_lines<T, sign>(plan, work, dst);
}

#define PRIME_LINES(T)                                                                                     \
    template int build_prime_lines(DftCtx<T>&, int, int, const Cx<T>*, int, PlanMemory&, PlanMemory&);     \
    template void prime_lines<T, forward>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*);                 \
    template void prime_lines<T, inverse>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*);
PRIME_LINES(float)
PRIME_LINES(double)

} // namespace zqr::signal
