// Routines that go through a whole double-precision matrix at once, and a product without scalars
#include "spblas/csr/rows.h"

namespace zqr::spblas {
namespace {

// The sum of the products of a row, from position `from` to before `to`
template <Order order> double row_sum(int from, int to, const double* values, const int* columns, const double* x)
{
    using Vector = ByColumns<double, 1>;
    const auto term = [=](auto at, auto& sum) ZQR_LAMBDA {
        add_product(sum, Vector{const_cast<double*>(x), 0}, at, columns, factors<Vector>(at, values));
    };
    return add_terms<order, Vector>(from, to, {}, term).v[0];
}

} // namespace

// y = A x for rows first to last, overwriting y. A row ends where the next one starts, so rows
// must lie without gaps and pntrb needs one entry after the last row.
ZQR_EXPORT void zqr_spblas_r7v_dcsr1ng__f__gemvout_par(const int* first, const int* last, const int*, const int*,
                                                       const double*, const double* val, const int* indx,
                                                       const int* pntrb, const int*, const double* x, double* y,
                                                       const double*)
{
    x -= 1;
    for (int i = *first - 1; i < *last; i++) {
        double sum = 0;
        for (int p = pntrb[i] - pntrb[0], end = pntrb[i + 1] - pntrb[0], next; p < end; p = next) {
            // Ten entries are summed as 4 + 4 + 2, each group on its own before it joins the row's
            // sum. Other groups would round differently.
            next = end - p < 4 ? end : p + 4;
            double four = val[p] * x[indx[p]];
            while (++p < next) four += val[p] * x[indx[p]];
            sum += four;
        }
        y[i] = sum;
    }
}

// y += A x for a symmetric A with one triangle stored. pntr counts from 0 whatever the base of
// indx. x and y must not overlap, as later rows still read x.
ZQR_EXPORT void zqr_spblas_r7v_dcsrsymmvs(const int* lower, const int* n, const double* val, const int* indx,
                                          const int* pntr, const double* x, double* y, const void*, const int* base)
{
    x -= *base;
    y -= *base;
    for (int r = 0; r < *n; r++) {
        const int i = r + *base;
        int from = pntr[r], to = pntr[r + 1];
        const int diagonal = *lower ? to - 1 : from;
        // Taken once here and cut from the range, since what remains is used twice below:
        // mirrored, then as the row itself.
        if (from < to && indx[diagonal] == i) {
            y[i] += val[diagonal] * x[i];
            *lower ? to-- : from++;
        }
        for (int p = from; p < to; p++) y[indx[p]] += val[p] * x[i];
        y[i] += row_sum<Order::whole_eights>(from, to, val, indx, x);
    }
}

// Solves (I + L) D (I + L)^T y = b for a strictly lower L stored by columns, counted from 0. b is
// overwritten by the forward solve.
ZQR_EXPORT void zqr_spblas_r7v_dcscgss(const int* n, const double* val, const int* indx, const int* pntr, double* b,
                                       double* y, const double* diag)
{
    for (int c = 0; c < *n; c++) {
        const double t = b[c];
        for (int p = pntr[c]; p < pntr[c + 1]; p++) b[indx[p]] -= val[p] * t;
        y[c] = b[c] / diag[c];
    }
    // Columns of L serve as rows of its transpose. Going upwards, the y that row r takes are
    // final.
    for (int r = *n - 1; r >= 0; r--) y[r] -= row_sum<Order::eights>(pntr[r], pntr[r + 1], val, indx, y);
}

} // namespace zqr::spblas
