// Norms of general, symmetric and Hermitian matrices. A NaN anywhere makes them NaN.
#include "blas/level1/level1.h"
#include "lapack/auxiliaries.h"
#include "common/division.h"
#include "zqr/blas.h"

namespace zqr::lapack {
namespace {

// The largest of some values, or a NaN among them.
template <class R> void take(R& largest, R value)
{
    if (value > largest || value != value) largest = value;
}

// ---- The largest absolute value

template <class R> struct Largest {
    Pack<R> most = {};
    decltype(most.v != most.v) nan = {};

    void take(int n, const R* x)
    {
        sweep<R>(n, 0, [&](auto at) {
            const Pack<R> a = blas::abs(at.load(x));
            most.v = a.v > most.v ? a.v : most.v;
            nan |= a.v != a.v;
        });
    }
    R result() const
    {
        R largest = 0;
        for (int k = 0; k < most.size; k++) lapack::take(largest, nan[k] ? R(NAN) : most.v[k]);
        return largest;
    }
};
// Squares tell which is the largest; one root is enough.
template <class R> struct Largest<Cx<R>> {
    Wider<R> most = 0;

    void take(int n, const Cx<R>* x)
    {
        for (int i = 0; i < n; i++) lapack::take(most, squared_modulus(x[i]));
    }
    R result() const { return std::sqrt(most); }
};

// ---- The root of the sum of squares

template <class T> struct SumOfSquares {
    Real<T> scale = 0, sum = 1;

    void add(int n, const T* x, int inc = 1)
    {
        Real<T> norm;
        if constexpr (std::is_same_v<T, float>) norm = zqr_blas_r7v_xsnrm2(&n, x, &inc);
        else if constexpr (std::is_same_v<T, double>) norm = zqr_blas_r7v_xdnrm2(&n, x, &inc);
        else if constexpr (sizeof(T) == 8) norm = zqr_blas_r7v_xscnrm2(&n, x, &inc);
        else norm = zqr_blas_r7v_xdznrm2(&n, x, &inc);
        add(norm);
    }
    void add(Real<T> x)
    {
        const int one = 1;
        if constexpr (sizeof x == 4) zqr_lapack_slassq(&one, &x, &one, &scale, &sum);
        else zqr_lapack_dlassq(&one, &x, &one, &scale, &sum);
    }
    Real<T> result() const { return scale * std::sqrt(sum); }
};

// ---- General matrices

template <class T> Real<T> sum_of_moduli(int n, const T* x)
{
    const int one = 1;
    if constexpr (std::is_same_v<T, float>) return zqr_blas_r7v_xsasum(&n, x, &one);
    else if constexpr (std::is_same_v<T, double>) return zqr_blas_r7v_xdasum(&n, x, &one);
    else {
        Real<T> sum = 0;
        for (int i = 0; i < n; i++) sum += modulus(x[i]);
        return sum;
    }
}

template <class T>
Real<T> norm(const char* which, const int* rows, const int* columns, const T* a, const int* lda, Real<T>* work)
{
    const int m = *rows, n = *columns, ld = *lda;
    if (std::min(m, n) == 0) return 0;
    const auto each_column = [=](auto step) { for (int j = 0; j < n; j++) step(a + j * ld); };
    Real<T> largest = 0;
    if (is(which, 'M')) {
        Largest<T> all;
        each_column([&](const T* column) { all.take(m, column); });
        return all.result();
    }
    if (is(which, 'O') || *which == '1') {
        each_column([&](const T* column) { take(largest, sum_of_moduli(m, column)); });
        return largest;
    }
    if (is(which, 'I')) {
        std::fill(work, work + std::max(m, 0), 0);
        each_column([=](const T* column) { for (int i = 0; i < m; i++) work[i] += modulus(column[i]); });
        for (int i = 0; i < m; i++) take(largest, work[i]);
        return largest;
    }
    if (is(which, 'F') || is(which, 'E')) {
        SumOfSquares<T> all;
        each_column([&](const T* column) { all.add(m, column); });
        return all.result();
    }
    return 0;
}

// ---- Matrices of which one triangle is stored

template <class T, bool hermitian>
Real<T> triangle_norm(const char* which, const char* uplo, const int* order, const T* a, const int* lda, Real<T>* work)
{
    const int n = *order, ld = *lda;
    if (n == 0) return 0;
    const bool upper = is(uplo, 'U');
    // With the rows from .. to - 1 that a column has beside its diagonal
    const auto each_column = [=](auto step) {
        for (int j = 0; j < n; j++) upper ? step(j, 0, j) : step(j, j + 1, n);
    };
    const auto diagonal = [=](int j) {
        if constexpr (hermitian) return std::abs(a[j + j * ld].re);
        else return modulus(a[j + j * ld]);
    };
    Real<T> largest = 0;
    if (is(which, 'M')) {
        Largest<T> all;
        each_column([&](int j, int from, int to) {
            all.take(to - from, a + from + j * ld);
            take(largest, diagonal(j));
        });
        take(largest, all.result());
        return largest;
    }
    if (is(which, 'O') || is(which, 'I') || *which == '1') {
        std::fill(work, work + std::max(n, 0), 0);
        each_column([&](int j, int from, int to) {
            Real<T> sum = upper ? 0 : diagonal(j) + work[j];
            for (int i = from; i < to; i++) {
                const Real<T> t = modulus(a[i + j * ld]);
                sum += t;
                work[i] += t;
            }
            work[j] = upper ? sum + diagonal(j) : sum;
        });
        for (int j = 0; j < n; j++) take(largest, work[j]);
        return largest;
    }
    if (is(which, 'F') || is(which, 'E')) {
        SumOfSquares<T> all;
        each_column([&](int j, int from, int to) { all.add(to - from, a + from + j * ld); });
        all.sum *= 2;
        if constexpr (hermitian) for (int j = 0; j < n; j++) all.add(a[j + j * ld].re);
        else all.add(n, a, ld + 1);
        return all.result();
    }
    return 0;
}

} // namespace

#define GENERAL(l, T)                                         \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lange, norm<T>)     \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lansy, triangle_norm<T, false>)
#define HERMITIAN(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##l##lanhe, triangle_norm<T, true>)
ZQR_SDCZ(GENERAL) ZQR_CZ(HERMITIAN)

} // namespace zqr::lapack
