#include "common/simd.h"

namespace zqr::blas {
namespace {

// C = beta C; zero clears what C held, NaNs too.
template <class T> void scale(const int* m, const int* n, const T* beta, T* c, const int* ldc)
{
    const int rows = *m, columns = *n, ld = *ldc;
    const Pack<T> factor = all(*beta);
    for (int j = 0; j < columns; j++, c += ld) {
        if (factor.first() == 0) {
            if (rows > 0) memset((void*)c, 0, rows * sizeof(T));
        } else sweep<T>(rows, 0, [&](auto at) { at.store(c, at.load(c) * factor); });
    }
}
} // namespace

#define MSCALE(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_mscale, scale<T>)
ZQR_SDCZ(MSCALE)
MSCALE(sc, Cx<float>)
MSCALE(dz, Cx<double>)

} // namespace zqr::blas
