/*
 * Checks products whose operands are prepared beforehand: the header of a prepared block, the
 * refusal of sizes that can't be held, and the results. The order of calls is alloc for one
 * operand, pack into that block, compute, then free. Alpha goes in with pack and beta with
 * compute. The check of results is one template over the routines, run for float and for double.
 */
#include "blas/gemm/packed.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>
#include <climits>
#include <cstdint>
#include <vector>

namespace {

TEST(PackedGemm, Header)
{
    const int m = 512, n = 0, k = 513;
    float* block = zqr_blas_r7v_sgemm_alloc("a", &m, &n, &k);
    const auto& p = *(PackedMatrix*)block;
    EXPECT_EQ(p.m, m);
    EXPECT_EQ(p.k, k);
    // 512 already is a multiple of 128 and still gets another 128, as does n = 0 below.
    EXPECT_EQ(p.padded_m, 640);
    EXPECT_EQ(p.padded_n, 128);
    EXPECT_EQ(p.padded_k, 1152);
    // p.data counts floats from the start of the block, not bytes.
    EXPECT_EQ((uintptr_t)(block + p.data) % (2 << 20), 4096u);
    EXPECT_LE(p.data, (2 << 20) / 4 + 1024);
    // The last element of the padded area must be writable.
    block[p.data + 640 * 1152 - 1] = 1;
    zqr_blas_r7v_sgemm_free(block);
}

TEST(PackedGemm, TooLarge)
{
    const int large = 70000, largest = INT_MAX;
    // 70000 squared is 4.9e9 elements, more than 32 bits can count.
    EXPECT_EQ(zqr_blas_r7v_dgemm_alloc("B", &large, &large, &large), nullptr);
    EXPECT_EQ(zqr_blas_r7v_dgemm_alloc("B", &largest, &largest, &largest), nullptr);
}

// One operand prepared or both, in all orientations, give the ordinary product.
template <class T, class Alloc, class Pack, class Compute, class Free>
void compare(Alloc alloc, Pack pack, Compute compute, Free free)
{
    const int m = 600, n = 18, k = 11, ldc = m + 1;
    for (const char* t : {"NN", "TN", "NT", "cT"}) {
        const int lda = (*t == 'N' ? m : k) + 1, ldb = (t[1] == 'N' ? k : n) + 2;
        std::vector<T> a(lda * m), b(ldb * 30), c(ldc * n, 1);
        // Small whole numbers keep the sums exact even in float, so the order of additions doesn't
        // matter here.
        for (int i = 0; i < (int)a.size(); i++) a[i] = i % 11 - 5;
        for (int i = 0; i < (int)b.size(); i++) b[i] = i % 7 - 3;
        const T alpha = -2, one = 1, beta = 3;
        T *pa = alloc("A", &m, &n, &k), *pb = alloc("B", &m, &n, &k);
        pack("A", t, &m, &n, &k, &alpha, &a[0], &lda, pa);
        pack("B", t + 1, &m, &n, &k, &one, &b[0], &ldb, pb);
        // With b transposed, compute gets it unprepared beside the packed a.
        const bool plain_b = t[1] == 'T';
        compute("P", plain_b ? "T" : "P", &m, &n, &k, pa, nullptr, plain_b ? &b[0] : pb, &ldb, &beta, &c[0], &ldc);
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                T s = 0;
                for (int l = 0; l < k; l++)
                    s += (*t == 'N' ? a[i + l * lda] : a[l + i * lda]) *
                         (t[1] == 'N' ? b[l + j * ldb] : b[j + l * ldb]);
                ASSERT_EQ(c[i + j * ldc], alpha * s + beta) << t << ' ' << i << ' ' << j;
            }
        free(pa), free(pb);
    }
}
TEST(PackedGemm, Single)
{
    compare<float>(zqr_blas_r7v_sgemm_alloc, zqr_blas_sgemm_pack, zqr_blas_sgemm_compute, zqr_blas_r7v_sgemm_free);
}
TEST(PackedGemm, Double)
{
    compare<double>(zqr_blas_r7v_dgemm_alloc, zqr_blas_dgemm_pack, zqr_blas_dgemm_compute, zqr_blas_r7v_dgemm_free);
}
} // namespace
