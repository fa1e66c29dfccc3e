/*
 * Checks zgemm3m against zgemm on the same inputs, within a tolerance because the two may round
 * differently, and cgemm3m against a value worked out by hand. The last test chains calls on one
 * C, so each call starts from what the one before left there.
 */
#include "tests/numbers.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <cmath>
#include <vector>

using namespace zqr;

using Z = Cx<double>;

namespace {

// Against the ordinary product, over block borders, for every kind of scalar.
TEST(Gemm3m, LikeTheOrdinaryProduct)
{
    const Z zero = 0, one = 1, some = {0.5, -2};
    for (const char* t : {"NN", "NT", "NC", "TN", "TT", "TC", "CN", "cT", "CC"})
        for (auto [m, n, k] : {std::array{9, 9, 9}, {257, 11, 258}, {10, 1001, 9}, {8, 20, 20}})
            for (const Z& alpha : {one, some})
                for (const Z& beta : {zero, one, some}) {
                    if (m * n > 300 && !(alpha == some)) continue;  // the large ones cost time
                    const int lda = (*t == 'N' ? m : k) + 1, ldb = (t[1] == 'N' ? k : n) + 2, ldc = m + 3;
                    const auto a = numbers<Z>(lda * std::max(m, k)), b = numbers<Z>(ldb * std::max(n, k));
                    auto c = numbers<Z>(ldc * n), want = c;
                    // Only the tested C gets the NaN. With beta 0 it must be overwritten unread,
                    // since 0 * NaN would stay NaN.
                    if (beta == 0) c[0] = {NAN, NAN};
                    zqr_blas_zgemm3m(t, t + 1, &m, &n, &k, &alpha, &a[0], &lda, &b[0], &ldb, &beta, &c[0], &ldc);
                    zqr_blas_zgemm(t, t + 1, &m, &n, &k, &alpha, &a[0], &lda, &b[0], &ldb, &beta, &want[0], &ldc);
                    double off = 0;
                    // Goes over the 3 spare rows below each column too, so a stray write there
                    // counts as a difference.
                    for (int i = 0; i < ldc * n; i++)
                        off = std::fmax(off, std::hypot(c[i].re - want[i].re, c[i].im - want[i].im));
                    ASSERT_LT(off, 1e-13 * k) << t << ' ' << m << ' ' << n << ' ' << k;
                    // fmax drops a NaN operand, so `off` can't show one; this asks for it
                    // directly.
                    ASSERT_FALSE(std::isnan(c[0].re)) << t;
                }
}

TEST(Gemm3m, SinglePrecision)
{
    const int n = 40;
    std::vector<Cx<float>> a(n * n, {1, 2}), b(n * n, {3, -1}), c(n * n, {1, 1});
    const Cx<float> alpha = {0, 1}, beta = 2;
    zqr_blas_cgemm3m("N", "C", &n, &n, &n, &alpha, &a[0], &n, &b[0], &n, &beta, &c[0], &n);
    for (auto z : c) ASSERT_EQ(z, Cx<float>(2 - 7 * n, 2 + n));  // i (1 + 2i) (3 + i) = -7 + i
}

TEST(Gemm3m, WithoutAProduct)
{
    const int n = 20, none = 0;
    const Z one = 1, zero = 0, unread = {NAN, NAN};
    std::vector<Z> a(n * n, unread), c(n * n, {INFINITY, 0});
    zqr_blas_zgemm3m("N", "N", &n, &n, &none, &one, &a[0], &n, &a[0], &n, &one, &c[0], &n);
    EXPECT_TRUE(std::isnan(c[0].im));  // beta is multiplied, even 1
    // With alpha 0 the NaNs in A must not reach C, and with beta 0 the old contents of C must go.
    zqr_blas_zgemm3m("N", "N", &n, &n, &n, &zero, &a[0], &n, &a[0], &n, &zero, &c[0], &n);
    EXPECT_EQ(c[n], zero);
    c[0] = 5;
    // The letter R must be refused and C left alone; a product with beta 0 would have replaced the
    // 5.
    zqr_blas_zgemm3m("R", "N", &n, &n, &n, &one, &a[0], &n, &a[0], &n, &zero, &c[0], &n);
    EXPECT_EQ(c[0], Z(5));
}
} // namespace
