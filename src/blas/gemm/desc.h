// What steers a blocked matrix product: the kernel table of each precision and the descriptor of one call.
// Both are read by other libraries too, so their layouts are fixed.
#pragma once

#include "blas/gemm/gemm.h"
#include <cstddef>
#include <zqr/service.h>

namespace zqr::blas {

struct GemmSizes { int m, n, k; };

// Packs m rows of op(A) times alpha, or n columns of op(B) (then k stands before n, and alpha is null).
using GemmCopy = void(const int* m, const int* k, const void* x, const int* ldx, void* panel, const int* slice,
                      const void* alpha);
// C += A B, or C = A B for beta 0; A is packed, B too in mode 2. alpha and other values of beta are not applied.
using GemmKernel = void(const char* transa, const char* transb, const int* m, const int* n, const int* k,
                        const void* alpha, const void* a, const int* lda, const void* b, const int* ldb,
                        const void* beta, void* c, const int* ldc, void* work, int mode);
using GemmChooseBlocks = void(const int* m, const int* n, const int* k, GemmDescriptor*);
using GemmSizeAreas = int(int areas, int extent, const int* m, const int* n, const int* k, GemmDescriptor*);
using GemmTakeAreas = int(int areas, void** block, GemmDescriptor*);

enum { gemm_b_packed = 2, gemm_b_in_place = 3 };                                             // modes of a kernel
enum { gemm_all_areas = 100, gemm_b_and_stage = 104, gemm_a_and_stage = 105, gemm_stage = 106 };  // sets of areas
enum { gemm_sized_for_call = 107, gemm_sized_for_blocks = 108 };                             // extents of areas

struct GemmRoutines {
    GemmChooseBlocks* choose_blocks;
    GemmSizeAreas* size_areas;
    GemmTakeAreas* take_areas;
    GemmCopy *copya[3], *copyb[3];  // plain, transposed, conjugate transposed
};

struct GemmKernelEntry {
    GemmSizes tile;      // rows and columns that a kernel computes at a time; k is padded to a multiple of tile.k
    int stage_slices;    // slices of B that a kernel stages at a time
    GemmSizes small;     // products smaller than this need no buffers
    int orders;          // the loop orders that the kernels serve, a bit each
    GemmRoutines routines;
    GemmKernel* kernel;
    void* reserved[2];
};
static_assert(sizeof(GemmKernelEntry) == 80 && offsetof(GemmKernelEntry, routines) == 32);

struct GemmArea {
    char* start;
    int slice;  // numbers from one slice to the next
    int bytes, align_log2;
};

struct GemmDescriptor {
    int reserved_0, kernel_index, orders, reserved_3;
    GemmSizes block;  // 0 is not chosen yet
    GemmSizes tile, small;
    GemmArea a, b;
    GemmRoutines routines;
    void* reserved_30[2];
    int stage_slices;
    GemmKernel* kernel;
    struct { char* start; int bytes, align_log2; } stage;
};
static_assert(sizeof(GemmDescriptor) == 148);
static_assert(offsetof(GemmDescriptor, a) == 52 && offsetof(GemmDescriptor, kernel) == 132);

// Lays the areas of a set out from `at` on and gives the end of the last.
char* gemm_place_areas(int areas, char* at, GemmDescriptor*);

#define GEMM(l, T)                                                                                               \
    extern "C" {                                                                                                 \
    void zqr_blas_r7v_##l##gemm_zero_desc(GemmDescriptor*);                                                      \
    void zqr_blas_r7v_##l##gemm_get_optimal_kernel(GemmDescriptor*);                                             \
    int zqr_blas_r7v_##l##gemm_get_kernel(int index, GemmDescriptor*);                                           \
    void zqr_blas_r7v_##l##gemm_num_kernels(int* count);                                                         \
    void zqr_blas_r7v_##l##gemm_set_blks_size(int mb, int nb, int kb, GemmDescriptor*);                          \
    int zqr_blas_r7v_##l##gemm_get_kernel_version(ZQR_GEMM_ARGUMENTS(T), const GemmDescriptor*);                 \
    void zqr_blas_r7v_##l##gemm_free_bufs(void* block);                                                          \
    void zqr_blas_r7v_##l##gemm_mscale(const int* m, const int* n, const T* beta, T* c, const int* ldc);         \
    GemmChooseBlocks zqr_blas_r7v_##l##gemm_get_blks_size, zqr_blas_r7v_##l##gemm_get_blks_size_wqe;             \
    GemmSizeAreas zqr_blas_r7v_##l##gemm_get_bufs_size;                                                          \
    GemmTakeAreas zqr_blas_r7v_##l##gemm_get_bufs;                                                               \
    GemmKernel zqr_blas_r7v_##l##gemm_ker0, zqr_blas_r7v_##l##gemm_ker0_wqe;                                     \
    extern __attribute__((visibility("default"))) GemmKernelEntry zqr_hvq_##l##_all_gemm_ker[2];                 \
    extern __attribute__((visibility("default"))) const int zqr_hvq_##l##_opt_gemm_ker[2];                       \
    }
ZQR_SDCZ(GEMM)
#undef GEMM

template <class T> struct KernelTable;
#define TABLE(l, T)                                                                          \
    template <> struct KernelTable<T> {                                                      \
        static const GemmKernelEntry& entry(int i) { return zqr_hvq_##l##_all_gemm_ker[i]; } \
        static int best() { return zqr_hvq_##l##_opt_gemm_ker[zqr_serv_cpuhasgqa() != 0]; }  \
    };
ZQR_SDCZ(TABLE)
#undef TABLE

} // namespace zqr::blas
