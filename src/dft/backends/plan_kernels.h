// Dimension kernels that run a plan of the signal-processing layer and apply the dimension's scale.
#pragma once

#include "dft/dfti/node.h"

extern "C" {
#define ZQR_KERNELS(suffix, precision)                                                                  \
    int zqr_dft_r7v_xrvos_fwd_##suffix##precision(void* in, void* out, zqr::dft::DftNode*, void* work);       \
    int zqr_dft_r7v_xrvos_inv_##suffix##precision(void* in, void* out, zqr::dft::DftNode*, void* work);
ZQR_KERNELS(, 64fc) ZQR_KERNELS(, 32fc) ZQR_KERNELS(rev_, 64fc) ZQR_KERNELS(rev_, 32fc) ZQR_KERNELS(, 64f) ZQR_KERNELS(, 32f)
int zqr_dft_r7v_xrvos_fwd_rtocomplex_64f(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xrvos_fwd_rtocomplex_32f(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xrvos_inv_complextor_64f(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xrvos_inv_complextor_32f(void* in, void* out, zqr::dft::DftNode*, void* work);

// Single complex lengths 2 and 4, without a plan.
int zqr_dft_r7v_xc_f2_1df(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xc_f2_1db(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xc_f4_1df(void* in, void* out, zqr::dft::DftNode*, void* work);
int zqr_dft_r7v_xc_f4_1db(void* in, void* out, zqr::dft::DftNode*, void* work);
#undef ZQR_KERNELS
}

namespace zqr::dft {

template <class T, bool backward> T commit_scale(const DftNode* d)
{
    if constexpr (sizeof(T) == 8) return backward ? d->commit_backward_scale : d->commit_forward_scale;
    else return backward ? d->commit_backward_scale_f : d->commit_forward_scale_f;
}

// The spectrum of a real line is complex, or packed into reals in one of three orders. CCS is the complex one, with the
// zero imaginary parts.
inline bool is_ccs(const DftNode* d)
{
    return d->conjugate_even_storage == DFTI_COMPLEX_COMPLEX || d->packed_format == DFTI_CCS_FORMAT;
}
inline int half_length(const DftNode* d) { return d->length / 2 + 1; }
inline int spectrum_length(const DftNode* d) { return is_ccs(d) ? 2 * half_length(d) : d->length; }

// Where the parts of a packed spectrum lie: the first complex number of both parts, and the last real one of an even length.
struct PackedOrder {
    int pairs, middle;

    PackedOrder(int format, int n) : pairs(format == DFTI_PACK_FORMAT || (format == DFTI_PERM_FORMAT && n % 2) ? 1 : 2),
                                     middle(format == DFTI_PERM_FORMAT ? 1 : format == DFTI_PACK_FORMAT ? n - 1 : n) {}
};

// Gives a real dimension both kernels without a plan. False if its length has none.
template <class T> bool set_short_kernels(DftNode*);

// Whether the backward kernels read Perm order instead: its lines are no longer than the results.
inline bool reads_perm(const DftNode* d) { return d->work_rank >= 2 && d->placement == DFTI_NOT_INPLACE && is_ccs(d); }

// Whether results lie where the spectrum was. Two of its numbers are then left behind them.
inline bool leaves_spectrum(const DftNode* d, const void* in, const void* out)
{
    return d->placement == DFTI_INPLACE && in == out;
}

} // namespace zqr::dft
