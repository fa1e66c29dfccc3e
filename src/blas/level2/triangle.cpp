// Products with a symmetric or Hermitian matrix in full or packed storage.
#include "blas/level2/triangle.h"

namespace zqr::blas {
namespace {

// Here `unit` means that both increments are 1, not that the diagonal is. The result is a template
// argument of add_columns, so it must stay a constant expression, and swapping two digits in it
// changes how results round.
template <class T> constexpr Recipe full(bool upper, bool unit)
{
    constexpr bool c = sizeof(T) == 8 && is_complex<T>, z = sizeof(T) == 16, d = sizeof(T) == 8 && !c;
    // For contiguous double precision with the upper triangle, a row before the aligned ones is
    // (((y + 3) + 2) + 1) + 0, and later rows are (((y + 2) + 3) + 0) + 1.
    const Orders rows = z || (!c && !unit) ? Orders("y3210")
                        : d && upper       ? Orders("y3210", "y2301")
                                           : Orders("y3210", "y0123");
    // A guide of 3 aligns on the block's last column. Left-over single columns never use it as an
    // index: add_block takes y's address for them, and only when both increments are 1.
    const Guide guide = z || (!c && !unit) ? none : c ? Guide(3) : !d ? on_y : upper ? Guide(1) : Guide(3);
    // The lower orders have no 's' because add_block adds the mirrored sums to y after the pass
    // over the outside rows. The upper ones take them in as the block's rows are stored.
    if (!upper) return {4, guide, rows, {"y0", "y01", "y012", "y0123"}};
    if (!unit) return {4, guide, rows, {"y0123s", "y123s", "y23s", "y3s"}};
    if (d) return {4, guide, rows, {"y2310s", "y231s", "y23s", "y3s"}};
    return {4, guide, rows, {"y1230s", "y123s", "y23s", "y3s"}};
}

template <class T> constexpr Recipe packed(bool upper, bool unit)
{
    if (!is_complex<T>) {
        if (!unit) return {1, none, "y0", {upper ? Order("y0s") : Order("y0"), "", "", ""}};
        // Rows outside whole registers add both products before y, (0 + 1) + y, while whole
        // registers start from y. So the alignment of y decides how a given row rounds.
        if (upper) return {2, on_y, {"01y", "y01", "01y"}, {"y01s", "y1s", "", ""}};
        return {2, on_y, {"10y", "y10", "10y"}, {"y0", "10y", "", ""}};
    }
    if (sizeof(T) == 8) {
        if (unit) {
            const Orders rows = {"0123y", "y0123", "0123y"};
            if (!upper) return {4, on_y, rows, {"y0", "01y", "012y", "0123y"}};
            // The last table makes the block's mirrored terms join after the outside rows: "120s"
            // gives column 3 the value ((1 + 2) + 0) + s.
            return {4, on_y, rows, {"y1230s", "y123s", "y23s", "y3s"}, {"s", "0s", "10s", "120s"}};
        }
        if (!upper) return {4, none, "y0123", {"y0", "y01", "y012", "y0123"}};
        return {4, none, "y0123", {"y0s123", "y123s", "y23s", "y3s"}, {"s", "s0", "1s0", "12s0"}};
    }
    if (!upper && !unit) return {2, none, "y10", {"y0", "y10", "", ""}};
    if (!upper) return {4, none, "y1023", {"y0", "y10", "y102", "y1023"}};
    if (unit) return {4, none, "y1023", {"y123s0", "y1s23", "y23s", "y3s"}, {"s", "0s", "10s", "120s"}};
    return {4, none, "y1023", {"ys0123", "y1s23", "y23s", "y3s"}, {"s", "s0", "1s0", "12s0"}};
}

// y += alpha A x for the stored columns from .. to - 1
template <Recipe how, bool upper, class T, class Column>
void add_columns(int from, int to, int n, T alpha, Column column, const T* x, int incx, T* y, int incy)
{
    const Pack<T> factor = all(alpha);
    // Columns that fill no block go singly at the end: 7 columns with a width of 4 give blocks at
    // 0, 4, 5 and 6.
    in_blocks<how.width, 1>(from, to, [&](auto width, int j) {
        const int begin = upper ? 0 : j + width, end = upper ? j : n;
        add_block<how, upper, width>(j, begin, end, factor, column, x, incx, y, incy);
    });
}

template <Recipe (*recipe)(bool, bool), class T, class Column>
ZQR_INLINE void multiply(bool upper, int n, T alpha, Column column, const T* x, int incx, T beta, T* y, int incy)
{
    // The passes below never see beta and index from element 0, so y must be scaled and both
    // pointers placed before they run.
    if (!begin(alpha, n, x, incx, beta, n, y, incy)) return;
    const bool unit = incx == 1 && incy == 1;
    if (unit && upper) add_columns<recipe(true, true), true>(0, n, n, alpha, column, x, 1, y, 1);
    else if (unit) add_columns<recipe(false, true), false>(0, n, n, alpha, column, x, 1, y, 1);
    else if (upper) add_columns<recipe(true, false), true>(0, n, n, alpha, column, x, incx, y, incy);
    else add_columns<recipe(false, false), false>(0, n, n, alpha, column, x, incx, y, incy);
}

template <class T>
void symv(const char* uplo, const int* n, const T* alpha, const T* a, const int* lda, const T* x, const int* incx,
    const T* beta, T* y, const int* incy)
{
    if (*n < 1) return;
    multiply<full<T>>(is(uplo, 'U'), *n, *alpha, Full<const T>{a, *lda}, x, *incx, *beta, y, *incy);
}
template <class T>
void spmv(const char* uplo, const int* n, const T* alpha, const T* a, const T* x, const int* incx, const T* beta, T* y,
    const int* incy)
{
    if (*n < 1) return;
    const bool upper = is(uplo, 'U');
    multiply<packed<T>>(upper, *n, *alpha, Packed<const T>{a, (unsigned)*n, upper}, x, *incx, *beta, y, *incy);
}

// The share of the stored columns from .. to, counted from 1, in alpha A x. With `clear` what it adds to starts at 0.
template <class T>
void symv_columns(const char* uplo, const int* n, const int* from, const int* to, const T* alpha, const T* a,
    const int* lda, const T* x, const int* clear, T* y)
{
    const bool upper = is(uplo, 'U');
    // Columns 3 to 6 become 2 <= j < 6. Clearing covers just the rows these columns reach: 0 to 5
    // for upper, 2 to n - 1 for lower.
    const int first = *from - 1, last = *to;
    if (*clear == 1) {
        const int begin = upper ? 0 : first, end = upper ? last : *n;
        // Without this test an empty range could give memset a negative length, which turns into a
        // huge size.
        if (begin < end) memset(y + begin, 0, (end - begin) * sizeof(T));
    }
    const Full<const T> column = {a, *lda};
    // The row count may be 0 here since add_columns reads it only for the lower triangle.
    if (upper) add_columns<full<T>(true, true), true>(first, last, 0, *alpha, column, x, 1, y, 1);
    else add_columns<full<T>(false, true), false>(first, last, *n, *alpha, column, x, 1, y, 1);
}

} // namespace

#define REAL(l, T)                                                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##symv, symv<T>)                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##symv_kernel, symv_columns<T>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##spmv, spmv<T>)
// The same templates serve as Hermitian products because add_block conjugates mirrored elements
// and times_diagonal drops the diagonal's imaginary parts.
#define COMPLEX(l, T)                                                \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hemv, symv<T>)                   \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##hpmv, spmv<T>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
