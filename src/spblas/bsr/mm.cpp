// Products of matrices in block sparse rows with dense matrices. Zero-based matrices have blocks by rows and go with
// dense matrices by rows, one-based ones have both by columns.
#include "spblas/bsr/product.h"
#include <algorithm>

namespace zqr::spblas {
namespace {

using Use = BlockUses::Use;

// Code 1 uses A as it is, 0 its transpose and any other code its conjugate transpose. Just one of
// the two uses is on, and blocks on the diagonal are treated like the others.
BlockUses general(int op)
{
    const bool plain = op == 1;
    return {BlockUses::all, Use{plain}, Use{!plain, op != 0}, BlockUses::none};
}
BlockUses::Part part(int triangle) { return triangle == 1 ? BlockUses::lower : BlockUses::upper; }

// Any code but 1 means the transpose, without conjugation. Unless `diagonal` is 1, the stored
// diagonal elements are ignored and count as ones.
BlockUses triangular(int op, int triangle, int diagonal)
{
    const bool plain = op == 1;
    return {part(triangle), Use{plain}, Use{!plain}, diagonal == 1 ? BlockUses::in_triangle : BlockUses::unit};
}
// Each element beside the diagonal serves twice, at its place and mirrored, but a diagonal element
// only once, hence its separate term. If `diagonal` is 0, the diagonal adds nothing at all, not
// even ones.
BlockUses symmetric(int op, int triangle, int diagonal)
{
    const Use use = {true, op == 2};
    return {part(triangle), use, use, diagonal ? BlockUses::apart : BlockUses::none, use};
}
// 0 stands for the matrix, 1 for its transpose, unlike anywhere else, and 2 conjugates each element that is stored.
BlockUses hermitian(int op, int triangle, int diagonal)
{
    // For a stored a_10 = 2 + i, code 0 adds (2 + i) B_0 to C_1 and (2 - i) B_1 to C_0, before
    // alpha. Code 1 swaps the two factors, and code 2 uses 2 - i for both.
    return {part(triangle),
            {true, op != 0},
            {true, op != 1},
            diagonal ? BlockUses::apart : BlockUses::none,
            {true, op == 2}};
}
// A stored a_10 = 3 adds 3 B_0 to C_1 and takes 3 B_1 from C_0, before alpha. Diagonal elements
// are never read.
BlockUses skew_symmetric(int triangle) { return {part(triangle), {true}, {true, false, true}, BlockUses::none}; }
// Blocks beside the diagonal are skipped, and with both uses off only the elements a_rr of
// diagonal blocks count. The default Use suffices because `on` isn't consulted for the diagonal.
BlockUses stored_diagonal() { return {BlockUses::neither, {}, {}, BlockUses::apart}; }

// What a kernel gets
template <class T> struct Operands {
    const int *m, *lb;
    const T *alpha, *val;
    const int *indx, *pntrb, *pntre;
    const T* b;
    T* c;
    const int* shift;
};

// The choice affects the last bits of results, not just speed. Lines across memory are summed in
// even and odd terms only for triangles with numbers of 8 bytes.
template <class T> constexpr BlockRounding vector_rounding(int size, bool by_columns, bool general)
{
    return by_columns && size ? alpha_last : alpha_on_both({false, !general && sizeof(T) == 8, true});
}

// The leading dimensions are read if there are several columns.
template <bool by_columns, class T>
void multiply(const BlockUses& uses, const Operands<T>& o, int columns = 1, const int* ldb = nullptr,
              const int* ldc = nullptr)
{
    // With a shift of 0, columns count from 1 if blocks lie by columns and from 0 otherwise; a
    // shift of 1 swaps this.
    const int size = *o.lb, base = by_columns ? 1 - *o.shift : *o.shift;
    const Blocks<T> a = {*o.m, size, o.val, o.indx, o.pntrb, o.pntre, base, by_columns};
    const auto multiply_vector = [&](int first, int last, const T* b, T* c) {
        with_size<2, 3, 4>(size, [&](auto n) {
            if constexpr (by_columns && n > 0) {
                // multiply_rows knows neither transposes nor conjugation, so this path is limited
                // to the plain product, for which general() never asks to conjugate.
                if (uses.part == BlockUses::all && uses.own.on) {
                    const Pack<T> alpha = all(*o.alpha);
                    // Rows without blocks are left untouched, as adding even a zero sum could
                    // change c: it turns -0 into 0, and an infinite alpha would make it NaN.
                    return multiply_rows<n, true>(first, last, a, b, [&](int i, auto at, Pack<T> sum) ZQR_LAMBDA {
                        if (o.pntrb[i] < o.pntre[i]) at.store(c + i * n, at.load(c + i * n) + sum * alpha);
                    });
                }
            }
            const auto run = uses.part == BlockUses::all
                ? multiply_blocks<n, vector_rounding<T>(n, by_columns, true), T, ByColumns<T, 1>>
                : multiply_blocks<n, vector_rounding<T>(n, by_columns, false), T, ByColumns<T, 1>>;
            run(first, last, a, uses, *o.alpha, {const_cast<T*>(b), 0}, {c, 0});
        });
    };
    if (columns == 1) multiply_vector(0, a.rows, o.b, o.c);
    else if constexpr (by_columns) {
        const int rows = 64;  // whose blocks stay in the cache for all columns
        // With 100 rows of blocks, all columns get rows 0 to 63 before any gets 64 to 99. Within a
        // column the order stays ascending, so slicing doesn't alter the rounding.
        for (int i = 0; i < a.rows; i += rows)
            for (int j = 0; j < columns; j++)
                multiply_vector(i, std::min(a.rows, i + rows), o.b + j * *ldb, o.c + j * *ldc);
    } else {
        over_columns<true, 4>(1, columns, o.b, *ldb, o.c, *ldc, [&](auto x, auto y) {
            multiply_blocks<0, alpha_first>(0, a.rows, a, uses, *o.alpha, x, y);
        });
    }
}

// ---- Exported names

#define OPERANDS(T)                                                                                                   \
    const int *m, const int *n, const int *lb, const T *alpha, const T *val, const int *indx, const int *pntrb,       \
        const int *pntre, const T *b, const int *ldb, T *c, const int *ldc, const int *shift
#define GIVEN Operands<T>{m, lb, alpha, val, indx, pntrb, pntre, b, c, shift}

template <class T, bool by_columns> void gen(const int* op, OPERANDS(T))
{
    // Other codes than 0, 1 and 2 mean 2 if blocks lie by columns, and else nothing.
    if (by_columns || (unsigned)*op <= 2) multiply<by_columns>(general(*op), GIVEN, *n, ldb, ldc);
}
template <class T, bool by_columns> void sym(const int* op, const int* triangle, const int* diagonal, OPERANDS(T))
{
    // The cast turns negative codes into large ones, so they too leave c as it is.
    if ((unsigned)*op <= 2) multiply<by_columns>(symmetric(*op, *triangle, *diagonal), GIVEN, *n, ldb, ldc);
}
template <class T, bool by_columns> void her(const int* op, const int* triangle, const int* diagonal, OPERANDS(T))
{
    if ((unsigned)*op <= 2) multiply<by_columns>(hermitian(*op, *triangle, *diagonal), GIVEN, *n, ldb, ldc);
}

// The other kernels for blocks by columns take one column, whatever n is.
template <class T, bool by_columns> void tr(const int* op, const int* triangle, const int* diagonal, OPERANDS(T))
{
    multiply<by_columns>(triangular(*op, *triangle, *diagonal), GIVEN, by_columns ? 1 : *n, ldb, ldc);
}
template <class T, bool by_columns> void skew(const int* triangle, OPERANDS(T))
{
    multiply<by_columns>(skew_symmetric(*triangle), GIVEN, by_columns ? 1 : *n, ldb, ldc);
}
template <class T, bool by_columns> void diag(const int* diagonal, OPERANDS(T))
{
    const int columns = by_columns ? 1 : *n;
    if (*diagonal == 1) return multiply<by_columns>(stored_diagonal(), GIVEN, columns, ldb, ldc);
    const int rows = *m * *lb;
    // A single column is one run of numbers whatever the leading dimensions say, so it is passed
    // as one line: 6 numbers for 3 rows of blocks of size 2.
    if (columns == 1) add_scaled(*alpha, b, 0, c, 0, 1, rows);
    else add_scaled(*alpha, b, *ldb, c, *ldc, rows, columns);
}

} // namespace

#define NAME(l, T, kind)                                            \
    ZQR_EXPORT_AS(zqr_spblas_r7v_##l##bsrmm##kind, kind<T, true>)   \
    ZQR_EXPORT_AS(zqr_spblas_r7v_cspblas_##l##bsrmm##kind, kind<T, false>)
#define NAMES(l, T) NAME(l, T, gen) NAME(l, T, sym) NAME(l, T, tr) NAME(l, T, skew) NAME(l, T, diag)
#define HERMITIAN(l, T) NAME(l, T, her)
ZQR_SDCZ(NAMES)
ZQR_CZ(HERMITIAN)

} // namespace zqr::spblas
