// B = alpha inv(op(A)) B or B = alpha B inv(op(A)), for triangular A.
#include "blas/level3/trsm.h"
#include <bit>
#include <cstdint>
#include <iterator>
#include <type_traits>
#include <zqr/blas.h>

namespace zqr::blas {

#define VECTOR_SOLVER(name, T) static constexpr auto vector_solver(T) { return name; }
VECTOR_SOLVER(zqr_blas_r7v_strsv, float)
VECTOR_SOLVER(zqr_blas_r7v_xdtrsv, double)
VECTOR_SOLVER(zqr_blas_r7v_ctrsv, Cx<float>)
VECTOR_SOLVER(zqr_blas_r7v_ztrsv, Cx<double>)

namespace {

// Each level cuts what it gets into blocks, so that most of the work is left to large products.
struct { int unknowns, right_hand_sides; } constexpr levels[] = {{256, 1024}, {128, 1024}, {64, 256}};

template <class T, int level> void solve_level(const TriangularSystem<T>& s)
{
    if constexpr (level < std::size(levels)) {
        s.by_blocks(levels[level].unknowns, levels[level].right_hand_sides, solve_level<T, level + 1>);
    } else {
        if constexpr (std::is_same_v<T, double>)
            if (s.left) return solve_panel(s);
        solve_small(s);
    }
}

// By their bits: a comparison may take subnormal numbers for zero.
bool subnormal(float t) { return !(std::bit_cast<uint32_t>(t) >> 23 & 0xff) && std::bit_cast<uint32_t>(t) << 1; }
bool subnormal(double t) { return !(std::bit_cast<uint64_t>(t) >> 52 & 0x7ff) && std::bit_cast<uint64_t>(t) << 1; }
template <class T> bool subnormal(Cx<T> t) { return subnormal(t.re) || subnormal(t.im); }

template <class T> int has_subnormal(const int* count, const T* x, const int* inc)
{
    for (int i = 0; i < *count; i++)
        if (subnormal(x[i * *inc])) return 1;
    return 0;
}
} // namespace

template <class T> void solve(const TriangularSystem<T>& s)
{
    // A small system need not pass through all levels: that takes some tenths of its time.
    constexpr int all = std::size(levels);
    const auto last = levels[all - 1];
    const bool small = s.order() <= last.unknowns && s.right_hand_sides() <= last.right_hand_sides;
    small ? solve_level<T, all>(s) : solve_level<T, 0>(s);
}
template void solve(const TriangularSystem<double>&);

// ---- Exported names

namespace {

#define ARGUMENTS(T)                                                                                               \
    const char *side, const char *uplo, const char *transa, const char *diag, const int *m, const int *n,          \
        const T *alpha, const T *a, const int *lda, T *b, const int *ldb

template <class T>
TriangularSystem<T> decode(const char* side, const char* uplo, const char* transa, const char* diag, const int* m,
                           const int* n, const T* a, const int* lda, T* b, const int* ldb)
{
    return {is(side, 'L'), is(uplo, 'U'), !is(diag, 'N'), op<T>(transa), *m, *n, a, *lda, b, *ldb};
}

// Rows on the left of A are columns on the right of its transpose.
template <class T> void solve_vectors(const TriangularSystem<T>& s)
{
    const char uplo = s.upper ? 'U' : 'L', diag = s.unit ? 'U' : 'N';
    const char trans = s.left ? "NTC"[(int)s.op] : s.op == Op::plain ? 'T' : 'N';
    const int order = s.order(), step = s.left ? s.ldb : 1, inc = s.left ? 1 : s.ldb;
    for (int i = 0; i < s.right_hand_sides(); i++)
        vector_solver(T())(&uplo, &trans, &diag, &order, s.a, &s.lda, s.b + i * step, &inc);
}

template <class T> void trsm(ARGUMENTS(T))
{
    const auto s = decode(side, uplo, transa, diag, m, n, a, lda, b, ldb);
    if (s.m <= 0 || s.n <= 0) return;
    const int order = s.order(), next = s.lda + 1;
    if (*alpha == 0) return scale_matrix(s.m, s.n, *alpha, s.b, s.ldb);
    if (!s.unit && has_subnormal(&order, s.a, &next)) return solve_unblocked(s, *alpha);  // reciprocals may overflow

    constexpr bool alpha_last = sizeof(T) == 16;
    if (!alpha_last) scale_matrix(s.m, s.n, *alpha, s.b, s.ldb);
    const int sides = s.right_hand_sides();
    if (sides <= 2 && (s.left || s.op != Op::adjoint))
        s.by_blocks(32, sides, solve_vectors<T>);  // in less time than it takes to arrange A for many
    else solve(s);
    if constexpr (alpha_last) zqr_blas_r7v_zgemm_mscale(m, n, alpha, b, ldb);
}

template <class T> void unblocked(ARGUMENTS(T))
{
    const auto s = decode(side, uplo, transa, diag, m, n, a, lda, b, ldb);
    if (s.m <= 0 || s.n <= 0) return;
    if (*alpha == 0) scale_matrix(s.m, s.n, *alpha, s.b, s.ldb);
    else solve_unblocked(s, *alpha);
}

// Without alpha, from a level on.
template <class T, int level> void from_level(ARGUMENTS(T))
{
    (void)alpha;
    solve_level<T, level>(decode(side, uplo, transa, diag, m, n, a, lda, b, ldb));
}
template <int level> void right_from_level(ARGUMENTS(double))
{
    if (!is(side, 'L')) from_level<double, level>(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
}

template <class T> void inner(ARGUMENTS(T))
{
    const auto s = decode(side, uplo, transa, diag, m, n, a, lda, b, ldb);
    if (s.left) return solve_unblocked(s, *alpha);
    if (s.op == Op::plain) scale_matrix(s.m, s.n, *alpha, s.b, s.ldb);
    solve_small(s);
    if (s.op != Op::plain) scale_matrix(s.m, s.n, *alpha, s.b, s.ldb);
}

// A diagonal block. What the name of the kernel settles is not read: an option of 0 is the caller's, and a
// transposition T may be C too.
template <class T, char its_side, char its_uplo, char its_trans> void diagonal_block(ARGUMENTS(T))
{
    (void)side, (void)alpha;
    const char trans = its_trans == 'T' && is(transa, 'C') ? 'C' : its_trans;
    const char options[] = {its_side, its_uplo ? its_uplo : *uplo, trans};
    solve_small(decode(options, options + 1, options + 2, diag, m, n, a, lda, b, ldb));
}
} // namespace

#define EXPORTS(l, T)                                                       \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##trsm, trsm<T>)                         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsm_pst, unblocked<T>)                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsm_has_denormal, has_subnormal<T>)
ZQR_SDCZ(EXPORTS)

ZQR_EXPORT_AS(zqr_blas_r7v_strsm_l1, from_level<float, 1>)
ZQR_EXPORT_AS(zqr_blas_r7v_strsm_l2, from_level<float, 2>)
ZQR_EXPORT_AS(zqr_blas_r7v_strsm_i, inner<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_l1, right_from_level<1>)
ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_l2, right_from_level<2>)
ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_i, inner<double>)
ZQR_EXPORT_AS(zqr_blas_r7v_ctrsm_l1, from_level<Cx<float>, 1>)
ZQR_EXPORT_AS(zqr_blas_r7v_ctrsm_l2, from_level<Cx<float>, 2>)

#define LEFT_BLOCKS(l, T)                                                          \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsmlln, diagonal_block<T, 'L', 'L', 'N'>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsmlun, diagonal_block<T, 'L', 'U', 'N'>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsmlt, diagonal_block<T, 'L', 0, 'T'>)
#define RIGHT_BLOCKS(l, T)                                                         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsmrn, diagonal_block<T, 'R', 0, 'N'>)        \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsmrt, diagonal_block<T, 'R', 0, 'T'>)
LEFT_BLOCKS(s, float) ZQR_CZ(LEFT_BLOCKS) ZQR_CZ(RIGHT_BLOCKS)

} // namespace zqr::blas
