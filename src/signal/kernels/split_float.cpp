/*
 * Exports the short kernels for float data in split form.
 */
#include "signal/dft/kernels.h"
#include "signal/kernels/short.h"

namespace zqr::signal {

ZQR_SHORT_KERNELS(ZQR_SHORT_EXPORT, float, cr, c, 32f, Split)

} // namespace zqr::signal
