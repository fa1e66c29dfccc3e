// Right-hand sides of tridiagonal systems, four columns at a time: these share the loads of the factors, and none waits
// for the result of another.
#pragma once

#include "common/division.h"

namespace zqr::lapack {

// One row of four columns, or of one. It calculates like a number.
template <class T, int columns> struct Row {
    static constexpr int registers = columns == 1 ? 1 : columns / Pack<T>::size;
    Pack<T> v[registers];

    ZQR_INLINE static Row load(const T* x, int ldx)
    {
        Row r;
        if constexpr (columns == 1) r.v[0] = load1(x);
        else
#pragma GCC unroll 4
            for (int k = 0; k < registers; k++) r.v[k] = gather(x + k * Pack<T>::size * ldx, ldx);
        return r;
    }
    ZQR_INLINE void store(T* x, int ldx) const
    {
        if constexpr (columns == 1 && sizeof(T) == 4) *x = v[0].v[0];  // store1 takes a float through the stack
        else if constexpr (columns == 1) store1(x, v[0]);
        else
#pragma GCC unroll 4
            for (int k = 0; k < registers; k++) scatter(x + k * Pack<T>::size * ldx, ldx, v[k]);
    }
    template <class F> ZQR_INLINE Row each(F f) const
    {
        Row r;
#pragma GCC unroll 4
        for (int k = 0; k < registers; k++) r.v[k] = f(v[k], k);
        return r;
    }

    friend ZQR_INLINE Row operator-(const Row& a, const Row& b)
    {
        return a.each([&](Pack<T> x, int k) { return x - b.v[k]; });
    }
    friend ZQR_INLINE Row operator*(T t, const Row& a)
    {
        return a.each([f = in_register(t)](Pack<T> x, int) { return x * f; });
    }
    // Both parts of complex numbers, by a real one
    ZQR_INLINE Row scaled(Real<T> r) const
    {
        return each([f = all(r)](Pack<T> x, int) { return Pack<T>{x.v * f.v}; });
    }
    template <class D> friend ZQR_INLINE Row quotient(const Row& a, D d)
    {
        if constexpr (!is_complex<D>) return a.each([f = all(d)](Pack<T> x, int) { return Pack<T>{x.v / f.v}; });
        else return a.each([d](Pack<T> x, int) {
            T t[Pack<T>::size];
            zqr::store(t, x);
            for (int c = 0; c < (columns == 1 ? 1 : Pack<T>::size); c++) t[c] = quotient(t[c], d);
            return zqr::load(t);
        });
    }
};

// Calls solve<4>(x) for each four columns x of b, solve<1>(x) for the rest.
template <class T, class Solve> ZQR_INLINE void by_columns(int nrhs, T* b, int ldb, Solve solve)
{
    int j = 0;
    for (; j + 4 <= nrhs; j += 4) solve.template operator()<4>(b + j * ldb);
    for (; j < nrhs; j++) solve.template operator()<1>(b + j * ldb);
}

// x(i) = step(i, x(i), result before) for n rows from row i on, upwards with way -1, in each of some columns.
template <int columns, int way, class T, class Step> ZQR_INLINE void recur(int i, int n, T* x, int ldx, Step step)
{
    if (n <= 0) return;
    x += i;
    auto last = Row<T, columns>::load(x - way, ldx);
    for (; n > 0; n--, i += way, x += way) {
        last = step(i, Row<T, columns>::load(x, ldx), last);
        last.store(x, ldx);
    }
}

} // namespace zqr::lapack
