// Vectors to test with, and the routines by type of number.
#pragma once

#include "common/zqr.h"
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>
#include <zqr/blas.h>

namespace zqr {

using Wide = Cx<long double>;
template <class T> Wide wide(T a)
{
    if constexpr (is_complex<T>) return {a.re, a.im};
    else return a;
}
inline long double size(Wide a) { return std::abs(a.re) + std::abs(a.im); }

template <class T> T random_number()
{
    if constexpr (is_complex<T>) {
        const auto re = random_number<Real<T>>();
        return {re, random_number<Real<T>>()};
    } else return T(rand() % 20001 - 10000) / 3000;
}

template <class T> constexpr Real<T> epsilon = sizeof(Real<T>) == 4 ? 0x1p-23 : 0x1p-52;

// n numbers `inc` apart, `offset` bytes past a boundary of 16. NaNs stand before and between them; after the last one
// the memory ends.
template <class T> class Vector {
public:
    Vector(int n, int inc, int offset) : n(n), inc(inc), before(16 + offset)
    {
        bytes = before + (n > 0 ? ((n - 1) * std::abs(inc) + 1) * sizeof(T) : 0);
        if (posix_memalign((void**)&space, 16, bytes)) abort();
        memset(space, 0xff, bytes);
        for (int i = 0; i < n; i++) (*this)[i] = random_number<T>();
    }
    Vector(const Vector& v) : Vector(v.n, v.inc, v.before - 16) { memcpy(space, v.space, bytes); }
    ~Vector() { free(space); }

    T* data() const { return (T*)(space + before); }
    // Number i of the walk.
    struct Element {
        char* at;
        operator T() const { T t; memcpy(&t, at, sizeof t); return t; }
        T operator=(T t) const { memcpy(at, &t, sizeof t); return t; }
    };
    Element operator[](int i) const { return {(char*)(data() + (inc < 0 ? (i - n + 1) * inc : i * inc))}; }

    bool untouched_between() const
    {
        Vector v = *this;
        for (int i = 0; i < n; i++) memset(v[i].at, 0xff, sizeof(T));
        for (int i = 0; i < bytes; i++)
            if (v.space[i] != (char)0xff) return false;
        return true;
    }
    bool operator==(const Vector& v) const { return bytes == v.bytes && !memcmp(space, v.space, bytes); }

private:
    int n, inc, before, bytes;
    char* space;
};

// Calls test(n, incx, incy, offset of x, offset of y) for lengths around the block sizes.
template <class T, class Test> void for_all_vectors(Test test)
{
    const int part = sizeof(Real<T>);
    for (int n : {-1, 0, 1, 2, 3, 5, 8, 12, 17, 33, 34, 40, 67, 140}) {
        for (auto [incx, incy] : {std::pair{1, 1}, {-1, 1}, {1, 2}, {-2, -1}, {-1, -1}, {3, -2}}) {
            for (int ox = 0; ox < 16; ox += part)
                for (int oy = 0; oy < 16; oy += part) {
                    test(n, incx, incy, ox, oy);
                    if (testing::Test::HasFailure()) {
                        FAIL() << "n " << n << ", steps " << incx << ' ' << incy << ", offsets " << ox << ' ' << oy;
                    }
                }
        }
    }
}

template <class T> struct Blas;
#define ZQR_TEST_BLAS(l, T, r)                              \
    template <> struct Blas<T> {                            \
        static constexpr auto axpy = zqr_blas_r7v_x##l##axpy;\
        static constexpr auto axpby = zqr_blas_r7v_x##l##axpby;\
        static constexpr auto rot = zqr_blas_r7v_x##l##rot; \
        static constexpr auto scal = zqr_blas_r7v_x##l##scal;\
        static constexpr auto copy = zqr_blas_r7v_x##l##copy;\
        static constexpr auto swap = zqr_blas_r7v_x##l##swap;\
        static constexpr auto asum = zqr_blas_r7v_x##r##asum;\
        static constexpr auto nrm2 = zqr_blas_r7v_x##r##nrm2;\
        static constexpr auto amax = zqr_blas_r7v_xi##l##amax;\
        static constexpr auto amin = zqr_blas_r7v_xi##l##amin;\
    };
ZQR_TEST_BLAS(s, float, s)
ZQR_TEST_BLAS(d, double, d)
ZQR_TEST_BLAS(c, Cx<float>, sc)
ZQR_TEST_BLAS(z, Cx<double>, dz)

template <class T> struct OfType : testing::Test {};
using AllTypes = testing::Types<float, double, Cx<float>, Cx<double>>;

} // namespace zqr
