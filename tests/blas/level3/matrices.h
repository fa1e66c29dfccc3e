// Matrices of small whole numbers, which add up to the same bits in every order, among NaNs that nobody may touch.
#pragma once

#include "tests/memory.h"
#include "tests/blas/whole_numbers.h"
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

namespace zqr {

// Every argument travels by address, so that one type serves all routines.
using Call = int(const void*, ...);

enum Part { everything, upper_triangle, lower_triangle };

template <class T> struct Matrix {
    int rows, columns, ld = rows + 1 + rand() % 3;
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
                if (part == everything || (part == upper_triangle ? i <= j : i >= j)) (*this)(i, j) = whole_number<T>();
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
