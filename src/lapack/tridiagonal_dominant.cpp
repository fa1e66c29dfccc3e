// Diagonally dominant tridiagonal systems, without row interchanges. Elimination starts at both ends, so that two
// chains of divisions run at the same time, and ends in the middle row n / 2:
//     A = L U M, with the multipliers of L before that row in dl and those of M, by columns, from it on.
// d holds the reciprocals of the pivots, du stays as it is.
#include "lapack/tridiagonal.h"

namespace zqr::lapack {
namespace {

template <std::floating_point R> ZQR_INLINE bool fails(R pivot) { return !(pivot < 0 || pivot > 0); }
template <class R> ZQR_INLINE bool fails(Cx<R> pivot)
{
    return pivot == Cx<R>(0) || pivot.re != pivot.re || pivot.im != pivot.im;
}

// Returns the number of the row whose pivot fails, or 0. With a right-hand side b, also solves L.
template <bool with_b, class T> ZQR_INLINE int factor(int n, T* dl, T* d, const T* du, T* b)
{
    const auto down = [=](int i) {
        if (fails(d[i])) return false;
        const T r = fast_quotient(T(1), d[i]);
        const T m = dl[i] = dl[i] * r;
        d[i] = r;
        d[i + 1] -= m * du[i];
        if (with_b) b[i + 1] -= m * b[i];
        return true;
    };
    const auto up = [=](int i) {
        if (fails(d[i])) return false;
        const T r = fast_quotient(T(1), d[i]);
        const T m = dl[i - 1] = dl[i - 1] * r;
        d[i] = r;
        d[i - 1] -= m * du[i - 1];
        return true;
    };
    int i = 0;
    for (; i < (n - 1) / 2; i++) {
        if (!down(i)) return i + 1;
        if (!up(n - 1 - i)) return n - i;
    }
    if (n % 2 == 0 && !down(i++)) return i;
    if (fails(d[i])) return i + 1;
    d[i] = fast_quotient(T(1), d[i]);
    return 0;
}

// U and M
template <int columns, class T> ZQR_INLINE void substitute(int n, const T* dl, const T* d, const T* du, T* x, int ldx)
{
    using Numbers = Row<T, columns>;
    (d[n - 1] * Numbers::load(x + n - 1, ldx)).store(x + n - 1, ldx);
    recur<columns, -1>(n - 2, n - 1, x, ldx, [=](int i, const Numbers& t, const Numbers& last) {
        return d[i] * (t - du[i] * last);
    });
    const int middle = n / 2;
    recur<columns, 1>(middle + 1, n - 1 - middle, x, ldx, [=](int i, const Numbers& t, const Numbers& last) {
        return t - dl[i - 1] * last;
    });
}

template <class T> void dttrfb(const int* n, T* dl, T* d, const T* du, int* info)
{
    *info = *n > 0 ? factor<false>(*n, dl, d, du, (T*)nullptr) : 0;
}

template <class T>
void dttrsb(const char* trans, const int* n, const int* nrhs, const T* dl, const T* d, const T* du, T* b,
            const int* ldb, int* info)
{
    *info = 0;
    if (*n <= 0) return;
    const int middle = *n / 2;
    if (is(trans, 'N'))
        by_columns(*nrhs, b, *ldb, [=, n = *n, ldb = *ldb]<int columns>(T* x) {
            using Numbers = Row<T, columns>;
            recur<columns, 1>(1, middle, x, ldb, [=](int i, const Numbers& t, const Numbers& last) {
                return t - dl[i - 1] * last;
            });
            substitute<columns>(n, dl, d, du, x, ldb);
        });
    else if (is(trans, 'T') || is(trans, 'C'))
        by_columns(*nrhs, b, *ldb, [=, n = *n, ldb = *ldb]<int columns>(T* x) {
            using Numbers = Row<T, columns>;
            const bool conjugate = is_complex<T> && is(trans, 'C');
            const auto factor = [=](T t) { return conjugate ? conj(t) : t; };
            const auto eliminate = [=](int i, const Numbers& t, const Numbers& last) {
                return t - factor(dl[i]) * last;
            };
            recur<columns, -1>(n - 2, n - 1 - middle, x, ldb, eliminate);
            (factor(d[0]) * Numbers::load(x, ldb)).store(x, ldb);
            recur<columns, 1>(1, n - 1, x, ldb, [=](int i, const Numbers& t, const Numbers& last) {
                return factor(d[i]) * (t - factor(du[i - 1]) * last);
            });
            recur<columns, -1>(middle - 1, middle, x, ldb, eliminate);
        });
}

template <class T>
void dtsvb(const int* n, const int* nrhs, T* dl, T* d, const T* du, T* b, const int* ldb, int* info)
{
    *info = 0;
    if (*n <= 0 || *nrhs == 0) return;
    if (*nrhs == 1) {
        *info = factor<true>(*n, dl, d, du, b);
        if (!*info) substitute<1>(*n, dl, d, du, b, *ldb);
    } else {
        *info = factor<false>(*n, dl, d, du, b);
        if (!*info) dttrsb("N", n, nrhs, dl, d, du, b, ldb, info);
    }
}

#define EXPORT(p, T)                                       \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##dttrfb, dttrfb<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_x##p##dttrsb, dttrsb<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##dtsvb, dtsvb<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::lapack
