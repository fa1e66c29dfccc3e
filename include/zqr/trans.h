/* Matrices copied, transposed, scaled and added, in place and out of place.

   ordering is 'R' for matrices stored by rows, 'C' by columns; an operation is 'N' (none), 'T' (transpose),
   'C' (transpose and conjugate) or 'R' (conjugate only). rows and columns are those of the operand before the
   operation, of a sum those of the result. Everything is passed by value; a complex number as its real and its
   imaginary part. */
#pragma once
#ifdef __cplusplus
extern "C" {
#endif

/* b = alpha op(a); with 2 neighbours lie stride elements apart. ab = alpha op(ab), whose lines lie lda elements apart
   before and ldb after. c = alpha op(a) + beta op(b). */
#define ZQR_TRANS(l, T, SCALAR)                                                                                       \
    void zqr_trans_r7v_zqr_##l##omatcopy(char ordering, char op, unsigned rows, unsigned columns, SCALAR(alpha),      \
                                         const T* a, unsigned lda, T* b, unsigned ldb);                               \
    void zqr_trans_r7v_zqr_##l##omatcopy2(char ordering, char op, unsigned rows, unsigned columns, SCALAR(alpha),     \
                                          const T* a, unsigned lda, unsigned stride_a, T* b, unsigned ldb,            \
                                          unsigned stride_b);                                                         \
    void zqr_trans_r7v_zqr_##l##imatcopy(char ordering, char op, unsigned rows, unsigned columns, SCALAR(alpha),      \
                                         T* ab, unsigned lda, unsigned ldb);                                          \
    void zqr_trans_r7v_zqr_##l##omatadd(char ordering, char op_a, char op_b, unsigned rows, unsigned columns,         \
                                        SCALAR(alpha), const T* a, unsigned lda, SCALAR(beta), const T* b,            \
                                        unsigned ldb, T* c, unsigned ldc);
#define ZQR_TRANS_S(x) float x
#define ZQR_TRANS_D(x) double x
#define ZQR_TRANS_C(x) float x##_re, float x##_im
#define ZQR_TRANS_Z(x) double x##_re, double x##_im
ZQR_TRANS(s, float, ZQR_TRANS_S)
ZQR_TRANS(d, double, ZQR_TRANS_D)
ZQR_TRANS(c, void, ZQR_TRANS_C)
ZQR_TRANS(z, void, ZQR_TRANS_Z)
#undef ZQR_TRANS
#undef ZQR_TRANS_S
#undef ZQR_TRANS_D
#undef ZQR_TRANS_C
#undef ZQR_TRANS_Z

#ifdef __cplusplus
}
#endif
