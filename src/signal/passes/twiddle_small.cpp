// Worth up to a quarter for factors 3 and 4; larger ones lose by it.
#pragma GCC optimize("schedule-insns", "sched-pressure")

#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr::signal {

ZQR_TWIDDLE_EXPORTS(2)
ZQR_TWIDDLE_EXPORTS(3)
ZQR_TWIDDLE_EXPORTS(4)

} // namespace zqr::signal
