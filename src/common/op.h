// What a routine does to a matrix before it uses it.
#pragma once

#include "common/zqr.h"

namespace zqr {

// The adjoint is transposed and conjugated.
enum class Op { plain, transposed, adjoint, conjugated };

constexpr bool transposes(Op op) { return op == Op::transposed || op == Op::adjoint; }
constexpr bool conjugates(Op op) { return op >= Op::adjoint; }

// What the option letter of a matrix of T asks for; unknown letters ask for the adjoint.
template <class T> ZQR_INLINE Op op(const char* trans)
{
    return is(trans, 'N') ? Op::plain : is(trans, 'T') || !is_complex<T> ? Op::transposed : Op::adjoint;
}

} // namespace zqr
