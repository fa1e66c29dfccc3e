// The fixed-length kernels and the mixed-radix passes of the discrete Fourier transform. Each is exported under a
// name of its own; code finds them by what they do:
//     dft_kernel<ComplexKernel<T>>(sign, n)(x, y)
//     dft_kernel<PrimePass<T>>(sign, p)(x, stride, work, count, groups, index)
// with `sign` forward or inverse. The answer is null if the length has no kernel of its own.
#pragma once

#include "signal/gen/lanes.h"
#include <array>

namespace zqr::signal {

// ---- Transforms of length n = 1 to 16 and 32. They read all of x before they write.
// Real spectra are in the order R0, R(n/2) if n is even, R1, I1, R2, I2 ... Scales multiply the result.

template <class T> using ComplexKernel = void (*)(const Cx<T>* x, Cx<T>* y);
template <class T> using ScaledComplexKernel = void (*)(const Cx<T>* x, Cx<T>* y, T scale);
template <class T> using SplitKernel = void (*)(const T* re, const T* im, T* y_re, T* y_im);
template <class T> using ScaledSplitKernel = void (*)(const T* re, const T* im, T* y_re, T* y_im, T scale);
template <class T> using RealKernel = void (*)(const T* x, T* y);
template <class T> using ScaledRealKernel = void (*)(const T* x, T* y, T scale);

// ---- Mixed-radix passes
//
// A prime pass takes transforms of length p out of the input: for each group g and column j < count, those of
// x[index[g] + (j + r * count) * stride], r < p, to work elements (g * count + j) * p.
// A twiddle pass makes f transforms of length m into one of length f * m, in `count` successive blocks; a closing
// pass does so for one block and separates real and imaginary parts.
//
// Work data are blocked if m (for a prime pass, p) is a multiple of the numbers in a register: 2 for double, 4 for
// float. Then as many real parts come first, their imaginary parts next. Otherwise they are ordinary complex
// numbers. With count = 0 a twiddle pass does one block and turns blocked data into ordinary ones.

template <class T> using PrimePass = void (*)(const Cx<T>* x, int stride, Cx<T>* work, int count, int groups,
                                              const int* index);
template <class T> using SplitPrimePass = void (*)(const T* re, const T* im, int stride, Cx<T>* work, int count,
                                                   int groups, const int* index);
template <class T> using TwiddlePass = void (*)(const Cx<T>* x, Cx<T>* y, int m, int count, const Cx<T>* twiddles);
template <class T> using ClosingPass = void (*)(const Cx<T>* work, T* re, T* im, int m, const Cx<T>* twiddles);

// For any odd factor, one group or block per call; n is 0 in dft_kernel. `direct` is the table of the factor's
// roots, `scratch` a 16-byte aligned area of 4 (f - 1) numbers for float and 2 (f - 1) for double, of type Cx<T>.
template <class T> using AnyPrimePass = void (*)(const Cx<T>* x, int stride, Cx<T>* work, int p, int count,
                                                 const T* direct, T* scratch);
template <class T> using AnySplitPrimePass = void (*)(const T* re, const T* im, int stride, Cx<T>* work, int p,
                                                      int count, const T* direct, T* scratch);
template <class T> using AnyTwiddlePass = void (*)(const Cx<T>* x, Cx<T>* y, int f, int m, const T* direct,
                                                   const Cx<T>* twiddles, T* scratch);
template <class T> using AnyClosingPass = void (*)(const Cx<T>* work, T* re, T* im, int f, int m, const T* direct,
                                                   const Cx<T>* twiddles, T* scratch);

// ---- Their names

// X(sign, n, kind, T, name) for all of them.
#define ZQR_DFT_KERNELS(X)                                                                                         \
    ZQR_DFT_KERNELS_OF(X, double, 64fc, 64f)                                                                       \
    ZQR_DFT_KERNELS_OF(X, float, 32fc, 32f)
#define ZQR_DFT_KERNELS_OF(X, T, complex, real)                                                                    \
    ZQR_SHORT_KERNELS(X, T, c, c, complex, Complex)                                                                \
    ZQR_SHORT_KERNELS(X, T, cr, c, real, Split)                                                                    \
    ZQR_SHORT_KERNELS(X, T, r, r, real, Real)                                                                      \
    ZQR_PASSES(X, Fwd, forward, T, complex, real)                                                                  \
    ZQR_PASSES(X, Inv, inverse, T, complex, real)

// The scaled inverse kernels of split data are named `layout2`, apart from the powers of two.
#define ZQR_SHORT_KERNELS(X, T, layout, layout2, ending, Kind)                                                     \
    ZQR_SHORT_12(X, T, 1, layout, ending, Kind)                                                                    \
    ZQR_SHORT_12(X, T, 2, layout, ending, Kind)                                                                    \
    ZQR_SHORT_2N(X, T, 4, layout, ending, Kind)                                                                    \
    ZQR_SHORT_2N(X, T, 8, layout, ending, Kind)                                                                    \
    ZQR_SHORT_2N(X, T, 16, layout, ending, Kind)                                                                   \
    ZQR_SHORT_2N(X, T, 32, layout, ending, Kind)                                                                   \
    ZQR_SHORT_N(X, T, 3, layout, layout2, ending, Kind)                                                            \
    ZQR_SHORT_N(X, T, 5, layout, layout2, ending, Kind)                                                            \
    ZQR_SHORT_N(X, T, 6, layout, layout2, ending, Kind)                                                            \
    ZQR_SHORT_N(X, T, 7, layout, layout2, ending, Kind)                                                            \
    ZQR_SHORT_N(X, T, 9, layout, layout2, ending, Kind)                                                            \
    ZQR_SHORT_N(X, T, 10, layout, layout2, ending, Kind)                                                           \
    ZQR_SHORT_N(X, T, 11, layout, layout2, ending, Kind)                                                           \
    ZQR_SHORT_N(X, T, 12, layout, layout2, ending, Kind)                                                           \
    ZQR_SHORT_N(X, T, 13, layout, layout2, ending, Kind)                                                           \
    ZQR_SHORT_N(X, T, 14, layout, layout2, ending, Kind)                                                           \
    ZQR_SHORT_N(X, T, 15, layout, layout2, ending, Kind)
#define ZQR_SHORT_12(X, T, n, layout, ending, Kind)                                                                \
    X(forward, n, Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFT_##n##_##ending)                                  \
    X(forward, n, Scaled##Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFT_##n##_scale_##ending)
#define ZQR_SHORT_2N(X, T, n, layout, ending, Kind)                                                                \
    X(forward, n, Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFTfwd_##n##_##ending)                               \
    X(inverse, n, Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFTinv_##n##_##ending)                               \
    X(forward, n, Scaled##Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFTfwd_##n##_scale_##ending)                 \
    X(inverse, n, Scaled##Kind##Kernel, T, zqr_dft_r7v_rvos_##layout##FFTinv_##n##_scale_##ending)
#define ZQR_SHORT_N(X, T, n, layout, layout2, ending, Kind)                                                        \
    X(forward, n, Kind##Kernel, T, zqr_dft_r7v_owns##layout##DFTfwd_##n##_##ending)                                \
    X(inverse, n, Kind##Kernel, T, zqr_dft_r7v_owns##layout##DFTinv_##n##_##ending)                                \
    X(forward, n, Scaled##Kind##Kernel, T, zqr_dft_r7v_owns##layout##DFTfwd_##n##_scale_##ending)                  \
    X(inverse, n, Scaled##Kind##Kernel, T, zqr_dft_r7v_owns##layout2##DFTinv_##n##_scale_##ending)

#define ZQR_PASSES(X, Dir, sign, T, complex, real)                                                                 \
    ZQR_PRIME_PASSES(X, Dir, sign, T, complex, real)                                                               \
    ZQR_TWIDDLE_PASSES(X, Dir, sign, T, complex, real)                                                             \
    ZQR_ANY_PASSES(X, Dir, sign, T, complex, real)
#define ZQR_ANY_PASSES(X, Dir, sign, T, complex, real)                                                             \
    X(sign, 0, AnyPrimePass, T, zqr_dft_r7v_ownscDft##Dir##_Prime_##complex)                                       \
    X(sign, 0, AnySplitPrimePass, T, zqr_dft_r7v_ownscrDft##Dir##_Prime_##real)                                    \
    X(sign, 0, AnyTwiddlePass, T, zqr_dft_r7v_ownscDft##Dir##_Fact_##complex)                                      \
    X(sign, 0, AnyClosingPass, T, zqr_dft_r7v_ownscrDft##Dir##_Fact_##real)
#define ZQR_PRIME_PASSES(X, Dir, sign, T, complex, real)                                                           \
    ZQR_PRIME_PASS(X, Dir, sign, 2, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 3, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 4, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 5, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 6, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 7, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 8, T, complex, real)                                                              \
    ZQR_PRIME_PASS(X, Dir, sign, 11, T, complex, real)                                                             \
    ZQR_PRIME_PASS(X, Dir, sign, 13, T, complex, real)                                                             \
    ZQR_PRIME_PASS(X, Dir, sign, 16, T, complex, real)
#define ZQR_TWIDDLE_PASSES(X, Dir, sign, T, complex, real)                                                         \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 2, T, complex, real)                                                            \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 3, T, complex, real)                                                            \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 4, T, complex, real)                                                            \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 5, T, complex, real)                                                            \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 7, T, complex, real)                                                            \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 11, T, complex, real)                                                           \
    ZQR_TWIDDLE_PASS(X, Dir, sign, 13, T, complex, real)
#define ZQR_PRIME_PASS(X, Dir, sign, p, T, complex, real)                                                          \
    X(sign, p, PrimePass, T, zqr_dft_r7v_ownscDft##Dir##_Prime##p##_##complex)                                     \
    X(sign, p, SplitPrimePass, T, zqr_dft_r7v_ownscrDft##Dir##_Prime##p##_##real)
#define ZQR_TWIDDLE_PASS(X, Dir, sign, f, T, complex, real)                                                        \
    X(sign, f, TwiddlePass, T, zqr_dft_r7v_ownscDft##Dir##_Fact##f##_##complex)                                    \
    X(sign, f, ClosingPass, T, zqr_dft_r7v_ownscrDft##Dir##_Fact##f##_##real)

// ---- Choice by length

template <class Kernel, int sign, int n> constexpr Kernel dft_kernel_of = nullptr;
template <class Kernel, int n> requires(n == 1 || n == 2)  // the same in both directions
constexpr Kernel dft_kernel_of<Kernel, inverse, n> = dft_kernel_of<Kernel, forward, n>;

#define ZQR_DFT_KERNEL(sign, n, Kind, T, name)                                                                     \
    extern "C" std::remove_pointer_t<Kind<T>> name;                                                                \
    template <> inline constexpr Kind<T> dft_kernel_of<Kind<T>, sign, n> = name;
ZQR_DFT_KERNELS(ZQR_DFT_KERNEL)
#undef ZQR_DFT_KERNEL

template <class Kernel, int sign> constexpr auto dft_kernels = []<int... n>(std::integer_sequence<int, n...>) {
    return std::array<Kernel, sizeof...(n)>{dft_kernel_of<Kernel, sign, n>...};
}(std::make_integer_sequence<int, 33>{});

template <class Kernel> Kernel dft_kernel(int sign, int n = 0)
{
    if (n > 32) return nullptr;
    return sign == forward ? dft_kernels<Kernel, forward>[n] : dft_kernels<Kernel, inverse>[n];
}

} // namespace zqr::signal
