/*
 * Checks complex division by comparing quotients with fixed values, down to the last bit except
 * where a tolerance is given. The numerators are pairs of doubles, doubles or floats, the divisors
 * doubles or floats, and the cases include very large and very small numbers, zeros and
 * infinities. Each goes through expect, which calls divide once and prints both operands and the
 * quotient in hexadecimal on failure.
 */
#include "xblas/divide.h"
#include <cmath>
#include <gtest/gtest.h>

using namespace zqr;
using namespace zqr::xblas;

namespace {

struct Expected { double re, im, re_tail = 0, im_tail = 0; };

// NaN equals nothing, itself included, so it needs a case of its own. Zeros of either sign count
// as the same.
bool same(double a, double b) { return std::isnan(a) ? std::isnan(b) : a == b; }

template <class N, class D> void expect(Cx<N> n, Cx<D> d, Expected e)
{
    const Cx<N> q = divide(n, d);
    double tails[2] = {};
    // Quotients that are not pairs keep tails of 0 here, which match the defaults in Expected.
    if constexpr (std::is_same_v<N, DoubleDouble>) tails[0] = q.re.tail, tails[1] = q.im.tail;
    const bool heads = same(head(q.re), e.re) && same(head(q.im), e.im);
    EXPECT_TRUE(heads && same(tails[0], e.re_tail) && same(tails[1], e.im_tail))
        << std::hexfloat << '(' << head(n.re) << ", " << head(n.im) << ") / (" << d.re << ", " << d.im << ") = ("
        << head(q.re) << " + " << tails[0] << ", " << head(q.im) << " + " << tails[1] << ')';
}

Cx<DoubleDouble> pair(double re, double im) { return {{re, 0}, {im, 0}}; }
using C = Cx<float>;
using Z = Cx<double>;

TEST(Divide, PairsByDoubles)
{
    const Expected none = {NAN, NAN, NAN, NAN};
    // The exact quotient is 0.5 + 0.5i. The small tails record how the division rounds.
    expect(pair(1, 2), Z(3, 1), {0.5, 0.5, -0x1.3333333333334p-57, 0x1.3333333333333p-57});
    expect(pair(2, 0), Z(1, 1), {1, -1});
    expect(pair(1, 0), Z(0, 2), {0, -0.5});
    expect(pair(0, 0), Z(3, 1), {0, 0});
    expect(pair(1e-320, 0), Z(1e-320), {1, 0});
    expect(pair(1, 0), Z(1e-300), {0x1.7e43c8800759bp+996, 0, 0x1.e9dfd69be7022p+942});
    expect(pair(0x1p-920, 0), Z(1), {0x1p-920, 0});
    expect(pair(3, 0), Z(0x1p-970), {0x1.8p971, 0});
    expect(pair(1, 2), Z(0), none);
    expect(pair(1.2e307, 1), Z(3, 1), none);
    expect(pair(1, 1), Z(1.2e307), none);
    expect(pair(1e301, 0), Z(1), none);
    // Only the real part is lost here: the imaginary one is still 1e-10 / 0.01 = 1e-8.
    const Cx<DoubleDouble> half = divide(pair(1e299, 1e-10), Z(0.01));
    EXPECT_TRUE(std::isnan(half.re.head) && std::isnan(half.re.tail) && half.im.head == 1e-8);
}

TEST(Divide, PairsByFloats)
{
    // A divisor in floats costs accuracy even for a pair: the first head differs from 0.5 by about
    // 4e-9.
    expect(pair(1, 2), C(3, 1),
           {0x1.0000002666666p-1, 0x1.ffffffb333333p-2, 0x1.1eb851f1a9fbep-55, 0x1.c28f5c1cac083p-56});
    expect(pair(1, 0), C(0x1p-140f), {0x1p140, 0});
    EXPECT_TRUE(std::isfinite(divide(pair(1, 2), C(3e38f, 1e37f)).re.head));
}

TEST(Divide, Doubles)
{
    expect(Z(3, 4), Z(1, 1), {3.5, 0.5});
    expect(Z(3, 4), Z(INFINITY, 1), {0, 0});
    expect(Z(3, 4), Z(0), {NAN, NAN});
    expect(Z(0x1p200), Z(0x1p200, 0x1p-300), {1, -0x1p-500});
    // This divisor gives no finite quotient, but twice as much, on the next line, does: 1e-300 /
    // 2^-1072 is about 5.06e22.
    expect(Z(1e-300), Z(0x1p-1073), {INFINITY, NAN});
    EXPECT_NEAR(divide(Z(1e-300), Z(0x1p-1072)).re, 5.06e22, 1e20);

    expect(Z(1), C(3, 1), {0x1.33333323d70a4p-2, -0x1.99999a51eb851p-4});
    expect(Z(1), C(7, 1), {0.13999999987483025, -0.02000000087618828});
    expect(Z(0, 0x1p1023), C(1, 1), {0x1p1022, 0x1p1022});
    expect(Z(1), C(0x1p127f), {0x1p-127, 0});
}

TEST(Divide, Floats)
{
    expect(C(3, 4), C(1, 1), {3.5, 0.5});
    expect(C(1), C(7, 1), {0.14f, -0.020000001f});
    // The square of 2^-120 is too small for a float, and that of 2^126 below too large, yet both
    // quotients must be exact.
    expect(C(0x1p-110f), C(0x1p-120f), {1024, 0});
    expect(C(0x1p127f), C(0x1p126f), {2, 0});
}

} // namespace
