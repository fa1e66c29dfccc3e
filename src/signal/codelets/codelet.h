// What codelets are made of.
#pragma once

#include "signal/codelets/codelets.h"
#include "signal/gen/sums.h"
#include "signal/kernels/side_by_side.h"

namespace zqr::signal {

template <class T> ZQR_INLINE Pack<Cx<T>> load_lines(const Cx<T>* x, int dist)
{
    if constexpr (sizeof(T) == 8) return load(x);
    else return gather(x, dist);
}
template <class T> ZQR_INLINE void store_lines(Cx<T>* x, int dist, Pack<Cx<T>> z)
{
    if constexpr (sizeof(T) == 8) store(x, z);
    else {
        *(AnyDouble*)x = ((Doubles)z.v)[0];
        *(AnyDouble*)(x + dist) = ((Doubles)z.v)[1];
    }
}

// Registers of signs that make -i s of s with its parts exchanged, and i s for the way back.
template <class T> alignas(16) constexpr Cx<T> turns[2][2] = {{{0, -0.0}, {0, -0.0}}, {{-0.0, 0}, {-0.0, 0}}};

// The transform of get(0) ... get(N - 1): calls put(k, z) for each result.
template <int N, class T, class Get, class Put> ZQR_INLINE void transform(Get get, Put put, Pack<Cx<T>> turn)
{
    using X = Pack<Cx<T>>;
    X x[N], c[N / 2 + 1], s[N / 2 + 1];
    unroll<N>([&](auto n) ZQR_LAMBDA { x[n] = get(n); });
    analyse<N>(x, c, s);
    put(std::integral_constant<int, 0>{}, c[0]);
    if constexpr (N % 2 == 0) put(std::integral_constant<int, N / 2>{}, c[N / 2]);
    unroll<(N - 1) / 2>([&](auto i) ZQR_LAMBDA {
        const X t = {flip(swapped(s[i + 1]), turn.v)};
        put(std::integral_constant<int, i + 1>{}, c[i + 1] + t);
        put(std::integral_constant<int, N - 1 - i>{}, c[i + 1] - t);
    });
}

// Transforms a register of lines.
template <int N, Form form = Form::any, class T, class Scale>
ZQR_INLINE void transform_lines(Strided<const Cx<T>> from, Strided<Cx<T>> to, Pack<Cx<T>> turn, Scale scale)
{
    // Whether a register moves at once.
    constexpr bool to_whole = sizeof(T) == 8 || form == Form::side_by_side, from_whole = to_whole || form == Form::part;
    const auto at = [](auto lines, int i) ZQR_LAMBDA {
        return lines.at + (form == Form::contiguous ? i : i * lines.stride);
    };
    transform<N>([&](auto n) ZQR_LAMBDA {
        if constexpr (from_whole) return load(at(from, n));
        else return load_lines(at(from, n), from.dist);
    }, [&](auto k, auto z) ZQR_LAMBDA {
        if constexpr (to_whole) store(at(to, k), scale(z));
        else store_lines(at(to, k), to.dist, scale(z));
    }, turn);
}

// Most transforms are not scaled: products with 1 would take up to a seventh of their time.
template <class T, class F> ZQR_INLINE void with_scale(T scale, F f) { scale == 1 ? f(Unscaled{}) : f(Scaled<T>{scale}); }

// A single line of an even length in half a register: its even and its odd numbers go side by side through one transform
// of half the length.
template <int N, class Scale>
ZQR_INLINE void transform_halves(const Cx<float>* from, int stride, Cx<float>* to, int to_stride,
                                 Pack<Cx<float>> turn, Scale scale)
{
    using X = Pack<Cx<float>>;
    constexpr int m = N / 2;
    X y[m];
    transform<m>([&](auto n) ZQR_LAMBDA { return load_lines(from + 2 * n * stride, stride); },
                 [&](auto k, X z) ZQR_LAMBDA { y[k] = z; }, turn);
    unroll<(m + 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = 2 * i, l = k + 1 < m ? k + 1 : k;
        constexpr Cx<double> w = root(k, N), v = root(l, N);
        constexpr Vector<float> cosines = {float(w.re), float(w.re), float(v.re), float(v.re)},
                                sines = {float(-w.im), float(-w.im), float(-v.im), float(-v.im)};
        const X even = halves<0>(y[k], y[l]), odd = halves<1>(y[k], y[l]);
        const X rotated = {odd.v * cosines + flip(swapped(odd), turn.v) * sines};
        store_lines(to + k * to_stride, (l - k) * to_stride, scale(even + rotated));
        store_lines(to + (k + m) * to_stride, (l - k) * to_stride, scale(even - rotated));
    });
}

} // namespace zqr::signal
