/*
 * Instantiates the codelets for multiples of 8, up to 32 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(8) ZQR_JOINING_CODELET(16) ZQR_JOINING_CODELET(24) ZQR_JOINING_CODELET(32)
ZQR_CODELET(40) ZQR_CODELET(48) ZQR_CODELET(56) ZQR_CODELET(64)

} // namespace zqr::signal
