// What codelets are made of.
#pragma once

// Up to a tenth fewer instructions: without these, g++ keeps addresses on the stack to find others from them, and
// copies registers that nobody needs twice.
#pragma GCC optimize("no-tree-slsr", "rename-registers")

#include "signal/codelets/codelets.h"
#include "signal/gen/sums.h"
#include "signal/kernels/side_by_side.h"

namespace zqr::signal {

// A register of numbers `dist` apart; of neighbours, if it is to move at once.
template <bool at_once, class T> ZQR_INLINE Pack<Cx<T>> load_apart(const Cx<T>* x, int dist)
{
    if constexpr (sizeof(T) == 8 || at_once) return load(x);
    else return gather(x, dist);
}
template <bool at_once, class T> ZQR_INLINE void store_apart(Cx<T>* x, int dist, Pack<Cx<T>> z)
{
    if constexpr (sizeof(T) == 8 || at_once) store(x, z);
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
    X x[N];
    unroll<N>([&](auto n) ZQR_LAMBDA { x[n] = get(n); });
    analyse<N, N>(x, [&](auto k, X c, X s) ZQR_LAMBDA {
        if constexpr (k == 0 || 2 * k == N) put(k, c);
        else {
            const X t = {flip(swapped(s), turn.v)};
            put(k, c + t);
            put(std::integral_constant<int, N - k>{}, c - t);
        }
    });
}

// Lines of 2, 4, 14 and 16 complex floats are scaled before they add up. Their kernels for single lines scale early
// too: sums that stay finite there must not overflow here. Others scale their results.
template <int N, class T>
constexpr bool scales_first = sizeof(T) == 4 && (N == 2 || N == 4 || N == 14 || N == 16);
template <bool used, class Scale> ZQR_INLINE auto scale_if(Scale scale)
{
    if constexpr (used) return scale;
    else return Unscaled{};
}

// A single line of an even length in half a register: its even and its odd numbers go side by side through one
// transform of half the length. Pairs of neighbours move at once.
template <int N, bool neighbours, class Scale>
ZQR_INLINE void transform_halves(const Cx<float>* from, int stride, Cx<float>* to, int to_stride,
                                 Pack<Cx<float>> turn, Scale scale)
{
    using X = Pack<Cx<float>>;
    constexpr int m = N / 2;
    const auto before = scale_if<scales_first<N, float>>(scale);
    const auto after = scale_if<!scales_first<N, float>>(scale);
    X y[m];
    transform<m>([&](auto n) ZQR_LAMBDA { return before(load_apart<neighbours>(from + 2 * n * stride, stride)); },
                 [&](auto k, X z) ZQR_LAMBDA { y[k] = z; }, turn);
    unroll<(m + 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = 2 * i, l = k + 1 < m ? k + 1 : k;
        constexpr Cx<double> w = root(k, N), v = root(l, N);
        constexpr Vector<float> cosines = {float(w.re), float(w.re), float(v.re), float(v.re)},
                                sines = {float(-w.im), float(-w.im), float(-v.im), float(-v.im)};
        const X even = halves<0>(y[k], y[l]), odd = halves<1>(y[k], y[l]);
        const X rotated = {odd.v * cosines + flip(swapped(odd), turn.v) * sines};
        store_apart<neighbours && k != l>(to + k * to_stride, (l - k) * to_stride, after(even + rotated));
        store_apart<neighbours && k != l>(to + (k + m) * to_stride, (l - k) * to_stride, after(even - rotated));
    });
}

// Transforms a register of lines.
template <int N, Form form = Form::any, class T, class Scale>
ZQR_INLINE void transform_lines(Strided<const Cx<T>> from, Strided<Cx<T>> to, Pack<Cx<T>> turn, Scale scale)
{
    constexpr bool contiguous = form == Form::contiguous;
    constexpr bool half_full = sizeof(T) == 4 && (contiguous || form == Form::alone);
    constexpr bool to_neighbours = form == Form::side_by_side, from_neighbours = to_neighbours || form == Form::part;
    if constexpr (contiguous) from.stride = 1;
    if constexpr (contiguous || form == Form::part) to.stride = 1;
    const auto before = scale_if<scales_first<N, T>>(scale);
    const auto after = scale_if<!scales_first<N, T>>(scale);
    if constexpr (half_full && N % 2 == 0) {
        transform_halves<N, contiguous>(from.at, from.stride, to.at, to.stride, turn, scale);
    } else transform<N>([&](auto n) ZQR_LAMBDA {
        const auto* x = from.at + n * from.stride;
        if constexpr (half_full) return before(load1(x));
        else return before(load_apart<from_neighbours>(x, from.dist));
    }, [&](auto k, auto z) ZQR_LAMBDA {
        auto* y = to.at + k * to.stride;
        if constexpr (half_full) store1(y, after(z));
        else store_apart<to_neighbours>(y, to.dist, after(z));
    }, turn);
}

// Joins a register of columns of N spectra. The twiddles are those of a JoiningCodelet.
template <int N, class T>
ZQR_INLINE void join_register(const Cx<T>* from, int row, Cx<T>* to, int stride, const Pack<Cx<T>>* twiddles,
                              Pack<Cx<T>> turn)
{
    transform<N>([&](auto n) ZQR_LAMBDA {
        const Pack<Cx<T>> x = load(from + n * row);
        if constexpr (n == 0) return x;
        else return Pack<Cx<T>>{x.v * twiddles[2 * n - 2].v + swapped(x) * twiddles[2 * n - 1].v};
    }, [&](auto k, auto z) ZQR_LAMBDA { store(to + k * stride, z); }, turn);
}

// Most transforms are not scaled: products with 1 would take up to a seventh of their time.
template <class T, class F> ZQR_INLINE void with_scale(T scale, F f)
{
    scale == 1 ? f(Unscaled{}) : f(Scaled<T>{scale});
}

} // namespace zqr::signal
