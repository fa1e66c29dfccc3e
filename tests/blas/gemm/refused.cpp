// Products whose work memory is refused.
#include "common/zqr.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <vector>

using namespace zqr;

ZQR_EXPORT void* zqr_serv_allocate(size_t, size_t) { return nullptr; }

namespace {

constexpr int n = 20;
const std::vector<double> x(n * n, 2);
const std::vector<Cx<double>> z(n * n, {1, 3});
const Cx<double> one = 1, two = 2;

TEST(RefusedMemory, ComplexProductsTakeASlowerPath)
{
    std::vector<Cx<double>> c(n * n, one);
    zqr_blas_zgemm3m("N", "N", &n, &n, &n, &one, &z[0], &n, &z[0], &n, &two, &c[0], &n);
    for (auto t : c) ASSERT_EQ(t, Cx<double>(2 - 8 * n, 6 * n));
    zqr_blas_dzgemm("N", "C", &n, &n, &n, &one, &x[0], &n, &z[0], &n, &two, &c[0], &n);
    for (auto t : c) ASSERT_EQ(t, Cx<double>(4 - 14 * n, 6 * n));
}

TEST(RefusedMemory, IntegerProductLeavesC)
{
    const std::vector<short> a(n * n, 1);
    std::vector<int> c(n * n, 5);
    const float alpha = 1, beta = 0;
    const short none = 0;
    const int offset = 0;
    zqr_blas_gemm_s16s16s32("N", "N", "F", &n, &n, &n, &alpha, &a[0], &n, &none, &a[0], &n, &none, &beta, &c[0], &n, &offset);
    for (int t : c) ASSERT_EQ(t, 5);
}

TEST(RefusedMemory, NothingToPackInto) { EXPECT_EQ(zqr_blas_r7v_dgemm_alloc("A", &n, &n, &n), nullptr); }
} // namespace
