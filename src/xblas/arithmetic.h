// Numbers of about 106 bits as unevaluated sums of two doubles, and products in the arithmetic of a sum. The
// order of every operation counts: callers compare results bit by bit.
#pragma once

#include "common/zqr.h"
#include <type_traits>

namespace zqr::xblas {

struct DoubleDouble { double head, tail; };
// The product of two floats, which fits a double: a DoubleDouble without a tail, cheaper to add.
struct Exact {
    double head;
    ZQR_INLINE operator DoubleDouble() const { return {head, 0}; }
};

ZQR_INLINE DoubleDouble two_sum(double a, double b)
{
    const double s = a + b, v = s - a;
    return {s, (b - v) + (a - (s - v))};
}
ZQR_INLINE DoubleDouble fast_two_sum(double larger, double b)
{
    const double s = larger + b;
    return {s, b - (s - larger)};
}

ZQR_INLINE DoubleDouble operator+(DoubleDouble a, DoubleDouble b)
{
    const DoubleDouble heads = two_sum(a.head, b.head), tails = two_sum(a.tail, b.tail);
    const DoubleDouble sum = fast_two_sum(heads.head, heads.tail + tails.head);
    return fast_two_sum(sum.head, tails.tail + sum.tail);
}
ZQR_INLINE DoubleDouble operator+(DoubleDouble a, Exact b)
{
    const DoubleDouble heads = two_sum(a.head, b.head);
    return fast_two_sum(heads.head, heads.tail + a.tail);
}
ZQR_INLINE DoubleDouble operator+(Exact a, Exact b)
{
    const DoubleDouble sum = two_sum(a.head, b.head);
    return fast_two_sum(sum.head, sum.tail);
}
ZQR_INLINE DoubleDouble operator-(DoubleDouble a) { return {-a.head, -a.tail}; }
ZQR_INLINE Exact operator-(Exact a) { return {-a.head}; }

// Two halves whose products with other halves are exact. Above 1.34e300 they are NaN.
struct Halves {
    double high, low;
    ZQR_INLINE Halves(double a)
    {
        const double c = (0x1p27 + 1) * a;
        high = c - (c - a);
        low = a - high;
    }
};

ZQR_INLINE Exact product(float a, float b) { return {double(a) * b}; }
ZQR_INLINE DoubleDouble product(double a, double b)
{
    const Halves p = a, q = b;
    const double head = a * b;
    return {head, ((p.high * q.high - head) + p.high * q.low) + p.low * q.high + p.low * q.low};
}
ZQR_INLINE DoubleDouble product(double a, float b)  // a float is its own high half
{
    const Halves p = a;
    const double head = a * b;
    return {head, (p.high * b - head) + p.low * b};
}
ZQR_INLINE DoubleDouble product(float a, double b) { return product(b, a); }
ZQR_INLINE DoubleDouble product(DoubleDouble a, double b)
{
    const DoubleDouble p = product(a.head, b);
    const double tail = a.tail * b, sum = p.head + tail;
    return fast_two_sum(sum, (tail - (sum - p.head)) + p.tail);
}
ZQR_INLINE DoubleDouble product(double a, DoubleDouble b) { return product(b, a); }

ZQR_INLINE Cx<DoubleDouble> operator+(Cx<Exact> a, Cx<Exact> b) { return {a.re + b.re, a.im + b.im}; }

// The right factor of many products. The conjugation of the left ones is part of it, so that loops have no choice left:
// a b = re(a) b + im(a) (i b), and conj(a) b = re(a) b + im(a) (-i b).
template <class B> struct Factor {
    B b, ib;  // of a real b the product i b is stored without its i
    Factor() = default;
    ZQR_INLINE Factor(B b, bool conjugated = false) : b(b), ib(b)
    {
        if constexpr (is_complex<B>) ib = {-b.im, b.re};
        if (conjugated) ib = -ib;
    }
};

// a b in the arithmetic of S: float, double or DoubleDouble. A real number is never taken for a complex one.
template <class S, class A, class B> ZQR_INLINE auto times(A a, B b)
{
    if constexpr (std::is_same_v<S, DoubleDouble>) return product(a, b);
    else return S(a) * S(b);
}
template <class S, class A, class B> ZQR_INLINE auto times(A a, Cx<B> b)
{
    return Cx(times<S>(a, b.re), times<S>(a, b.im));
}
template <class S, class A, class B> ZQR_INLINE auto times(A a, Factor<B> f) { return times<S>(a, f.b); }
template <class S, class A, class B> ZQR_INLINE auto times(Cx<A> a, Factor<B> f)
{
    if constexpr (is_complex<B>) return times<S>(a.re, f.b) + times<S>(a.im, f.ib);
    else return Cx(times<S>(a.re, f.b), times<S>(a.im, f.ib));
}
template <class S, class A, class B> ZQR_INLINE auto times(Cx<A> a, B b) { return times<S>(a, Factor<B>(b)); }
template <class S, class A, class B> ZQR_INLINE auto times(Cx<A> a, Cx<B> b) { return times<S>(a, Factor<Cx<B>>(b)); }

// The sum of such products.
template <class S, class A, class B> using Sum = std::conditional_t<is_complex<A> || is_complex<B>, Cx<S>, S>;

template <class S, class T> requires(!std::is_same_v<S, T>) ZQR_INLINE auto operator+(Cx<S> a, Cx<T> b)
{
    return Cx(a.re + b.re, a.im + b.im);
}
template <class S, class T> requires(!is_complex<T>) ZQR_INLINE Cx<S> operator+(Cx<S> a, T b)
{
    return {a.re + b, a.im};
}

// The same number as a T. A real one has an imaginary part of +0.
template <class T, class S> ZQR_INLINE T as_sum(S a)
{
    if constexpr (!is_complex<T>) return a;
    else if constexpr (is_complex<S>) return {a.re, a.im};
    else return {a, {}};
}

// A number of the caller's as a term of a sum.
template <class S, class X> ZQR_INLINE auto term(X x)
{
    if constexpr (is_complex<X>) return Cx(term<S>(x.re), term<S>(x.im));
    else if constexpr (std::is_same_v<S, DoubleDouble>) return Exact{x};
    else return S(x);
}

// The one rounding to the type of the result, which takes the head alone.
ZQR_INLINE float head(float a) { return a; }
ZQR_INLINE double head(double a) { return a; }
ZQR_INLINE double head(Exact a) { return a.head; }
ZQR_INLINE double head(DoubleDouble a) { return a.head; }
template <class Y, class S> ZQR_INLINE Y rounded(S a)
{
    if constexpr (!is_complex<Y>) return Y(head(a));
    else if constexpr (is_complex<S>) return {rounded<Real<Y>>(a.re), rounded<Real<Y>>(a.im)};
    else return {rounded<Real<Y>>(a), 0};
}

} // namespace zqr::xblas
