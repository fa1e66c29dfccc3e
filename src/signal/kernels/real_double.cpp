#include "signal/dft/kernels.h"
#include "signal/kernels/short.h"

namespace zqr::signal {

ZQR_SHORT_KERNELS(ZQR_SHORT_EXPORT, double, r, r, 64f, Real)

} // namespace zqr::signal
