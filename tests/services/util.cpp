/*
 * Calls small helpers of the service layer with edge cases: padded strings, option letters, signs,
 * powers, rounding, complex absolute values and roots, and the division of work among threads.
 * Many arguments go by pointer, so the cases sit in variables whose addresses are passed. Two
 * local helpers, joined and shares, turn a result into a string that is compared as a whole.
 */
#include "zqr/service.h"
#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <string>

// Gives strcat2 a buffer of size + 1 stars. The last star must survive: with size 3, "AB" and "CD"
// become "ABC*", cut at the size and without a closing zero.
static std::string joined(std::string a, std::string b, int size)
{
    std::string to(size + 1, '*');
    const int la = a.size(), lb = b.size();
    zqr_serv_strcat2(to.data(), a.data(), b.data(), &size, &la, &lb);
    return to;
}

TEST(Strings, PaddedWithBlanks)
{
    EXPECT_EQ(joined("AB", "", 5), "AB   *");
    EXPECT_EQ(joined("AB", "CD", 5), "ABCD *");
    EXPECT_EQ(joined("AB", "CD", 3), "ABC*");
    EXPECT_EQ(joined("AB", "CD", 1), "A*");
    EXPECT_EQ(joined("AB", "CD", 0), "*");
    char to[] = "*****";
    const int size = 4, length = 2;
    zqr_serv_strcpy(to, "AB", &size, &length);
    EXPECT_STREQ(to, "AB  *");
}

TEST(Strings, OptionLetters)
{
    // '[' and '{', like '@' and the backtick, differ by 32 just as a capital and its small letter
    // do, so ignoring that one bit is not enough.
    const struct { char a, b; int same; } cases[] = {
        {'n', 'N', 1}, {'N', 'N', 1}, {'[', '{', 0}, {'@', '`', 0}, {'n', 'm', 0}, {'\xe4', '\xc4', 0},
    };
    for (auto c : cases) EXPECT_EQ(zqr_serv_lsame(&c.a, &c.b), c.same) << c.a << c.b;
    EXPECT_EQ(zqr_serv_lsame(nullptr, nullptr), 0);
}

TEST(Numbers, Sign)
{
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // The result has the size of a and the sign of b, where 0. and this NaN count as positive. A
    // zero a comes back with its own sign.
    const struct { double a, b, want; } cases[] = {
        {-3, 0., 3}, {3, -1, -3}, {-3, -1, -3}, {3, 2, 3}, {-3, nan, 3}, {0., -1, 0.}, {-0., 1, -0.},
    };
    for (auto c : cases) {
        const double r = zqr_serv_d_sign(&c.a, &c.b);
        EXPECT_EQ(r, c.want) << c.a << ' ' << c.b;
        EXPECT_EQ(std::signbit(r), std::signbit(c.want)) << c.a << ' ' << c.b;
    }
}

TEST(Numbers, IntegerPower)
{
    const struct { double x; int n; double want; } cases[] = {
        {2, -3, 0.125}, {0, 0, 1}, {3, 5, 243}, {-2, 31, -2147483648.}, {1e200, 1, 1e200}, {0, -1, INFINITY},
    };
    for (auto c : cases) EXPECT_EQ(zqr_serv_d_powi(&c.x, &c.n), c.want) << c.x << ' ' << c.n;
    const float third = 3;
    const int minus = -2;
    EXPECT_EQ(zqr_serv_s_powi(&third, &minus), (1 / 3.f) * (1 / 3.f));
}

TEST(Numbers, ToIntegersAndBack)
{
    // Halves round away from zero. Adding 0.5 to 0.49999999999999994 gives 1 in double arithmetic,
    // so adding a half and truncating would miss the 0.
    const struct { double x; int truncated, rounded; } cases[] = {
        {2.5, 2, 3}, {-2.5, -2, -3}, {-0.4, 0, 0}, {7, 7, 7}, {0.49999999999999994, 0, 0},
    };
    for (auto c : cases) {
        EXPECT_EQ(zqr_serv_d_int(&c.x), c.truncated);
        EXPECT_EQ(zqr_serv_d_round(&c.x), c.rounded);
    }
    const float odd = 8388609;  // half of the next number is more than it can hold
    EXPECT_EQ(zqr_serv_s_round(&odd), 8388609);
    // The float must not be less than n. Above 2^24 not every integer is a float, so 2^24 + 1 goes
    // up to 2^24 + 2. It need not be the nearest float above: 33554433 gives 33554440.
    const struct { int n; float up; } ceilings[] = {
        {0, 0}, {-5, -5}, {1 << 24, 1 << 24}, {(1 << 24) + 1, (1 << 24) + 2}, {33554433, 33554440},
        {2147483520, 2147483520},
        {2147483521, 2147483648.f}, {2147483647, 2147483648.f}, {-16777217, -16777216},
    };
    for (auto c : ceilings) {
        EXPECT_EQ(zqr_serv_int2f_ceil(&c.n), c.up) << c.n;
        EXPECT_EQ(zqr_serv_int2d_ceil(&c.n), c.n);
    }
}

TEST(Complex, AbsoluteValueOverTheWholeRange)
{
    // The squares of 3e300 overflow and those of 3e-320 vanish, so a plain root of the sum of
    // squares would fail both.
    EXPECT_EQ(zqr_serv_hypot(3e300, -4e300), 5e300);
    EXPECT_EQ(zqr_serv_hypot(3e-320, 4e-320), 5e-320);
    EXPECT_EQ(zqr_serv_hypot(1.5e308, 1.5e308), INFINITY);
    const float z[] = {3e30f, 4e30f};
    EXPECT_EQ(zqr_serv_c_abs(z), 5e30f);
}

TEST(Complex, PrincipalRoot)
{
    // Real and imaginary part, then those of the root. The imaginary part takes the sign of the
    // input's, even of a zero: -4 - 0i gives -2i.
    const double cases[][4] = {
        {3, 4, 2, 1},      {3, -4, 2, -1},  {-3, 4, 1, 2}, {-3, -4, 1, -2}, {-4, 0, 0, 2},
        {-4, -0., 0, -2}, {4, -0., 2, -0.}, {0, 0, 0, 0},  {0, 8, 2, 2},    {3e300, 4e300, 2e150, 1e150},
    };
    for (auto& c : cases) {
        double r[2];
        zqr_serv_z_sqrt(r, c);
        EXPECT_DOUBLE_EQ(r[0], c[2]) << c[0] << ' ' << c[1];
        EXPECT_DOUBLE_EQ(r[1], c[3]) << c[0] << ' ' << c[1];
        EXPECT_EQ(std::signbit(r[1]), std::signbit(c[3])) << c[0] << ' ' << c[1];
    }
}

// The shares follow each other and cover everything; outside of the threads there is nothing.
template <class Divide> static std::string shares(int threads, int n, Divide divide)
{
    std::string text;
    int next = 0;
    for (int t = 0; t < threads; t++) {
        int count;
        const int first = divide(&t, &threads, &n, &count);
        EXPECT_GE(count, 0);
        if (count) EXPECT_EQ(first, next) << t << " of " << threads << ", n " << n;
        next += count;
        text += (t ? " " : "") + std::to_string(count);
    }
    EXPECT_EQ(next, n);
    for (int t : {-1, threads}) {
        int count = 1;
        EXPECT_EQ(divide(&t, &threads, &n, &count), 0);
        EXPECT_EQ(count, 0);
    }
    return text;
}

TEST(Threads, Shares)
{
    int block = 4;
    char uplo = 'u';
    const auto in_blocks = [&](const int* t, const int* threads, const int* n, int* count) {
        return zqr_serv_divbythreadsnb(t, threads, n, &block, count);
    };
    const auto triangle = [&](const int* t, const int* threads, const int* n, int* count) {
        return zqr_serv_divbythreadstr(t, threads, n, &uplo, count);
    };

    EXPECT_EQ(shares(4, 10, zqr_serv_divbythreads), "3 3 2 2");
    EXPECT_EQ(shares(2, 10, in_blocks), "4 6");
    // The shares hold about equal areas of a triangle: thread t ends near 1000 * sqrt((t + 1) /
    // 4), here after 499, 706, 865 and 1000. The letter L mirrors them.
    EXPECT_EQ(shares(4, 1000, triangle), "499 207 159 135");
    uplo = 'L';
    EXPECT_EQ(shares(4, 1000, triangle), "135 159 207 499");

    for (int threads : {1, 2, 3, 7})
        for (int n : {0, 1, 5, 16, 17, 100, 100000}) {
            shares(threads, n, zqr_serv_divbythreads);
            for (block = 0; block < 6; block++) shares(threads, n, in_blocks);
            for (char u : {'U', 'L'}) uplo = u, shares(threads, n, triangle);
        }
}
