/*
 * Instantiates the codelets for lengths 8 k + 1; length 1 joins nothing.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_CODELET(1) ZQR_JOINING_CODELET(9) ZQR_JOINING_CODELET(17) ZQR_JOINING_CODELET(25) ZQR_CODELET(33)
ZQR_CODELET(41) ZQR_CODELET(49) ZQR_CODELET(57)

} // namespace zqr::signal
