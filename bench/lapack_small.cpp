/*
 * Times factorizations and solvers on small dense matrices and on tridiagonal systems. The
 * routines overwrite their input, so the timed calls restore what they destroy from sources that
 * stay intact; for dense matrices this copy costs time but is not in the work. Pivots, `info` and
 * the dense rows' work arrays are static and shared, so the calls must run one at a time.
 */
#include "bench.h"
#include <cstring>
#include <zqr/lapack.h>

// Small systems, where a call's nanoseconds count: each starts with a fresh copy of its matrix.
BENCH(lapack_small)
{
    using namespace bench;
    // `room` is the length of `work` and must not be below the largest order.
    static const int one = 1, room = 32;
    static int ipiv[32], info;
    static double tau[32], work[32];
    static const int orders[] = {2, 3, 4, 5, 8, 16, 32};
    const auto a = numbers<double>(2 * 32 * 32), b = numbers<double>(32), x = numbers<double>(2 * 32 * 32);
    for (const int& n : orders) {
        const double cube = 1. * n * n * n;
        // `size` is the bytes of one element: 8 for a double, 16 for a complex number.
        const auto fresh = [=, &n](const auto& from, size_t size = 8) { memcpy(x.get(), from.get(), size * n * n); };
        const auto order = ' ' + std::to_string(n);
        row("dgetrf and dgetrs" + order, cube * 2 / 3 + 2 * n * n, "double", [=, &n] {
            fresh(a);
            zqr_lapack_ps_r7v_dgetrf_small(&n, &n, x.get(), &n, ipiv, &info);
            zqr_lapack_ps_r7v_dgetrs_small("N", &n, &one, x.get(), &n, ipiv, b.get(), &n, &info);
        });
        row("zgetrf" + order, cube * 8 / 3, "double", [=, &n] {
            fresh(a, 16);
            zqr_lapack_ps_r7v_zgetrf_small(&n, &n, x.get(), &n, ipiv, &info);
        });
        row("dgetri" + order, cube * 4 / 3, "double", [=, &n] {
            fresh(a);
            // No factorization comes before, so the fresh matrix is read as LU factors and needs
            // pivots of its own. Pivots count from 1, so n is in range for every i, and each
            // column but the last is swapped.
            for (int i = 0; i < n; i++) ipiv[i] = n;
            zqr_lapack_ps_r7v_dgetri_small(&n, x.get(), &n, ipiv, work, &room, &info);
        });
        row("dpotrf" + order, cube / 3, "double", [=, &n] {
            fresh(a);
            // Makes the matrix positive definite, or the factorization would stop early: for n = 4
            // the diagonal is 8, while the other three entries of a row add up to at most 3.
            for (int i = 0; i < n; i++) x.get()[i * (n + 1)] = 2 * n;
            zqr_lapack_ps_r7v_dpotrf_small("L", &n, x.get(), &n, &info);
        });
        row("dgeqrf" + order, cube * 4 / 3, "double", [=, &n] {
            fresh(a);
            zqr_lapack_ps_r7v_dgeqrf_small(&n, &n, x.get(), &n, tau, work, &room, &info);
        });
        // The norm only reads, so it works on `a` without a copy.
        row("dlange F" + order, 2. * n * n, "double",
            [=, &n] { zqr_lapack_ps_r7v_xdlange("F", &n, &n, a.get(), &n, work); });
    }
}

// Tridiagonal systems of order 1000. The limit counts the right-hand sides, read and written once.
BENCH(lapack_tridiagonal)
{
    using namespace bench;
    static const int n = 1000, plain = 0, counts[] = {1, 3, 8};
    static int ipiv[n], info;
    // Pivots count from 1, and each may name its own row or the next: i % 3 / 2 is 0, 0, 1, so
    // every third row is swapped, starting 1, 2, 4. The last entry is 1000, still in range.
    for (int i = 0; i < n; i++) ipiv[i] = i + 1 + i % 3 / 2;
    const auto l = numbers<double>(2 * n), d = numbers<double>(2 * n), u = numbers<double>(2 * n);
    const auto b = numbers<double>(2 * 8 * n), x = numbers<double>(2 * 8 * n), work = numbers<double>(3 * n);
    // The diagonal lies between 1 and 1.1, the neighbours within 0.3, so each diagonal entry
    // outweighs its row and solving needs no pivots.
    for (int i = 0; i < n; i++) d.get()[i] = 1 + 0.1 * i / n, l.get()[i] *= 0.3, u.get()[i] *= 0.3;
    for (const int& nrhs : counts) {
        const auto entry = [=, &nrhs](const char* name, auto solve) {
            // 8 bytes read and 8 written for each number: 48,000 for three right-hand sides.
            row(name + (' ' + std::to_string(nrhs)), 16. * n * nrhs, "copy", [=, &nrhs] {
                memcpy(x.get(), b.get(), 8 * n * nrhs);
                solve();
            });
        };
        // Lays the three diagonals one after another in `work`, at 0, n and 2n, for solvers that
        // overwrite them. memcpy returns its target, and adding n moves on to the next place.
        const auto fresh = [=] {
            double* copy = work.get();
            for (const auto& from : {l, d, u}) copy = (double*)memcpy(copy, from.get(), 8 * n) + n;
            return work.get();
        };
        entry("dgtts2", [=, &nrhs] {
            // Takes the diagonals as finished factors and only reads them, so no fresh copy is
            // needed. `l` serves again as the second superdiagonal that row swaps bring about.
            zqr_lapack_ps_r7v_dgtts2(&plain, &n, &nrhs, l.get(), d.get(), u.get(), l.get(), ipiv, x.get(), &n);
        });
        entry("dptts2", [=, &nrhs] { zqr_lapack_ps_r7v_dptts2(&n, &nrhs, d.get(), l.get(), x.get(), &n); });
        entry("dgtsv", [=, &nrhs] {
            double* w = fresh();
            zqr_lapack_ps_r7v_dgtsv_small(&n, &nrhs, w, w + n, w + 2 * n, x.get(), &n, &info);
        });
        entry("ddtsvb", [=, &nrhs] {
            double* w = fresh();
            zqr_lapack_ps_r7v_ddtsvb(&n, &nrhs, w, w + n, w + 2 * n, x.get(), &n, &info);
        });
        entry("xddttrsb", [=, &nrhs] {
            zqr_lapack_ps_r7v_xddttrsb("N", &n, &nrhs, l.get(), d.get(), u.get(), x.get(), &n, &info);
        });
    }
}
