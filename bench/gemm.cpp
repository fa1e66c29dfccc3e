/*
 * Times the matrix product in four number types, for cubes, for a varying number of rows and for a
 * small inner size k.
 */
#include "bench.h"
#include <zqr/blas.h>

// Complex numbers have 2 parts.
template <int parts, class T, class Gemm>
static void product(const char* name, const char* limit, Gemm* gemm, int m, int n, int k)
{
    using bench::numbers;
    auto a = numbers<T>(parts * m * k), b = numbers<T>(parts * k * n), c = numbers<T>(parts * m * n);
    const auto sizes = " " + std::to_string(m) + " x " + std::to_string(n) + " x " + std::to_string(k);
    // A complex multiply-add is four real ones, thus 8 operations instead of 2.
    bench::row(name + sizes, 2.0 * parts * parts * m * n * k, limit, [=] {
        // The second entries are imaginary parts, which the real routines do not read. With a zero
        // factor C is overwritten, so its numbers do not grow from call to call.
        const T one[] = {1, 0}, zero[] = {0, 0};
        gemm("N", "N", &m, &n, &k, one, a.get(), &m, b.get(), &k, zero, c.get(), &m);
    });
}

static void all(int m, int n, int k)
{
    product<1, float>("sgemm", "single", zqr_blas_sgemm, m, n, k);
    product<1, double>("dgemm", "double", zqr_blas_dgemm, m, n, k);
    product<2, float>("cgemm", "single", zqr_blas_cgemm, m, n, k);
    product<2, double>("zgemm", "double", zqr_blas_zgemm, m, n, k);
}

BENCH(gemm)
{
    for (int n : {8, 64, 500, 1000}) all(n, n, n);
    for (int m : {7, 8, 103, 503}) all(m, 500, 500);
    for (int k : {8, 16, 32}) all(1000, 1000, k);
}
