#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(4) ZQR_CODELET(12) ZQR_CODELET(20) ZQR_CODELET(28)
ZQR_CODELET(36) ZQR_CODELET(44) ZQR_CODELET(52) ZQR_CODELET(60)

} // namespace zqr
