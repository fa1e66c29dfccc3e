// Short transforms of complex float: two transforms of each stage run side by side in a register.
#pragma once

#include "signal/gen/arrays.h"
#include "signal/gen/butterfly.h"

namespace zqr::signal {

// The lower complex numbers of a and b, or the upper ones.
template <int upper> ZQR_INLINE Pack<Cx<float>> halves(Pack<Cx<float>> a, Pack<Cx<float>> b)
{
    if constexpr (upper) return {__builtin_shufflevector(a.v, b.v, 2, 3, 6, 7)};
    else return {__builtin_shufflevector(a.v, b.v, 0, 1, 4, 5)};
}

// (x exp(-2 pi i j / N), y exp(-2 pi i k / N)), or the inverse.
template <int sign, int j, int k, int N> ZQR_INLINE Pack<Cx<float>> rotated_by(Pack<Cx<float>> xy)
{
    constexpr Cx<double> w = root(j, N), v = root(k, N);
    if constexpr (j == 0 && k == 0) return xy;
    else if constexpr (N == 8) {  // by 0 and 2, or by 1 and 3: a factor sqrt(1/2) comes after the sums
        const Pack<Cx<float>> turn = turned<sign>(xy);
        if constexpr (j == 0) return halves<0>(xy, {exchange<2>(turn.v)});
        else return (Pack<Cx<float>>{flip(xy.v, Vector<float>{0, 0, -0.f, -0.f})} + turn) * w.re;
    } else return rotated<sign>(xy, {Vector<float>{(float)w.re, (float)w.im, (float)v.re, (float)v.im}});
}

// Composite lengths, in the two stages of dft_two_stages.
template <int N, int sign, class Scale>
ZQR_INLINE void dft_side_by_side(const Cx<float>* src, Cx<float>* dst, Scale scale)
{
    using X = Pack<Cx<float>>;
    constexpr int A = N == 8 || N == 16 ? 4 : first_stage(N), B = N / A;
    constexpr bool scale_between = N % 4 == 2, scale_sums = N == 16;
    using Map = TwoStages<A, B>;
    const Interleaved x{src};
    const Interleaved y{dst};

    X middle[(B + 1) / 2][A];
    unroll<(B + 1) / 2>([&](auto i) ZQR_LAMBDA {
        X in[A];
        unroll<A>([&](auto e) ZQR_LAMBDA {
            constexpr int first = Map::input(2 * i, e), second = 2 * i + 1 < B ? Map::input(2 * i + 1, e) : first;
            in[e] = second == first + 1 ? x.load(first) : x.gather(first, second - first);
        });
        dft<A, sign>(in, middle[i]);
        if constexpr (scale_between) unroll<A>([&](auto k) ZQR_LAMBDA { middle[i][k] = scale(middle[i][k]); });
    });
    unroll<(A + 1) / 2>([&](auto i) ZQR_LAMBDA {
        // Frequencies go in pairs; of an odd number, the first is alone, since it has no rotations.
        constexpr int k = N == 8 ? i : A % 2 == 0 ? 2 * i : i ? 2 * i - 1 : 0;
        constexpr int l = N == 8 ? i + 2 : A % 2 == 0 ? 2 * i + 1 : 2 * i;
        X in[B], out[B];
        unroll<B>([&](auto g) ZQR_LAMBDA {
            const X pair = halves<g % 2>(middle[g / 2][k], middle[g / 2][l]);
            in[g] = rotated_by<sign, Map::coprime ? 0 : g * k, Map::coprime ? 0 : g * l, N>(pair);
        });
        if constexpr (scale_sums) dft<B, sign>(in, out, scale);
        else dft<B, sign>(in, out);
        unroll<B>([&](auto j) ZQR_LAMBDA {
            constexpr int first = Map::output(k, j), second = Map::output(l, j);
            const X z = scale_between || scale_sums ? out[j] : scale(out[j]);
            if constexpr (second == first + 1) y.store(first, z);
            else {
                y.store1(first, z);
                if constexpr (k != l) y.store_second(second, z);
            }
        });
    });
}

} // namespace zqr::signal
