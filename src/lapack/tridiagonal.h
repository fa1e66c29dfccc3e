// Right-hand sides of tridiagonal systems, a few columns at a time: these share the loads of the factors, and none waits
// for the result of another.
#pragma once

#include "lapack/division.h"

namespace zqr::lapack {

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
    T last[columns];
#pragma GCC unroll 4
    for (int c = 0; c < columns; c++) last[c] = n > 0 ? x[i - way + c * ldx] : T(0);
    for (; n > 0; n--, i += way) {
#pragma GCC unroll 4
        for (int c = 0; c < columns; c++) last[c] = step(i, x[i + c * ldx], last[c]);
#pragma GCC unroll 4
        for (int c = 0; c < columns; c++) x[i + c * ldx] = last[c];
    }
}

} // namespace zqr::lapack
