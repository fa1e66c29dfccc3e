// Worth up to a quarter for factors 3 and 4; larger ones lose by it. Short loops take up to 40 % longer where they
// cross a cache line: their places must not depend on what is linked before them.
#pragma GCC optimize("schedule-insns", "sched-pressure", "align-functions=64")

#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr::signal {

ZQR_TWIDDLE_EXPORTS(2)
ZQR_TWIDDLE_EXPORTS(3)
ZQR_TWIDDLE_EXPORTS(4)

} // namespace zqr::signal
