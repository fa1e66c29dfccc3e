// Random operands among guards, wide numbers to compare results with, and comparisons bit for bit.
#pragma once

#include "common/zqr.h"
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <utility>
#include <vector>

namespace zqr {

using Wide = Cx<long double>;
template <class T> Wide wide(T a) { return a; }
template <class T> Wide wide(Cx<T> a) { return {a.re, a.im}; }
inline long double size(Wide a) { return hypotl(a.re, a.im); }

template <class T> constexpr Real<T> epsilon = std::numeric_limits<Real<T>>::epsilon();

// Between -1 and 1. Products of these round.
template <class T> T number()
{
    if constexpr (is_complex<T>) {
        const auto re = number<Real<T>>();
        return {re, number<Real<T>>()};
    } else return T(rand() * 0x1p-30 - 1);
}

template <class T> std::vector<T> numbers(int n)
{
    std::vector<T> x(n);
    for (T& v : x) v = number<T>();
    return x;
}

// Equal bit for bit, but that one NaN is as good as another.
template <class T> bool same(T a, T b)
{
    if constexpr (is_complex<T>) return same(a.re, b.re) && same(a.im, b.im);
    else return a == b || (a != a && b != b);
}
template <class T> bool same(const std::vector<T>& a, const std::vector<T>& b)
{
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](T x, T y) { return same(x, y); });
}

// Memory for n numbers that begin `shift` bytes past a boundary of 16: NaN at first, like the margins around them,
// which are left out where the address sanitizer watches.
template <class T> class Array {
#ifdef __SANITIZE_ADDRESS__
    static constexpr int margin = 0;
#else
    static constexpr int margin = 64;
#endif
    int start, length;
    char* space;

    bool is_nan(int from, int to) const
    {
        for (int i = from; i < to; i++)
            if (space[i] != (char)0xff) return false;
        return true;
    }

public:
    Array(int n, int shift) : start(margin + shift), length(n * sizeof(T))
    {
        if (posix_memalign((void**)&space, 16, start + length + margin)) abort();
        memset(space, 0xff, start + length + margin);
    }
    Array(const Array& other) : Array(other.length / sizeof(T), other.start - margin)
    {
        memcpy(data(), other.data(), length);
    }
    Array& operator=(Array other)
    {
        std::swap(start, other.start), std::swap(length, other.length), std::swap(space, other.space);
        return *this;
    }
    ~Array() { free(space); }

    T* data() const { return (T*)(space + start); }
    std::vector<T> copy() const { return {data(), data() + length / sizeof(T)}; }
    bool untouched() const { return is_nan(start, start + length); }
    bool surroundings_kept() const { return is_nan(0, start) && is_nan(start + length, start + length + margin); }
    bool operator==(const Array& other) const
    {
        return length == other.length && !memcmp(data(), other.data(), length);
    }
};

// n random elements, `inc` apart; data() is what a caller passes.
template <class T> struct Strided : Array<T> {
    int n, inc;

    Strided(int n, int inc, int shift) : Array<T>(n > 0 ? 1 + (n - 1) * abs(inc) : 0, shift), n(n), inc(inc)
    {
        for (int i = 0; i < n; i++) (*this)[i] = number<T>();
    }
    int place(int i) const { return (inc < 0 ? i - n + 1 : i) * inc; }
    T& operator[](int i) const { return this->data()[place(i)]; }

    // Whether all but the elements is as it was.
    bool others_kept() const
    {
        Strided v = *this;
        for (int i = 0; i < n; i++) memset((void*)&v[i], 0xff, sizeof(T));
        return this->surroundings_kept() && v.untouched();
    }
};

} // namespace zqr
