// Operands with NaN wherever nothing may be read, and wide numbers to compare results with.
#pragma once

#include "common/zqr.h"
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <vector>

using namespace zqr;

// Every argument travels by address, so that one prototype serves all routines.
using Routine = void(const void*, ...);
#define DECLARE(name) extern "C" void name(const void*, ...);
#define KERNEL(name) DECLARE(zqr_blas_r7v_##name)

using Wide = Cx<long double>;
template <class T> Wide wide(T a) { return a; }
template <class T> Wide wide(Cx<T> a) { return {a.re, a.im}; }
template <class T> T narrow(Wide a)
{
    if constexpr (is_complex<T>) return {(Real<T>)a.re, (Real<T>)a.im};
    else return (T)a.re;
}

template <class T> T number()
{
    if constexpr (is_complex<T>) return {number<Real<T>>(), number<Real<T>>()};
    else return T(rand() * 0x1p-30 - 1);  // products of these round
}
template <class T> bool near(T a, Wide b, int terms)
{
    const Wide d = wide(a) - b;
    return hypotl(d.re, d.im) <= 8 * (terms + 4 + hypotl(b.re, b.im)) * std::numeric_limits<Real<T>>::epsilon();
}

// Numbers that begin `shift` bytes after a 16-byte boundary, NaN at first, like all that surrounds them.
template <class T> class Array {
    static constexpr int margin = 64;
    std::vector<Real<T>> all;
    size_t start, size;

public:
    Array(int n, int shift) : all(n * sizeof(T) / sizeof(Real<T>) + 3 * margin, Real<T>(NAN)), size(n)
    {
        start = margin + (-(uintptr_t)all.data() - margin) % 16 + shift;
    }
    Array(const Array& other) = delete;
    T* data() { return (T*)((char*)all.data() + start); }
    std::vector<T> copy() { return {data(), data() + size}; }
    // Whether everything around the numbers is as it was.
    bool surroundings_kept()
    {
        const char* bytes = (const char*)all.data();
        const Real<T> nan = NAN;
        for (size_t i = 0; i + sizeof nan <= all.size() * sizeof nan; i += sizeof nan) {
            const bool inside = i + sizeof nan > start && i < start + size * sizeof(T);
            if (!inside && memcmp(bytes + i, &nan, sizeof nan)) return false;
        }
        return true;
    }
};

// n random elements of a vector; data() is what a caller passes.
template <class T> struct Vector : Array<T> {
    int n, inc;

    Vector(int n, int inc, int shift) : Array<T>(n ? 1 + (n - 1) * abs(inc) : 0, shift), n(n), inc(inc)
    {
        for (int k = 0; k < n; k++) (*this)[k] = number<T>();
    }
    int place(int k) const { return (inc < 0 ? k - n + 1 : k) * inc; }
    T& operator[](int k) { return this->data()[place(k)]; }
};

// How a matrix is stored; rows and columns count from 0.
struct Storage {
    enum Form { full, band, packed } form;
    char uplo;  // of a triangle, or ' '
    int m, n, kl, ku, lda;

    // Where element i, j lies, or -1.
    int place(int i, int j) const
    {
        if ((uplo == 'U' && i > j) || (uplo == 'L' && i < j)) return -1;
        if (form == full) return i + j * lda;
        if (form == band) return i - j > kl || j - i > ku ? -1 : ku + i - j + j * lda;
        return uplo == 'U' ? i + j * (j + 1) / 2 : i + j * (2 * n - j - 1) / 2;
    }
    int size() const { return form == packed ? n * (n + 1) / 2 : lda * n; }
};

template <class T> struct Matrix : Array<T>, Storage {
    Matrix(const Storage& storage, int shift) : Array<T>(storage.size(), shift), Storage(storage)
    {
        for (int j = 0; j < n; j++) {
            for (int i = 0; i < m; i++) {
                if (place(i, j) < 0) continue;
                T& t = this->data()[place(i, j)] = number<T>();
                if constexpr (is_complex<T>) {
                    if (i == j && uplo != ' ') t.im = NAN;
                }
            }
        }
    }
    Wide stored(int i, int j) { return place(i, j) < 0 ? Wide(0) : wide(this->data()[place(i, j)]); }
    // A triangle stands for a symmetric or Hermitian matrix, whose diagonal is real.
    Wide operator()(int i, int j)
    {
        if (uplo == ' ') return stored(i, j);
        if (i == j) return stored(i, j).re;
        return (uplo == 'U') == (i < j) ? stored(i, j) : conj(stored(j, i));
    }
};
