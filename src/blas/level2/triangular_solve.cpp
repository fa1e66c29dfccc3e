// x := inv(op(A)) x for a triangle in full or packed storage.
#include "blas/level2/triangular_blocks.h"

// These may run on several threads.
#define GEMV(l, T) extern "C" blas::Gemv<T> zqr_blas_##l##gemv;
namespace zqr::blas {
ZQR_SDCZ(GEMV)
}
#undef GEMV

namespace zqr::blas {
namespace {

// Selects the widths and orders in solve; the addresses come from `column`.
enum class Storage { full, packed };

template <Storage storage, bool upper, bool contiguous, class T, class Column>
void solve(int n, const Options& how, Column column, T* x, int step)
{
    const int inc = contiguous ? 1 : step;
    constexpr bool z = sizeof(T) == 16, full = storage == Storage::full;
    if (how.plain) {
        // The last column first, as if columns went singly, or else the first one.
        constexpr Orders rows = upper && (z ? !full && !contiguous : full) ? "y3210" : "y0123";
        // Upper starts with the last unknowns, which depend on no others. Once a block is solved,
        // its columns are taken out of the rows still unsolved: with n = 8, the block at 4 changes
        // rows 0 to 3 before the block at 0 is solved.
        walk<4>(n, !upper, Odd::last, [&](auto width, int j) {
            const int from = upper ? 0 : j + width, to = upper ? j : n;
            solve_block<rows, upper, width>(j, from, to, how.unit, column, x, inc);
        });
    } else {
        // Full storage goes in twos, or singly if x has a stride, except for double complex;
        // everything else goes in fours.
        constexpr bool pairs = full && !z;
        walk<!pairs ? 4 : contiguous ? 2 : 1>(n, upper, pairs ? Odd::last : Odd::first, [&](auto width, int j) {
            // With pairs and a contiguous x, width 1 is the column left over from an odd n: 5
            // columns make two pairs and one such column.
            constexpr bool along_x = pairs && contiguous && width == 1;
            // Here the outside rows are the ones already solved, which the block reads and does
            // not change.
            const int from = upper ? 0 : j + width, to = upper ? j : n;
            solve_transposed_block<upper, along_x, width>(j, from, to, how, column, x, inc);
        });
    }
}

template <Storage storage, class T, class Column> void solve(int n, const Options& how, Column column, T* x, int inc)
{
    choose(how.upper, inc == 1, [&](auto upper, auto contiguous) {
        solve<storage, upper, contiguous>(n, how, column, x, inc);
    });
}

// A diagonal block. x is at its first element, but at its lowest address for a transposed upper triangle.
template <class T, char uplo, char trans, char diag>
void trsv_block(const int* n, const T* a, const int* lda, T* x, const int* incx)
{
    // Options reads its letters through pointers, as callers of the other routines pass them, so
    // the template arguments need addresses.
    constexpr char letters[] = {uplo, trans, diag};
    const Options how(letters, letters + 1, letters + 2);
    // With n = 4 and an increment of -1 this moves x from the lowest address to x + 3. In the
    // other cases x is there already, and a second move would leave the vector.
    if (how.upper && !how.plain) x = start(x, *n, *incx);
    // The whole block is solved at once, without gemv.
    solve<Storage::full>(*n, how, Full<const T>{a, *lda}, x, *incx);
}

template <class T, Gemv<T>* gemv>
void trsv(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, const int* leading, T* x,
    const int* incx)
{
    const Options how(uplo, trans, diag);
    const int lda = *leading, inc = *incx;
    T* const first = start(x, *n, inc);
    // The factor -1 makes gemv subtract what the solved unknowns contribute. A square can be
    // solved only after that, so squares and rectangles alternate and cannot be reordered.
    by_blocks<T>(32, how, true, trans, *n, -1, a, lda, {first, inc}, {first, inc}, gemv, [&](int at, int count) {
        // `first` is the logical start, so at * inc also holds for negative increments: with inc =
        // -1 the square at 32 begins at first - 32.
        solve<Storage::full>(count, how, Full<const T>{a + at + at * lda, lda}, first + at * inc, inc);
    });
}

template <class T>
void tpsv(const char* uplo, const char* trans, const char* diag, const int* n, const T* a, T* x, const int* incx)
{
    // Also keeps a negative order from the unsigned cast below.
    if (*n < 1) return;
    const Options how(uplo, trans, diag);
    solve<Storage::packed>(*n, how, Packed<const T>{a, (unsigned)*n, how.upper}, start(x, *n, *incx), *incx);
}

} // namespace

// The double routine has an x in its name and the others have none, so one pattern over ZQR_SDCZ
// would not fit all four.
ZQR_EXPORT_AS(zqr_blas_r7v_strsv, trsv<float, zqr_blas_sgemv>)
ZQR_EXPORT_AS(zqr_blas_r7v_xdtrsv, trsv<double, zqr_blas_dgemv>)
ZQR_EXPORT_AS(zqr_blas_r7v_ctrsv, trsv<Cx<float>, zqr_blas_cgemv>)
ZQR_EXPORT_AS(zqr_blas_r7v_ztrsv, trsv<Cx<double>, zqr_blas_zgemv>)

#define BLOCKS(l, T, trans, t)                                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsv_l##t##n, trsv_block<T, 'L', trans, 'N'>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsv_l##t##u, trsv_block<T, 'L', trans, 'U'>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsv_u##t##n, trsv_block<T, 'U', trans, 'N'>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##trsv_u##t##u, trsv_block<T, 'U', trans, 'U'>)
#define BLOCKS_NT(l, T) BLOCKS(l, T, 'N', n) BLOCKS(l, T, 'T', t)
#define BLOCKS_C(l, T) BLOCKS(l, T, 'C', c)
ZQR_SDCZ(BLOCKS_NT)
ZQR_CZ(BLOCKS_C)

#define NAMES(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##tpsv, tpsv<T>)
ZQR_SDCZ(NAMES)

} // namespace zqr::blas
