#include "dft/backends/real_short.h"

namespace zqr {
ZQR_SHORT_REALS(s, float)
} // namespace zqr
