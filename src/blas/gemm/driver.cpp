#include "blas/blocks.h"
#include "services/core.h"
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"
#include <cstdint>

namespace zqr::blas {
namespace {

// What the driver needs of a precision.
template <class T> struct Routines;
#define ROUTINES(l, T)                                                                \
    extern "C" void zqr_blas_r7v_##l##gemm_pst(ZQR_GEMM_ARGUMENTS(T));                \
    template <> struct Routines<T> {                                                  \
        static constexpr auto best_kernel = zqr_blas_r7v_##l##gemm_get_optimal_kernel; \
        static constexpr auto choose_order = zqr_blas_r7v_##l##gemm_get_kernel_version; \
        static constexpr auto scale = zqr_blas_r7v_##l##gemm_mscale;                  \
        static constexpr auto unbuffered = zqr_blas_r7v_##l##gemm_pst;                \
        static constexpr auto free = zqr_blas_r7v_##l##gemm_free_bufs;                \
        static constexpr char name[] = {#l[0] - 'a' + 'A', 'G', 'E', 'M', 'M', 0};    \
    };
ZQR_SDCZ(ROUTINES)

// Where the kernels find an operand: packed here, in the caller's matrix, or packed by the caller in one block.
enum Source { pack, in_place, by_caller };
struct Sources { Source a, b; };

// By the number of the loop order: 2, 4, 8 ... 256. The orders with equal sources differed in which block stays in the
// cache; here they are one.
constexpr Sources orders[] = {{pack, pack},      {pack, in_place},       {by_caller, pack}, {by_caller, in_place},
                              {pack, by_caller}, {by_caller, by_caller}, {pack, pack},      {pack, pack}};

// C += alpha op(A) op(B), block by block; the first steps overwrite C if beta is 0.
template <class T> void multiply_blocks(ZQR_GEMM_ARGUMENTS(T), Sources from, GemmDescriptor& d)
{
    static constexpr T one = 1;
    const Op op_a = op<T>(transa), op_b = op<T>(transb);
    const int mode = from.b == in_place ? gemm_b_in_place : gemm_b_packed;
    const T *block_a = from.a == pack ? (const T*)d.a.start : a, *block_b = from.b == pack ? (const T*)d.b.start : b;
    const int *slice_a = from.a == pack ? &d.a.slice : lda, *slice_b = from.b == pack ? &d.b.slice : ldb;

    blocks(*n, from.b == by_caller ? *n : d.block.n, true, [&](Block j) {
        blocks(*k, d.block.k, true, [&](Block l) {
            const int padded = (l.size + d.tile.k - 1) & -d.tile.k;  // a power of 2
            const T* b_here = block_at(op_b, b, *ldb, l.at, j.at);
            if (from.b == pack) d.routines.copyb[(int)op_b](&l.size, &j.size, b_here, ldb, d.b.start, slice_b, nullptr);
            if (from.b == in_place) block_b = b_here;
            blocks(*m, from.a == by_caller ? *m : d.block.m, true, [&](Block i) {
                if (from.a == pack)
                    d.routines.copya[(int)op_a](&i.size, &l.size, block_at(op_a, a, *lda, i.at, l.at), lda, d.a.start,
                                                slice_a, alpha);
                d.kernel(transa, transb, &i.size, &j.size, from.b == in_place ? &l.size : &padded, &one, block_a,
                         slice_a, block_b, slice_b, l.at ? &one : beta, c + i.at + j.at * *ldc, ldc, d.stage.start,
                         mode);
            });
        });
    });
}

template <class T> void apply_beta(const int* m, const int* n, const T* beta, T* c, const int* ldc)
{
    if (!(*beta == 1)) Routines<T>::scale(m, n, beta, c, ldc);
}

// Also all that is left to do if alpha or k is 0.
template <class T> int unbuffered(ZQR_GEMM_ARGUMENTS(T))
{
    const T one = 1;
    apply_beta(m, n, beta, c, ldc);
    if (*k > 0 && !(*alpha == 0))
        Routines<T>::unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
    return 0;
}

template <class T> int gemm_par(ZQR_GEMM_ARGUMENTS(T), int order, GemmDescriptor* descriptor)
{
    using R = Routines<T>;
    static constexpr T zero = 0, one = 1;
    if (*m <= 0 || *n <= 0) return 0;
    if (!descriptor->block.m || !descriptor->block.n || !descriptor->block.k)
        descriptor->routines.choose_blocks(m, n, k, descriptor);
    if (!order) order = R::choose_order(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, descriptor);
    if (order < 2 || order > 256 || order & (order - 1)) return 1;
    const Sources from = orders[__builtin_ctz(order) - 1];
    const bool plain = from.a != by_caller && from.b != by_caller, both_packed = from.a == from.b && !plain;

    GemmDescriptor d = *descriptor;
    const int more = from.b == pack;  // packing B too pays a little later
    const bool small = *m < d.small.m + more || *n < d.small.n + more || *k < d.small.k + more;
    if ((plain && small) || (*alpha == 0 && !both_packed))
        return unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);

    int rest;
    if constexpr (!is_complex<T>) {
        const Op op_a = op<T>(transa), op_b = op<T>(transb);
        const bool few_steps = *k == d.tile.k && *m >= 8;
        const bool few_columns = *n == d.tile.n && *m >= 64 && op_a == Op::plain && *alpha * *alpha == 1;
        if (plain && d.kernel_index == 1 && (few_steps || few_columns)) {
            // Too thin to pay for packing A. Only the kernels know how an odd last row of doubles adds up.
            const int rows = sizeof(T) == 8 ? *m & ~1 : *m;
            apply_beta(m, n, beta, c, ldc);
            blocks(*k, d.block.k, true, [&](Block l) {
                multiply_in_place(op_a, op_b, rows, *n, l.size, *alpha, block_at(op_a, a, *lda, 0, l.at), *lda,
                                  block_at(op_b, b, *ldb, l.at, 0), *ldb, c, *ldc);
            });
            rest = *m - rows;
            if (!rest) return 0;
            m = &rest, a = block_at(op_a, a, *lda, rows, 0), c += rows, beta = &one;
        }
    }

    // Fewer steps leave room for more rows: longer ways down the columns of C.
    if (*k > 0 && *k < d.block.k) d.block.m = std::min<int64_t>(*m, (int64_t)d.block.m * (d.block.k / *k));
    if (!plain) d.block.k = *k;  // a packed operand is one block of steps
    const int areas = from.a == pack ? from.b == pack ? gemm_all_areas : gemm_a_and_stage
                                     : from.b == pack ? gemm_b_and_stage : gemm_stage;
    alignas(64) char stack[32 << 10];
    const auto fits_stack = [&] {
        d.routines.size_areas(areas, gemm_sized_for_call, m, n, k, &d);
        const auto bytes = [](Source x, const GemmArea& area) -> int64_t { return x == pack ? area.bytes : 0; };
        if (bytes(from.a, d.a) + bytes(from.b, d.b) + d.stage.bytes > (int)sizeof stack - 2 * 64) return false;
        d.a.align_log2 = d.b.align_log2 = d.stage.align_log2 = 6;
        gemm_place_areas(areas, stack, &d);
        return true;
    };
    void* block = nullptr;
    int result = 0;
    if (!fits_stack()) {
        d.routines.take_areas(areas, &block, &d);
        if (zqr_serv_check_ptr_and_warn(block, R::name)) {
            if (plain) return unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
            // Only the kernels can read a packed operand: a tile at a time, then.
            d.block = {d.tile.m, d.tile.n, d.block.k};
            if (!fits_stack()) return 1;
            result = 1;
        }
    }
    const bool overwrite = *beta == 0 && *k > 0;
    if (!overwrite) apply_beta(m, n, beta, c, ldc);
    multiply_blocks(transa, transb, m, n, k, alpha, a, lda, b, ldb, overwrite ? &zero : &one, c, ldc, from, d);
    if (block) R::free(block);
    return result;
}

template <class T> void gemm(ZQR_GEMM_ARGUMENTS(T))
{
    if (*m <= 0 || *n <= 0) return;
    GemmDescriptor d;
    d.block = {};
    Routines<T>::best_kernel(&d);
    if (*m < d.tile.m || *n < d.tile.n || *k < d.tile.k)
        unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else gemm_par(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 0, &d);
}
} // namespace

#define GEMM(l, T)                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm, gemm<T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_par, gemm_par<T>)
ZQR_SDCZ(GEMM)

} // namespace zqr::blas
