/*
 * Registers rows that time vector routines at three lengths, from 8 numbers up to 4194304. Each
 * closure holds its own copy of n and shares ownership of its vectors, so it can run after the
 * registering function has returned. The rows work on the same few arrays, and what one writes
 * another reads.
 */
#include "bench.h"
#include <zqr/blas.h>

// Lengths for the cost of a call, for data in cache (shares above 1) and for data in memory.
BENCH(level1)
{
    using namespace bench;
    static const int one = 1, two = 2;
    // Minus one changes signs but not sizes, so dscal can repeat without end. Beta has a magnitude
    // of about 0.998, so zaxpby shrinks the old y a little each time.
    static const double alpha[] = {0.5, -0.25}, beta[] = {0.99, 0.125}, minus = -1;
    // As 0.64 + 0.36 = 1, the rotation keeps the size of the vectors however often it runs.
    static const float alpha_s[] = {0.5f, -0.25f}, c = 0.8f, s = 0.6f;
    static double result[2];
    constexpr int most = 1 << 22;  // with room for the one apart

    // Twice the length serves both the complex vectors and the stride of two.
    const auto x = numbers<double>(2 * most + 1), y = numbers<double>(2 * most + 1);
    const auto u = numbers<float>(2 * most), v = numbers<float>(2 * most);
    for (int n : {8, 1000, most}) {
        const auto reads = [&](const char* name, double bytes, auto call) {
            row(name + (' ' + std::to_string(n)), bytes * n, "read", call);
        };
        // Bytes read and bytes written both count, as in the copy limit: daxpy reads x and y and
        // writes y, so 3 * 8 = 24.
        const auto writes = [&](const char* name, double bytes, auto call) {
            row(name + (' ' + std::to_string(n)), bytes * n, "copy", call);
        };
        reads("ddot", 16, [=] { zqr_blas_r7v_xddot(&n, x.get(), &one, y.get(), &one); });
        reads("ddot, one double apart", 16, [=] { zqr_blas_r7v_xddot(&n, x.get() + 1, &one, y.get(), &one); });
        reads("sdot", 8, [=] { zqr_blas_r7v_xsdot(&n, u.get(), &one, v.get(), &one); });
        reads("zdotc", 32, [=] { zqr_blas_r7v_xzdotc(result, &n, x.get(), &one, y.get(), &one); });
        reads("cdotc", 16, [=] { zqr_blas_r7v_xcdotc(result, &n, u.get(), &one, v.get(), &one); });
        reads("dasum", 8, [=] { zqr_blas_r7v_xdasum(&n, x.get(), &one); });
        reads("dnrm2", 8, [=] { zqr_blas_r7v_xdnrm2(&n, x.get(), &one); });  // as fast as x87 sums can be
        reads("snrm2", 4, [=] { zqr_blas_r7v_xsnrm2(&n, u.get(), &one); });
        reads("idamax", 8, [=] { zqr_blas_r7v_xidamax(&n, x.get(), &one); });
        writes("daxpy", 24, [=] { zqr_blas_r7v_xdaxpy(&n, alpha, x.get(), &one, y.get(), &one); });
        // Only the numbers used count, though cache lines bring in the skipped ones too.
        writes("daxpy, every second number", 24,
               [=] { zqr_blas_r7v_xdaxpy(&n, alpha, x.get(), &two, y.get(), &two); });
        writes("saxpy", 12, [=] { zqr_blas_r7v_xsaxpy(&n, alpha_s, u.get(), &one, v.get(), &one); });
        writes("zaxpy", 48, [=] { zqr_blas_r7v_xzaxpy(&n, alpha, x.get(), &one, y.get(), &one); });
        writes("caxpy", 24, [=] { zqr_blas_r7v_xcaxpy(&n, alpha_s, u.get(), &one, v.get(), &one); });
        writes("zaxpby", 48, [=] { zqr_blas_r7v_xzaxpby(&n, alpha, x.get(), &one, beta, y.get(), &one); });
        writes("dscal", 16, [=] { zqr_blas_r7v_xdscal(&n, &minus, x.get(), &one); });
        writes("dcopy", 16, [=] { zqr_blas_r7v_xdcopy(&n, x.get(), &one, y.get(), &one); });
        writes("dswap", 32, [=] { zqr_blas_r7v_xdswap(&n, x.get(), &one, y.get(), &one); });
        writes("srot", 16, [=] { zqr_blas_r7v_xsrot(&n, u.get(), &one, v.get(), &one, &c, &s); });
    }
}
