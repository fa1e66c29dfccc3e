// Batches of small matrices in groups. The same element of all matrices of a group stands together, first the real
// parts, then the imaginary ones. Matrices never meet, so each algorithm is written for a single one whose elements are
// registers: every lane is a matrix of its own.
#pragma once

#include "common/simd.h"
#include <cmath>
#include <type_traits>

namespace zqr::compact {

// V is what holds the real part of an element: a register, or one number.
template <class T, class V> using Element = std::conditional_t<is_complex<T>, Cx<V>, V>;

using zqr::conj;
ZQR_INLINE Vector<float> conj(Vector<float> a) { return a; }
ZQR_INLINE Vector<double> conj(Vector<double> a) { return a; }

// t in every lane
template <class T, class V> ZQR_INLINE Element<T, V> spread(T t)
{
    if constexpr (is_complex<T>) return {V{} + t.re, V{} + t.im};
    else return V{} + t;
}

// As many matrices as V has lanes. Steps and distances are in numbers.
template <class T, class V> struct Matrix {
    Real<T>* p;
    int row, column;  // from a row to the next, from a column to the next
    int im;           // from a real part to the imaginary one

    Matrix from(int i, int j) const { return {p + i * row + j * column, row, column, im}; }
    Matrix transposed() const { return {p, column, row, im}; }

    ZQR_INLINE Element<T, V> operator()(int i, int j) const
    {
        const Real<T>* at = p + i * row + j * column;
        const auto load = [](const Real<T>* part) { V v; memcpy(&v, part, sizeof v); return v; };
        if constexpr (is_complex<T>) return {load(at), load(at + im)};
        else return load(at);
    }
    ZQR_INLINE void set(int i, int j, Element<T, V> e) const
    {
        Real<T>* at = p + i * row + j * column;
        if constexpr (is_complex<T>) memcpy(at, &e.re, sizeof(V)), memcpy(at + im, &e.im, sizeof(V));
        else memcpy(at, &e, sizeof e);
    }
};

// Keeps an element in its registers: g++ would rather load it again.
template <class E> ZQR_INLINE E hold(E e)
{
    if constexpr (!is_complex<E>) asm("" : "+x"(e));
    else asm("" : "+x"(e.re), "+x"(e.im));
    return e;
}

// Calls step(size, i) for blocks of `most` and then for single ones; size is a constant. A sum alone would wait for
// itself, and what several sums need is loaded once. With the in_blocks of the matrix-vector products, whose sizes are
// a list, g++ finds fewer registers for the products here: they take a tenth longer.
template <int most, class Step> ZQR_INLINE void in_blocks(int n, Step step)
{
    int i = 0;
    for (; i + most <= n; i += most) step(std::integral_constant<int, most>(), i);
    if constexpr (most > 1)
        for (; i < n; i++) step(std::integral_constant<int, 1>(), i);
}

inline constexpr auto as_is = [](auto e) { return e; };

// c(i, 0) = finish(c(i, 0) - a(i, 0) adjust(b(0, 0)) - a(i, 1) adjust(b(0, 1)) ...), term by term.
template <class M, class Adjust, class Finish>
ZQR_INLINE void reduce(int rows, int terms, M c, M a, M b, Adjust adjust, Finish finish)
{
    using E = decltype(c(0, 0));
    in_blocks<is_complex<E> ? 2 : 4>(rows, [&](auto size, int i) __attribute__((always_inline)) {
        E sum[size];
        for (int r = 0; r < size; r++) sum[r] = c(i + r, 0);
        M x = a.from(i, 0), y = b;
        for (int left = terms; left > 0; left--, x.p += x.column, y.p += y.column) {
            const E factor = hold(adjust(y(0, 0)));
            for (int r = 0; r < size; r++) sum[r] -= x(r, 0) * factor;
        }
        for (int r = 0; r < size; r++) c.set(i + r, 0, finish(sum[r]));
    });
}

// ---- Division

template <class V> using Mask = decltype(V{} < V{});

template <class V> ZQR_INLINE V magnitude(V a)
{
    if constexpr (std::is_floating_point_v<V>) return std::abs(a);
    else return (V)((Mask<V>)a & ~(Mask<V>)-V{});
}

// 1 / a as a fraction. The larger part of a divides the smaller one: a square might be too large or too small.
template <class V> struct Inverse {
    Cx<V> over;
    V under;

    ZQR_INLINE explicit Inverse(Cx<V> a)
    {
        const auto re_leads = magnitude(a.re) >= magnitude(a.im);
        const V one = V{} + 1, large = re_leads ? a.re : a.im, small = re_leads ? a.im : a.re, ratio = small / large;
        over = {re_leads ? one : ratio, -(re_leads ? ratio : one)};
        under = large + small * ratio;
    }
};
template <class V> ZQR_INLINE V reciprocal(V a) { return 1 / a; }
template <class V> ZQR_INLINE Cx<V> reciprocal(Cx<V> a)
{
    const Inverse<V> b(a);
    return {b.over.re / b.under, b.over.im / b.under};
}
template <class V> ZQR_INLINE V quotient(V a, V b) { return a / b; }
template <class V> ZQR_INLINE Cx<V> quotient(Cx<V> x, Cx<V> a)
{
    const Inverse<V> b(a);
    x = x * b.over;
    return {x.re / b.under, x.im / b.under};
}

// Groups of `lanes` matrices, stored by `lines` columns that lie ld elements apart, or by rows.
template <class T> struct Batch {
    const Real<T>* p;
    int lanes, ld, lines;
    bool by_rows;

    // The matrices from a lane of a group on.
    template <class V> Matrix<T, V> get(int group, int lane) const
    {
        const int element = sizeof(T) / sizeof(Real<T>) * lanes, line = element * ld;
        const Matrix<T, V> m{const_cast<Real<T>*>(p) + group * line * lines + lane, element, line, lanes};
        return by_rows ? m.transposed() : m;
    }
};

// Calls step(group, lane) for every register of lanes.
template <class T, class Step> void for_registers(int groups, int lanes, Step step)
{
    for (int group = 0; group < groups; group++)
        for (int lane = 0; lane < lanes; lane += 16 / sizeof(Real<T>)) step(group, lane);
}

// Calls step(v, group, lane) likewise, or once a group if it has a single lane; v is of the type that the lanes fill.
template <class T, class Step> void for_matrices(int groups, int lanes, Step step)
{
    if (lanes > 1) for_registers<T>(groups, lanes, [&](int group, int lane) { step(Vector<T>(), group, lane); });
    else for (int group = 0; group < groups; group++) step(Real<T>(), group, 0);
}

// Matrices in a group, for widths of 16, 32 and 64 bytes; `otherwise` for any other code.
template <class T> int lanes_of(unsigned code, int otherwise)
{
    return code <= 2 ? 16 / sizeof(Real<T>) << code : otherwise;
}

} // namespace zqr::compact
