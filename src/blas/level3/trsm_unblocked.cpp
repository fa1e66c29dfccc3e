/*
 * Solves for one unknown after the other and leaves the solution in B. On the left each column of
 * B is solved alone: with a plain A a new unknown is at once subtracted from those still open,
 * otherwise a dot product gathers the solved ones. On the right the unknowns are whole columns of
 * B. Alpha must enter once: B is scaled beforehand for a plain A, afterwards for the other forms
 * on the right, and within solve_left_column for those on the left.
 */
#include "blas/level3/trsm.h"
#include "common/simd.h"
#include "common/division.h"

namespace zqr::blas {
namespace {

template <class T> void subtract_multiple(int n, T t, const T* x, T* y)
{
    for (int i = 0; i < n; i++) y[i] -= t * x[i];
}

// t - sum of op(x)(i) y(i), in as many running sums as a register has lanes.
template <class T> ZQR_INLINE T subtract_dot(int n, T t, const T* x, const T* y, bool conjugate)
{
    Pack<T> s = load1(&t);
    sweep<T>(n, peel(y), [&](auto at) { s -= conj(at.load(x), conjugate) * at.load(y); }, s);
    return s.first();
}

template <class T> void solve_left_column(const TriangularSystem<T>& s, T alpha, T* b)
{
    blocks(s.m, 1, s.forward(), [&](Block x) {
        const int i = x.at;
        const T* column = s.a + i * s.lda;
        if (s.op != Op::plain) {
            // A transposed upper A is solved from the top, so 0 to i - 1 are known; a lower one
            // from the bottom, with i + 1 onwards known.
            const int solved = s.upper ? 0 : i + 1;
            b[i] = subtract_dot(s.m - 1 - x.left, alpha * b[i], column + solved, b + solved, s.op == Op::adjoint);
        }
        if (!s.unit) b[i] = zqr::quotient(b[i], s.factor(i, i));
        if (s.op == Op::plain) subtract_multiple(x.left, b[i], column + x.rest, b + x.rest);
    });
}

template <class T> void solve_right(const TriangularSystem<T>& s)
{
    blocks(s.n, 1, s.forward(), [&](Block x) {
        const int j = x.at, solved = s.n - 1 - x.left;
        T* b = s.b + j * s.ldb;
        for (int i = 0; i < solved; i++) {
            // The order decides the rounding. Going backward with n = 4 and j = 1, a plain A takes
            // columns 2, 3, the other forms 3, 2, as they were solved.
            const int k = s.forward() ? i : s.op == Op::plain ? j + 1 + i : s.n - 1 - i;
            subtract_multiple(s.m, s.factor(k, j), s.b + k * s.ldb, b);
        }
        if (s.unit) return;
        const T d = s.factor(j, j);
        for (int i = 0; i < s.m; i++) b[i] = zqr::quotient(b[i], d);
    });
}
} // namespace

template <class T> void solve_unblocked(const TriangularSystem<T>& s, T alpha)
{
    if (s.op == Op::plain) scale_matrix(s.m, s.n, alpha, s.b, s.ldb);
    if (s.left) for (int j = 0; j < s.n; j++) solve_left_column(s, alpha, s.b + j * s.ldb);
    else {
        solve_right(s);
        if (s.op != Op::plain) scale_matrix(s.m, s.n, alpha, s.b, s.ldb);
    }
}
#define INSTANCE(l, T) template void solve_unblocked(const TriangularSystem<T>&, T);
ZQR_SDCZ(INSTANCE)

} // namespace zqr::blas
