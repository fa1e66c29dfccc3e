/* Vector and matrix routines that carry their sums in more precision than their arguments have: residuals that are
   right to the last digits, products that survive cancellation. With the precision blas_prec_extra every product is
   exact, sums have about 106 bits, and each result is rounded once:

       double r = 0, x[] = {1e16, 1, -1e16}, y[] = {1, 1, 1};
       zqr_xblas_r7v_BLAS_ddot_x(blas_no_conj, 3, 1.0, x, 1, 0.0, y, 1, &r, blas_prec_extra);      r = 1
       zqr_xblas_r7v_BLAS_ddot_x(blas_no_conj, 3, 1.0, x, 1, 0.0, y, 1, &r, blas_prec_double);     r = 0

   A routine's name gives the types of its result, then of the matrix and the vector (or of the two vectors or matrices)
   where they differ: s float, d double, c and z complex numbers (re, im) of them. The result's type is also that of
   alpha and beta; complex ones travel by address. A name that ends in _x takes the precision as its last argument:
   blas_prec_single means that of the result, which the other routines have, and blas_prec_indigenous means double.

   Each routine has a second name with blas in small letters: it takes all arguments by address, and none for the order,
   since its matrices are stored by columns.

   Most routines multiply the old result by beta even if beta is 0, so it has to hold numbers. In extra precision
   numbers from 1.34e300 up become NaN.

   Of wrong arguments nothing is computed. The first one is reported to zqr_xblas_r7v_BLAS_error, but symm and hemm say
   nothing, nor do most routines of an unknown precision. Sizes, steps and the precision are checked everywhere; codes
   such as order and trans are not by dot, gemv, gemv2, gemm, symv, symv2 and hemv2, nor are trans and diag by tpmv:
   there an unknown one counts as one of the others. Of an empty matrix only gemv and gemv2 (if it has no columns),
   gbmv, gbmv2, trmv and tbsv make a report; axpby, waxpby, tpmv, trsv and all for symmetric and Hermitian matrices make
   none of a negative size either.

   hemv and hemv2 round the products of the diagonal to double where A is double and x single complex. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

enum blas_order_type { blas_rowmajor = 101, blas_colmajor = 102 };
enum blas_trans_type { blas_no_trans = 111, blas_trans = 112, blas_conj_trans = 113 };
enum blas_uplo_type { blas_upper = 121, blas_lower = 122 };
enum blas_diag_type { blas_non_unit_diag = 131, blas_unit_diag = 132 };
enum blas_side_type { blas_left_side = 141, blas_right_side = 142 };
enum blas_cmach_type { blas_base = 151, blas_t, blas_rnd, blas_ieee, blas_emin, blas_emax };
enum blas_conj_type { blas_conj = 191, blas_no_conj = 192 };
enum blas_prec_type { blas_prec_single = 211, blas_prec_double, blas_prec_indigenous, blas_prec_extra };

/* Does nothing. A program that defines this function itself gets the reports: the routine's name, minus the position of
   the argument, and its value; for refused memory "blas_malloc", 0, 0 and a text. The library finds it in a program
   built with -fvisibility=hidden, too. */
__attribute__((visibility("default")))
void zqr_xblas_r7v_BLAS_error(const char* routine, int position, int value, const char* form);

/* A property of the arithmetic that a precision stands for; 0 for unknown codes. */
int zqr_xblas_r7v_BLAS_fpinfo_x(int cmach, int prec);
int zqr_xblas_r7v_blas_fpinfo_x(const int* cmach, const int* prec);

/* The work memory of the solves. */
void* zqr_xblas_r7v_blas_malloc(int bytes);
void zqr_xblas_r7v_blas_free(void* block);

/* ---- The arguments of each family, after the order. I is an integer, S alpha or beta. */

/* r = alpha x**T y + beta r; conj blas_conj takes the conjugate of x */
#define ZQR_XBLAS_dot(I, S, X, Y, R) I(conj), I(n), S(alpha), const X* x, I(incx), S(beta), const Y* y, I(incy), R* r
/* the sum of x */
#define ZQR_XBLAS_sum(I, S, X, unused, R) I(n), const X* x, I(incx), R* sum
/* y = alpha x + beta y */
#define ZQR_XBLAS_axpby(I, S, X, unused, Y) I(n), S(alpha), const X* x, I(incx), S(beta), Y* y, I(incy)
/* w = alpha x + beta y */
#define ZQR_XBLAS_waxpby(I, S, X, Y, R) \
    I(n), S(alpha), const X* x, I(incx), S(beta), const Y* y, I(incy), R* w, I(incw)

/* y = alpha op(A) x + beta y for A with m rows and n columns; gbmv: with kl diagonals below and ku above the main one.
   In the families with a 2 x is the sum of two vectors. */
#define ZQR_XBLAS_gemv(I, S, A, X, Y) \
    I(trans), I(m), I(n), S(alpha), const A* a, I(lda), const X* x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_gemv2(I, S, A, X, Y)                                                                            \
    I(trans), I(m), I(n), S(alpha), const A* a, I(lda), const X* head_x, const X* tail_x, I(incx), S(beta), Y* y, \
        I(incy)
#define ZQR_XBLAS_gbmv(I, S, A, X, Y) \
    I(trans), I(m), I(n), I(kl), I(ku), S(alpha), const A* a, I(lda), const X* x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_gbmv2(I, S, A, X, Y)                                                                           \
    I(trans), I(m), I(n), I(kl), I(ku), S(alpha), const A* a, I(lda), const X* head_x, const X* tail_x, I(incx), \
        S(beta), Y* y, I(incy)
/* y = alpha A x + beta B x */
#define ZQR_XBLAS_ge_sum_mv(I, S, A, X, Y) \
    I(m), I(n), S(alpha), const A* a, I(lda), const X* x, I(incx), S(beta), const A* b, I(ldb), Y* y, I(incy)

/* y = alpha A x + beta y for a symmetric or Hermitian A of order n, of which the triangle uplo is read: in full, packed
   or band storage with k diagonals beside the main one */
#define ZQR_XBLAS_symv(I, S, A, X, Y) \
    I(uplo), I(n), S(alpha), const A* a, I(lda), const X* x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_symv2(I, S, A, X, Y) \
    I(uplo), I(n), S(alpha), const A* a, I(lda), const X* head_x, const X* tail_x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_spmv(I, S, A, X, Y) \
    I(uplo), I(n), S(alpha), const A* ap, const X* x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_sbmv(I, S, A, X, Y) \
    I(uplo), I(n), I(k), S(alpha), const A* a, I(lda), const X* x, I(incx), S(beta), Y* y, I(incy)
#define ZQR_XBLAS_hemv ZQR_XBLAS_symv
#define ZQR_XBLAS_hemv2 ZQR_XBLAS_symv2
#define ZQR_XBLAS_hpmv ZQR_XBLAS_spmv
#define ZQR_XBLAS_hbmv ZQR_XBLAS_sbmv

/* x = alpha op(T) x and x = alpha inv(op(T)) x for a triangle T of order n in full, packed or band storage. trmv and
   tbsv report an n of 0. Solves with a c matrix and a z vector are right to about 8 digits in any precision. */
#define ZQR_XBLAS_trmv(I, S, T, unused, X) \
    I(uplo), I(trans), I(diag), I(n), S(alpha), const T* t, I(ldt), X* x, I(incx)
#define ZQR_XBLAS_tpmv(I, S, T, unused, X) I(uplo), I(trans), I(diag), I(n), S(alpha), const T* tp, X* x, I(incx)
#define ZQR_XBLAS_trsv ZQR_XBLAS_trmv
#define ZQR_XBLAS_tbsv(I, S, T, unused, X) \
    I(uplo), I(trans), I(diag), I(n), I(k), S(alpha), const T* t, I(ldt), X* x, I(incx)

/* C = alpha op(A) op(B) + beta C; for a symmetric or Hermitian A alpha A B + beta C, or B A from the right side. With
   k = 0 gemm leaves C alone. hemm, unlike hemv, counts the imaginary parts of the diagonal. */
#define ZQR_XBLAS_gemm(I, S, A, B, C) \
    I(transa), I(transb), I(m), I(n), I(k), S(alpha), const A* a, I(lda), const B* b, I(ldb), S(beta), C* c, I(ldc)
#define ZQR_XBLAS_symm(I, S, A, B, C) \
    I(side), I(uplo), I(m), I(n), S(alpha), const A* a, I(lda), const B* b, I(ldb), S(beta), C* c, I(ldc)
#define ZQR_XBLAS_hemm ZQR_XBLAS_symm

/* ---- The routines: M(family, name, order, precision, types) for each member of a family. Its type letters are those
   of the result and of the two other arguments; where there is only one, it comes twice. */

#define ZQR_XBLAS_SAME(M, op, order, l) M(op, l##op##_x, order, chosen, l, l, l)
#define ZQR_XBLAS_MIXED(M, op, order, y, a, x) \
    M(op, y##op##_##a##_##x, order, fixed, y, a, x) M(op, y##op##_##a##_##x##_x, order, chosen, y, a, x)
#define ZQR_XBLAS_HERMITIAN(M, op, order)                                         \
    ZQR_XBLAS_SAME(M, op, order, c) ZQR_XBLAS_SAME(M, op, order, z)               \
    ZQR_XBLAS_MIXED(M, op, order, c, c, s)                                        \
    ZQR_XBLAS_MIXED(M, op, order, z, c, c) ZQR_XBLAS_MIXED(M, op, order, z, c, z) \
    ZQR_XBLAS_MIXED(M, op, order, z, z, c) ZQR_XBLAS_MIXED(M, op, order, z, z, d)
#define ZQR_XBLAS_ALL(M, op, order)                                               \
    ZQR_XBLAS_HERMITIAN(M, op, order)                                             \
    ZQR_XBLAS_SAME(M, op, order, s) ZQR_XBLAS_SAME(M, op, order, d)               \
    ZQR_XBLAS_MIXED(M, op, order, d, d, s) ZQR_XBLAS_MIXED(M, op, order, d, s, d) \
    ZQR_XBLAS_MIXED(M, op, order, d, s, s)                                        \
    ZQR_XBLAS_MIXED(M, op, order, c, s, c) ZQR_XBLAS_MIXED(M, op, order, c, s, s) \
    ZQR_XBLAS_MIXED(M, op, order, z, d, z) ZQR_XBLAS_MIXED(M, op, order, z, d, d)

#define ZQR_XBLAS_ALL_SAME(M, op, order)                            \
    ZQR_XBLAS_SAME(M, op, order, s) ZQR_XBLAS_SAME(M, op, order, d) \
    ZQR_XBLAS_SAME(M, op, order, c) ZQR_XBLAS_SAME(M, op, order, z)
#define ZQR_XBLAS_MIXED_TWO(M, op, order, y, x) \
    M(op, y##op##_##x, order, fixed, y, x, x) M(op, y##op##_##x##_x, order, chosen, y, x, x)
#define ZQR_XBLAS_ALL_TWO(M, op, order)                                             \
    ZQR_XBLAS_ALL_SAME(M, op, order)                                                \
    ZQR_XBLAS_MIXED_TWO(M, op, order, d, s) ZQR_XBLAS_MIXED_TWO(M, op, order, c, s) \
    ZQR_XBLAS_MIXED_TWO(M, op, order, z, c) ZQR_XBLAS_MIXED_TWO(M, op, order, z, d)

#define ZQR_XBLAS_FAMILIES(M)                                                    \
    ZQR_XBLAS_ALL(M, dot, unordered) ZQR_XBLAS_ALL(M, waxpby, unordered)         \
    ZQR_XBLAS_ALL_TWO(M, axpby, unordered) ZQR_XBLAS_ALL_SAME(M, sum, unordered) \
    ZQR_XBLAS_ALL(M, gemv, ordered) ZQR_XBLAS_ALL(M, gemv2, ordered)             \
    ZQR_XBLAS_ALL(M, gbmv, ordered) ZQR_XBLAS_ALL(M, gbmv2, ordered)             \
    ZQR_XBLAS_ALL(M, ge_sum_mv, ordered)                                         \
    ZQR_XBLAS_ALL(M, symv, ordered) ZQR_XBLAS_HERMITIAN(M, hemv, ordered)        \
    ZQR_XBLAS_ALL(M, symv2, ordered) ZQR_XBLAS_HERMITIAN(M, hemv2, ordered)      \
    ZQR_XBLAS_ALL(M, spmv, ordered) ZQR_XBLAS_HERMITIAN(M, hpmv, ordered)        \
    ZQR_XBLAS_ALL(M, sbmv, ordered) ZQR_XBLAS_HERMITIAN(M, hbmv, ordered)        \
    ZQR_XBLAS_ALL_TWO(M, trmv, ordered) ZQR_XBLAS_ALL_TWO(M, tpmv, ordered)      \
    ZQR_XBLAS_ALL_TWO(M, trsv, ordered) ZQR_XBLAS_ALL_TWO(M, tbsv, ordered)      \
    ZQR_XBLAS_ALL(M, gemm, ordered)                                              \
    ZQR_XBLAS_ALL(M, symm, ordered) ZQR_XBLAS_HERMITIAN(M, hemm, ordered)

#define ZQR_XBLAS_INT(name) int name
#define ZQR_XBLAS_INT_AT(name) const int* name
#define ZQR_XBLAS_TYPE_s float
#define ZQR_XBLAS_TYPE_d double
#define ZQR_XBLAS_TYPE_c void
#define ZQR_XBLAS_TYPE_z void
#define ZQR_XBLAS_FACTOR_s(name) float name
#define ZQR_XBLAS_FACTOR_d(name) double name
#define ZQR_XBLAS_FACTOR_c(name) const void* name
#define ZQR_XBLAS_FACTOR_z(name) const void* name
#define ZQR_XBLAS_FACTOR_AT_s(name) const float* name
#define ZQR_XBLAS_FACTOR_AT_d(name) const double* name
#define ZQR_XBLAS_FACTOR_AT_c(name) const void* name
#define ZQR_XBLAS_FACTOR_AT_z(name) const void* name
#define ZQR_XBLAS_ordered() int order,
#define ZQR_XBLAS_unordered()
#define ZQR_XBLAS_chosen(I) , I(prec)
#define ZQR_XBLAS_fixed(I)

#define ZQR_XBLAS_DECLARE(op, name, order, prec, y, a, x)                                                     \
    void zqr_xblas_r7v_BLAS_##name(                                                                           \
        ZQR_XBLAS_##order() ZQR_XBLAS_##op(ZQR_XBLAS_INT, ZQR_XBLAS_FACTOR_##y, ZQR_XBLAS_TYPE_##a,           \
                                           ZQR_XBLAS_TYPE_##x, ZQR_XBLAS_TYPE_##y)                            \
            ZQR_XBLAS_##prec(ZQR_XBLAS_INT));                                                                 \
    void zqr_xblas_r7v_blas_##name(ZQR_XBLAS_##op(ZQR_XBLAS_INT_AT, ZQR_XBLAS_FACTOR_AT_##y,                  \
                                                  ZQR_XBLAS_TYPE_##a, ZQR_XBLAS_TYPE_##x, ZQR_XBLAS_TYPE_##y) \
                                       ZQR_XBLAS_##prec(ZQR_XBLAS_INT_AT));
ZQR_XBLAS_FAMILIES(ZQR_XBLAS_DECLARE)

/* The lists of routines stay defined: the library exports them by the same ones. */
#undef ZQR_XBLAS_dot
#undef ZQR_XBLAS_sum
#undef ZQR_XBLAS_axpby
#undef ZQR_XBLAS_waxpby
#undef ZQR_XBLAS_gemv
#undef ZQR_XBLAS_gemv2
#undef ZQR_XBLAS_gbmv
#undef ZQR_XBLAS_gbmv2
#undef ZQR_XBLAS_ge_sum_mv
#undef ZQR_XBLAS_symv
#undef ZQR_XBLAS_symv2
#undef ZQR_XBLAS_spmv
#undef ZQR_XBLAS_sbmv
#undef ZQR_XBLAS_hemv
#undef ZQR_XBLAS_hemv2
#undef ZQR_XBLAS_hpmv
#undef ZQR_XBLAS_hbmv
#undef ZQR_XBLAS_trmv
#undef ZQR_XBLAS_tpmv
#undef ZQR_XBLAS_trsv
#undef ZQR_XBLAS_tbsv
#undef ZQR_XBLAS_gemm
#undef ZQR_XBLAS_symm
#undef ZQR_XBLAS_hemm
#undef ZQR_XBLAS_INT
#undef ZQR_XBLAS_INT_AT
#undef ZQR_XBLAS_TYPE_s
#undef ZQR_XBLAS_TYPE_d
#undef ZQR_XBLAS_TYPE_c
#undef ZQR_XBLAS_TYPE_z
#undef ZQR_XBLAS_FACTOR_s
#undef ZQR_XBLAS_FACTOR_d
#undef ZQR_XBLAS_FACTOR_c
#undef ZQR_XBLAS_FACTOR_z
#undef ZQR_XBLAS_FACTOR_AT_s
#undef ZQR_XBLAS_FACTOR_AT_d
#undef ZQR_XBLAS_FACTOR_AT_c
#undef ZQR_XBLAS_FACTOR_AT_z
#undef ZQR_XBLAS_ordered
#undef ZQR_XBLAS_unordered
#undef ZQR_XBLAS_chosen
#undef ZQR_XBLAS_fixed
#undef ZQR_XBLAS_DECLARE
#ifdef __cplusplus
}
#endif
