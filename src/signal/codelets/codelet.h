// The code of all codelets. The sources beside this share the lengths, since they take long to compile.
#pragma once

#include "signal/codelets/codelets.h"
#include "signal/gen/sums.h"
#include "signal/kernels/side_by_side.h"

namespace zqr {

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

template <int N, class T, class Stride>
ZQR_INLINE void transform_lines(const Cx<T>* from, Stride stride, int dist, Cx<T>* to, Stride to_stride, int to_dist,
                                Pack<Cx<T>> turn, T scale)
{
    using X = Pack<Cx<T>>;
    X x[N], c[N / 2 + 1], s[N / 2 + 1];
    const auto put = [&](auto k, X z) ZQR_LAMBDA { store_lines(to + k * to_stride, to_dist, z * scale); };
    unroll<N>([&](auto n) ZQR_LAMBDA { x[n] = load_lines(from + n * stride, dist); });
    analyse<N>(x, c, s);
    put(std::integral_constant<int, 0>{}, c[0]);
    if constexpr (N % 2 == 0) put(std::integral_constant<int, N / 2>{}, c[N / 2]);
    unroll<(N - 1) / 2>([&](auto i) ZQR_LAMBDA {
        const X t = {flip(swapped(s[i + 1]), turn.v)};
        put(std::integral_constant<int, i + 1>{}, c[i + 1] + t);
        put(std::integral_constant<int, N - 1 - i>{}, c[i + 1] - t);
    });
}

// A single line of an even length in half a register: its even and its odd numbers go side by side through one transform
// of half the length.
template <int N>
ZQR_INLINE void transform_halves(const Cx<float>* from, int stride, Cx<float>* to, int to_stride,
                                 Pack<Cx<float>> turn, float scale)
{
    using X = Pack<Cx<float>>;
    constexpr int m = N / 2;
    X x[m], c[m / 2 + 1], s[m / 2 + 1], y[m];
    const auto turned = [&](X z) ZQR_LAMBDA { return X{flip(swapped(z), turn.v)}; };
    unroll<m>([&](auto n) ZQR_LAMBDA { x[n] = load_lines(from + 2 * n * stride, stride); });
    analyse<m>(x, c, s);
    y[0] = c[0];
    if constexpr (m % 2 == 0) y[m / 2] = c[m / 2];
    unroll<(m - 1) / 2>([&](auto i) ZQR_LAMBDA {
        const X t = turned(s[i + 1]);
        y[i + 1] = c[i + 1] + t;
        y[m - 1 - i] = c[i + 1] - t;
    });
    unroll<(m + 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = 2 * i, l = k + 1 < m ? k + 1 : k;
        constexpr Cx<double> w = root(k, N), v = root(l, N);
        constexpr Vector<float> cosines = {float(w.re), float(w.re), float(v.re), float(v.re)},
                                sines = {float(-w.im), float(-w.im), float(-v.im), float(-v.im)};
        const X even = halves<0>(y[k], y[l]), odd = halves<1>(y[k], y[l]);
        const X rotated = {odd.v * cosines + turned(odd).v * sines};
        store_lines(to + k * to_stride, (l - k) * to_stride, (even + rotated) * scale);
        store_lines(to + (k + m) * to_stride, (l - k) * to_stride, (even - rotated) * scale);
    });
}

template <int N, class T> void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, T scale)
{
    const Pack<Cx<T>> turn = load(turns<T>[backward]);
    constexpr std::integral_constant<int, 1> one;
    // Constant addresses save a fifth of the time, of pairs of lines a twentieth.
    if (sizeof(T) == 8 && from.stride == 1 && to.stride == 1)
        return transform_lines<N>(from.at, one, 0, to.at, one, 0, turn, scale);
    if constexpr (sizeof(T) == 4 && N % 2 == 0) {
        if (!from.dist && !to.dist) return transform_halves<N>(from.at, from.stride, to.at, to.stride, turn, scale);
    }
    transform_lines<N>(from.at, from.stride, from.dist, to.at, to.stride, to.dist, turn, scale);
}

#define ZQR_CODELET(N)                                                                         \
    template void short_transform<N>(Strided<const Cx<double>>, Strided<Cx<double>>, bool, double); \
    template void short_transform<N>(Strided<const Cx<float>>, Strided<Cx<float>>, bool, float);

} // namespace zqr
