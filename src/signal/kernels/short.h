// Transforms of short lengths on the caller's arrays. Everything is read before the first result is stored.
#pragma once

#include "signal/gen/real.h"
#include "signal/kernels/side_by_side.h"

namespace zqr::signal {

// Where x[0] of all first-stage transforms but the first joins the sums: last in scaled transforms of two halves.
template <int N, class Scale> constexpr Centre centre_of_others =
    (N == 10 || N == 14) && !std::is_same_v<Scale, Unscaled> ? Centre::last : Centre::second;

// ---- Complex numbers

template <int N, int sign, class Source, class Sink, class Scale>
ZQR_INLINE void transform(Source src, Sink dst, Scale scale)
{
    using X = typename Source::X;
    constexpr bool split = in_two_arrays<Source>, power = (N & (N - 1)) == 0;
    const Fetched x{[&](int n) ZQR_LAMBDA { return src.load1(n); }};
    X y[N];
    // Where the scale stands decides the last bits.
    if constexpr (split && (!power || N <= 4)) dft<N, sign, Centre::second, centre_of_others<N, Scale>>(x, y, scale);
    else {
        dft<N, sign>(x, y);
        unroll<N>([&](auto k) ZQR_LAMBDA { y[k] = scale(y[k]); });
    }
    unroll<N>([&](auto k) ZQR_LAMBDA { dst.store1(k, y[k]); });
}

template <int N, int sign, class T, class Scale>
ZQR_INLINE void transform_complex(const Cx<T>* src, Cx<T>* dst, Scale scale)
{
    if constexpr (sizeof(T) == 4 && N >= 6 && N != 7 && N != 11 && N != 13) dft_side_by_side<N, sign>(src, dst, scale);
    else transform<N, sign>(Interleaved{src}, Interleaved{dst}, scale);
}

// ---- Real numbers, and their spectra in the order R0, R(N/2) if N is even, R1, I1, R2, I2 ...

template <int N, int sign, class T, class Scale> ZQR_INLINE void transform_real(const T* src, T* dst, Scale scale)
{
    constexpr int first = N % 2 ? 1 : 2, complex_bins = (N - 1) / 2;
    constexpr Centre others = centre_of_others<N, Scale>;
    T x[N];
    Bin<T> z[N / 2 + 1];
    if constexpr (sign == forward) {
        unroll<N>([&](auto n) ZQR_LAMBDA { x[n] = src[n]; });
        real_forward<N, Centre::second, others>(x, z, scale);
        dst[0] = real_part(z[0]);
        if constexpr (first == 2) dst[1] = real_part(z[N / 2]);
        unroll<complex_bins>([&](auto k) ZQR_LAMBDA { store1((Cx<T>*)(dst + first + 2 * k), z[k + 1]); });
    } else {
        z[0] = {pairs<T>(src[0], 0)};
        if constexpr (first == 2) z[N / 2] = {pairs<T>(src[1], 0)};
        unroll<complex_bins>([&](auto k) ZQR_LAMBDA { z[k + 1] = load1((const Cx<T>*)(src + first + 2 * k)); });
        real_inverse<N, Centre::second, others>(z, x, scale);
        unroll<N>([&](auto n) ZQR_LAMBDA { dst[n] = x[n]; });
    }
}

// ---- The shapes of signal/dft/kernels.h

template <int N, int sign, class T> void short_dft(const Cx<T>* x, Cx<T>* y)
{
    transform_complex<N, sign>(x, y, Unscaled{});
}
template <int N, int sign, class T> void short_dft(const Cx<T>* x, Cx<T>* y, T scale)
{
    transform_complex<N, sign>(x, y, Scaled<T>{scale});
}
template <int N, int sign, class T> void short_dft(const T* re, const T* im, T* y_re, T* y_im)
{
    transform<N, sign>(TwoArrays{re, im}, TwoArrays{y_re, y_im}, Unscaled{});
}
template <int N, int sign, class T> void short_dft(const T* re, const T* im, T* y_re, T* y_im, T scale)
{
    transform<N, sign>(TwoArrays{re, im}, TwoArrays{y_re, y_im}, Scaled<T>{scale});
}
template <int N, int sign, class T> void short_dft(const T* x, T* y) { transform_real<N, sign>(x, y, Unscaled{}); }
template <int N, int sign, class T> void short_dft(const T* x, T* y, T scale)
{
    transform_real<N, sign>(x, y, Scaled<T>{scale});
}

#define ZQR_SHORT_EXPORT(sign, n, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(short_dft<n, sign, T>))

} // namespace zqr::signal
