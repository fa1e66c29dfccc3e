// Transforms of a prime number p of numbers. The powers of a primitive root g order all of them but the first:
//     y[g^-s] = x[0] + sum over q of x[g^q] w^(g^(q - s)),    w = exp(-2 pi i / p).
// That is a cyclic convolution of p - 1 numbers, which has small factors where p has none.
#include "planner.h"
#include "signal/gen/sums.h"

#include <cmath>

namespace zqr::signal {

template <class T>
int build_rader(DftPlan<T>& plan, int p, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch)
{
    const int n = p - 1;
    const int64_t element = sizeof(Cx<T>);
    if (!tables.take(plan.starts, 2 * n * int64_t(sizeof(int))) || !tables.take(plan.filter, n * element))
        return no_memory;
    DftPlan<T> inner;
    int status = build_inner_plan(plan, inner, n, tables, scratch);
    if (!status) status = set_buffer(plan.work_size, element * n + inner.work_size + 128);
    if (status) return status;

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

template <class T, int sign>
void rader(const DftPlan<T>& plan, const Cx<T>* src, int step, Cx<T>* dst, int p, Cx<T>* buffer)
{
    Cx<T>* const work = aligned(buffer);  // as it is, but the compiler learns it here
    const int n = p - 1;
    const int* const power = plan.starts;
    Cx<T>* const inner_work = aligned(work + n);
    const auto first = load1(src);
    for (int q = 0; q < n; q++) store1(work + q, load1(src + power[q] * step));
    transform<T, forward>(*plan.inner, work, work, n, inner_work);
    const Cx<T>* const filter = plan.filter;
    store1(dst, first + load1(work));
    sweep<Cx<T>>(n, 0, [&](auto at) { at.store(work, at.load(work) * at.load(filter)); });
    transform<T, inverse>(*plan.inner, work, work, n, inner_work);
    // The inverse at k is the forward transform at -k, and -1 is the middle power.
    const int* const place = power + (sign == inverse ? n / 2 : 0);
    for (int s = 0; s < n; s++) store1(dst + place[n - s], first + load1(work + s));
}

#define RADER(T)                                                                                \
    template int build_rader(DftPlan<T>&, int, const Cx<T>*, int, PlanMemory&, PlanMemory&);    \
    template void rader<T, forward>(const DftPlan<T>&, const Cx<T>*, int, Cx<T>*, int, Cx<T>*); \
    template void rader<T, inverse>(const DftPlan<T>&, const Cx<T>*, int, Cx<T>*, int, Cx<T>*);
RADER(float)
RADER(double)

} // namespace zqr::signal
