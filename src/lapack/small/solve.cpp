// Solutions of small systems from the LU factors of their matrix.
#include "common/division.h"
#include "lapack/small/order.h"
#include "services/core.h"
#include <algorithm>

namespace zqr::lapack {
namespace {

// t less the n products of a and x: one after the other in orders below 8, else in as many lanes as a register has.
template <int N, class T> ZQR_INLINE T less_products(int order, T t, int n, const T* a, const T* x, bool conjugate)
{
    if constexpr (N > 0) {
#pragma GCC unroll 8
        for (int k = 0; k < n; k++) t -= a[k] * x[k];
        return t;
    } else {
        Pack<T> sum = load1(&t);
        sweep<T>(n, order < 8 ? -1 : 0, [&](auto at) { sum -= conj(at.load(a), conjugate) * at.load(x); }, sum);
        return sum.first();
    }
}

// L U x = b, or (L U)^T x = b, perhaps with the conjugate factors
template <int N, class T> ZQR_INLINE void substitute(char trans, int n, const T* a, int lda, T* x)
{
    if (trans == 'N') {
#pragma GCC unroll 8
        for (int k = 0; k < n - 1; k++) add_multiple<N, -1>(n - k - 1, x + k + 1, x[k], a + k * lda + k + 1);
#pragma GCC unroll 8
        for (int k = n - 1; k >= 0; k--) {
            x[k] = fast_quotient(x[k], a[k + k * lda]);
            add_multiple<N, -1>(k, x, x[k], a + k * lda);
        }
    } else {
        const bool conjugate = is_complex<T> && trans == 'C';
#pragma GCC unroll 8
        for (int i = 0; i < n; i++) {
            const T *const column = a + i * lda, pivot = conjugate ? conj(column[i]) : column[i];
            x[i] = fast_quotient(less_products<N>(n, x[i], i, column, x, conjugate), pivot);
        }
#pragma GCC unroll 8
        for (int i = n - 1; i >= 0; i--)
            x[i] = less_products<N>(n, x[i], n - 1 - i, a + i * lda + i + 1, x + i + 1, conjugate);
    }
}

// N is the order where it is a constant, else 0.
template <int N, class T> void solve(char trans, int n, int nrhs, const T* a, int lda, const int* ipiv, T* b, int ldb)
{
    if (N > 0) n = N;
    for (int j = 0; j < nrhs; j++, b += ldb) {
        const auto interchange = [&](int i) {
            if (ipiv[i] != i + 1) std::swap(b[i], b[ipiv[i] - 1]);
        };
        if (trans == 'N')
            for (int i = 0; i < n; i++) interchange(i);
        if constexpr (N > 0) {
            T x[N];  // in registers: b might overlap a for all that the compiler knows
#pragma GCC unroll 8
            for (int i = 0; i < N; i++) x[i] = b[i];
            substitute<N>(trans, N, a, lda, x);
#pragma GCC unroll 8
            for (int i = 0; i < N; i++) b[i] = x[i];
        } else
            substitute<0>(trans, n, a, lda, b);
        if (trans != 'N')
            for (int i = n - 1; i >= 0; i--) interchange(i);
    }
}

template <class T, char letter>
void getrs(const char* trans, const int* n, const int* nrhs, const T* a, const int* lda, const int* ipiv, T* b,
           const int* ldb, int* info)
{
    const char op = *trans & ~0x20;
    const int rows = std::max(1, *n);
    const int wrong = op != 'N' && op != 'T' && op != 'C' ? 1
                      : *n < 0                            ? 2
                      : *nrhs < 0                         ? 3
                      : *lda < rows                       ? 5
                      : *ldb < rows                       ? 8
                                                          : 0;
    *info = -wrong;
    if (wrong) {
        const char name[] = {letter, 'G', 'E', 'T', 'R', 'S', 0};
        return zqr_serv_xerbla(name, &wrong, 6);
    }
    with_order<T, 7>(*n, [=]<int N>() { solve<N>(op, *n, *nrhs, a, *lda, ipiv, b, *ldb); });
}

ZQR_EXPORT_AS(zqr_lapack_ps_r7v_sgetrs_small, getrs<float, 'S'>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_dgetrs_small, getrs<double, 'D'>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_cgetrs_small, getrs<Cx<float>, 'C'>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_zgetrs_small, getrs<Cx<double>, 'Z'>)

} // namespace
} // namespace zqr::lapack
