// C = H C or C H with a reflector H = I - tau v v^H of any order.
#include "blas/level1/level1.h"
#include "zqr/blas.h"

namespace zqr::lapack {
using namespace blas;
namespace {

constexpr int most = 10;  // up to this order neither work memory nor a call pays

// The dot product of each line with v is summed in order. Lines are columns when H stands on the left, else rows.
template <bool left, class T> void reflect_short(int order, int lines, const T* v, T tau, T* c, int ldc)
{
    alignas(16) char memory[2 * most * sizeof(By<T>)];
    By<T>* const factors = (By<T>*)memory;
    for (int i = 0; i < order; i++) {
        factors[2 * i] = left ? conj(v[i]) : v[i];
        factors[2 * i + 1] = tau * (left ? v[i] : conj(v[i]));
    }
    const int next = left ? 1 : ldc;
    const auto load = [=](auto at, const T* p) ZQR_LAMBDA { return left ? at.load(p, ldc) : at.load(p); };
    const auto store = [=](auto at, T* p, Pack<T> x) ZQR_LAMBDA { left ? at.store(p, ldc, x) : at.store(p, x); };
    if (order == 1) factors[0] = T(1) - conj(v[0]) * (tau * v[0]);
    // Columns at the same place receive H one after the other.
    sweep<T>(lines, left && ldc == 0 ? -1 : 0, [=](auto at) {
        if (order == 1) return store(at, c, factors[0](load(at, c)));
        Pack<T> sum = factors[0](load(at, c));
        for (int i = 1; i < order; i++) sum += factors[2 * i](load(at, c + i * next));
        for (int i = 0; i < order; i++) store(at, c + i * next, load(at, c + i * next) - factors[2 * i + 1](sum));
    });
}

// work = C^H v or C v, then C -= tau v work^H or tau work v^H
template <class T, auto& gemv, auto& ger>
void reflect(const char* side, const int* m, const int* n, const T* v, const T* tau, T* c, const int* ldc, T* work)
{
    if (*tau == 0) return;
    const bool left = is(side, 'L');
    const int order = left ? *m : *n;
    if (order >= 1 && order <= most)
        return left ? reflect_short<true>(order, *n, v, *tau, c, *ldc)
                    : reflect_short<false>(order, *m, v, *tau, c, *ldc);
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
