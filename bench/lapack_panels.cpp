#include "bench.h"
#include <zqr/blas.h>
#include <zqr/lapack.h>

namespace {

constexpr int n = 1000, k = 32;

// Steps of the reduction to tridiagonal form: products against the speed of reading a matrix, updates of rank 2 against
// a copy, those of rank 2k against a matrix product of their shape. `flops` are those of a multiply-add.
template <class T>
void steps(const char* letter, int parts, double flops, auto multiply, auto update, auto gemm, auto update_2k)
{
    using namespace bench;
    static const T one[] = {1, 0}, minus[] = {-1, 0};
    const auto a = numbers<T>(parts * n * k), b = numbers<T>(parts * n * k), c = numbers<T>(parts * n * n);
    const double half = n * n / 2., bytes = half * parts * sizeof(T);
    const auto name = [=](const char* step) { return letter + std::string(step); };

    row(name(" product"), bytes, "read",
        [=] { multiply("L", &n, &n, one, c.get(), &n, a.get(), nullptr, one, b.get()); });
    row(name(" rank 2"), 2 * bytes, "copy",
        [=] { update("L", &n, &n, one, a.get(), nullptr, b.get(), nullptr, c.get(), &n); });
    row(name(" gemm"), 2 * half * k * flops, sizeof(T) == 8 ? "double" : "single",
        [=] { gemm("N", "T", &n, &n, &k, minus, a.get(), &n, b.get(), &n, one, c.get(), &n); });
    for (const char* uplo : {"L", "U"})
        row(name(" rank 2k, ") + uplo, 2 * half * k * flops, name(" gemm").c_str(), [=] {
            update_2k(uplo, nullptr, &n, &k, &n, nullptr, a.get(), &n, b.get(), &n, nullptr, c.get(), &n);
        });
}

} // namespace

#define STEPS(l, name, T, parts, flops)                                                                   \
    steps<T>(#l, parts, flops, zqr_lapack_ps_r7v_##l##name##mv_nb, zqr_lapack_ps_r7v_##l##name##r2_nb,    \
             zqr_blas_##l##gemm, zqr_lapack_ps_r7v_##l##name##r2k_nb);
BENCH(lapack_panels)
{
    STEPS(s, sy, float, 1, 2) STEPS(d, sy, double, 1, 2) STEPS(c, he, float, 2, 8) STEPS(z, he, double, 2, 8)
}
