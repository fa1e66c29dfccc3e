// Batches of small matrices. All of a batch fits into the first cache or nearly so.
#include "bench.h"
#include <vector>

using Call = int(const void*, ...);
// One table for each number type, so that a single template can time all four. The variadic call
// type checks no arguments: pass pointers only, in the order each routine expects.
struct Routines { Call *pack, *gemm, *trsm, *lu, *inverse, *cholesky, *qr; };
// Declares the seven routines of a letter and a table named by that letter. The table is filled by
// position, so its order must follow the members of Routines.
#define ROUTINES(l)                                                                                                \
    extern "C" Call zqr_blas_##l##gepack_compact, zqr_blas_##l##gemm_compact, zqr_blas_##l##trsm_compact,          \
        zqr_lapack_ps_r7v_##l##getrfnp_compact_ps, zqr_lapack_ps_r7v_##l##getrinp_compact_ps,                      \
        zqr_lapack_ps_r7v_##l##potrf_compact_ps, zqr_lapack_ps_r7v_##l##geqrf_compact_ps;                          \
    static const Routines l = {zqr_blas_##l##gepack_compact, zqr_blas_##l##gemm_compact, zqr_blas_##l##trsm_compact, \
        zqr_lapack_ps_r7v_##l##getrfnp_compact_ps, zqr_lapack_ps_r7v_##l##getrinp_compact_ps,                      \
        zqr_lapack_ps_r7v_##l##potrf_compact_ps, zqr_lapack_ps_r7v_##l##geqrf_compact_ps};
ROUTINES(s) ROUTINES(d) ROUTINES(c) ROUTINES(z)

// Complex numbers have 2 parts.
template <int parts, class T> static void rows(char letter, const char* limit, const Routines& f)
{
    // Static, since the calls pass the addresses of these values and so need storage that outlasts
    // this function.
    static const int count = 16, width = 0, format = 181, layout = 102, lower = 122, orders[] = {4, 8, 16};
    static const T one[] = {1, 0}, zero[] = {0, 0};
    // A reference, not a copy: n points into the static array and stays valid after the loop.
    for (const int& order : orders) {
        const int *n = &order, size = parts * order * order;
        const auto numbers = [=](int of_each) { return bench::numbers<T>(count * of_each); };
        auto plain = numbers(size), a = numbers(size), x = numbers(size);
        auto tau = numbers(parts * order), work = numbers(parts * order);
        std::vector<T*> matrices;
        for (int i = 0; i < count * size; i++) {
            if (i % size == 0) matrices.push_back(plain.get() + i);
            // Ones on the diagonal (the real part, if complex), the rest divided by the order. For
            // real numbers of order 4, places 0, 5, 10 and 15 become 1 and the other three of a
            // row add up to less than 1, so the factorizations without pivots do not break down.
            plain.get()[i] = i % size % (parts * (order + 1)) ? plain.get()[i] / order : 1;
        }
        const auto pack = [=](T* to) { f.pack("C", n, n, matrices.data(), n, to, n, &width, &count); };
        pack(a.get());
        const double bytes = 2.0 * sizeof(T) * size * count;
        // The parentheses make a string first; a char plus a literal would move the pointer
        // instead.
        bench::row(letter + ("gepack " + std::to_string(order)), bytes, "copy", [=] { pack(x.get()); });
        const auto row = [&](std::string name, double products, auto run) {
            name = letter + name + " " + std::to_string(order);
            // `products` counts multiply-adds in units of order cubed. A complex one takes four
            // real ones, thus 8 operations: gemm of order 4 counts 2 * 64 * 16 = 2048 if real and
            // 8192 if complex.
            bench::row(name, 2 * parts * parts * products * order * order * order * count, limit, run);
        };
        row("gemm", 1, [=] {
            f.gemm("C", "N", "N", n, n, n, one, a.get(), n, a.get(), n, zero, x.get(), n, &width, &count);
        });
        // The others work in place, on freshly packed matrices.
        const auto in_place = [&](const char* name, double products, auto run) {
            // Packing is within the measured time but not in the work, so these shares come out
            // lower than those of the routines alone.
            row(name, products, [=] { pack(x.get()), run(x.get()); });
        };
        in_place("trsm", 0.5, [=](T* x) {
            f.trsm("C", "L", "L", "N", "N", n, n, one, a.get(), n, x, n, &width, &count);
        });
        static int info;
        in_place("getrfnp", 1 / 3.0, [=](T* x) { f.lu(&layout, n, n, x, n, &info, &format, &count); });
        // The packed matrix is read as if it held LU factors; its diagonal has no zeros, so U can
        // be inverted.
        in_place("getrinp", 2 / 3.0, [=](T* x) { f.inverse(&layout, n, x, n, work.get(), n, &info, &format, &count); });
        in_place("potrf", 1 / 6.0, [=](T* x) { f.cholesky(&layout, &lower, n, x, n, &info, &format, &count); });
        in_place("geqrf", 2 / 3.0, [=](T* x) {
            f.qr(&layout, n, n, x, n, tau.get(), work.get(), n, &info, &format, &count);
        });
    }
}

BENCH(compact_s) { rows<1, float>('s', "single", s); }
BENCH(compact_d) { rows<1, double>('d', "double", d); }
BENCH(compact_c) { rows<2, float>('c', "single", c); }
BENCH(compact_z) { rows<2, double>('z', "double", z); }
