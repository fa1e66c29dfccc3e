// The passes of a mixed-radix transform (see signal/dft/kernels.h), for any factor with a butterfly.
#pragma once

#include "signal/gen/arrays.h"
#include "signal/gen/butterfly.h"

namespace zqr::signal {

// ---- Prime passes

// The transforms of length P that lie side by side in y, or only the first, to successive work data.
template <int P, bool all, class T> ZQR_INLINE void store_transforms(Cx<T>* work, const Pack<Cx<T>>* y)
{
    constexpr int size = Pack<Cx<T>>::size;
    const Blocked out{work};
    if constexpr (P % block<T> != 0) {
        unroll<P>([&](auto k) ZQR_LAMBDA {
            out.store1(k, y[k]);
            if constexpr (all && size == 2) out.store_second(P + k, y[k]);
        });
    } else {
        unroll<P / block<T>>([&](auto i) ZQR_LAMBDA {
            Split<Vector<T>> z[size];
            transpose(y + i * block<T>, z);
            out.store_block(i * block<T>, z[0]);
            if constexpr (all && size == 2) out.store_block(P + i * block<T>, z[1]);
        });
    }
}

// Length 8 with the factor cos(pi/4) applied after the sums, one unit in the last place below its nearest double.
template <int sign, class In, class X> ZQR_INLINE void dft8_late(const In& x, X* y)
{
    constexpr Element<X> r = 0.7071067811865475;
    const X even[4] = {x[0], x[2], x[4], x[6]}, x1 = x[1], x3 = x[3], x5 = x[5], x7 = x[7];
    const X p = x1 + x5, q = x3 + x7, a = x1 - x5, b = x3 - x7;
    const X t = a - b, u = turned<sign>(a + b), odd[4] = {p + q, (t + u) * r, turned<sign>(p - q), (u - t) * r};
    X e[4];
    dft4<sign>(even, e);
    unroll<4>([&](auto k) ZQR_LAMBDA { y[k] = e[k] + odd[k]; y[k + 4] = e[k] - odd[k]; });
}

// Lengths 8 and 16 keep the order of sums of their kind of data.
template <int P, int sign, class Source, class In, class X> ZQR_INLINE void prime_dft(const In& x, X* y)
{
    constexpr bool single = sizeof(Element<X>) == 4;
    if constexpr (P == 8 && !single) dft8_late<sign>(x, y);
    else if constexpr (P == 8 && in_two_arrays<Source>) dft_two_stages<4, 2, sign>(x, y);
    else if constexpr (P == 16 && single) dft_two_stages<4, 4, sign>(x, y);
    else dft<P, sign, P == 5 ? Centre::second : Centre::last>(x, y);
}

template <int P, int sign, class Source, class T>
ZQR_INLINE void transform_columns(Source source, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    using X = Pack<Cx<T>>;
    const int step = stride * count;
    for (int g = 0; g < groups; g++) {
        int at = index[g], j = 0;
        X y[P];
        for (; j <= count - X::size; j += X::size, at += X::size * stride, work += X::size * P) {
            const auto fetch = [&](int r) ZQR_LAMBDA { return source.gather(at + r * step, stride); };
            prime_dft<P, sign, Source>(Fetched{fetch}, y);
            store_transforms<P, true>(work, y);
        }
        if (X::size > 1 && j < count) {
            const auto fetch = [&](int r) ZQR_LAMBDA { return source.load1(at + r * step); };
            prime_dft<P, sign, Source>(Fetched{fetch}, y);
            store_transforms<P, false>(work, y);
            work += P;
        }
    }
}

template <int P, int sign, class T>
void prime_pass(const Cx<T>* x, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    transform_columns<P, sign>(Interleaved{x}, stride, work, count, groups, index);
}
template <int P, int sign, class T>
void prime_pass(const T* re, const T* im, int stride, Cx<T>* work, int count, int groups, const int* index)
{
    transform_columns<P, sign>(TwoArrays{re, im}, stride, work, count, groups, index);
}

// ---- Twiddle and closing passes

template <class T> ZQR_INLINE Vector<T> load_aligned(const T* p)
{
    return load((const T*)__builtin_assume_aligned(p, 16)).v;
}

// One block of F rows of m numbers; columns are combined a register at a time.
template <int F, int sign, class Sink, class T>
ZQR_INLINE void twiddle_block(const Cx<T>* x, Sink y, int m, const Cx<T>* twiddles)
{
    using X = Pack<Cx<T>>;
    using Y = Split<Vector<T>>;
    const T* w = (const T*)twiddles;
    const auto with_parts_apart = [&](auto source, auto y) ZQR_LAMBDA {
        Y out[F];
        dft<F, sign>(Fetched{[&](int r) ZQR_LAMBDA {
            const Y z = source.load_block(r * m);
            const T* at = w + 2 * block<T> * (r - 1);
            return r ? rotated<sign>(z, Y{load_aligned(at), load_aligned(at + block<T>)}) : z;
        }}, out);
        w += 2 * block<T> * (F - 1);
        unroll<F>([&](auto k) ZQR_LAMBDA { y.store_block(k * m, out[k]); });
    };
    const auto as_they_are = [&](auto source, auto y) ZQR_LAMBDA {
        X out[F];
        dft<F, sign>(Fetched{[&](int r) ZQR_LAMBDA {
            const X z = source.load(r * m);
            return r ? rotated<sign>(z, X{load_aligned(w + block<T> * (r - 1))}) : z;
        }}, out);
        w += block<T> * (F - 1);
        unroll<F>([&](auto k) ZQR_LAMBDA { y.store(k * m, out[k]); });
    };

    if (F % 2 == 0 || m % block<T> == 0) {  // even factors meet only blocked data
        for (int j = 0; j <= m - block<T>; j += block<T>) with_parts_apart(Blocked{x}.from(j), y.from(j));
        return;
    }
    int j = 0;
    if (m % 2) {  // column 0 has no twiddles to apply, but a place in the table
        X out[F];
        dft<F, sign>(Fetched{[&](int r) ZQR_LAMBDA { return load1(x + r * m); }}, out);
        unroll<F>([&](auto k) ZQR_LAMBDA { y.store1(k * m, out[k]); });
        j++;
        w += 2 * (F - 1);
    }
    if constexpr (F == 3 && sizeof(T) == 8) {  // the table of this factor is blocked all the same
        for (; j < m; j += 2) with_parts_apart(Interleaved{x}.from(j), y.plain().from(j));
    } else {
        for (; j < m; j += X::size) as_they_are(Interleaved{x}.from(j), y.from(j));
    }
}

template <int F, int sign, class T>
void twiddle_pass(const Cx<T>* x, Cx<T>* y, int m, int count, const Cx<T>* twiddles)
{
    // Count 0 means the last block of a transform, which leaves ordinary numbers. Small factors take a negative count
    // for it too, larger ones know it of blocked data only.
    const bool last = F <= 5 ? count < 1 : count == 0 && m % block<T> == 0;
    if (last) return twiddle_block<F, sign>(x, Interleaved{y}, m, twiddles);
    for (; count > 0; count--, x += F * m, y += F * m) twiddle_block<F, sign>(x, Blocked{y}, m, twiddles);
}
template <int F, int sign, class T>
void twiddle_pass(const Cx<T>* work, T* re, T* im, int m, const Cx<T>* twiddles)
{
    twiddle_block<F, sign>(work, TwoArrays{re, im}, m, twiddles);
}

// The kind of pass chooses the overload.
#define ZQR_PRIME_EXPORT(sign, p, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(prime_pass<p, sign>))
#define ZQR_TWIDDLE_EXPORT(sign, f, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(twiddle_pass<f, sign>))
#define ZQR_TWIDDLE_EXPORTS(f)                                                     \
    ZQR_TWIDDLE_PASS(ZQR_TWIDDLE_EXPORT, Fwd, forward, f, double, 64fc, 64f)       \
    ZQR_TWIDDLE_PASS(ZQR_TWIDDLE_EXPORT, Inv, inverse, f, double, 64fc, 64f)       \
    ZQR_TWIDDLE_PASS(ZQR_TWIDDLE_EXPORT, Fwd, forward, f, float, 32fc, 32f)        \
    ZQR_TWIDDLE_PASS(ZQR_TWIDDLE_EXPORT, Inv, inverse, f, float, 32fc, 32f)

} // namespace zqr::signal
