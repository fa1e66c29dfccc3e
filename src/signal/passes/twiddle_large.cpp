/*
 * Exports twiddle_pass for factors 5, 7, 11 and 13, in both precisions.
 */
#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr::signal {

ZQR_TWIDDLE_EXPORTS(5)
ZQR_TWIDDLE_EXPORTS(7)
ZQR_TWIDDLE_EXPORTS(11)
ZQR_TWIDDLE_EXPORTS(13)

} // namespace zqr::signal
