/*
 * Checks linear and cyclic convolutions against plain double or 64-bit sums. The typed tests run
 * once for double and once for float through Api, which maps common names to the functions, type
 * code and error bound of a precision. Random input comes from one shared generator with a fixed
 * seed, so its numbers depend on the order in which tests draw them. memory::left, set by some
 * tests to make allocations fail, must be back at INT_MAX for the tests that follow.
 */
#include "tests/memory.h"
#include <gtest/gtest.h>
#include <zqr/signal.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

using std::vector;

extern "C" {
void zqr_dft_r7v_ownConv_64f(const double* x, int n, const double* h, int m, double* y);
void zqr_dft_r7v_ownConv_32f(const float* x, int n, const float* h, int m, float* y);
void zqr_dft_r7v_ownConvCyclic8x8_32f(const float* a, const float* b, float* c);
void zqr_dft_r7v_ownConvCyclic4x4_32f32fc(const float* a, const float* b, float* c);
void zqr_dft_r7v_ownConvCyclic8x8_16s_Sfs(const int16_t* a, const int16_t* b, int16_t* c, int factor);
}

template <class T> struct Api;
template <> struct Api<double> {
    static constexpr auto convolve = zqr_dft_r7v_rvosConv_64f;
    static constexpr auto convolve_in = zqr_dft_r7v_rvosConvolve_64f;
    // Unlike the two above, this one adds to what y already holds, so y must be filled first.
    static constexpr auto add = zqr_dft_r7v_ownConv_64f;
    static constexpr int type = 19;
    static constexpr double epsilon = 1e-15;
};
template <> struct Api<float> {
    static constexpr auto convolve = zqr_dft_r7v_rvosConv_32f;
    static constexpr auto convolve_in = zqr_dft_r7v_rvosConvolve_32f;
    static constexpr auto add = zqr_dft_r7v_ownConv_32f;
    static constexpr int type = 13;
    static constexpr double epsilon = 1e-6;
};

static std::mt19937 random_bits{1};
template <class T> static vector<T> numbers(int n)
{
    vector<T> x(n);
    for (T& t : x) t = std::uniform_real_distribution<>(-1, 1)(random_bits);
    return x;
}

template <class Sum, class T> static vector<Sum> naive(const vector<T>& x, const vector<T>& h)
{
    vector<Sum> y(x.size() + h.size() - 1);
    for (size_t i = 0; i < x.size(); i++)
        for (size_t j = 0; j < h.size(); j++) y[i + j] += Sum(x[i]) * h[j];
    return y;
}

template <class T> class Convolution : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Convolution, Precisions);

// On both sides of the limits between direct sums, one transform, and blocks; and of the chunks of direct sums.
// Every method gives the same, whichever sequence comes first, and writes nothing else.
TYPED_TEST(Convolution, AllMethods)
{
    using T = TypeParam;
    using A = Api<T>;
    const int lengths[][2] = {{1, 1}, {2, 1}, {3, 3}, {5, 4}, {7, 5}, {8, 5}, {9, 2}, {12, 3}, {312, 200}, {313, 200},
        {449, 63}, {449, 64}, {599, 200}, {600, 200}, {825, 200}, {826, 200}, {1650, 200}, {4096, 6}, {4097, 7},
        {9000, 90}};
    for (const auto& [n, m] : lengths) {
        const auto x = numbers<T>(n), h = numbers<T>(m);
        const auto want = naive<double>(x, h);
        const auto check = [&](const vector<T>& y, const char* what) {
            double error = 0;
            for (size_t k = 0; k < want.size(); k++) error = std::max(error, std::abs(y[k] - want[k]));
            EXPECT_LT(error, A::epsilon * 3 * std::sqrt(m) * std::log2(n + m)) << what << ", " << n << " by " << m;
            EXPECT_EQ(y[want.size()], 7);
        };
        // One more element than the result has; its 7 must survive, which check reads as
        // y[want.size()].
        vector<T> y(want.size() + 1, 7);
        ASSERT_EQ(A::convolve(x.data(), n, h.data(), m, y.data()), 0);
        check(y, "allocating");
        for (const int method : {0, 1, 2, 256}) {
            int size;
            ASSERT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(n, m, A::type, method, &size), 0);
            vector<char> buffer(size);
            // Wipes the previous result, so that a method that wrote nothing would fail, but keeps
            // the guard at the end.
            std::fill(y.begin(), y.end() - 1, 9);
            ASSERT_EQ(A::convolve_in(h.data(), m, x.data(), n, y.data(), method, buffer.data()), 0);
            check(y, "in a buffer, exchanged");
        }
        std::fill(y.begin(), y.end() - 1, 0);
        for (int i = 0; i < 2; i++) A::add(x.data(), n, h.data(), m, y.data());
        // Halving undoes the second addition but also turns the guard 7 into 3.5, so the next line
        // doubles that one back.
        for (auto& t : y) t /= 2;
        y.back() *= 2;
        check(y, "added twice");
    }
}

TYPED_TEST(Convolution, Refusals)
{
    using T = TypeParam;
    using A = Api<T>;
    T x[100] = {}, y[200] = {};
    int size = 7;
    EXPECT_EQ(A::convolve(x, 0, x, 1, y), -6);
    EXPECT_EQ(A::convolve(x, 1, nullptr, 0, y), -8);
    EXPECT_EQ(A::convolve_in(x, 1, x, 1, y, 1, nullptr), -8);
    EXPECT_EQ(A::convolve_in(x, 1, x, 1, y, 3, x), -228);
    EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(1, 0, A::type, 0, &size), -6);
    EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(1, 1, A::type, 259, &size), -228);
    EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(1, 1, A::type, 0, nullptr), -8);
    // Refused lengths and methods leave the size alone, while an unknown type, like a size too
    // large for int below, sets it to 0.
    EXPECT_EQ(size, 7);
    EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(1, 1, 5, 0, &size), -12);
    EXPECT_EQ(size, 0);

    // Sizes that no int can hold, and lengths whose sum is none.
    const int largest = sizeof(T) == 8 ? 1 << 25 : 1 << 26;
    // In both precisions the answer exceeds 2^29 bytes: 2 * 2^25 * 8 for double, 2 * 2^26 * 4 for
    // float. Twice these lengths are refused with -15.
    EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(largest, largest, A::type, 2, &size), 0);
    EXPECT_GT(size, 2 * largest * int(sizeof(T)));
    for (const int n : {2 * largest, 4 * largest, INT_MAX}) {
        size = 7;
        EXPECT_EQ(zqr_dft_r7v_rvosConvolveGetBufferSize(n, n, A::type, 2, &size), -15) << n;
        EXPECT_EQ(size, 0);
        char untouched = 3;
        // x has 100 elements and the buffer one byte, so the refusal must come before either is
        // used.
        EXPECT_EQ(A::convolve_in(x, n, x, n, y, 2, &untouched), -15);
        EXPECT_EQ(untouched, 3);
    }

    const auto long_x = numbers<T>(700);
    vector<T> long_y(1399);
    const int before = memory::held;
    for (int left = 0; left < 3; left++) {
        memory::left = left;
        EXPECT_EQ(A::convolve(long_x.data(), 700, long_x.data(), 700, long_y.data()), -9);
        EXPECT_EQ(memory::held, before);
    }
    memory::left = INT_MAX;
}

TEST(IntegerConvolution, ScaledSums)
{
    vector<int16_t> x(40), h(9), y(48);
    for (auto& t : x) t = random_bits();
    for (auto& t : h) t = random_bits();
    // Makes x[4] * h[0] + x[3] * h[1] = 2^31 a part of the sum for y[4], more than 32 signed bits
    // hold.
    x[3] = x[4] = h[0] = h[1] = -32768;
    const auto want = naive<int64_t>(x, h);
    for (const int factor : {INT_MIN, -70, -16, -1, 0, 1, 15, 18, 31, 33, 64, INT_MAX}) {
        ASSERT_EQ(zqr_dft_r7v_rvosConv_16s_Sfs(h.data(), 9, x.data(), 40, y.data(), factor), 0);
        // The expected value is the exact sum times 2^-factor, rounded down and limited to 16
        // bits. The factor is limited to 100 either way, since INT_MIN has no negative; the sums
        // stay below 2^34, so that changes no result.
        for (size_t k = 0; k < y.size(); k++)
            EXPECT_EQ(y[k],
                std::clamp<double>(std::floor(std::ldexp(want[k], -std::clamp(factor, -100, 100))), -32768, 32767))
                << factor;
    }
    const int16_t three = 3, minus = -3, one = 1;
    ASSERT_EQ(zqr_dft_r7v_rvosConv_16s_Sfs(&minus, 1, &one, 1, y.data(), 1), 0);
    EXPECT_EQ(y[0], -2);
    ASSERT_EQ(zqr_dft_r7v_rvosConv_16s_Sfs(&three, 1, &one, 1, y.data(), -1), 0);
    EXPECT_EQ(y[0], 6);

    memory::left = 0;
    EXPECT_EQ(zqr_dft_r7v_rvosConv_16s_Sfs(&three, 1, &one, 1, y.data(), 0), -9);
    memory::left = INT_MAX;
    // The limit on memory is lifted here, so the length alone leads to -9. The variable one holds
    // a single number, and the rest must not be read.
    EXPECT_EQ(zqr_dft_r7v_rvosConv_16s_Sfs(&three, 1, &one, INT_MAX, y.data(), 0), -9);
}

TEST(CyclicConvolution, FixedLengths)
{
    const auto a = numbers<float>(8), b = numbers<float>(8);
    float c[8];
    zqr_dft_r7v_ownConvCyclic8x8_32f(a.data(), b.data(), c);
    for (int k = 0; k < 8; k++) {
        double sum = 0;
        // The mask wraps negative indices: k = 0, j = 1 takes b[7].
        for (int j = 0; j < 8; j++) sum += double(a[j]) * b[(k - j) & 7];
        EXPECT_NEAR(c[k], sum, 1e-6);
    }
    zqr_dft_r7v_ownConvCyclic4x4_32f32fc(a.data(), b.data(), c);
    for (int k = 0; k < 8; k++) {
        double sum = 0;
        // Here b holds four complex numbers as pairs, so a step of j moves by 2 * j and keeps real
        // with real.
        for (int j = 0; j < 4; j++) sum += double(a[j]) * b[(k - 2 * j) & 7];
        EXPECT_NEAR(c[k], sum, 1e-6);
    }

    int16_t x[8], one[8] = {0, 1}, y[8], z[8];
    for (int k = 0; k < 8; k++) x[k] = 1000 * k - 3001;
    const auto both = [&](const int16_t* h, int factor) {
        EXPECT_EQ(zqr_dft_r7v_rvosConvCyclic8x8_16s_Sfs(x, h, y, factor), 0);
        zqr_dft_r7v_ownConvCyclic8x8_16s_Sfs(x, h, z, factor);
    };
    both(one, 3);
    for (int k = 0; k < 8; k++) {
        EXPECT_EQ(y[k], x[(k - 1) & 7] >> 3);
        EXPECT_EQ(z[k], y[k]);
    }
    both(one, -33);  // counts modulo 32, or moves everything out
    // x[0] is -3001. Modulo 32, -33 becomes a shift to the left by 1 and 40 a shift to the right
    // by 8; without the modulo the bits are gone, leaving 0, or -1 for a negative number shifted
    // right.
    EXPECT_EQ(y[1], 2 * x[0]);
    EXPECT_EQ(z[1], 0);
    both(one, 40);
    EXPECT_EQ(y[1], x[0] >> 8);
    EXPECT_EQ(z[1], -1);
    std::fill(x, x + 8, int16_t(-32768));
    both(x, 0);
    EXPECT_EQ(y[5], 0);  // 2^33 in 32 bits
}
