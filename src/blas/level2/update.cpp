// Rank-1 and rank-2 updates.
#include "blas/level2/product.h"
#include <cmath>

namespace zqr::blas {
namespace {

// Calls step(at) for the rows of some columns; the next ones lie `next` after them. Short columns have their own loop:
// there even the question whether to fetch costs much.
template <class T, int n, class Step> ZQR_INLINE void each_row(int rows, T* const (&a)[n], int next, Step step)
{
    if (rows < long_column / (int)sizeof(T)) return sweep<T>(rows, 0, step);
    sweep<T>(rows, 0, [&](auto at) {
        fetch_ahead(at, rows, a, next);
        step(at);
    });
}

// a += x t for each of some columns with its own t
template <int columns, class T>
void update_columns(int rows, T* const* column, int next, const T* x, int incx, const Pack<T>* factor)
{
    T* a[columns];
    Pack<T> t[columns];
    for (int k = 0; k < columns; k++) a[k] = column[k], t[k] = factor[k];
    each_row(rows, a, next, [&](auto at) {
        const Pack<T> xi = load(at, x, incx);
        for (int k = 0; k < columns; k++) at.store(a[k], at.load(a[k]) + xi * t[k]);
    });
}

// Whether two terms are added to each other or one by one to A is part of each routine's rounding.
enum class Terms { joined, one_by_one };

// a += x t + y u
template <class T>
void update_column(int rows, T* column, int next, const T* x, int incx, Pack<T> t, const T* y, int incy, Pack<T> u,
    Terms terms)
{
    T* const a[] = {column};
    if (terms == Terms::joined) {
        each_row(rows, a, next, [&](auto at) {
            at.store(a[0], (keep(load(at, x, incx)) * t + keep(load(at, y, incy)) * u) + at.load(a[0]));
        });
    } else {
        each_row(rows, a, next, [&](auto at) {
            at.store(a[0], (at.load(a[0]) + keep(load(at, x, incx)) * t) + keep(load(at, y, incy)) * u);
        });
    }
}

// ---- General matrices

// A += alpha x y^T, or y^H
template <class T, bool conjugate>
void ger(const int* rows, const int* columns, const T* factor, const T* x, const int* incx, const T* y,
    const int* incy, T* a, const int* lda)
{
    const int m = *rows, n = *columns, ix = *incx, iy = *incy, ld = *lda;
    if (m < 1 || n < 1) return;
    const Pack<T> alpha = all(*factor);
    if (alpha.first() == 0) return;
    x = start(x, m, ix);
    y = start(y, n, iy);
    // Four columns share a pass, whichever take part.
    T* column[4];
    Pack<T> factors[4];
    int waiting = 0;
    for (int j = 0; j < n; j++) {
        if (y[j * iy] == 0) continue;
        const Pack<T> t = conj(all(y[j * iy]), conjugate) * alpha;
        // Only a factor that underflows in the strided complex update lets an infinite x through.
        if (t.first() == 0 && (!is_complex<T> || ix == 1)) continue;
        column[waiting] = a + j * ld;
        factors[waiting++] = t;
        if (waiting == 4) update_columns<4>(m, column, 4 * ld, x, ix, factors), waiting = 0;
    }
    for (int k = 0; k < waiting; k++) update_columns<1>(m, column + k, ld, x, ix, factors + k);
}

// y += alpha x, in extended precision until y is stored.
template <class T> void gerin(const int* count, const T* factor, const T* x, const int* incx, T* y, const int* incy)
{
    const int n = *count, ix = *incx, iy = *incy;
    const long double alpha = *factor;
    if (n < 1 || alpha == 0) return;
    x = start(x, n, ix);
    y = start(y, n, iy);
    for (int i = 0; i < n; i++) y[i * iy] = (T)(x[i * ix] * alpha + y[i * iy]);
}

// ---- Triangles: `outside` counts the rows that the columns have above (upper) or below their square.

struct Triangle {
    bool upper;
    int n, outside;

    // The diagonal's row in column j, and the other rows from .. to - 1.
    int diagonal(int j) const { return upper ? outside + j : j; }
    int from(int j) const { return upper ? 0 : j + 1; }
    int to(int j) const { return upper ? outside + j : n + outside; }
};

// A Hermitian diagonal is real.
template <class T> ZQR_INLINE T diagonal(T a) { return a; }
template <class T> ZQR_INLINE Cx<T> diagonal(Cx<T> a) { return {a.re, 0}; }

// Part by part, a times this is the conjugate of a times r.
template <class T> ZQR_INLINE Pack<T> mirror(Real<T> r)
{
    if constexpr (is_complex<T>) return all(T(r, -r));
    else return all(r);
}

// A += alpha x x^H
template <class T, class Column>
void rank_one(const Triangle& part, Real<T> alpha, const T* x, int incx, Column column)
{
    x = start(x, part.n + part.outside, incx);
    const Pack<T> factor = mirror<T>(alpha);
    for (int j = 0; j < part.n; j++) {
        const int d = part.diagonal(j), from = part.from(j);
        T* a = column(j);
        if (x[d * incx] == 0) {
            a[d] = diagonal(a[d]);
            continue;
        }
        const Pack<T> xj = all(x[d * incx]), t = {xj.v * factor.v};
        a[d] = diagonal((load1(a + d) + xj * t).first());
        if (is_complex<T> && incx == 1 && t.first() == 0) continue;
        a += from;
        update_columns<1>(part.to(j) - from, &a, column(j + 1) - column(j), x + from * incx, incx, &t);
    }
}

// A += alpha x y^H + conj(alpha) y x^H. `in_pairs` is for real numbers.
template <class T, class Column>
void rank_two(const Triangle& part, T alpha, const T* x, int incx, const T* y, int incy, Column column, bool in_pairs)
{
    x = start(x, part.n + part.outside, incx);
    y = start(y, part.n + part.outside, incy);
    const Pack<T> factor = all(alpha), conjugate = mirror<T>(1);
    const auto active = [&](int j) {
        const int d = part.diagonal(j);
        return !(x[d * incx] == 0 && y[d * incy] == 0);
    };
    using enum Terms;
    const auto update = [&](int j, Terms terms, Terms on_diagonal) {
        const int d = part.diagonal(j), from = part.from(j);
        T* a = column(j);
        if (!active(j)) {
            a[d] = diagonal(a[d]);
            return;
        }
        const Pack<T> xj = all(x[d * incx]), yj = all(y[d * incy]), own = load1(a + d);
        const Pack<T> t = conj(yj) * factor, u = {(xj * factor).v * conjugate.v};
        a[d] = diagonal((on_diagonal == joined ? (xj * t + yj * u) + own : (xj * t + own) + yj * u).first());
        update_column(part.to(j) - from, a + from, column(j + 1) - column(j), x + from * incx, incx, t,
            y + from * incy, incy, u, terms);
    };
    const bool unit = incx == 1 && incy == 1;
    if (!in_pairs || !unit) {
        const Terms terms = unit ? one_by_one : joined;
        for (int j = 0; j < part.n; j++) update(j, terms, is_complex<T> ? one_by_one : terms);
        return;
    }
    // The roundings of an update that takes two columns at a time, all but the one element that they don't share.
    int j = 0;
    for (; j + 1 < part.n; j += 2) {
        const Terms shared = active(j) && active(j + 1) ? joined : one_by_one;
        update(j, shared, part.upper ? shared : one_by_one);
        update(j + 1, shared, part.upper ? one_by_one : shared);
    }
    if (j == part.n) return;
    T& last = column(j)[part.diagonal(j)];
    const T own = last;
    update(j, one_by_one, one_by_one);
    if constexpr (!is_complex<T>) {
        // The last lower column takes both terms at once, unless their product leaves the range on its way.
        const T twice = 2 * x[j] * y[j];
        if (!part.upper && std::isnormal(twice)) last = twice * alpha + own;
    }
}

// ---- What callers pass

template <class T>
void syr_piece(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a, const int* lda,
    const int* outside)
{
    if (*n < 1 || *alpha == 0) return;
    rank_one<T>({is(uplo, 'U'), *n, *outside}, *alpha, x, *incx, Full<T>{a, *lda});
}
template <class T>
void syr(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a, const int* lda)
{
    const int none = 0;
    syr_piece(uplo, n, alpha, x, incx, a, lda, &none);
}
template <class T> void spr(const char* uplo, const int* n, const Real<T>* alpha, const T* x, const int* incx, T* a)
{
    if (*n < 1 || *alpha == 0) return;
    const bool upper = is(uplo, 'U');
    rank_one<T>({upper, *n, 0}, *alpha, x, *incx, Packed<T>{a, (unsigned)*n, upper});
}

template <class T>
void syr2_piece(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y,
    const int* incy, T* a, const int* lda, const int* outside)
{
    if (*n < 1 || *alpha == 0) return;
    rank_two<T>({is(uplo, 'U'), *n, *outside}, *alpha, x, *incx, y, *incy, Full<T>{a, *lda}, !is_complex<T>);
}
template <class T>
void syr2(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y, const int* incy,
    T* a, const int* lda)
{
    const int none = 0;
    syr2_piece(uplo, n, alpha, x, incx, y, incy, a, lda, &none);
}
template <class T>
void spr2(const char* uplo, const int* n, const T* alpha, const T* x, const int* incx, const T* y, const int* incy,
    T* a)
{
    if (*n < 1 || *alpha == 0) return;
    const bool upper = is(uplo, 'U');
    rank_two<T>({upper, *n, 0}, *alpha, x, *incx, y, *incy, Packed<T>{a, (unsigned)*n, upper}, false);
}
} // namespace

#define REAL(l, T)                                                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##ger, ger<T, false>)              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gerin, gerin<T>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr, syr<T>)                     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr_in_thread, syr_piece<T>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr2, syr2<T>)                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##syr2_in_thread, syr2_piece<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##spr, spr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##spr2, spr2<T>)
#define COMPLEX(l, T)                                                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##geru, ger<T, false>)             \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gerc, ger<T, true>)              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##her, syr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##her2, syr2<T>)                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hpr, spr<T>)                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hpr2, spr2<T>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
