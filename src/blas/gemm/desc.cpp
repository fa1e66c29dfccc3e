/*
 * Prepares a blocked matrix product: chooses one of two kernels, the block sizes and the loop
 * order, and finds memory for packed operands. All results go into the caller's descriptor, and
 * the order of calls matters. get_kernel fills in the tile by which choose_blocks rounds,
 * size_areas needs both tile and blocks, and take_areas allocates what size_areas worked out. The
 * tables at the end tie each kernel to its copy routines and to the functions exported here.
 */
#include "blas/gemm/desc.h"
#include "services/core.h"
#include <algorithm>
#include <cstdint>

namespace zqr::blas {
namespace {

// The mask works only for powers of two: up(150, 4) is 152.
int64_t up(int64_t x, int power_of_2) { return (x + power_of_2 - 1) & -power_of_2; }
int fit(int64_t x) { return std::min<int64_t>(x, INT32_MAX); }  // an area of this size is refused

// ---- Block sizes

struct BlockRule {
    int k, least_k;
    int m, m_large;  // for a level 2 cache up to 3 MB, and above
    int most_n;
    bool whole_slices;
};
// Indexed like the kernel tables below, so both must keep the same order.
template <class T> constexpr BlockRule rules[2] = {};  // default kernels, second kernels
template <>
constexpr BlockRule rules<float>[2] = {{256, 128, 1024, 1024, 5000, false}, {256, 128, 896, 2000, 5000, true}};
template <>
constexpr BlockRule rules<double>[2] = {{256, 128, 512, 512, 5000, false}, {256, 128, 448, 960, 5000, true}};
template <>
constexpr BlockRule rules<Cx<float>>[2] = {{80, 64, 1424, 1424, 5000, false}, {128, 64, 448, 1536, 5000, false}};
template <>
constexpr BlockRule rules<Cx<double>>[2] = {{80, 64, 744, 744, 5000, false}, {128, 64, 256, 768, 2000, false}};

bool large_cache()
{
    int64_t sizes[5];
    zqr_serv_cache_info(sizes);
    return sizes[0] == 0 || sizes[2] > 3 << 20;
}

// Fills in only sizes that are still 0, so those stored by set_blocks stay.
template <class T, int entry> void choose_blocks(const int*, const int* n, const int* k, GemmDescriptor* d)
{
    constexpr BlockRule rule = rules<T>[entry];
    GemmSizes& block = d->block;
    if (!block.k) {
        // For a rule of 256 and a tile of 4 steps, 100 steps give a block of 128 and 201 give 204.
        // 300 steps give 152 and leave 148, instead of a full block and a thin rest of 44.
        if (*k < rule.k) block.k = std::max<int>(up(*k, d->tile.k), rule.least_k);
        else if (*k > rule.k && *k < 2 * rule.k) block.k = up(*k / 2, d->tile.k);  // two nearly equal blocks
        else block.k = rule.k;
    }
    if (!block.m) block.m = rule.m != rule.m_large && large_cache() ? rule.m_large : rule.m;
    if (!block.n) {
        block.n = std::min(std::max(*n, d->tile.n), rule.most_n);
        if (rule.whole_slices) block.n = up(block.n, d->tile.n);
    }
}

void set_blocks(int mb, int nb, int kb, GemmDescriptor* d) { d->block = {mb, nb, kb}; }

// ---- Work areas

struct Areas { bool a, b, stage; };
// Entry i is set number 100 + i and must agree with the enum in desc.h: 104 is B and stage.
constexpr Areas sets[] = {{1, 1, 1}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 1, 1}, {1, 0, 1}, {0, 0, 1}};
const Areas* find(int areas) { return areas >= 100 && areas <= 106 ? &sets[areas - 100] : nullptr; }

// Works out sizes and alignments but keeps the starts. An unknown set or extent returns 1 and
// leaves the descriptor as it was.
template <class T> int size_areas(int areas, int extent, const int* m, const int* n, const int* k, GemmDescriptor* d)
{
    const Areas* set = find(areas);
    if (!set || (extent != gemm_sized_for_call && extent != gemm_sized_for_blocks)) return 1;
    GemmSizes size = d->block;
    if (extent == gemm_sized_for_call) size = {std::min(size.m, *m), std::min(size.n, *n), std::min(size.k, *k)};
    const int64_t mb = up(size.m, d->tile.m), nb = up(size.n, d->tile.n), kb = up(size.k, d->tile.k);
    constexpr int slack = 512;
    // Capping the count before the multiplication and the result after it turns a huge area into
    // INT32_MAX instead of a wrapped size. 1024 rows of floats by 256 steps take 1024 * 256 * 4 +
    // 512 = 1049088 bytes.
    const auto bytes = [&](int64_t lines) { return fit(std::min<int64_t>(lines * kb, INT32_MAX) * sizeof(T) + slack); };
    if (set->a) d->a = {d->a.start, fit(d->tile.m * kb), bytes(mb), 12};
    if (set->b) d->b = {d->b.start, fit(d->tile.n * kb), bytes(nb), 12};
    if (set->stage) d->stage = {d->stage.start, bytes((int64_t)d->tile.n * d->stage_slices), 7};
    return 0;
}

// Returns 1 only for an unknown set. Too large a total still returns 0, so the caller has to test
// *block; the starts are then unchanged.
int take_areas(int areas, void** block, GemmDescriptor* d)
{
    *block = nullptr;
    const Areas* set = find(areas);
    if (!set) return 1;
    // Rounding a start up skips less than one alignment, at most 4095 bytes for A, and 8192 are
    // added. The addition also lifts an area capped at INT32_MAX over the limit below, which is
    // how it is refused.
    const auto need = [](bool wanted, auto& area) { return wanted ? area.bytes + (2LL << area.align_log2) : 0; };
    const int64_t bytes = need(set->a, d->a) + need(set->b, d->b) + need(set->stage, d->stage);
    *block = bytes > INT32_MAX ? nullptr : zqr_serv_allocate(bytes, 128);
    if (*block) gemm_place_areas(areas, (char*)*block, d);
    return 0;
}

void release(void* block) { zqr_serv_deallocate(block); }

// ---- Kernel choice

void clear(GemmDescriptor* d) { *d = {}; }

// Leaves block sizes and areas alone, so sizes set earlier survive a change of kernel, and a fresh
// descriptor needs its block cleared separately.
template <class T> int get_kernel(int index, GemmDescriptor* d)
{
    if (index != 0 && index != 1) return 1;
    const GemmKernelEntry& e = KernelTable<T>::entry(index);
    d->kernel_index = index;
    d->orders = e.orders;
    d->tile = e.tile;
    d->small = e.small;
    d->routines = e.routines;
    d->stage_slices = e.stage_slices;
    d->kernel = e.kernel;
    d->reserved_30[0] = e.reserved[0];
    d->reserved_30[1] = e.reserved[1];
    return 0;
}
template <class T> void get_best_kernel(GemmDescriptor* d) { get_kernel<T>(KernelTable<T>::best(), d); }

void count_kernels(int* count) { *count = 2; }
int one() { return 1; }

// Packing B pays when a block of it is larger than the caches.
template <class T>
int choose_order(const char*, const char*, const int*, const int* n, const int* k, const T*, const T*, const int*,
                 const T*, const int*, const T*, T*, const int*, const GemmDescriptor* d)
{
    // The blocks must be chosen by now, as a size of 0 would give 0 bytes. With floats and 256
    // steps, 5000 columns make 5120000 bytes, over 4 MB, so order 2 packs B; 2000 columns make
    // 2048000, and order 4 reads B in place.
    const unsigned bytes = std::min(*n, d->block.n) * (unsigned)std::min(*k, d->block.k) * sizeof(T);
    return bytes > 4 << 20 ? 2 : 4;
}
} // namespace

// Needs sizes and alignments in the descriptor, and room at the given address for the padding.
// Memory holds A, then the stage, then B; areas outside the set keep their starts.
char* gemm_place_areas(int areas, char* at, GemmDescriptor* d)
{
    const Areas* set = find(areas);
    const auto place = [&](bool wanted, auto& area) {
        if (!wanted) return;
        area.start = (char*)up((uintptr_t)at, 1 << area.align_log2);
        at = area.start + area.bytes;
    };
    place(set->a, d->a);
    place(set->stage, d->stage);
    place(set->b, d->b);
    return at;
}

// choose_blocks<T, 1> goes out under the _wqe name that the second table entries refer to, which
// pairs those kernels with the second row of rules.
#define EXPORTS(l, T)                                                                \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_zero_desc, clear)                           \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_optimal_kernel, get_best_kernel<T>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_kernel, get_kernel<T>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_num_kernels, count_kernels)                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_set_blks_size, set_blocks)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_api_support, one)                           \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_kernel_version, choose_order<T>)        \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_blks_size, choose_blocks<T, 0>)         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_blks_size_wqe, choose_blocks<T, 1>)     \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_bufs_size, size_areas<T>)               \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_get_bufs, take_areas)                       \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##gemm_free_bufs, release)
ZQR_SDCZ(EXPORTS)
ZQR_EXPORT_AS(zqr_blas_r7v_get_kernel_api_version, one)
ZQR_EXPORT_AS(zqr_blas_r7v_get_ikernel_api_version, one)

// ---- The tables

#define COPIES(l) \
    extern "C" GemmCopy zqr_blas_r7v_##l##gemm_copyan, zqr_blas_r7v_##l##gemm_copyat, zqr_blas_r7v_##l##gemm_copybn, \
        zqr_blas_r7v_##l##gemm_copybt, zqr_blas_r7v_##l##gemm_copyan_wqe, zqr_blas_r7v_##l##gemm_copyat_wqe,         \
        zqr_blas_r7v_##l##gemm_copybn_wqe, zqr_blas_r7v_##l##gemm_copybt_wqe;
COPIES(s) COPIES(d) COPIES(c) COPIES(z)
#define CONJUGATED(l) \
    extern "C" GemmCopy zqr_blas_r7v_##l##gemm_copyac, zqr_blas_r7v_##l##gemm_copybc, \
        zqr_blas_r7v_##l##gemm_copyac_wqe, zqr_blas_r7v_##l##gemm_copybc_wqe;
CONJUGATED(c) CONJUGATED(z)

#define OF(l, name) zqr_blas_r7v_##l##gemm_##name
#define ROUTINES(l, set, conj)                                                     \
    {OF(l, get_blks_size##set), OF(l, get_bufs_size), OF(l, get_bufs),              \
     {OF(l, copyan##set), OF(l, copyat##set), OF(l, copya##conj##set)},             \
     {OF(l, copybn##set), OF(l, copybt##set), OF(l, copyb##conj##set)}},            \
    OF(l, ker0##set), {}
constexpr int orders = 2 | 4 | 8 | 16 | 32 | 64;

extern "C" {
// Real types pass t as the last argument, so their conjugate transpose uses the transposed copy.
GemmKernelEntry zqr_hvq_s_all_gemm_ker[2] = {{{4, 2, 2}, 8, {4, 8, 2}, orders, ROUTINES(s, , t)},
                                             {{4, 4, 4}, 2, {4, 4, 4}, orders, ROUTINES(s, _wqe, t)}};
GemmKernelEntry zqr_hvq_d_all_gemm_ker[2] = {{{2, 2, 2}, 4, {2, 8, 2}, orders, ROUTINES(d, , t)},
                                             {{2, 4, 4}, 1, {2, 4, 4}, orders, ROUTINES(d, _wqe, t)}};
GemmKernelEntry zqr_hvq_c_all_gemm_ker[2] = {{{4, 2, 2}, 16, {4, 8, 2}, orders, ROUTINES(c, , c)},
                                             {{4, 2, 2}, 8, {4, 8, 2}, orders, ROUTINES(c, _wqe, c)}};
GemmKernelEntry zqr_hvq_z_all_gemm_ker[2] = {{{2, 2, 2}, 8, {2, 8, 2}, orders, ROUTINES(z, , c)},
                                             {{2, 2, 2}, 4, {2, 8, 2}, orders, ROUTINES(z, _wqe, c)}};
// Maps the outcome of the processor test in KernelTable::best, 0 or 1, to an entry number.
const int zqr_hvq_s_opt_gemm_ker[2] = {0, 1}, zqr_hvq_d_opt_gemm_ker[2] = {0, 1}, zqr_hvq_c_opt_gemm_ker[2] = {0, 1},
          zqr_hvq_z_opt_gemm_ker[2] = {0, 1};
}

} // namespace zqr::blas
