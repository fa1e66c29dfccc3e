#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(8) ZQR_CODELET(16) ZQR_CODELET(24) ZQR_CODELET(32)
ZQR_CODELET(40) ZQR_CODELET(48) ZQR_CODELET(56) ZQR_CODELET(64)

} // namespace zqr
