// Transforms of a prime number p of numbers. The powers of a primitive root g order all of them but the first:
//     y[g^-s] = x[0] + sum over q of x[g^q] w^(g^(q - s)),    w = exp(-2 pi i / p).
// That is a cyclic convolution of p - 1 numbers, which has small factors where p has none.
//
// Reals stay reals: sums of x[n] (cos + sin)(2 pi n k / p) for k and -k make a number of the spectrum, and the same
// sums of its parts make the reals again. If p - 1 has large factors, their convolution is part of a longer one.
#include "planner.h"
#include "signal/gen/sums.h"

#include <algorithm>
#include <cmath>

namespace zqr::signal {
namespace {

void fill_powers(int* power, int p)  // over two periods
{
    const int g = primitive_root(p);
    for (int q = 0, x = 1; q < 2 * (p - 1); q++, x = x * g % p) power[q] = x;
}

// The numbers of a cyclic filter's spectrum, but for the first, all have the same size. Without their rounding errors
// the results have fewer.
template <class T> void set_sizes(Cx<T>* z, int count, int p)
{
    for (int k = 0; k < count; k++) {
        const double re = z[k].re, im = z[k].im, scale = std::sqrt(p / (re * re + im * im)) / (p - 1);
        z[k] = {T(re * scale), T(im * scale)};
    }
}

} // namespace

// ---- Complex numbers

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
        fill_powers(power, p);
        for (int s = 0; s < n; s++) plan.filter[s] = base[power[n - s] * (order / p)];
        status = transform<T, forward>(inner, plan.filter, plan.filter, n, work, 1 / T(n));
        plan.filter[0] = T(-1.0 / n);
        set_sizes(plan.filter + 1, n - 1, p);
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

// ---- Reals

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
        fill_powers(power, p);
        const auto filter = (T*)plan.filter;
        std::fill_n(filter, length, T(0));
        const T scale = T(1) / length;
        const auto term = [&](int q) { return (base[power[q]].re - base[power[q]].im) * scale; };
        for (int s = 0; s < n; s++) filter[s] = term(n - s);
        for (int s = 1; s < n; s++) filter[length - s] = term(s);
        status = transform_reals<T, forward>(*plan.inner, filter, filter, work);
        if (length == n) {
            filter[0] = T(-1.0 / n);
            filter[1] = std::copysign(T(std::sqrt(p) / n), filter[1]);
            set_sizes(plan.filter + 1, n / 2 - 1, p);
        }
    }
    scratch.give_back(work);
    return status;
}

namespace {

template <class T> int convolve(const DftPlan<T>& plan, int n, T* x)
{
    const int length = plan.convolution_length;
    void* const work = aligned(x + length);
    std::fill(x + n, x + length, T(0));
    if (const int status = transform_reals<T, forward>(*plan.inner, x, x, work)) return status;
    const auto z = (Cx<T>*)x;
    const Cx<T>* const filter = plan.filter;
    z[0] = {z[0].re * filter[0].re, z[0].im * filter[0].im};  // the first and the middle one, both real
    sweep<Cx<T>>(length / 2 - 1, 0, [&](auto at) { at.store(z + 1, at.load(z + 1) * at.load(filter + 1)); });
    return transform_reals<T, inverse>(*plan.inner, x, x, work);
}

// The sum of all numbers but the first: of reals, or of a spectrum whose half is given. In both, they come in pairs.
template <class T, int sign> ZQR_INLINE Wider<T> sum_but_first(const Cx<T>* pairs, int count)
{
    constexpr int together = 128;  // longer sums would lose digits
    Wider<T> sum = 0;
    for (int i = 0; i < count; i += together) {
        Pack<Cx<T>> part = {};
        sweep<Cx<T>>(std::min(together, count - i), 0, [&](auto at) { part += at.load(pairs + i); }, part);
        const auto [re, im] = part.first();
        sum += Wider<T>(re) + (sign == forward ? im : re);
    }
    return sum;
}

} // namespace

// With h = (p - 1) / 2, numbers q and q + h of the convolution belong to k and -k.
template <class T, int sign> int real_rader(const DftPlan<T>& plan, const T* src, T* dst, T* x)
{
    const int p = plan.length, n = p - 1, h = n / 2;
    const int* const power = plan.starts;
    const T first = src[0];
    const Wider<T> sum = sum_but_first<T, sign>((const Cx<T>*)(src + 1), h);
    // The mean goes by itself: the rounding of its product with the filter would shift all results alike.
    const T mean = sum / n, rest = first - mean;
    if (sign == forward)
        for (int q = 0; q < n; q++) x[q] = src[power[q]] - mean;
    else
        for (int q = 0; q < h; q++) {
            const int at = power[q], k = std::min(at, p - at);
            const T re = src[2 * k - 1] - mean, im = k == at ? src[2 * k] : -src[2 * k];
            x[q] = re - im;
            x[q + h] = re + im;
        }
    if (const int status = convolve(plan, n, x)) return status;
    dst[0] = first + sum;
    if (sign == forward)
        for (int s = 0; s < h; s++) {
            const int at = power[n - s], k = std::min(at, p - at);
            const T im = (x[s + h] - x[s]) / 2;
            dst[2 * k - 1] = rest + (x[s + h] + x[s]) / 2;
            dst[2 * k] = k == at ? im : -im;
        }
    else
        for (int s = 0; s < n; s++) dst[power[n - s]] = rest + x[s];
    return primitive_ok;
}

#define EITHER_WAY(T, sign)                                                                  \
    template void rader<T, sign>(const DftPlan<T>&, const Cx<T>*, int, Cx<T>*, int, Cx<T>*); \
    template int real_rader<T, sign>(const DftPlan<T>&, const T*, T*, T*);
#define RADER(T)                                                                                  \
    template int build_rader(DftPlan<T>&, int, const Cx<T>*, int, PlanMemory&, PlanMemory&);      \
    template int build_real_rader(DftPlan<T>&, int, int, const Cx<T>*, PlanMemory&, PlanMemory&); \
    EITHER_WAY(T, forward)                                                                        \
    EITHER_WAY(T, inverse)
RADER(float)
RADER(double)

} // namespace zqr::signal
