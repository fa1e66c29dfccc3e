#include "bench.h"
#include <cmath>
#include <cstring>

// All arguments travel by address.
#define PRODUCTS(X) \
    X(xsgemv, 4) X(xdgemv, 8) X(xcgemv, 8) X(xzgemv, 16) X(xssymv, 4) X(xdsymv, 8) X(chemv, 8) X(zhemv, 16) \
    X(xsger, 4) X(xdger, 8) X(xcgeru, 8) X(xzgeru, 16) X(xdsyr, 8) X(zher, 16) X(xdsyr2, 8) X(zher2, 16) X(dspmv, 8) \
    X(dspr, 8) X(sgbmv, 4) X(dgbmv, 8) X(zgbmv, 16) X(dsbmv, 8) X(zhbmv, 16) X(dgem2vu, 8) X(zgem2vc, 16) X(dzgemv, 8)
#define DECLARE(name, bytes) extern "C" void zqr_blas_r7v_##name(const void*, ...);
PRODUCTS(DECLARE)

namespace {

const int one = 1;

// The bytes of A that a call must read, or read and write, against the limit of memory; within the cache the
// additions and multiplications against that of arithmetic.
struct Shape {
    int n, bytes;
    bool triangle, update, complex;
    std::string label;

    void row(const std::string& name, std::function<void()> call, int products = 1) const
    {
        const double elements = (triangle ? 0.5 : 1.0) * n * n;
        if (n >= 1000) return bench::row(name + label, elements * bytes * (update ? 2 : 1), update ? "copy" : "read", call);
        const double work = elements * products * (complex ? 8 : 2) * (triangle && !update ? 2 : 1);
        bench::row(name + label, work, bytes == (complex ? 16 : 8) ? "double" : "single", call);
    }
};

} // namespace

BENCH(level2)
{
    const int large = 8 << 20;  // doubles
    auto a = bench::numbers<double>(large), x = bench::numbers<double>(1 << 14), y = bench::numbers<double>(1 << 14);
    static double unit[2] = {1, 0}, tiny[2] = {1e-30, 0};
    static float funit[2] = {1, 0}, ftiny[2] = {1e-30f, 0};
    // From memory the matrix fills 64 MB, whatever its type.
    for (int fixed : {8, 100, 0}) {
        const auto shape = [=](int bytes, bool triangle, bool update, bool complex) {
            const int n = fixed ? fixed : (int)std::sqrt(large * 8.0 / bytes) - 1;
            return Shape{n, bytes, triangle, update, complex, " " + std::to_string(n)};
        };
        const auto factor = [](const char* name, bool update) {
            const bool single = strchr("sc", name[0] == 'x' ? name[1] : name[0]);
            return single ? (void*)(update ? ftiny : funit) : (void*)(update ? tiny : unit);
        };
#define GEMV(name, bytes, complex)                                                                            \
        for (const char* trans : {"N", "T"}) {                                                                \
            const Shape s = shape(bytes, false, false, complex);                                              \
            s.row(std::string(#name " ") + trans, [=] {                                                       \
                const void* f = factor(#name, false);                                                         \
                zqr_blas_r7v_##name(trans, &s.n, &s.n, f, a.get(), &s.n, x.get(), &one, f, y.get(), &one);    \
            });                                                                                               \
        }
        GEMV(xsgemv, 4, false) GEMV(xdgemv, 8, false) GEMV(xcgemv, 8, true) GEMV(xzgemv, 16, true)
#define SYMV(name, bytes, complex)                                                                            \
        for (const char* uplo : {"U", "L"}) {                                                                 \
            const Shape s = shape(bytes, true, false, complex);                                               \
            s.row(std::string(#name " ") + uplo, [=] {                                                        \
                const void* f = factor(#name, false);                                                         \
                zqr_blas_r7v_##name(uplo, &s.n, f, a.get(), &s.n, x.get(), &one, f, y.get(), &one);           \
            });                                                                                               \
        }
        SYMV(xssymv, 4, false) SYMV(xdsymv, 8, false) SYMV(chemv, 8, true) SYMV(zhemv, 16, true)
#define GER(name, bytes, complex)                                                                             \
        {                                                                                                     \
            const Shape s = shape(bytes, false, true, complex);                                               \
            s.row(#name, [=] {                                                                                \
                zqr_blas_r7v_##name(&s.n, &s.n, factor(#name, true), x.get(), &one, y.get(), &one, a.get(), &s.n); \
            });                                                                                               \
        }
        GER(xsger, 4, false) GER(xdger, 8, false) GER(xcgeru, 8, true) GER(xzgeru, 16, true)
#define SYR(name, bytes, complex)                                                                             \
        {                                                                                                     \
            const Shape s = shape(bytes, true, true, complex);                                                \
            s.row(#name, [=] {                                                                                \
                zqr_blas_r7v_##name("U", &s.n, factor(#name, true), x.get(), &one, a.get(), &s.n);            \
            });                                                                                               \
        }
        SYR(xdsyr, 8, false) SYR(zher, 16, true)
#define SYR2(name, bytes, complex)                                                                            \
        {                                                                                                     \
            const Shape s = shape(bytes, true, true, complex);                                                \
            s.row(#name, [=] {                                                                                \
                zqr_blas_r7v_##name("U", &s.n, factor(#name, true), x.get(), &one, y.get(), &one, a.get(), &s.n); \
            }, 2);                                                                                            \
        }
        SYR2(xdsyr2, 8, false) SYR2(zher2, 16, true)
    }
}
