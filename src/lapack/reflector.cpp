// C = H C or C H with a reflector H = I - tau v v^H of any order.
#include "blas/level1/level1.h"
#include "zqr/blas.h"

namespace zqr::lapack {
using namespace blas;
namespace {

constexpr int most = 10;  // up to this order neither work memory nor a call pays

// The dot product of each line with v is summed in order. Lines are columns when H stands on the left, else rows.
template <class T> void reflect_short(bool left, int order, int lines, const T* v, T tau, T* c, int ldc)
{
    alignas(16) char memory[2 * most * sizeof(By<T>)];
    By<T>* const factors = (By<T>*)memory;
    for (int i = 0; i < order; i++) {
        factors[2 * i] = left ? conj(v[i]) : v[i];
        factors[2 * i + 1] = tau * (left ? v[i] : conj(v[i]));
    }
    const int next = left ? 1 : ldc, along = left ? ldc : 1;
    if (order == 1) factors[0] = T(1) - conj(v[0]) * (tau * v[0]);
    // Columns at the same place receive H one after the other.
    sweep<T>(lines, left && ldc == 0 ? -1 : 0, [=](auto at) {
        if (order == 1) return at.store(c, along, factors[0](at.load(c, along)));
        Pack<T> sum = factors[0](at.load(c, along));
        for (int i = 1; i < order; i++) sum += factors[2 * i](at.load(c + i * next, along));
        for (int i = 0; i < order; i++)
            at.store(c + i * next, along, at.load(c + i * next, along) - factors[2 * i + 1](sum));
    });
}

// work = C^H v or C v, then C -= tau v work^H or tau work v^H
template <class T, auto& gemv, auto& ger>
void reflect(const char* side, const int* m, const int* n, const T* v, const T* tau, T* c, const int* ldc, T* work)
{
    if (*tau == 0) return;
    const bool left = is(side, 'L');
    const int order = left ? *m : *n;
    if (order >= 1 && order <= most) return reflect_short(left, order, left ? *n : *m, v, *tau, c, *ldc);
    const T one = 1, zero = 0, minus = -*tau;
    const int unit = 1;
    gemv(left ? "C" : "N", m, n, &one, c, ldc, v, &unit, &zero, work, &unit);
    if (left) ger(m, n, &minus, v, &unit, work, &unit, c, ldc);
    else ger(m, n, &minus, work, &unit, v, &unit, c, ldc);
}

} // namespace

ZQR_EXPORT_AS(zqr_lapack_ps_r7v_dlarfx, reflect<double, zqr_blas_dgemv, zqr_blas_dger>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_clarfx, reflect<Cx<float>, zqr_blas_cgemv, zqr_blas_cgerc>)

} // namespace zqr::lapack
