// Products of matrices, column by column.
#include "sums.h"
#include "triangle.h"

namespace zqr::xblas {
namespace {

// Element (i, j) lies at p[i * down + j * right].
template <class T> struct Matrix {
    T* p;
    int down, right;
    Matrix(T* p, int ld, bool by_columns) : p(p), down(by_columns ? 1 : ld), right(by_columns ? ld : 1) {}
    Vector<T> column(int j, int n) const { return {p + j * right, n, down}; }
};

// C = alpha A B + beta C for a C of m rows and n columns and an A of k columns.
template <class Y, class A, class X>
void multiply(const Member& member, Y alpha, Y beta, const Layout& layout, const A* a, int m, int n, int k,
              Matrix<const X> b, bool conjugated_b, Matrix<Y> c)
{
    const auto to = usual_update(alpha, beta, ZeroBeta::multiplies);
    if (to.leaves_y()) return;
    for (int j = 0; j < n; j++)
        update(member.prec, to, c.column(j, m), m, Product<A, X>{layout, a, b.column(j, k), k, conjugated_b});
}

template <class Y, class A, class X>
void gemm(const Member& member, Order order, int transa, int transb, int m, int n, int k, Scalar<Y> alpha, const A* a,
          int lda, const X* b, int ldb, Scalar<Y> beta, Y* c, int ldc)
{
    if (!member.known_precision()) return;
    const bool columns = order == by_columns, plain_a = transa == blas_no_trans, plain_b = transb == blas_no_trans;
    if (m < 0) return member.reject(4, m);
    if (n < 0) return member.reject(5, n);
    if (k < 0) return member.reject(6, k);
    if (ldc < (columns ? m : n)) return member.reject(14, ldc);
    if (lda < (columns == plain_a ? m : k)) return member.reject(9, lda);
    if (ldb < (columns == plain_b ? k : n)) return member.reject(11, ldb);
    if (!m || !n || !k) return;
    // Rows are summed side by side: a C with few of them is taken for its transpose, stored the other way.
    if (m <= 4 && 2 * m < n)
        return gemm<Y, X, A>(member, columns ? by_rows : by_columns, transb, transa, n, m, k, alpha, b, ldb, a, lda,
                             beta, c, ldc);
    const Layout layout = general(full(lda), columns == plain_a, transa == blas_conj_trans);
    multiply<Y, A, X>(member, value(alpha), value(beta), layout, a, m, n, k, {b, ldb, columns == plain_b},
                      transb == blas_conj_trans, {c, ldc, columns});
}

// Of a product from the right the transposed one is formed: C**T = alpha A B**T + beta C**T.
template <class Y, class A, class X, bool hermitian = false>
void symm(const Member& member, Order order, int side, int uplo, int m, int n, Scalar<Y> alpha, const A* a, int lda,
          const X* b, int ldb, Scalar<Y> beta, Y* c, int ldc)
{
    const bool left = side == blas_left_side, columns = order == by_columns;
    if (!member.known_precision() || m < 1 || n < 1 || (!columns && order != by_rows)
        || (!left && side != blas_right_side) || (uplo != blas_upper && uplo != blas_lower)) return;
    const int line = columns ? m : n, k = left ? m : n;
    if (ldb < line || ldc < line || lda < k) return;
    Layout layout = symmetric(full(lda), upper_by_columns(order, uplo));
    if (hermitian) {
        layout.below.conjugated = left == (uplo == blas_upper);
        layout.above.conjugated = !layout.below.conjugated;
    }
    const bool as_stored = columns == left;
    multiply<Y, A, X>(member, value(alpha), value(beta), layout, a, k, left ? n : m, k, {b, ldb, as_stored}, false,
                      {c, ldc, as_stored});
}

template <class Y, class A, class X> constexpr auto hemm = symm<Y, A, X, true>;

ZQR_XBLAS_ALL(EXPORT, gemm, ordered)
ZQR_XBLAS_ALL(EXPORT, symm, ordered)
ZQR_XBLAS_HERMITIAN(EXPORT, hemm, ordered)

} // namespace
} // namespace zqr::xblas
