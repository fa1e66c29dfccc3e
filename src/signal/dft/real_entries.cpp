#include "entry.h"
#include "exported.h"
#include "kernels.h"
#include "signal/codelets/codelets.h"
#include "signal/fft/fft.h"

#include <algorithm>

namespace zqr::signal {
namespace {

// For primes: half of the work is for nothing, but that is still up to three times as fast as the methods for reals.
template <class T, int sign> void transform_as_complex(const DftPlan<T>& plan, const T* src, T* dst)
{
    const int n = plan.length, pairs = n / 2;
    alignas(16) Cx<T> x[longest_codelet];
    // Whole numbers are stored: the codelet would wait for parts.
    store1(x, {signal::pairs<T>(src[0], 0)});
    if (sign == forward) for (int i = 1; i < n; i++) store1(x + i, {signal::pairs<T>(src[i], 0)});
    else for (int k = 0; k < pairs; k++) {
        const auto z = load1((const Cx<T>*)(src + 1) + k);
        store1(x + 1 + k, z);
        store1(x + n - 1 - k, conjugate(z));
    }
    transform<T, sign>(plan, x, x, n, nullptr);  // codelets need no memory
    dst[0] = x[0].re;
    if (sign == forward) for (int k = 0; k < pairs; k++) store1((Cx<T>*)(dst + 1) + k, load1(x + 1 + k));
    else for (int i = 1; i < n; i++) dst[i] = x[i].re;
}

template <class T, int sign> int transform_odd(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work)
{
    switch (plan.method) {
    case Method::codelet: transform_as_complex<T, sign>(plan, src, dst); break;
    case Method::rader: return real_rader<T, sign>(plan, src, dst, (T*)work);
    case Method::bluestein:
        return sign == forward ? bluestein_real(plan, src, dst, work) : bluestein_real_inverse(plan, src, dst, work);
    case Method::two_stages: real_two_stages<T, sign>(plan, src, dst, work); break;
    case Method::mixed_radix: mixed_radix_real<T, sign>(plan, src, dst, (T*)work); break;
    default:
        (sign == forward ? Exported<T>::direct_real : Exported<T>::direct_real_inverse)(src, dst, plan.length,
            plan.direct, work);
    }
    return primitive_ok;
}

// As callers outside know it.
template <class T, int sign> void transform_factored(const DftPlan<T>& plan, const T* src, T* dst, T* work)
{
    if (has_replaced_passes(plan)) transform_odd<T, sign>(plan, src, dst, (Cx<T>*)work);
    else mixed_radix_real<T, sign>(plan, src, dst, work);
}

// An even number of real values is half as many complex ones, whose spectrum is recombined.
template <class T, int sign> int transform_even(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work)
{
    const int n = plan.length / 2;
    const auto y = (Cx<T>*)dst;
    auto x = (const Cx<T>*)src;
    if (sign == inverse) {
        Exported<T>::recombine_inverse(x, y, n, plan.inverse_recombination);
        x = y;
    }
    const int status = transform<T, sign>(plan, x, y, n, work);
    if (sign == forward && !status) Exported<T>::recombine(y, n, plan.recombination);
    return status;
}

template <class T, int sign, Order order> int transform_real(const T* src, T* dst, const DftPlan<T>* plan, void* buffer)
{
    if (const int status = open_plan<T, DftKind::real>(plan, src, dst)) return status;
    if (plan->method == Method::fft) return fft_real<sign, order>(src, dst, plan->fft, buffer);
    const int n = plan->length;
    const bool scaled = sign == forward ? plan->scales_forward : plan->scales_inverse;
    const bool needs_memory = plan->method != Method::codelet;  // its size is that of another method
    const WorkBuffer<T> work(buffer, needs_memory ? plan->work_size : 0);
    if (work.missing) return no_memory;
    if (sign == inverse && order != Order::perm) {
        restore<order>(src, dst, n);
        src = dst;
    }

    // A zero comes second in this order. Unless the input is there, an odd length leaves room for it at once: to move
    // what was just written takes as long as a short transform.
    const bool leaves_room = sign == forward && order == Order::ccs && n % 2 && src != dst;
    T* const y = dst + leaves_room;
    int status = primitive_ok;
    if (n <= DftLimits<T>::small) {
        if (scaled) dft_kernel<ScaledRealKernel<T>>(sign, n)(src, y, plan->factor);
        else dft_kernel<RealKernel<T>>(sign, n)(src, y);
    }
    else {
        status = (n % 2 ? transform_odd<T, sign> : transform_even<T, sign>)(*plan, src, y, work.start);
        if (scaled && !status) scale(y, n, plan->factor);
    }
    if (leaves_room) {
        dst[0] = y[0];
        dst[1] = 0;
    }
    else if (sign == forward) reorder<order>(dst, n);
    return status;
}

} // namespace

template <class T, int sign> int transform_reals(const DftPlan<T>& plan, const T* src, T* dst, void* work)
{
    return transform_real<T, sign, Order::perm>(src, dst, &plan, work);
}

// Callers outside know the methods for odd lengths by name. Each name runs the method that the plan has chosen.
#define REAL(s, T)                                                                             \
    template int signal::transform_reals<T, forward>(const DftPlan<T>&, const T*, T*, void*);  \
    template int signal::transform_reals<T, inverse>(const DftPlan<T>&, const T*, T*, void*);  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftFwd_Conv_##s, transform_odd<T, forward>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftInv_Conv_##s, transform_odd<T, inverse>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftFwd_PrimeFact_##s, transform_factored<T, forward>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftInv_PrimeFact_##s, transform_factored<T, inverse>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTFwd_RToPerm_##s, transform_real<T, forward, Order::perm>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTFwd_RToPack_##s, transform_real<T, forward, Order::pack>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTFwd_RToCCS_##s, transform_real<T, forward, Order::ccs>)   \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTInv_PermToR_##s, transform_real<T, inverse, Order::perm>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTInv_PackToR_##s, transform_real<T, inverse, Order::pack>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTInv_CCSToR_##s, transform_real<T, inverse, Order::ccs>)
REAL(64f, double)
REAL(32f, float)

} // namespace zqr::signal
