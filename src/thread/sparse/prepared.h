// Solves with what optimizing has prepared. They answer false, and change nothing, where it has prepared nothing.
#pragma once

#include "sparse/common.h"
#include "sparse/record.h"

namespace zqr::sparse {

// x = alpha op(A)^-1 b
template <class T>
bool solve_prepared(int operation, T alpha, const sparse_handle& h, const Descriptor& d, const T* b, T* x);
// X = alpha A^-1 B for the diagonal blocks of A, without gaps between the lines of X and B
template <class T>
bool divide_prepared(T alpha, const sparse_handle& h, int layout, int columns, const T* b, T* x);
// From alpha x, a symmetric Gauss-Seidel step for A x = b; then y = A x, unless it is null
template <class T>
bool sweep_prepared(T alpha, const sparse_handle& h, int fill, const T* b, T* x, T* y);

} // namespace zqr::sparse
