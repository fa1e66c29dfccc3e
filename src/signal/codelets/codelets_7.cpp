/*
 * Instantiates the codelets for lengths 8 k + 7, up to 31 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(7) ZQR_JOINING_CODELET(15) ZQR_JOINING_CODELET(23) ZQR_JOINING_CODELET(31)
ZQR_CODELET(39) ZQR_CODELET(47) ZQR_CODELET(55) ZQR_CODELET(63)

} // namespace zqr::signal
