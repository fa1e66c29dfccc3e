// Sums of triangles, and the rank-1 update of a packed complex symmetric matrix.
#include "blas/level2/product.h"

namespace zqr::lapack {
using namespace blas;
namespace {

// B = alpha A + beta B on the upper or lower trapezoid. A packed B has the columns' parts one after the other.
template <class T, bool packed>
void add_trapezoid(const char* uplo, int m, int n, const T* a, int lda, T alpha, T* b, int ldb, T beta)
{
    const bool upper = is(uplo, 'U');
    if (!upper && !is(uplo, 'L')) return;
    if (!upper) n = std::min(m, n);  // the columns that have rows
    const By<T> by_alpha = alpha, by_beta = beta;
    for (int j = 0; j < n; j++, a += lda) {
        const int from = upper ? 0 : j, rows = (upper ? std::min(j + 1, m) : m) - from;
        const T* column = a + from;
        T* to = packed ? b : b + from + j * ldb;
        sweep<T>(rows, 0, [=](auto at) { at.store(to, by_beta(at.load(to)) + by_alpha(at.load(column))); });
        if (packed) b += std::max(rows, 0);
    }
}

template <class T>
void add_full(const char* uplo, const int* m, const int* n, const T* a, const int* lda, const T* alpha, T* b,
              const int* ldb, const T* beta)
{
    add_trapezoid<T, false>(uplo, *m, *n, a, *lda, *alpha, b, *ldb, *beta);
}
template <class T>
void add_packed(const char* uplo, const int* m, const int* n, const T* a, const int* lda, const T* alpha, T* b,
                const T* beta)
{
    add_trapezoid<T, true>(uplo, *m, *n, a, *lda, *alpha, b, 0, *beta);
}

// A += alpha x x^T, without conjugation
template <class T>
void update_packed(const char* uplo, const int* order, const T* alpha, const T* x, const int* incx, T* a)
{
    const int n = *order, inc = *incx;
    if (n == 0 || *alpha == 0) return;
    const bool upper = is(uplo, 'U');
    const Packed<T> column = {a, (unsigned)n, upper};
    x = start(x, n, inc);
    for (int j = 0; j < n; j++) {
        const T xj = x[j * inc];
        if (xj == 0) continue;
        const int from = upper ? 0 : j;
        const By<T> by = *alpha * xj;
        T* to = column(j) + from;
        const T* rows = x + from * inc;
        sweep<T>((upper ? j + 1 : n) - from, 0, [=](auto at) { at.store(to, at.load(to) + by(load(at, rows, inc))); });
    }
}

} // namespace

#define COPIES(l, T)                                          \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##lacpy2, add_full<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##lacpy3, add_packed<T>)
ZQR_SDCZ(COPIES)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_cspr, update_packed<Cx<float>>)

} // namespace zqr::lapack
