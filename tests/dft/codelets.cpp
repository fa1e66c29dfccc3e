/*
 * Checks the small transforms of lengths 2 to 64, which are reached through one table of function
 * pointers for each direction. Input made by noise, or built by hand, goes through transform,
 * which picks the codelet by length, runs it both out of place and in place, and returns the
 * result. The tests compare that result with a direct long double sum, or demand exact values
 * where the arithmetic allows them. Direction is a signed number that also gives the sign of the
 * angle.
 */
#include "dft/dfti/node.h"
#include "signal/gen/lanes.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

using namespace zqr;
using namespace zqr::dft;
using namespace zqr::signal;

using Codelet = int (*)(const Cx<double>*, Cx<double>*, const DftNode*, void*);
extern "C" const Codelet zqr_dft_r7v_zsmallradix_forward[64], zqr_dft_r7v_zsmallradix_inverse[64];

namespace {

using Numbers = std::vector<Cx<double>>;

// The values follow from the index alone, so a failure repeats with the same numbers.
Numbers noise(int n)
{
    Numbers x(n);
    for (int i = 0; i < n; i++) x[i] = {sin(i * i * 0.3 + 1), cos(i * i * 0.7 + 2)};
    return x;
}

// The scale of the other direction is NAN, so a codelet that reads the wrong field spoils its
// whole result. The bytes of the in-place run are compared, which also tells -0 from 0 and works
// when the result holds NaN.
Numbers transform(int sign, const Numbers& x, double scale = 1)
{
    static DftNode record{};
    record.commit_forward_scale = sign == forward ? scale : NAN;
    record.commit_backward_scale = sign == forward ? NAN : scale;
    Numbers y(x.size());
    const Codelet* const table = sign == forward ? zqr_dft_r7v_zsmallradix_forward : zqr_dft_r7v_zsmallradix_inverse;
    // Tables start at length 2: length 5 is entry 3.
    const Codelet codelet = table[x.size() - 2];
    EXPECT_EQ(codelet(x.data(), y.data(), &record, nullptr), 0);
    Numbers in_place = x;
    codelet(in_place.data(), in_place.data(), &record, nullptr);
    EXPECT_EQ(memcmp(in_place.data(), y.data(), y.size() * sizeof y[0]), 0);
    return y;
}

class Codelets : public testing::TestWithParam<int> {};

TEST_P(Codelets, FollowTheDefinition)
{
    const int n = GetParam();
    const Numbers x = noise(n);
    for (int sign : {forward, inverse}) {
        const Numbers y = transform(sign, x, 1.3);
        for (int k = 0; k < n; k++) {
            Cx<long double> sum = 0;
            for (int j = 0; j < n; j++) {
                // Reducing j * k modulo n first keeps the angle within one turn, so the reference
                // sum loses no accuracy to large arguments.
                const long double angle = sign * 2 * acosl(-1) * (j * k % n) / n;
                sum += Cx<long double>(x[j].re, x[j].im) * Cx<long double>(cosl(angle), sinl(angle));
            }
            EXPECT_NEAR(y[k].re, double(sum.re * 1.3L), 2e-14);
            EXPECT_NEAR(y[k].im, double(sum.im * 1.3L), 2e-14);
        }
    }
}

TEST_P(Codelets, AreExactWhereTheyCanBe)
{
    const int n = GetParam();
    for (int sign : {forward, inverse}) {
        Numbers x(n);
        x[0] = {0.3, -0.7};
        for (const auto& z : transform(sign, x, 1.7)) EXPECT_EQ(z, Cx<double>(0.3 * 1.7, -0.7 * 1.7));
        // Zeros must come out as +0; a plain comparison with 0 would let -0 pass.
        for (const auto& z : transform(sign, Numbers(n))) EXPECT_FALSE(std::signbit(z.re) || std::signbit(z.im));
        EXPECT_EQ(transform(sign, Numbers(n, 1))[0], Cx<double>(n));

        x = noise(n);
        for (auto& z : x) z.im = 0;
        const Numbers y = transform(sign, x);
        EXPECT_EQ(y[0].im, 0);
        // Real input gives a spectrum with exact conjugate pairs. For even n, k = n / 2 is its own
        // partner, so its imaginary part must be zero.
        for (int k = 1; k < n; k++) EXPECT_EQ(y[k], conj(y[n - k]));

        // The scale is one product at the end.
        const Numbers scaled = transform(sign, x, 0.1);
        for (int k = 0; k < n; k++) EXPECT_EQ(scaled[k], Cx<double>(y[k].re * 0.1, y[k].im * 0.1));
    }
}

// A NaN reaches the parts of the result whose factor for it is not zero, and no others.
TEST_P(Codelets, KeepNanWhereItBelongs)
{
    const int n = GetParam();
    for (int sign : {forward, inverse})
        for (int j = 0; j < n; j++)
            for (bool imaginary : {false, true}) {
                Numbers x = noise(n);
                (imaginary ? x[j].im : x[j].re) = NAN;
                const Numbers y = transform(sign, x);
                for (int k = 0; k < n; k++) {
                    const int m = j * k % n;
                    // The angle is m / n of a turn. The cosine vanishes at a quarter and three
                    // quarters, the sine at zero and a half. With n = 8, j = 1, k = 2, m is 2 and
                    // the cosine is zero, so a NaN real part reaches only the imaginary part of
                    // y[2].
                    const bool cosine = 4 * m != n && 4 * m != 3 * n, sine = m != 0 && 2 * m != n;
                    ASSERT_EQ(std::isnan(y[k].re), imaginary ? sine : cosine) << j << " to " << k;
                    ASSERT_EQ(std::isnan(y[k].im), imaginary ? cosine : sine) << j << " to " << k;
                }
            }
}

INSTANTIATE_TEST_SUITE_P(Length, Codelets, testing::Range(2, 65));

TEST(CodeletsOf10And50, GiveExactZerosForEqualAndAlternatingNumbers)
{
    for (int n : {10, 50})
        for (int sign : {forward, inverse})
            for (int peak : {0, n / 2}) {
                // Equal numbers leave a single peak at 0. With the odd ones negated it moves to n
                // / 2, and the other results must cancel exactly, not just nearly.
                Numbers x(n, {0.1, -0.7});
                if (peak)
                    for (int j = 1; j < n; j += 2) x[j] = -x[j];
                const Numbers y = transform(sign, x, 0.3);
                for (int k = 0; k < n; k++) EXPECT_EQ(y[k] == Cx<double>(0), k != peak) << n << ", " << k;
            }
}

TEST(CodeletTables, EndWithNull)
{
    EXPECT_EQ(zqr_dft_r7v_zsmallradix_forward[63], nullptr);
    EXPECT_EQ(zqr_dft_r7v_zsmallradix_inverse[63], nullptr);
}

} // namespace
