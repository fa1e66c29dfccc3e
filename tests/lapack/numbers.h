// Random operands, and results compared bit for bit, where one NaN is as good as another.
#pragma once

#include "../blas/level2/operands.h"

template <class T> bool same(T a, T b)
{
    if constexpr (is_complex<T>) return same(a.re, b.re) && same(a.im, b.im);
    else return a == b || (a != a && b != b);
}
template <class T> bool same(const std::vector<T>& a, const std::vector<T>& b)
{
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](T x, T y) { return same(x, y); });
}

template <class T> std::vector<T> numbers(int n)
{
    std::vector<T> x(n);
    for (T& v : x) v = number<T>();
    return x;
}
