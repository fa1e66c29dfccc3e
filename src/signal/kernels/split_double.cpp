/*
 * Exports the short kernels for double data in split form.
 */
#include "signal/dft/kernels.h"
#include "signal/kernels/short.h"

namespace zqr::signal {

ZQR_SHORT_KERNELS(ZQR_SHORT_EXPORT, double, cr, c, 64f, Split)

} // namespace zqr::signal
