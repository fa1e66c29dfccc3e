// Dense vectors and matrices next to a sparse one: a few neighbouring columns at a time, addressed by their rows.
#pragma once

#include "common/simd.h"
#include <algorithm>

namespace zqr::spblas {

// One row of some columns
template <class T, int n> struct Numbers {
    Pack<T> v[n];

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
    friend ZQR_INLINE Numbers operator*(const Numbers& a, Pack<T> factor)
    {
        return each([&](int k) ZQR_LAMBDA { return a.v[k] * factor; });
    }
    friend ZQR_INLINE Numbers& operator+=(Numbers& a, const Numbers& b) { return a = a + b; }
};

// Stored by rows: n whole registers or n single numbers side by side.
template <class T, int n, bool whole> struct ByRows {
    using Number = T;
    static constexpr bool by_rows = true;
    static constexpr int width = whole ? n * Pack<T>::size : n;

    T* p;
    int ld;

    ZQR_INLINE ByRows from(int row) const { return {p + row * ld, ld}; }
    ZQR_INLINE Pack<T> load(int row, int k) const { return At<T, whole>{k * width / n}.load(p + row * ld); }
    ZQR_INLINE void store(int row, int k, Pack<T> a) const { At<T, whole>{k * width / n}.store(p + row * ld, a); }
    ZQR_INLINE T& number(int row, int column) const { return p[row * ld + column]; }
    static ZQR_INLINE Pack<T> factor(const T* a) { return whole ? all(*a) : load1(a); }
    template <class At> static ZQR_INLINE Pack<T> factors(At at, const T* a) { return factor(a + at.i); }

    ZQR_INLINE Numbers<T, n> load(int row) const
    {
        return Numbers<T, n>::each([&](int k) ZQR_LAMBDA { return load(row, k); });
    }
    ZQR_INLINE void store(int row, const Numbers<T, n>& a) const
    {
        unroll<n>([&](auto k) ZQR_LAMBDA { store(row, k, a.v[k]); });
    }
};

// Stored by columns: a number of each, or the numbers of several rows if several matrix entries go through a register.
template <class T, int n> struct ByColumns {
    using Number = T;
    static constexpr bool by_rows = false;
    static constexpr int width = n;

    T* p;
    int ld;

    ZQR_INLINE ByColumns from(int row) const { return {p + row, ld}; }
    ZQR_INLINE Pack<T> load(int row, int k) const { return load1(p + row + k * ld); }
    ZQR_INLINE void store(int row, int k, Pack<T> a) const { store1(p + row + k * ld, a); }
    ZQR_INLINE T& number(int row, int column) const { return p[row + column * ld]; }
    static ZQR_INLINE Pack<T> factor(const T* a) { return load1(a); }
    template <class At> static ZQR_INLINE Pack<T> factors(At at, const T* a) { return at.load(a); }

    ZQR_INLINE Numbers<T, n> load(int row) const
    {
        return Numbers<T, n>::each([&](int k) ZQR_LAMBDA { return load(row, k); });
    }
    ZQR_INLINE void store(int row, const Numbers<T, n>& a) const
    {
        unroll<n>([&](auto k) ZQR_LAMBDA { store(row, k, a.v[k]); });
    }
};

// Both of these go column by column: registers are few.

// sum += x factor, for the rows of x that the matrix entries at `at` name
template <class Columns, class At, class T, int n>
ZQR_INLINE void add_product(Numbers<T, n>& sum, const Columns& x, At at, const int* rows, Pack<T> factor)
{
    if constexpr (Columns::by_rows) {
        const Columns row = x.from(rows[at.i]);
        unroll<n>([&](auto k) ZQR_LAMBDA { sum.v[k] += row.load(0, k) * factor; });
    } else unroll<n>([&](auto k) ZQR_LAMBDA { sum.v[k] += at.load(x.p + k * x.ld, rows) * factor; });
}

// y += x factor in one row, or -=
template <class Columns, class T, int n>
ZQR_INLINE void update(const Columns& y, int row, const Numbers<T, n>& x, Pack<T> factor, bool subtract)
{
    const Columns to = y.from(row);
    unroll<n>([&](auto k) ZQR_LAMBDA {
        const Pack<T> old = to.load(0, k), more = x.v[k] * factor;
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
        if (wide > 1) take(ByRows<T, 1, true>{});
        if (Pack<T>::size > 1) take(ByRows<T, 1, false>{});
    } else {
        // Columns that share their memory are done one after the other.
        if (ldc) take(ByColumns<T, wide>{});
        take(ByColumns<T, 1>{});
    }
}

// c *= beta in `lines` lines of `length` numbers; a zero beta clears them, whatever they hold.
template <class T> __attribute__((noinline)) void scale(T factor, T* c, int ld, int lines, int length)
{
    const Pack<T> beta = all(factor);
    for (int i = 0; i < lines; i++, c += ld) {
        if (factor == 0) std::fill_n(c, length < 0 ? 0 : length, T(0));
        else sweep<T>(length, 0, [&](auto at) ZQR_LAMBDA { at.store(c, at.load(c) * beta); });
    }
}

// c += alpha b likewise: a diagonal of ones
template <class T> void add_scaled(T factor, const T* b, int ldb, T* c, int ldc, int lines, int length)
{
    const Pack<T> alpha = all(factor);
    for (int i = 0; i < lines; i++, b += ldb, c += ldc)
        sweep<T>(length, 0, [&](auto at) ZQR_LAMBDA { at.store(c, at.load(c) + at.load(b) * alpha); });
}

} // namespace zqr::spblas
