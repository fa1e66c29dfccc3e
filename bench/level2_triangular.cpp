/*
 * Times triangular products and solves with one vector in three storage forms. One macro list both
 * declares the routines and fills the table, so the two agree. For each entry a matrix, a vector
 * and a closure with the argument list of its storage are built. The routines overwrite the
 * vector, so the matrix is nearly the identity and later calls meet much the same numbers.
 */
#include "bench.h"
#include <algorithm>

// All arguments travel by address. Storage 'f' is full, 'p' packed, 'b' a band.
#define ROUTINES(X)                                                                                           \
    X(xstrmv, 'f', 4, 0) X(xdtrmv, 'f', 8, 0) X(xctrmv, 'f', 4, 1) X(xztrmv, 'f', 8, 1)                       \
    X(strsv, 'f', 4, 0) X(xdtrsv, 'f', 8, 0) X(ctrsv, 'f', 4, 1) X(ztrsv, 'f', 8, 1)                          \
    X(stpmv, 'p', 4, 0) X(dtpmv, 'p', 8, 0) X(ctpmv, 'p', 4, 1) X(ztpmv, 'p', 8, 1)                           \
    X(stpsv, 'p', 4, 0) X(dtpsv, 'p', 8, 0) X(ctpsv, 'p', 4, 1) X(ztpsv, 'p', 8, 1)                           \
    X(stbmv, 'b', 4, 0) X(dtbmv, 'b', 8, 0) X(ctbmv, 'b', 4, 1) X(ztbmv, 'b', 8, 1)                           \
    X(stbsv, 'b', 4, 0) X(dtbsv, 'b', 8, 0) X(ctbsv, 'b', 4, 1) X(ztbsv, 'b', 8, 1)
#define DECLARE(name, form, bytes, complex) extern "C" void zqr_blas_r7v_##name(const void*, ...);
ROUTINES(DECLARE)

namespace {

struct Routine {
    const char* name;
    void (*call)(const void*, ...);
    char form;
    int bytes;  // of a real number
    bool complex;
};
#define ROUTINE(name, form, bytes, complex) {#name, zqr_blas_r7v_##name, form, bytes, complex},
const Routine routines[] = {ROUTINES(ROUTINE)};

const int one = 1;

// Next to nothing beside ones on the diagonal: vectors stay as they are however often they meet the matrix.
template <class T> std::shared_ptr<void> triangle(const Routine& r, bool upper, int n, int k)
{
    // Packed matrices get the full square too, though they use about half of it.
    const size_t step = r.complex ? 2 : 1, size = r.form == 'b' ? (k + 1) * size_t(n) : size_t(n) * n;
    auto a = bench::numbers<T>(size * step);
    std::for_each(a.get(), a.get() + size * step, [](T& t) { t *= T(1e-20); });
    for (size_t j = 0; j < (size_t)n; j++) {
        // Packed columns grow by one in the upper form and shrink by one in the lower. For n = 3
        // the diagonal is at 0, 2, 5 or at 0, 3, 5.
        const size_t packed = upper ? j * (j + 3) / 2 : j * (2 * n - j + 1) / 2;
        // A band column has k + 1 places, with the diagonal last in the upper form and first in
        // the lower.
        const size_t band = j * (k + 1) + (upper ? k : 0);
        T* diagonal = a.get() + step * (r.form == 'f' ? j * (n + 1) : r.form == 'p' ? packed : band);
        diagonal[0] = 1;
        if (r.complex) diagonal[1] = 0;
    }
    return a;
}

// Within the cache the additions and multiplications count, from memory the bytes of the triangle.
void add(const Routine& r, const char* how, int n, int k)
{
    const bool upper = *how == 'U', far = r.form != 'b' && n > 1000;
    // The band counts as full: the 36 places missing at its corner for k = 8 are nothing beside
    // 270000.
    const double elements = r.form == 'b' ? (k + 1.0) * n : 0.5 * n * (n + 1);
    auto a = r.bytes == 4 ? triangle<float>(r, upper, n, k) : triangle<double>(r, upper, n, k);
    std::shared_ptr<void> x;
    if (r.bytes == 4) x = bench::numbers<float>(2 * n);
    else x = bench::numbers<double>(2 * n);
    // The two letters of how lie side by side, uplo first and then trans, and a routine reads one
    // character at each address.
    const auto call = [=] {
        const int lda = k + 1;
        if (r.form == 'f') r.call(how, how + 1, "N", &n, a.get(), &n, x.get(), &one);
        else if (r.form == 'p') r.call(how, how + 1, "N", &n, a.get(), x.get(), &one);
        else r.call(how, how + 1, "N", &n, &k, a.get(), &lda, x.get(), &one);
    };
    const double work = far ? elements * r.bytes * (r.complex ? 2 : 1) : elements * (r.complex ? 8 : 2);
    bench::row(std::string(r.name) + ' ' + how + ' ' + std::to_string(n), work,
        far ? "read" : r.bytes == 4 ? "single" : "double", call);
}

} // namespace

BENCH(level2_triangular)
{
    for (const Routine& r : routines) {
        // Complex elements are twice as large, so the order shrinks by about the root of two: 4000
        // becomes 2857.
        const int large = (r.bytes == 4 ? 4000 : 2800) / (r.complex ? 1.4 : 1);  // 32 MB of triangle
        for (const char* how : {"UN", "LT"}) {
            if (r.form == 'b') add(r, how, 30000, 8);
            else for (int n : {8, 50, 200, large}) add(r, how, n, 0);
        }
    }
}
