// Matrices with NaN wherever nothing may be read.
#pragma once

#include "tests/numbers.h"

using namespace zqr;

// Every argument travels by address, so that one prototype serves all routines.
using Routine = void(const void*, ...);
#define DECLARE(name) extern "C" void name(const void*, ...);
#define KERNEL(name) DECLARE(zqr_blas_r7v_##name)

template <class T> T narrow(Wide a)
{
    if constexpr (is_complex<T>) return {(Real<T>)a.re, (Real<T>)a.im};
    else return (T)a.re;
}

template <class T> bool near(T a, Wide b, int terms)
{
    return size(wide(a) - b) <= 8 * (terms + 4 + size(b)) * epsilon<T>;
}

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
