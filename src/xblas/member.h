// The exported routines. A family is one function for all its members,
//     template <class Y, class A, class X>
//     void gemv(const Member&, Order, int trans, ..., Scalar<Y> alpha, const A* a, int lda, const X* x, ..., Y* y, ...)
// and one line that exports them: ZQR_XBLAS_ALL(EXPORT, gemv, ordered).
#pragma once

#include "common/zqr.h"
#include <algorithm>
#include <type_traits>
#include <zqr/xblas.h>

namespace zqr::xblas {

// A type of its own, so that it is known where it stands among a function's arguments.
enum Order : int { by_rows = blas_rowmajor, by_columns = blas_colmajor };

void report(const char* name, int position, int value, const char* text);

struct Member {
    const char* name;
    const char* short_name;  // without _x: what some families report
    int prec;

    bool known_precision() const { return prec >= blas_prec_single && prec <= blas_prec_extra; }
    // Reports an argument by its position in the list by value.
    void reject(int position, int value) const { report(name, -position, value, nullptr); }
    Member renamed() const { return {short_name, short_name, prec}; }
};

// A real factor travels by value, a complex one by address.
template <class Y> using Scalar = std::conditional_t<is_complex<Y>, const Y*, Y>;
template <class Y> ZQR_INLINE Y value(Y y) { return y; }
template <class Y> ZQR_INLINE Y value(const Y* y) { return *y; }

// A text as a template argument.
template <size_t n> struct Text {
    char text[n];
    constexpr Text(const char (&from)[n]) { std::copy_n(from, n, text); }
    constexpr Text without_x() const
    {
        Text t = *this;
        if (t.text[n - 2] == 'x' && t.text[n - 3] == '_') t.text[n - 3] = 0;
        return t;
    }
};

// What callers see of a member: its arguments by value or by address, with or without the precision.
template <auto function, Text text, class Type = decltype(function)> struct Entry;
template <auto function, Text text, class... P> struct Entry<function, text, void (*)(const Member&, P...)> {
    template <class T> using Address = std::conditional_t<std::is_pointer_v<T>, T, const T*>;
    template <class T> static ZQR_INLINE T read(Address<T> p)
    {
        if constexpr (std::is_pointer_v<T>) return p;
        else return *p;
    }

    static constexpr Text short_text = text.without_x();
    static constexpr Member member(int prec) { return {text.text, short_text.text, prec}; }

    static void fixed(P... p) { function(member(blas_prec_single), p...); }
    static void chosen(P... p, int prec) { function(member(prec), p...); }
    static void fixed_at(Address<P>... p) { fixed(read<P>(p)...); }
    static void chosen_at(Address<P>... p, const int* prec) { chosen(read<P>(p)..., *prec); }
};

// The same function for matrices stored by columns.
template <auto function, class Type = decltype(function)> struct Columns { static constexpr auto call = function; };
template <auto function, class... P> struct Columns<function, void (*)(const Member&, Order, P...)> {
    static void call(const Member& member, P... p) { function(member, by_columns, p...); }
};

template <char letter> struct Letter;
template <> struct Letter<'s'> { using Type = float; };
template <> struct Letter<'d'> { using Type = double; };
template <> struct Letter<'c'> { using Type = Cx<float>; };
template <> struct Letter<'z'> { using Type = Cx<double>; };

#define EXPORT(family, name, order, prec, y, a, x)                                               \
    constexpr auto name = family<Letter<#y[0]>::Type, Letter<#a[0]>::Type, Letter<#x[0]>::Type>; \
    ZQR_EXPORT_AS(zqr_xblas_r7v_BLAS_##name, Entry<name, "BLAS_" #name>::prec)                   \
    ZQR_EXPORT_AS(zqr_xblas_r7v_blas_##name, Entry<Columns<name>::call, "BLAS_" #name>::prec##_at)

} // namespace zqr::xblas
