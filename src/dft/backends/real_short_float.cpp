#include "dft/backends/real_short.h"

namespace zqr::dft {
ZQR_SHORT_REALS(s, float)
} // namespace zqr::dft
