// Products with general matrices, in full and in band storage.
#include "member.h"
#include "sums.h"

namespace zqr::xblas {
namespace {

// op(A), with the lengths of its columns and of its rows.
struct General {
    // Describes op(A), not A. Transposing flips by_columns here and moves no element.
    Layout layout;
    int rows, columns;

    // An order that is neither rows nor columns is taken for a transposed matrix stored by columns.
    General(Lines line, Order order, int trans, int m, int n)
    {
        // Each trans other than blas_no_trans transposes, but only blas_conj_trans conjugates too.
        // As m and n are the lengths of A, they change places for op(A).
        const bool plain = trans == blas_no_trans && (order == by_rows || order == by_columns);
        rows = plain ? m : n;
        columns = plain ? n : m;
        // With by_rows, m 2, n 3 and a transposed A, op(A) has 3 rows and 2 columns and lies by
        // columns: its element (i, j) is at lda * j + i, where A(j, i) is stored.
        layout = general(line, (order == by_rows) != plain, trans == blas_conj_trans);
    }

    template <class A, class X> Product<A, X> with(const A* a, const X* x, int incx) const
    {
        // x has as many elements as op(A) has columns. With a negative incx the place of element 0
        // depends on that length, so passing n here would be wrong for a transposed A.
        return {layout, a, {x, columns, incx}, columns};
    }
};

// Reports the first wrong argument. An x in two parts moves those behind it by one position.
bool gemv_accepts(const Member& member, Order order, int m, int n, int lda, int incx, int incy, int parts)
{
    if (!member.known_precision()) return false;
    // An m of 0 goes on. Untransposed it leaves no row to write; transposed it gives n rows whose
    // sums have no terms.
    if (m < 0) return member.reject(3, m), false;
    if (n < 1) return member.reject(4, n), false;
    if (!incx) return member.reject(8 + parts, incx), false;
    if (!incy) return member.reject(11 + parts, incy), false;
    // trans plays no part here: lda spans a stored line of A, which has n elements by rows and m
    // by columns.
    if (lda < (order == by_rows ? n : m)) return member.reject(7, lda), false;
    return true;
}

// Where alpha and beta are 0, y becomes 0 whatever it held. An alpha of 1 multiplies a single x unless beta is 0.
template <class Y> Update<Y> gemv_update(Y alpha, Y beta, int parts)
{
    // second_alpha starts as alpha, so with an x in two parts both sums get the same factor.
    Update<Y> to{alpha, beta};
    // With an alpha of 0 neither A nor x is read, so a NaN in them does not reach y. If beta is 1
    // as well, y is still multiplied by 1 and written back.
    to.summed = alpha != 0;
    to.reads_y = beta != 0;
    to.times_one = parts == 1 && beta != 0;
    return to;
}

template <class Y, class A, class X>
void gemv(const Member& member, Order order, int trans, int m, int n, Scalar<Y> alpha, const A* a, int lda, const X* x,
          int incx, Scalar<Y> beta, Y* y, int incy)
{
    if (!gemv_accepts(member, order, m, n, lda, incx, incy, 1)) return;
    const General op(full(lda), order, trans, m, n);
    const auto to = gemv_update(value(alpha), value(beta), 1);
    update(member.prec, to, {y, op.rows, incy}, op.rows, op.with(a, x, incx));
}

template <class Y, class A, class X>
void gemv2(const Member& member, Order order, int trans, int m, int n, Scalar<Y> alpha, const A* a, int lda,
           const X* head_x, const X* tail_x, int incx, Scalar<Y> beta, Y* y, int incy)
{
    if (!gemv_accepts(member, order, m, n, lda, incx, incy, 2)) return;
    const General op(full(lda), order, trans, m, n);
    const auto to = gemv_update(value(alpha), value(beta), 2);
    // Both parts of x share op and incx. As joined stays false, alpha multiplies each sum before
    // the two are added.
    update(member.prec, to, {y, op.rows, incy}, op.rows, op.with(a, head_x, incx), op.with(a, tail_x, incx));
}

bool gbmv_accepts(const Member& member, Order order, int trans, int m, int n, int kl, int ku, int lda, int incx,
                  int incy, int parts)
{
    if (!member.known_precision()) return false;
    if (order != by_rows && order != by_columns) return member.reject(1, order), false;
    if (trans < blas_no_trans || trans > blas_conj_trans) return member.reject(2, trans), false;
    if (m < 0) return member.reject(3, m), false;
    if (n < 0) return member.reject(4, n), false;
    if (kl < 0 || kl >= m) return member.reject(5, kl), false;
    if (ku < 0 || ku >= n) return member.reject(6, ku), false;
    // A stored line needs kl + ku + 1 places: with kl 1 and ku 2 an lda of 3 is rejected and one
    // of 4 passes. The sum is formed in long long because two large ints could overflow.
    if ((long long)kl + ku >= lda) return member.reject(9, lda), false;
    if (!incx) return member.reject(10 + parts, incx), false;
    if (!incy) return member.reject(13 + parts, incy), false;
    return true;
}

General general_band(Order order, int trans, int m, int n, int kl, int ku, int lda)
{
    // Where the diagonal lies in a line depends on how A is stored, not on trans: ku places come
    // before it in a column, kl in a row. By columns with ku 2 and lda 4, A(1, 1) is at 2 + 3 * 1
    // + 1 = 6, place 2 of column 1.
    General op(band(lda, order == by_columns ? ku : kl), order, trans, m, n);
    // These limits are those of op(A), so transposing swaps them. They keep the sums from taking
    // places outside the band for elements.
    op.layout.before = trans == blas_no_trans ? kl : ku;
    op.layout.after = trans == blas_no_trans ? ku : kl;
    return op;
}

template <class Y, class A, class X>
void gbmv(const Member& member, Order order, int trans, int m, int n, int kl, int ku, Scalar<Y> alpha, const A* a,
          int lda, const X* x, int incx, Scalar<Y> beta, Y* y, int incy)
{
    if (!gbmv_accepts(member, order, trans, m, n, kl, ku, lda, incx, incy, 1)) return;
    // Unlike gemv this keeps the defaults of Update: A and x are read even if alpha is 0, and y
    // even if beta is 0, so a NaN in them still shows in the result.
    const Update<Y> to{value(alpha), value(beta)};
    // This comes after the checks, so wrong arguments are reported even where y would stay as it
    // is.
    if (to.leaves_y()) return;
    const General op = general_band(order, trans, m, n, kl, ku, lda);
    update(member.prec, to, {y, op.rows, incy}, op.rows, op.with(a, x, incx));
}

template <class Y, class A, class X>
void gbmv2(const Member& member, Order order, int trans, int m, int n, int kl, int ku, Scalar<Y> alpha, const A* a,
           int lda, const X* head_x, const X* tail_x, int incx, Scalar<Y> beta, Y* y, int incy)
{
    if (!gbmv_accepts(member, order, trans, m, n, kl, ku, lda, incx, incy, 2)) return;
    const Update<Y> to{value(alpha), value(beta)};
    if (to.leaves_y()) return;
    const General op = general_band(order, trans, m, n, kl, ku, lda);
    update(member.prec, to, {y, op.rows, incy}, op.rows, op.with(a, head_x, incx), op.with(a, tail_x, incx));
}

// y = alpha A x + beta B x. A factor of 1 does not multiply, and one of 0 leaves its matrix unread.
template <class Y, class A, class X>
void ge_sum_mv(const Member& named, Order order, int m, int n, Scalar<Y> alpha_at, const A* a, int lda, const X* x,
               int incx, Scalar<Y> beta_at, const A* b, int ldb, Y* y, int incy)
{
    const Member member = named.renamed();
    if (!member.known_precision()) return member.reject(14, member.prec);
    // An empty matrix returns before the order, the leading dimensions and the increments are
    // looked at, and y keeps its values.
    if (!m || !n) return;
    if (order != by_rows && order != by_columns) return member.reject(1, order);
    const int line = order == by_rows ? n : m;
    if (m < 0) return member.reject(2, m);
    if (n < 0) return member.reject(3, n);
    if (lda < line) return member.reject(6, lda);
    if (ldb < line) return member.reject(11, ldb);
    if (!incx) return member.reject(8, incx);
    if (!incy) return member.reject(13, incy);

    const Y alpha = value(alpha_at), beta = value(beta_at);
    const auto ax = General(full(lda), order, blas_no_trans, m, n).with(a, x, incx);
    const auto bx = General(full(ldb), order, blas_no_trans, m, n).with(b, x, incx);
    const auto form = [&](Y factor, Y second_factor, const auto&... products) {
        // The beta of this family travels as second_factor. The update's own beta is unused, since
        // reads_y is false and the old y is never read.
        Update<Y> to{factor, 0, second_factor};
        to.summed = factor != 0;
        to.times_one = to.reads_y = false;
        update(member.prec, to, {y, m, incy}, m, products...);
    };
    // If both factors are 0, the last branch runs with an alpha of 0: summed is then false, and y
    // is set to 0 without reading A, B or x.
    if (alpha != 0 && beta != 0) form(alpha, beta, ax, bx);
    else if (beta != 0) form(beta, 0, bx);
    else form(alpha, 0, ax);
}

// The entries without an order argument go through Columns, which puts in by_columns. Reported
// positions still count the order as argument 1.
ZQR_XBLAS_ALL(EXPORT, gemv, ordered)
ZQR_XBLAS_ALL(EXPORT, gemv2, ordered)
ZQR_XBLAS_ALL(EXPORT, gbmv, ordered)
ZQR_XBLAS_ALL(EXPORT, gbmv2, ordered)
ZQR_XBLAS_ALL(EXPORT, ge_sum_mv, ordered)

} // namespace
} // namespace zqr::xblas
