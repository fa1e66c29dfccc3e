// The passes of a mixed-radix transform (see signal/dft/kernels.h), for any factor with a butterfly.
#pragma once

#include "signal/gen/butterfly.h"

namespace zqr {

// ---- Registers of work data

// Work data are blocked when a sub-length is a multiple of this.
template <class T> constexpr int block = Pack<T>::size;

template <class T> ZQR_INLINE Vector<T> load_aligned(const T* p) { return load((const T*)__builtin_assume_aligned(p, 16)).v; }

// Real and imaginary parts to complex numbers, and back.
template <class T> ZQR_INLINE void interleave(Split<Vector<T>> z, Pack<Cx<T>> (&out)[2])
{
    if constexpr (sizeof(T) == 4) {
        out[0].v = __builtin_shufflevector(z.re, z.im, 0, 4, 1, 5);
        out[1].v = __builtin_shufflevector(z.re, z.im, 2, 6, 3, 7);
    } else {
        out[0].v = __builtin_shufflevector(z.re, z.im, 0, 2);
        out[1].v = __builtin_shufflevector(z.re, z.im, 1, 3);
    }
}
template <class T> ZQR_INLINE Split<Vector<T>> separate(Pack<Cx<T>> a, Pack<Cx<T>> b)
{
    if constexpr (sizeof(T) == 4) return {__builtin_shufflevector(a.v, b.v, 0, 2, 4, 6), __builtin_shufflevector(a.v, b.v, 1, 3, 5, 7)};
    else return {__builtin_shufflevector(a.v, b.v, 0, 2), __builtin_shufflevector(a.v, b.v, 1, 3)};
}

// ---- Prime passes

// The caller's data: complex numbers, or real and imaginary parts in two arrays.
template <class T> struct Interleaved {
    static constexpr bool split = false;
    const Cx<T>* x;
    ZQR_INLINE Pack<Cx<T>> load1(int i) const { return zqr::load1(x + i); }
    ZQR_INLINE Pack<Cx<T>> gather(int i, int stride) const { return zqr::gather(x + i, stride); }
};
template <class T> struct TwoArrays {
    static constexpr bool split = true;
    const T *re, *im;
    ZQR_INLINE Pack<Cx<T>> load1(int i) const
    {
        if constexpr (sizeof(T) == 4) return {Vector<T>{re[i], im[i], 0, 0}};
        else return {Vector<T>{re[i], im[i]}};
    }
    ZQR_INLINE Pack<Cx<T>> gather(int i, int stride) const
    {
        if constexpr (sizeof(T) == 4) return {Vector<T>{re[i], im[i], re[i + stride], im[i + stride]}};
        else return load1(i);
    }
};

// The transforms of length P that lie side by side in y, to successive work data.
template <int P, bool all, class T> ZQR_INLINE void store_transforms(Cx<T>* work, const Pack<Cx<T>>* y)
{
    constexpr int size = Pack<Cx<T>>::size;
    if constexpr (P % block<T> != 0) {
        unroll<P>([&](auto k) ZQR_LAMBDA {
            store1(work + k, y[k]);
            if constexpr (all && size == 2) store1(work + P + k, Pack<Cx<T>>{exchange<2>(y[k].v)});
        });
    } else if constexpr (sizeof(T) == 8) {
        unroll<P / 2>([&](auto k) ZQR_LAMBDA {
            const auto z = separate(y[2 * k], y[2 * k + 1]);
            store((T*)(work + 2 * k), Pack<T>{z.re});
            store((T*)(work + 2 * k + 1), Pack<T>{z.im});
        });
    } else {
        unroll<P / 4>([&](auto k) ZQR_LAMBDA {
            const Vector<T> a = y[4 * k].v, b = y[4 * k + 1].v, c = y[4 * k + 2].v, d = y[4 * k + 3].v;
            const Vector<T> ab = __builtin_shufflevector(a, b, 0, 4, 1, 5), cd = __builtin_shufflevector(c, d, 0, 4, 1, 5);
            store((T*)(work + 4 * k), Pack<T>{__builtin_shufflevector(ab, cd, 0, 1, 4, 5)});
            store((T*)(work + 4 * k + 2), Pack<T>{__builtin_shufflevector(ab, cd, 2, 3, 6, 7)});
            if constexpr (all) {
                const Vector<T> ab = __builtin_shufflevector(a, b, 2, 6, 3, 7), cd = __builtin_shufflevector(c, d, 2, 6, 3, 7);
                store((T*)(work + P + 4 * k), Pack<T>{__builtin_shufflevector(ab, cd, 0, 1, 4, 5)});
                store((T*)(work + P + 4 * k + 2), Pack<T>{__builtin_shufflevector(ab, cd, 2, 3, 6, 7)});
            }
        });
    }
}

// Length 8 with the factor cos(pi/4) applied after the sums, one unit in the last place below its nearest double.
template <int sign, class X> ZQR_INLINE void dft8_late(const X* x, X* y)
{
    constexpr Element<X> r = 0.7071067811865475;
    const X even[4] = {x[0], x[2], x[4], x[6]}, p = x[1] + x[5], q = x[3] + x[7], a = x[1] - x[5], b = x[3] - x[7];
    const X t = a - b, u = turned<sign>(a + b), odd[4] = {p + q, (t + u) * r, turned<sign>(p - q), (u - t) * r};
    X e[4];
    dft4<sign>(even, e);
    unroll<4>([&](auto k) ZQR_LAMBDA { y[k] = e[k] + odd[k]; y[k + 4] = e[k] - odd[k]; });
}

// Lengths 8 and 16 keep the order of sums of their kind of data.
template <int P, int sign, class Source, class X> ZQR_INLINE void prime_dft(const X* x, X* y)
{
    constexpr bool single = sizeof(Element<X>) == 4;
    if constexpr (P == 8 && !single) dft8_late<sign>(x, y);
    else if constexpr (P == 8 && Source::split) dft_two_stages<4, 2, sign>(x, y);
    else if constexpr (P == 16 && single) dft_two_stages<4, 4, sign>(x, y);
    else dft<P, sign, P == 5 ? Centre::second : Centre::last>(x, y);
}

template <int P, int sign, class T, class Source>
ZQR_INLINE void transform_columns(Source source, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    using X = Pack<Cx<T>>;
    const int step = stride * count;
    for (int g = 0; g < groups; g++) {
        int at = index[g], j = 0;
        X x[P], y[P];
        for (; j <= count - X::size; j += X::size, at += X::size * stride, work += X::size * P) {
            unroll<P>([&](auto r) ZQR_LAMBDA { x[r] = source.gather(at + r * step, stride); });
            prime_dft<P, sign, Source>(x, y);
            store_transforms<P, true>(work, y);
        }
        if (X::size > 1 && j < count) {
            unroll<P>([&](auto r) ZQR_LAMBDA { x[r] = source.load1(at + r * step); });
            prime_dft<P, sign, Source>(x, y);
            store_transforms<P, false>(work, y);
            work += P;
        }
    }
}

template <int P, int sign, class T>
void prime_pass(const Cx<T>* x, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    transform_columns<P, sign>(Interleaved<T>{x}, stride, work, count, groups, index);
}
template <int P, int sign, class T>
void prime_pass(const T* re, const T* im, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    transform_columns<P, sign>(TwoArrays<T>{re, im}, stride, work, count, groups, index);
}

// ---- Twiddle and closing passes

// Where a pass puts its results: back as they came, as complex numbers, or into two arrays.
enum class Form { same, complex, split };

template <class T> struct Sink { Cx<T>* y = nullptr; T *re = nullptr, *im = nullptr; };

// One register, or `block` complex numbers, at element i.
template <Form form, class T> ZQR_INLINE void put(Sink<T> sink, int i, Split<Vector<T>> z)
{
    if constexpr (form == Form::split) {
        store(sink.re + i, Pack<T>{z.re});
        store(sink.im + i, Pack<T>{z.im});
    } else if constexpr (form == Form::same) {
        store((T*)(sink.y + i), Pack<T>{z.re});
        store((T*)(sink.y + i) + block<T>, Pack<T>{z.im});
    } else {
        Pack<Cx<T>> pair[2];
        interleave(z, pair);
        store(sink.y + i, pair[0]);
        store(sink.y + i + block<T> / 2, pair[1]);
    }
}
template <Form form, bool all, class T> ZQR_INLINE void put(Sink<T> sink, int i, Pack<Cx<T>> z)
{
    if constexpr (form == Form::split) {
        sink.re[i] = z.v[0];
        sink.im[i] = z.v[1];
        if constexpr (all && sizeof(T) == 4) {
            sink.re[i + 1] = z.v[2];
            sink.im[i + 1] = z.v[3];
        }
    } else if constexpr (all) store(sink.y + i, z);
    else store1(sink.y + i, z);
}

// One block of F rows of m numbers. Columns are combined a register at a time.
template <int F, int sign, Form form, class T>
ZQR_INLINE void twiddle_block(const Cx<T>* x, Sink<T> sink, int m, const Cx<T>* twiddles)
{
    using X = Pack<Cx<T>>;
    using Y = Split<Vector<T>>;
    const T* w = (const T*)twiddles;
    // Columns from j on: with real and imaginary parts apart, or as complex numbers.
    const auto apart = [&](int j, auto fetch, auto out_form) ZQR_LAMBDA {
        Y in[F], out[F];
        unroll<F>([&](auto r) ZQR_LAMBDA {
            in[r] = fetch(x + r * m + j);
            if constexpr (r > 0) {
                const T* at = w + 2 * block<T> * (r - 1);
                in[r] = rotated<sign>(in[r], Y{load_aligned(at), load_aligned(at + block<T>)});
            }
        });
        w += 2 * block<T> * (F - 1);
        dft<F, sign>(in, out);
        unroll<F>([&](auto k) ZQR_LAMBDA { put<out_form>(sink, k * m + j, out[k]); });
    };
    const auto together = [&](int j, auto all) ZQR_LAMBDA {
        X in[F], out[F];
        unroll<F>([&](auto r) ZQR_LAMBDA {
            const Cx<T>* at = x + r * m + j;
            if constexpr (!all) in[r] = load1(at);
            else if constexpr (r == 0) in[r] = load(at);
            else in[r] = rotated<sign>(load(at), X{load_aligned(w + block<T> * (r - 1))});
        });
        if (all) w += block<T> * (F - 1);
        dft<F, sign>(in, out);
        unroll<F>([&](auto k) ZQR_LAMBDA { put<form, all>(sink, k * m + j, out[k]); });
    };
    constexpr std::true_type whole_register;
    if (F % 2 == 0 || m % block<T> == 0) {  // even factors only meet blocked data
        const auto fetch = [](const Cx<T>* p) ZQR_LAMBDA { return Y{load((T*)p).v, load((T*)p + block<T>).v}; };
        for (int j = 0; j <= m - block<T>; j += block<T>) apart(j, fetch, std::integral_constant<Form, form>{});
        return;
    }
    // Ordinary complex numbers have no final form of their own. Column 0 of odd lengths has no twiddles to apply,
    // but its place in the table.
    int j = 0;
    if (m % 2) {
        together(j++, std::false_type{});
        w += 2 * (F - 1);
    }
    if constexpr (F == 3 && sizeof(T) == 8) {  // the table of this factor is blocked all the same
        const auto fetch = [](const Cx<T>* p) ZQR_LAMBDA { return separate(load(p), load(p + 1)); };
        for (; j < m; j += 2) apart(j, fetch, std::integral_constant<Form, form == Form::same ? Form::complex : form>{});
    } else {
        for (; j < m; j += X::size) together(j, whole_register);
    }
}

template <int F, int sign, class T>
void twiddle_pass(const Cx<T>* x, Cx<T>* y, int m, int count, const Cx<T>* twiddles)
{
    if (count < 1) {
        // Only the small factors take a negative count for 0, and data that are not blocked for one block of them.
        if (count < 0 && F > 5) return;
        if (m % block<T> == 0) return twiddle_block<F, sign, Form::complex>(x, Sink<T>{y}, m, twiddles);
        count = F <= 5;
    }
    for (; count > 0; count--, x += F * m, y += F * m) twiddle_block<F, sign, Form::same>(x, Sink<T>{y}, m, twiddles);
}
template <int F, int sign, class T>
void twiddle_pass(const Cx<T>* work, T* re, T* im, int m, const Cx<T>* twiddles)
{
    twiddle_block<F, sign, Form::split>(work, Sink<T>{nullptr, re, im}, m, twiddles);
}

// The kind of pass chooses the overload.
#define ZQR_PRIME_EXPORT(sign, p, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(prime_pass<p, sign>))
#define ZQR_TWIDDLE_EXPORT(sign, f, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(twiddle_pass<f, sign>))

} // namespace zqr
