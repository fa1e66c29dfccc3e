#include "dft/backends/real_short.h"

namespace zqr::dft {
ZQR_SHORT_REALS(d, double)
} // namespace zqr::dft
