// Products of a triangle with a matrix. They take a triangular system the other way: from X in the place of B to B.
#pragma once

#include "blas/level3/trsm.h"

namespace zqr::blas {

template <class T> void multiply(const TriangularSystem<T>&, T alpha);
// With a real triangle packed by columns, and no memory.
template <class T> void multiply_packed(const TriangularSystem<T>&, T alpha);

// Unlike a solve, for which unknown letters conjugate.
ZQR_INLINE Op op_of_product(const char* transa)
{
    return is(transa, 'N') ? Op::plain : is(transa, 'C') ? Op::adjoint : Op::transposed;
}

} // namespace zqr::blas
