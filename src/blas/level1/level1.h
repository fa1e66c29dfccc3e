// What the vector routines share: where a walk starts, the loop over pairs of elements, sums side by side.
#pragma once

#include "common/simd.h"
#include <algorithm>
#include <zqr/service.h>

namespace zqr::blas {

// A vector with a negative increment is walked from its far end.
template <class T> ZQR_INLINE T* start(T* x, int n, int inc) { return inc < 0 ? x - (n - 1) * inc : x; }

// ---- Element by element

// A whole register that lies on 16 bytes: g++ adds it from memory.
template <class T> struct OnBoundary : At<T, true> {
    ZQR_INLINE Pack<T> load(const T* p) const { return zqr::load((const T*)__builtin_assume_aligned(p + this->i, 16)); }
    ZQR_INLINE void store(T* p, Pack<T> a) const { zqr::store((T*)__builtin_assume_aligned(p + this->i, 16), a); }
};

// Calls step(i, j) for n pairs of elements in order, i being the row of x and j that of y. With both increments
// 1, whole registers are taken where y lies on 16 bytes. Steps of many operations gain when `eight` follow untested.
template <class T, bool eight = false, class Step>
ZQR_INLINE void each(int n, int incx, const T* y, int incy, Step step)
{
    constexpr int size = Pack<T>::size;
    int k = 0;
    if (incx == 1 && incy == 1) {
        for (const int head = std::min(n, peel(y)); k < head; k++) step(At<T, false>{k}, At<T, false>{k});
        if constexpr (eight) {
            const auto blocks = [&]<class J>(J) ZQR_LAMBDA {
                for (; n - k >= 8 * size; k += 8 * size)
                    unroll<8>([&](auto r) { step(At<T, true>{k + r * size}, J{k + r * size}); });
            };
            peel(y) < 0 ? blocks(At<T, true>{}) : blocks(OnBoundary<T>{});
        }
#pragma GCC unroll 4
        for (; n - k >= size; k += size) step(At<T, true>{k}, At<T, true>{k});
    }
#pragma GCC unroll 4
    for (; k < n; k++) step(At<T, false>{k * incx}, At<T, false>{k * incy});
}
template <class T, class Step> ZQR_INLINE void each(int n, const T* x, int incx, Step step)
{
    each(n, incx, x, incx, [&](auto i, auto) { step(i); });
}

// The factor a, prepared for many products: by(x) is x * all(a). For complex numbers it is the sum of two.
template <class T> struct By {
    Pack<T> a;
    By() = default;
    ZQR_INLINE By(Pack<T> t) : a(t) {}
    ZQR_INLINE By(T t) : a(all(t)) {}
    ZQR_INLINE Pack<T> operator()(Pack<T> x) const { return {x.v * a.v}; }
};
template <class T> struct By<Cx<T>> {
    using P = Pack<Cx<T>>;
    P a, b;
    By() = default;
    ZQR_INLINE By(P t) : a{spread<0>(t.v)}, b{spread<1>(t.v) * all(Cx<T>(-1, 1)).v} {}
    // Not from all(t): its parts would be stored one by one and loaded as one, which has to wait for both.
    ZQR_INLINE By(Cx<T> t) : a{all(t.re).v}, b{all(t.im).v * all(Cx<T>(-1, 1)).v} {}
    ZQR_INLINE P re(P x) const { return {x.v * a.v}; }
    ZQR_INLINE P im(P x) const { return {exchange<sizeof(T) / 4>(x.v) * b.v}; }
    ZQR_INLINE P operator()(P x) const { return re(x) + im(x); }
};

// ---- Sums

// Four sums side by side, so that no addition waits for the one before it.
template <class T> using Sums = Pack<T>[4];

constexpr int in_turn(int k) { return k % 4; }

// Adds term(k) for k = from, from + 1 ... in whole blocks below `end` and returns the next k. Number k of a
// block goes to sum place(k).
template <int block, class T, class Term, class Place = int (*)(int)>
ZQR_INLINE int add(Sums<T>& sum, int from, int end, Term term, Place place = in_turn)
{
    for (; end - from >= block; from += block) {
#pragma GCC unroll 16
        for (int k = 0; k < block; k++) sum[place(k)] += term(from + k);
    }
    return from;
}

// Neighbouring lanes first; join() of the matrix routines takes opposite ones first.
template <class T> ZQR_INLINE T total(Pack<T> s)
{
    if (sizeof(T) < 8) s.v += exchange<1>(s.v);
    s.v += exchange<2>(s.v);
    return s.first();
}
template <class T> ZQR_INLINE T total(const Sums<T>& sum) { return total((sum[0] + sum[1]) + (sum[2] + sum[3])); }

template <class T> ZQR_INLINE Pack<T> abs(Pack<T> a)
{
    using Bits = decltype(a.v < a.v);
    return {(decltype(a.v))((Bits)a.v & ~(Bits)all(Real<T>(-0.0)).v)};
}

// ---- Kernels by processor

// The entry of a complex operation: `second` serves processors of type 4 that have SSE4.1.
template <auto usual, auto second = usual> struct Entry;
template <class... Args, void (*usual)(Args...), void (*second)(Args...)> struct Entry<usual, second> {
#ifdef __i386__
    // Taken as one value, the arguments stay on the caller's stack; one by one, g++ copies them there and back.
    struct Arguments { const void* at[sizeof...(Args)]; };
    static void call(Arguments args)
    {
        const auto run = [&](auto kernel) ZQR_LAMBDA { ((void (*)(Arguments))(void*)kernel)(args); };
#else
    static void call(Args... args)
    {
        const auto run = [&](auto kernel) { kernel(args...); };
#endif
        if (zqr_serv_cpu_detect() == 4 && zqr_serv_cpuhasgqa()) run(second);
        else run(usual);
    }
};

} // namespace zqr::blas
