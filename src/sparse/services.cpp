/*
 * Passes each name of a fixed list to ZQR_FORWARD, the macro that decides what becomes of it.
 * Names with a type letter come from two lists expanded for s, d, c and z. The copy of a matrix
 * and the analyses have no such letter and are passed once.
 */
#include "services/forward.h"

// The letter is pasted into the middle of each name, so CONVERSIONS(d) yields
// zqr_sparse_d_convert_coo_to_csr_i4 among others.
#define CONVERSIONS(l)                                                                                      \
    ZQR_FORWARD(zqr_sparse_##l##_convert_csc_to_csr_omp_i4) ZQR_FORWARD(zqr_sparse_##l##_convert_coo_to_csr_i4) \
    ZQR_FORWARD(zqr_spblas_zqr_##l##csrbsr) ZQR_FORWARD(zqr_sparse_##l##_csrbsr_i4)                           \
    ZQR_FORWARD(zqr_sparse_##l##_bsrbsr_i4) ZQR_FORWARD(zqr_sparse_##l##_convert_bsr_transpose_i4)
CONVERSIONS(s) CONVERSIONS(d) CONVERSIONS(c) CONVERSIONS(z)
#define PRODUCTS(l)                                                                                         \
    ZQR_FORWARD(zqr_sparse_##l##_csr__g_n_spmm_i4) ZQR_FORWARD(zqr_sparse_##l##_bsr__g_n_spmm_i4)           \
    ZQR_FORWARD(zqr_sparse_##l##_csr__g_n_syrk_i4) ZQR_FORWARD(zqr_sparse_##l##_csr__g_n_syrk_2s_i4)        \
    ZQR_FORWARD(zqr_sparse_##l##_csr_ng_n_spmmd_i4) ZQR_FORWARD(zqr_sparse_##l##_bsr_ng_n_spmmd_i4)
PRODUCTS(s) PRODUCTS(d) PRODUCTS(c) PRODUCTS(z)
ZQR_FORWARD(zqr_sparse_copy_sparse_matrix_i4)

ZQR_FORWARD(zqr_sparse_optimize_csr_mv_i4) ZQR_FORWARD(zqr_sparse_optimize_bsr_mv_i4)
ZQR_FORWARD(zqr_sparse_optimize_csr_dotmv_i4) ZQR_FORWARD(zqr_sparse_optimize_csr_mm_i4)
ZQR_FORWARD(zqr_sparse_optimize_bsr_mm_i4) ZQR_FORWARD(zqr_sparse_optimize_csr_trsv_i4)
ZQR_FORWARD(zqr_sparse_optimize_bsr_trsv_i4) ZQR_FORWARD(zqr_sparse_optimize_bsr_trsm_i4)
ZQR_FORWARD(zqr_sparse_optimize_csr_symgs_i4)
