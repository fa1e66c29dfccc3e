/*
 * Exports twiddle_pass for double, forward and inverse, through the list of passes.
 */
#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr {

ZQR_TWIDDLE_PASSES(ZQR_TWIDDLE_EXPORT, Fwd, forward, double, 64fc, 64f)
ZQR_TWIDDLE_PASSES(ZQR_TWIDDLE_EXPORT, Inv, inverse, double, 64fc, 64f)

} // namespace zqr
