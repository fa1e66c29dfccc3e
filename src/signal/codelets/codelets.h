// Transforms of 2 to 64 complex numbers as straight-line code.
#pragma once

#include "common/zqr.h"

namespace zqr {

// Element i of line v is at[i * stride + v * dist].
template <class C> struct Strided {
    C* at;
    int stride, dist;
};

constexpr int longest_codelet = 64;

// Transforms the lines that fill a register, one of double or two of float, and multiplies the results by the scale.
// All numbers are read before the first is written. Two lines of float may be the same one, with distances of 0.
template <class T> using Codelet = void (*)(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, T scale);

// For 2 <= n <= longest_codelet.
template <class T> Codelet<T> codelet(int n);

} // namespace zqr
