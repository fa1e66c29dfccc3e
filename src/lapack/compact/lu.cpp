// A = L U without exchanges, and the inverse from these factors.
#include "lapack/compact/batch.h"

namespace zqr::compact {
namespace {

template <class T>
void getrfnp(const int* layout, const int* rows, const int* columns, Real<T>* a, const int* lda, int* info,
             const int* format, const int* count)
{
    *info = 0;
    const int m = *rows, n = *columns;
    factor_batch<T>(*layout, m, n, a, *lda, *format, *count, [=](auto a, int, int) {
        // Row j of U, then column j of L: the former is a column too, seen across the diagonal.
        for (int j = 0; j < m && j < n; j++) {
            const auto across = a.transposed();
            reduce(n - j, j, across.from(j, j), across.from(j, 0), a.from(j, 0), as_is, as_is);
            const auto r = reciprocal(a(j, j));
            reduce(m - 1 - j, j, a.from(j + 1, j), a.from(j + 1, 0), across.from(j, 0), as_is,
                   [=](auto e) { return e * r; });
        }
    });
}

template <class T>
void getrinp(const int* layout, const int* order, Real<T>* a, const int* lda, Real<T>* work, const int* lwork,
             int* info, const int* format, const int* count)
{
    *info = 0;
    const int n = *order, lanes = lanes_of<T>(*format - 181u, 0);
    report_size<T>(n, *format, work);
    if (*lwork == -1) return;
    factor_batch<T>(*layout, n, n, a, *lda, *format, *count, [=](auto a, int, int lane) {
        using E = decltype(a(0, 0));
        const auto row = Batch<T>{work, lanes, 1, n, false}.template get<Vector<T>>(0, lane);
        // U becomes its inverse, column by column.
        for (int j = 0; j < n; j++) {
            const E r = reciprocal(a(j, j));
            for (int i = 0; i < j; i++) {
                E sum = a(i, j) * a(i, i);
                for (int k = i + 1; k < j; k++) sum += a(k, j) * a(i, k);
                a.set(i, j, sum * -r);
            }
            a.set(j, j, r);
        }
        // X L = inv(U), from the last column on.
        for (int j = n - 2; j >= 0; j--) {
            for (int k = j + 1; k < n; k++) row.set(0, k, a(k, j)), a.set(k, j, E{});
            reduce(n, n - 1 - j, a.from(0, j), a.from(0, j + 1), row.from(0, j + 1), as_is, as_is);
        }
    });
}

} // namespace

#define EXPORTS(l, T)                                                     \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##getrfnp_compact_ps, getrfnp<T>)  \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##getrinp_compact_ps, getrinp<T>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
