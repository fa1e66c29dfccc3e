// A = L L**H or U**H U.
#include "lapack/compact/batch.h"

namespace zqr::compact {
namespace {

// Column j takes in the finished columns 0 to j - 1 only when its turn comes. info stays 0 even if
// a matrix is not positive definite.
template <class T>
void potrf(const int* layout, const int* uplo, const int* order, Real<T>* a, const int* lda, int* info,
           const int* format, const int* count)
{
    *info = 0;
    const int n = *order;
    const bool upper = *uplo == 121;
    factor_batch<T>(*layout, n, n, a, *lda, *format, *count, [=](auto l, int, int) {
        if (upper) l = l.transposed();  // U is L**T then, for the products conjugate alike
        for (int j = 0; j < n; j++) {
            // With rows (4, 2) and (2, 5), column 0 becomes (2, 1), then d = 5 - 1 = 4 gives 2.
            auto d = real(l(j, j));
            for (int k = 0; k < j; k++) d -= square(l(j, k));
            // A negative d becomes NaN in its own lane.
            const auto diagonal = with_real(l(j, j), root(d)), r = reciprocal(diagonal);
            l.set(j, j, diagonal);
            reduce(n - 1 - j, j, l.from(j + 1, j), l.from(j + 1, 0), l.from(j, 0), [](auto e) { return conj(e); },
                   [=](auto e) { return e * r; });
        }
    });
}

} // namespace

#define EXPORTS(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##potrf_compact_ps, potrf<T>)
ZQR_SDCZ(EXPORTS)

} // namespace zqr::compact
