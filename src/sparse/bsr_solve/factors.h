// The LU factors of diagonal blocks
#pragma once

#include "common/zqr.h"
#include "zqr/lapack.h"

namespace zqr::sparse {

// Overloads factor and solve for each element type, so that templates can call LAPACK's LU
// routines without naming the type's letter. factor overwrites the block with its factors; solve
// needs these and the pivots, and overwrites x with the solution. Both read the block by columns
// with leading dimension n, so a block stored by rows is factored as its transpose, and 'T' then
// solves with the block itself.
#define FACTORS(l, T)                                                                                                  \
    inline void factor(int n, T* a, int* pivots)                                                                       \
    {                                                                                                                  \
        int info;                                                                                                      \
        zqr_lapack_ps_r7v_##l##getrf_small(&n, &n, a, &n, pivots, &info);                                              \
    }                                                                                                                  \
    inline void solve(char trans, int n, int columns, const T* a, const int* pivots, T* x, int ldx)                    \
    {                                                                                                                  \
        int info;                                                                                                      \
        zqr_lapack_ps_r7v_##l##getrs_small(&trans, &n, &columns, a, &n, pivots, x, &ldx, &info);                       \
    }
ZQR_SDCZ(FACTORS)
#undef FACTORS

} // namespace zqr::sparse
