// Vectors of all kinds, and the routines by type of number.
#pragma once

#include "tests/numbers.h"
#include <zqr/blas.h>

namespace zqr {

// Calls test(n, incx, incy, offset of x, offset of y) for lengths around the block sizes.
template <class T, class Test> void for_all_vectors(Test test)
{
    // Offsets go up by one real number, not by one element, so complex vectors also begin in the
    // middle of their own size. Float gives 4 x 4 pairs of offsets, double 2 x 2.
    const int part = sizeof(Real<T>);
    for (int n : {-1, 0, 1, 2, 3, 5, 8, 12, 17, 33, 34, 40, 67, 140}) {
        for (auto [incx, incy] : {std::pair{1, 1}, {-1, 1}, {1, 2}, {-2, -1}, {-1, -1}, {3, -2}}) {
            for (int ox = 0; ox < 16; ox += part)
                for (int oy = 0; oy < 16; oy += part) {
                    test(n, incx, incy, ox, oy);
                    // The first failure ends the whole run and names its combination, which the
                    // test itself does not know how to print. Otherwise one mistake could be
                    // reported for hundreds of combinations.
                    if (testing::Test::HasFailure()) {
                        FAIL() << "n " << n << ", steps " << incx << ' ' << incy << ", offsets " << ox << ' ' << oy;
                    }
                }
        }
    }
}

template <class T> struct Blas;
// l is the letter of the element type. asum and nrm2 take r instead, because their names carry the
// type of the result as well, as in sc and dz.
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
