// g++ orders these butterflies badly for eight registers unless told to mind them: up to 40 % for factors 3 and 5.
// Larger ones lose by it.
#pragma GCC optimize("schedule-insns", "sched-pressure")

#include "signal/dft/kernels.h"
#include "signal/passes/passes.h"

namespace zqr {

ZQR_TWIDDLE_EXPORTS(2)
ZQR_TWIDDLE_EXPORTS(3)
ZQR_TWIDDLE_EXPORTS(4)
ZQR_TWIDDLE_EXPORTS(5)

} // namespace zqr
