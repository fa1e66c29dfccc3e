/*
 * Checks scalar helpers against values worked out by hand, with numbers near the limits of their
 * type. The sums of squares share one scale and sum through their whole test, so each call builds
 * on those before it and their order matters.
 */
#include "lapack/auxiliaries.h"
#include "common/division.h"
#include <gtest/gtest.h>
#include <limits>

using namespace zqr;
using namespace zqr::lapack;

TEST(MachineParameters, BothPrecisions)
{
    EXPECT_EQ(zqr_lapack_slamch("Epsilon"), 0x1p-24f);
    EXPECT_EQ(zqr_lapack_dlamch("e"), 0x1p-53);
    EXPECT_EQ(zqr_lapack_dlamch("P"), 0x1p-52);
    EXPECT_EQ(zqr_lapack_slamch("S"), 0x1p-126f);
    EXPECT_EQ(zqr_lapack_dlamch("s"), 0x1p-1022);
}

TEST(SumOfSquares, AnySizeOfNumbers)
{
    const int n = 2, inc = 3, none = 0, one = 1;
    double scale = 0, sum = 1;
    // The state stands for scale² * sum. Squares of 3e300 and 4e300 would overflow, yet the norm
    // comes out as 5e300, and 12e300 more makes 13e300.
    const auto norm = [&] { return scale * std::sqrt(sum); };
    const double large[] = {3e300, 0, 0, 4e300}, infinite[] = {INFINITY}, zero[] = {0}, nan[] = {NAN};
    zqr_lapack_dlassq(&none, nullptr, &one, &scale, &sum);
    zqr_lapack_dlassq(&one, zero, &one, &scale, &sum);
    EXPECT_EQ(norm(), 0);
    zqr_lapack_dlassq(&n, large, &inc, &scale, &sum);
    EXPECT_DOUBLE_EQ(norm(), 5e300);
    const Cx<double> more[] = {{0, 12e300}};
    zqr_lapack_zlassq(&one, more, &one, &scale, &sum);
    EXPECT_DOUBLE_EQ(norm(), 13e300);
    // The second infinity meets a scale that is infinite already, where dividing one by the other
    // would give NaN.
    for (int i = 0; i < 2; i++) zqr_lapack_dlassq(&one, infinite, &one, &scale, &sum);
    zqr_lapack_dlassq(&n, large, &inc, &scale, &sum);
    EXPECT_EQ(norm(), INFINITY);
    zqr_lapack_dlassq(&one, nan, &one, &scale, &sum);
    EXPECT_NE(norm(), norm());
}

TEST(ComplexQuotients, AgreeUpToSignsOfZero)
{
    using namespace lapack;
    for (Cx<double> q : {Cx<double>{3, -4}, {-0.5, 7}, {2, 0}, {0, -2}}) {
        const Cx<double> x = {5, 6}, exact = x * conj(q), square = q * conj(q);
        for (auto y : {quotient(x, q), quotient_by_reciprocal(x, q), scaled_quotient(x, q), x * scaled_reciprocal(q)}) {
            EXPECT_DOUBLE_EQ(y.re, exact.re / square.re);
            EXPECT_DOUBLE_EQ(y.im, exact.im / square.re);
        }
    }
    EXPECT_FALSE(std::signbit(scaled_quotient<double>({1, 0}, {2, 0}).im));
    EXPECT_TRUE(std::signbit(scaled_reciprocal<double>({2, 0}).im));
    // The square of 1e300 overflows, so the textbook formula with |q|² fails here.
    EXPECT_EQ(quotient<double>({1e300, 0}, {1e300, 1e300}), Cx<double>(0.5, -0.5));
}
