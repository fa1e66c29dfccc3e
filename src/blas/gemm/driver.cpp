#include "blas/gemm/gemm.h"

namespace zqr {
namespace {

// Reads op(X)(i, j) of a matrix stored by columns.
template <class T> struct Operand {
    const T* x;
    int ld;
    bool plain, conjugate;

    Operand(const char* trans, const T* x, int ld)
        : x(x), ld(ld), plain(is(trans, 'N')), conjugate(!plain && !is(trans, 'T'))
    {
    }
    T operator()(int i, int j) const
    {
        const T t = plain ? x[i + j * ld] : x[j + i * ld];
        return conjugate ? conj(t) : t;
    }
};

template <class T> int gemm_par(ZQR_GEMM_ARGUMENTS(T), int, GemmDescriptor*)
{
    const Operand<T> A(transa, a, *lda), B(transb, b, *ldb);
    for (int j = 0; j < *n; j++) {
        T* cj = c + j * *ldc;
        if (!(*beta == 1))
            for (int i = 0; i < *m; i++) cj[i] = *beta == 0 ? T(0) : cj[i] * *beta;
        if (*alpha == 0) continue;
        for (int l = 0; l < *k; l++)
            for (int i = 0; i < *m; i++) cj[i] += *alpha * A(i, l) * B(l, j);
    }
    return 0;
}

template <class T> void gemm(ZQR_GEMM_ARGUMENTS(T))
{
    gemm_par(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 0, nullptr);
}
} // namespace

#define GEMM(l, T)                             \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm, gemm<T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_par, gemm_par<T>)
ZQR_SDCZ(GEMM)

} // namespace zqr
