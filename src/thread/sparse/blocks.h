#pragma once

#include "sparse/common.h"
#include "sparse/record.h"

namespace zqr::sparse {

// y = alpha op(A) x + beta y for a part of a square matrix of blocks, as it is stored. Answers false, and changes
// nothing, where no kernel does that.
template <class T>
bool multiply_part(int operation, T alpha, const sparse_handle& h, Descriptor d, const T* x, T beta, T* y);

} // namespace zqr::sparse
