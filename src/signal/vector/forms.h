// The forms in which the vector primitives are exported. Each operation is written once, without checks, as
//     f(x, y, dst, len, ...)    y: a second vector or a constant
#pragma once

#include "signal/common.h"
#include <type_traits>

namespace zqr::signal::vectors {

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

// checked tests the arguments first; in_place has the parameters of the forms that overwrite their last operand.
template <auto f> struct Form;
template <class Result, class X, class Y, class D, class... More, Result (*f)(const X*, Y, D*, int, More...)>
struct Form<f> {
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

// The same for operations with one operand: f(x, dst, len).
template <class Result, class X, class D, Result (*f)(const X*, D*, int)> struct Form<f> {
    static int checked(const X* x, D* dst, int len)
    {
        const int bad = fault(len, x, dst);
        if (!bad) f(x, dst, len);
        return bad;
    }
    static Result in_place(D* x, int len) { return f((const X*)x, x, len); }
};

// Scaled operations end in a factor: results are divided by 2^factor. Kernels each serve a range of factors.
constexpr int bound = -31;  // leaves only the sign of a result, as all below it do
template <auto f> struct Factor;
template <class X, class Y, class D, void (*f)(const X*, Y, D*, int, int)> struct Factor<f> {
    template <int factor> static void is(const X* x, Y y, D* dst, int len) { f(x, y, dst, len, factor); }
    static void minus(const X* x, Y y, D* dst, int len, int shift) { f(x, y, dst, len, -shift); }
};

} // namespace zqr::signal::vectors

// ---- Names

// The star lets constants that point to a function stand for it.
#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_##name, *__VA_ARGS__)

// A form of an operation: NAMEmode, in place NAME_Imode, or both.
#define EXPORT_ONE(name, mode, ...) EXPORT(name##mode, __VA_ARGS__)
#define EXPORT_IN_PLACE(name, mode, ...) EXPORT(name##_I##mode, Form<__VA_ARGS__>::in_place)
#define EXPORT_BOTH(name, mode, ...)    \
    EXPORT_ONE(name, mode, __VA_ARGS__) \
    EXPORT_IN_PLACE(name, mode, __VA_ARGS__)

// The kernels of a scaled operation, in one of these forms.
#define KERNELS_BUT_BOUND(form, name, ...)              \
    form(owns##name, , Factor<__VA_ARGS__>::is<0>)      \
    form(owns##name, _1Sfs, Factor<__VA_ARGS__>::is<1>) \
    form(owns##name, _PosSfs, __VA_ARGS__)              \
    form(owns##name, _NegSfs, Factor<__VA_ARGS__>::minus)
#define KERNELS(form, name, ...)               \
    KERNELS_BUT_BOUND(form, name, __VA_ARGS__) \
    form(owns##name, _Bound, Factor<__VA_ARGS__>::is<bound>)

// The operation itself, with checks and any factor.
#define SCALED(name, ...)                                \
    EXPORT(rvos##name##_Sfs, Form<__VA_ARGS__>::checked) \
    EXPORT(rvos##name##_ISfs, Form<Form<__VA_ARGS__>::checked>::in_place)
