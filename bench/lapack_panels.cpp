#include "bench.h"
#include <zqr/blas.h>
#include <zqr/lapack.h>

// Steps of the reduction to tridiagonal form: products against the speed of reading the matrix, updates of rank 2k
// against matrix products of their shape.
BENCH(lapack_panels)
{
    using namespace bench;
    static const int n = 1000, k = 32;
    static const double minus[] = {-1, 0}, unit[] = {1, 0};
    static const float minuss[] = {-1, 0}, units[] = {1, 0};
    const auto a = numbers<double>(2 * n * k), b = numbers<double>(2 * n * k), c = numbers<double>(2 * n * n);
    const auto as = numbers<float>(2 * n * k), bs = numbers<float>(2 * n * k), cs = numbers<float>(2 * n * n);
    const double half = 1. * n * n / 2;

#define PRODUCT(l, name, x, bytes)                                                                                   \
    row(#l #name "mv_nb", half * bytes, "read",                                                                      \
        [=] { zqr_lapack_ps_r7v_##l##name##mv_nb("L", &n, &n, unit##x, c##x.get(), &n, a##x.get(), 0, unit##x, b##x.get()); });
#define UPDATE(l, name, x, bytes)                                                                                    \
    row(#l #name "r2_nb", half * 2 * bytes, "copy",                                                                  \
        [=] { zqr_lapack_ps_r7v_##l##name##r2_nb("L", &n, &n, unit##x, a##x.get(), 0, b##x.get(), 0, c##x.get(), &n); });
#define RANK_2K(l, name, x, flops)                                                                                   \
    row(#l "gemm", 1. * flops * n * n * k, "", [=] {                                                                 \
        zqr_blas_##l##gemm("N", "T", &n, &n, &k, minus##x, a##x.get(), &n, b##x.get(), &n, unit##x, c##x.get(), &n); }); \
    for (const char* uplo : {"L", "U"})                                                                              \
        row(#l #name "r2k_nb " + std::string(uplo), half * 2 * flops * k, #l "gemm", [=] {                           \
            zqr_lapack_ps_r7v_##l##name##r2k_nb(uplo, 0, &n, &k, &n, 0, a##x.get(), &n, b##x.get(), &n, 0, c##x.get(), &n); });
    PRODUCT(s, sy, s, 4) PRODUCT(d, sy, , 8) PRODUCT(c, he, s, 8) PRODUCT(z, he, , 16)
    UPDATE(s, sy, s, 4) UPDATE(d, sy, , 8) UPDATE(c, he, s, 8) UPDATE(z, he, , 16)
    RANK_2K(s, sy, s, 2) RANK_2K(d, sy, , 2) RANK_2K(c, he, s, 8) RANK_2K(z, he, , 8)
}
