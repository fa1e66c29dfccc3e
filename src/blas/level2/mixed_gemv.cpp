// y := alpha op(A) x + beta y with real A and everything else complex: two real products, or for small matrices and
// without work memory one pass over A.
#include "common/memory.h"
#include "blas/level2/sweep.h"
#include <zqr/blas.h>

namespace zqr::blas {
namespace {

// The parts of alpha x, each in a vector of its own.
template <class T> void copyx(const int* n, const Cx<T>* x, const int* inc, T* re, T* im, const Cx<T>* factor)
{
    const int count = *n, incx = *inc;
    const Cx<T> alpha = *factor;
    x = start(x, count, incx);
    // A factor of 1 copies without multiplying, so infinite and NaN parts arrive unchanged.
    // split_parts relies on this to take y apart exactly.
    const bool plain = alpha == 1;
    for (int k = 0; k < count; k++) {
        const Cx<T> t = plain ? x[k * incx] : alpha * x[k * incx];
        re[k] = t.re, im[k] = t.im;
    }
}
template <class T> void split_parts(const int* n, const Cx<T>* y, const int* inc, T* re, T* im)
{
    const Cx<T> one = 1;
    copyx(n, y, inc, re, im, &one);
}
template <class T> void join_parts(const int* n, Cx<T>* y, const int* inc, const T* re, const T* im)
{
    const int count = *n, incy = *inc;
    // The increment must be the one given to split_parts, so that each element returns to its
    // place.
    y = start(y, count, incy);
    for (int k = 0; k < count; k++) y[k * incy] = {re[k], im[k]};
}

// ---- One pass over A

// Columns of real numbers among complex vectors: both parts are multiplied by the same number.
template <class T, int n> struct RealColumns : Columns<T, n> {
    using Vector = typename Pack<Cx<T>>::Vector;
    // A real number repeated over both parts of a complex one, so that a plain lane by lane
    // product scales real and imaginary part alike.
    struct Both { Vector a; };
    friend ZQR_INLINE Pack<Cx<T>> operator*(Both left, Pack<Cx<T>> b) { return {left.a * b.v}; }
    // Real numbers are their own conjugates; this lets the shared dot code be used unchanged.
    friend ZQR_INLINE Both conj(Both a, bool) { return a; }

    using Columns<T, n>::Columns;
    template <class At> ZQR_INLINE Both load(At row, int k) const
    {
        const T* a = this->at[k] + row.i;
        // A register holds one double complex number or two single ones, so single precision needs
        // two reals, each doubled. At::whole serves as index: 1 for a full register, giving a0 a0
        // a1 a1, and 0 for a single row, where a[1] may lie past the end and is not read.
        if constexpr (sizeof(T) == 8) return {Vector{a[0], a[0]}};
        else return {Vector{a[0], a[0], a[At::whole], a[At::whole]}};
    }
};

template <Orders orders, int... widths, class T, class Y>
ZQR_INLINE Y add_columns(int m, int n, Cx<T> alpha, Full<const T> a, const Cx<T>* x, int incx, int peel, Y y)
{
    const Pack<Cx<T>> factor = all(alpha);
    in_blocks<widths...>(0, n, [&](auto width, int j) {
        Pack<Cx<T>> t[width];
        set_factors(t, factor, x + j * incx, incx);
        add<orders>(m, peel, RealColumns<T, width>(a, j), t, y);
    });
    return y;
}

// Only adds: the beta argument is ignored, so the caller must have applied it. The vectors are
// expected as the BLAS interface passes them, since their first elements are found here.
template <class T>
void multiply(const char* trans, const int* rows, const int* columns, const Cx<T>* factor, const T* matrix,
    const int* lda, const Cx<T>* x, const int* incx, const Cx<T>*, Cx<T>* y, const int* incy)
{
    const int m = *rows, n = *columns, ix = *incx, iy = *incy;
    if (m < 1 || n < 1) return;
    const Cx<T> alpha = *factor;
    const Full<const T> a = {matrix, *lda};
    const bool plain = is(trans, 'N'), unit = ix == 1 && iy == 1;
    constexpr bool two_rows = sizeof(T) == 4;
    x = start(x, plain ? n : m, ix);
    y = start(y, plain ? m : n, iy);
    if (!plain) {
        in_blocks<4, 2, 1>(0, n, [&](auto width, int j) {
            const RealColumns<T, width> first(a, j), rest(a, j, 1);
            Pack<Cx<T>> s[width];
            // Row 0 is loaded as a single row and starts the sum; the sweep over rest then covers
            // rows 1 to m - 1.
            for (int k = 0; k < width; k++) s[k] = first.load(At<Cx<T>, false>{0}, k) * load1(x);
            dot(m - 1, unit ? peel(x + 1) : 0, rest, false, x + ix, ix, s);
            for (int k = 0; k < width; k++) y[(j + k) * iy] = y[(j + k) * iy] + alpha * s[k].first();
        });
    } else if (unit) {
        constexpr Orders orders = two_rows ? Orders("y0123+4567", "y01234567") : Orders("y0123+4567");
        add_columns<orders, 8, 4, 2, 1>(m, n, alpha, a, x, 1, peel(y), Rows<Cx<T>>{y, 1});
    } else if (iy != 0) {
        add_columns<left_to_right, 4, 1>(m, n, alpha, a, x, ix, 0, Rows<Cx<T>>{y, iy});
    } else {
        constexpr Orders orders = two_rows ? left_to_right : Orders("0123y");
        store1(y, add_columns<orders, 4, 1>(m, n, alpha, a, x, ix, 0, Total<Cx<T>>{load1(y)}).sum);
    }
}

// ---- Two products

template <class T, auto real_product>
void multiply_parts(const char* trans, const int* m, const int* n, const Cx<T>* alpha, const T* a, const int* lda,
    const Cx<T>* x, const int* incx, const Cx<T>* beta, Cx<T>* y, const int* incy)
{
    if (*m < 1 || *n < 1) return;
    const bool plain = is(trans, 'N');
    const int lenx = plain ? *n : *m, leny = plain ? *m : *n;
    // Beta is applied here once for both ways that follow; the real products get a beta of 1. y
    // itself is not moved, because split_parts, join_parts and multiply each look for its first
    // element themselves.
    scale(leny, *beta, start(y, leny, *incy), *incy);
    if (*alpha == 0) return;

    // With increment 0 the parts of y would lose all but the last sum.
    if (*m >= 4 && *n >= 4 && *incy != 0) {
        const char* const name = sizeof(T) == 8 ? "DZGEMV" : "SCGEMV";
        // If either piece of work memory cannot be had, control falls through to multiply below.
        // So far only beta has touched y, so nothing needs undoing.
        if (const Work<T> xs(2 * lenx, name); xs) {
            if (const Work<T> ys(2 * leny, name); ys) {
                const int unit = 1;
                const T one = 1;
                T *const x_re = xs, *const x_im = xs + lenx, *const y_re = ys, *const y_im = ys + leny;
                split_parts(&leny, y, incy, y_re, y_im);
                // Alpha goes into x, which lets the real products run with factor 1. As A is real,
                // the real part of alpha x affects only y_re and the imaginary part only y_im.
                // With lenx = 5, x_im begins at element 5 of xs.
                copyx(&lenx, x, incx, x_re, x_im, alpha);
                real_product(trans, m, n, &one, a, lda, x_re, &unit, &one, y_re, &unit);
                real_product(trans, m, n, &one, a, lda, x_im, &unit, &one, y_im, &unit);
                join_parts(&leny, y, incy, y_re, y_im);
                return;
            }
        }
    }
    multiply(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}
} // namespace

// The name ending in _pst gives direct access to the single pass, which leaves beta to its caller;
// the one without ending applies beta and chooses the way.
#define MIXED(l, T, real_product)                                                      \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemv, multiply_parts<T, real_product>)             \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemv_pst, multiply<T>)                             \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemv_copyx, copyx<T>)                              \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemv_copyy_fwd, split_parts<T>)                    \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemv_copyy_bwd, join_parts<T>)
MIXED(sc, float, zqr_blas_r7v_xsgemv)
MIXED(dz, double, zqr_blas_r7v_xdgemv)

} // namespace zqr::blas
