/*
 * Instantiates the codelets for lengths 8 k + 5, up to 29 with joining.
 */
#include "signal/codelets/instances.h"

namespace zqr::signal {

ZQR_JOINING_CODELET(5) ZQR_JOINING_CODELET(13) ZQR_JOINING_CODELET(21) ZQR_JOINING_CODELET(29)
ZQR_CODELET(37) ZQR_CODELET(45) ZQR_CODELET(53) ZQR_CODELET(61)

} // namespace zqr::signal
