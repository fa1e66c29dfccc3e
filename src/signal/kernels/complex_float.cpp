#include "signal/dft/kernels.h"
#include "signal/kernels/short.h"

namespace zqr::signal {

ZQR_SHORT_KERNELS(ZQR_SHORT_EXPORT, float, c, c, 32fc, Complex)

} // namespace zqr::signal
