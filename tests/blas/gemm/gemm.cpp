/*
 * Checks matrix products against a triple loop, and the descriptor that steers them against known
 * sizes and choices. Case holds the operands of one product; want() has to be taken before call(),
 * which overwrites c. With whole numbers the sums come out the same in whatever order they are
 * taken, so results are compared without a tolerance, and the tests about rounding scale A to
 * fractions first. Several tests set memory::left to refuse work memory and must put it back to
 * INT_MAX for those that follow.
 */
#include <gtest/gtest.h>
#include "tests/memory.h"
#include "tests/blas/whole_numbers.h"
#include "blas/gemm/desc.h"
#include "blas/gemm/pack.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

namespace zqr {
using namespace blas;
namespace {

// The routines of a precision, by type.
template <class T> struct Routines;
// Gathers the C routines under one name each, so that the typed tests can call them through the
// number type.
#define ROUTINES(l, T)                                                          \
    template <> struct Routines<T> {                                            \
        static constexpr auto par = zqr_blas_r7v_x##l##gemm_par;                \
        static constexpr auto best_kernel = zqr_blas_r7v_##l##gemm_get_optimal_kernel; \
        static constexpr auto kernel = zqr_blas_r7v_##l##gemm_get_kernel;       \
        static constexpr auto order = zqr_blas_r7v_##l##gemm_get_kernel_version; \
    };
ZQR_SDCZ(ROUTINES)

template <class T> class Gemm : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Gemm, Types);

// A product and what it must give, with rows and columns around each matrix that nobody may touch.
template <class T> struct Case {
    char transa, transb;
    int m, n, k;
    // The defaults build on the members before them, so their order matters. Each leading
    // dimension is large enough for the matrix plain or transposed, and a test can still give its
    // own, as DistanceOfSteps does.
    int lda = std::max(m, k) + 1, ldb = std::max(n, k) + 2, ldc = m + 1;
    T alpha = whole_number<T>(), beta = whole_number<T>();
    std::vector<T> a = whole_numbers<T>(lda * (is(&transa, 'N') ? k : m));
    std::vector<T> b = whole_numbers<T>(ldb * (is(&transb, 'N') ? n : k));
    // A spare row and a spare column surround the result. want() copies them unchanged, so
    // comparing the whole vector finds writes outside the m by n part.
    std::vector<T> c = whole_numbers<T>(ldc * (n + 1));

    // Letters other than N and T count as C. The pair "XN" in the first test relies on that.
    static T op(char trans, const std::vector<T>& x, int ld, int i, int j)
    {
        return is(&trans, 'N') ? x[i + j * ld] : is(&trans, 'T') ? x[j + i * ld] : conj(x[j + i * ld]);
    }
    std::vector<T> want() const
    {
        auto w = c;
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                T sum = 0, &to = w[i + j * ldc];
                for (int l = 0; l < k; l++) sum += op(transa, a, lda, i, l) * op(transb, b, ldb, l, j);
                // With beta 0 the old value is left out rather than multiplied, so a NaN in c
                // doesn't survive.
                to = beta == 0 ? alpha * sum : alpha * sum + beta * to;
            }
        return w;
    }
    void call() { gemm(transa, transb, m, n, k, alpha, a.data(), lda, b.data(), ldb, beta, c.data(), ldc); }
    // Goes past the choices of gemm(): the caller names the loop order and the descriptor, and
    // gets the status back.
    int call(int order, GemmDescriptor& d)
    {
        return Routines<T>::par(&transa, &transb, &m, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(),
                                &ldc, order, &d);
    }
    friend std::ostream& operator<<(std::ostream& out, const Case& x)
    {
        return out << x.transa << x.transb << ' ' << x.m << 'x' << x.n << 'x' << x.k;
    }
};

TYPED_TEST(Gemm, TranspositionsAndSizes)
{
    using T = TypeParam;
    for (int size : {1, 2, 3, 5, 9, 24, 70, 140})
        for (const char* trans : {"NN", "tN", "CN", "nT", "Tt", "cT", "Nc", "TC", "CC", "XN"}) {
            Case<T> x{trans[0], trans[1], size + rand() % 4, size + rand() % 4, size + rand() % 4};
            // About a third of the products get a beta of 0 or 1, values that random numbers would
            // seldom hit.
            if (rand() % 3 == 0) x.beta = rand() % 2;
            const auto want = x.want();
            x.call();
            EXPECT_TRUE(same(x.c, want)) << x;
        }
    for (int thin : {0, 1, 2, 3}) {
        // Makes m, n and k thin in turn. Thin 0 covers the empty products, where k 0 still has to
        // scale C by beta.
        for (Case<T> x : {Case<T>{'N', 'N', thin, 60, 50}, {'N', 'T', 50, thin, 60}, {'T', 'N', 60, 50, thin}}) {
            const auto want = x.want();
            x.call();
            EXPECT_TRUE(same(x.c, want)) << x;
        }
    }
}

// Thin products take ways of their own, but their sums are rounded like those of wider ones.
TYPED_TEST(Gemm, ThinPartsOfWiderProducts)
{
    using T = TypeParam;
    // Calculates a product and a thinner part of it, which must agree bit for bit in the columns
    // they share.
    const auto compare = [](const char* trans, T alpha, int m, int n, int k, int fewer_n, int fewer_k) {
        Case<T> x{trans[0], trans[1], m, n, k};
        x.alpha = alpha;
        // Fractions make the order of additions and the fused steps visible, which whole numbers
        // would hide.
        for (T& t : x.a) t = T(0.1) * t;
        // The steps that the thin product leaves out are 0 in the wide one, so both have the same
        // sum to form.
        for (int j = 0; j < n; j++)
            for (int l = fewer_k; l < k; l++) x.b[trans[1] == 'N' ? l + j * x.ldb : j + l * x.ldb] = 0;
        auto thin = x;
        thin.n = fewer_n, thin.k = fewer_k;
        x.call(), thin.call();
        EXPECT_TRUE(std::equal(&x.c[0], &x.c[fewer_n * x.ldc], &thin.c[0])) << thin;
    };
    for (const char* trans : {"NN", "NT", "TN", "TT"})
        for (T alpha : {T(1), T(-1), T(0.3)}) {
            // One column fewer here, 4 of 5, and one step fewer in the next call, 4 of 5 again, so
            // that only one of the two products is thin.
            compare(trans, alpha, 71, 5, 300, 4, 300);
            compare(trans, alpha, 70, 9, 5, 9, 4);
        }
    compare("NN", 1, 2101, 5, 9, 4, 9);
}

// How far the steps of B lie apart decides whether it is packed, but changes no bit.
TYPED_TEST(Gemm, DistanceOfSteps)
{
    using T = TypeParam;
    for (int entry : {0, 1})
        for (const char* trans : {"NT", "TC"})
            for (int m : {10, 11}) {
                // Steps of B lie 2048 bytes apart, which is 256 doubles, against only 11 numbers
                // in the copy below. Everything else about the two products is the same.
                Case<T> x{trans[0], trans[1], m, 11, 301, 301, 2048 / sizeof(T)};
                for (T& t : x.a) t = T(rand() / Real<T>(RAND_MAX)) * t;
                auto near = x;
                near.ldb = x.n;
                // B is transposed, so each step is a run of n numbers, and the copy moves the runs
                // together without changing a value.
                for (int l = 0; l < x.k; l++) std::copy_n(&x.b[l * x.ldb], x.n, &near.b[l * near.ldb]);
                for (auto* product : {&x, &near}) {
                    // Each product gets a fresh descriptor, so that nothing chosen for the first
                    // carries over to the second.
                    GemmDescriptor d = {};
                    Routines<T>::kernel(entry, &d);
                    product->call(0, d);
                }
                EXPECT_TRUE(x.c == near.c) << x << " entry " << entry;
            }
}

TYPED_TEST(Gemm, ScalarsThatSkipWork)
{
    using T = TypeParam;
    for (int size : {3, 40}) {
        Case<T> x{'N', 'N', size, size, size};
        // A negative zero equals 0 and has to clear C in the same way.
        x.beta = T(-0.0);
        const auto want = x.want();
        auto y = x;
        // Only the elements become NaN. The padding keeps its numbers, as the comparison covers it
        // too.
        for (int j = 0; j < size; j++) std::fill_n(&x.c[j * x.ldc], size, T(NAN));
        x.call();
        EXPECT_TRUE(same(x.c, want)) << "beta 0 clears NaNs";

        y.alpha = 0, y.beta = 2;
        // The expected result has to be formed before A is spoilt: want() does read A, and 0 times
        // NaN would be NaN.
        const auto doubled = y.want();
        std::fill(y.a.begin(), y.a.end(), T(NAN));
        y.call();
        EXPECT_TRUE(same(y.c, doubled)) << "alpha 0 reads neither A nor B";

        y.beta = T(NAN);
        y.call();
        EXPECT_FALSE(y.c[0] == y.c[0]) << "a NaN is neither 0 nor 1";

        Case<T> none{'T', 'N', size, size, 0};
        // Infinity times an empty sum would be NaN, so the untouched C shows that alpha was never
        // used.
        none.alpha = T(INFINITY), none.beta = 1;
        const auto before = none.c;
        none.call();
        EXPECT_TRUE(same(none.c, before)) << "without steps alpha does not matter";
    }
}

// All loop orders, with block sizes so small that every loop turns more than once.
TYPED_TEST(Gemm, LoopOrders)
{
    using T = TypeParam;
    for (int entry : {0, 1})
        for (int order : {0, 2, 4, 128, 256})
            for (int i = 0; i < 12; i++) {
                Case<T> x{"NTC"[rand() % 3], "NTC"[rand() % 3], 1 + rand() % 40, 1 + rand() % 40, rand() % 40};
                if (i % 3 == 0) x.beta = 0;
                // Every fourth product gets no work memory and still has to return 0 with the
                // right result.
                memory::left = i % 4 == 3 ? 0 : INT_MAX;
                GemmDescriptor d = {};
                ASSERT_EQ(0, Routines<T>::kernel(entry, &d));
                // Blocks of 3 by 2 by 4 tiles for the odd ones. The others keep the block sizes of
                // the fresh descriptor.
                if (i % 2) d.block = {d.tile.m * 3, d.tile.n * 2, d.tile.k * 4};
                const auto want = x.want();
                EXPECT_EQ(0, x.call(order, d));
                EXPECT_TRUE(same(x.c, want)) << x << " order " << order << " entry " << entry;
            }
    memory::left = INT_MAX;
    Case<T> x{'N', 'N', 9, 9, 9};
    GemmDescriptor d = {};
    Routines<T>::best_kernel(&d);
    const auto before = x.c;
    // Codes that name no loop order return 1 and leave C as it was.
    for (int order : {1, 3, 512, -8}) EXPECT_EQ(1, x.call(order, d));
    EXPECT_TRUE(same(x.c, before));
}

// Operands that the caller has packed. Without work memory the product is still right, and reported.
TYPED_TEST(Gemm, PackedByCaller)
{
    using T = TypeParam;
    for (int entry : {0, 1})
        for (int order : {8, 16, 32, 64})
            for (int memory = 0; memory < 2; memory++)
                for (T beta : {T(0), T(1), T(3)}) {
                    Case<T> x{'N', 'N', 1 + rand() % 160, 1 + rand() % 140, 1 + rand() % 300};
                    x.alpha = 2, x.beta = beta;
                    GemmDescriptor d = {};
                    Routines<T>::kernel(entry, &d);
                    const auto want = x.want();
                    // Panels hold whole tiles in the direction of k too: with a tile of 4, a k of
                    // 5 takes room for 8.
                    const int k = (x.k + d.tile.k - 1) / d.tile.k * d.tile.k;
                    int slice_a = k * d.tile.m, slice_b = k * d.tile.n;
                    const T one = 1;
                    std::vector<T> a(slice_a * (x.m / d.tile.m + 1) + 2), b(slice_b * (x.n / d.tile.n + 1) + 2);
                    const auto aligned = [](std::vector<T>& v) { return (T*)(((uintptr_t)v.data() + 15) & -16); };
                    T *panel_a = aligned(a), *panel_b = aligned(b);
                    // Alpha is multiplied in while A is packed, and B is packed with 1. A product
                    // given the packed A must not apply it again, or the result would be twice too
                    // large.
                    d.routines.copya[0](&x.m, &x.k, x.a.data(), &x.lda, panel_a, &slice_a, &x.alpha);
                    d.routines.copyb[0](&x.k, &x.n, x.b.data(), &x.ldb, panel_b, &slice_b, &one);
                    // Orders 8 and 16 take A packed, 32 takes B, and 64 both. With 64 alpha is
                    // already in A, so a null pointer is passed for it.
                    const bool packed_a = order != 32, packed_b = order >= 32;
                    memory::left = !memory ? 0 : INT_MAX;
                    memory::requests = 0;
                    const int result = Routines<T>::par("N", "N", &x.m, &x.n, &x.k, order == 64 ? nullptr : &x.alpha,
                        packed_a ? panel_a : x.a.data(), packed_a ? &slice_a : &x.lda, packed_b ? panel_b : x.b.data(),
                        packed_b ? &slice_b : &x.ldb, &x.beta, x.c.data(), &x.ldc, order, &d);
                    memory::left = INT_MAX;
                    // Without memory the status has to equal the number of requests made, so it is
                    // 0 if the product got by without asking.
                    EXPECT_EQ(result, memory ? 0 : memory::requests.load()) << order;
                    EXPECT_TRUE(same(x.c, want)) << x << " order " << order << " entry " << entry << ' ' << memory;
                }
}

TYPED_TEST(Gemm, RefusedMemory)
{
    using T = TypeParam;
    Case<T> x{'N', 'T', 210, 80, 150};
    x.alpha = 2;
    const auto want = x.want();
    memory::left = memory::requests = 0;
    x.call();
    memory::left = INT_MAX;
    // A single refusal has to be enough: the product goes on without work memory instead of asking
    // again for less.
    EXPECT_EQ(memory::requests, 1);
    EXPECT_TRUE(same(x.c, want));
}

// ---- The descriptor

TEST(GemmDescriptor, BlockSizes)
{
    // Returns the block size chosen for k. On the way it checks that n is rounded up to whole
    // tiles: 7 stays 7 with kernel 0 and becomes 8 with kernel 1.
    const auto kb = [](auto kernel, auto choose, int entry, int k) {
        GemmDescriptor d = {};
        kernel(entry, &d);
        const int m = 10, n = 7;
        choose(&m, &n, &k, &d);
        EXPECT_EQ(d.block.n, entry ? 8 : 7);
        return d.block.k;
    };
    const int cases[][2] = {{100, 128}, {200, 200}, {256, 256}, {300, 150}, {511, 256}, {600, 256}};
    for (auto [k, want] : cases) {
        EXPECT_EQ(want, kb(zqr_blas_r7v_dgemm_get_kernel, zqr_blas_r7v_dgemm_get_blks_size, 0, k));
        // Kernel 1 needs multiples of 4, so the 150 chosen for a k of 300 becomes 152. The other
        // sizes in the table are multiples already.
        EXPECT_EQ((want + 3) / 4 * 4, kb(zqr_blas_r7v_sgemm_get_kernel, zqr_blas_r7v_sgemm_get_blks_size_wqe, 1, k));
    }
    const int n = 6000, k = 129, one = 1;
    GemmDescriptor z = {};
    zqr_blas_r7v_zgemm_get_kernel(1, &z);
    // A size set beforehand wins over the chosen one: m stays 512 although the product has a
    // single row. The zeros leave n and k open.
    zqr_blas_r7v_zgemm_set_blks_size(512, 0, 0, &z);
    zqr_blas_r7v_zgemm_get_blks_size_wqe(&one, &n, &k, &z);
    EXPECT_EQ(z.block.m, 512);
    EXPECT_EQ(z.block.n, 2000);
    EXPECT_EQ(z.block.k, 64);
}

TEST(GemmDescriptor, Areas)
{
    GemmDescriptor d = {};
    zqr_blas_r7v_dgemm_get_kernel(0, &d);
    d.block = {512, 1000, 150};
    const int m = 100, n = 100, k = 300;
    ASSERT_EQ(0, zqr_blas_r7v_dgemm_get_bufs_size(gemm_a_and_stage, gemm_sized_for_call, &m, &n, &k, &d));
    EXPECT_EQ(d.a.slice, 300);
    EXPECT_EQ(d.a.bytes, 120512);
    EXPECT_EQ(d.stage.bytes, 10112);
    void* block;
    // Each code asks for another set of areas, which come as one block, so a single call frees
    // them.
    for (int areas = 100; areas <= 106; areas++) {
        ASSERT_EQ(0, zqr_blas_r7v_dgemm_get_bufs_size(areas, gemm_sized_for_blocks, &m, &n, &k, &d));
        ASSERT_EQ(0, zqr_blas_r7v_dgemm_get_bufs(areas, &block, &d));
        ASSERT_NE(block, nullptr);
        zqr_blas_r7v_dgemm_free_bufs(block);
    }
    // The block is freed by now and only the addresses are looked at. No remainder is negative, so
    // a sum of 0 means that A and B start at multiples of 4096 and the stage at one of 128.
    EXPECT_EQ((uintptr_t)d.a.start % 4096 + (uintptr_t)d.b.start % 4096 + (uintptr_t)d.stage.start % 128, 0u);
    EXPECT_EQ(1, zqr_blas_r7v_dgemm_get_bufs_size(99, gemm_sized_for_call, &m, &n, &k, &d));
    EXPECT_EQ(1, zqr_blas_r7v_dgemm_get_bufs_size(100, 109, &m, &n, &k, &d));
    // An unknown code also sets the block to null, so the pointer of the last round doesn't
    // linger.
    EXPECT_EQ(1, zqr_blas_r7v_dgemm_get_bufs(99, &block, &d));
    EXPECT_EQ(block, nullptr);

    // Sizes that wrap around in 32 bits are refused, not allocated too small.
    zqr_blas_r7v_dgemm_set_blks_size(1 << 20, 1 << 20, 1 << 13, &d);
    // 2^20 by 2^13 doubles take 2^36 bytes, which would be 0 in 32 bits. Both calls return 0 all
    // the same, and only the null block tells of the refusal.
    ASSERT_EQ(0, zqr_blas_r7v_dgemm_get_bufs_size(100, gemm_sized_for_blocks, &m, &n, &k, &d));
    ASSERT_EQ(0, zqr_blas_r7v_dgemm_get_bufs(100, &block, &d));
    EXPECT_EQ(block, nullptr);
}

TEST(GemmDescriptor, KernelChoice)
{
    int count = 0;
    zqr_blas_r7v_cgemm_num_kernels(&count);
    EXPECT_EQ(count, 2);
    GemmDescriptor d = {}, before = d;
    // With two kernels the indices are 0 and 1. Those just outside return 1 and must not change
    // the descriptor.
    for (int index : {-1, 2}) EXPECT_EQ(1, zqr_blas_r7v_cgemm_get_kernel(index, &d));
    EXPECT_EQ(0, memcmp(&d, &before, sizeof d));

    // B is packed when a block of it takes more than 4 MB.
    zqr_blas_r7v_dgemm_get_kernel(1, &d);
    d.block = {448, 5000, 256};
    const int k = 256;
    // 2048 * 256 * 8 bytes are exactly 4 MB and still give order 4; one column more tips it to
    // order 2.
    for (int n : {2048, 2049}) {
        EXPECT_EQ(n == 2048 ? 4 : 2, Routines<double>::order("N", "N", &n, &n, &k, nullptr, nullptr, nullptr, nullptr,
                                                             nullptr, nullptr, nullptr, nullptr, &d));
    }
}
} // namespace
} // namespace zqr
