// The code of all codelets. The sources beside this share the lengths, since they take long to compile.
#pragma once

#include "signal/codelets/codelet.h"

namespace zqr {

template <int N, bool contiguous, class T> [[gnu::noinline]]
void transform_apart(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, T scale)
{
    constexpr std::integral_constant<int, 1> one;
    const Pack<Cx<T>> turn = load(turns<T>[backward]);
    if constexpr (contiguous) transform_lines<N>(from.at, one, from.dist, to.at, one, to.dist, turn, scale);
    else transform_lines<N>(from.at, from.stride, from.dist, to.at, to.stride, to.dist, turn, scale);
}

template <int N, class T>
void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale)
{
    constexpr int together = 16 / sizeof(Cx<T>);
    constexpr std::integral_constant<int, 1> one;
    const Pack<Cx<T>> turn = load(turns<T>[backward]);
    const auto transform_all = [&](auto contiguous, auto stride, auto to_stride) ZQR_LAMBDA {
        for (; count >= together; count -= together) {
            // A loop around the longer ones would take registers that they need.
            if constexpr (N > 16) transform_apart<N, contiguous>(from, to, backward, scale);
            else transform_lines<N>(from.at, stride, from.dist, to.at, to_stride, to.dist, turn, scale);
            from.at += together * from.dist;
            to.at += together * to.dist;
        }
    };
    // Constant addresses save a fifth of the time, of pairs of lines a twentieth.
    if (together == 1 && from.stride == 1 && to.stride == 1) return transform_all(std::true_type{}, one, one);
    transform_all(std::false_type{}, from.stride, to.stride);
    if constexpr (together > 1) {
        if (count < 1) return;
        if constexpr (N % 2 == 0) transform_halves<N>(from.at, from.stride, to.at, to.stride, turn, scale);
        else transform_lines<N>(from.at, from.stride, 0, to.at, to.stride, 0, turn, scale);
    }
}

// x w, of which real and imaginary parts are fetched into whole registers.
template <class T> ZQR_INLINE Pack<Cx<T>> times_root(Pack<Cx<T>> x, const Cx<T>* w)
{
    if constexpr (sizeof(T) == 8)
        return {_mm_addsub_pd(x.v * _mm_loaddup_pd(&w->re), swapped(x) * _mm_loaddup_pd(&w->im))};
    else return rotated<forward>(x, load(w));
}

template <int N, class T> void join_spectra(const Cx<T>* from, Cx<T>* to, int m, const Cx<T>* twiddles)
{
    constexpr int together = 16 / sizeof(Cx<T>);
    const Pack<Cx<T>> turn = load(turns<T>[0]);
    for (int j = 0; j < m; j += together, from += together, to += together, twiddles += together * (N - 1)) {
        const int dist = j + together <= m;  // 0 where the last column is alone
        transform<N>([&](auto n) ZQR_LAMBDA {
            const Pack<Cx<T>> x = load_lines(from + n * m, dist);
            if constexpr (n == 0) return x;
            else return times_root(x, twiddles + together * (n - 1));
        }, [&](auto k, auto z) ZQR_LAMBDA { store_lines(to + k * m, dist, z); }, turn);
    }
}

#define ZQR_CODELET(N)                                                                                 \
    template void transform_apart<N, true>(Strided<const Cx<double>>, Strided<Cx<double>>, bool, double); \
    template void short_transform<N>(Strided<const Cx<double>>, Strided<Cx<double>>, int, bool, double); \
    template void short_transform<N>(Strided<const Cx<float>>, Strided<Cx<float>>, int, bool, float);
#define ZQR_JOINING_CODELET(N)                                                                         \
    ZQR_CODELET(N)                                                                                     \
    template void join_spectra<N>(const Cx<double>*, Cx<double>*, int, const Cx<double>*);             \
    template void join_spectra<N>(const Cx<float>*, Cx<float>*, int, const Cx<float>*);

} // namespace zqr
