#include "signal/dft/kernels.h"
#include "signal/kernels/short.h"

namespace zqr::signal {

ZQR_SHORT_KERNELS(ZQR_SHORT_EXPORT, float, r, r, 32f, Real)

} // namespace zqr::signal
