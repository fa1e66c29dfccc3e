/*
 * Runs the integer products with 32-bit results against a triple loop that adds the offsets to
 * each factor, sums in 64 bits, then scales, rounds once and clamps to int. The other tests use
 * constant or 1 by 1 inputs, whose results can be worked out by hand, for the largest factors and
 * for rounding and saturation.
 */
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <climits>
#include <cmath>
#include <vector>

namespace {

template <class A, class B, class S, class Gemm> void compare(Gemm gemm)
{
    // The third letter picks the offsets added to C: F takes co[0] throughout, R one per column, C
    // one per row.
    for (const char* t : {"NNF", "TNC", "NtR", "TTc"})
        for (auto [m, n, k] : {std::array{5, 3, 4}, {513, 2, 257}, {40, 270, 9}, {1, 515, 3}, {4, 4, 0}})
            for (float beta : {0.0f, 2.0f}) {
                const int lda = (*t == 'N' ? m : k) + 1, ldb = (t[1] == 'N' ? k : n) + 2, ldc = m + 1;
                std::vector<A> a(lda * std::max({m, n, k}));
                std::vector<B> b(ldb * std::max({m, n, k}));
                std::vector<int> c(ldc * n, 7), co(std::max(m, n));
                // Narrowing wraps the numbers, so both signs turn up: 4 * 37 = 148 becomes -108 in
                // a signed char.
                for (int i = 0; i < (int)a.size(); i++) a[i] = i * 37;
                for (int i = 0; i < (int)b.size(); i++) b[i] = i * 53;
                for (int i = 0; i < (int)co.size(); i++) co[i] = 3 * i - 4;
                const A ao = -5;
                const S bo = -3;
                const float alpha = 0.5;
                gemm(t, t + 1, t + 2, &m, &n, &k, &alpha, &a[0], &lda, &ao, &b[0], &ldb, &bo, &beta, &c[0], &ldc,
                     &co[0]);
                for (int j = 0; j < n; j++)
                    for (int i = 0; i < m; i++) {
                        // Two products of -32773 and -32771, the extremes for 16 bits, already
                        // pass INT_MAX.
                        long long s = 0;
                        for (int l = 0; l < k; l++)
                            s += ((*t == 'N' ? a[i + l * lda] : a[l + i * lda]) + ao) * 1LL *
                                 ((t[1] == 'N' ? b[l + j * ldb] : b[j + l * ldb]) + bo);
                        const int offset = co[t[2] == 'F' ? 0 : t[2] == 'R' ? j : i];
                        // Rounds the total, not the product: s = -1, beta 2 and offset 0 give
                        // round(13.5) = 14, while rounding -0.5 first would give 13.
                        const double want = std::round(s * 0.5 + 7 * beta + offset);
                        // Clamped while still a double, as converting a number out of range to int
                        // is undefined.
                        ASSERT_EQ(c[i + j * ldc], (int)std::fmax(std::fmin(want, INT_MAX), INT_MIN))
                            << t << ' ' << m << ' ' << n << ' ' << k << ' ' << i << ' ' << j;
                    }
                // The spare row below the first column must keep its 7.
                ASSERT_EQ(c[m], 7);
            }
}
TEST(IntegerGemm, Signed16) { compare<short, short, short>(zqr_blas_gemm_s16s16s32); }
TEST(IntegerGemm, Signed8ByUnsigned8) { compare<signed char, unsigned char, signed char>(zqr_blas_gemm_s8u8s32); }

// Sums that 32 bits can't hold, from whole and partial blocks.
TEST(IntegerGemm, LargestNumbers)
{
    for (auto [m, n] : {std::array{9, 3}, {3, 9}}) {
        const int k = 509, offset = 0;
        const float sixteenth = 0.0625, beta = 0, tiny = 0x1p-20f;
        std::vector<int> c(m * n);
        // Each factor is -32768 - 32768 = -2^16, so one product is 2^32, and k of them times 2^-20
        // make k * 2^12.
        const std::vector<short> a(m * k, SHRT_MIN), b(k * n, SHRT_MIN);
        const short least = SHRT_MIN;
        zqr_blas_gemm_s16s16s32("N", "N", "F", &m, &n, &k, &tiny, &a[0], &m, &least, &b[0], &k, &least, &beta, &c[0],
                                &m, &offset);
        for (int t : c) ASSERT_EQ(t, k << 12);
        // The factors are -128 - 128 = -256 and 255 + 127 = 382, neither of which fits 8 bits;
        // -256 / 16 gives the -16 below.
        const std::vector<signed char> x(m * k, SCHAR_MIN);
        const std::vector<unsigned char> y(k * n, UCHAR_MAX);
        const signed char low = SCHAR_MIN, high = SCHAR_MAX;
        zqr_blas_gemm_s8u8s32("N", "N", "F", &m, &n, &k, &sixteenth, &x[0], &m, &low, &y[0], &k, &high, &beta, &c[0],
                              &m, &offset);
        for (int t : c) ASSERT_EQ(t, -16 * 382 * k);
    }
}

TEST(IntegerGemm, RoundsAndSaturates)
{
    const int one = 1;
    const short a = 1, none = 0;
    const float beta = 0;
    int c;
    const auto result = [&](float alpha, short b, int co) {
        zqr_blas_gemm_s16s16s32("N", "N", "F", &one, &one, &one, &alpha, &a, &one, &none, &b, &one, &none, &beta, &c,
                                &one, &co);
        return c;
    };
    // Halves go away from zero: 2.5 to 3, -2.5 to -3.
    EXPECT_EQ(result(0.5, 5, 0), 3);
    EXPECT_EQ(result(0.5, -5, 0), -3);
    EXPECT_EQ(result(3e5, 10000, 0), INT_MAX);
    EXPECT_EQ(result(3e5, -10000, 0), INT_MIN);
    // The offset is added before the clamp; a sum that wraps would give INT_MIN.
    EXPECT_EQ(result(1, 1, INT_MAX), INT_MAX);
    EXPECT_EQ(result(NAN, 1, 0), INT_MIN);
}
} // namespace
