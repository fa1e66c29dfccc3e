#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(3) ZQR_CODELET(11) ZQR_CODELET(19) ZQR_CODELET(27)
ZQR_CODELET(35) ZQR_CODELET(43) ZQR_CODELET(51) ZQR_CODELET(59)

} // namespace zqr
