// Products on triangles and with symmetric matrices, as shares of the matrix product of the same precision and order.
#include "bench.h"
#include <algorithm>
#include <iterator>

using namespace bench;

namespace {

using Call = int(const void*, ...);

// The fields follow the order in which SYMMETRIC and HERMITIAN list the names. As all have one
// type, a swap would compile silently. The last three are null for real numbers.
struct Routines { Call *gemm, *syrk, *syr2k, *gemmt, *symm, *herk, *her2k, *hemm; };

// Adds one gemm row and sets the other routines against it. Whether f.herk is null tells real from
// complex numbers.
template <class T> void rows(const Routines& f, const char* limit, int order)
{
    static const T one[2] = {1, 0};
    // The routines take the order by address and run after this function has returned, so n must
    // point into static storage. An order missing from this list would leave n past its end.
    static const int orders[] = {8, 32, 100, 1000};
    const int* n = std::find(orders, std::end(orders), order);
    // A complex multiplication with its addition takes 8 real operations instead of 2.
    const double products = 2.0 * order * order * order * (f.herk ? 4 : 1);
    const size_t size = size_t(order) * order * (f.herk ? 2 : 1);
    auto a = numbers<T>(size), b = numbers<T>(size), c = numbers<T>(size);
    const std::string at = " " + std::to_string(order), base = "gemm" + at;
    row(base, products, limit, [=] { f.gemm("N", "N", n, n, n, one, a.get(), n, b.get(), n, one, c.get(), n); });
    const auto against = [&](const char* name, Call* call, const char* letters, double share, auto run) {
        if (!call) return;
        // The row keeps its own copy of base, so the pointer need not outlive this function.
        row(name + (" " + std::string(letters)) + at, share * products, base.c_str(), [=] { run(call, letters); });
    };
    const auto rank_k = [=](Call* call, const char* x) { call(x, x + 1, n, n, one, a.get(), n, one, c.get(), n); };
    // Also serves symm and hemm. Their letters are side and uplo and their sizes m and n, but for
    // square matrices the arguments fall into the same places.
    const auto rank_2k = [=](Call* call, const char* x) {
        call(x, x + 1, n, n, one, a.get(), n, b.get(), n, one, c.get(), n);
    };
    const auto part = [=](Call* call, const char* x) {
        call(x, x + 1, x + 2, n, n, one, a.get(), n, b.get(), n, one, c.get(), n);
    };
    // The number is the work relative to gemm. One triangle is half the product, so syrk of order
    // 100 counts 1000000 operations against 2000000; syr2k fills a triangle from two products,
    // which makes 1.
    for (const char* x : {"LN", "LT", "UN", "UT"}) against("syrk", f.syrk, x, 0.5, rank_k);
    for (const char* x : {"LN", "UT"}) against("syr2k", f.syr2k, x, 1, rank_2k);
    for (const char* x : {"LNN", "UTN"}) against("gemmt", f.gemmt, x, 0.5, part);
    for (const char* x : {"LL", "LU", "RL", "RU"}) against("symm", f.symm, x, 1, rank_2k);
    for (const char* x : {"LN", "UC"}) against("herk", f.herk, x, 0.5, rank_k);
    for (const char* x : {"LN", "UC"}) against("her2k", f.her2k, x, 1, rank_2k);
    for (const char* x : {"LL", "RU"}) against("hemm", f.hemm, x, 1, rank_2k);
}
} // namespace

#define DECLARE(l)                                                                      \
    extern "C" Call zqr_blas_##l##gemm, zqr_blas_##l##syrk, zqr_blas_##l##syr2k,        \
        zqr_blas_##l##gemmt, zqr_blas_##l##symm;
DECLARE(s) DECLARE(d) DECLARE(c) DECLARE(z)
extern "C" Call zqr_blas_cherk, zqr_blas_cher2k, zqr_blas_chemm, zqr_blas_zherk, zqr_blas_zher2k, zqr_blas_zhemm;

#define SYMMETRIC(l) \
    zqr_blas_##l##gemm, zqr_blas_##l##syrk, zqr_blas_##l##syr2k, zqr_blas_##l##gemmt, zqr_blas_##l##symm
#define HERMITIAN(l) zqr_blas_##l##herk, zqr_blas_##l##her2k, zqr_blas_##l##hemm
// The orders here must all stand in the list inside rows.
#define FAMILY(name, T, limit, ...)                                                   \
    BENCH(name)                                                                       \
    {                                                                                 \
        for (int order : {8, 32, 100, 1000}) rows<T>({__VA_ARGS__}, limit, order);    \
    }
FAMILY(level3_products_s, float, "single", SYMMETRIC(s), nullptr, nullptr, nullptr)
FAMILY(level3_products_d, double, "double", SYMMETRIC(d), nullptr, nullptr, nullptr)
FAMILY(level3_products_c, float, "single", SYMMETRIC(c), HERMITIAN(c))
FAMILY(level3_products_z, double, "double", SYMMETRIC(z), HERMITIAN(z))

// Calls so small that fresh memory would cost more than the work.
BENCH(level3_thin)
{
    // Static, so that the closures can pass these addresses on after the function has ended.
    static const int order = 1000, small = 64, k = 16;
    static const double one = 1;
    // The 16000 numbers of A and B also hold the 64 x 64 matrices, which need 4096.
    auto a = numbers<double>(order * k), b = numbers<double>(order * k), c = numbers<double>(order * order);
    const double products = 2.0 * order * order * k, cube = 2.0 * small * small * small;
    row("dgemm 1000 x 1000 x 16", products, "double", [=] {
        zqr_blas_dgemm("N", "T", &order, &order, &k, &one, a.get(), &order, b.get(), &order, &one, c.get(), &order);
    });
    for (const char* x : {"LN", "UN", "LT", "UT"})
        row("dsyrk " + std::string(x) + " 1000 x 16", products / 2, "dgemm 1000 x 1000 x 16", [=] {
            // Untransposed, A is 1000 x 16; transposed, the same numbers are read as 16 x 1000, so
            // the leading dimension changes with the letter.
            zqr_blas_dsyrk(x, x + 1, &order, &k, &one, a.get(), x[1] == 'N' ? &order : &k, &one, c.get(), &order);
        });
    row("dgemm 64", cube, "double", [=] {
        zqr_blas_dgemm("N", "N", &small, &small, &small, &one, a.get(), &small, b.get(), &small, &one, c.get(), &small);
    });
    for (const char* x : {"LL", "RU"})
        row("dsymm " + std::string(x) + " 64", cube, "dgemm 64", [=] {
            zqr_blas_dsymm(x, x + 1, &small, &small, &one, a.get(), &small, b.get(), &small, &one, c.get(), &small);
        });
}
