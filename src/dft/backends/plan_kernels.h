// Dimension kernels that run a plan of the signal-processing layer and apply the dimension's scale.
#pragma once

#include "dft/backends/plans.h"

namespace zqr::dft {

// They transform one line each, as DimensionKernel says. Split data have ordered plans only.
template <class T, bool backward, PlanForm form> int complex_kernel(void* in, void* out, DftNode*, void* work);
template <class T, bool backward> int split_kernel(void* in, void* out, DftNode*, void* work);
template <class T, bool backward> int real_kernel(void* in, void* out, DftNode*, void* work);
template <class T> int backward_from_ccs(void* in, void* out, DftNode*, void* work);  // whatever real kernels read
template <int n, bool backward> int short_kernel(void* in, void* out, DftNode*, void* work);  // single, n = 2 or 4

template <class T, bool backward> T commit_scale(const DftNode* d)
{
    if constexpr (sizeof(T) == 8) return backward ? d->commit_backward_scale : d->commit_forward_scale;
    else return backward ? d->commit_backward_scale_f : d->commit_forward_scale_f;
}

// The spectrum of a real line is complex, or packed into reals in one of three orders. CCS is the complex one, with the
// zero imaginary parts.
inline int spectrum_format(const DftNode* d)
{
    return d->conjugate_even_storage == DFTI_COMPLEX_COMPLEX ? DFTI_CCS_FORMAT : d->packed_format;
}
inline bool is_ccs(const DftNode* d) { return spectrum_format(d) == DFTI_CCS_FORMAT; }
inline int half_length(const DftNode* d) { return d->length / 2 + 1; }
inline int spectrum_length(const DftNode* d) { return is_ccs(d) ? 2 * half_length(d) : d->length; }

// Where the parts of a packed spectrum lie: the first number with both parts, and the last real one of an even length.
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
template <class T> void clear_rest(const DftNode* d, const void* in, T* out)
{
    if (d->packed_format == DFTI_CCS_FORMAT && leaves_spectrum(d, in, out)) out[d->length] = 0;
}

// What they leave behind lines in CCS order: kernels of short powers of two scale both numbers, others clear the first.
template <class T> void settle_rest(const DftNode* d, T* out, int dist, int count)
{
    const int n = d->length;
    const bool scaled = !(n & (n - 1)) && !d->kernel_kind;
    const T scale = scaled ? commit_scale<T, true>(d) : 0;
    if (scaled ? scale == 1 : d->packed_format != DFTI_CCS_FORMAT) return;
    for (T* rest = out + n; count; count--, rest += dist) {
        if (scaled) rest[0] *= scale, rest[1] *= scale;
        else rest[0] = 0;
    }
}

} // namespace zqr::dft
