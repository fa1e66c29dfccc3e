// C = alpha op(A) op(B) + beta C, in one of these ways:
//     unbuffered   tiny products, and any without memory, read their operands in place
//     at once      small ones have A packed on the stack, with no plan of blocks
//     thin         a tile's steps or columns don't pay for packing A either
//     packed       blocks of A and B are copied into the order in which the kernels read them; A already carries alpha
//     in pieces    without memory for that, operands that the caller has packed are multiplied tile by tile
#include "blas/blocks.h"
#include "blas/gemm/desc.h"
#include "blas/gemm/elements.h"
#include "services/core.h"
#include <cstdint>

namespace zqr::blas {
namespace {

// What the driver needs of a precision.
template <class T> struct Routines;
#define ROUTINES(l, T)                                                                \
    extern "C" void zqr_blas_r7v_##l##gemm_pst(ZQR_GEMM_ARGUMENTS(T));                \
    template <> struct Routines<T> {                                                  \
        static constexpr auto get_kernel = zqr_blas_r7v_##l##gemm_get_kernel;         \
        static constexpr auto choose_order = zqr_blas_r7v_##l##gemm_get_kernel_version; \
        static constexpr auto scale = zqr_blas_r7v_##l##gemm_mscale;                  \
        static constexpr auto unbuffered = zqr_blas_r7v_##l##gemm_pst;                \
        static constexpr auto free = zqr_blas_r7v_##l##gemm_free_bufs;                \
        static constexpr char name[] = {#l[0] - 'a' + 'A', 'G', 'E', 'M', 'M', 0};    \
    };
ZQR_SDCZ(ROUTINES)

// Where the kernels find an operand: packed here, in the caller's matrix, or packed by the caller in one block.
enum Source { pack, in_place, by_caller };
struct Sources {
    Source a, b;
    bool plain() const { return a != by_caller && b != by_caller; }
};

// By the number of the loop order: 2, 4, 8 ... 256. The orders with equal sources differed in which block stays in the
// cache; here they are one.
constexpr Sources orders[] = {{pack, pack},      {pack, in_place},       {by_caller, pack}, {by_caller, in_place},
                              {pack, by_caller}, {by_caller, by_caller}, {pack, pack},      {pack, pack}};

// Numbers from the start of a packed operand to its line `line` and step `step`. Its slices are `width` lines apart;
// the last one is narrower if that is enough for the `left` lines from there on.
int packed_place(int line, int step, int width, int least, int left, int slice)
{
    return line / width * slice + step * (left <= least ? least : width);
}

// C += alpha op(A) op(B), block by block; the first steps overwrite C if beta is 0.
template <class T> void multiply_blocks(ZQR_GEMM_ARGUMENTS(T), Sources from, GemmDescriptor& d)
{
    static constexpr T one = 1;
    const Op op_a = op<T>(transa), op_b = op<T>(transb);
    const int mode = from.b == in_place ? gemm_b_in_place : gemm_b_packed;
    const int *slice_a = from.a == pack ? &d.a.slice : lda, *slice_b = from.b == pack ? &d.b.slice : ldb;

    blocks(*n, d.block.n, true, [&](Block j) {
        blocks(*k, d.block.k, true, [&](Block l) {
            const int padded = (l.size + d.tile.k - 1) & -d.tile.k;  // a power of 2
            const T* block_b = (const T*)d.b.start;
            if (from.b == by_caller) block_b = b + packed_place(j.at, l.at, d.tile.n, d.tile.n / 2, *n - j.at, *ldb);
            else {
                const T* b_here = block_at(op_b, b, *ldb, l.at, j.at);
                if (from.b == in_place) block_b = b_here;
                else d.routines.copyb[(int)op_b](&l.size, &j.size, b_here, ldb, d.b.start, slice_b, nullptr);
            }
            blocks(*m, d.block.m, true, [&](Block i) {
                const T* block_a = (const T*)d.a.start;
                if (from.a == by_caller) block_a = a + packed_place(i.at, l.at, d.tile.m, 0, *m - i.at, *lda);
                else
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

// Whether a product is so thin that it reads A in place, which pays with the second kernels only.
template <class T> bool is_thin(int kernel_index, const GemmSizes& tile, Op op_a, int m, int n, int k, T alpha)
{
    if constexpr (is_complex<T>) return false;
    else {
        const bool few_steps = k == tile.k && m >= 8;
        const bool few_columns = n == tile.n && m >= 64 && op_a == Op::plain && alpha * alpha == 1;
        return kernel_index == 1 && (few_steps || few_columns);
    }
}

// Whether there is memory for the blocks; without it, nothing has been done.
template <class T> __attribute__((noinline)) bool with_blocks(ZQR_GEMM_ARGUMENTS(T), Sources from, GemmDescriptor& d)
{
    static constexpr T zero = 0, one = 1;
    const int areas = from.a == pack ? from.b == pack ? gemm_all_areas : gemm_a_and_stage
                                     : from.b == pack ? gemm_b_and_stage : gemm_stage;
    alignas(64) char stack[32 << 10];
    d.routines.size_areas(areas, gemm_sized_for_call, m, n, k, &d);
    const auto bytes = [](Source x, const GemmArea& area) -> int64_t { return x == pack ? area.bytes : 0; };
    void* block = nullptr;
    if (bytes(from.a, d.a) + bytes(from.b, d.b) + d.stage.bytes <= (int)sizeof stack - 2 * 64) {
        d.a.align_log2 = d.b.align_log2 = d.stage.align_log2 = 6;
        gemm_place_areas(areas, stack, &d);
    } else {
        d.routines.take_areas(areas, &block, &d);
        if (zqr_serv_check_ptr_and_warn(block, Routines<T>::name)) return false;
    }
    const bool overwrite = *beta == 0 && *k > 0;
    if (!overwrite) apply_beta(m, n, beta, c, ldc);
    multiply_blocks(transa, transb, m, n, k, alpha, a, lda, b, ldb, overwrite ? &zero : &one, c, ldc, from, d);
    if (block) Routines<T>::free(block);
    return true;
}

template <class T> int packed(ZQR_GEMM_ARGUMENTS(T), Sources from, GemmDescriptor d)
{
    // Steps of B a multiple of 2 KB apart push each other out of the cache before other rows need them. But an odd last
    // row of doubles adds up in another order if B is packed.
    const bool crowded = op<T>(transb) != Op::plain && *ldb % (2048 / (int)sizeof(T)) == 0 && *k >= 48;
    const bool odd_row = sizeof(Real<T>) == 8 && *m % 2;
    if (from.a == pack && from.b == in_place && crowded && *m > d.tile.m && !odd_row) from.b = pack;
    // Fewer steps leave room for more rows: longer ways down the columns of C.
    if (*k > 0 && *k < d.block.k) d.block.m = std::min<int64_t>(*m, (int64_t)d.block.m * (d.block.k / *k));
    // A packed operand is one block.
    if (from.a == by_caller) d.block.m = *m;
    if (from.b == by_caller) d.block.n = *n;
    if (!from.plain()) d.block.k = *k;
    if (with_blocks(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, from, d)) return 0;
    if (from.plain()) return unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    // In pieces: their blocks fit the stack.
    d.block = {d.tile.m, d.tile.n, 64};
    with_blocks(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, from, d);
    return 1;
}

template <class T> int thin(ZQR_GEMM_ARGUMENTS(T), Sources from, const GemmDescriptor& d)
{
    const Op op_a = op<T>(transa), op_b = op<T>(transb);
    // Only the kernels know how an odd last row of doubles adds up.
    const int rows = sizeof(T) == 8 ? *m & ~1 : *m, rest = *m - rows;
    apply_beta(&rows, n, beta, c, ldc);
    blocks(*k, d.block.k, true, [&](Block l) {
        multiply_in_place(op_a, op_b, rows, *n, l.size, *alpha, block_at(op_a, a, *lda, 0, l.at), *lda,
                          block_at(op_b, b, *ldb, l.at, 0), *ldb, c, *ldc);
    });
    if (!rest) return 0;
    return packed(transa, transb, &rest, n, k, alpha, block_at(op_a, a, *lda, rows, 0), lda, b, ldb, beta, c + rows,
                  ldc, from, d);
}

template <class T> int gemm_par(ZQR_GEMM_ARGUMENTS(T), int order, GemmDescriptor* d)
{
    if (*m <= 0 || *n <= 0) return 0;
    if (!d->block.m || !d->block.n || !d->block.k) d->routines.choose_blocks(m, n, k, d);
    if (!order) order = Routines<T>::choose_order(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, d);
    if (order < 2 || order > 256 || order & (order - 1)) return 1;
    const Sources from = orders[__builtin_ctz(order) - 1];

    const int more = from.b == pack;  // packing B too pays a little later
    const bool small = *m < d->small.m + more || *n < d->small.n + more || *k < d->small.k + more;
    const bool alpha_given = from.a != by_caller || from.b != by_caller;  // it may be null where both come packed
    if ((from.plain() && small) || (alpha_given && *alpha == 0))
        return unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    if constexpr (!is_complex<T>)
        if (from.plain() && is_thin(d->kernel_index, d->tile, op<T>(transa), *m, *n, *k, *alpha))
            return thin(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, from, *d);
    return packed(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, from, *d);
}

constexpr int most_at_once = 32;  // rows, columns and steps

template <class T> __attribute__((noinline)) void at_once(ZQR_GEMM_ARGUMENTS(T), const GemmKernelEntry& kernels)
{
    static constexpr T one = 1;
    alignas(64) T panel[most_at_once * most_at_once], stage[most_at_once * (sizeof(T) == 8 ? 32 : 16)];
    const int slice = kernels.tile.m * ((*k + kernels.tile.k - 1) & -kernels.tile.k);
    if (!(*beta == 0)) apply_beta(m, n, beta, c, ldc), beta = &one;
    kernels.routines.copya[(int)op<T>(transa)](m, k, a, lda, panel, &slice, alpha);
    kernels.kernel(transa, transb, m, n, k, &one, panel, &slice, b, ldb, beta, c, ldc, stage, gemm_b_in_place);
}

template <class T> void gemm(ZQR_GEMM_ARGUMENTS(T))
{
    if (*m <= 0 || *n <= 0) return;
    const int best = KernelTable<T>::best();
    const GemmKernelEntry& kernels = KernelTable<T>::entry(best);
    const GemmSizes &tile = kernels.tile, &small = kernels.small;
    if (*m < small.m || *n < small.n || *k < small.k || *alpha == 0)
        return (void)unbuffered(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    if (std::max({*m, *n, *k}) <= most_at_once && !is_thin(best, tile, op<T>(transa), *m, *n, *k, *alpha))
        return at_once(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, kernels);
    GemmDescriptor d;
    d.block = {};
    Routines<T>::get_kernel(best, &d);
    gemm_par(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 0, &d);
}
} // namespace

#define GEMM(l, T)                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm, gemm<T>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemm_par, gemm_par<T>)
ZQR_SDCZ(GEMM)

} // namespace zqr::blas
