// What the blocked level 3 routines share. The products themselves are gemm() of blas/gemm/gemm.h.
#pragma once

#include "blas/blocks.h"
#include "blas/gemm/desc.h"
#include "common/memory.h"

namespace zqr::blas {

// C = beta C, all of it; beta 0 clears it unread.
#define SCALE(l, T)                                                           \
    inline void scale_matrix(int m, int n, T beta, T* c, int ldc)             \
    {                                                                         \
        if (!(beta == 1)) zqr_blas_r7v_##l##gemm_mscale(&m, &n, &beta, c, &ldc); \
    }
ZQR_SDCZ(SCALE)
#undef SCALE

// C = beta C on one triangle; beta 0 clears it unread. A real beta makes a complex C Hermitian: its diagonal ends real.
template <class T, class Beta> void scale_triangle(bool upper, int n, Beta beta, T* c, int ldc)
{
    for (int j = 0; j < n; j++, c += ldc) {
        const int first = upper ? 0 : j, end = upper ? j + 1 : n;
        if (beta == 0) std::fill(c + first, c + end, T(0));
        else if constexpr (is_complex<T> == is_complex<Beta>) {
            for (int i = first; i < end; i++) c[i] = beta * c[i];
        } else {
            for (int i = first; i < end; i++) c[i] = {beta * c[i].re, beta * c[i].im};
            c[j].im = 0;
        }
    }
}

// C += W on one triangle, with `both_ways` C = (C + W) + W**T. Hermitian: W**H, and the diagonal ends real.
template <bool hermitian, bool both_ways, class T>
void add_triangle(bool upper, int n, const T* w, int ldw, T* c, int ldc)
{
    for (int j = 0; j < n; j++, c += ldc) {
        const T diagonal = c[j], wjj = w[j + j * ldw];
        for (int i = upper ? 0 : j; i < (upper ? j + 1 : n); i++) {
            c[i] += w[i + j * ldw];
            if constexpr (both_ways) c[i] += hermitian ? conj(w[j + i * ldw]) : w[j + i * ldw];
        }
        if constexpr (hermitian) c[j] = diagonal.re + (both_ways ? wjj.re + wjj.re : wjj.re);
    }
}

} // namespace zqr::blas
