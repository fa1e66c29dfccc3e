/*
 * Runs checked power-of-two transforms of complex numbers, interleaved or with real and imaginary
 * parts in two arrays. Arguments are checked against the kind of plan first, then work memory is
 * found, then the transform runs. Split data takes one of three ways by the plan's order: a
 * kernel, passes through the whole array, or the matrix form for large sizes. The in-place entries
 * pass the same arrays as source and destination.
 */
#include "signal/fft/fft.h"
#include "signal/fft/transforms.h"

namespace zqr::signal {

template <int sign, class T> int fft(const Cx<T>* x, Cx<T>* y, const FftSpec<T>* plan, void* buffer)
{
    if (const int status = check(plan, spec_id<T>(FftKind::interleaved), x, y)) return status;
    const WorkBuffer<T> work(buffer, plan->work_size);
    if (work.missing) return no_memory;
    transform_complex<T, sign>(*plan, x, y, plan->order, work.start);
    return primitive_ok;
}
template <int sign, class T>
int fft(const T* re, const T* im, T* y_re, T* y_im, const FftSpec<T>* plan, void* buffer)
{
    if (const int status = check(plan, spec_id<T>(FftKind::split), re, im, y_re, y_im)) return status;
    const int n = 1 << plan->order;
    const bool scaled = is_scaled(*plan, sign);
    // These orders return before a work buffer is set up, and the scaled kernels apply the factor
    // themselves.
    if (plan->order <= FftLimits<T>::small) {
        if (scaled) dft_kernel<ScaledSplitKernel<T>>(sign, n)(re, im, y_re, y_im, plan->factor);
        else dft_kernel<SplitKernel<T>>(sign, n)(re, im, y_re, y_im);
        return primitive_ok;
    }
    const WorkBuffer<T> work(buffer, plan->work_size);
    if (work.missing) return no_memory;
    if (plan->order <= FftLimits<T>::passes) {
        transform_natural<T, sign>(re, im, y_re, y_im, n, plan->twiddles, plan->reversal, work.start);
        // The passes leave the factor to this place. transform_large scales its rows itself, so
        // scaling after it as well would apply the factor twice.
        if (scaled) {
            scale(y_re, n, plan->factor);
            scale(y_im, n, plan->factor);
        }
    } else transform_large<T, sign>(*plan, re, im, y_re, y_im, plan->order, work.start);
    return primitive_ok;
}

namespace {

template <int sign, class T> int fft_in_place(Cx<T>* x, const FftSpec<T>* plan, void* buffer)
{
    return fft<sign>(x, x, plan, buffer);
}
template <int sign, class T> int fft_in_place(T* re, T* im, const FftSpec<T>* plan, void* buffer)
{
    return fft<sign>(re, im, re, im, plan, buffer);
}

} // namespace

// fft and fft_in_place are overloaded for interleaved and split data. The cast to the exact
// signature selects the overload and deduces T.
#define ENTRY(name, function, T, ...) \
    ZQR_EXPORT_AS(name, *static_cast<int (*)(__VA_ARGS__, const FftSpec<T>*, void*)>(function))
#define ENTRIES(s, T, Direction, sign)                                                                      \
    ENTRY(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##fc, fft<sign>, T, const Cx<T>*, Cx<T>*)                \
    ENTRY(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##fc_I, fft_in_place<sign>, T, Cx<T>*)                   \
    ENTRY(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##f, fft<sign>, T, const T*, const T*, T*, T*)           \
    ENTRY(zqr_dft_r7v_rvosFFT##Direction##_CToC_##s##f_I, fft_in_place<sign>, T, T*, T*)
ENTRIES(64, double, Fwd, forward)
ENTRIES(64, double, Inv, inverse)
ENTRIES(32, float, Fwd, forward)
ENTRIES(32, float, Inv, inverse)

} // namespace zqr::signal
