// Every copy against a loop over its elements, in whole numbers, so that results are exact. Whole arrays are compared:
// what lies between the lines must stay.
#pragma once

#include "common/zqr.h"
#include <gtest/gtest.h>
#include <vector>

namespace zqr {

template <class T> std::vector<T> numbers(size_t n)
{
    std::vector<T> x(n);
    int i = 0;
    for (T& v : x) {
        i = (i * 75 + 74) % 65537;
        if constexpr (is_complex<T>) v = T(i % 1001, i % 77 - 38);
        else v = T(i % 1001 - 500);
    }
    return x;
}

template <class T> T factor()
{
    if constexpr (is_complex<T>) return T(2, -3);
    else return 3;
}

// Element (i, j) of op(a), for matrices stored by rows; by columns, the two change places on both sides.
template <class T> T element(const std::vector<T>& a, char op, size_t i, size_t j, size_t ld, size_t stride = 1)
{
    op &= ~0x20;
    if (op == 'T' || op == 'C') std::swap(i, j);
    const T x = a[i * ld + j * stride];
    return op == 'R' || op == 'C' ? conj(x) : x;
}

inline bool transposes(char op) { return op == 'T' || op == 'C' || op == 't' || op == 'c'; }

} // namespace zqr
