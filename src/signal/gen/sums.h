// The trigonometric sums behind a transform of any short length N, with real factors only:
//     analyse<N>(x, c, s)       c[k] = sum of x[n] cos(2 pi n k / N), 0 <= k <= N / 2; s[k] of the sines, 0 < k < N / 2
//     synthesise<N>(c, s, x)    x[n] = sum over these k of c[k] cos(2 pi n k / N) + s[k] sin(2 pi n k / N)
// Codelets and short real transforms are made of them. Kernels and passes use butterfly.h; last bits differ. Lanes need
// +, -, and products with an Element.
#pragma once

#include "signal/gen/butterfly.h"
#include <array>

namespace zqr::signal {

// ---- Numbers and constants

constexpr int least_prime(int n) { for (int p = 2; p * p <= n; p++) if (n % p == 0) return p; return n; }
constexpr int power_of_least_prime(int n)
{
    const int p = least_prime(n);
    int q = 1;
    for (; n % p == 0; n /= p) q *= p;
    return q;
}
constexpr int power(int base, int exponent, int modulus)
{
    int64_t result = 1, square = base;
    for (; exponent; exponent /= 2, square = square * square % modulus)
        if (exponent % 2) result = result * square % modulus;
    return result;
}
// Whether the powers of g are all numbers from 1 to p - 1, modulo the prime p. If not, 1 comes back earlier: after a
// divisor of p - 1, and so after (p - 1) / q for one of its prime factors q.
constexpr bool is_primitive_root(int g, int p)
{
    for (int rest = p - 1; rest > 1; rest /= power_of_least_prime(rest))
        if (power(g, (p - 1) / least_prime(rest), p) == 1) return false;
    return true;
}
constexpr int primitive_root(int p)
{
    int g = 2;
    while (!is_primitive_root(g, p)) g++;
    return g;
}

// exp(2 pi i k / n) from an angle in the first octant, rounded to double before its sine and cosine are taken.
// A few constants of the shorter lengths lie a unit in the last place beside that.
constexpr Cx<double> octant_root(long long k, long long n)
{
    k %= n;
    if (k < 0) k += n;
    if (2 * k > n) { const Cx<double> w = octant_root(n - k, n); return {w.re, -w.im}; }
    if (8 * k == n) return {0.7071067811865476, 0.7071067811865476};
    if (3 * k == n) return {-0.5, 0.8660254037844386};
    if (9 * k == n) return {0.7660444431189781, 0.6427876096865393};
    if (27 * k == 4 * n) return {0.5971585917027862, 0.8021231927550437};
    if (128 * k == 15 * n) return {0.7409511253549591, 0.6715589548470184};
    while (k && k % 2 == 0 && n % 2 == 0) { k /= 2; n /= 2; }
    if (4 * k > n) { const Cx<double> w = octant_root(n - 2 * k, 2 * n); return {-w.re, w.im}; }
    constexpr double turn = 6.283185307179586;
    if (8 * k < n) return {__builtin_cos(k * turn / n), __builtin_sin(k * turn / n)};
    const double angle = (n - 4 * k) * turn / (4 * n);
    return {__builtin_sin(angle), __builtin_cos(angle)};
}

template <int n> constexpr Cx<double> octant_root_of(int k) { return octant_root(k, n); }

// x cos(2 pi k / n) and x sin(2 pi k / n). Constants are positive, signs go into the additions around them.
template <class X> ZQR_INLINE X times(double factor, X x)
{
    return factor < 0 ? -(x * Element<X>(-factor)) : x * Element<X>(factor);
}

// ---- How a length is taken apart

enum class Plan { tiny, pairs, rader, coprime, cooley_tukey, radix4 };
constexpr Plan plan(int n)
{
    if (n <= 2 || n == 4) return Plan::tiny;
    if (least_prime(n) == n) return n < 13 ? Plan::pairs : Plan::rader;
    if (power_of_least_prime(n) != n) return Plan::coprime;
    return n % 2 ? Plan::cooley_tukey : Plan::radix4;
}

// P in N = P Q, for products: first Q transforms of length P, then P of length Q, in the places of TwoStages.
constexpr int first_factor(int n) { return plan(n) == Plan::coprime ? power_of_least_prime(n) : least_prime(n); }

// Sums for k above N / 2 are those of N - k, the sine with its sign changed.
template <int N, int k, class Put, class V> ZQR_INLINE void put_sums(Put put, V ck, V sk)
{
    if constexpr (2 * k <= N) put(std::integral_constant<int, k>{}, ck, sk);
    else put(std::integral_constant<int, N - k>{}, ck, -sk);
}
template <int N, int k, class V> ZQR_INLINE V cosine_sum(const V* c) { return c[2 * k > N ? N - k : k]; }
template <int N, int k, class V> ZQR_INLINE V sine_sum(const V* s)
{
    if constexpr (2 * k > N) return -s[N - k];
    else return s[k];
}

// (c, s) turned by the angle 2 pi k / n.
template <int k, int n, class V> ZQR_INLINE void turn_sums(V& c, V& s)
{
    constexpr Cx<double> w = octant_root(k, n);
    const V p = times(w.re, c) - times(w.im, s), q = times(w.re, s) + times(w.im, c);
    c = p;
    s = q;
}

// Calls f(k1) for the k1 = 0 and P / 2 whose sine sums vanish.
template <int P, class F> ZQR_INLINE void for_real_frequencies(F f)
{
    f(std::integral_constant<int, 0>{});
    if constexpr (P % 2 == 0) f(std::integral_constant<int, P / 2>{});
}

// Calls put(k, c[k], s[k]) as soon as it has the sums of a k. Those of the sines for 0 and N / 2 mean nothing.
// `whole` is the length of the complex transform they are a part of: a few have parts of their own form.
template <int N, int whole = 0, class V, class Put> void analyse(const V* x, Put put);
template <int N, int whole = 0, class V> ZQR_INLINE void analyse(const V* x, V* c, V* s)
{
    analyse<N, whole>(x, [&](auto k, V ck, V sk) ZQR_LAMBDA {
        c[k] = ck;
        if constexpr (k != 0 && 2 * k != N) s[k] = sk;
    });
}
// With `halves`, x[n] and x[n + N / 2] become half their sum and half their difference.
template <int N, bool halves = false, int whole = 0, class V> void synthesise(const V* c, const V* s, V* x);

// Lengths 47 and 59 outgrow the instruction cache unless their inner transforms of prime length are called.
template <int N, class V> [[gnu::noinline]] void analyse_out_of_line(const V* x, V* c, V* s)
{
    analyse<N>(x, c, s);
}
template <int N, int whole, class V> ZQR_INLINE void analyse_or_call(const V* x, V* c, V* s)
{
    if constexpr (plan(whole) == Plan::rader && plan(N) == Plan::rader && N >= 23) analyse_out_of_line<N>(x, c, s);
    else analyse<N, whole>(x, c, s);
}

// ---- Prime lengths from 13 on: a cyclic convolution of length L = p - 1, over the powers of a primitive root g

// The transform of exp(-2 pi i g^-q / p) / L over q, doubled.
template <int p> struct Rader {
    static constexpr int L = p - 1, g = primitive_root(p);
    static constexpr auto kernel = [] {
        std::array<Cx<double>, L> b{};
        for (int m = 0; m < L; m++) {
            double re = 0, im = 0;
            for (int q = 0; q < L; q++) {
                const Cx<double> a = octant_root(power(g, (L - q) % L, p), p), e = octant_root(q * m, L);
                re += a.re * e.re - a.im * e.im;
                im -= a.im * e.re + a.re * e.im;
            }
            b[m] = {2 * re / L, 2 * im / L};
        }
        return b;
    }();
};

template <int N, int whole, class V, class Put> ZQR_INLINE void analyse_rader(const V* x, Put put)
{
    using R = Rader<N>;
    constexpr int L = R::L, h = L / 2;
    V a[L], C[h + 1], S[h + 1], e[L];
    unroll<L>([&](auto q) ZQR_LAMBDA { a[q] = x[power(R::g, q, N)]; });
    analyse<L, whole>(a, C, S);
    put_sums<N, 0>(put, x[0] + C[0], x[0]);
    C[0] = x[0] - times(1.0 / L, C[0]);
    C[h] = times((h % 2 ? R::kernel[h].im : R::kernel[h].re) / 2, C[h]);
    unroll<h - 1>([&](auto i) ZQR_LAMBDA {
        constexpr int m = i + 1;
        constexpr Cx<double> k = R::kernel[m];
        const V p = times(k.re, C[m]) + times(k.im, S[m]), q = times(k.re, S[m]) - times(k.im, C[m]);
        // Even m make the cosine sums of the result, odd m its sine sums.
        C[m] = m % 2 ? -q : p;
        S[m] = m % 2 ? p : q;
    });
    synthesise<L, true, whole>(C, S, e);
    unroll<h>([&](auto b) ZQR_LAMBDA { put_sums<N, power(R::g, (L - b) % L, N)>(put, e[b], -e[b + h]); });
}

// ---- Powers of two from 8 on: four transforms of a quarter of the length

template <int N, class V, class Put> ZQR_INLINE void analyse_radix4(const V* x, Put put)
{
    constexpr int L = N / 4;
    V A[4][L / 2 + 1], B[4][L / 2 + 1];
    unroll<4>([&](auto q) ZQR_LAMBDA {
        V u[L];
        unroll<L>([&](auto m) ZQR_LAMBDA { u[m] = x[4 * m + q]; });
        analyse<L>(u, A[q], B[q]);
    });
    const V p = A[0][0] + A[2][0], q = A[1][0] + A[3][0];
    put_sums<N, 0>(put, p + q, p);
    put_sums<N, 2 * L>(put, p - q, p);
    put_sums<N, L>(put, A[0][0] - A[2][0], A[1][0] - A[3][0]);
    unroll<(L - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = i + 1;
        V U[4] = {A[0][k]}, W[4] = {B[0][k]};
        unroll<3>([&](auto j) ZQR_LAMBDA {
            constexpr int q = j + 1;
            U[q] = A[q][k];
            W[q] = B[q][k];
            if constexpr (8 * q * k == N) {
                const V a = times(0.7071067811865476, U[q]), b = times(0.7071067811865476, W[q]);
                U[q] = a - b;
                W[q] = a + b;
            } else turn_sums<q * k, N>(U[q], W[q]);
        });
        const V a = U[0] + U[2], b = U[0] - U[2], e = U[1] + U[3], f = U[1] - U[3];
        const V g = W[0] + W[2], h = W[0] - W[2], l = W[1] + W[3], m = W[1] - W[3];
        put_sums<N, k>(put, a + e, g + l);
        put_sums<N, L + k>(put, b - m, h + f);
        put_sums<N, 2 * L - k>(put, a - e, l - g);
        put_sums<N, L - k>(put, b + m, f - h);
    });
    constexpr int k = L / 2;
    const V a = times(0.7071067811865476, A[1][k]), b = times(0.7071067811865476, A[3][k]), m = a - b, n = a + b;
    put_sums<N, k>(put, A[0][k] + m, A[2][k] + n);
    put_sums<N, 3 * k>(put, A[0][k] - m, n - A[2][k]);
}
template <int N, bool halves, class V> ZQR_INLINE void synthesise_radix4(const V* c, const V* s, V* x)
{
    constexpr int L = N / 4;
    V A[4][L / 2 + 1], B[4][L / 2 + 1];
    const V p = c[0] + c[2 * L], q = c[0] - c[2 * L];
    A[0][0] = p + c[L];
    A[2][0] = p - c[L];
    A[1][0] = q + s[L];
    A[3][0] = q - s[L];
    unroll<(L - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = i + 1;
        const V a = c[k] + c[2 * L - k], e = c[k] - c[2 * L - k], b = c[L + k] + c[L - k], j = c[L - k] - c[L + k];
        const V g = s[k] - s[2 * L - k], l = s[k] + s[2 * L - k], h = s[L + k] - s[L - k], f = s[L + k] + s[L - k];
        const V U[4] = {a + b, e + f, a - b, e - f}, W[4] = {g + h, l + j, g - h, l - j};
        unroll<4>([&](auto q) ZQR_LAMBDA {
            A[q][k] = U[q];
            B[q][k] = W[q];
            if constexpr (q > 0) turn_sums<-q * k, N>(A[q][k], B[q][k]);
        });
    });
    constexpr int k = L / 2;
    const V m = c[k] - c[3 * k], n = s[k] + s[3 * k];
    A[0][k] = c[k] + c[3 * k];
    A[2][k] = s[k] - s[3 * k];
    A[1][k] = times(0.7071067811865476, m + n);
    A[3][k] = times(0.7071067811865476, n - m);
    unroll<4>([&](auto q) ZQR_LAMBDA {
        V u[L];
        synthesise<L, halves>(A[q], B[q], u);
        unroll<L>([&](auto m) ZQR_LAMBDA { x[4 * m + q] = u[m]; });
    });
}

// ---- Products

template <int N, int whole, class V, class Put> ZQR_INLINE void analyse_product(const V* x, Put put)
{
    constexpr int P = first_factor(N), Q = N / P;
    using Map = TwoStages<P, Q>;
    V C[Q][P / 2 + 1], S[Q][P / 2 + 1];
    unroll<Q>([&](auto t) ZQR_LAMBDA {
        V u[P];
        unroll<P>([&](auto m) ZQR_LAMBDA { u[m] = x[Map::input(t, m)]; });
        analyse<P, whole>(u, C[t], S[t]);
    });
    for_real_frequencies<P>([&](auto k1) ZQR_LAMBDA {
        V u[Q], pc[Q / 2 + 1], ps[Q / 2 + 1];
        unroll<Q>([&](auto t) ZQR_LAMBDA { u[t] = C[t][k1]; });
        analyse_or_call<Q, whole>(u, pc, ps);
        unroll<Q / 2 + 1>([&](auto k2) ZQR_LAMBDA { put_sums<N, Map::output(k1, k2)>(put, pc[k2], ps[k2]); });
    });
    unroll<(P - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k1 = i + 1;
        V p[Q], q[Q], pc[Q / 2 + 1], ps[Q / 2 + 1], qc[Q / 2 + 1], qs[Q / 2 + 1];
        unroll<Q>([&](auto t) ZQR_LAMBDA {
            p[t] = C[t][k1];
            q[t] = S[t][k1];
            if constexpr (!Map::coprime && t > 0) turn_sums<t * k1, N>(p[t], q[t]);
        });
        analyse<Q>(p, pc, ps);
        analyse<Q>(q, qc, qs);
        put_sums<N, Map::output(k1, 0)>(put, pc[0], qc[0]);
        if constexpr (Q % 2 == 0) put_sums<N, Map::output(k1, Q / 2)>(put, pc[Q / 2], qc[Q / 2]);
        unroll<(Q - 1) / 2>([&](auto j) ZQR_LAMBDA {
            constexpr int k2 = j + 1;
            put_sums<N, Map::output(k1, k2)>(put, pc[k2] - qs[k2], qc[k2] + ps[k2]);
            put_sums<N, Map::output(k1, Q - k2)>(put, pc[k2] + qs[k2], qc[k2] - ps[k2]);
        });
    });
}
template <int N, bool halves, int whole, class V> ZQR_INLINE void synthesise_product(const V* c, const V* s, V* x)
{
    constexpr int P = first_factor(N), Q = N / P;
    using Map = TwoStages<P, Q>;
    V C[Q][P / 2 + 1], S[Q][P / 2 + 1];
    for_real_frequencies<P>([&](auto k1) ZQR_LAMBDA {
        V u[Q], pc[Q / 2 + 1], ps[Q / 2 + 1];
        unroll<Q / 2 + 1>([&](auto k2) ZQR_LAMBDA {
            constexpr int k = Map::output(k1, k2);
            pc[k2] = cosine_sum<N, k>(c);
            if constexpr (k2 != 0 && 2 * k2 != Q) ps[k2] = sine_sum<N, k>(s);
        });
        synthesise<Q, false, whole>(pc, ps, u);
        unroll<Q>([&](auto t) ZQR_LAMBDA { C[t][k1] = u[t]; });
    });
    unroll<(P - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k1 = i + 1;
        V p[Q], q[Q], pc[Q / 2 + 1], ps[Q / 2 + 1], qc[Q / 2 + 1], qs[Q / 2 + 1];
        const auto alone = [&](auto k2) ZQR_LAMBDA {
            constexpr int k = Map::output(k1, k2);
            pc[k2] = cosine_sum<N, k>(c);
            qc[k2] = sine_sum<N, k>(s);
        };
        alone(std::integral_constant<int, 0>{});
        if constexpr (Q % 2 == 0) alone(std::integral_constant<int, Q / 2>{});
        unroll<(Q - 1) / 2>([&](auto j) ZQR_LAMBDA {
            constexpr int k2 = j + 1, k = Map::output(k1, k2), l = Map::output(k1, Q - k2);
            pc[k2] = cosine_sum<N, k>(c) + cosine_sum<N, l>(c);
            qs[k2] = cosine_sum<N, l>(c) - cosine_sum<N, k>(c);
            qc[k2] = sine_sum<N, k>(s) + sine_sum<N, l>(s);
            ps[k2] = sine_sum<N, k>(s) - sine_sum<N, l>(s);
        });
        synthesise<Q>(pc, ps, p);
        synthesise<Q>(qc, qs, q);
        unroll<Q>([&](auto t) ZQR_LAMBDA {
            if constexpr (!Map::coprime && t > 0) turn_sums<-t * k1, N>(p[t], q[t]);
            C[t][k1] = p[t];
            S[t][k1] = q[t];
        });
    });
    unroll<Q>([&](auto t) ZQR_LAMBDA {
        V u[P];
        synthesise<P, halves>(C[t], S[t], u);
        unroll<P>([&](auto m) ZQR_LAMBDA {
            constexpr int n = Map::input(t, m);
            if constexpr (!halves) x[n] = u[m];
            else if constexpr (m < P / 2) {  // u[m + P / 2] is half the difference of elements n and n + N / 2
                x[n % (N / 2)] = u[m];
                x[n % (N / 2) + N / 2] = n < N / 2 ? u[m + P / 2] : -u[m + P / 2];
            }
        });
    });
}

// ---- Choice by length

template <int N, int whole, class V, class Put> ZQR_INLINE void analyse(const V* x, Put put)
{
    if constexpr (N == 1) put_sums<N, 0>(put, x[0], x[0]);
    else if constexpr (N == 2) {
        put_sums<N, 0>(put, x[0] + x[1], x[0]);
        put_sums<N, 1>(put, x[0] - x[1], x[0]);
    } else if constexpr (N == 4) {
        const V a = x[0] + x[2], b = x[1] + x[3];
        put_sums<N, 0>(put, a + b, a);
        put_sums<N, 1>(put, x[0] - x[2], x[1] - x[3]);
        put_sums<N, 2>(put, a - b, a);
    } else if constexpr (N == 5 && (whole == 10 || whole == 50) && sizeof(Element<V>) == 8) {
        // Equal numbers give exact zeros. Single precision and length 60 would be slower so.
        constexpr double s1 = octant_root(1, 5).im, s2 = octant_root(2, 5).im;
        const V a = x[1] + x[4], b = x[2] + x[3], d = x[1] - x[4], e = x[2] - x[3], t = a + b;
        const V f = x[0] - times(0.25, t), g = times(0.5590169943749475, a - b);
        put_sums<N, 0>(put, x[0] + t, t);
        put_sums<N, 1>(put, f + g, times(s1, d) + times(s2, e));
        put_sums<N, 2>(put, f - g, times(s2, d) - times(s1, e));
    } else if constexpr (plan(N) == Plan::pairs) {
        V a[N / 2 + 1], d[N / 2 + 1], c[N / 2 + 1], s[N / 2 + 1];
        a[0] = x[0];
        unroll<N / 2>([&](auto i) ZQR_LAMBDA {
            a[i + 1] = x[i + 1] + x[N - 1 - i];
            d[i + 1] = x[i + 1] - x[N - 1 - i];
        });
        odd_sums<N, Centre::second, octant_root_of<N>>(a[0], a, d, c[0], c, s);
        unroll<N / 2 + 1>([&](auto k) ZQR_LAMBDA { put_sums<N, k>(put, c[k], s[k]); });
    } else if constexpr (plan(N) == Plan::rader) analyse_rader<N, whole>(x, put);
    else if constexpr (plan(N) == Plan::radix4) analyse_radix4<N>(x, put);
    else analyse_product<N, whole>(x, put);
}

template <int N, bool halves, int whole, class V> ZQR_INLINE void synthesise(const V* c, const V* s, V* x)
{
    if constexpr (N == 1) x[0] = c[0];
    else if constexpr (N == 2) {
        x[0] = halves ? c[0] : c[0] + c[1];
        x[1] = halves ? c[1] : c[0] - c[1];
    } else if constexpr (N == 4) {
        const V a = c[0] + c[2], b = c[0] - c[2];
        x[0] = halves ? a : a + c[1];
        x[1] = halves ? b : b + s[1];
        x[2] = halves ? c[1] : a - c[1];
        x[3] = halves ? s[1] : b - s[1];
    } else if constexpr (plan(N) == Plan::pairs) {
        V p[N / 2 + 1], q[N / 2 + 1];
        odd_sums<N, Centre::second, octant_root_of<N>>(c[0], c, s, p[0], p, q);
        x[0] = p[0];
        unroll<N / 2>([&](auto i) ZQR_LAMBDA {
            x[i + 1] = p[i + 1] + q[i + 1];
            x[N - 1 - i] = p[i + 1] - q[i + 1];
        });
    } else if constexpr (plan(N) == Plan::rader) {  // through sums of cosine + sine, which are their own inverse
        constexpr int h = N / 2;
        V z[N], C[h + 1], S[h + 1];
        z[0] = c[0];
        unroll<h>([&](auto i) ZQR_LAMBDA {
            const V a = times(0.5, c[i + 1]), b = times(0.5, s[i + 1]);
            z[i + 1] = a + b;
            z[N - 1 - i] = a - b;
        });
        analyse_or_call<N, whole>(z, C, S);
        x[0] = C[0];
        unroll<h>([&](auto i) ZQR_LAMBDA {
            x[i + 1] = C[i + 1] + S[i + 1];
            x[N - 1 - i] = C[i + 1] - S[i + 1];
        });
    } else if constexpr (plan(N) == Plan::radix4) synthesise_radix4<N, halves>(c, s, x);
    else synthesise_product<N, halves, whole>(c, s, x);
}

} // namespace zqr::signal
