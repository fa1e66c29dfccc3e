// Transforms of 1 to 16 or 32 complex numbers in columns, for planes whose real and imaginary parts lie in two arrays:
// as many columns as a register has numbers go side by side, and nothing in it is moved. The order of the sums, which
// results show in the last bits, is fixed: a term takes the negative ones behind it, then neighbours are added.
// No transform goes through them today, only their test does.
#pragma once

#include "signal/gen/arrays.h"
#include "signal/gen/butterfly.h"

namespace zqr::signal {

template <int n, class X> ZQR_INLINE X sum_of_neighbours(const X* x)
{
    if constexpr (n == 1) return x[0];
    else {
        X sums[(n + 1) / 2];
        unroll<n / 2>([&](auto i) ZQR_LAMBDA { sums[i] = x[2 * i] + x[2 * i + 1]; });
        if constexpr (n % 2) sums[n / 2] = x[n - 1];
        return sum_of_neighbours<(n + 1) / 2>(sums);
    }
}

// The group of term r, which is positive in the first.
template <int P, int k> constexpr int sine_group(int r)
{
    return r == 1 ? 0 : sine_group<P, k>(r - 1) + (odd_root<P>(k * r).im > 0);
}

// The sum of d[r] sin(2 pi r k / P), r = 1 to P / 2.
template <int P, int k, class X> ZQR_INLINE X sum_of_sines(const X* d)
{
    constexpr int h = P / 2;
    constexpr int count = sine_group<P, k>(h) + 1;
    X groups[count];
    unroll<h>([&](auto i) ZQR_LAMBDA {
        constexpr int r = i + 1;
        constexpr int g = sine_group<P, k>(r);
        constexpr Element<X> factor = odd_root<P>(k * r).im;
        if constexpr (factor > 0) groups[g] = d[r] * factor;
        else groups[g] = groups[g] - d[r] * -factor;
    });
    return sum_of_neighbours<count>(groups);
}

// x exp(sign 2 pi i k / N). An eighth of a turn takes two products, before or after the sum.
template <int sign, int k, int N, bool products_first, class V> ZQR_INLINE Split<V> turned_by(Split<V> x)
{
    constexpr Cx<double> w = root(k, N);
    if constexpr (k == 0) return x;
    else if constexpr (4 * k == N) return turned<sign>(x);
    else if constexpr (8 * k % N != 0) return rotated<sign>(x, constant<Split<V>>(w.re, w.im));
    else {
        constexpr Element<V> a = w.re;
        const auto times = [&](V p, V q) ZQR_LAMBDA { return products_first ? p * a + q * a : (p + q) * a; };
        return (sign == forward) == (w.re * w.im < 0) ? Split<V>{times(x.re, x.im), times(x.im, -x.re)}
                                                      : Split<V>{times(x.re, -x.im), times(x.im, x.re)};
    }
}

template <int N, int sign, class V> ZQR_INLINE void dft_of_columns(const Split<V>* x, Split<V>* y)
{
    using X = Split<V>;
    if constexpr (N <= 2 || N == 4) dft<N, sign>(x, y);
    else if constexpr (N == 8) {
        const X even[4] = {x[0], x[2], x[4], x[6]}, odd[4] = {x[1], x[3], x[5], x[7]};
        X e[4], o[4];
        dft4<sign>(even, e);
        dft4<sign>(odd, o);
        unroll<4>([&](auto k) ZQR_LAMBDA {
            const X t = turned_by<sign, k, 8, true>(o[k]);
            y[k] = e[k] + t;
            y[k + 4] = e[k] - t;
        });
    } else if constexpr (constexpr int A = N == 16 ? 4 : first_stage(N); A > 1) {
        constexpr int B = N / A;
        using Map = TwoStages<A, B>;
        X middle[A][B], out[B];
        unroll<B>([&](auto g) ZQR_LAMBDA {
            X in[A], z[A];
            unroll<A>([&](auto e) ZQR_LAMBDA { in[e] = x[Map::input(g, e)]; });
            dft_of_columns<A, sign>(in, z);
            unroll<A>([&](auto k) ZQR_LAMBDA {
                middle[k][g] = turned_by<sign, Map::coprime ? 0 : g * k, N, false>(z[k]);
            });
        });
        unroll<A>([&](auto k) ZQR_LAMBDA {
            dft_of_columns<B, sign>(middle[k], out);
            unroll<B>([&](auto j) ZQR_LAMBDA { y[Map::output(k, j)] = out[j]; });
        });
    } else {
        constexpr int h = N / 2;
        X s[h + 1], d[h + 1];
        unroll<h>([&](auto i) ZQR_LAMBDA {
            s[i] = x[i + 1] + x[N - 1 - i];
            d[i + 1] = x[i + 1] - x[N - 1 - i];
        });
        s[h] = x[0];
        y[0] = sum_of_neighbours<h + 1>(s);
        unroll<h>([&](auto i) ZQR_LAMBDA {
            constexpr int k = i + 1;
            X terms[h + 1];
            unroll<h>([&](auto j) ZQR_LAMBDA { terms[j] = s[j] * Element<V>(odd_root<N>(k * (j + 1)).re); });
            terms[h] = x[0];
            const X cosines = sum_of_neighbours<h + 1>(terms), t = turned<sign>(sum_of_sines<N, k>(d));
            y[k] = cosines + t;
            y[N - k] = cosines - t;
        });
    }
}

// Element i of all columns lies at from.re + i * stride and from.im + i * stride. It goes to `to` + i * to_stride,
// which may be two arrays again or one of complex numbers. All are read before any is written.
template <int N, int sign, class T, class Sink>
void transform_split_columns(TwoArrays<const T> from, int stride, Sink to, int to_stride)
{
    Split<Vector<T>> x[N], y[N];
    unroll<N>([&](auto i) ZQR_LAMBDA { x[i] = from.load_block(i * stride); });
    dft_of_columns<N, sign>(x, y);
    unroll<N>([&](auto k) ZQR_LAMBDA { to.store_block(k * to_stride, y[k]); });
}

} // namespace zqr::signal
