// Triangular matrices times vectors, and their inverses. All work in place goes block by block of neighbouring columns:
// the triangle on the diagonal, and the rows outside it.
#pragma once

#include "blas/level2/sweep.h"
#include <emmintrin.h>

namespace zqr::blas {

struct Options {
    bool upper, plain, conjugate, unit;

    Options(const char* uplo, const char* trans, const char* diag)
        : upper(is(uplo, 'U')), plain(is(trans, 'N')), conjugate(!plain && !is(trans, 'T')), unit(!is(diag, 'N'))
    {
    }
};

// Calls run(upper, contiguous) with constants.
template <class Run> ZQR_INLINE void choose(bool upper, bool contiguous, Run run)
{
    constexpr std::true_type yes;
    constexpr std::false_type no;
    if (upper) contiguous ? run(yes, yes) : run(yes, no);
    else contiguous ? run(no, yes) : run(no, no);
}

// Calls step(width, j) for blocks of n columns, from the first or from the last on. Columns that fill no group go
// singly, before or after the others.
enum class Odd { first, last };
template <int width, int group = width, class Step> ZQR_INLINE void walk(int n, bool forward, Odd odd, Step step)
{
    const int singles = n % group, from = odd == Odd::first ? 0 : n - singles;
    for (int done = 0; done < n;) {
        const auto take = [&](auto size) {
            step(size, forward ? done : n - done - size);
            done += size;
        };
        if (width > 1 && (done < from || done >= from + singles)) take(std::integral_constant<int, width>{});
        else take(std::integral_constant<int, 1>{});
    }
}

// Columns j, j + 1, .. of a walk, from a row outside their block on.
template <int width, bool forward, class Column> ZQR_INLINE auto columns(const Column& column, int j, int row)
{
    Columns<std::remove_const_t<std::remove_pointer_t<decltype(column(0))>>, width> block(column, j, row);
    if (!forward) block.next = column(j - width) - column(j);
    return block;
}

// Columns whose products are taken away.
template <class T, int n> struct Minus : Columns<T, n> {
    struct Term { Pack<T> a; bool conjugate; };
    friend ZQR_INLINE Term conj(Term t, bool on) { return {t.a, on}; }
    friend ZQR_INLINE Pack<T> operator*(Term t, Pack<T> x) { return {-(conj(t.a, t.conjugate) * x).v}; }

    template <class At> ZQR_INLINE Term load(At row, int k) const { return {Columns<T, n>::load(row, k), false}; }
};

// Sums over rows from the last one up. Registers keep the order of memory, so their last lane is what continues a sum.
template <class T, int n> struct Upward { Pack<T> (&sums)[n]; };
template <class T, int n> ZQR_INLINE void split(Upward<T, n>& s)
{
    for (auto& t : s.sums) {
        split(t);
        if (sizeof(T) == 8) t.v = exchange<2>(t.v);
    }
}
template <class T, int n> ZQR_INLINE void join(Upward<T, n>& s) { join(s.sums); }

// s += sign op(A) x for these rows, the last one first.
template <int sign, class T, int n>
ZQR_INLINE void dot_upwards(int rows, const Columns<T, n>& a, bool conjugate, const T* x, int inc, Pack<T> (&s)[n])
{
    const T* last[n];
    for (int k = 0; k < n; k++) last[k] = a.at[k] + rows - 1;
    if constexpr (sizeof(T) == 4 && n == 4) {
        // Single precision sums take one term at a time. Four of them go side by side in one register.
        Pack<T> sum = {__m128{s[0].v[0], s[1].v[0], s[2].v[0], s[3].v[0]}};
        int left = rows;
        for (; left >= 4; left -= 4) {
            fetch_ahead(At<T, true>{rows - left}, rows, last, a.next, -1);
            __m128 row[4];
            for (int k = 0; k < 4; k++) row[k] = load(a.at[k] + left - 4).v;
            _MM_TRANSPOSE4_PS(row[0], row[1], row[2], row[3]);
            for (int i = 3; i >= 0; i--) {
                const Pack<T> product = {row[i] * x[(left - 4 + i) * inc]};
                sum = keep(sign < 0 ? sum - product : sum + product);
            }
        }
        for (int k = 0; k < 4; k++) s[k] = {__m128{sum.v[k]}};
        rows = left;
    }
    Upward<T, n> sums = {s};
    sweep<T>(rows, sizeof(T) == 4 ? -1 : 0, [&](auto at) {
        fetch_ahead(at, rows, last, a.next, -1);
        const decltype(at) row = {rows - at.i - (at.whole ? Pack<T>::size : 1)};
        const Pack<T> xi = load(row, x, inc);
        for (int k = 0; k < n; k++) {
            const Pack<T> product = conj(a.load(row, k), conjugate) * xi;
            s[k].v += sign < 0 ? -product.v : product.v;
        }
    }, sums);
}

// ---- x := A x and x := op(A) x

// The sums of a block's own triangle; a digit is a column, or row, of the block. One set for each kind of diagonal.
struct Triangle {
    Order given[4], unit[4];
};
inline constexpr Triangle downwards = {{"0123", "123", "23", "3"}, {"0123", "123", "23", "3"}};
inline constexpr Triangle upwards = {{"0", "10", "210", "3210"}, {"0", "10", "210", "3210"}};

// t[r] := the sum of the block's triangle that belongs to element r. term(r, c) gives its terms.
template <Triangle triangle, int width, class T, class Term>
ZQR_INLINE void add_triangle(bool unit, Pack<T> (&sum)[width], Term term)
{
    unroll<width>([&](auto r) {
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
template <Orders rows, Triangle triangle, bool upper, int width, class T, class Column>
ZQR_INLINE void multiply_block(int j, int from, int to, bool unit, const Column& column, T* x, int inc)
{
    Pack<T> t[width], sum[width];
    load_block(t, x + j * inc, inc);
    Rows<T> outside = {x + from * inc, inc};
    add<rows>(to - from, peel(outside.p), columns<width, upper>(column, j, from), t, outside);

    const Columns<T, width> block(column, j, j);
    add_triangle<triangle>(unit, sum, [&](int r, char c) __attribute__((always_inline)) {
        const int k = c - '0';
        return unit && k == r ? t[k] : load1(block.at[k] + r) * t[k];
    });
    store_block(sum, x + j * inc, inc);
}

// ---- x := inv(A) x and x := inv(op(A)) x

// The quotient of the first numbers. Complex ones are formed straight from the squared modulus, in numbers wide enough
// for any.
template <class T> ZQR_INLINE Pack<T> divide(Pack<T> x, Pack<T> a)
{
    x.v[0] /= a.v[0];
    return x;
}
ZQR_INLINE Pack<Cx<float>> divide(Pack<Cx<float>> x, Pack<Cx<float>> a)
{
    const Pack<Cx<double>> p = {widen(x.v)}, q = {widen(a.v)};
    return {_mm_cvtpd_ps((conj(q) * p).v / spread<0>((conj(q) * q).v))};
}
ZQR_INLINE Pack<Cx<double>> divide(Pack<Cx<double>> x, Pack<Cx<double>> a)
{
    const long double xr = x.v[0], xi = x.v[1], ar = a.v[0], ai = a.v[1], modulus = ar * ar + ai * ai;
    return {Doubles{double((xr * ar + xi * ai) / modulus), double((xi * ar - xr * ai) / modulus)}};
}

// Solves for the elements t of a block, from the first or from the last on; a(r, c) is what t[c] counts in row r.
template <bool forward, int width, class T, class Element>
ZQR_INLINE void substitute(bool unit, Pack<T> (&t)[width], Element a)
{
    const auto place = [](int i) { return forward ? i : width - 1 - i; };
    for (int i = 0; i < width; i++) {
        const int r = place(i);
        for (int k = 0; k < i; k++) t[r] -= a(r, place(k)) * t[place(k)];
        if (!unit) t[r] = divide(t[r], a(r, r));
    }
}

// The first number in all lanes.
template <class T> ZQR_INLINE Pack<T> repeat(Pack<T> a)
{
    if constexpr (sizeof(T) == 4) return {__builtin_shufflevector(a.v, a.v, 0, 0, 0, 0)};
    else if constexpr (sizeof(T) == 8) return {(decltype(a.v))spread<0>((Doubles)a.v)};
    else return a;
}

// Solves for a block and takes its share away from the rows from .. to - 1 outside it.
template <Orders rows, bool upper, int width, class T, class Column>
ZQR_INLINE void solve_block(int j, int from, int to, bool unit, const Column& column, T* x, int inc)
{
    const Columns<T, width> block(column, j, j);
    Pack<T> t[width];
    load_block(t, x + j * inc, inc);
    substitute<!upper>(unit, t, [&](int r, int c) { return load1(block.at[c] + r); });
    store_block(t, x + j * inc, inc);

    for (Pack<T>& factor : t) factor = {-repeat(factor).v};
    Rows<T> outside = {x + from * inc, inc};
    add<rows>(to - from, peel(outside.p), columns<width, !upper>(column, j, from), t, outside);
}

// Solves for a block of op(A), where s has the right-hand side less the terms of all rows outside it.
template <bool upper, int width, class T, class Column>
ZQR_INLINE void finish_block(int j, const Options& how, Pack<T> (&s)[width], const Column& column, T* x, int inc)
{
    const Columns<T, width> block(column, j, j);
    substitute<upper>(how.unit, s, [&](int r, int c) { return conjugate(load1(block.at[r] + c), how.conjugate); });
    store_block(s, x + j * inc, inc);
}

// The same from the start, the rows from .. to - 1 being solved. A sum runs away from the first solved row; one
// `along_x` runs down, with whole registers where x lies on 16 bytes.
template <bool upper, bool along_x, int width, class T, class Column>
ZQR_INLINE void solve_transposed_block(int j, int from, int to, const Options& how, const Column& column, T* x, int inc)
{
    const auto outside = columns<width, upper>(column, j, from);
    Pack<T> s[width];
    load_block(s, x + j * inc, inc);
    if constexpr (along_x || upper) {
        const int p = along_x ? peel(x + from * inc) : sizeof(T) == 4 && width == 1 ? -1 : peel(outside.at[width - 1]);
        dot(to - from, p, Minus<T, width>{outside}, how.conjugate, x + from * inc, inc, s);
    } else {
        dot_upwards<-1>(to - from, outside, how.conjugate, x + from * inc, inc, s);
    }
    finish_block<upper>(j, how, s, column, x, inc);
}

} // namespace zqr::blas
