// Codelets as kernels of a dimension, for complex lines in natural order.
#pragma once

#include "dft/dfti/node.h"
#include "signal/codelets/codelets.h"

namespace zqr::dft {
using namespace signal;

// Entry n - 2 transforms n numbers, and a null pointer ends the table.
struct CodeletKernels { DimensionKernel of_length[longest_codelet]; };
ZQR_EXPORT const CodeletKernels zqr_dft_r7v_zsmallradix_forward, zqr_dft_r7v_zsmallradix_inverse;

// Null for lengths without a codelet. Those that are not `scaled` ignore the dimension's scale.
template <class T> DimensionKernel codelet_kernel(int n, bool backward, bool scaled);

// The same with one more, of 128 numbers in double precision.
template <class T> DimensionKernel line_kernel(int n, bool backward, bool scaled);

} // namespace zqr::dft
