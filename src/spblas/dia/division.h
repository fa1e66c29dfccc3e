#pragma once

#if __has_include("common/division.h")
#include "common/division.h"
#else
#include "lapack/division.h"
namespace zqr::spblas {
using lapack::fast_quotient;
}
#endif
