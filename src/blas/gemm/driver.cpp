#include "blas/gemm/desc.h"
#include "blas/gemm/pack.h"
#include <algorithm>

extern "C" int zqr_serv_check_ptr_and_warn(const void* block, const char* routine);

namespace zqr {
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

// Where the kernels find an operand.
enum Source { pack, in_place, by_caller };  // packed here, in the caller's matrix, packed by the caller

// The loop orders 2, 4, 8 ... 256. An operand packed by the caller is one block long.
struct LoopOrder { Source a, b; bool m_outside; };
constexpr LoopOrder orders[] = {{pack, pack, false},      {pack, in_place, false}, {by_caller, pack, false},
                                {by_caller, in_place, false}, {pack, by_caller, true}, {by_caller, by_caller, false},
                                {pack, pack, true},       {pack, pack, false}};

// Element (i, j) of op(X).
template <class T> const T* at(const T* x, int ldx, Op op, int i, int j)
{
    return op == Op::plain ? x + i + j * ldx : x + j + i * ldx;
}

template <class T> int gemm_par(ZQR_GEMM_ARGUMENTS(T), int code, GemmDescriptor* descriptor)
{
    using R = Routines<T>;
    if (*m <= 0 || *n <= 0) return 0;
    if (!descriptor->block.m || !descriptor->block.n || !descriptor->block.k)
        descriptor->routines.choose_blocks(m, n, k, descriptor);
    if (!code) code = R::choose_order(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, descriptor);
    if (code < 2 || code > 256 || code & (code - 1)) return 1;
    const LoopOrder order = orders[__builtin_ctz(code) - 1];
    const bool plain = order.a != by_caller && order.b != by_caller;

    static constexpr T zero = 0, one = 1;
    const auto apply_beta = [&] { if (!(*beta == 1)) R::scale(m, n, beta, c, ldc); };
    const auto unbuffered = [&] {
        apply_beta();
        R::unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
        return 0;
    };
    if (*alpha == 0 && (plain || order.a != order.b)) return apply_beta(), 0;
    // Packing both operands needs a little more work to pay.
    const int more = order.b == pack;
    GemmDescriptor d = *descriptor;
    if (plain && (*m < d.small.m + more || *n < d.small.n + more || *k < d.small.k + more)) return unbuffered();

    // Small products do with the stack.
    const int areas = order.a == pack ? order.b == pack ? gemm_all_areas : gemm_a_and_stage
                                      : order.b == pack ? gemm_b_and_stage : gemm_stage;
    alignas(64) char stack[32 << 10];
    const auto fits_stack = [&] {
        d.routines.size_areas(areas, gemm_sized_for_call, m, n, k, &d);
        if ((order.a == pack ? d.a.bytes : 0) + (order.b == pack ? d.b.bytes : 0LL) + d.stage.bytes > (int)sizeof stack - 128)
            return false;
        d.a.align_log2 = d.b.align_log2 = d.stage.align_log2 = 6;
        gemm_place_areas(areas, stack, &d);
        return true;
    };
    if (order.a == by_caller && order.b == by_caller) d.block.k = *k;
    void* block = nullptr;
    int result = 0;
    if (!fits_stack()) {
        d.routines.take_areas(areas, &block, &d);
        if (zqr_serv_check_ptr_and_warn(block, R::name)) {
            if (plain) return unbuffered();
            // Only the kernels can read a packed operand: a tile at a time, then.
            d.block = {d.tile.m, d.tile.n, d.block.k};
            if (!fits_stack()) return 1;
            result = 1;
        }
    }

    // The first steps overwrite C if beta is 0.
    const T* first_beta = *beta == 0 && *k > 0 ? &zero : &one;
    if (first_beta == &one) apply_beta();
    const Op op_a = op<T>(transa), op_b = op<T>(transb);
    const int all_k = plain ? *k : std::min(*k, d.block.k);
    const int mb = order.a == by_caller ? *m : d.block.m, nb = order.b == by_caller ? *n : d.block.n;
    const T *panel_a = a, *panel_b = b;
    const int *slice_a = lda, *slice_b = ldb;
    const auto prepare_a = [&](int i, int l, int rows, int steps) {
        if (order.a == by_caller) return;
        d.routines.copya[(int)op_a](&rows, &steps, at(a, *lda, op_a, i, l), lda, d.a.start, &d.a.slice, alpha);
        panel_a = (const T*)d.a.start, slice_a = &d.a.slice;
    };
    const auto prepare_b = [&](int l, int j, int steps, int columns) {
        if (order.b == in_place) panel_b = at(b, *ldb, op_b, l, j);
        if (order.b != pack) return;
        d.routines.copyb[(int)op_b](&steps, &columns, at(b, *ldb, op_b, l, j), ldb, d.b.start, &d.b.slice, nullptr);
        panel_b = (const T*)d.b.start, slice_b = &d.b.slice;
    };
    const auto multiply = [&](int i, int j, int l, int rows, int columns, int steps) {
        if (order.b != in_place) steps = (steps + d.tile.k - 1) & -d.tile.k;  // a power of 2
        d.kernel(transa, transb, &rows, &columns, &steps, &one, panel_a, slice_a, panel_b, slice_b,
                 l ? &one : first_beta, c + i + j * *ldc, ldc, d.stage.start, order.b == in_place ? gemm_b_in_place : gemm_b_packed);
    };
    const int outer = order.m_outside ? *m : *n, outer_block = order.m_outside ? mb : nb;
    for (int x = 0; x < outer; x += outer_block)
        for (int l = 0; l < all_k; l += d.block.k) {
            const int steps = std::min(all_k - l, d.block.k), width = std::min(outer - x, outer_block);
            if (order.m_outside) {
                prepare_a(x, l, width, steps);
                for (int j = 0; j < *n; j += nb) {
                    prepare_b(l, j, steps, std::min(*n - j, nb));
                    multiply(x, j, l, width, std::min(*n - j, nb), steps);
                }
            } else {
                prepare_b(l, x, steps, width);
                for (int i = 0; i < *m; i += mb) {
                    prepare_a(i, l, std::min(*m - i, mb), steps);
                    multiply(i, x, l, std::min(*m - i, mb), width, steps);
                }
            }
        }
    if (block) R::free(block);
    return result;
}

template <class T> void gemm(ZQR_GEMM_ARGUMENTS(T))
{
    using R = Routines<T>;
    if (*m <= 0 || *n <= 0) return;
    GemmDescriptor d = {};
    R::best_kernel(&d);
    if (*alpha == 0 || *m < d.tile.m || *n < d.tile.n || *k < d.tile.k) {
        if (!(*beta == 1)) R::scale(m, n, beta, c, ldc);
        const T one = 1;
        if (!(*alpha == 0)) R::unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, &one, c, ldc);
    } else gemm_par(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 0, &d);
}
} // namespace

#define GEMM(l, T)                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm, gemm<T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_par, gemm_par<T>)
ZQR_SDCZ(GEMM)

} // namespace zqr
