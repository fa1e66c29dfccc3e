// Inverses of small matrices from their LU factors.
#include "common/division.h"
#include "lapack/small/order.h"
#include <algorithm>

namespace zqr::lapack {
namespace {

// Returns the number of the first zero on the diagonal of U, which leaves the matrix as it is, or 0. N is the order
// where it is a constant, else 0.
template <bool pivoting, int N, class T> ZQR_INLINE int invert(int n, T* a, int lda, const int* ipiv, T* work)
{
#pragma GCC unroll 8
    for (int j = 0; j < n; j++)
        if (a[j + j * lda] == 0) return j + 1;

    // U, in place
#pragma GCC unroll 8
    for (int j = 0; j < n; j++) {
        T* const x = a + j * lda;
        x[j] = pivoting ? scaled_quotient(T(1), x[j]) : scaled_reciprocal(x[j]);
        const T h = -x[j];
#pragma GCC unroll 8
        for (int k = 0; k < j; k++) {
            add_multiple<N, 1>(k, x, x[k], a + k * lda);
            x[k] = x[k] * a[k + k * lda];
        }
#pragma GCC unroll 8
        for (int i = 0; i < j; i++) x[i] = h * x[i];
    }

    // Times the inverse of L, whose columns make room one by one. Small orders leave the work array alone, and without
    // interchanges their first product is not added to a zero: it may be a negative one.
    T local[6];
    T* const l = n <= 6 ? local : work;
    const T zero = !pivoting && n <= 6 ? -T(0) : T(0);
#pragma GCC unroll 8
    for (int j = n - 2; j >= 0; j--) {
        T* const x = a + j * lda;
#pragma GCC unroll 8
        for (int i = j + 1; i < n; i++) l[i] = x[i], x[i] = zero;
#pragma GCC unroll 8
        for (int k = j + 1; k < n; k++) add_multiple<N, 1>(n, x, -l[k], a + k * lda);
    }

#pragma GCC unroll 8
    for (int j = n - 2; pivoting && j >= 0; j--) {
        const int p = ipiv[j] - 1;
        // Registers have no index: a constant order asks each column.
#pragma GCC unroll 8
        for (int c = N > 0 ? j + 1 : p; c < (N > 0 ? N : p + 1); c++)
            if (c == p && p != j) {
#pragma GCC unroll 8
                for (int i = 0; i < n; i++) std::swap(a[i + j * lda], a[i + c * lda]);
            }
    }
    return 0;
}

template <bool pivoting, class T>
ZQR_INLINE void invert_or_query(int n, T* a, int lda, const int* ipiv, T* work, int lwork, int* info)
{
    if (lwork != -1 && n)
        *info = with_order<T, 6>(n, [=]<int N>() {
            if constexpr (N == 0) return invert<pivoting, 0>(n, a, lda, ipiv, work);
            else return in_registers<N>(a, lda, [=](T* local) { return invert<pivoting, N>(N, local, N, ipiv, work); });
        });
    work[0] = T(Real<T>(std::max(n, 1)));
}

template <class T>
void getri(const int* n, T* a, const int* lda, const int* ipiv, T* work, const int* lwork, int* info)
{
    invert_or_query<true>(*n, a, *lda, ipiv, work, *lwork, info);
}

template <class T> void getrinp(const int* n, T* a, const int* lda, T* work, const int* lwork, int* info)
{
    invert_or_query<false>(*n, a, *lda, nullptr, work, *lwork, info);
}

#define EXPORT(p, T)                                           \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##getri_small, getri<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##getrinp_small, getrinp<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::lapack
