// The double real update of rank k. Squares on the diagonal are cut smaller and smaller, level by level; all else is
// for the matrix product. The smallest squares go to kernels that compute their triangle alone. The recursion that the
// other precisions share would round differently: here each level takes its steps in chunks, which callers rely on.
#include "blas/level3/factors.h"
#include "common/simd.h"

namespace zqr::blas {
namespace {

// Callers of the recursion bring their own table.
struct Level { int order, depth, by_rows; };  // of the diagonal blocks, and whether the walk goes along block rows
static_assert(sizeof(Level) == 12);

#define KERNEL_ARGUMENTS                                                                                              \
    const int *n, const int *k, const double *alpha, const double *a, const int *lda, const double *beta, double *c, \
        const int *ldc
#define BODY_ARGUMENTS const char *uplo, KERNEL_ARGUMENTS, int level, const int *last, const Level *table

// ---- Diagonal squares

// C += alpha S for the elements of a tile that lie in the triangle.
template <bool upper, class Place>
ZQR_INLINE void add(Place at, int j, Pack<double> s, double alpha, double* c)
{
    const int lanes = at.whole ? s.size : 1, first = at.i, end = first + lanes;
    const Pack<double> t = s * all(alpha);
    if (upper ? end <= j + 1 : first >= j) return at.store(c, t + at.load(c));
    for (int r = 0; r < lanes; r++)
        if (upper ? first + r <= j : first + r >= j) c[first + r] += t.v[r];
}

// A is plain. Rows are in the lanes; the even and the odd steps have sums of their own.
template <bool upper, int columns>
ZQR_INLINE void plain_columns(int j, int n, int k, double alpha, const double* a, int lda, double* c, int ldc)
{
    const int first = upper ? 0 : j, rows = upper ? j + columns : n - j, pairs = k & ~1;
    sweep<double>(rows, 0, [&](auto row) {
        const decltype(row) at{row.i + first};
        const auto add_steps = [=](Pack<double> (&s)[columns], int l, int end, int step) {
            const double *x = a + at.i + l * lda, *y = a + j + l * lda;
            for (const int next = step * lda; l < end; l += step, x += next, y += next) {
                const Pack<double> xl = decltype(row){0}.load(x);
                for (int q = 0; q < columns; q++) s[q] += all(y[q]) * xl;
            }
        };
        Pack<double> sum[columns] = {}, odd[columns] = {};
        add_steps(sum, 0, pairs, 2);
        add_steps(odd, 1, pairs, 2);
        for (int q = 0; q < columns; q++) sum[q] += odd[q];
        if (k & 1) add_steps(sum, pairs, k, 1);
        for (int q = 0; q < columns; q++) add<upper>(at, j + q, sum[q], alpha, c + (j + q) * ldc);
    });
}

// A is transposed. Steps are in the lanes, from a boundary of column j on.
template <bool upper, int columns, int rows>
ZQR_INLINE void transposed_tile(int i, int j, int k, double alpha, const double* a, int lda, double* c, int ldc)
{
    Pack<double> s[columns * rows] = {};
    const double *ai = a + i * lda, *aj = a + j * lda;
    sweep<double>(k, peel(aj), [&](auto at) {
        Pack<double> x[rows];
        for (int r = 0; r < rows; r++) x[r] = at.load(ai + r * lda);
        for (int q = 0; q < columns; q++) {
            const Pack<double> y = at.load(aj + q * lda);
            for (int r = 0; r < rows; r++) s[q * rows + r] += x[r] * y;
        }
    }, s);
    for (int q = 0; q < columns; q++)
        for (int r = 0; r < rows; r++)
            add<upper>(At<double, false>{i + r}, j + q, s[q * rows + r], alpha, c + (j + q) * ldc);
}
template <bool upper, int columns>
ZQR_INLINE void transposed_columns(int j, int n, int k, double alpha, const double* a, int lda, double* c, int ldc)
{
    const int end = upper ? j + columns : n;
    int i = upper ? 0 : j;
    for (; i + 2 <= end; i += 2) transposed_tile<upper, columns, 2>(i, j, k, alpha, a, lda, c, ldc);
    if (i < end) transposed_tile<upper, columns, 1>(i, j, k, alpha, a, lda, c, ldc);
}

template <bool upper, bool plain> void diagonal_square(KERNEL_ARGUMENTS)
{
    (void)beta;  // has been applied
    if (*alpha == 0 || *k <= 0) return;
    int j = 0;
    if (plain) {
        for (; j + 4 <= *n; j += 4) plain_columns<upper, 4>(j, *n, *k, *alpha, a, *lda, c, *ldc);
        for (; j < *n; j++) plain_columns<upper, 1>(j, *n, *k, *alpha, a, *lda, c, *ldc);
    } else {
        for (; j + 2 <= *n; j += 2) transposed_columns<upper, 2>(j, *n, *k, *alpha, a, *lda, c, *ldc);
        for (; j < *n; j++) transposed_columns<upper, 1>(j, *n, *k, *alpha, a, *lda, c, *ldc);
    }
}

template <bool plain> void any_diagonal_square(BODY_ARGUMENTS)
{
    (void)level, (void)last, (void)table;
    (is(uplo, 'U') ? diagonal_square<true, plain> : diagonal_square<false, plain>)(n, k, alpha, a, lda, beta, c, ldc);
}

// ---- The recursion

template <bool plain> void recursion(BODY_ARGUMENTS)
{
    const Level now = table[level], smallest = table[*last];
    const bool upper = is(uplo, 'U');
    const bool finish = level == *last || *n <= smallest.order || (plain && *k <= smallest.depth);
    const auto diagonal = finish ? any_diagonal_square<plain> : recursion<plain>;
    const Factors<double> product = {plain ? 'N' : 'T', plain ? 'T' : 'N', *k, *alpha, a, *lda, a, *lda};
    const int to_row = plain ? 1 : *lda, to_step = plain ? *lda : 1;
    blocks(*n, now.order, true, [&](Block j) {
        blocks(*k, now.depth, true, [&](Block l) {
            diagonal(uplo, &j.size, &l.size, alpha, a + j.at * to_row + l.at * to_step, lda, beta,
                     c + j.at + j.at * *ldc, ldc, level + 1, last, table);
        });
        const bool after = upper == (now.by_rows != 0);  // what is left of the block's row or column
        const int i = after ? j.rest : 0, count = after ? j.left : j.at;
        if (now.by_rows) product.multiply(j.at, j.size, i, count, 1, c + j.at + i * *ldc, *ldc);
        else product.multiply(i, count, j.at, j.size, 1, c + i + j.at * *ldc, *ldc);
    });
}

void scale(const char* uplo, const int* n, const int*, const double* beta, double* c, const int* ldc)
{
    scale_triangle(is(uplo, 'U'), *n, *beta, c, *ldc);
}

void dsyrk(const char* uplo, const char* trans, const int* n, const int* k, const double* alpha, const double* a,
           const int* lda, const double* beta, double* c, const int* ldc)
{
    if (*n <= 0 || ((*alpha == 0 || *k == 0) && *beta == 1)) return;
    const bool upper = is(uplo, 'U'), plain = is(trans, 'N');
    if (!(*beta == 1)) scale_triangle(upper, *n, *beta, c, *ldc);
    if (*alpha == 0 || *k <= 0) return;

    const int last = 3, along = !plain && upper;
    const Level levels[2][last + 1] = {{{512, 256, along}, {128, 128, along}, {32, 128, along}, {16, 32, along}},
                                       {{512, 128, 0}, {128, 64, 0}, {32, 32, 0}, {16, 16, 0}}};
    const Level* table = levels[plain];
    int level = 0;
    while (level <= last && *n < table[level].order + !plain) level++;
    if (level > last) level = 0;
    const auto update = *n <= 8 ? plain ? any_diagonal_square<true> : any_diagonal_square<false>
                                : plain ? recursion<true> : recursion<false>;
    update(uplo, n, k, alpha, a, lda, beta, c, ldc, level, &last, table);
}
} // namespace

ZQR_EXPORT_AS(zqr_blas_r7v_xdsyrk, dsyrk)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_scal, scale)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_n, recursion<true>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_t, recursion<false>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_n_ker, any_diagonal_square<true>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_t_ker, any_diagonal_square<false>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_un, diagonal_square<true, true>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_ln, diagonal_square<false, true>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_ut, diagonal_square<true, false>)
ZQR_EXPORT_AS(zqr_blas_r7v_dsyrk_lt, diagonal_square<false, false>)

} // namespace zqr::blas
