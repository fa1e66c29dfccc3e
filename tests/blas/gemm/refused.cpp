// Products and their work memory, above all when it is refused.
#include "tests/memory.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <string>

using namespace zqr;

namespace {

// Sets the limit before each test body and lifts it afterwards, even when an ASSERT leaves the
// body early. The setting is shared, so a later test without this fixture relies on the
// destructor.
struct RefusedMemory : testing::Test {
    RefusedMemory() { memory::left = 0; }
    ~RefusedMemory() { memory::left = INT_MAX; }
};

constexpr int n = 20;
const std::vector<double> x(n * n, 2);
const std::vector<Cx<double>> z(n * n, {1, 3});
const Cx<double> one = 1, two = 2;

TEST_F(RefusedMemory, ComplexProductsTakeASlowerPath)
{
    std::vector<Cx<double>> c(n * n, one);
    zqr_blas_zgemm3m("N", "N", &n, &n, &n, &one, &z[0], &n, &z[0], &n, &two, &c[0], &n);
    // (1 + 3i) squared is -8 + 6i; n of these plus 2 * 1 from beta make -158 + 120i.
    for (auto t : c) ASSERT_EQ(t, Cx<double>(2 - 8 * n, 6 * n));
    zqr_blas_dzgemm("N", "C", &n, &n, &n, &one, &x[0], &n, &z[0], &n, &two, &c[0], &n);
    // 2 * (1 - 3i) is 2 - 6i, n times, plus twice the result above, so this check builds on the
    // first call.
    for (auto t : c) ASSERT_EQ(t, Cx<double>(4 - 14 * n, 6 * n));
}

TEST_F(RefusedMemory, RankUpdatesWarnOnceInTheirOwnName)
{
    const int order = 100;  // its squares don't fit the stack
    const std::vector<Cx<double>> a(order * order, {1, 3});
    const double real = 1;
    const auto compare = [&](const char* name, Cx<double> want, auto update) {
        std::vector<Cx<double>> c(order * order, one);
        testing::internal::CaptureStderr();
        update(c.data());
        // The whole output is compared, so a second warning, or one in the name of an inner
        // routine, fails.
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
                  std::string("Zelto ZQR WARNING: no work memory for ") + name + ".\n");
        // Only the lower triangle, i >= j, may change.
        for (int j = 0; j < order; j++)
            for (int i = 0; i < order; i++) ASSERT_EQ(c[i + j * order], i < j ? one : want) << name;
    };
    compare("ZSYRK", {1 - 8 * order, 6 * order}, [&](void* c) {
        zqr_blas_zsyrk("L", "N", &order, &order, &one, &a[0], &order, &one, c, &order);
    });
    // Each of the two terms adds conj(a) * a = 10 per step, so the result is real: 2001.
    compare("ZHER2K", 1 + 20 * order, [&](void* c) {
        zqr_blas_zher2k("L", "C", &order, &order, &one, &a[0], &order, &a[0], &order, &real, c, &order);
    });
}

TEST_F(RefusedMemory, IntegerProductLeavesC)
{
    const std::vector<short> a(n * n, 1);
    std::vector<int> c(n * n, 5);
    const float alpha = 1, beta = 0;
    const short none = 0;
    const int offset = 0;
    zqr_blas_gemm_s16s16s32("N", "N", "F", &n, &n, &n, &alpha, &a[0], &n, &none, &a[0], &n, &none, &beta, &c[0], &n,
                            &offset);
    // A finished product would leave 20 here, and applying beta = 0 alone would leave 0.
    for (int t : c) ASSERT_EQ(t, 5);
}

TEST_F(RefusedMemory, NothingToPackInto) { EXPECT_EQ(zqr_blas_r7v_dgemm_alloc("A", &n, &n, &n), nullptr); }

// Each thread keeps what its last products took.
TEST(WorkMemory, InProportionToTheProduct)
{
    std::vector<Cx<double>> c(n * n);
    std::vector<int> sums(n * n);
    const std::vector<short> a(n * n, 1);
    const float alpha = 1, beta = 0;
    const short none = 0;
    const int offset = 0;
    // Reset right before the products, so that earlier requests don't count.
    memory::largest = 0;
    zqr_blas_zgemm3m("N", "N", &n, &n, &n, &one, &z[0], &n, &z[0], &n, &two, &c[0], &n);
    zqr_blas_gemm_s16s16s32("N", "N", "F", &n, &n, &n, &alpha, &a[0], &n, &none, &a[0], &n, &none, &beta, &sums[0], &n,
                            &offset);
    // The limit is 38400 bytes for n = 20, as much as six complex squares.
    EXPECT_LT(memory::largest, 12 * n * n * sizeof(double));
}
} // namespace
