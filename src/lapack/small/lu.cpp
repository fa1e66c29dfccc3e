// LU factorization of small general matrices, with and without row interchanges.
#include "common/division.h"
#include "lapack/small/order.h"
#include <algorithm>
#include <limits>

namespace zqr::lapack {
namespace {

// N is the order of a square matrix where it is a constant, else 0.

// Brings the largest element of column j, from row j on, to the diagonal. Returns the row it came from.
template <int N, class T> ZQR_INLINE int interchange(int j, int m, int n, T* a, int lda)
{
    const T* const column = a + j * lda;
    int p = j;
    auto largest = magnitude(column[j]);
#pragma GCC unroll 8
    for (int i = j + 1; i < m; i++)
        if (const auto next = magnitude(column[i]); next > largest) largest = next, p = i;  // a NaN never wins
    // Registers have no index: a constant order asks each row.
#pragma GCC unroll 8
    for (int i = N > 0 ? j + 1 : p; i < (N > 0 ? N : p + 1); i++)
        if (i == p && p != j) {
#pragma GCC unroll 8
            for (int c = 0; c < n; c++) std::swap(a[j + c * lda], a[p + c * lda]);
        }
    return p;
}

// Column j below its pivot becomes that of L.
template <bool pivoting, int N, class T> ZQR_INLINE void divide(int j, int m, T* l)
{
    const T pivot = l[j];
    // The orders without a general loop take a true quotient for the single multiplier of the last step.
    const bool by_reciprocal = pivoting && !(N >= 2 && N <= 4 && j == N - 2);
    if (by_reciprocal && magnitude(pivot) > std::numeric_limits<Real<T>>::min()) {
        const T r = fast_quotient(T(1), pivot);
#pragma GCC unroll 8
        for (int i = j + 1; i < m; i++) l[i] = l[i] * r;
    } else {
#pragma GCC unroll 8
        for (int i = j + 1; i < m; i++) l[i] = pivoting ? fast_quotient(l[i], pivot) : scaled_quotient(l[i], pivot);
    }
}

// Returns the number of the first step with a zero pivot, or 0. Such a step subtracts its column undivided.
template <bool pivoting, int N, class T> ZQR_INLINE int eliminate(int m, int n, T* a, int lda, int* ipiv)
{
    int first_zero = 0;
    const int steps = m < n ? m : n;
#pragma GCC unroll 8
    for (int j = 0; j < steps; j++) {
        if (pivoting) ipiv[j] = interchange<N>(j, m, n, a, lda) + 1;
        T* const l = a + j * lda;
        if (!(l[j] == 0)) divide<pivoting, N>(j, m, l);
        else {
            if (!first_zero) first_zero = j + 1;
            if (!pivoting && m == 2 && n == 2) break;
        }
#pragma GCC unroll 8
        for (int c = j + 1; c < n; c++) {
            T* const x = a + c * lda;
            const T u = x[j];
            if constexpr (!pivoting && is_complex<T>)
                if (m == n && n <= 5) {  // these orders round after each real product
                    for (int i = j + 1; i < m; i++)
                        x[i] = {x[i].re - l[i].re * u.re + l[i].im * u.im, x[i].im - l[i].re * u.im - l[i].im * u.re};
                    continue;
                }
            add_multiple<N, -1>(m - j - 1, x + j + 1, u, l + j + 1);
        }
    }
    return first_zero;
}

template <bool pivoting, class T> ZQR_INLINE int factor(int m, int n, T* a, int lda, int* ipiv)
{
    return with_order<T, 5>(m == n ? n : 0, [=]<int N>() {
        if constexpr (N == 0) return eliminate<pivoting, 0>(m, n, a, lda, ipiv);
        else return in_registers<N>(a, lda, [=](T* local) { return eliminate<pivoting, N>(N, N, local, N, ipiv); });
    });
}

template <class T> void getrf(const int* m, const int* n, T* a, const int* lda, int* ipiv, int* info)
{
    *info = factor<true>(*m, *n, a, *lda, ipiv);
}

template <class T> void getrfnp(const int* m, const int* n, T* a, const int* lda, int* info)
{
    *info = factor<false>(*m, *n, a, *lda, nullptr);
}

#define EXPORT(p, T)                                           \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##getrf_small, getrf<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##getrfnp_small, getrfnp<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::lapack
