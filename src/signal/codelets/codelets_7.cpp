#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(7) ZQR_CODELET(15) ZQR_CODELET(23) ZQR_CODELET(31)
ZQR_CODELET(39) ZQR_CODELET(47) ZQR_CODELET(55) ZQR_CODELET(63)

} // namespace zqr
