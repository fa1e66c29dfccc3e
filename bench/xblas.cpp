/*
 * Times matrix products and triangular solves in extra precision, with two small products in
 * double for comparison. All rows share one matrix array, read with different orders and as real
 * or complex, and one array of vectors. The work of a row is its number of terms times the
 * operations for each.
 */
#include "bench.h"
#include <zqr/xblas.h>

// In extra precision a real term costs 33 operations: four to split an element of the matrix, nine for the exact
// product and twenty to add it. A complex term costs 124.
BENCH(xblas)
{
    constexpr int n = 1000, small = 200, columns = blas_colmajor, extra = blas_prec_extra;
    constexpr double terms = double(n) * n, real = 33, complex = 124;
    static const double one[] = {1, 0}, two[] = {2, 0};
    const auto shared = bench::numbers<double>(2 * n * n), vectors = bench::numbers<double>(4 * n);
    const auto results = bench::numbers<double>(2 * small * small);
    for (int i = 0; i < n; i++) shared.get()[i * (n + 1)] = n;  // solves neither grow nor vanish
    const double *a = shared.get(), *x = vectors.get();
    // x and y get 2 * n doubles each, enough for n complex numbers.
    double *y = vectors.get() + 2 * n, *c = results.get();
    // The callers' lambdas copy only bare pointers; keep holds the owners, so the arrays last as
    // long as the call does.
    const auto row = [&](const char* name, double work, auto call) {
        bench::row(name, work, "double", [=, keep = std::tuple(shared, vectors, results)] { call(); });
    };

    row("dgemv_x extra", terms * real, [=] {
        zqr_xblas_r7v_BLAS_dgemv_x(columns, blas_no_trans, n, n, 2, a, n, x, 1, 0, y, 1, extra);
    });
    row("dgemv_x extra T", terms * real, [=] {
        zqr_xblas_r7v_BLAS_dgemv_x(columns, blas_trans, n, n, 2, a, n, x, 1, 0, y, 1, extra);
    });
    // The second vector, here x again, doubles the terms.
    row("dgemv2_x extra", 2 * terms * real, [=] {
        zqr_xblas_r7v_BLAS_dgemv2_x(columns, blas_no_trans, n, n, 2, a, n, x, x, 1, 0, y, 1, extra);
    });
    // Only one triangle is read, but its elements serve on both sides of the diagonal, so the
    // terms remain n * n.
    row("dsymv_x extra", terms * real, [=] {
        zqr_xblas_r7v_BLAS_dsymv_x(columns, blas_upper, n, 1, a, n, x, 1, 0, y, 1, extra);
    });
    row("zhemv_x extra", terms * complex, [=] {
        zqr_xblas_r7v_BLAS_zhemv_x(columns, blas_upper, n, one, a, n, x, 1, two, y, 1, extra);
    });
    // The solve overwrites y. Its factor n cancels the division by the diagonal: 1000 / 1000 = 1.
    for (const int trans : {blas_no_trans, blas_trans})
        row(trans == blas_trans ? "dtrsv_x extra T" : "dtrsv_x extra", terms / 2 * real, [=] {
            zqr_xblas_r7v_BLAS_dtrsv_x(columns, blas_upper, trans, blas_non_unit_diag, n, n, a, n, y, 1, extra);
        });
    row("zgemm_x extra T 200", double(small) * small * small * complex, [=] {
        zqr_xblas_r7v_BLAS_zgemm_x(columns, blas_trans, blas_no_trans, small, small, small, two, a, small, a, small,
                                   one, c, small, extra);
    });
    row("dgemm_x extra, one row", terms * real, [=] {
        zqr_xblas_r7v_BLAS_dgemm_x(columns, blas_no_trans, blas_no_trans, 1, n, n, 2, x, 1, a, n, 0, c, 1, extra);
    });
    // In plain double a term is one multiplication and one addition.
    for (const int trans : {blas_no_trans, blas_trans})
        row(trans == blas_trans ? "dgemv_x double 200 T" : "dgemv_x double 200", double(small) * small * 2, [=] {
            zqr_xblas_r7v_BLAS_dgemv_x(columns, trans, small, small, 2, a, small, x, 1, 0, y, 1, blas_prec_double);
        });
    // With just 16 terms, 528 operations, the fixed cost of a call weighs most heavily here.
    row("dgemv_x extra 4", 16 * real, [=] {
        zqr_xblas_r7v_BLAS_dgemv_x(columns, blas_no_trans, 4, 4, 2, a, 4, x, 1, 0, y, 1, extra);
    });
}
