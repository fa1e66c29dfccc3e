/*
 * Instantiates the codelets for lengths 8 k + 2, up to 26 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(2) ZQR_JOINING_CODELET(10) ZQR_JOINING_CODELET(18) ZQR_JOINING_CODELET(26)
ZQR_CODELET(34) ZQR_CODELET(42) ZQR_CODELET(50) ZQR_CODELET(58)

} // namespace zqr::signal
