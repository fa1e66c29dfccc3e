#include "dft/backends/real_short.h"

namespace zqr {
ZQR_SHORT_REALS(d, double)
} // namespace zqr
