// Transforms of N real numbers, N = 1 to 16 and 32, and their inverses:
//     real_forward<N>(x, z)    z[k] = sum over n of x[n] exp(-2 pi i n k / N), k = 0 to N / 2
//     real_inverse<N>(z, x)    x[n] = the real sum of all N terms z[k] exp(2 pi i n k / N)
// z[0] and, for even N, z[N / 2] are real: their imaginary parts are neither set nor used.
#pragma once

#include "signal/gen/butterfly.h"

namespace zqr::signal {

template <class T> using Bin = Pack<Cx<T>>;

template <class T> ZQR_INLINE T real_part(Bin<T> z) { return z.v[0]; }

// Bin k of a spectrum, for k above N / 2 too.
template <int N, class T> ZQR_INLINE Bin<T> bin(const Bin<T>* z, int k)
{
    return 2 * k > N ? conjugate(z[N - k]) : z[k];
}
template <int N, class T> ZQR_INLINE void set_bin(Bin<T>* z, int k, Bin<T> value)
{
    if (2 * k > N) z[N - k] = conjugate(value);
    else z[k] = value;
}

// The sums of odd_sums in one register each: y[k] = (c[k], -t[k]) of s + i d, for k = 1 to P / 2.
template <int P, Centre centre, class T> ZQR_INLINE void odd_sums(T x0, const Bin<T>* sd, T& y0, Bin<T>* y)
{
    constexpr int h = P / 2;
    const Bin<T> middle = {pairs<T>(x0, 0)};
    const auto sum = [&](auto term) ZQR_LAMBDA {
        Bin<T> sum = term(std::integral_constant<int, 1>{});
        if (centre == Centre::second) sum = sum + middle;
        unroll<h - 1>([&](auto j) ZQR_LAMBDA { sum = sum + term(std::integral_constant<int, j + 2>{}); });
        return centre == Centre::last ? sum + middle : sum;
    };
    y0 = real_part(sum([&](auto r) ZQR_LAMBDA { return sd[r]; }));
    unroll<h>([&](auto i) ZQR_LAMBDA {
        constexpr int k = i + 1;
        y[k] = sum([&](auto r) ZQR_LAMBDA {
            constexpr Cx<double> w = odd_root<P>(k * r);
            return Bin<T>{sd[r].v * pairs<T>(w.re, -w.im)};
        });
    });
}

template <int N, Centre centre = Centre::second, Centre others = centre, class T, class Scale = Unscaled>
void real_forward(const T* x, Bin<T>* z, Scale scale = {});
template <int N, Centre centre = Centre::second, Centre others = centre, class T, class Scale = Unscaled>
void real_inverse(const Bin<T>* z, T* x, Scale scale = {});

// Between number k and m - k of the complex transform of m pairs of real numbers, and the same bins of the spectrum of
// all. The factors are cos and -sin of pi k / m; for the forward transform cos / 2 and (1 - sin) / 2.
template <int sign, class T>
ZQR_INLINE void recombine(Bin<T>& a, Bin<T>& b, Vector<T> first_factor, Vector<T> second_factor)
{
    if constexpr (sign == forward) {
        // Of all the ways to place the signs, this one has the fewest instructions.
        const Bin<T> d = {add_sub(a.v, b.v)}, w = {add_sub(d.v * -second_factor, swapped(d) * first_factor)};
        const Bin<T> c = {add_sub(b.v, w.v)};
        b = conjugate(a + w);
        a = conjugate(c);
    } else {
        const Bin<T> c = conjugate(b), d = a - c, sum = a + c;
        const Bin<T> w = {d.v * second_factor + turned<sign>(d).v * first_factor};
        b = conjugate(sum - w);
        a = sum + w;
    }
}

// ---- Odd lengths

template <int P, Centre centre, class T, class Scale>
ZQR_INLINE void real_forward_odd(const T* x, Bin<T>* z, Scale scale)
{
    Bin<T> sd[P / 2 + 1];
    unroll<P / 2>([&](auto i) ZQR_LAMBDA {
        sd[i + 1].v = pairs<T>(scale(x[i + 1] + x[P - 1 - i]), scale(x[i + 1] - x[P - 1 - i]));
    });
    T y0;
    odd_sums<P, centre>(scale(x[0]), sd, y0, z);
    z[0].v = pairs<T>(y0, 0);
}
template <int P, Centre centre, class T, class Scale>
ZQR_INLINE void real_inverse_odd(const Bin<T>* z, T* x, Scale scale)
{
    Bin<T> sd[P / 2 + 1], y[P / 2 + 1];
    unroll<P / 2>([&](auto i) ZQR_LAMBDA { sd[i + 1] = scale(z[i + 1] + z[i + 1]); });
    odd_sums<P, centre>(scale(real_part(z[0])), sd, x[0], y);
    unroll<P / 2>([&](auto i) ZQR_LAMBDA {
        x[i + 1] = y[i + 1].v[0] + y[i + 1].v[1];
        x[P - 1 - i] = y[i + 1].v[0] - y[i + 1].v[1];
    });
}

// ---- Powers of two: the even bins are a transform of half the length, the odd ones a complex one of a quarter.
// Here the real numbers come in pairs, in registers that are Bins only by type.

// x exp(-2 pi i k / N), or its inverse.
template <int sign, int k, int N, class X> ZQR_INLINE X rotated_by(X x)
{
    if constexpr (k == 0) return x;
    else if constexpr (8 * k == N) return (x + turned<sign>(x)) * 0.7071067811865476;
    else return rotated<sign>(x, constant<X>(root(k, N).re, root(k, N).im));
}

// (a0, b0) and (a1, b1) of the pairs a and b.
template <class T> ZQR_INLINE void transpose(Bin<T> a, Bin<T> b, Bin<T>& first, Bin<T>& second)
{
    if constexpr (sizeof(T) == 4) {
        first.v = __builtin_shufflevector(a.v, b.v, 0, 4, 1, 5);
        second.v = exchange<2>(first.v);
    } else {
        first.v = __builtin_shufflevector(a.v, b.v, 0, 2);
        second.v = __builtin_shufflevector(a.v, b.v, 1, 3);
    }
}

// The scale meets the values of the first radix-4 pass, or radix-2 pass if there is no more.
template <int N, bool first_pass = (N <= 8), class T, class Scale>
ZQR_INLINE void real_forward_pairs(const Bin<T>* x, Bin<T>* z, Scale scale)
{
    if constexpr (N == 2) {
        z[0].v = pairs<T>(scale(x[0].v[0] + x[0].v[1]), 0);
        z[1].v = pairs<T>(scale(x[0].v[0] - x[0].v[1]), 0);
    } else {
        constexpr int quarter = N / 4, eighth = N / 8;
        Bin<T> a[quarter], b[quarter], half[quarter + 1];
        unroll<quarter>([&](auto j) ZQR_LAMBDA {
            a[j] = x[j] + x[j + quarter];
            b[j] = scale(eighth && j >= eighth ? x[j + quarter] - x[j] : x[j] - x[j + quarter]);
        });
        if constexpr (first_pass) {
            unroll<quarter>([&](auto j) ZQR_LAMBDA { a[j] = scale(a[j]); });
            real_forward_pairs<N / 2>(a, half, Unscaled{});
        } else real_forward_pairs<N / 2, true>(a, half, scale);
        unroll<quarter + 1>([&](auto k) ZQR_LAMBDA { z[2 * k] = half[k]; });
        if constexpr (N == 4) z[1] = conjugate(b[0]);
        else {
            Bin<T> odd[quarter], y[quarter];
            unroll<eighth>([&](auto j) ZQR_LAMBDA {
                transpose(b[j], b[j + eighth], odd[2 * j], odd[2 * j + 1]);
                odd[2 * j] = rotated_by<forward, 2 * j, N>(odd[2 * j]);
                odd[2 * j + 1] = rotated_by<forward, 2 * j + 1, N>(odd[2 * j + 1]);
            });
            dft<quarter, forward>(odd, y);
            unroll<quarter>([&](auto k) ZQR_LAMBDA { set_bin<N>(z, 4 * k + 1, y[k]); });
        }
    }
}
template <int N, class T, class Scale> ZQR_INLINE void real_inverse_pairs(const Bin<T>* z, Bin<T>* x, Scale scale)
{
    if constexpr (N == 2) {
        x[0].v = pairs<T>(scale(real_part(z[0]) + real_part(z[1])), scale(real_part(z[0]) - real_part(z[1])));
    } else {
        constexpr int quarter = N / 4, eighth = N / 8;
        Bin<T> a[quarter], half[quarter + 1];
        unroll<quarter + 1>([&](auto k) ZQR_LAMBDA { half[k] = z[2 * k]; });
        real_inverse_pairs<N / 2>(half, a, scale);
        if constexpr (N == 4) {
            const Bin<T> b = conjugate(scale(z[1] + z[1]));
            x[0] = a[0] + b;
            x[1] = a[0] - b;
        } else {
            Bin<T> odd[quarter], y[quarter];
            unroll<quarter>([&](auto k) ZQR_LAMBDA { odd[k] = bin<N>(z, 4 * k + 1); });
            dft<quarter, inverse>(odd, y, scale);
            unroll<eighth>([&](auto j) ZQR_LAMBDA {
                constexpr int l = j + eighth;
                Bin<T> b, c;
                transpose(rotated_by<inverse, 2 * j, N>(y[2 * j] + y[2 * j]),
                          rotated_by<inverse, 2 * j + 1, N>(y[2 * j + 1] + y[2 * j + 1]), b, c);
                x[j] = a[j] + b;
                x[j + quarter] = a[j] - b;
                x[l] = a[l] - c;
                x[l + quarter] = a[l] + c;
            });
        }
    }
}

// ---- Products of two lengths, as in dft_two_stages. Transforms whose results are conjugates are done once

template <int A, int B, Centre centre, Centre others, class T, class Scale>
ZQR_INLINE void real_forward_two_stages(const T* x, Bin<T>* z, Scale scale)
{
    using Map = TwoStages<A, B>;
    T sums[B];
    Bin<T> middle[A / 2 + 1][B];
    unroll<B>([&](auto g) ZQR_LAMBDA {
        T in[A];
        Bin<T> out[A / 2 + 1];
        unroll<A>([&](auto e) ZQR_LAMBDA { in[e] = x[Map::input(g, e)]; });
        real_forward<A, g == 0 ? centre : others>(in, out, scale);
        sums[g] = real_part(out[0]);
        unroll<A / 2>([&](auto i) ZQR_LAMBDA {
            constexpr int k = i + 1;
            middle[k][g] = rotated_by<forward, Map::coprime ? 0 : g * k, A * B>(out[k]);
        });
    });
    Bin<T> row[B / 2 + 1], y[B];
    real_forward<B>(sums, row);
    unroll<B / 2 + 1>([&](auto j) ZQR_LAMBDA { set_bin<A * B>(z, Map::output(0, j), row[j]); });
    unroll<A / 2>([&](auto i) ZQR_LAMBDA {
        dft<B, forward>(middle[i + 1], y);
        unroll<B>([&](auto j) ZQR_LAMBDA { set_bin<A * B>(z, Map::output(i + 1, j), y[j]); });
    });
}
template <int A, int B, Centre centre, Centre others, class T, class Scale>
ZQR_INLINE void real_inverse_two_stages(const Bin<T>* z, T* x, Scale scale)
{
    using Map = TwoStages<A, B>;
    Bin<T> middle[A][B / 2 + 1];
    unroll<B / 2 + 1>([&](auto g) ZQR_LAMBDA {
        constexpr Centre where = g == 0 ? centre : others;
        Bin<T> in[A], out[A];
        unroll<A>([&](auto e) ZQR_LAMBDA { in[e] = bin<A * B>(z, Map::input(g, e)); });
        if constexpr (2 * g % B == 0) {  // this part of the spectrum is that of real numbers
            T sums[A];
            real_inverse<A, where>(in, sums, scale);
            unroll<A>([&](auto k) ZQR_LAMBDA { out[k].v = pairs<T>(sums[k], 0); });
        } else dft<A, inverse, where>(in, out, scale);
        unroll<A>([&](auto k) ZQR_LAMBDA {
            middle[k][g] = rotated_by<inverse, Map::coprime ? 0 : g * k, A * B>(out[k]);
        });
    });
    unroll<A>([&](auto k) ZQR_LAMBDA {
        T row[B];
        real_inverse<B>(middle[k], row);
        unroll<B>([&](auto j) ZQR_LAMBDA { x[Map::output(k, j)] = row[j]; });
    });
}

// ---- Choice by length

template <int N, Centre centre, Centre others, class T, class Scale>
ZQR_INLINE void real_forward(const T* x, Bin<T>* z, Scale scale)
{
    constexpr int A = first_stage(N);
    if constexpr (N == 1) z[0].v = pairs<T>(scale(x[0]), 0);
    else if constexpr ((N & (N - 1)) == 0) {
        Bin<T> in[N / 2];
        unroll<N / 2>([&](auto j) ZQR_LAMBDA { in[j].v = pairs<T>(x[2 * j], x[2 * j + 1]); });
        real_forward_pairs<N>(in, z, scale);
    }
    else if constexpr (A > 1) real_forward_two_stages<A, N / A, centre, others>(x, z, scale);
    else real_forward_odd<N, centre>(x, z, scale);
}
template <int N, Centre centre, Centre others, class T, class Scale>
ZQR_INLINE void real_inverse(const Bin<T>* z, T* x, Scale scale)
{
    constexpr int A = first_stage(N);
    if constexpr (N == 1) x[0] = scale(real_part(z[0]));
    else if constexpr ((N & (N - 1)) == 0) {
        Bin<T> out[N / 2];
        real_inverse_pairs<N>(z, out, scale);
        unroll<N / 2>([&](auto j) ZQR_LAMBDA { x[2 * j] = out[j].v[0]; x[2 * j + 1] = out[j].v[1]; });
    }
    else if constexpr (A > 1) real_inverse_two_stages<A, N / A, centre, others>(z, x, scale);
    else real_inverse_odd<N, centre>(z, x, scale);
}

} // namespace zqr::signal
