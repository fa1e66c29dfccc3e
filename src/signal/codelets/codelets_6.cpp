#include "signal/codelets/codelet.h"

namespace zqr {

ZQR_CODELET(6) ZQR_CODELET(14) ZQR_CODELET(22) ZQR_CODELET(30)
ZQR_CODELET(38) ZQR_CODELET(46) ZQR_CODELET(54) ZQR_CODELET(62)

} // namespace zqr
