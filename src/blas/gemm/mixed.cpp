// Real by complex products: with C and alpha op(B) split into real and imaginary planes, two real products.
#include "blas/blocks.h"
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"
#include "services/core.h"
#include <cstdint>

namespace zqr::blas {
namespace {

// A full column of a plane takes 4000 bytes, just under a page: 1000 floats or 500 doubles.
template <class R> constexpr int mb = 4000 / sizeof(R);
constexpr int nb = 5000, kb = 128;

#define MIXED_ARGUMENTS(R)                                                                                \
    const char *transa, const char *transb, const int *m, const int *n, const int *k, const Cx<R> *alpha, \
        const R *a, const int *lda, const Cx<R> *b, const int *ldb, const Cx<R> *beta, Cx<R> *c, const int *ldc

// Room for a block of C, m by n, and one of B, k by n, as planes that start on pages.
template <class R>
void take_planes(int m, int n, int k, void** base, R** c_re, R** c_im, R** b_re, R** b_im)
{
    constexpr uintptr_t page = 4096;
    // The element counts are multiplied as int before the size widens them, so the sizes passed in
    // must be cut to the block limits first: for floats C then has at most 1000 * 5000 numbers.
    const unsigned of_c = m * n * sizeof(R), of_b = k * n * sizeof(R);
    *c_re = *c_im = *b_re = *b_im = nullptr;
    *base = zqr_serv_allocate(2 * (of_c + of_b) + 4 * page, 128);
    if (!*base) return;
    auto at = (uintptr_t)*base;
    const auto take = [&](unsigned bytes) {
        // Rounding up skips less than one page for each plane, which the four spare pages of the
        // allocation cover. From 0x1080, for example, a plane starts at 0x2000.
        const uintptr_t start = (at + page - 1) & -page;
        at = start + bytes;
        return (R*)start;
    };
    *c_re = take(of_c), *c_im = take(of_c), *b_re = take(of_b), *b_im = take(of_b);
}
// For products of any size.
template <class R>
void getbufs(const int*, const int*, const int*, void** base, R** c_re, R** c_im, R** b_re, R** b_im)
{
    take_planes(mb<R>, nb, kb, base, c_re, c_im, b_re, b_im);
}
// Needs the address that came back in base, not that of a plane, since rounding may have moved
// even the first one.
void freebufs(void* base) { zqr_serv_deallocate(base); }

template <class R>
void split(Op op, int rows, int columns, const Cx<R>* x, int ldx, R* re, R* im, int ldo, Cx<R> factor)
{
    const bool once = factor == 1;
    each_element(op, rows, columns, x, ldx, [=](int i, int j, Cx<R> t) {
        if (!once) t = factor * t;
        re[i + j * ldo] = t.re, im[i + j * ldo] = t.im;
    });
}
template <class R>
void copyb(const char* trans, const int* rows, const int* columns, const Cx<R>* b, const int* ldb, R* re, R* im,
           const int* ldo, const Cx<R>* alpha)
{
    // A real product cannot take a complex alpha, so alpha is multiplied into B while its parts
    // are separated.
    split(op<Cx<R>>(trans), *rows, *columns, b, *ldb, re, im, *ldo, *alpha);
}
template <class R>
void copyc_fwd(const int* rows, const int* columns, const Cx<R>* c, const int* ldc, R* re, R* im, const int* ldo)
{
    split(Op::plain, *rows, *columns, c, *ldc, re, im, *ldo, Cx<R>(1));
}
template <class R>
void copyc_bwd(const int* rows, const int* columns, Cx<R>* c, const int* ldc, const R* re, const R* im, const int* ldo)
{
    const int m = *rows, ld = *ldc, ldp = *ldo;
    for (int j = *columns; j > 0; j--, c += ld, re += ldp, im += ldp)
        for (int i = 0; i < m; i++) c[i] = {re[i], im[i]};
}

// Beta is applied to the whole of C first, and everything after that only adds. Each block of C is
// split once, gathers the products of all its inner steps in the planes, and is then written back.
template <class R, auto scale, auto unbuffered, const char* name> void gemm_mixed(MIXED_ARGUMENTS(R))
{
    if (*m < 1 || *n < 1) return;
    if (!(*beta == 1)) scale(m, n, beta, c, ldc);
    // This comes after the scaling because C must still become beta C when there is no product to
    // add.
    if (*k < 1 || *alpha == 0) return;
    void* base = nullptr;
    R *c_re, *c_im, *b_re, *b_im;
    // With a dimension below 8 no planes are taken and base stays null, so thin products and a
    // failed allocation leave by the same path below.
    if (std::min({*m, *n, *k}) >= 8) {
        take_planes(std::min(*m, mb<R>), std::min(*n, nb), std::min(*k, kb), &base, &c_re, &c_im, &b_re, &b_im);
        zqr_serv_check_ptr_and_warn(base, name);
    }
    if (!base) {
        // C already holds beta C here. Passing beta on would apply it twice: a beta of 2 would
        // give 4 C.
        const Cx<R> one = 1;
        return unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
    }
    const Op op_a = op<R>(transa), op_b = op<Cx<R>>(transb);
    blocks(*n, nb, true, [&](Block j) {
        blocks(*m, mb<R>, true, [&](Block i) {
            Cx<R>* block = c + i.at + j.at * *ldc;
            copyc_fwd(&i.size, &j.size, block, ldc, c_re, c_im, &i.size);
            blocks(*k, kb, true, [&](Block l) {
                copyb(transb, &l.size, &j.size, block_at(op_b, b, *ldb, l.at, j.at), ldb, b_re, b_im, &l.size, alpha);
                const R* al = block_at(op_a, a, *lda, i.at, l.at);
                // A is real, so it never mixes the parts: each plane of C gets op(A) times the
                // same plane of alpha op(B). The planes already hold op(B), hence 'N', and the
                // factor 1 on C keeps the sums of earlier steps.
                gemm(*transa, 'N', i.size, j.size, l.size, R(1), al, *lda, b_re, l.size, R(1), c_re, i.size);
                gemm(*transa, 'N', i.size, j.size, l.size, R(1), al, *lda, b_im, l.size, R(1), c_im, i.size);
            });
            // Until this copy the sums exist only in the planes, so it has to follow the last
            // block of steps.
            copyc_bwd(&i.size, &j.size, block, ldc, c_re, c_im, &i.size);
        });
    });
    freebufs(base);
}
constexpr char sc_name[] = "CSCGEMM", dz_name[] = "ZDZGEMM";
} // namespace

#define MIXED(l, R, z)                                              \
    extern "C" void zqr_blas_r7v_##l##gemm_pst(MIXED_ARGUMENTS(R)); \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_getbufs, getbufs<R>)       \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_freebufs, freebufs)        \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copyb, copyb<R>)           \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copyc_fwd, copyc_fwd<R>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_copyc_bwd, copyc_bwd<R>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm,                          \
                  gemm_mixed<R, zqr_blas_r7v_##z##gemm_mscale, zqr_blas_r7v_##l##gemm_pst, l##_name>)
MIXED(sc, float, c)
MIXED(dz, double, z)

} // namespace zqr::blas
