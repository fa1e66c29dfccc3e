#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(5) ZQR_CODELET(13) ZQR_CODELET(21) ZQR_CODELET(29)
ZQR_CODELET(37) ZQR_CODELET(45) ZQR_CODELET(53) ZQR_CODELET(61)

} // namespace zqr
