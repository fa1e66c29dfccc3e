// Triangular matrices times vectors, and their inverses. All work in place goes block by block of neighbouring columns:
// the triangle on the diagonal, and the rows outside it.
#pragma once

#include "blas/level2/sweep.h"
#include <utility>

namespace zqr {

struct Options {
    bool upper, plain, conjugate, unit;

    Options(const char* uplo, const char* trans, const char* diag)
        : upper(is(uplo, 'U')), plain(is(trans, 'N')), conjugate(!plain && !is(trans, 'T')), unit(!is(diag, 'N'))
    {
    }
};

// A band is a full matrix with a leading dimension smaller by one.
template <class T> Full<const T> band(const T* a, int lda, int k, bool upper) { return {upper ? a + k : a, lda - 1}; }

// Calls step(width, j) for blocks of n columns, from the first or from the last on. Those that fill no block go singly,
// before or after the others.
enum class Odd { first, last };
template <int width, class Step> ZQR_INLINE void walk(int n, bool forward, Odd odd, Step step)
{
    const int singles = n % width, from = odd == Odd::first ? 0 : n - singles;
    for (int done = 0; done < n;) {
        const auto take = [&](auto size) {
            step(size, forward ? done : n - done - size);
            done += size;
        };
        if (width > 1 && (done < from || done >= from + singles)) take(std::integral_constant<int, width>{});
        else take(std::integral_constant<int, 1>{});
    }
}

// Columns that are read upwards, with a step of -1, and whose products are taken away, with a sign of -1.
template <class T, int n, int step, int sign> struct Directed : Columns<T, n> {
    struct Term { Pack<T> a; bool conjugate; };
    friend ZQR_INLINE Term conj(Term t, bool on) { return {t.a, on}; }
    friend ZQR_INLINE Pack<T> operator*(Term t, Pack<T> x)
    {
        const Pack<T> product = conj(t.a, t.conjugate) * x;
        return {sign < 0 ? -product.v : product.v};
    }

    using Columns<T, n>::Columns;
    template <class At> ZQR_INLINE Term load(At row, int k) const { return {keep(zqr::load(row, this->at[k], step)), false}; }
};

// s += sign op(A) x for the rows from .. to - 1 of columns j, j + 1, .., the last row first if step is -1.
template <int step, int sign, int width, class T, class Column>
ZQR_INLINE void dot_rows(int j, int from, int to, int peel, bool conjugate, const Column& column, const T* x, int inc,
    Pack<T> (&s)[width])
{
    const int first = step > 0 ? from : to - 1;
    dot(to - from, peel, Directed<T, width, step, sign>(column, j, first), conjugate, x + first * inc, step * inc, s);
}

// ---- x := A x and x := op(A) x

// The sums of a block's own triangle; a digit is a column, or row, of the block. One set for each kind of diagonal.
struct Triangle {
    Order given[4], unit[4];
};
inline constexpr Triangle downwards = {{"0123", "123", "23", "3"}, {"0123", "123", "23", "3"}};
inline constexpr Triangle upwards = {{"0", "10", "210", "3210"}, {"0", "10", "210", "3210"}};

// Calls step(r) with r = 0, 1, .. as constants.
template <int n, class Step> ZQR_INLINE void each(Step step)
{
    [&]<int... r>(std::integer_sequence<int, r...>) { (step(std::integral_constant<int, r>{}), ...); }
    (std::make_integer_sequence<int, n>{});
}

// t[r] := the sum of the block's triangle that belongs to element r. term(r, c) gives its terms.
template <Triangle triangle, int width, class T, class Term>
ZQR_INLINE void add_triangle(bool unit, Pack<T> (&sum)[width], Term term)
{
    each<width>([&](auto r) {
        const auto own = [&](char c) __attribute__((always_inline)) { return term(r, c); };
        sum[r] = unit ? add_up<triangle.unit[r].of(width)>(own) : add_up<triangle.given[r].of(width)>(own);
    });
}

template <class T, int width> ZQR_INLINE void load_block(Pack<T> (&t)[width], const T* x, int inc)
{
    for (int k = 0; k < width; k++) t[k] = all(x[k * inc]);
}
template <class T, int width> ZQR_INLINE void store_block(const Pack<T> (&t)[width], T* x, int inc)
{
    for (int k = 0; k < width; k++) store1(x + k * inc, t[k]);
}

// Columns j, j + 1, .. of A with the rows from .. to - 1 outside their triangle.
template <Orders rows, Triangle triangle, int width, class T, class Column>
ZQR_INLINE void multiply_block(int j, int from, int to, bool unit, const Column& column, T* x, int inc)
{
    Pack<T> t[width], sum[width];
    load_block(t, x + j * inc, inc);
    Rows<T> outside = {x + from * inc, inc};
    add<rows>(to - from, peel(outside.p), Columns<T, width>(column, j, from), t, outside);

    const Columns<T, width> block(column, j, j);
    add_triangle<triangle>(unit, sum, [&](int r, char c) __attribute__((always_inline)) {
        const int k = c - '0';
        return unit && k == r ? t[k] : load1(block.at[k] + r) * t[k];
    });
    store_block(sum, x + j * inc, inc);
}

// ---- x := inv(A) x and x := inv(op(A)) x

// Complex quotients are formed straight from the squared modulus, in numbers wide enough for any.
template <class T> struct Wider;
template <> struct Wider<float> { using type = double; };
template <> struct Wider<double> { using type = long double; };

template <class T> ZQR_INLINE T quotient(T x, T a) { return x / a; }
template <class T> ZQR_INLINE Cx<T> quotient(Cx<T> x, Cx<T> a)
{
    using W = typename Wider<T>::type;
    const W xr = x.re, xi = x.im, ar = a.re, ai = a.im, modulus = ar * ar + ai * ai;
    return {T((xr * ar + xi * ai) / modulus), T((xi * ar - xr * ai) / modulus)};
}

// Solves for the elements t of a block, from the first or from the last on; a(r, c) is what t[c] counts in row r.
template <bool forward, int width, class T, class Element>
ZQR_INLINE void substitute(bool unit, Pack<T> (&t)[width], Element a)
{
    const auto place = [](int i) { return forward ? i : width - 1 - i; };
    for (int i = 0; i < width; i++) {
        const int r = place(i);
        for (int k = 0; k < i; k++) t[r] -= load1(&a(r, place(k))) * t[place(k)];
        if (!unit) {
            const T solved = quotient(t[r].first(), T(a(r, r)));
            t[r] = load1(&solved);
        }
    }
}

// Solves for a block and takes its share away from the rows from .. to - 1 outside it.
template <Orders rows, bool upper, int width, class T, class Column>
ZQR_INLINE void solve_block(int j, int from, int to, bool unit, const Column& column, T* x, int inc)
{
    const Columns<T, width> block(column, j, j);
    Pack<T> t[width];
    load_block(t, x + j * inc, inc);
    substitute<!upper>(unit, t, [&](int r, int c) -> const T& { return block.at[c][r]; });
    store_block(t, x + j * inc, inc);

    for (Pack<T>& factor : t) factor = all(-factor.first());
    Rows<T> outside = {x + from * inc, inc};
    add<rows>(to - from, peel(outside.p), Columns<T, width>(column, j, from), t, outside);
}

// Solves for a block of op(A), where s has the right-hand side less the terms of all rows outside it.
template <bool upper, int width, class T, class Column>
ZQR_INLINE void finish_block(int j, const Options& how, Pack<T> (&s)[width], const Column& column, T* x, int inc)
{
    const Columns<T, width> block(column, j, j);
    T a[width][width];
    for (int r = 0; r < width; r++) {
        for (int c = upper ? 0 : r; c < (upper ? r + 1 : width); c++) {
            if (c != r || !how.unit) a[r][c] = how.conjugate ? conj(block.at[r][c]) : block.at[r][c];
        }
    }
    substitute<upper>(how.unit, s, [&](int r, int c) -> const T& { return a[r][c]; });
    store_block(s, x + j * inc, inc);
}

// The same from the start, the rows from .. to - 1 being solved. A sum runs away from the first solved row; one
// `along_x` runs down, with whole registers where x lies on 16 bytes.
template <bool upper, bool along_x, int width, class T, class Column>
ZQR_INLINE void solve_transposed_block(int j, int from, int to, const Options& how, const Column& column, T* x, int inc)
{
    constexpr bool singly = sizeof(T) == 4 && (!upper || width == 1);
    Pack<T> s[width];
    load_block(s, x + j * inc, inc);
    if constexpr (along_x || upper) {
        const int p = along_x ? peel(x + from * inc) : singly ? -1 : peel(column(j + width - 1) + from);
        dot_rows<1, -1>(j, from, to, p, how.conjugate, column, x, inc, s);
    } else {
        dot_rows<-1, -1>(j, from, to, singly ? -1 : 0, how.conjugate, column, x, inc, s);
    }
    finish_block<upper>(j, how, s, column, x, inc);
}

} // namespace zqr
