/*
 * Exports prime_pass for double in both directions, one instance for each listed factor.
 */
#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr::signal {

ZQR_PRIME_PASSES(ZQR_PRIME_EXPORT, Fwd, forward, double, 64fc, 64f)
ZQR_PRIME_PASSES(ZQR_PRIME_EXPORT, Inv, inverse, double, 64fc, 64f)

} // namespace zqr::signal
