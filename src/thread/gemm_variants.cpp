/*
 * Routes further matrix products and builds the pack and compute entry points for single and
 * double precision. Packing writes one operand into a block that starts with a PackedMatrix
 * header; compute then accepts that block wherever the letter is P, and hands plain matrix
 * arguments to the ordinary gemm.
 */
#include "blas/gemm/packed.h"
#include "common/zqr.h"
#include "thread/route.h"
#include "zqr/blas.h"

#define PRODUCT(name) ZQR_BLAS_ROUTE(name) ZQR_BLAS_X_ROUTE(name)
PRODUCT(cgemm3m) PRODUCT(zgemm3m) PRODUCT(scgemm) PRODUCT(dzgemm)
ZQR_BLAS_ROUTE(gemm_s16s16s32) ZQR_BLAS_ROUTE(gemm_s8u8s32)

namespace {

// An operand of a product: the caller's matrix or, for the letter P, one prepared by ?gemm_pack.
template <class T> struct Operand {
    char trans;
    const T* x;
    int ld;

    // `rows` picks the header field that serves as leading dimension: padded_m for the left
    // operand, padded_k for the right. With P, ldx is not read.
    Operand(const char* letter, const T* x, const int* ldx, int PackedMatrix::*rows) : trans(*letter), x(x)
    {
        if (zqr::is(letter, 'P')) {
            const auto& packed = *(const PackedMatrix*)x;
            // data counts elements of T from the start of the block, not bytes. `this->` is needed
            // because the parameter hides the member.
            trans = 'N', this->x += packed.data, ld = packed.*rows;
        } else ld = *ldx;
    }
};

template <class T, auto pack_matrix>
void pack(const char* operand, const char* trans, const int* m, const int* n, const int* k, const T* alpha, const T* x,
          const int* ldx, T* block)
{
    const auto& packed = *(const PackedMatrix*)block;
    // Must agree with the fields compute passes to Operand, or the columns would be read at the
    // wrong distance.
    const int ld = zqr::is(operand, 'A') ? packed.padded_m : packed.padded_k;
    pack_matrix(operand, trans, m, n, k, alpha, x, ldx, block + packed.data, &ld);
}

template <class T, auto gemm>
void compute(const char* transa, const char* transb, const int* m, const int* n, const int* k, const T* a,
             const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
{
    const Operand<T> x(transa, a, lda, &PackedMatrix::padded_m), y(transb, b, ldb, &PackedMatrix::padded_k);
    // pack has already taken alpha, and compute has no parameter for it.
    const T one = 1;
    gemm(&x.trans, &y.trans, m, n, k, &one, x.x, &x.ld, y.x, &y.ld, beta, c, ldc);
}
} // namespace

#define PACKED(l, T)                                                                                             \
    extern "C" void zqr_blas_r7v_x##l##gemm_pack(const char*, const char*, const int*, const int*, const int*,   \
                                                 const T*, const T*, const int*, T*, const int*);                \
    ZQR_EXPORT_AS(zqr_blas_##l##gemm_pack, pack<T, zqr_blas_r7v_x##l##gemm_pack>)                                \
    ZQR_EXPORT_AS(zqr_blas_##l##gemm_compute, compute<T, zqr_blas_##l##gemm>)
ZQR_SD(PACKED)
