// Routines that go through a whole double-precision matrix at once, and a product without scalars
#include "spblas/csr/rows.h"

namespace zqr::spblas {
namespace {

using Number = Numbers<double, 1>;

auto terms(const double* values, const int* columns, const double* x)
{
    return [=](auto at, Number& sum) { sum.v[0] += at.load(values) * at.load(x, columns); };
}

} // namespace

ZQR_EXPORT void zqr_spblas_r7v_dcsr1ng__f__gemvout_par(const int* first, const int* last, const int*, const int*,
                                                       const double*, const double* val, const int* indx,
                                                       const int* pntrb, const int*, const double* x, double* y,
                                                       const double*)
{
    x -= 1;
    for (int i = *first - 1; i < *last; i++) {
        double sum = 0;
        for (int p = pntrb[i] - pntrb[0], end = pntrb[i + 1] - pntrb[0], next; p < end; p = next) {
            next = end - p < 4 ? end : p + 4;
            double four = val[p] * x[indx[p]];
            while (++p < next) four += val[p] * x[indx[p]];
            sum += four;
        }
        y[i] = sum;
    }
}

ZQR_EXPORT void zqr_spblas_r7v_dcsrsymmvs(const int* lower, const int* n, const double* val, const int* indx,
                                          const int* pntr, const double* x, double* y, const void*, const int* base)
{
    x -= *base;
    y -= *base;
    for (int r = 0; r < *n; r++) {
        const int i = r + *base;
        int from = pntr[r], to = pntr[r + 1];
        const int diagonal = *lower ? to - 1 : from;
        if (from < to && indx[diagonal] == i) {
            y[i] += val[diagonal] * x[i];
            *lower ? to-- : from++;
        }
        for (int p = from; p < to; p++) y[indx[p]] += val[p] * x[i];
        const auto term = terms(val + from, indx + from, x);
        y[i] += add_terms<Order::whole_eights, ByColumns<double, 1>>(to - from, Number{}, term).v[0].first();
    }
}

ZQR_EXPORT void zqr_spblas_r7v_dcscgss(const int* n, const double* val, const int* indx, const int* pntr, double* b,
                                       double* y, const double* diag)
{
    for (int c = 0; c < *n; c++) {
        const double t = b[c];
        for (int p = pntr[c]; p < pntr[c + 1]; p++) b[indx[p]] -= val[p] * t;
        y[c] = b[c] / diag[c];
    }
    for (int r = *n - 1; r >= 0; r--) {
        const int from = pntr[r];
        const auto term = terms(val + from, indx + from, y);
        y[r] -= add_terms<Order::eights, ByColumns<double, 1>>(pntr[r + 1] - from, Number{}, term).v[0].first();
    }
}

} // namespace zqr::spblas
