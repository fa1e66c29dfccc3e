// Products with triangles, in place: rows are written in an order in which no later sum needs what they replace.
#include "sums.h"
#include "triangle.h"

namespace zqr::xblas {
namespace {

template <class X, class T, class>
void trmv(const Member& member, Order order, int uplo, int trans, int diag, int n, Scalar<X> alpha, const T* t, int ldt,
          X* x, int incx)
{
    if (!member.known_precision()) return;
    // The order of the tests decides what is reported: n -1 with ldt -5 gives 0, 0 because ldt < n
    // comes first, while n 0 with ldt 1 gets as far as argument 4.
    if (!knows_triangle(order, uplo, trans, diag) || ldt < n || !incx) return member.reject(0, 0);
    if (n < 1) return member.reject(4, n);
    const bool transposed = trans != blas_no_trans, upper = is_upper(uplo, transposed);
    Layout layout = triangular(full(ldt), order, uplo, transposed, trans == blas_conj_trans);
    layout.backward = upper;
    if (diag == blas_unit_diag) layout.diagonal = Diagonal::unit;
    Update<X> to{value(alpha), 0};
    to.summed = to.alpha != 0;
    to.times_one = to.reads_y = false;
    // Row i of a lower triangle sums x[0] to x[i], so the last row has to be written first. With n
    // 3, x[2] can be replaced at once, as rows 0 and 1 don't read it. An upper triangle runs the
    // other way.
    to.upward = !upper;
    update(member.prec, to, {x, n, incx}, n, Product<T, X>{layout, t, {x, n, incx}, n});
}

template <class X, class T, class>
void tpmv(const Member& member, Order order, int uplo, int trans, int diag, int n, Scalar<X> alpha, const T* tp, X* x,
          int incx)
{
    // An n below 1 returns before order and uplo are looked at, so bad codes go unreported then,
    // whereas trmv rejects such an n.
    if (!member.known_precision() || n < 1 || !accepts(member, order, uplo)) return;
    if (!incx) return member.reject(9, incx);
    const bool transposed = trans != blas_no_trans, upper = is_upper(uplo, transposed);
    const Lines lines = packed(n, upper_by_columns(order, uplo));
    Layout layout = triangular(lines, order, uplo, transposed, trans == blas_conj_trans);
    layout.backward = upper == layout.above.by_columns;
    if (diag == blas_unit_diag) layout.diagonal = Diagonal::one;
    Update<X> to{value(alpha), 0};
    to.reads_y = false;
    to.upward = !upper;
    update(member.prec, to, {x, n, incx}, n, Product<T, X>{layout, tp, {x, n, incx}, n});
}

ZQR_XBLAS_ALL_TWO(EXPORT, trmv, ordered)
ZQR_XBLAS_ALL_TWO(EXPORT, tpmv, ordered)

} // namespace
} // namespace zqr::xblas
