// Transforms of lengths with large prime factors. With the chirp c[n] = exp(-pi i n^2 / N) a transform is a
// convolution, y[k] = c[k] sum over n of x[n] c[n] conj(c[k - n]), and that runs through transforms of a longer,
// smooth length.
#include "planner.h"
#include "signal/gen/arrays.h"

#include <algorithm>

namespace zqr::signal {

int convolution_length(int n, bool for_caller)
{
    static constexpr int lengths[] = {128, 144, 160, 192, 200, 256, 288, 320, 384, 400, 512, 576, 640, 768, 800, 1024,
        1152, 1280, 1536, 1600, 2048, 2304, 2560, 3072, 3200, 4096, 4608, 5120, 6144, 6400, 8192};
    const int least = 2 * n - 1;
    for (const int length : lengths)
        if (length >= least) return length;
    int length = 8192;
    while (length < least) length *= 2;
    // These take 70, 80 and 90 % of the time of a power of two, the last one while they fit into the cache.
    for (const int sixteenths : {9, 10, 12}) {
        const bool pays = sixteenths == 10 || (!for_caller && (sixteenths == 9 || length < 1 << 20));
        if (pays && length / 16 * sixteenths >= least) return length / 16 * sixteenths;
    }
    return length;
}

namespace {

// Convolves the first n numbers of `work`, the input times the chirp, with the conjugate chirp.
template <class T> int convolve(const DftPlan<T>& plan, int n, Cx<T>* work)
{
    const int length = plan.convolution_length;
    const int half = length / 2 + 1;
    const Cx<T>* const filter = plan.filter;
    std::fill(work + n, work + length, Cx<T>(0));
    if (const int status = transform<T, forward>(*plan.inner, work, work, length, work + length)) return status;
    sweep<Cx<T>>(half, 0, [&](auto at) { at.store(work, at.load(work) * at.load(filter)); });
    Cx<T>* const rest = work + half;
    sweep<Cx<T>>(length - half, 0, [&](auto at) { at.store(rest, at.load(rest) * at.load(filter + half - 2, -1)); });
    return transform<T, inverse>(*plan.inner, work, work, length, work + length);
}

} // namespace

template <class T>
int build_bluestein(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch)
{
    constexpr int element = sizeof(Cx<T>);
    const int length = convolution_length(n, tables.is_callers());
    plan.method = Method::bluestein;
    plan.convolution_length = length;
    // Half of the filter is enough; a caller's memory has room for all of it, which saves work memory.
    const int apart = tables.is_callers() ? 0 : length, kept = apart ? length / 2 + 1 : length;
    if (!tables.take(plan.chirp, n * int64_t(element)) || !tables.take(plan.filter, kept * int64_t(element)))
        return no_memory;
    DftPlan<T> inner;
    int status = build_inner_plan(plan, inner, length, tables, scratch);
    if (status) return status;
    if ((status = set_buffer(plan.work_size, int64_t(element) * length + inner.work_size + 64))) return status;

    Cx<T>* work;
    if (!scratch.take(work, apart * int64_t(element) + inner.work_size)) return no_memory;
    Cx<T>* const filter = apart ? work : plan.filter;
    if (Cx<T>* const chirp = plan.chirp) {
        if (order == n) {  // the chirp needs the roots of order 2 n
            fill_roots(filter, 2 * n);
            base = filter;
        }
        for (int k = 0, square = 0; k < n; k++) {
            chirp[k] = base[square];
            if ((square += 2 * k + 1) >= 2 * n) square -= 2 * n;
        }
        std::fill(filter, filter + length, Cx<T>(0));
        for (int k = 0; k < n; k++) filter[k] = filter[k ? length - k : 0] = conj(chirp[k]);
        status = transform<T, forward>(inner, filter, filter, length, work + apart, 1 / T(length));
        if (apart) std::copy(filter, filter + kept, plan.filter);
    }
    scratch.give_back(work);
    return status;
}

template int build_bluestein(DftPlan<float>&, int, const Cx<float>*, int, PlanMemory&, PlanMemory&);
template int build_bluestein(DftPlan<double>&, int, const Cx<double>*, int, PlanMemory&, PlanMemory&);

// An inverse transform is the conjugate of the forward one of the conjugates.
template <int sign, class From, class To, class T>
int bluestein(const DftPlan<T>& plan, From src, To dst, int n, Cx<T>* work)
{
    constexpr bool backward = sign == inverse;
    const Cx<T>* const chirp = plan.chirp;
    sweep<Cx<T>>(n, 0, [&](auto at) ZQR_LAMBDA {
        const Pack<Cx<T>> x = at.whole ? src.load(at.i) : src.load1(at.i);
        at.store(work, conj(x, backward) * at.load(chirp));
    });
    if (const int status = convolve(plan, n, work)) return status;
    sweep<Cx<T>>(n, 0, [&](auto at) ZQR_LAMBDA {
        const Pack<Cx<T>> y = conjugate(at.load(work) * at.load(chirp), backward);
        at.whole ? dst.store(at.i, y) : dst.store1(at.i, y);
    });
    return primitive_ok;
}

// Half spectra lie in pairs after the first number, or after the first two if n is even.
template <class T> int bluestein_real(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work)
{
    const int n = plan.length;
    const Cx<T>* const chirp = plan.chirp;
    for (int k = 0; k < n; k++) work[k] = {src[k] * chirp[k].re, src[k] * chirp[k].im};
    if (const int status = convolve(plan, n, work)) return status;
    dst[0] = (work[0] * chirp[0]).re;
    if (n % 2 == 0) dst[1] = (work[n / 2] * chirp[n / 2]).re;
    for (int k = 1; 2 * k < n; k++) {
        const Cx<T> y = work[k] * chirp[k];
        dst[2 * k - n % 2] = y.re;
        dst[2 * k + 1 - n % 2] = y.im;
    }
    return primitive_ok;
}

// Transforms the conjugate of the whole spectrum forward.
template <class T> int bluestein_real_inverse(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work)
{
    const int n = plan.length;
    const Cx<T>* const chirp = plan.chirp;
    work[0] = src[0];
    if (n % 2 == 0) work[n / 2] = src[1];
    for (int k = 1; 2 * k < n; k++) {
        work[n - k] = {src[2 * k - n % 2], src[2 * k + 1 - n % 2]};
        work[k] = conj(work[n - k]);
    }
    for (int k = 0; k < n; k++) work[k] = work[k] * chirp[k];
    if (const int status = convolve(plan, n, work)) return status;
    for (int k = 0; k < n; k++) dst[k] = (work[k] * chirp[k]).re;
    return primitive_ok;
}

namespace {

template <class T>
int count_convolution(DftPlan<T>* plan, int n, int order, int* tables_size, int* scratch_size, int* buffer_size)
{
    auto tables = PlanMemory::counted(), scratch = PlanMemory::counted();
    const int status = build_bluestein<T>(*plan, n, nullptr, order, tables, scratch);
    *tables_size = tables.bytes();
    *scratch_size = scratch.bytes();
    *buffer_size = up64(plan->work_size);
    return status;
}
template <class T>
int place_convolution(DftPlan<T>* plan, int n, const Cx<T>* base, int order, void* tables_at, void* scratch_at)
{
    auto tables = PlanMemory::placed(tables_at), scratch = PlanMemory::placed(scratch_at);
    return build_bluestein(*plan, n, base, order, tables, scratch);
}
template <class T> int allocate_convolution(DftPlan<T>* plan, int n, const Cx<T>* base, int order)
{
    auto tables = PlanMemory::allocated(), scratch = PlanMemory::allocated();
    return build_bluestein(*plan, n, base, order, tables, scratch);
}

// Callers outside know one function for both directions. It runs the method that the plan has chosen, for many lengths
// a faster one than the convolution.
template <class T>
int transform_either(const DftPlan<T>* plan, const Cx<T>* src, Cx<T>* dst, int n, int direction, Cx<T>* work)
{
    return (direction < 0 ? transform<T, inverse> : transform<T, forward>)(*plan, src, dst, n, work, 1);
}
template <class T>
int transform_split_either(const DftPlan<T>* plan, const T* re, const T* im, T* dst_re, T* dst_im, int direction,
    Cx<T>* work)
{
    return (direction < 0 ? transform_joined<T, inverse> : transform_joined<T, forward>)(*plan, re, im, dst_re, dst_im,
        work);
}

} // namespace

#define OF_ARRAYS(T, sign, From, To) template int signal::bluestein<sign>(const DftPlan<T>&, From, To, int, Cx<T>*);
#define BLUESTEIN(s, T)                                                                   \
    OF_ARRAYS(T, forward, Interleaved<const Cx<T>>, Interleaved<Cx<T>>)                   \
    OF_ARRAYS(T, inverse, Interleaved<const Cx<T>>, Interleaved<Cx<T>>)                   \
    OF_ARRAYS(T, forward, TwoArrays<const T>, TwoArrays<T>)                               \
    OF_ARRAYS(T, inverse, TwoArrays<const T>, TwoArrays<T>)                               \
    template int signal::bluestein_real(const DftPlan<T>&, const T*, T*, Cx<T>*);         \
    template int signal::bluestein_real_inverse(const DftPlan<T>&, const T*, T*, Cx<T>*); \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeDftConv_##s##f, count_convolution<T>)            \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitDftConv_##s##f, place_convolution<T>)               \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitAllocDftConv_##s##f, allocate_convolution<T>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft_Conv_##s##fc, transform_either<T>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft_Conv_##s##f, transform_split_either<T>)
BLUESTEIN(64, double)
BLUESTEIN(32, float)

} // namespace zqr::signal
