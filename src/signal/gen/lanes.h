// The numbers that butterflies calculate with. A butterfly is written once and runs on
//     float, double, Vector<T>    reals: one, or a register of them that go through as many transforms at once;
//     Pack<Cx<T>>                 a register of complex numbers, each as (re, im);
//     Split<V>                    complex numbers whose real and imaginary parts lie in separate V.
// All of them add, subtract, and multiply by an Element, a plain real number. The complex ones also have
// turned<sign>(x), which is sign * i * x, and rotated<sign>(x, w), which is x w, or x conj(w) for the inverse.
#pragma once

#include "common/simd.h"
#include <pmmintrin.h>
#include <utility>

namespace zqr::signal {

// The sign in the exponent of a transform.
constexpr int forward = -1, inverse = 1;

template <class V> struct Split { V re, im; };

template <class X> struct ElementOf { using type = std::remove_cvref_t<decltype(X{}[0])>; };
template <> struct ElementOf<float> { using type = float; };
template <> struct ElementOf<double> { using type = double; };
template <class T> struct ElementOf<Pack<T>> { using type = Real<T>; };
template <class V> struct ElementOf<Split<V>> : ElementOf<V> {};
template <class X> using Element = typename ElementOf<X>::type;

// (re, im), as often as it fits.
template <class T> ZQR_INLINE Vector<T> pairs(T re, T im)
{
    if constexpr (sizeof(T) == 4) return Vector<T>{re, im, re, im};
    else return Vector<T>{re, im};
}

// ---- Registers of complex numbers

template <class T> ZQR_INLINE Pack<Cx<T>> operator-(Pack<Cx<T>> a) { return {-a.v}; }
template <class T> ZQR_INLINE Pack<Cx<T>> operator*(Pack<Cx<T>> a, std::type_identity_t<T> c) { return {a.v * c}; }

template <class T> ZQR_INLINE Vector<T> swapped(Pack<Cx<T>> a)
{
    if constexpr (sizeof(T) == 4) return __builtin_shufflevector(a.v, a.v, 1, 0, 3, 2);
    else return __builtin_shufflevector(a.v, a.v, 1, 0);
}

// (a.re - b.re, a.im + b.im)
template <class V> ZQR_INLINE V add_sub(V a, V b)
{
    if constexpr (sizeof a[0] == 4) return _mm_addsub_ps(a, b);
    else return _mm_addsub_pd(a, b);
}

template <int sign, class T> ZQR_INLINE Pack<Cx<T>> turned(Pack<Cx<T>> a)
{
    return {flip(swapped(a), sign == forward ? pairs<T>(0, -0.0) : pairs<T>(-0.0, 0))};
}
template <int sign, class T> ZQR_INLINE Pack<Cx<T>> rotated(Pack<Cx<T>> a, Pack<Cx<T>> w)
{
    const Vector<T> re = a.v * spread<0>(w.v), im = spread<1>(w.v);
    if constexpr (sign == inverse) return {re + swapped(a) * flip(im, pairs<T>(0, -0.0))};
    else return {add_sub(re, swapped(a) * im)};
}

// ---- Separate real and imaginary parts

template <class V> ZQR_INLINE Split<V> operator+(Split<V> a, Split<V> b) { return {a.re + b.re, a.im + b.im}; }
template <class V> ZQR_INLINE Split<V> operator-(Split<V> a, Split<V> b) { return {a.re - b.re, a.im - b.im}; }
template <class V> ZQR_INLINE Split<V> operator-(Split<V> a) { return {-a.re, -a.im}; }
template <class V> ZQR_INLINE Split<V> operator*(Split<V> a, Element<V> c) { return {a.re * c, a.im * c}; }

template <int sign, class V> ZQR_INLINE Split<V> turned(Split<V> a)
{
    if constexpr (sign == forward) return {a.im, -a.re};
    else return {-a.im, a.re};
}
template <int sign, class V> ZQR_INLINE Split<V> rotated(Split<V> a, Split<V> w)
{
    if constexpr (sign == forward) return {a.re * w.re - a.im * w.im, a.im * w.re + a.re * w.im};
    else return {a.re * w.re + a.im * w.im, a.im * w.re - a.re * w.im};
}

// The same complex number in every lane.
template <class X> ZQR_INLINE X constant(double re, double im)
{
    using T = Element<X>;
    if constexpr (requires(X x) { x.re; }) return {decltype(X::re){} + T(re), decltype(X::re){} + T(im)};
    else return {pairs<T>(re, im)};
}

} // namespace zqr::signal
