// Transforms of any length n by the direct sum. The table holds n roots exp(-2 pi i k / n), then 2 n integers,
// entry i being 2 (i mod n), so that the next root in steps of k is found without a division. Elements q and n - q
// are folded into their sum and difference first; each root then serves outputs k and n - k.
#pragma once

#include "signal/gen/lanes.h"

namespace zqr {

// ---- Folded elements: s = x[q] + x[n - q] and d = x[q] - x[n - q]. Times a root they are (s cos, d -sin).

// Of one real number, or of both parts of a complex one.
template <class T, int parts> struct Folded {
    static constexpr int registers = parts * sizeof(Cx<T>) > 16 ? 2 : 1;
    static constexpr int ways = registers == 1 ? 2 : 1;  // as many sums are kept apart: odd q, even q
    static constexpr bool centre_last = false;
    Pack<Cx<T>> r[registers];

    static ZQR_INLINE Folded read(const Cx<T>* scratch, int i)
    {
        const Cx<T>* at = scratch + parts * i;
        if constexpr (parts == 1) return {{load1(at)}};
        else if constexpr (registers == 1) return {{load(at)}};
        else return {{load(at), load(at + 1)}};
    }
    ZQR_INLINE void write(Cx<T>* scratch, int i) const
    {
        Cx<T>* at = scratch + parts * i;
        if constexpr (parts == 1) store1(at, r[0]);
        else unroll<registers>([&](auto i) ZQR_LAMBDA { store(at + i, r[i]); });
    }
    ZQR_INLINE Folded times(const T* root) const
    {
        const Pack<Cx<T>> w = gather((const Cx<T>*)root, 0);
        Folded product;
        unroll<registers>([&](auto i) ZQR_LAMBDA { product.r[i].v = r[i].v * w.v; });
        return product;
    }
    friend ZQR_INLINE Folded operator+(Folded a, Folded b)
    {
        unroll<registers>([&](auto i) ZQR_LAMBDA { a.r[i] = a.r[i] + b.r[i]; });
        return a;
    }
};
ZQR_INLINE Folded<float, 1> fold(float s, float d) { return {{{pairs(s, d)}}}; }
ZQR_INLINE Folded<double, 1> fold(double s, double d) { return {{{pairs(s, d)}}}; }
ZQR_INLINE Folded<float, 2> fold(Pack<Cx<float>> s, Pack<Cx<float>> d)
{
    return {{{__builtin_shufflevector(s.v, d.v, 0, 4, 1, 5)}}};
}
ZQR_INLINE Folded<double, 2> fold(Pack<Cx<double>> s, Pack<Cx<double>> d)
{
    return {{{__builtin_shufflevector(s.v, d.v, 0, 2)}, {__builtin_shufflevector(s.v, d.v, 1, 3)}}};
}
ZQR_INLINE void unfold(Folded<float, 2> f, Pack<Cx<float>>& s, Pack<Cx<float>>& d)
{
    s.v = __builtin_shufflevector(f.r[0].v, f.r[0].v, 0, 2, 0, 2);
    d.v = __builtin_shufflevector(f.r[0].v, f.r[0].v, 1, 3, 1, 3);
}
ZQR_INLINE void unfold(Folded<double, 2> f, Pack<Cx<double>>& s, Pack<Cx<double>>& d)
{
    s.v = __builtin_shufflevector(f.r[0].v, f.r[1].v, 0, 2);
    d.v = __builtin_shufflevector(f.r[0].v, f.r[1].v, 1, 3);
}

// Of a block of work data.
template <class T> struct FoldedBlock {
    static constexpr int ways = 1;
    static constexpr bool centre_last = sizeof(T) == 8;  // x[0] joins the sums at their end
    Split<Vector<T>> s, d;

    static ZQR_INLINE FoldedBlock read(const Cx<T>* scratch, int i) { return ((const FoldedBlock*)scratch)[i]; }
    ZQR_INLINE void write(Cx<T>* scratch, int i) const { ((FoldedBlock*)scratch)[i] = *this; }
    ZQR_INLINE FoldedBlock times(const T* root) const { return {s * root[0], d * root[1]}; }
    friend ZQR_INLINE FoldedBlock operator+(FoldedBlock a, FoldedBlock b) { return {a.s + b.s, a.d + b.d}; }
};
ZQR_INLINE FoldedBlock<float> fold(Split<Vector<float>> s, Split<Vector<float>> d) { return {s, d}; }
ZQR_INLINE FoldedBlock<double> fold(Split<Vector<double>> s, Split<Vector<double>> d) { return {s, d}; }
template <class T> ZQR_INLINE void unfold(FoldedBlock<T> f, Split<Vector<T>>& s, Split<Vector<T>>& d) { s = f.s; d = f.d; }

// ---- Sums

// sum[i] += the folded elements times the roots (k + i) q, q = 1 to `pairs`. Several outputs are formed together,
// since the additions of one would wait for each other.
template <int outputs, class F, class T>
ZQR_INLINE void direct_sums(const Cx<T>* scratch, int pairs, const T* roots, const int* positions, int k, F* sum)
{
    int at[outputs];
    F other[outputs] = {};
    unroll<outputs>([&](auto i) ZQR_LAMBDA { at[i] = 2 * (k + i); });
    const auto add = [&](F* sum, int i) ZQR_LAMBDA {
        const F x = F::read(scratch, i);
        unroll<outputs>([&](auto i) ZQR_LAMBDA {
            sum[i] = sum[i] + x.times(roots + at[i]);
            at[i] = positions[at[i] / 2 + k + i];
        });
    };
    int i = 0;
    for (; i <= pairs - F::ways; i += F::ways) {
        add(sum, i);
        if constexpr (F::ways == 2) add(other, i + 1);
    }
    if constexpr (F::ways == 2) {
        unroll<outputs>([&](auto i) ZQR_LAMBDA { sum[i] = sum[i] + other[i]; });
        if (i < pairs) add(sum, i);
    }
}

// n numbers of type X: x0; `half`, number n / 2 if n is even; and the others as fetch(q, s, d) folds them, q < n / 2.
// Results: put(0, ...) and put(n / 2, ...), then finish(k, s, d) with the sums for k and n - k.
template <class X, class T, class Fetch, class Put, class Finish>
ZQR_INLINE void direct_dft(int n, X x0, X half, Fetch fetch, Put put, Finish finish, const T* table, T* work)
{
    using F = decltype(fold(x0, x0));
    constexpr int together = sizeof(F) > 32 ? 1 : 3;  // as many as the registers hold
    Cx<T>* scratch = (Cx<T>*)work;
    const int pairs = (n - 1) / 2;
    const bool even = n % 2 == 0;
    X sum = even ? x0 + half : x0, alternating = x0;
    for (int q = 1; q <= pairs; q++) {
        X s, d;
        fetch(q, s, d);
        fold(s, d).write(scratch, q - 1);
        sum = sum + s;
        alternating = s - alternating;
    }
    put(0, sum);
    if (even) {
        alternating = alternating - half;
        put(n / 2, n % 4 ? alternating : -alternating);
    }
    const F centre[2] = {fold(even ? x0 + half : x0, X{}), fold(even ? x0 - half : x0, X{})};
    const auto some = [&](int k, auto outputs) ZQR_LAMBDA {
        F sum[outputs];
        unroll<outputs>([&](auto i) ZQR_LAMBDA { sum[i] = F::centre_last ? F{} : centre[(k + i) % 2]; });
        direct_sums<outputs>(scratch, pairs, table, (const int*)(table + 2 * n), k, sum);
        unroll<outputs>([&](auto i) ZQR_LAMBDA { finish(k + i, F::centre_last ? sum[i] + centre[0] : sum[i]); });
    };
    int k = 1;
    for (; k <= pairs - together + 1; k += together) some(k, std::integral_constant<int, together>{});
    for (; k <= pairs; k++) some(k, std::integral_constant<int, 1>{});
}

// y(k, ...) = the transform of the complex numbers x(q).
template <int sign, class T, class Load, class Store>
ZQR_INLINE void direct_dft(int n, Load x, Store y, const T* table, T* work)
{
    using X = decltype(x(0));
    const auto fetch = [&](int q, X& s, X& d) ZQR_LAMBDA {
        const X a = x(q), b = x(n - q);
        s = a + b;
        d = a - b;
    };
    const auto finish = [&](int k, auto sum) ZQR_LAMBDA {
        X s, d;
        unfold(sum, s, d);
        d = turned<sign>(d);
        y(k, s - d);
        y(n - k, s + d);
    };
    direct_dft(n, x(0), x(n / 2), fetch, y, finish, table, work);
}

} // namespace zqr
