// Solves with compressed rows: single rows of triangles, and symmetric Gauss-Seidel steps.
#include "common/division.h"
#include "sparse/common.h"
#include <algorithm>

namespace zqr::sparse {
namespace {

// ---- x_i = (alpha b_i - the other entries of the row times x) / its diagonal

template <class T>
T diagonal_at(int place, int i, const T* values, const int* columns, int base)
{
    return columns[place - base] == i + base ? values[place - base] : T(0);
}

// `diagonals` says where the diagonal of each row is, or would be.
template <class T>
int solve_lower(int unit, int step, T alpha, const T* values, const int* columns, const int* starts, const int* order,
                const int* diagonals, const T* b, T* x, int base)
{
    const int i = order[step], place = diagonals[i];
    T t = alpha * b[i];
    for (int p = starts[i] - base; p < place - base; p++) t -= values[p] * x[columns[p] - base];
    x[i] = fast_quotient(t, unit ? T(1) : diagonal_at(place, i, values, columns, base));
    return SPARSE_SUCCESS;
}
template <class T>
int solve_upper(int unit, int step, T alpha, const T* values, const int* columns, const int* ends, const int* order,
                const int* diagonals, const T* b, T* x, int base)
{
    const int i = order[step], place = diagonals[i] - base, end = ends[i] - base;
    // Without a diagonal, the next row may have an entry of the same column at this place.
    const bool stored = place < end && columns[place] == i + base;
    T t = alpha * b[i];
    for (int p = place + stored; p < end; p++) t -= values[p] * x[columns[p] - base];
    x[i] = fast_quotient(t, unit ? T(1) : stored ? values[place] : T(0));
    return SPARSE_SUCCESS;
}
template <class T, bool conjugated>
int solve_diagonal(int unit, int i, T alpha, const T* values, const int* columns, const int*, const int* diagonals,
                   const T* b, T* x, int base)
{
    const T d = unit ? T(1) : diagonal_at(diagonals[i], i, values, columns, base);
    x[i] = fast_quotient(alpha * b[i], conjugated ? conj(d) : d);
    return SPARSE_SUCCESS;
}

// ---- Gauss-Seidel

// One triangle of a symmetric matrix, without its diagonal; its transpose is the other one.
template <class T> struct Triangle {
    int n, base;
    const T* values;
    const int *starts, *ends, *columns;
    bool lower;

    template <class F> ZQR_INLINE void each(int i, F f) const
    {
        for (int p = starts[i] - base; p < ends[i] - base; p++) {
            const int c = columns[p] - base;
            if (lower ? c < i : c > i) f(c, values[p]);
        }
    }

    // Sums of a row stay in a register: the compiler can't know that no entry names their own place.
    ZQR_INLINE T product(int i, const T* x) const
    {
        T sum = T(0);
        each(i, [&](int c, T v) ZQR_LAMBDA { sum += v * x[c]; });
        return sum;
    }
    ZQR_INLINE T rest_of(int i, const T* x) const
    {
        T rest = x[i];
        each(i, [&](int c, T v) ZQR_LAMBDA { rest -= v * x[c]; });
        return rest;
    }

    // b - A x, or b - A^T x, over x
    void subtract(bool transposed, const T* b, T* x, T* work) const
    {
        std::fill_n(work, n, T(0));
        for (int i = 0; i < n; i++)
            if (transposed) each(i, [=, t = x[i]](int c, T v) ZQR_LAMBDA { work[c] += t * v; });
            else work[i] = product(i, x);
        for (int i = 0; i < n; i++) x[i] = b[i] - work[i];
    }

    // x = (A + D)^-1 x, or (A^T + D)^-1 x
    void solve(bool transposed, const T* diagonal, T* x) const
    {
        for (int step = 0; step < n; step++) {
            const int i = lower != transposed ? step : n - 1 - step;
            const T t = x[i] = fast_quotient(transposed ? x[i] : rest_of(i, x), diagonal[i]);
            if (transposed) each(i, [=](int c, T v) ZQR_LAMBDA { x[c] -= t * v; });
        }
    }
};

// From alpha x, a forward and a backward sweep for A x = b; then y = A x, unless it is null.
template <class T>
int sweep_multiply(int n, const T* values, const int* starts, const int* ends, const int* columns, T alpha, const T* b,
                   T* x, T* y, int, int fill)
{
    const Triangle<T> a = {n, starts[0], values, starts, ends, columns, fill == SPARSE_LOWER};
    const auto work = allocate<T>(std::max(n, 0)), diagonal = allocate<T>(std::max(n, 0));
    if (!work || !diagonal) return SPARSE_NO_MEMORY;
    for (int i = 0; i < n; i++) {
        bool found = false;
        for (int p = starts[i] - a.base; p < ends[i] - a.base; p++)
            if (columns[p] - a.base == i) diagonal[i] = values[p], found = true;
        x[i] = alpha * x[i];
        if (!found) return SPARSE_INVALID_VALUE;
    }
    // Forward with the lower triangle, whichever of the two is stored; then backward with the upper one.
    for (bool transposed : {!a.lower, a.lower}) {
        a.subtract(!transposed, b, x, work.get());
        a.solve(transposed, diagonal.get(), x);
    }
    if (!y) return SPARSE_SUCCESS;
    std::fill_n(y, std::max(n, 0), T(0));
    for (int i = 0; i < n; i++) {
        a.each(i, [=](int c, T v) ZQR_LAMBDA {
            y[i] += x[c] * v;
            y[c] += x[i] * v;
        });
        y[i] += diagonal[i] * x[i];
    }
    return SPARSE_SUCCESS;
}
template <class T>
int sweep(int n, const T* values, const int* starts, const int* ends, const int* columns, T alpha, const T* b, T* x,
          int unused, int fill)
{
    return sweep_multiply<T>(n, values, starts, ends, columns, alpha, b, x, nullptr, unused, fill);
}

} // namespace

#define SOLVES(l, T)                                                                                \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ntl_sv_ker_i4_r7v, solve_lower<T>)                           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ntu_sv_ker_i4_r7v, solve_upper<T>)                           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ntd_sv_ker_i4_r7v, solve_diagonal<T, false>)                 \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ctd_sv_ker_i4_r7v, solve_diagonal<T, true>)                  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_symgs_def_i4_r7v, sweep<T>)                             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr__g_n_symgs_mv_def_i4_r7v, sweep_multiply<T>)
ZQR_SDCZ(SOLVES)

} // namespace zqr::sparse
