// Blocks of columns of a symmetric or Hermitian matrix of which one triangle is stored. Each element serves twice: as
// itself and, through its column's sum, as its mirror image.
#pragma once

#include "blas/level2/sweep.h"

namespace zqr::blas {

// Which address tells where whole registers begin: a column of the block, y, or none, and all rows go singly.
enum Guide { on_y = -1, none = -2 };

// In what steps and orders a routine adds. Its rounding follows from this table alone.
struct Recipe {
    int width;        // columns per block
    Guide guide;
    Orders rows;      // outside the block
    Order block[4];   // the rows of the block itself; 's' is the row's mirrored sum
    // How the block's mirrored terms join the sums of the other rows. Without an order they come first.
    Order sums[4] = {"", "", "", ""};
};

// The diagonal of a Hermitian matrix is real, whatever its imaginary parts hold.
template <class T> ZQR_INLINE Pack<T> times_diagonal(Pack<T> a, Pack<T> t)
{
    if constexpr (is_complex<T>) return {spread<0>(a.v) * t.v};
    else return a * t;
}

// What `width` stored columns from j on and their mirror images add to y := y + alpha A x. Besides the block on the
// diagonal they have the rows from .. to - 1.
template <Recipe how, bool upper, int width, class T, class Column>
ZQR_INLINE void add_block(int j, int from, int to, Pack<T> alpha, const Column& column, const T* x, int incx, T* y,
    int incy)
{
    const Columns<T, width> block(column, j, j);
    Pack<T> t[width], s[width] = {};
    set_factors(t, alpha, x + j * incx, incx);
    T* const yj = y + j * incy;

    const auto mirrored = [&](int r, int k) { return conj(load1(block.at[k] + r)) * load1(x + (j + r) * incx); };
    const auto add_block_rows = [&] {
        unroll<width>([&](auto r) {
            store1(yj + r * incy, add_up<how.block[r].of(width)>([&](char c) __attribute__((always_inline)) {
                const int k = c - '0';
                if (c == 'y') return load1(yj + r * incy);
                if (c == 's') return s[r] * alpha;
                return k == r ? times_diagonal(load1(block.at[k] + r), t[k]) : load1(block.at[k] + r) * t[k];
            }));
        });
    };

    constexpr bool sums_later = upper && how.sums[0] != Order("");
    if (!sums_later) {
        for (int k = 0; k < width; k++) {
            const int begin = upper ? 0 : k + 1, end = upper ? k : width;
            for (int r = begin; r < end; r++) s[k] = r == begin ? mirrored(r, k) : s[k] + mirrored(r, k);
        }
    }
    if (!upper) add_block_rows();

    const Columns<T, width> outside(column, j, from);
    Rows<T> rows = {y + from * incy, incy};
    int p = -1;
    if (width == how.width ? how.guide != none && incy : incx == 1 && incy == 1) {
        p = peel(width < how.width || how.guide == on_y ? rows.p : outside.at[how.guide]);
    }
    add_and_dot<how.rows>(to - from, p, outside, t, x + from * incx, incx, rows, s);

    if constexpr (upper) {
        if constexpr (sums_later) {
            unroll<width>([&](auto k) {
                s[k] = add_up<how.sums[k]>([&](char c) __attribute__((always_inline)) {
                    return c == 's' ? s[k] : mirrored(c - '0', k);
                });
            });
        }
        add_block_rows();
    } else if (how.width != 2 || width == 2) {  // the odd last column has no sum
        for (int k = 0; k < width; k++) store1(yj + k * incy, load1(yj + k * incy) + s[k] * alpha);
    }
}

} // namespace zqr::blas
