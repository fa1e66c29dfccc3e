/*
 * Runs planned complex transforms on interleaved data or on separate real and imaginary arrays. An
 * entry turns its handle into a plan, checks the pointers and branches on plan->method, taking
 * work memory where the method needs it. Interleaved entries go through run_plan to transform,
 * which holds the full choice of methods. Split entries mostly join their arrays in the work area
 * and use that same function.
 */
#include "entry.h"
#include "exported.h"
#include "kernels.h"
#include "signal/codelets/codelets.h"
#include "signal/fft/fft.h"
#include "signal/gen/arrays.h"

namespace zqr::signal {

// n must have a kernel of its own (1 to 16, or 32), because the pointer from dft_kernel is called
// without a null test.
template <int sign, class T> ZQR_INLINE int run_kernel(const Cx<T>* src, Cx<T>* dst, int n, T factor)
{
    if (factor != 1) dft_kernel<ScaledComplexKernel<T>>(sign, n)(src, dst, factor);
    else dft_kernel<ComplexKernel<T>>(sign, n)(src, dst);
    return primitive_ok;
}
template <int sign, class T> ZQR_INLINE int run_codelet(const Cx<T>* src, Cx<T>* dst, int n, T factor)
{
    codelet<T>(n)({src, 1, 0}, {dst, 1, 0}, 1, sign == inverse, factor);
    return primitive_ok;
}

template <class T, int sign>
int transform(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, int n, Cx<T>* work, T factor)
{
    int status = primitive_ok;
    // The first three methods receive the factor and return here; those that break do not, so they
    // share the scaling below. Turning one of these returns into a break would apply the factor
    // twice.
    switch (plan.method) {
    case Method::kernel: return run_kernel<sign>(src, dst, n, factor);
    case Method::codelet: return run_codelet<sign>(src, dst, n, factor);
    case Method::two_stages: two_stages<T, sign>(plan, src, dst, work, factor); return status;
    case Method::rader: rader<T, sign>(plan, src, 1, dst, n, work); break;
    case Method::fft: status = fft<sign>(src, dst, plan.fft, work); break;
    case Method::mixed_radix: mixed_radix<T, sign>(plan, src, dst, work); break;
    case Method::out_of_order: out_of_order<T, sign>(plan, src, dst, work); break;
    case Method::bluestein: status = bluestein<sign>(plan, Interleaved{src}, Interleaved{dst}, n, work); break;
    case Method::direct: Exported<T>::direct(src, dst, n, -sign, plan.direct, work); break;
    }
    // The n complex results are scaled as 2 n reals, and left alone after a failure.
    if (factor != 1 && !status) scale(&dst->re, 2 * n, factor);
    return status;
}

namespace {

template <class From, class To> void copy_numbers(int n, From from, To to)
{
    constexpr int together = block<typename To::T>;
    int i = 0;
    for (; i + together <= n; i += together) to.store_block(i, from.load_block(i));
    for (; i < n; i++) to.store1(i, from.load1(i));
}

} // namespace

template <class T, int sign>
int transform_joined(const DftPlan<T>& plan, const T* re, const T* im, T* dst_re, T* dst_im, Cx<T>* work)
{
    const int n = plan.length;
    const TwoArrays<const T> src{re, im};
    const TwoArrays<T> dst{dst_re, dst_im};
    // Bluestein multiplies by the chirp while loading from the two arrays, so it needs no joined
    // copy.
    if (plan.method == Method::bluestein) return bluestein<sign>(plan, src, dst, n, work);
    copy_numbers(n, src, Interleaved{work});
    // Works in place on the first n numbers of work, with the method's own area from the next
    // 64-byte boundary. For n = 10 in double that is byte 192, not 160, if work is aligned; the
    // buffer must cover this gap too.
    const int status = transform<T, sign>(plan, work, work, n, aligned(work + n));
    copy_numbers(n, Interleaved{work}, dst);
    return status;
}

template <class T, DftKind kind, int sign>
int run_plan(const Cx<T>* src, Cx<T>* dst, const DftPlan<T>* plan, void* buffer, const T* own_factor)
{
    // open_plan takes plan by reference and replaces the handle, so no field may be read earlier.
    if (const int status = open_plan<T, kind>(plan, src, dst)) return status;
    // This path reads neither the plan's scale flags nor its factor, and passes buffer on as
    // given, even null. With own_factor the method goes through transform instead, which scales
    // afterwards.
    if (plan->method == Method::fft && !own_factor) return fft<sign>(src, dst, plan->fft, buffer);
    const bool scaled = sign == forward ? plan->scales_forward : plan->scales_inverse;
    // own_factor replaces the plan's factor rather than multiplying it: 0.5 against 0.01 gives
    // 0.5.
    const T factor = own_factor ? *own_factor : scaled ? plan->factor : 1;
    const int n = plan->length;
    if (plan->method == Method::kernel) return run_kernel<sign>(src, dst, n, factor);
    if (plan->method == Method::codelet) return run_codelet<sign>(src, dst, n, factor);
    // Kernels and codelets have returned by now and need no work memory. A null buffer makes
    // WorkBuffer allocate for this call; a work_size of 0 does not count as missing.
    const WorkBuffer<T> work(buffer, plan->work_size);
    if (work.missing) return no_memory;
    return transform<T, sign>(*plan, src, dst, n, work.start, factor);
}

namespace {

template <class T, DftKind kind, int sign>
int transform_interleaved(const Cx<T>* src, Cx<T>* dst, const DftPlan<T>* plan, void* buffer)
{
    return run_plan<T, kind, sign>(src, dst, plan, buffer, nullptr);
}

template <class T, int sign>
int transform_split(const T* re, const T* im, T* dst_re, T* dst_im, const DftPlan<T>* plan, void* buffer)
{
    if (const int status = open_plan<T, DftKind::split>(plan, re, im, dst_re, dst_im)) return status;
    if (plan->method == Method::fft) return fft<sign>(re, im, dst_re, dst_im, plan->fft, buffer);
    const int n = plan->length;
    const bool scaled = sign == forward ? plan->scales_forward : plan->scales_inverse;
    if (plan->method == Method::kernel) {
        if (scaled) dft_kernel<ScaledSplitKernel<T>>(sign, n)(re, im, dst_re, dst_im, plan->factor);
        else dft_kernel<SplitKernel<T>>(sign, n)(re, im, dst_re, dst_im);
        return primitive_ok;
    }
    const WorkBuffer<T> work_buffer(buffer, plan->work_size);
    if (work_buffer.missing) return no_memory;
    Cx<T>* const work = work_buffer.start;
    int status = primitive_ok;
    if (plan->method == Method::mixed_radix) mixed_radix_split<T, sign>(*plan, re, im, dst_re, dst_im, work);
    else status = transform_joined<T, sign>(*plan, re, im, dst_re, dst_im, work);
    // Neither branch above was given the factor, so both arrays are scaled here, n reals each.
    if (scaled && !status) {
        scale(dst_re, n, plan->factor);
        scale(dst_im, n, plan->factor);
    }
    return status;
}

} // namespace

#define RUN_PLAN(T, kind, sign)                                                                                        \
    template int signal::run_plan<T, kind, sign>(const Cx<T>*, Cx<T>*, const DftPlan<T>*, void*, const T*);
// The explicit instantiations let other source files link to templates defined here. With 64,
// double and Fwd the first export is zqr_dft_r7v_rvosDFTFwd_CToC_64fc.
#define ENTRIES(s, T, Direction, sign)                                                                                 \
    RUN_PLAN(T, DftKind::interleaved, sign)                                                                            \
    RUN_PLAN(T, DftKind::out_of_order, sign)                                                                           \
    template int signal::transform<T, sign>(const DftPlan<T>&, const Cx<T>*, Cx<T>*, int, Cx<T>*, T);                  \
    template int signal::transform_joined<T, sign>(const DftPlan<T>&, const T*, const T*, T*, T*, Cx<T>*);             \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFT##Direction##_CToC_##s##fc, transform_interleaved<T, DftKind::interleaved, sign>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTOutOrd##Direction##_CToC_##s##fc,                                                 \
        transform_interleaved<T, DftKind::out_of_order, sign>)                                                         \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFT##Direction##_CToC_##s##f, transform_split<T, sign>)
ENTRIES(64, double, Fwd, forward)
ENTRIES(64, double, Inv, inverse)
ENTRIES(32, float, Fwd, forward)
ENTRIES(32, float, Inv, inverse)

} // namespace zqr::signal
