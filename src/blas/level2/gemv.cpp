/*
 * Adds alpha op(A) x to y for real and complex elements. gemv has begin place the vectors and
 * apply beta, and stops there if alpha is 0, so the routines behind it only add. For the plain
 * product add_product chooses block widths, summation order and target from the increments, and
 * add_columns walks the blocks; for the transposed ones add_dots forms one sum per column. The
 * double complex kernels at the end do not go through begin and ignore their trans and beta
 * arguments, so their callers must have dealt with both.
 */
#include "blas/level2/sweep.h"

namespace zqr::blas {
namespace {

// y += alpha A x. With `aligned` whole registers begin where y, or else A, lies on a 16-byte boundary.
template <Orders orders, int... widths, class T, class Y>
ZQR_INLINE Y add_columns(int m, int n, T alpha, const T* a, int lda, const T* x, int incx, Y y, bool aligned)
{
    const Pack<T> factor = all(alpha);
    in_blocks<widths...>(0, n, [&](auto width, int j) {
        const Columns<T, width> block(Full<const T>{a, lda}, j);
        Pack<T> t[width];
        set_factors(t, factor, x + j * incx, incx);
        add<orders>(m, aligned ? peel(y.guide(block.at[width - 1])) : 0, block, t, y);
    });
    // Rows writes through its pointer, but a Total holds its sum only in this copy, so callers
    // with a Total must take the result.
    return y;
}

template <class T> void add_product(int m, int n, T alpha, const T* a, int lda, const T* x, int incx, T* y, int incy)
{
    constexpr bool z = sizeof(T) == 16;
    // Double complex with a strided x goes to the next branch instead. The other types stay here
    // with any incx, but ask for alignment only when it is 1.
    if (incy == 1 && (incx == 1 || !z)) {
        // Where both vectors are contiguous, a row before the first aligned one is summed in its own way.
        constexpr Orders orders = z                ? Orders("y01+23")
                                  : is_complex<T>  ? Orders("y01+23", "y0123")
                                  : sizeof(T) == 8 ? Orders("y0123+4567", "y01234567")
                                                   : left_to_right;
        const Rows<T> rows = {y, 1};
        if constexpr (is_complex<T>) add_columns<orders, 4, 2, 1>(m, n, alpha, a, lda, x, incx, rows, incx == 1);
        else add_columns<orders, 8, 4, 2, 1>(m, n, alpha, a, lda, x, incx, rows, incx == 1);
    } else if (incy != 0) {
        add_columns<left_to_right, 4, 2, 1>(m, n, alpha, a, lda, x, incx, Rows<T>{y, incy}, false);
    } else {
        // With incy = 0 each row adds to the same element, so the sum stays in a register and is
        // stored once at the end.
        Total<T> total = {load1(y)};
        constexpr Orders orders = z ? Orders("01y") : left_to_right;
        if constexpr (is_complex<T>) total = add_columns<orders, 2, 1>(m, n, alpha, a, lda, x, incx, total, true);
        else total = add_columns<orders, 4, 1>(m, n, alpha, a, lda, x, incx, total, true);
        store1(y, total.sum);
    }
}

// y += alpha A^T x, or A^H x. A sum starts with its first term and meets alpha only at its end.
template <bool contiguous, class T>
ZQR_INLINE void add_dots(int m, int n, T alpha, const T* a, int lda, bool conjugate, const T* x, int incx, T* y,
    int incy)
{
    const auto add_block = [&](auto width, int j) {
        // Row 0 is taken by itself to start the sums, and rest begins at row 1 for the remaining m
        // - 1 rows. This reads row 0 unasked, so m must be at least 1, as gemv ensures.
        const Columns<T, width> top(Full<const T>{a, lda}, j), rest(Full<const T>{a, lda}, j, 1);
        Pack<T> s[width];
        for (int k = 0; k < width; k++) s[k] = conj(load1(top.at[k]), conjugate) * load1(x);
        int p = peel(contiguous && width < 4 ? x + 1 : rest.at[width - 1]);
        if (!contiguous && sizeof(T) == 4 && width == 1) p = -1;
        dot(m - 1, p, rest, conjugate, x + incx, incx, s);
        // Reading y again for each column makes the results accumulate when incy is 0.
        for (int k = 0; k < width; k++) y[(j + k) * incy] = alpha * s[k].first() + y[(j + k) * incy];
    };
    if constexpr (contiguous) in_blocks<4, 2, 1>(0, n, add_block);
    else if constexpr (is_complex<T>) in_blocks<2, 1>(0, n, add_block);
    else in_blocks<4, 1>(0, n, add_block);
}

template <class T>
void gemv(const char* trans, const int* rows, const int* columns, const T* factor, const T* a, const int* lda,
    const T* x, const int* incx, const T* beta, T* y, const int* incy)
{
    const int m = *rows, n = *columns, ix = *incx, iy = *incy;
    // Leaves before beta is applied: with m = 3, n = 0 and beta = 0, y keeps its three values.
    if (m < 1 || n < 1) return;
    const T alpha = *factor;
    const bool plain = is(trans, 'N');
    if (!begin(alpha, plain ? n : m, x, ix, *beta, plain ? m : n, y, iy)) return;
    // For complex elements whatever is neither N nor T counts as conjugate transposed; for real
    // ones the question does not arise.
    const bool conjugate = is_complex<T> && !is(trans, 'T');
    if (plain) add_product(m, n, alpha, a, *lda, x, ix, y, iy);
    else if (ix == 1 && iy == 1) add_dots<true>(m, n, alpha, a, *lda, conjugate, x, 1, y, 1);
    else add_dots<false>(m, n, alpha, a, *lda, conjugate, x, ix, y, iy);
}

// ---- Double complex kernels that only add: vectors are walked from the address passed, whatever the increment, and
// columns go in pairs.

using Z = Cx<double>;

template <bool contiguous>
void add_product_z(const char*, const int* m, const int* n, const Z* alpha, const Z* a, const int* lda, const Z* x,
    const int* incx, const Z*, Z* y, const int* incy)
{
    // The contiguous kernels do not read the increments at all.
    const int ix = contiguous ? 1 : *incx, iy = contiguous ? 1 : *incy;
    add_columns<"01y", 2, 1>(*m, *n, *alpha, a, *lda, x, ix, Rows<Z>{y, iy}, false);
}

// Sums the products with the real and with the imaginary parts of A apart and joins them at the end.
template <bool contiguous, bool conjugate>
void add_dots_z(const char*, const int* m, const int* n, const Z* factor, const Z* a, const int* lda, const Z* x,
    const int* incx, const Z*, Z* y, const int* incy)
{
    const int ix = contiguous ? 1 : *incx, iy = contiguous ? 1 : *incy;
    const Z alpha = *factor;
    // The sums start with row 0 before the loop, so an empty column must be turned away here.
    if (*m < 1) return;
    in_blocks<2, 1>(0, *n, [&](auto width, int j) {
        const Columns<Z, width> block(Full<const Z>{a, *lda}, j);
        Pack<Z> re[width], im[width];
        const auto term = [&](int i, int k, auto part) {
            return Pack<Z>{spread<part>(load(block.at[k] + i).v) * load(x + i * ix).v};
        };
        // The part travels as a type, because spread needs it as a template argument.
        constexpr std::integral_constant<int, 0> real;
        constexpr std::integral_constant<int, 1> imaginary;
        for (int k = 0; k < width; k++) re[k] = term(0, k, real), im[k] = term(0, k, imaginary);
        for (int i = 1; i < *m; i++) {
            for (int k = 0; k < width; k++) re[k] += term(i, k, real), im[k] += term(i, k, imaginary);
        }
        for (int k = 0; k < width; k++) {
            const Z r = re[k].first(), i = im[k].first();
            // re holds the sum of Re(a) x and im that of Im(a) x, both complex; the result is re +
            // i im, or re - i im for the conjugate. For a = 1 + 2i and x = 3 + 4i, re is (3, 4)
            // and im is (6, 8), which gives (-5, 10) plain and (11, -2) conjugated.
            const Z s = conjugate ? Z(r.re + i.im, r.im - i.re) : Z(r.re - i.im, r.im + i.re);
            y[(j + k) * iy] = s * alpha + y[(j + k) * iy];
        }
    });
}
} // namespace

#define GEMV(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_x##l##gemv, gemv<T>)
ZQR_SDCZ(GEMV)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemvn, add_product_z<true>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemv_n_any, add_product_z<false>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemvt, add_dots_z<true, false>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemv_t_any, add_dots_z<false, false>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemvc, add_dots_z<true, true>)
ZQR_EXPORT_AS(zqr_blas_r7v_zgemv_c_any, add_dots_z<false, true>)

} // namespace zqr::blas
