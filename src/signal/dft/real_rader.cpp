// Transforms of a prime number p of reals. Sums of x[n] (cos + sin)(2 pi n k / p) for k and -k make a number of the
// spectrum, and the same sums of its parts make the reals again. The powers of a primitive root g order all numbers but
// the first so that the sums are a convolution of p - 1 reals: a cyclic one if that has small factors, else part of a
// longer one.
#include "planner.h"
#include "signal/gen/lanes.h"
#include "signal/gen/sums.h"

#include <algorithm>

namespace zqr::signal {

template <class T>
int build_real_rader(DftPlan<T>& plan, int p, int length, const Cx<T>* base, PlanMemory& tables, PlanMemory& scratch)
{
    const int n = p - 1;
    plan.convolution_length = length;
    const int64_t bytes = length * int64_t(sizeof(T));
    if (!tables.take(plan.starts, 2 * n * int64_t(sizeof(int))) || !tables.take(plan.filter, bytes)) return no_memory;
    DftPlan<T> inner;
    int status = build_inner_plan(plan, inner, length, tables, scratch, DftKind::real);
    if (!status) status = set_buffer(plan.work_size, bytes + inner.work_size + 128);
    if (status) return status;

    char* work;
    if (!scratch.take(work, inner.work_size + 64)) return no_memory;
    if (int* const power = plan.starts) {
        const int g = primitive_root(p);
        for (int q = 0, x = 1; q < 2 * n; q++, x = x * g % p) power[q] = x;
        const auto filter = (T*)plan.filter;
        std::fill_n(filter, length, T(0));
        const T scale = T(1) / length;
        const auto term = [&](int q) { return (base[power[q]].re - base[power[q]].im) * scale; };
        for (int s = 0; s < n; s++) filter[s] = term(n - s);
        for (int s = 1; s < n; s++) filter[length - s] = term(s);
        status = transform_reals<T, forward>(*plan.inner, filter, filter, work);
    }
    scratch.give_back(work);
    return status;
}

namespace {

// Gives the sum of all numbers as well.
template <class T> int convolve(const DftPlan<T>& plan, int n, T* x, T& sum)
{
    const int length = plan.convolution_length;
    void* const work = aligned(x + length);
    std::fill(x + n, x + length, T(0));
    if (const int status = transform_reals<T, forward>(*plan.inner, x, x, work)) return status;
    sum = x[0];
    const auto z = (Cx<T>*)x;
    const Cx<T>* const filter = plan.filter;
    z[0] = {z[0].re * filter[0].re, z[0].im * filter[0].im};  // the first and the middle one, both real
    sweep<Cx<T>>(length / 2 - 1, 0, [&](auto at) { at.store(z + 1, at.load(z + 1) * at.load(filter + 1)); });
    return transform_reals<T, inverse>(*plan.inner, x, x, work);
}

} // namespace

// With h = (p - 1) / 2, numbers q and q + h of the convolution belong to k and -k.
template <class T, int sign> int real_rader(const DftPlan<T>& plan, const T* src, T* dst, T* x)
{
    const int p = plan.length, n = p - 1, h = n / 2;
    const int* const power = plan.starts;
    const T first = src[0];
    T sum;
    if (sign == forward) {
        for (int q = 0; q < n; q++) x[q] = src[power[q]];
        if (const int status = convolve(plan, n, x, sum)) return status;
        for (int s = 0; s < h; s++) {
            const int at = power[n - s], k = std::min(at, p - at);
            const T im = (x[s + h] - x[s]) / 2;
            dst[2 * k - 1] = first + (x[s + h] + x[s]) / 2;
            dst[2 * k] = k == at ? im : -im;
        }
    }
    else {
        for (int q = 0; q < h; q++) {
            const int at = power[q], k = std::min(at, p - at);
            const T re = src[2 * k - 1], im = k == at ? src[2 * k] : -src[2 * k];
            x[q] = re - im;
            x[q + h] = re + im;
        }
        if (const int status = convolve(plan, n, x, sum)) return status;
        for (int s = 0; s < n; s++) dst[power[n - s]] = first + x[s];
    }
    dst[0] = first + sum;
    return primitive_ok;
}

#define REAL_RADER(T)                                                                             \
    template int build_real_rader(DftPlan<T>&, int, int, const Cx<T>*, PlanMemory&, PlanMemory&); \
    template int real_rader<T, forward>(const DftPlan<T>&, const T*, T*, T*);                     \
    template int real_rader<T, inverse>(const DftPlan<T>&, const T*, T*, T*);
REAL_RADER(float)
REAL_RADER(double)

} // namespace zqr::signal
