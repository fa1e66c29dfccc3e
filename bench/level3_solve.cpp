// Triangular solves as shares of the matrix product of the same precision and order.
#include "bench.h"
#include <zqr/blas.h>

// Complex numbers have 2 parts. Options are side, uplo and transa.
template <int parts, class T, class Gemm, class Trsm>
static void solves(std::string letter, const char* limit, Gemm* gemm, Trsm* trsm, int n,
                   std::initializer_list<const char*> options)
{
    const size_t size = (size_t)parts * n * n;
    auto a = bench::numbers<T>(size), b = bench::numbers<T>(size), c = bench::numbers<T>(size);
    // Diagonal elements lie parts * (n + 1) apart: for complex numbers and n = 100 at 0, 202, 404.
    // The sizes matter because trsm overwrites B, and the next call solves with what the last one
    // left.
    for (size_t i = 0; i < size; i++) a.get()[i] = i % (parts * (n + 1)) ? a.get()[i] / n : 1;  // B keeps its magnitude
    static const T one[] = {1, 0}, zero[] = {0, 0};
    const auto order = " " + std::to_string(n), product = letter + "gemm" + order;
    // Complex numbers take parts * parts = 4 times the operations of real ones. A solve uses one
    // triangle of A, hence half of this below.
    const double work = 2.0 * parts * parts * n * n * n;
    bench::row(product, work, limit, [=] {
        gemm("N", "N", &n, &n, &n, one, a.get(), &n, b.get(), &n, zero, c.get(), &n);
    });
    for (const char* o : options)
        bench::row(letter + "trsm " + o + order, work / 2, product.c_str(), [=] {
            trsm(o, o + 1, o + 2, "N", &n, &n, one, a.get(), &n, b.get(), &n);
        });
}

BENCH(level3_solve)
{
    // The closures keep pointers to the literals, not to these lists, which end with the function.
    const auto all = {"LLN", "LLT", "LUN", "LUT", "RLN", "RLT", "RUN", "RUT"}, some = {"LLN", "RUC"};
    for (int n : {100, 1000}) {
        solves<1, float>("s", "single", zqr_blas_sgemm, zqr_blas_strsm, n, all);
        solves<1, double>("d", "double", zqr_blas_dgemm, zqr_blas_dtrsm, n, all);
        solves<2, float>("c", "single", zqr_blas_cgemm, zqr_blas_ctrsm, n, some);
        solves<2, double>("z", "double", zqr_blas_zgemm, zqr_blas_ztrsm, n, some);
    }
}
