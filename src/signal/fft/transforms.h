// Power-of-two transforms of complex numbers on the tables of a plan.
#pragma once

#include "signal/dft/kernels.h"
#include "signal/fft/spec.h"

namespace zqr::signal {

// ---- Methods that do not scale, for n numbers up to FftLimits<T>::passes

// Of data in natural order. Source and destination may be the same. `work` has room for n numbers on a 16-byte
// boundary; between different arrays it is needed only if the destination has no such address.
template <class T, int sign>
void transform_natural(const Cx<T>* x, Cx<T>* y, int n, const Cx<T>* twiddles, const int* reversed, Cx<T>* work);
template <class T, int sign>
void transform_natural(const T* re, const T* im, T* y_re, T* y_im, int n, const Cx<T>* twiddles, const int* reversed,
    Cx<T>* work);

// In place, of data in bit-reversed order. Unless `interleaved` is 1 the spectrum stays in blocks.
template <class T, int sign>
void transform_reversed(Cx<T>* x, int n, const Cx<T>* twiddles, Cx<T>* work, int interleaved);
template <class T, int sign> void transform_reversed(T* re, T* im, int n, const Cx<T>* twiddles, Cx<T>* work);

// ---- Beyond. These scale.

template <class T, int sign>
void transform_large(const FftSpec<T>& plan, const Cx<T>* x, Cx<T>* y, int order, Cx<T>* work);
template <class T, int sign>
void transform_large(const FftSpec<T>& plan, const T* re, const T* im, T* y_re, T* y_im, int order, Cx<T>* work);

// ---- Of 2^order numbers by whichever is best, scaled. x and y may be the same.

template <class T, int sign>
ZQR_INLINE void transform_complex(const FftSpec<T>& plan, const Cx<T>* x, Cx<T>* y, int order, Cx<T>* work)
{
    const bool scaled = is_scaled(plan, sign);
    const int n = 1 << order;
    if (order <= FftLimits<T>::small) {
        if (scaled) dft_kernel<ScaledComplexKernel<T>>(sign, n)(x, y, plan.factor);
        else dft_kernel<ComplexKernel<T>>(sign, n)(x, y);
    } else if (order <= FftLimits<T>::passes) {
        transform_natural<T, sign>(x, y, n, plan.twiddles, plan.reversal, work);
        if (scaled) scale(&y->re, 2 * n, plan.factor);
    } else transform_large<T, sign>(plan, x, y, order, work);
}

} // namespace zqr::signal
