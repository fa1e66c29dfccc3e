// Sums and combinations of vectors.
#include "member.h"
#include "sums.h"

namespace zqr::xblas {
namespace {

// Forms r = alpha (x, y) + beta r, with x conjugated only if conj_x is blas_conj.
template <class R, class X, class Y>
void dot(const Member& member, int conj_x, int n, Scalar<R> alpha_at, const X* x, int incx, Scalar<R> beta_at,
         const Y* y, int incy, R* r)
{
    if (!member.known_precision()) return;
    if (n < 0) return member.reject(2, n);
    if (!incx) return member.reject(5, incx);
    if (!incy) return member.reject(8, incy);
    // r is read even if beta is 0 and is then multiplied by 0, so a NaN in it remains.
    const R alpha = value(alpha_at), beta = value(beta_at), old = *r;
    // Returns only where r would keep its value. With another beta an empty sum counts as 0 and r
    // is still scaled.
    if (beta == 1 && (!n || alpha == 0)) return;
    // With n 4 and incx -2, from_x[0] is x[6] and from_x[3] is x[0].
    const Vector<const X> from_x(x, n, incx);
    const Vector<const Y> from_y(y, n, incy);
    with_precision<R>(member.prec, [&](auto s) {
        using S = decltype(s);
        Sum<S, X, Y> sum{};
        for (int i = 0; i < n; i++) sum = sum + times<S>(conj_x == blas_conj ? conj(from_x[i]) : from_x[i], from_y[i]);
        *r = rounded<R>(times<S>(sum, alpha) + times<S>(old, beta));
    });
}

// Sums of floats are never formed in single precision.
template <class X, class, class>
void sum(const Member& member, int n, const X* x, int incx, X* result)
{
    if (!member.known_precision()) return;
    if (n < 0) return member.reject(1, n);
    if (!incx) return member.reject(3, incx);
    const Vector<const X> from(x, n, incx);
    // Single precision is raised to double and the higher ones stay, which relies on the order of
    // the precision constants. An n of 0 stores 0.
    with_precision<X>(std::max<int>(member.prec, blas_prec_double), [&](auto s) {
        using S = decltype(s);
        Sum<S, X, X> sum{};
        for (int i = 0; i < n; i++) sum = sum + term<S>(from[i]);
        *result = rounded<X>(sum);
    });
}

// Element i of x and y is read before w[i] is written, so w may be y itself with the same
// increment, as axpby has it. Both products are formed even for factors of 0 or 1.
template <class W, class X, class Y>
void combine(int prec, int n, W alpha, Vector<const X> x, W beta, Vector<const Y> y, Vector<W> w)
{
    with_precision<W>(prec, [&](auto s) {
        using S = decltype(s);
        for (int i = 0; i < n; i++) w[i] = rounded<W>(times<S>(y[i], beta) + times<S>(x[i], alpha));
    });
}

// The third type is unused, but EXPORT names three for each family.
template <class Y, class X, class>
void axpby(const Member& member, int n, Scalar<Y> alpha_at, const X* x, int incx, Scalar<Y> beta_at, Y* y, int incy)
{
    if (!member.known_precision()) return;
    if (!incx) return member.reject(4, incx);
    if (!incy) return member.reject(7, incy);
    // The increments are checked first, so a zero one is reported even for empty vectors.
    if (n <= 0) return;
    const Y alpha = value(alpha_at), beta = value(beta_at);
    if (alpha == 0 && beta == 1) return;
    combine<Y, X, Y>(member.prec, n, alpha, {x, n, incx}, beta, {y, n, incy}, {y, n, incy});
}

template <class W, class X, class Y>
void waxpby(const Member& member, int n, Scalar<W> alpha, const X* x, int incx, Scalar<W> beta, const Y* y, int incy,
            W* w, int incw)
{
    if (!member.known_precision()) return;
    if (!incx) return member.reject(4, incx);
    if (!incy) return member.reject(7, incy);
    if (!incw) return member.reject(9, incw);
    // There is no early return for an alpha of 0 and a beta of 1, because w must still receive y.
    if (n > 0) combine<W, X, Y>(member.prec, n, value(alpha), {x, n, incx}, value(beta), {y, n, incy}, {w, n, incw});
}

ZQR_XBLAS_ALL(EXPORT, dot, unordered)
ZQR_XBLAS_ALL_SAME(EXPORT, sum, unordered)
ZQR_XBLAS_ALL_TWO(EXPORT, axpby, unordered)
ZQR_XBLAS_ALL(EXPORT, waxpby, unordered)

} // namespace
} // namespace zqr::xblas
