/*
 * Exports twiddle_pass for float, forward and inverse, through the list of passes.
 */
#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr {

ZQR_TWIDDLE_PASSES(ZQR_TWIDDLE_EXPORT, Fwd, forward, float, 32fc, 32f)
ZQR_TWIDDLE_PASSES(ZQR_TWIDDLE_EXPORT, Inv, inverse, float, 32fc, 32f)

} // namespace zqr
