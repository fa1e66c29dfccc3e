// Discrete Fourier transforms of short fixed lengths, as straight-line code for any lane type of lanes.h:
//     dft<N, sign>(x, y)    y[k] = sum over n of x[n] exp(sign 2 pi i n k / N), N = 1 to 16 and 32
// x and y are local arrays, so callers load, transform and store as they like; x may also be Fetched. Which sums are
// formed in which order is part of the contract: results are the same to the last bit wherever a length is used.
#pragma once

#include "signal/gen/lanes.h"

namespace zqr::signal {

// ---- Constants

// exp(-2 pi i k / n), folded into the first octant, so that symmetric roots are exactly symmetric.
constexpr Cx<double> root(int k, int n)
{
    constexpr long double pi = 3.141592653589793238462643383279502884L;
    k %= n;
    if (2 * k > n) { const Cx<double> w = root(n - k, n); return {w.re, -w.im}; }
    if (4 * k > n) { const Cx<double> w = root(n - 2 * k, 2 * n); return {-w.re, w.im}; }
    if (8 * k > n) { const Cx<double> w = root(n - 4 * k, 4 * n); return {-w.im, -w.re}; }
    const double sine = 32 * k == n ? 0.19509032201612825  // one unit in the last place low, as in the library's tables
                                    : double(__builtin_sinl(2 * pi * k / n));
    return {double(__builtin_cosl(2 * pi * k / n)), -sine};
}

// cos and sin of 2 pi k / p for an odd p. Tables and kernels of the library round the angle to double first.
template <int p> constexpr Cx<double> odd_root(int k)
{
    k %= p;
    if (2 * k > p) { const Cx<double> w = odd_root<p>(p - k); return {w.re, -w.im}; }
    if (p == 3 && k) return {-0.5, 0.8660254037844386};
    return {__builtin_cos(2 * 3.14159265358979323846 * k / p), __builtin_sin(2 * 3.14159265358979323846 * k / p)};
}

// ---- Scales

// What to apply to numbers on their way through a transform.
struct Unscaled { template <class X> ZQR_INLINE X operator()(X x) const { return x; } };
template <class T> struct Scaled {
    T scale;
    template <class X> ZQR_INLINE X operator()(X x) const { return x * scale; }
};

// Input that is loaded, or calculated, at the point where a butterfly wants it: that leaves it more registers.
template <class F> struct Fetched {
    F fetch;
    ZQR_INLINE auto operator[](int n) const { return fetch(n); }
};

// ---- Odd lengths

// Where x[0] joins the sums: after the first term, or after the last.
enum class Centre { second, last };

// The sums of an odd length P = 2 h + 1, from x0, s[r] = x[r] + x[P - r] and d[r] = x[r] - x[P - r], r = 1 to h:
//     y0 = x0 + sum of s[r],  c[k] = x0 + sum of s[r] cos(2 pi r k / P),  t[k] = sum of d[r] sin(2 pi r k / P)
template <int P, Centre centre, Cx<double> (*roots)(int) = odd_root<P>, class X>
ZQR_INLINE void odd_sums(X x0, const X* s, const X* d, X& y0, X* c, X* t)
{
    constexpr int h = P / 2;
    using T = Element<X>;
    X sum = s[1];
    if (centre == Centre::second) sum = x0 + sum;
    unroll<h - 1>([&](auto i) ZQR_LAMBDA { sum = sum + s[i + 2]; });
    if (centre == Centre::last) sum = sum + x0;
    y0 = sum;
    // Outputs grow side by side, so that each s and d is fetched once: up to six sums fit in the registers.
    unroll<h>([&](auto j) ZQR_LAMBDA {
        constexpr int r = j + 1;
        unroll<h>([&](auto i) ZQR_LAMBDA {
            constexpr int k = i + 1;
            constexpr T factor = roots(k * r).re;
            const X term = s[r] * factor;
            c[k] = r == 1 ? term : c[k] + term;
            if (centre == Centre::second && r == 1) c[k] = c[k] + x0;
            if (centre == Centre::last && r == h) c[k] = c[k] + x0;
        });
    });
    unroll<h>([&](auto j) ZQR_LAMBDA {
        constexpr int r = j + 1;
        unroll<h>([&](auto i) ZQR_LAMBDA {
            constexpr int k = i + 1;
            constexpr T factor = roots(k * r).im;
            if constexpr (r == 1) t[k] = d[r] * factor;
            else if constexpr (factor > 0) t[k] = t[k] + d[r] * factor;
            else t[k] = t[k] - d[r] * -factor;
        });
    });
}

template <int P, int sign, Centre centre, class In, class X, class Scale = Unscaled>
ZQR_INLINE void dft_odd(const In& x, X* y, Scale scale = {})
{
    constexpr int h = P / 2;
    X s[h + 1], d[h + 1], c[h + 1], t[h + 1];
    unroll<h>([&](auto i) ZQR_LAMBDA {
        const X a = x[i + 1], b = x[P - 1 - i];
        s[i + 1] = scale(a + b);
        d[i + 1] = scale(a - b);
    });
    odd_sums<P, centre>(scale(x[0]), s, d, y[0], c, t);
    unroll<h>([&](auto i) ZQR_LAMBDA {
        const X turn = turned<sign>(t[i + 1]);
        y[i + 1] = c[i + 1] + turn;
        y[P - 1 - i] = c[i + 1] - turn;
    });
}

// Real outputs need only the real sums and imaginary differences, imaginary outputs the others:
// two problems of half the size, which take half the registers.
template <int P, int sign, Centre centre, class In, class V, class Scale = Unscaled>
ZQR_INLINE void dft_odd(const In& x, Split<V>* y, Scale scale = {})
{
    constexpr int h = P / 2;
    struct Half { V x0, s[h + 1], d[h + 1]; } re, im;
    unroll<h>([&](auto i) ZQR_LAMBDA {
        constexpr int r = i + 1;
        const Split<V> a = x[r], b = x[P - r];
        re.s[r] = scale(a.re + b.re);
        re.d[r] = scale(a.im - b.im);
        im.s[r] = scale(a.im + b.im);
        im.d[r] = scale(a.re - b.re);
    });
    const Split<V> x0 = x[0];
    re.x0 = scale(x0.re);
    im.x0 = scale(x0.im);
    const auto solve = [&](const Half& in, V Split<V>::*part, auto turned_up) ZQR_LAMBDA {
        V c[h + 1], t[h + 1], y0;
        odd_sums<P, centre>(in.x0, in.s, in.d, y0, c, t);
        y[0].*part = y0;
        unroll<h>([&](auto i) ZQR_LAMBDA {
            const V a = c[i + 1] + t[i + 1], b = c[i + 1] - t[i + 1];
            y[i + 1].*part = turned_up ? a : b;
            y[P - 1 - i].*part = turned_up ? b : a;
        });
    };
    solve(re, &Split<V>::re, std::bool_constant<sign == forward>{});
    solve(im, &Split<V>::im, std::bool_constant<sign == inverse>{});
}

// ---- Powers of two

template <int sign, class In, class X, class Scale = Unscaled>
ZQR_INLINE void dft4(const In& x, X* y, Scale scale = {})
{
    const X x0 = x[0], x1 = x[1], x2 = x[2], x3 = x[3];
    const X a = scale(x0 + x2), b = scale(x0 - x2), c = scale(x1 + x3), d = turned<sign>(scale(x1 - x3));
    y[0] = a + c;
    y[1] = b + d;
    y[2] = a - c;
    y[3] = b - d;
}

// Lengths 8 and 16 form outputs k and N - k together, from real multiples of the differences alone.
template <int sign, class In, class X, class Scale = Unscaled>
ZQR_INLINE void dft8(const In& x, X* y, Scale scale = {})
{
    constexpr Element<X> r = 0.7071067811865476;
    X u[4], d[4], even[4];
    unroll<4>([&](auto n) ZQR_LAMBDA {
        const X a = x[n], b = x[n + 4];
        u[n] = scale(a + b);
        d[n] = scale(a - b);
    });
    dft4<sign>(u, even);
    unroll<4>([&](auto k) ZQR_LAMBDA { y[2 * k] = even[k]; });
    const X p = d[1] * r, q = d[3] * r;
    const X a = d[0] + (p - q), b = turned<sign>(d[2] + (p + q));
    const X a3 = d[0] - (p - q), b3 = turned<sign>(d[2] - (p + q));
    y[1] = a + b;
    y[7] = a - b;
    y[3] = a3 - b3;
    y[5] = a3 + b3;
}

template <int sign, class In, class X> ZQR_INLINE void dft16(const In& x, X* y)
{
    constexpr Element<X> r = 0.7071067811865476, c = 0.9238795325112867, s = 0.3826834323650898;
    X u[8], d[8], even[8];
    unroll<8>([&](auto n) ZQR_LAMBDA {
        const X a = x[n], b = x[n + 8];
        u[n] = a + b;
        d[n] = a - b;
    });
    dft8<sign>(u, even);
    unroll<8>([&](auto k) ZQR_LAMBDA { y[2 * k] = even[k]; });
    const X p = d[2] * r, q = d[6] * r;
    const X f = d[0] + (p - q), f3 = d[0] - (p - q), g = d[4] + (p + q), g3 = d[4] - (p + q);
    {
        const X e = (d[1] * c - d[5] * s) + (d[3] * s - d[7] * c), o = (d[1] * s + d[5] * c) + (d[3] * c + d[7] * s);
        const X a = f + e, b = turned<sign>(g + o), a7 = f - e, b7 = turned<sign>(g - o);
        y[1] = a + b;
        y[15] = a - b;
        y[7] = a7 - b7;
        y[9] = a7 + b7;
    }
    {
        const X e = (d[1] * s + d[5] * c) - (d[3] * c + d[7] * s), o = (d[1] * c - d[5] * s) - (d[3] * s - d[7] * c);
        const X a = f3 + e, b = turned<sign>(o - g3), a5 = f3 - e, b5 = turned<sign>(o + g3);
        y[3] = a + b;
        y[13] = a - b;
        y[5] = a5 + b5;
        y[11] = a5 - b5;
    }
}

// ---- Products of two lengths

constexpr int gcd(int a, int b) { return b ? gcd(b, a % b) : a; }

// Length A B: B transforms of length A, then A of length B. Input e of transform g of the first stage, and
// output j of transform k of the second. Coprime lengths need no roots between the stages.
template <int A, int B> struct TwoStages {
    static constexpr bool coprime = gcd(A, B) == 1;
    static constexpr int input(int g, int e) { return coprime ? (B * e + A * g) % (A * B) : B * e + g; }
    static constexpr int output(int k, int j)
    {
        if (!coprime) return k + A * j;
        int n = k;
        while (n % B != j) n += A;
        return n;
    }
};

// The length of the first stage; 1 if the length has a butterfly of its own.
constexpr int first_stage(int n)
{
    return n == 6 || n == 9 || n == 12 ? 3 : n == 32 ? 4 : n == 10 || n == 15 ? 5 : n == 14 ? 7 : 1;
}

template <int N, int sign, Centre centre = Centre::last, Centre others = centre, class In, class X,
          class First = Unscaled>
void dft(const In& x, X* y, First scale_first = {});

// `others` is the centre of all transforms of the first stage but the first.
template <int A, int B, int sign, Centre centre = Centre::last, Centre others = centre, class In, class X,
          class First = Unscaled>
ZQR_INLINE void dft_two_stages(const In& x, X* y, First scale_first = {})
{
    using Map = TwoStages<A, B>;
    X middle[A][B];
    unroll<B>([&](auto g) ZQR_LAMBDA {
        X in[A], out[A];
        unroll<A>([&](auto e) ZQR_LAMBDA { in[e] = x[Map::input(g, e)]; });
        dft<A, sign, g == 0 ? centre : others>(in, out, scale_first);
        unroll<A>([&](auto k) ZQR_LAMBDA {
            X z = out[k];
            if constexpr (!Map::coprime && g * k != 0) {
                constexpr Cx<double> w = root(g * k, A * B);
                if constexpr (w.re == 0) z = turned<sign>(z);
                else z = rotated<sign>(z, constant<X>(w.re, w.im));
            }
            middle[k][g] = z;
        });
    });
    unroll<A>([&](auto k) ZQR_LAMBDA {
        X out[B];
        dft<B, sign, centre>(middle[k], out);
        unroll<B>([&](auto j) ZQR_LAMBDA { y[Map::output(k, j)] = out[j]; });
    });
}

// scale_first is applied to the first sums and differences, and to what enters none. Length 16 has no use for it.
template <int N, int sign, Centre centre, Centre others, class In, class X, class First>
ZQR_INLINE void dft(const In& x, X* y, First scale_first)
{
    constexpr int A = first_stage(N);
    if constexpr (N == 1) y[0] = scale_first(x[0]);
    else if constexpr (N == 2) {
        const X x0 = x[0], x1 = x[1];
        y[0] = scale_first(x0 + x1);
        y[1] = scale_first(x0 - x1);
    } else if constexpr (N == 4) dft4<sign>(x, y, scale_first);
    else if constexpr (N == 8) dft8<sign>(x, y, scale_first);
    else if constexpr (N == 16) dft16<sign>(x, y);
    else if constexpr (A > 1) dft_two_stages<A, N / A, sign, centre, others>(x, y, scale_first);
    else dft_odd<N, sign, centre>(x, y, scale_first);
}

} // namespace zqr::signal
