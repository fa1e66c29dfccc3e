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
    static constexpr int step = width / n;

    T* p;
    int ld;

    ZQR_INLINE Numbers<T, n> load(int row) const
    {
        const T* r = p + row * ld;
        return Numbers<T, n>::each([&](int k) ZQR_LAMBDA { return At<T, whole>{k * step}.load(r); });
    }
    ZQR_INLINE void store(int row, const Numbers<T, n>& a) const
    {
        T* r = p + row * ld;
        unroll<n>([&](auto k) ZQR_LAMBDA { At<T, whole>{k * step}.store(r, a.v[k]); });
    }
    ZQR_INLINE T& number(int row, int column) const { return p[row * ld + column]; }
    static ZQR_INLINE Pack<T> factor(const T* a) { return whole ? all(*a) : load1(a); }

    // The rows and factors of one matrix entry
    template <class At> ZQR_INLINE Numbers<T, n> load(At at, const int* rows) const { return load(rows[at.i]); }
    template <class At> static ZQR_INLINE Pack<T> factors(At at, const T* a) { return factor(a + at.i); }
};

// Stored by columns: a number of each, or the numbers of several rows if several matrix entries go through a register.
template <class T, int n> struct ByColumns {
    using Number = T;
    static constexpr bool by_rows = false;
    static constexpr int width = n;

    T* p;
    int ld;

    ZQR_INLINE Numbers<T, n> load(int row) const
    {
        return Numbers<T, n>::each([&](int k) ZQR_LAMBDA { return load1(p + row + k * ld); });
    }
    ZQR_INLINE void store(int row, const Numbers<T, n>& a) const
    {
        unroll<n>([&](auto k) ZQR_LAMBDA { store1(p + row + k * ld, a.v[k]); });
    }
    ZQR_INLINE T& number(int row, int column) const { return p[row + column * ld]; }
    static ZQR_INLINE Pack<T> factor(const T* a) { return load1(a); }

    template <class At> ZQR_INLINE Numbers<T, n> load(At at, const int* rows) const
    {
        return Numbers<T, n>::each([&](int k) ZQR_LAMBDA { return at.load(p + k * ld, rows); });
    }
    template <class At> static ZQR_INLINE Pack<T> factors(At at, const T* a) { return at.load(a); }
};

// Calls f(x, y) for the columns first to last, counted from 1, of B and C: as many at a time as `wide` says, in registers
// for matrices by rows, then fewer.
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

} // namespace zqr::spblas
