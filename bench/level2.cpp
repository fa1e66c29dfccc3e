/*
 * Times products of a matrix with a vector and updates of a matrix by vectors, driven by one
 * table. The kind of an entry decides its argument list and how its work is counted. Entries of
 * the same precision share one set of operands, so the updates must leave A almost unchanged.
 * Orders 8 and 100 are set against the arithmetic limits, and a third that nearly fills 64 MB
 * against the memory limits.
 */
#include "bench.h"
#include <cmath>

namespace {

using Routine = void (*)(const void*, ...);  // all arguments travel by address

// The order matters: everything from update on writes to A, which is tested as kind >= update.
enum Kind { general, triangle, packed, update, triangle_update, two_sided_update };

struct Entry {
    const char* name;
    Routine call;
    Kind kind;
    char type;
    const char* option;
};

} // namespace

// The loose declaration gives all routines one type, so that their addresses fit the table.
#define DECLARE(name) extern "C" void zqr_blas_r7v_##name(const void*, ...);
DECLARE(xsgemv) DECLARE(xdgemv) DECLARE(xcgemv) DECLARE(xzgemv) DECLARE(xssymv) DECLARE(xdsymv) DECLARE(chemv)
DECLARE(zhemv) DECLARE(dspmv) DECLARE(zhpmv) DECLARE(xsger) DECLARE(xdger) DECLARE(xcgeru) DECLARE(xzgeru)
DECLARE(xdsyr) DECLARE(zher) DECLARE(xdsyr2) DECLARE(zher2)

// From memory a call is measured by the bytes of A that it must read, or read and write; within the cache by its
// additions and multiplications.
BENCH(level2)
{
#define ENTRY(name, ...) {#name, zqr_blas_r7v_##name, __VA_ARGS__}
    static const Entry entries[] = {
        ENTRY(xsgemv, general, 's', "N"), ENTRY(xsgemv, general, 's', "T"),
        ENTRY(xdgemv, general, 'd', "N"), ENTRY(xdgemv, general, 'd', "T"),
        ENTRY(xcgemv, general, 'c', "N"), ENTRY(xcgemv, general, 'c', "C"),
        ENTRY(xzgemv, general, 'z', "N"), ENTRY(xzgemv, general, 'z', "C"),
        ENTRY(xssymv, triangle, 's', "U"), ENTRY(xdsymv, triangle, 'd', "U"), ENTRY(xdsymv, triangle, 'd', "L"),
        ENTRY(chemv, triangle, 'c', "U"), ENTRY(zhemv, triangle, 'z', "U"), ENTRY(zhemv, triangle, 'z', "L"),
        ENTRY(dspmv, packed, 'd', "U"), ENTRY(zhpmv, packed, 'z', "U"),
        ENTRY(xsger, update, 's', ""), ENTRY(xdger, update, 'd', ""),
        ENTRY(xcgeru, update, 'c', ""), ENTRY(xzgeru, update, 'z', ""),
        ENTRY(xdsyr, triangle_update, 'd', "U"), ENTRY(zher, triangle_update, 'z', "U"),
        ENTRY(xdsyr2, two_sided_update, 'd', "U"), ENTRY(zher2, two_sided_update, 'z', "U"),
    };
    constexpr int memory = 64 << 20, one = 1;
    struct Operands { std::shared_ptr<void> a, x, y; };
    const auto operands = [&]<class T>(T) -> Operands {
        // The vectors hold 16384 reals, enough for complex numbers at the largest order.
        return {bench::numbers<T>(memory / sizeof(T)), bench::numbers<T>(1 << 14), bench::numbers<T>(1 << 14)};
    };
    const Operands singles = operands(float()), doubles = operands(double());
    // A factor of 1e-30 lets an update do its full work and still vanish in the rounding of A. The
    // second number is the imaginary part for complex factors.
    static const double unit[2] = {1, 0}, tiny[2] = {1e-30, 0};
    static const float single_unit[2] = {1, 0}, single_tiny[2] = {1e-30f, 0};

    for (int fixed : {8, 100, 0}) {
        for (const Entry& e : entries) {
            const bool single = e.type == 's' || e.type == 'c', complex = e.type == 'c' || e.type == 'z';
            // Zero asks for the order that fills the memory: sqrt(8388608) = 2896.3 gives 2895 for
            // double. Taking one off also turns 4096 and 2048 into 4095 and 2047, as columns a
            // power of two apart compete for the same cache sets.
            const int bytes = (single ? 4 : 8) * (complex ? 2 : 1), n = fixed ? fixed : std::sqrt(memory / bytes) - 1;
            const bool updates = e.kind >= update, half = e.kind != general && e.kind != update;
            const void* factor = updates ? single ? (void*)single_tiny : tiny : single ? (void*)single_unit : unit;
            // Copies e, n and the shared pointers, because the call runs after the loop has moved
            // on.
            const auto call = [=, data = single ? singles : doubles, f = e.call, option = e.option] {
                static const int step = one;
                const void *A = data.a.get(), *X = data.x.get(), *Y = data.y.get();
                switch (e.kind) {
                case general: return f(option, &n, &n, factor, A, &n, X, &step, factor, Y, &step);
                case triangle: return f(option, &n, factor, A, &n, X, &step, factor, Y, &step);
                case packed: return f(option, &n, factor, A, X, &step, factor, Y, &step);
                case update: return f(&n, &n, factor, X, &step, Y, &step, A, &n);
                case triangle_update: return f(option, &n, factor, X, &step, A, &n);
                case two_sided_update: return f(option, &n, factor, X, &step, Y, &step, A, &n);
                }
            };
            const double elements = 1.0 * n * n * (half ? 0.5 : 1);
            // Each stored element of a symmetric matrix takes part in two products: xdsymv of
            // order 100 counts 5000 * 2 * 2 = 20000 operations, as many as xdgemv.
            const int products = e.kind == general || e.kind == update || e.kind == triangle_update ? 1 : 2;
            const std::string name = e.name + std::string(" ") + e.option + ' ' + std::to_string(n);
            if (fixed) bench::row(name, elements * products * (complex ? 8 : 2), single ? "single" : "double", call);
            else bench::row(name, elements * bytes * (updates ? 2 : 1), updates ? "copy" : "read", call);
        }
    }
}
