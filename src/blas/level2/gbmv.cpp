#include "blas/level2/sweep.h"
#include <algorithm>

namespace zqr::blas {
namespace {

// A matrix with kl diagonals below and ku above the main one. Its storage is that of a full matrix whose leading
// dimension is smaller by one.
template <class T> struct Band {
    Full<const T> column;
    int m, n, kl, ku;

    int top(int j) const { return std::max(0, j - ku); }
    int bottom(int j) const { return std::min(m, j + kl + 1); }
    // The columns from whole() to tail() - 1 hold the band from edge to edge.
    int whole() const { return std::min(n, ku); }
    int tail() const { return std::max(std::min(m, n) - kl, whole()); }
};

// y += alpha A x, each y in the order of the columns.
template <class T> void add_product(const Band<T>& a, T alpha, const T* x, int incx, T* y, int incy)
{
    const Pack<T> factor = all(alpha);
    in_blocks<4, 1>(0, a.n, [&](auto width, int j) {
        Pack<T> t[width];
        set_factors(t, factor, x + j * incx, incx);
        const auto add_rows = [&](int k, int from, int to) {
            Rows<T> rows = {y + from * incy, incy};
            add<left_to_right>(to - from, -1, Columns<T, 1>(a.column, j + k, from), {t[k]}, rows);
        };
        // The block's columns share the rows from .. to - 1. With increment 0 a column must end before the next begins.
        const int from = incy ? a.top(j + width - 1) : a.m, to = std::max(from, a.bottom(j));
        for (int k = 0; k < width; k++) add_rows(k, a.top(j + k), std::min(from, a.bottom(j + k)));
        Rows<T> rows = {y + from * incy, incy};
        add<left_to_right>(to - from, 0, Columns<T, width>(a.column, j, from), t, rows);
        for (int k = 0; k < width; k++) add_rows(k, std::max(to, a.top(j + k)), a.bottom(j + k));
    });
}

// The terms of rows from .. to - 1 in column j, two rows at a time where the band is whole.
template <class T> T general_dot(const Band<T>& a, int j, bool conjugate, const T* x, int incx)
{
    constexpr bool s_or_z = sizeof(T) == 4 || sizeof(T) == 16;
    const int from = a.top(j), rows = a.bottom(j) - from;
    const Columns<T, 1> column(a.column, j, from);
    x += from * incx;
    Pack<T> s[1] = {};
    if (j < a.whole() || j >= a.tail()) {
        dot(rows, s_or_z ? -1 : peel(column.at[0]), column, conjugate, x, incx, s);
    } else {
        const T* const c = column.at[0];
        sweep<T>(rows / 2, s_or_z ? -1 : 0, [&](auto at) {
            s[0] += conj(at.load(c, 2), conjugate) * at.load(x, 2 * incx)
                  + conj(at.load(c + 1, 2), conjugate) * at.load(x + incx, 2 * incx);
        }, s);
        if (rows % 2) s[0] += conj(load1(c + rows - 1), conjugate) * load1(x + (rows - 1) * incx);
    }
    return s[0].first();
}

// y += alpha A^T x, or A^H x. Contiguous vectors take two columns at a time. Each has one row that the other lacks: the
// first column's own row comes first in its sum, the second column's last.
template <class T> void add_dots(const Band<T>& a, T alpha, bool conjugate, const T* x, int incx, T* y, int incy)
{
    if (incx != 1 || incy != 1) {
        for (int j = 0; j < a.n; j++) y[j * incy] = general_dot(a, j, conjugate, x, incx) * alpha + y[j * incy];
        return;
    }
    const auto add_range = [&](int begin, int end) {
        in_blocks<2, 1>(begin, end, [&](auto width, int j) {
            const int last = j + width - 1, from = a.top(last), to = a.bottom(j);
            const auto term = [&](int i, int k) { return conj(load1(a.column(k) + i), conjugate) * load1(x + i); };
            Pack<T> s[width] = {};
            if (a.top(j) < from && a.top(j) < to) s[0] = term(a.top(j), j);
            const Columns<T, width> shared(a.column, j, from);
            dot(to - from, peel(width == 2 ? shared.at[1] : x + from), shared, conjugate, x + from, 1, s);
            if (a.bottom(last) > to) s[width - 1] += term(to, last);
            for (int k = 0; k < width; k++) y[j + k] = s[k].first() * alpha + y[j + k];
        });
    };
    // Pairs don't cross the places where the band begins and ceases to be whole.
    add_range(0, a.whole());
    add_range(a.whole(), a.tail());
    add_range(a.tail(), a.n);
}

template <class T>
void gbmv(const char* trans, const int* rows, const int* columns, const int* below, const int* above, const T* factor,
    const T* a, const int* lda, const T* x, const int* incx, const T* beta, T* y, const int* incy)
{
    const int m = *rows, n = *columns, ix = *incx, iy = *incy;
    if (m < 1 || n < 1) return;
    const T alpha = *factor;
    const bool plain = is(trans, 'N');
    if (!begin(alpha, plain ? n : m, x, ix, *beta, plain ? m : n, y, iy)) return;
    const Band<T> band = {{a + *above, *lda - 1}, m, n, *below, *above};
    if (plain) add_product(band, alpha, x, ix, y, iy);
    else add_dots(band, alpha, is_complex<T> && !is(trans, 'T'), x, ix, y, iy);
}
} // namespace

#define GBMV(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##gbmv, gbmv<T>)
ZQR_SDCZ(GBMV)

} // namespace zqr::blas
