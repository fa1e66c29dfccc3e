// The relatives of the matrix product, and products of a thin shape, which memory bounds.
#include "bench.h"
#include "zqr/blas.h"
#include <algorithm>

using namespace bench;

namespace {

const char* const plain = "N";
// The second entry is the imaginary part, so one array serves real and complex routines.
const double one[2] = {1, 0};
const float one_s[2] = {1, 0};

// `trans` holds both option letters.
void thin(const char* name, const char* trans, int m, int n, int k)
{
    // The first factor is widened so that the product is not computed in int.
    auto a = numbers<double>(size_t(m) * k), b = numbers<double>(size_t(k) * n), c = numbers<double>(size_t(m) * n);
    // With k smallest, C outweighs A and B. Otherwise the larger of A and B is what counts, and it
    // is only read.
    const bool writes = n > k && m > k;  // C is what moves, both ways
    // Bytes of doubles. 2000 x 2000 x 1 reads and writes C, 64,000,000 bytes; 2000 x 1 x 2000
    // reads A, 32,000,000.
    row(name, 8.0 * (writes ? 2 * m * n : std::max(m, n) * k), writes ? "copy" : "read", [=] {
        // A transposed matrix is stored with its sizes exchanged, so its leading dimension changes
        // too.
        const int lda = trans[0] == 'N' ? m : k, ldb = trans[1] == 'N' ? k : n;
        // BLAS reads only the first letter of an option, so trans + 1 passes the second. The
        // factor of one for C makes it be read as well as written.
        zqr_blas_dgemm(trans, trans + 1, &m, &n, &k, one, a.get(), &lda, b.get(), &ldb, one, c.get(), &m);
    });
}
} // namespace

BENCH(thin_products)
{
    thin("dgemm 2000 x 1 x 2000", "NN", 2000, 1, 2000);
    thin("dgemm 2000 x 2 x 2000", "NN", 2000, 2, 2000);
    thin("dgemm 2000 x 4 x 2000", "NN", 2000, 4, 2000);
    thin("dgemm 2000 x 1 x 2000 transposed", "TN", 2000, 1, 2000);
    thin("dgemm 2000 x 2000 x 1", "NN", 2000, 2000, 1);
    thin("dgemm 2000 x 2000 x 2", "NN", 2000, 2000, 2);
    thin("dgemm 2000 x 2000 x 4", "NN", 2000, 2000, 4);
    thin("dgemm 1 x 2000 x 2000", "NN", 1, 2000, 2000);
    thin("dgemm 1 x 2000 x 2000, B transposed", "NT", 1, 2000, 2000);
}

BENCH(gemm_variants)
{
    // Static, so that its address holds for the calls below.
    static const int n = 600;
    const double products = 2.0 * n * n * n;
    // Twice n * n, enough for complex matrices; the real and integer rows use the same memory.
    auto a = numbers<double>(2 * n * n), b = numbers<double>(2 * n * n), c = numbers<double>(2 * n * n);
    auto as = numbers<float>(2 * n * n), bs = numbers<float>(2 * n * n), cs = numbers<float>(2 * n * n);
    row("dgemm 600", products, "double", [=] {
        zqr_blas_dgemm(plain, plain, &n, &n, &n, one, a.get(), &n, b.get(), &n, one, c.get(), &n);
    });
    row("zgemm 600", 4 * products, "double", [=] {
        zqr_blas_zgemm(plain, plain, &n, &n, &n, one, a.get(), &n, b.get(), &n, one, c.get(), &n);
    });
    // The 3m method forms a complex product from three real ones. Its work is still counted as
    // four, so the share compares directly with that of zgemm and may gain up to a third.
    row("zgemm3m 600, as if by four", 4 * products, "double", [=] {
        zqr_blas_zgemm3m(plain, plain, &n, &n, &n, one, a.get(), &n, b.get(), &n, one, c.get(), &n);
    });
    row("cgemm 600", 4 * products, "single", [=] {
        zqr_blas_cgemm(plain, plain, &n, &n, &n, one_s, as.get(), &n, bs.get(), &n, one_s, cs.get(), &n);
    });
    row("cgemm3m 600, as if by four", 4 * products, "single", [=] {
        zqr_blas_cgemm3m(plain, plain, &n, &n, &n, one_s, as.get(), &n, bs.get(), &n, one_s, cs.get(), &n);
    });
    // A real matrix times a complex one costs two real products, one for each part.
    row("dzgemm 600", 2 * products, "double", [=] {
        zqr_blas_dzgemm(plain, plain, &n, &n, &n, one, a.get(), &n, b.get(), &n, one, c.get(), &n);
    });
    row("scgemm 600", 2 * products, "single", [=] {
        zqr_blas_scgemm(plain, plain, &n, &n, &n, one_s, as.get(), &n, bs.get(), &n, one_s, cs.get(), &n);
    });
    // The static array lets the call keep a reference to its element after the loop has ended.
    for (static const int columns[] = {n, 1}; const int& some : columns)
        row("gemm_s8u8s32 600 x " + std::to_string(some) + " x 600", 2.0 * n * n * some, "double", [=, &some] {
            static const signed char offset = 1;
            static const float alpha = 1e-3, beta = 0;
            static const int co = 0;
            // The doubles' bytes are read as small integers, for which every bit pattern is a
            // number. With "F" a single offset applies to all of C, so `co` is one number.
            zqr_blas_gemm_s8u8s32(plain, plain, "F", &n, &some, &n, &alpha, (signed char*)a.get(), &n, &offset,
                                  (unsigned char*)b.get(), &n, &offset, &beta, (int*)c.get(), &n, &co);
        });
    // With an inner size of 1, the traffic of C dominates: 4 bytes read and 4 written for each
    // entry. B is a single row, so its leading dimension is `step`.
    row("gemm_s16s16s32 600 x 600 x 1", 8.0 * n * n, "copy", [=] {
        static const int step = 1, co = 0;
        static const short offset = 1;
        static const float alpha = 1, beta = 1;
        zqr_blas_gemm_s16s16s32(plain, plain, "F", &n, &n, &step, &alpha, (short*)a.get(), &n, &offset, (short*)b.get(),
                                &step, &offset, &beta, (int*)c.get(), &n, &co);
    });
}
