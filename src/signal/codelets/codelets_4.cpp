/*
 * Instantiates the codelets for lengths 8 k + 4, up to 28 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(4) ZQR_JOINING_CODELET(12) ZQR_JOINING_CODELET(20) ZQR_JOINING_CODELET(28)
ZQR_CODELET(36) ZQR_CODELET(44) ZQR_CODELET(52) ZQR_CODELET(60)

} // namespace zqr::signal
