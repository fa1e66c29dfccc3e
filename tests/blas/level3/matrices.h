// Matrices of small whole numbers, which add up to the same bits in every order, among NaNs that nobody may touch.
#pragma once

#include "tests/memory.h"
#include "common/zqr.h"
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace zqr {

// Every argument travels by address, so that one type serves all routines.
using Call = int(const void*, ...);

inline int whole(int below)
{
    static unsigned state = 1;
    return (int)((state = state * 1664525u + 1013904223u) >> 8) % below;
}
template <class T> T number()
{
    if constexpr (is_complex<T>) return T(whole(7) - 3, whole(7) - 3);
    else return T(whole(7) - 3);
}
template <class T> bool same(T a, T b)
{
    if constexpr (is_complex<T>) return same(a.re, b.re) && same(a.im, b.im);
    else return a == b || (a != a && b != b);
}

enum Part { everything, upper_triangle, lower_triangle };

template <class T> struct Matrix {
    int rows, columns, ld = rows + 1 + whole(3);
    std::vector<T> x = std::vector<T>(ld * (columns + 1), nothing());

    static T nothing()
    {
        if constexpr (is_complex<T>) return T(NAN, NAN);
        else return T(NAN);
    }
    Matrix(int rows, int columns, Part part = everything) : rows(rows), columns(columns)
    {
        for (int j = 0; j < columns; j++)
            for (int i = 0; i < rows; i++)
                if (part == everything || (part == upper_triangle ? i <= j : i >= j)) (*this)(i, j) = number<T>();
    }
    T& operator()(int i, int j) { return x[i + j * ld]; }
    // Element (i, j) of op(X).
    T op(char trans, int i, int j)
    {
        return is(&trans, 'N') ? (*this)(i, j) : is(&trans, 'T') ? (*this)(j, i) : conj((*this)(j, i));
    }
    T* data() { return x.data(); }
    friend bool operator==(const Matrix& a, const Matrix& b)
    {
        for (size_t i = 0; i < a.x.size(); i++)
            if (!same(a.x[i], b.x[i])) return false;
        return true;
    }
};

} // namespace zqr
