#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(2) ZQR_CODELET(10) ZQR_CODELET(18) ZQR_CODELET(26)
ZQR_CODELET(34) ZQR_CODELET(42) ZQR_CODELET(50) ZQR_CODELET(58)

} // namespace zqr
