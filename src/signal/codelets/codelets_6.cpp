/*
 * Instantiates the codelets for lengths 8 k + 6, up to 30 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(6) ZQR_JOINING_CODELET(14) ZQR_JOINING_CODELET(22) ZQR_JOINING_CODELET(30)
ZQR_CODELET(38) ZQR_CODELET(46) ZQR_CODELET(54) ZQR_CODELET(62)

} // namespace zqr::signal
