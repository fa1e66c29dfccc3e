/*
 * Tests the products of a real A and a complex B, first as a whole against a plain triple loop,
 * then through the helpers that allocate separate planes for real and imaginary parts and copy
 * into and out of them. The helpers are declared by hand below, so their signatures must be kept
 * in step with the library: with C linkage a mismatch still links. The last test bounds the memory
 * a small product asks for.
 */
#include "common/zqr.h"
#include "tests/memory.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <cmath>
#include <cstring>
#include <vector>

using namespace zqr;

extern "C" {
void zqr_blas_r7v_dzgemm_getbufs(const int*, const int*, const int*, void**, double**, double**, double**, double**);
void zqr_blas_r7v_dzgemm_freebufs(void*);
void zqr_blas_r7v_scgemm_copyb(const char*, const int*, const int*, const Cx<float>*, const int*, float*, float*,
                               const int*, const Cx<float>*);
void zqr_blas_r7v_scgemm_copyc_fwd(const int*, const int*, const Cx<float>*, const int*, float*, float*, const int*);
void zqr_blas_r7v_scgemm_copyc_bwd(const int*, const int*, Cx<float>*, const int*, const float*, const float*,
                                   const int*);
}

namespace {

// Small integers: the result is exact, whatever path it takes.
template <class R, class Gemm> void compare(Gemm gemm, int row_block)
{
    using T = Cx<R>;
    // A is real, so c means no more than t for it; B is conjugated only for C. The sizes go one
    // past a row block, past 128 steps and past 5000 columns.
    for (const char* t : {"NN", "NT", "NC", "TN", "TT", "cC"})
        for (auto [m, n, k] : {std::array{7, 9, 10}, {8, 8, 8}, {row_block + 1, 9, 129}, {9, 5001, 8}, {3, 5, 30}}) {
            const int lda = (*t == 'N' ? m : k) + 1, ldb = (t[1] == 'N' ? k : n) + 2, ldc = m + 3;
            std::vector<R> a(lda * (*t == 'N' ? k : m));
            std::vector<T> b(ldb * (t[1] == 'N' ? n : k)), c(ldc * n, T(1, 2));
            for (int i = 0; i < (int)a.size(); i++) a[i] = i % 7 - 3;
            for (int i = 0; i < (int)b.size(); i++) b[i] = T(i % 5 - 2, i % 3);
            const T alpha(2, 1), beta(0, 1);
            gemm(t, t + 1, &m, &n, &k, &alpha, &a[0], &lda, &b[0], &ldb, &beta, &c[0], &ldc);
            // Samples columns 0, 1, 3, 7, 15 and so on instead of all, which keeps the 5001
            // columns cheap.
            for (int j = 0; j < n; j += 1 + j % 13)
                for (int i = 0; i < m; i += 1 + i % 5) {
                    T s = 0;
                    for (int l = 0; l < k; l++) {
                        const R x = *t == 'N' ? a[i + l * lda] : a[l + i * lda];
                        const T y = t[1] == 'N' ? b[l + j * ldb] : b[j + l * ldb];
                        s += T(x) * (t[1] == 'C' ? conj(y) : y);
                    }
                    ASSERT_EQ(c[i + j * ldc], alpha * s + beta * T(1, 2)) << t << ' ' << m << ' ' << n << ' ' << k;
                }
        }
}
TEST(MixedGemm, Double) { compare<double>(zqr_blas_dzgemm, 500); }
TEST(MixedGemm, Single) { compare<float>(zqr_blas_scgemm, 1000); }

TEST(MixedGemm, Scalars)
{
    const int n = 10;
    const Cx<double> zero = 0;
    // With both scalars 0, neither the factors nor the old C may enter the result: a single NaN
    // would spread.
    std::vector<double> a(n * n, NAN);
    std::vector<Cx<double>> b(n * n, {NAN, 0}), c = b;
    zqr_blas_dzgemm("N", "N", &n, &n, &n, &zero, &a[0], &n, &b[0], &n, &zero, &c[0], &n);
    for (auto z : c) ASSERT_EQ(z, zero);
}

TEST(MixedGemm, PlanesStartOnPages)
{
    void* base;
    double* p[4];
    // The first three pointers are null, so the function must not read through them.
    zqr_blas_r7v_dzgemm_getbufs(nullptr, nullptr, nullptr, &base, &p[0], &p[1], &p[2], &p[3]);
    ASSERT_NE(base, nullptr);
    for (double* x : p) EXPECT_EQ((uintptr_t)x % 4096, 0u);
    // These distances count doubles, not bytes.
    EXPECT_GE(p[1] - p[0], 500 * 5000);
    EXPECT_GE(p[2] - p[1], 500 * 5000);
    EXPECT_GE(p[3] - p[2], 128 * 5000);
    // The planes take 2 * (500 + 128) * 5000 * 8 = 50240000 bytes, which leaves 16384, or four
    // pages, for aligning them.
    EXPECT_LE((char*)(p[3] + 128 * 5000), (char*)base + 50256384);
    zqr_blas_r7v_dzgemm_freebufs(base);
    zqr_blas_r7v_dzgemm_freebufs(nullptr);
}

TEST(MixedGemm, Planes)
{
    // An ld of 12 fits x both as 5 by 11 and, when transposed, as 11 by 5.
    const int m = 5, n = 11, ld = 12, ldp = 6;
    std::vector<Cx<float>> x(ld * 12), y(ld * 12);
    // Every fourth imaginary part is +0, x[0] among them, which the sign check below relies on.
    for (int i = 0; i < (int)x.size(); i++) x[i] = {float(i), i % 4 ? -float(i) : 0.0f};
    float re[ldp * n] = {}, im[ldp * n] = {};
    zqr_blas_r7v_scgemm_copyc_fwd(&m, &n, &x[0], &ld, re, im, &ldp);
    EXPECT_EQ(re[2 + 3 * ldp], x[2 + 3 * ld].re);
    zqr_blas_r7v_scgemm_copyc_bwd(&m, &n, &y[0], &ld, re, im, &ldp);
    for (int j = 0; j < n; j++) EXPECT_EQ(memcmp(&x[j * ld], &y[j * ld], m * sizeof x[0]), 0);
    EXPECT_EQ(y[m], Cx<float>(0));

    const Cx<float> one = 1, i = {0, 1};
    // The letter x must act as the conjugate transpose. Row 2, column 10 of the planes comes from
    // x[10 + 2 * 12] = 34 - 34i, so its im is 34.
    zqr_blas_r7v_scgemm_copyb("x", &m, &n, &x[0], &ld, re, im, &ldp, &one);
    EXPECT_TRUE(std::signbit(im[0]));  // of conj(0)
    EXPECT_EQ(im[2 + 10 * ldp], -x[10 + 2 * ld].im);
    // Scaling by i gives i (34 - 34i) = 34 + 34i: the parts change places and one changes sign.
    zqr_blas_r7v_scgemm_copyb("t", &m, &n, &x[0], &ld, re, im, &ldp, &i);
    EXPECT_EQ(re[2 + 10 * ldp], -x[10 + 2 * ld].im);
    EXPECT_EQ(im[2 + 10 * ldp], x[10 + 2 * ld].re);
}
// The allocator keeps freed blocks for the next request, so a small product must not ask for a large one.
TEST(MixedGemm, MemoryInProportion)
{
    const int n = 8;
    const std::vector<double> a(n * n, 1);
    const std::vector<Cx<double>> b(n * n, 1);
    std::vector<Cx<double>> c(n * n);
    const Cx<double> one = 1;
    // Reset after the vectors are made, so that their requests don't count.
    memory::largest = 0;
    zqr_blas_dzgemm("N", "N", &n, &n, &n, &one, &a[0], &n, &b[0], &n, &one, &c[0], &n);
    // Planes of the full size tested above would take about 50 MB.
    EXPECT_LT(memory::largest, 65536u);
    EXPECT_EQ(c[0], 8);
}

} // namespace
