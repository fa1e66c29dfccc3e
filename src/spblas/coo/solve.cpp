#include "spblas/coo/solve.h"

namespace zqr::spblas {
namespace {

template <bool lower, int base>
void list_with_diagonal(const int* m, const int* rowind, const int* colind, const int* nnz, int* diag_pos, int* row_count,
                        int* ntri, int* entry_order, int* error_flag)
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
