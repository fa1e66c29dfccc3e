/*
 * Instantiates the codelets for lengths 8 k + 3, up to 27 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(3) ZQR_JOINING_CODELET(11) ZQR_JOINING_CODELET(19) ZQR_JOINING_CODELET(27)
ZQR_CODELET(35) ZQR_CODELET(43) ZQR_CODELET(51) ZQR_CODELET(59)

} // namespace zqr::signal
