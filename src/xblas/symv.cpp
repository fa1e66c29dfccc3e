// Products with symmetric and Hermitian matrices in full, packed and band storage.
#include "sums.h"
#include "triangle.h"

namespace zqr::xblas {
namespace {

// Describes a whole matrix of which one triangle is stored.
Layout triangle(Lines line, bool by_columns, int uplo, bool hermitian)
{
    Layout a = symmetric(line, by_columns);
    if (hermitian) {  // the side that is not stored is the conjugate of the other one
        // With blas_lower, element (0, 2) is read from the place of (2, 0) and conjugated. Any
        // other uplo is taken for the upper triangle.
        a.above.conjugated = uplo == blas_lower;
        a.below.conjugated = uplo != blas_lower;
        // The diagonal is thereby handled apart from both sides, so neither conjugation applies to
        // it.
        a.diagonal = Diagonal::real;
    }
    return a;
}

// For this pair of types alone the products of a real diagonal are rounded.
template <class A, class X> Layout full_triangle(Order order, int uplo, int lda, bool hermitian)
{
    Layout a = triangle(full(lda), upper_by_columns(order, uplo), uplo, hermitian);
    // Packed and band storage call triangle directly and keep Diagonal::real for this pair too.
    if (hermitian && std::is_same_v<A, Cx<double>> && std::is_same_v<X, Cx<float>>) a.diagonal = Diagonal::real_rounded;
    return a;
}

// Serves symv and, with hermitian set, hemv. The two differ in which arguments they check and
// under which name they report, so a change to the checks has to keep both paths.
template <class Y, class A, class X, bool hermitian = false>
void symv(const Member& named, Order order, int uplo, int n, Scalar<Y> alpha, const A* a, int lda, const X* x, int incx,
          Scalar<Y> beta, Y* y, int incy)
{
    const Member member = hermitian ? named.renamed() : named;
    // The symmetric form returns silently, the Hermitian one reports argument 12. void() gives
    // both arms of the conditional the same type.
    if (!member.known_precision()) return hermitian ? member.reject(12, member.prec) : void();
    if (n < 1) return;
    // With a beta of 0, y is still multiplied by 0 unless alpha is 1: a NaN in y survives an alpha
    // of 2 but not one of 1.
    const auto to = usual_update(value(alpha), value(beta), ZeroBeta::multiplies);
    // This comes before the remaining checks, so with alpha 0 and beta 1 wrong increments or a
    // short lda go unreported.
    if (to.leaves_y()) return;
    if (hermitian && !accepts(member, order, uplo)) return;
    if (lda < n) return member.reject(3, n);
    if (!incx) return member.reject(8, incx);
    if (!incy) return member.reject(11, incy);
    update(member.prec, to, {y, n, incy}, n,
           Product<A, X>{full_triangle<A, X>(order, uplo, lda, hermitian), a, {x, n, incx}, n});
}

// Forms y = alpha (A head_x + A tail_x) + beta y.
template <class Y, class A, class X, bool hermitian = false>
void symv2(const Member& member, Order order, int uplo, int n, Scalar<Y> alpha, const A* a, int lda, const X* head_x,
           const X* tail_x, int incx, Scalar<Y> beta, Y* y, int incy)
{
    if (!member.known_precision()) return;
    if (n < 1) return;
    Update<Y> to{value(alpha), value(beta)};
    // The two sums are added first and multiplied by alpha once, unlike in gemv2, where each is
    // multiplied by itself.
    to.joined = true;
    if (to.leaves_y()) return;
    if (lda < n) return member.reject(6, n);
    if (!incx) return member.reject(9, incx);
    if (!incy) return member.reject(12, incy);
    const Layout layout = full_triangle<A, X>(order, uplo, lda, hermitian);
    update(member.prec, to, {y, n, incy}, n, Product<A, X>{layout, a, {head_x, n, incx}, n},
           Product<A, X>{layout, a, {tail_x, n, incx}, n});
}

template <class Y, class A, class X, bool hermitian = false>
void spmv(const Member& member, Order order, int uplo, int n, Scalar<Y> alpha, const A* ap, const X* x, int incx,
          Scalar<Y> beta, Y* y, int incy)
{
    if (!member.known_precision() || n < 1) return;
    // Here a beta of 0 drops the old y whenever alpha is not 0; if both are 0, y is multiplied by
    // 0.
    const auto to = usual_update(value(alpha), value(beta), ZeroBeta::clears);
    if (to.leaves_y() || !accepts(member, order, uplo)) return;
    if (!incx) return member.reject(7, incx);
    if (!incy) return member.reject(10, incy);
    const bool by_columns = upper_by_columns(order, uplo);
    update(member.prec, to, {y, n, incy}, n,
           Product<A, X>{triangle(packed(n, by_columns), by_columns, uplo, hermitian), ap, {x, n, incx}, n});
}

template <class Y, class A, class X, bool hermitian = false>
void sbmv(const Member& named, Order order, int uplo, int n, int k, Scalar<Y> alpha, const A* a, int lda, const X* x,
          int incx, Scalar<Y> beta, Y* y, int incy)
{
    const Member member = hermitian ? named.renamed() : named;
    if (!member.known_precision()) return member.reject(13, member.prec);
    if (n < 1) return;
    const auto to = usual_update(value(alpha), value(beta), hermitian ? ZeroBeta::multiplies : ZeroBeta::clears);
    if (to.leaves_y() || !accepts(member, order, uplo)) return;
    if (k < 0 || k > n) return member.reject(4, k);
    // A line holds the diagonal and k more elements, so lda must be at least k + 1.
    if (lda <= k) return member.reject(7, lda);
    if (!incx) return member.reject(9, incx);
    if (!incy) return member.reject(12, incy);
    const bool by_columns = upper_by_columns(order, uplo);
    Layout layout = triangle(band(lda, by_columns ? k : 0), by_columns, uplo, hermitian);
    // Both limits are k although one side alone is stored, since the mirrored side is just as
    // wide.
    layout.before = layout.after = k;
    update(member.prec, to, {y, n, incy}, n, Product<A, X>{layout, a, {x, n, incx}, n});
}

// EXPORT fills in three types and nothing else, so these names set hermitian beforehand.
template <class Y, class A, class X> constexpr auto hemv = symv<Y, A, X, true>;
template <class Y, class A, class X> constexpr auto hemv2 = symv2<Y, A, X, true>;
template <class Y, class A, class X> constexpr auto hpmv = spmv<Y, A, X, true>;
template <class Y, class A, class X> constexpr auto hbmv = sbmv<Y, A, X, true>;

ZQR_XBLAS_ALL(EXPORT, symv, ordered)
ZQR_XBLAS_ALL(EXPORT, symv2, ordered)
ZQR_XBLAS_ALL(EXPORT, spmv, ordered)
ZQR_XBLAS_ALL(EXPORT, sbmv, ordered)
ZQR_XBLAS_HERMITIAN(EXPORT, hemv, ordered)
ZQR_XBLAS_HERMITIAN(EXPORT, hemv2, ordered)
ZQR_XBLAS_HERMITIAN(EXPORT, hpmv, ordered)
ZQR_XBLAS_HERMITIAN(EXPORT, hbmv, ordered)

} // namespace
} // namespace zqr::xblas
