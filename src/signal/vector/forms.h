// The forms in which the vector primitives are exported. Each operation is written once, without checks, as
//     f(x, y, dst, len, ...)    y: a second vector or a constant
// Calling<f>::checked tests its arguments first, Calling<f>::in_place has the parameters of the forms that overwrite
// their last operand.
#pragma once

#include "signal/common.h"
#include <type_traits>

namespace zqr {

template <class T> bool is_null(T) { return false; }
template <class T> bool is_null(T* p) { return !p; }

// No array is longer than an int counts bytes.
template <class T> bool too_long(int, T) { return false; }
template <class T> bool too_long(int len, T*) { return int64_t(len) * int(sizeof(T)) > INT32_MAX; }

// What is wrong with the arguments of an operation on vectors of this length, or 0.
template <class... Args> int fault(int len, Args... args)
{
    if ((is_null(args) || ...)) return null_pointer;
    return len < 1 || (too_long(len, args) || ...) ? bad_length : primitive_ok;
}

template <auto f> struct Calling;
template <class Result, class X, class Y, class D, class... More, Result (*f)(const X*, Y, D*, int, More...)>
struct Calling<f> {
    static int checked(const X* x, Y y, D* dst, int len, More... more)
    {
        const int bad = fault(len, x, y, dst);
        if (!bad) f(x, y, dst, len, more...);
        return bad;
    }

    static constexpr bool vectors = std::is_pointer_v<Y>;
    static Result in_place(std::conditional_t<vectors, const X*, Y> other, D* dst, int len, More... more)
    {
        if constexpr (vectors) return f(other, dst, dst, len, more...);
        else return f(dst, other, dst, len, more...);
    }
};

// A function of this shape and its twin in place, under the names zqr_dft_r7v_{rvos,owns}NAME and NAME_I.
#define EXPORT_BOTH(layer, name, ...)                        \
    ZQR_EXPORT_AS(zqr_dft_r7v_##layer##name, __VA_ARGS__)    \
    ZQR_EXPORT_AS(zqr_dft_r7v_##layer##name##_I, Calling<__VA_ARGS__>::in_place)

} // namespace zqr
