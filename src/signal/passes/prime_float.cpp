/*
 * Exports prime_pass for float in both directions, with the factor fixed at compile time.
 */
#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr::signal {

ZQR_PRIME_PASSES(ZQR_PRIME_EXPORT, Fwd, forward, float, 32fc, 32f)
ZQR_PRIME_PASSES(ZQR_PRIME_EXPORT, Inv, inverse, float, 32fc, 32f)

} // namespace zqr::signal
