// Transforms of any length n by the direct sum, from a table of the n roots exp(-2 pi i k / n). Elements q and n - q
// are folded into their sum and difference first; each root then serves outputs k and n - k.
#pragma once

#include "signal/gen/lanes.h"

namespace zqr::signal {

// In which order the terms of an output are added up, which its last bits show.
enum class Terms {
    in_order,     // x[0], then one after the other
    centre_last,  // the same with x[0] at the end
    by_parity,    // x[0] and those of odd q, those of even q, both sums, and of an odd number of terms the last one
};

// ---- Folded elements: s = x[q] + x[n - q] and d = x[q] - x[n - q]. Times a root they are (s cos, d -sin).

// Of one real number, or of both parts of a complex one.
template <class T, int reals> struct Folded {
    static constexpr int registers = reals * sizeof(Cx<T>) > 16 ? 2 : 1;
    static constexpr int parts = 1;
    using Part = Folded;
    Pack<Cx<T>> r[registers];

    ZQR_INLINE Part& operator[](int) { return *this; }
    ZQR_INLINE const Part& operator[](int) const { return *this; }
    static ZQR_INLINE Folded read(const Cx<T>* scratch, int i)
    {
        const Cx<T>* at = scratch + reals * i;
        if constexpr (reals == 1) return {{load1(at)}};
        else if constexpr (registers == 1) return {{load(at)}};
        else return {{load(at), load(at + 1)}};
    }
    ZQR_INLINE void write(Cx<T>* scratch, int i) const
    {
        Cx<T>* at = scratch + reals * i;
        if constexpr (reals == 1) store1(at, r[0]);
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

// Of a block of work data. Real and imaginary results are summed one after the other, each from what it needs: the
// real ones from real sums and imaginary differences, the imaginary ones from the others.
template <class T> struct FoldedPart {
    Vector<T> s, d;

    static ZQR_INLINE FoldedPart read(const Cx<T>* scratch, int i) { return ((const FoldedPart*)scratch)[2 * i]; }
    ZQR_INLINE FoldedPart times(const T* root) const { return {s * root[0], d * root[1]}; }
    friend ZQR_INLINE FoldedPart operator+(FoldedPart a, FoldedPart b) { return {a.s + b.s, a.d + b.d}; }
};
template <class T> struct FoldedBlock {
    static constexpr int parts = 2;
    using Part = FoldedPart<T>;
    Part part[2];

    ZQR_INLINE Part& operator[](int i) { return part[i]; }
    ZQR_INLINE const Part& operator[](int i) const { return part[i]; }

    ZQR_INLINE void write(Cx<T>* scratch, int i) const { ((FoldedBlock*)scratch)[i] = *this; }
    friend ZQR_INLINE FoldedBlock operator+(FoldedBlock a, FoldedBlock b)
    {
        return {{a.part[0] + b.part[0], a.part[1] + b.part[1]}};
    }
};
template <class V> ZQR_INLINE FoldedBlock<Element<V>> fold(Split<V> s, Split<V> d)
{
    return {{{s.re, d.im}, {s.im, d.re}}};
}
template <class T> ZQR_INLINE void unfold(FoldedBlock<T> f, Split<Vector<T>>& s, Split<Vector<T>>& d)
{
    s = {f.part[0].s, f.part[1].s};
    d = {f.part[1].d, f.part[0].d};
}

// ---- Sums

// sum[i] += the folded elements times the roots (k + i) q, q = 1 to `pairs`. Several outputs are formed together,
// since the additions of one would wait for each other.
template <Terms terms, int outputs, class F, class T>
ZQR_INLINE void direct_sums(const Cx<T>* scratch, int pairs, const T* roots, int n, int k, F* sum)
{
    int at[outputs];
    F even[outputs] = {};
    unroll<outputs>([&](auto i) ZQR_LAMBDA { at[i] = k + i; });
    const auto add = [&](F* sum, int i) ZQR_LAMBDA {
        const F x = F::read(scratch, i);
        unroll<outputs>([&](auto i) ZQR_LAMBDA {
            sum[i] = sum[i] + x.times(roots + 2 * at[i]);
            at[i] += k + i;
            if (at[i] >= n) at[i] -= n;
        });
    };
    int i = 0;
    if constexpr (terms == Terms::by_parity) {
        for (; i < pairs - 1; i += 2) {
            add(sum, i);
            add(even, i + 1);
        }
        unroll<outputs>([&](auto i) ZQR_LAMBDA { sum[i] = sum[i] + even[i]; });
    }
    for (; i < pairs; i++) add(sum, i);
}

// n numbers of type X: x0; `half`, number n / 2 if n is even; and the others as fetch(q, s, d) folds them, q < n / 2.
// Results: put(0, ...) and put(n / 2, ...), then finish(k, s, d) with the sums for k and n - k.
template <Terms terms, class X, class T, class Fetch, class Put, class Finish>
ZQR_INLINE void direct_dft(int n, X x0, X half, Fetch fetch, Put put, Finish finish, const T* table, T* work)
{
    using F = decltype(fold(x0, x0));
    using Part = typename F::Part;
    Cx<T>* scratch = (Cx<T>*)work;
    constexpr bool centre_last = terms == Terms::centre_last;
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
    const auto some = [&](int k, auto count) ZQR_LAMBDA {
        constexpr int outputs = count;
        F sums[outputs];
        for (int part = 0; part < F::parts; part++) {
            Part sum[outputs];
            unroll<outputs>([&](auto i) ZQR_LAMBDA { sum[i] = centre_last ? Part{} : centre[(k + i) % 2][part]; });
            direct_sums<terms, outputs>((Cx<T>*)((Part*)scratch + part), pairs, table, n, k, sum);
            unroll<outputs>([&](auto i) ZQR_LAMBDA { sums[i][part] = sum[i]; });
        }
        unroll<outputs>([&](auto i) ZQR_LAMBDA { finish(k + i, centre_last ? sums[i] + centre[0] : sums[i]); });
    };
    int k = 1;
    for (; k <= pairs - 2; k += 3) some(k, std::integral_constant<int, 3>{});  // as many as the registers hold
    if (k == pairs - 1) some(k, std::integral_constant<int, 2>{});
    if (k == pairs) some(k, std::integral_constant<int, 1>{});
}

// y(k, ...) = the transform of the complex numbers x(q).
template <int sign, Terms terms, class T, class Load, class Store>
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
    direct_dft<terms>(n, x(0), x(n / 2), fetch, y, finish, table, work);
}

} // namespace zqr::signal
