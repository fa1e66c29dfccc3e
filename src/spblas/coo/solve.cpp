/*
 * Groups the entries of one strict triangle by rows and exports the triangular solves for four
 * number types. The grouping counts the entries of each row, turns the counts into first places
 * and then deals the positions out, so the arrays of the matrix are read but not moved. The
 * caller's row counts must be zero at the start, because they are added to and then taken as the
 * row lengths.
 */
#include "spblas/coo/solve.h"

namespace zqr::spblas {
namespace {

// Lists the entries beside the diagonal of one triangle by rows: `order` holds their positions, counted from 1, and
// `counts` grows by their number in each row. `diagonals` gets the last position of each stored diagonal, if it is
// asked for.
template <bool lower, int base>
void list_triangle(int m, const int* rows, const int* columns, int nnz, int* diagonals, int* counts, int* total,
                   int* order, int* failed)
{
    *total = 0;
    const Work<int> next(m);
    // If memory is refused, the total is 0 and counts and order stay untouched. Success does not
    // write the flag, so the caller has to clear it beforehand.
    if (!next) {
        *failed = 1;
        return;
    }
    const auto counts_in = [=](int p) { return lower ? rows[p] > columns[p] : rows[p] < columns[p]; };
    for (int p = 0; p < nnz; p++) {
        if (counts_in(p)) counts[rows[p] - base]++, ++*total;
        else if (diagonals && rows[p] == columns[p]) diagonals[rows[p] - base] = p + 1;
    }
    // Counts of 0, 2 and 1 give the first places 0, 0 and 2.
    for (int i = 0, sum = 0; i < m; i++) {
        next[i] = sum;
        sum += counts[i];
    }
    // Going through the entries in their stored order again keeps that order within each row.
    for (int p = 0; p < nnz; p++)
        if (counts_in(p)) order[next[rows[p] - base]++] = p + 1;
}

template <bool lower, int base>
void list_with_diagonal(const int* m, const int* rowind, const int* colind, const int* nnz, int* diag_pos,
                        int* row_count, int* ntri, int* entry_order, int* error_flag)
{
    list_triangle<lower, base>(*m, rowind, colind, *nnz, diag_pos, row_count, ntri, entry_order, error_flag);
}

template <bool lower, int base>
void list_beside_diagonal(const int* m, const int* rowind, const int* colind, const int* nnz, int* row_count, int* ntri,
                          int* entry_order, int* error_flag)
{
    list_triangle<lower, base>(*m, rowind, colind, *nnz, nullptr, row_count, ntri, entry_order, error_flag);
}

#define LISTS(name, base)                                                                          \
    ZQR_EXPORT_AS(zqr_spblas_r7v_scoofill_##name##_data_ln, list_with_diagonal<true, base>)        \
    ZQR_EXPORT_AS(zqr_spblas_r7v_scoofill_##name##_data_un, list_with_diagonal<false, base>)       \
    ZQR_EXPORT_AS(zqr_spblas_r7v_scoofill_##name##_data_lu, list_beside_diagonal<true, base>)      \
    ZQR_EXPORT_AS(zqr_spblas_r7v_scoofill_##name##_data_uu, list_beside_diagonal<false, base>)
LISTS(0coo2csr, 0)
LISTS(coo2csr, 1)

} // namespace

ZQR_SPBLAS_COO_SOLVES(ZQR_SPBLAS_EXPORT, s)
ZQR_SPBLAS_COO_SOLVES(ZQR_SPBLAS_EXPORT, d)
ZQR_SPBLAS_COO_SOLVES(ZQR_SPBLAS_EXPORT, c)
ZQR_SPBLAS_COO_SOLVES(ZQR_SPBLAS_EXPORT, z)
ZQR_SPBLAS_COO_COMPLEX_SOLVES(ZQR_SPBLAS_EXPORT, c)
ZQR_SPBLAS_COO_COMPLEX_SOLVES(ZQR_SPBLAS_EXPORT, z)

} // namespace zqr::spblas
