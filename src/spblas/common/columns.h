// Dense vectors and matrices next to a sparse one: a few neighbouring columns at a time, addressed by their rows.
#pragma once

#include "common/simd.h"
#include <concepts>
#include <cstring>

namespace zqr {

// Real numbers calculate like registers.
template <std::floating_point R> ZQR_INLINE R conjugate(R a, bool) { return a; }
template <std::floating_point R> ZQR_INLINE R conj(R a, bool) { return a; }

} // namespace zqr

namespace zqr::spblas {

template <std::floating_point R> ZQR_INLINE Pack<R> operator*(Conj<R> a, R factor) { return a * all(factor); }
// Complex quotients are formed one by one.
template <std::floating_point R> ZQR_INLINE Pack<R> operator/(Pack<R> a, R divisor) { return {a.v / all(divisor).v}; }

// One row of some columns, in registers or plain numbers
template <class V, int n> struct Numbers {
    using Value = V;
    Value v[n];

    template <class F> static ZQR_INLINE Numbers each(F f)
    {
        Numbers s;
        unroll<n>([&](auto k) ZQR_LAMBDA { s.v[k] = f(k); });
        return s;
    }
    friend ZQR_INLINE Numbers operator+(const Numbers& a, const Numbers& b)
    {
        return each([&](int k) ZQR_LAMBDA { return a.v[k] + b.v[k]; });
    }
    friend ZQR_INLINE Numbers operator-(const Numbers& a, const Numbers& b)
    {
        return each([&](int k) ZQR_LAMBDA { return a.v[k] - b.v[k]; });
    }
    friend ZQR_INLINE Numbers operator*(const Numbers& a, Value factor)
    {
        return each([&](int k) ZQR_LAMBDA { return a.v[k] * factor; });
    }
    template <std::floating_point R> friend ZQR_INLINE Numbers operator/(const Numbers& a, R divisor)
    {
        return each([&](int k) ZQR_LAMBDA { return a.v[k] / divisor; });
    }
    friend ZQR_INLINE Numbers& operator+=(Numbers& a, const Numbers& b) { return a = a + b; }
};

// Sums that take as many terms at a time as a register has numbers. The first lane continues the sum so far.
template <class T, class Value, int n> ZQR_INLINE Numbers<Pack<T>, n> lanes(const Numbers<Value, n>& sum)
{
    return Numbers<Pack<T>, n>::each([&](int k) ZQR_LAMBDA { return load1((const T*)&sum.v[k]); });
}
template <class Row, class T, int n> ZQR_INLINE Row first_lanes(const Numbers<Pack<T>, n>& sums)
{
    return Row::each([&](int k) ZQR_LAMBDA {
        if constexpr (std::is_same_v<typename Row::Value, T>) return sums.v[k].first();
        else return sums.v[k];
    });
}
template <class Row, class T, int n> ZQR_INLINE Row joined(Numbers<Pack<T>, n> sums)
{
    join(sums.v);
    return first_lanes<Row>(sums);
}

// n neighbouring columns, or n whole registers of them. Real numbers that come alone mostly stay plain: the compiler
// does better with them than with registers that are half empty.
template <class T, int n, bool rows, bool whole = false,
          class V = std::conditional_t<whole || is_complex<T>, Pack<T>, T>>
struct Columns {
    using Number = T;
    using Value = V;
    using Row = Numbers<Value, n>;
    static constexpr bool by_rows = rows;
    static constexpr int width = whole ? n * Pack<T>::size : n;

    T* p;
    int ld;

    static ZQR_INLINE Value factor(const T* a)
    {
        if constexpr (std::is_same_v<Value, T>) return *a;
        else return gather(a, 0);
    }
    ZQR_INLINE T& number(int row, int column) const { return p[by_rows ? row * ld + column : row + column * ld]; }
    ZQR_INLINE Columns from(int row) const { return {&number(row, 0), ld}; }
    ZQR_INLINE Value load(int row, int k) const
    {
        const T* a = &number(row, k * width / n);
        if constexpr (whole) return zqr::load(a);
        else if constexpr (std::is_same_v<Value, T>) return *a;
        else return load1(a);
    }
    ZQR_INLINE void store(int row, int k, Value value) const
    {
        T* a = &number(row, k * width / n);
        if constexpr (whole) zqr::store(a, value);
        else if constexpr (std::is_same_v<Value, T>) *a = value;
        else store1(a, value);
    }

    ZQR_INLINE Row load(int row) const
    {
        return Row::each([&](int k) ZQR_LAMBDA { return load(row, k); });
    }
    ZQR_INLINE void store(int row, const Row& a) const
    {
        unroll<n>([&](auto k) ZQR_LAMBDA { store(row, k, a.v[k]); });
    }
};
template <class T, int n, bool whole> using ByRows = Columns<T, n, true, whole>;
template <class T, int n> using ByColumns = Columns<T, n, false>;

// What the matrix entries at `at` multiply
template <class Columns, class At, class T> ZQR_INLINE auto factors(At at, const T* a)
{
    if constexpr (At::whole) return at.load(a);
    else return Columns::factor(a + at.i);
}

// Holds a value in its register. g++ spills complex numbers otherwise, and forms several real terms of a row at once,
// only to add them one by one: that takes short rows a third longer.
template <std::floating_point R> ZQR_INLINE R held(R a) { asm("" : "+x"(a)); return a; }
template <class T> ZQR_INLINE Pack<T> held(Pack<T> a) { asm("" : "+x"(a.v)); return a; }

// Both of these go column by column: registers are few.

// sum += x factor, for the rows of x that the matrix entries at `at` name
template <class Columns, class At, class Value, int n>
ZQR_INLINE void add_product(Numbers<Value, n>& sum, const Columns& x, At at, const int* rows, Value factor)
{
    if constexpr (At::whole) unroll<n>([&](auto k) ZQR_LAMBDA { sum.v[k] += at.load(x.p + k * x.ld, rows) * factor; });
    else {
        const Columns row = x.from(rows[at.i]);
        unroll<n>([&](auto k) ZQR_LAMBDA { sum.v[k] += held(row.load(0, k) * factor); });
    }
}

// y += x factor in one row, or -=
template <class Columns>
ZQR_INLINE void update(const Columns& y, int row, const typename Columns::Row& x, typename Columns::Value factor,
                       bool subtract)
{
    const Columns to = y.from(row);
    unroll<sizeof x.v / sizeof *x.v>([&](auto k) ZQR_LAMBDA {
        const auto old = to.load(0, k), more = x.v[k] * factor;
        to.store(0, k, subtract ? old - more : old + more);
    });
}

// Calls f(x, y) for the columns first to last, counted from 1, of B and C: as many at a time as `wide` says, in
// registers for matrices by rows, then fewer.
template <bool by_rows, int wide, class T, class F>
ZQR_INLINE void over_columns(int first, int last, const T* b, int ldb, T* c, int ldc, F f)
{
    int j = first - 1;
    const auto take = [&]<class Columns>(Columns) ZQR_LAMBDA {
        for (; j + Columns::width <= last; j += Columns::width)
            f(Columns{const_cast<T*>(b) + j * (by_rows ? 1 : ldb), ldb}, Columns{c + j * (by_rows ? 1 : ldc), ldc});
    };
    if constexpr (by_rows) {
        take(ByRows<T, wide, true>{});
        if (wide > 2) take(ByRows<T, 2, true>{});
        if (wide > 1) take(ByRows<T, 1, true>{});
        if (Pack<T>::size > 2) take(ByRows<T, 2, false>{});
        if (Pack<T>::size > 1) take(ByRows<T, 1, false>{});
    } else {
        // Columns that share their memory are done one after the other.
        if (ldc) take(ByColumns<T, wide>{});
        if (ldc && wide > 2) take(ByColumns<T, 2>{});
        take(ByColumns<T, 1>{});
    }
}

// Clears a line of a dense matrix. Of a plain loop the compiler makes a call, which takes longer where lines are short.
template <class T> ZQR_INLINE void clear_line(T* line, int length)
{
    if (length > 384 / int(sizeof(T))) std::memset((void*)line, 0, length * sizeof(T));
    else sweep<T>(length, 0, [=, zero = keep(Pack<T>{})](auto at) { at.store(line, zero); });
}

// Lines without gaps between them are one long line.
ZQR_INLINE void join_lines(int& lines, int& length, int ld)
{
    if (ld == length && lines > 1) length *= lines, lines = 1;
}

template <class T> void clear_lines(int lines, int length, T* c, int ld)
{
    join_lines(lines, length, ld);
    if (length > 3) {
        for (int i = 0; i < lines; i++) clear_line(c + i * ld, length);
    } else {
        for (int i = 0; i < lines; i++)
            for (int j = 0; j < 3; j++)  // unrolls: there is nothing to begin for each line
                if (j < length) c[i * ld + j] = T(0);
    }
}

// c *= beta in `lines` lines of `length` numbers; a zero beta clears them, whatever they hold.
template <class T> __attribute__((noinline)) void scale(T factor, T* c, int ld, int lines, int length)
{
    if (factor == 0) return clear_lines(lines, length, c, ld);
    join_lines(lines, length, ld);
    const Pack<T> beta = all(factor);
    for (int i = 0; i < lines; i++, c += ld)
        sweep<T>(length, 0, [&](auto at) ZQR_LAMBDA { at.store(c, at.load(c) * beta); });
}

// c += alpha b likewise: a diagonal of ones
template <class T> void add_scaled(T factor, const T* b, int ldb, T* c, int ldc, int lines, int length)
{
    const Pack<T> alpha = all(factor);
    for (int i = 0; i < lines; i++, b += ldb, c += ldc)
        sweep<T>(length, 0, [&](auto at) ZQR_LAMBDA { at.store(c, at.load(c) + at.load(b) * alpha); });
}

} // namespace zqr::spblas
