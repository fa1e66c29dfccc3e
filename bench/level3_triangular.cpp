// Triangular solves and products as shares of the matrix product of the same precision and order.
#include "bench.h"
#include <zqr/blas.h>

// Complex numbers have 2 parts. Options are side, uplo and transa; the side matters only for square matrices.
template <int parts, class T, class Gemm, class Routine>
static void rows(std::string name, const char* limit, Gemm* gemm, Routine* routine, int n, int columns,
                 std::initializer_list<const char*> options)
{
    const size_t size = (size_t)parts * n * n;
    auto a = bench::numbers<T>(size), b = bench::numbers<T>(size), c = bench::numbers<T>(size);
    // The routines overwrite B, so it meets A again and again. A multiple of parts * (n + 1) is
    // the real part of a diagonal element, which becomes 1; an imaginary part beside it is only
    // divided by n.
    for (size_t i = 0; i < size; i++) a.get()[i] = i % (parts * (n + 1)) ? a.get()[i] / n : 1;  // B keeps its magnitude
    static const T one[] = {1, 0}, zero[] = {0, 0};
    // Columns enter the name only where they are fewer than n, so a thin product such as "dgemm
    // 100 x 1" is a base of its own.
    const auto order = " " + std::to_string(n) + (columns < n ? " x " + std::to_string(columns) : "");
    // The parentheses make a string first; a character added to a literal would only move the
    // pointer.
    const auto product = name[0] + ("gemm" + order);
    const double work = 2.0 * parts * parts * n * n * columns;
    bench::row(product, work, limit, [=] {
        gemm("N", "N", &n, &columns, &n, one, a.get(), &n, b.get(), &n, zero, c.get(), &n);
    });
    for (const char* o : options)
        bench::row(name + " " + o + order, work / 2, product.c_str(), [=] {
            // With the side on the right, A would have the order of the columns, so fewer columns
            // than n allow only options that begin with L.
            routine(o, o + 1, o + 2, "N", &n, &columns, one, a.get(), &n, b.get(), &n);
        });
}

// The name is pasted behind each of four letters, so one use covers all precisions. Complex
// routines get fewer options, one of them with the conjugate transpose.
#define ROUTINES(name)                                                                                      \
    const auto all = {"LLN", "LLT", "LUN", "LUT", "RLN", "RLT", "RUN", "RUT"}, some = {"LLN", "RUC"};       \
    for (int n : {8, 100, 1000}) {                                                                          \
        rows<1, float>("s" #name, "single", zqr_blas_sgemm, zqr_blas_s##name, n, n, all);                   \
        rows<1, double>("d" #name, "double", zqr_blas_dgemm, zqr_blas_d##name, n, n, all);                  \
        rows<2, float>("c" #name, "single", zqr_blas_cgemm, zqr_blas_c##name, n, n, some);                  \
        rows<2, double>("z" #name, "double", zqr_blas_zgemm, zqr_blas_z##name, n, n, some);                 \
    }
BENCH(level3_solve) { ROUTINES(trsm) }
BENCH(level3_multiply) { ROUTINES(trmm) }

BENCH(level3_solve_column)
{
    for (int n : {100, 1000}) {
        rows<1, float>("strsm", "single", zqr_blas_sgemm, zqr_blas_strsm, n, 1, {"LLN", "LUT"});
        rows<1, double>("dtrsm", "double", zqr_blas_dgemm, zqr_blas_dtrsm, n, 1, {"LLN", "LUT"});
    }
}

// Gives the packed routine the argument list of the full ones by dropping the leading dimension,
// so that rows can call it like the others.
static void packed(const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n,
                   const double* alpha, const double* a, const int*, double* b, const int* ldb)
{
    zqr_blas_dptrmm(side, uplo, transa, diag, m, n, alpha, a, b, ldb);
}
BENCH(level3_packed)
{
    for (int n : {100, 1000})
        rows<1, double>("dptrmm", "double", zqr_blas_dgemm, packed, n, n, {"LLN", "LUT", "RLT", "RUN"});
}
