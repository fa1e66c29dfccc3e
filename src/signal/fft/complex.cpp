#include "signal/dft/kernels.h"
#include "transforms.h"

namespace zqr {

template <class T, int sign>
void transform_complex(const FftSpec<T>& plan, const Cx<T>* x, Cx<T>* y, int order, Cx<T>* work)
{
    const bool scaled = is_scaled(plan, sign);
    const int n = 1 << order;
    if (order <= FftLimits<T>::small) {
        if (scaled) dft_kernel<ScaledComplexKernel<T>>(sign, n)(x, y, plan.normFactor);
        else dft_kernel<ComplexKernel<T>>(sign, n)(x, y);
    } else if (order <= FftLimits<T>::passes) {
        transform_natural<T, sign>(x, y, n, plan.tabTwdR4, plan.tabBitRev, work);
        if (scaled) scale(&y->re, 2 * n, plan.normFactor);
    } else transform_large<T, sign>(plan, x, y, order, work);
}

namespace {

template <int sign, class T> int transform(const Cx<T>* x, Cx<T>* y, const FftSpec<T>* plan, void* buffer)
{
    if (const int status = check(plan, spec_id<T>(FftKind::interleaved), x, y)) return status;
    const WorkBuffer<T> work(buffer, plan->workBufSize);
    if (work.missing) return no_memory;
    transform_complex<T, sign>(*plan, x, y, plan->order, work.start);
    return primitive_ok;
}
template <int sign, class T> int transform_in_place(Cx<T>* x, const FftSpec<T>* plan, void* buffer)
{
    return transform<sign, T>(x, x, plan, buffer);
}

template <int sign, class T>
int transform_split(const T* re, const T* im, T* y_re, T* y_im, const FftSpec<T>* plan, void* buffer)
{
    if (const int status = check(plan, spec_id<T>(FftKind::split), re, im, y_re, y_im)) return status;
    const int n = 1 << plan->order;
    const bool scaled = is_scaled(*plan, sign);
    if (plan->order <= FftLimits<T>::small) {
        if (scaled) dft_kernel<ScaledSplitKernel<T>>(sign, n)(re, im, y_re, y_im, plan->normFactor);
        else dft_kernel<SplitKernel<T>>(sign, n)(re, im, y_re, y_im);
        return primitive_ok;
    }
    const WorkBuffer<T> work(buffer, plan->workBufSize);
    if (work.missing) return no_memory;
    if (plan->order <= FftLimits<T>::passes) {
        transform_natural<T, sign>(re, im, y_re, y_im, n, plan->tabTwdR4, plan->tabBitRev, work.start);
        if (scaled) {
            scale(y_re, n, plan->normFactor);
            scale(y_im, n, plan->normFactor);
        }
    } else transform_large<T, sign>(*plan, re, im, y_re, y_im, plan->order, work.start);
    return primitive_ok;
}
template <int sign, class T> int transform_split_in_place(T* re, T* im, const FftSpec<T>* plan, void* buffer)
{
    return transform_split<sign, T>(re, im, re, im, plan, buffer);
}

} // namespace
} // namespace zqr

using namespace zqr;

#define ENTRIES(s, T, Direction, sign)                                                                             \
    template void zqr::transform_complex<T, sign>(const FftSpec<T>&, const Cx<T>*, Cx<T>*, int, Cx<T>*);           \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##fc, transform<sign, T>)                               \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##fc_I, transform_in_place<sign, T>)                    \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##f, transform_split<sign, T>)                          \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##f_I, transform_split_in_place<sign, T>)
ENTRIES(64, double, Fwd, forward)
ENTRIES(64, double, Inv, inverse)
ENTRIES(32, float, Fwd, forward)
ENTRIES(32, float, Inv, inverse)
