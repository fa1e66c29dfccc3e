// B = alpha inv(op(A)) B or B = alpha B inv(op(A)) for every matrix of a batch, with triangular A.
#include "blas/compact/lanes.h"

namespace zqr::compact {
namespace {

// What is left of a solve once its options are settled: L X = B with a lower triangle L.
struct Steps {
    int order, sides;
    bool unit, conjugate;
    bool by_reciprocal;  // else the rows are divided by the diagonal
    bool from_nearest;   // takes the solved rows in this order
};

template <class T, class V> void solve(Steps s, Matrix<T, V> l, Matrix<T, V> b)
{
    using E = Element<T, V>;
    const Real<T> sign = s.conjugate ? -1 : 1;
    const auto factor = [=](E e) {
        if constexpr (is_complex<T>) e.im *= sign;
        return e;
    };
    b = b.transposed();  // an unknown is a column now
    for (int i = 0; i < s.order; i++) {
        Matrix<T, V> row = l.from(i, 0), solved = b;
        if (s.from_nearest) {
            row = l.from(i, i - 1), solved = b.from(0, i - 1);
            row.column = -row.column, solved.column = -solved.column;
        }
        const auto unknown = [&](auto finish) { reduce(s.sides, i, b.from(0, i), solved, row, factor, finish); };
        const E d = s.unit ? E{} : factor(l(i, i));
        if (s.unit) unknown(as_is);
        else if (s.by_reciprocal) unknown([r = reciprocal(d)](E e) { return r * e; });
        else unknown([=](E e) { return quotient(e, d); });
    }
}

template <class T>
void trsm(const char* layout, const char* side, const char* uplo, const char* transa, const char* diag, const int* m,
          const int* n, const T* alpha, const Real<T>* a, const int* lda, Real<T>* b, const int* ldb, const int* width,
          const int* count)
{
    const bool by_rows = is(layout, 'R'), plain = is(transa, 'N'), conjugate = is(transa, 'C');
    // By rows the transposed matrices are solved.
    const bool left = is(side, by_rows ? 'R' : 'L'), lower = is(uplo, by_rows ? 'U' : 'L');
    const int rows = by_rows ? *n : *m, columns = by_rows ? *m : *n, order = left ? rows : columns;
    const bool solvable = (plain || conjugate || is(transa, 'T')) && (is(diag, 'N') || is(diag, 'U'));
    // From the right, A**T X**T = B**T is solved, and an upper triangle from its last row on.
    const bool across = left != plain, forward = lower != across;
    const Steps steps{order, left ? columns : rows, is(diag, 'U'), conjugate, !left,
                      !left && !forward && (plain || !std::is_same_v<T, Cx<float>>)};

    const int lanes = lanes_of<T>(*width, 1);
    const Batch<T> as{a, lanes, *lda, order, across}, bs{b, lanes, *ldb, columns, false};
    for_matrices<T>(*count / lanes, lanes, [&](auto v, int group, int lane) {
        using V = decltype(v);
        Matrix<T, V> x = bs.template get<V>(group, lane), l = as.template get<V>(group, lane);
        const auto factor = spread<T, V>(*alpha);
        if (!(*alpha == 1))
            for (int j = 0; j < columns; j++)
                for (int i = 0; i < rows; i++) x.set(i, j, *alpha == 0 ? Element<T, V>{} : factor * x(i, j));
        if (*alpha == 0 || !solvable || order < 1) return;
        if (!left) x = x.transposed();
        if (!forward) {
            l = l.from(order - 1, order - 1), x = x.from(order - 1, 0);
            l.row = -l.row, l.column = -l.column, x.row = -x.row;
        }
        solve(steps, l, x);
    });
}

} // namespace

#define EXPORTS(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##trsm_compact, trsm<T>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
