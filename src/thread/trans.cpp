// Matrix copies on the calling thread
#include "common/zqr.h"
#include "thread/route.h"

// copy.cpp sends its large copies to these names. They must lead to the sequential version, since
// a route back to its choosing entry would never end.
ZQR_ROUTE(zqr_trans_zqr_somatcopy2_par, zqr_trans_r7v_zqr_somatcopy2_seq)
ZQR_ROUTE(zqr_trans_zqr_domatcopy2_par, zqr_trans_r7v_zqr_domatcopy2_seq)
ZQR_ROUTE(zqr_trans_zqr_comatcopy2_par, zqr_trans_r7v_zqr_comatcopy2_seq)
ZQR_ROUTE(zqr_trans_zqr_zomatcopy2_par, zqr_trans_r7v_zqr_zomatcopy2_seq)

// 0: the caller transposes the square itself.
static int leave_to_caller() { return 0; }
// One function serves all four types, as the answer doesn't depend on the matrix.
ZQR_EXPORT_AS(zqr_trans_zqr_simatcopy_square_t_par, leave_to_caller)
ZQR_EXPORT_AS(zqr_trans_zqr_dimatcopy_square_t_par, leave_to_caller)
ZQR_EXPORT_AS(zqr_trans_zqr_cimatcopy_square_t_par, leave_to_caller)
ZQR_EXPORT_AS(zqr_trans_zqr_zimatcopy_square_t_par, leave_to_caller)
