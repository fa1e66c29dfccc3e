// Transforms that outgrow the cache. They are a matrix: its numbers are brought into bit-reversed order tile by tile,
// its rows transformed one by one, then its columns, a few side by side in a buffer.
#include "signal/fft/radix4.h"
#include "signal/fft/reversal.h"
#include "signal/fft/tables.h"
#include "signal/fft/transforms.h"

namespace zqr::signal {
namespace {

// Works on whole complex numbers or on one array of parts, as only the size of an element matters.
// Large orders go by tiles through the buffer; smaller ones need separate routines for a copy and
// for a reversal in place.
template <class T, class E> void reverse_all(const FftSpec<T>& plan, const E* x, E* y, int order, Cx<T>* buffer)
{
    constexpr int element = sizeof(E), tile_order = FftLimits<T>::tile;
    if (order > FftLimits<T>::whole_reversal) reverse_tiles<element, tile_order>(x, y, order, plan.reversal, buffer);
    else if (x != y) reverse_into<element>(x, y, 1 << order, plan.reversal);
    else reverse_in_place<element>(y, 1 << order, plan.reversal);
}

// ---- Columns

// The last pass reads two twiddles for each block of frequencies, w and w^2. Those of the upper half are the same,
// turned by 1/8 and 1/4.
template <bool upper, class Source, class Sink, class T>
ZQR_INLINE void last_radix4(Source x, int x_quarter, Sink y, int y_quarter, Twiddles<T> twiddles)
{
    constexpr T r = 0.70710678118654757;
    auto w = twiddles.load_block(0), w2 = twiddles.load_block(block<T>);
    // The sum of w and its quarter turn points halfway between them, an eighth on, but is sqrt(2)
    // long; r brings it back to length 1.
    if constexpr (upper) {
        w = (w + turned<forward>(w)) * r;
        w2 = turned<forward>(w2);
    }
    w = keep(w);
    w2 = keep(w2);
    const auto leg = [&](int j) ZQR_LAMBDA { return (x + j * x_quarter).load_block(0); };
    // Two steps of radix 2 in one. Leg 3 is multiplied by w2 and then, within sum and difference,
    // by w, which makes w^3 without a third twiddle in the table.
    const auto b = keep(leg(2)), d = keep(rotated<forward>(keep(leg(3)), w2));
    const auto sum = keep(rotated<forward>(keep(b + d), w)), difference = keep(rotated<forward>(keep(b - d), w));
    join4(x, keep(rotated<forward>(keep(leg(1)), w2)), sum, difference, y, y_quarter);
}
template <bool upper, class Source, class Sink, class T>
ZQR_INLINE void last_pass(Source x, int x_quarter, Sink y, int y_quarter, int count, const Cx<T>* twiddles)
{
    // Twiddles advance twice as fast as the numbers, since a block of w is followed by its block
    // of w^2. count must be a multiple of block<T>.
    for (int i = 0; i < count; i += block<T>)
        last_radix4<upper>(x + i, x_quarter, y + i, y_quarter, Twiddles<T>{twiddles + 2 * i});
}

template <class C> ZQR_INLINE void fetch_row(Interleaved<C> x, int count) { fetch(x.x, count * sizeof(C)); }
template <class R> ZQR_INLINE void fetch_row(TwoArrays<R> x, int count)
{
    for (R* const part : {x.re, x.im}) fetch(part, count * sizeof(R));
}

// Takes width columns at a time through all their passes. The first pass reads them from x into
// the dense buffer, the middle ones stay there, and the last writes to y. A group is read
// completely before any of it is written, so x and y may be the same memory. Twiddles differ from
// group to group and lie in the order of use, so the pointer just moves on and must be advanced by
// exactly what a pass has read.
template <class T, class Source, class Sink>
void transform_columns(Source x, Sink y, int order, const Cx<T>* twiddles, Cx<T>* buffer)
{
    const auto shape = large_shape<T>(order);
    const int rows = 1 << shape.rows, length = 1 << (order - shape.rows), width = 1 << (shape.buffer - shape.rows);
    const OnBoundary work{buffer};
    for (int column = 0; column < length; column += width) {
        const auto from = x + column;
        const auto to = y + column;
        // Rows arrive in bit-reversed order, so the four legs of a first butterfly are
        // neighbouring rows. The row number to fetch wraps at the end, which keeps the address
        // inside the matrix.
        for (int row = 0; row < rows; row += 4) {
            // Rows lie a power of two apart, so few of them stay in the cache: fetch each shortly before its use.
            for (int k = row + 12; k < row + 16; k++) fetch_row(from + k % rows * length, width);
            radix4_pass(from + row * length, length, work + row * width, width, width, twiddles);
        }
        twiddles += 3 * width;
        int quarter = 4 * width;
        // Stops with a quarter of the buffer left for the last pass, which fits only if rows is a
        // power of four, at least 16. For 64 rows of width 8, the quarters are 8 in the first
        // pass, 32 here and 128 in the last.
        for (; 4 * quarter < rows * width; quarter *= 4) {
            for (int i = 0; i < rows * width; i += 4 * quarter)
                radix4_pass(work + i, quarter, work + i, quarter, quarter, twiddles);
            twiddles += 3 * quarter;
        }
        // Row and upper share the same twiddles, so the last pass has just a quarter of the
        // buffer's length in the table. With 64 rows, row 3 writes rows 3, 19, 35 and 51, and its
        // upper partner 11, 27, 43 and 59.
        for (int row = 0; row < rows / 8; row++) {
            const auto w = twiddles + 2 * row * width;
            const int upper = row + rows / 8;
            last_pass<false>(work + row * width, quarter, to + row * length, rows / 4 * length, width, w);
            last_pass<true>(work + upper * width, quarter, to + upper * length, rows / 4 * length, width, w);
        }
        twiddles += quarter;
    }
}

// ---- Rows

template <class T, int sign> void transform_row(Cx<T>* x, int n, const FftSpec<T>& plan, Cx<T>* buffer)
{
    transform_reversed<T, sign>(x, n, plan.twiddles, buffer, false);
    // The factor is applied here and not in the columns. Even in a nested matrix, a number belongs
    // to one innermost row and is scaled once.
    if (is_scaled(plan, sign)) scale(&x->re, 2 * n, plan.factor);
}
template <class T, int sign> void transform_row(TwoArrays<T> x, int n, const FftSpec<T>& plan, Cx<T>* buffer)
{
    transform_reversed<T, sign>(x.re, x.im, n, plan.twiddles, buffer);
    if (is_scaled(plan, sign)) {
        scale(x.re, n, plan.factor);
        scale(x.im, n, plan.factor);
    }
}
template <class T> Blocked<Cx<T>> blocks(Cx<T>* x) { return {{x}}; }
template <class T> TwoArrays<T> blocks(TwoArrays<T> x) { return x; }

// Of bit-reversed data. Interleaved numbers lie in blocks between rows and columns. No order needs a depth of 2.
template <int sign, int depth = 0, class T, class Array, class Sink>
void transform_matrix(const FftSpec<T>& plan, Array x, Sink y, int order, Cx<T>* buffer)
{
    // Rows too long for the plain passes become matrices themselves, with the column twiddles of
    // depth 1. Their results are written as blocks, the form in which the outer columns read them.
    // The constexpr condition also ends the recursion for the compiler, which would otherwise go
    // on instantiating deeper levels.
    const int row_order = order - large_shape<T>(order).rows, n = 1 << order, length = 1 << row_order;
    for (int i = 0; i < n; i += length) {
        if (row_order <= FftLimits<T>::passes) transform_row<T, sign>(x + i, length, plan, buffer);
        else if constexpr (depth == 0) transform_matrix<sign, 1>(plan, x + i, blocks(x + i), row_order, buffer);
    }
    // The column passes are written for the forward direction alone. Wrapping both source and sink
    // in directed<sign> turns them into the inverse, so neither may be left out.
    transform_columns(directed<sign>(blocks(x)), directed<sign>(y), order, plan.column_twiddles[depth], buffer);
}

} // namespace

template <class T, int sign>
void transform_large(const FftSpec<T>& plan, const Cx<T>* x, Cx<T>* y, int order, Cx<T>* work)
{
    // From here on y is the matrix and is transformed in place; x isn't read again.
    reverse_all(plan, x, y, order, work);
    transform_matrix<sign>(plan, y, Interleaved{y}, order, work);
}
template <class T, int sign>
void transform_large(const FftSpec<T>& plan, const T* re, const T* im, T* y_re, T* y_im, int order, Cx<T>* work)
{
    reverse_all(plan, re, y_re, order, work);
    reverse_all(plan, im, y_im, order, work);
    // The parts were reordered separately but by the same table, so they still match. They need no
    // blocks and serve as both array and sink.
    const TwoArrays y{y_re, y_im};
    transform_matrix<sign>(plan, y, y, order, work);
}

namespace {

// ---- Single steps, as exported

template <class T, int sign> void column_pass(Cx<T>* x, Cx<T>*, int n, int count, const Cx<T>* twiddles)
{
    // Several groups of 4 n numbers are a middle pass, sharing one set of twiddles. A single group
    // is the last pass: for n = 64, columns 0 to 31 use the twiddles as stored and 32 to 63 the
    // same ones turned.
    const auto work = directed<sign>(OnBoundary{x});
    if (count > 1)
        for (int i = 0; i < count; i++) radix4_pass(work + 4 * n * i, n, work + 4 * n * i, n, n, twiddles);
    else {
        last_pass<false>(work, n, work, n, n / 2, twiddles);
        last_pass<true>(work + n / 2, n, work + n / 2, n, n / 2, twiddles);
    }
}

template <class T> void gather_columns(const Cx<T>* x, Cx<T>* buffer, int stride, int rows, int columns)
{
    // Rows lie stride apart in x but close together in the buffer, so a narrow strip of columns
    // becomes contiguous.
    for (int i = 0; i < rows; i++) std::copy_n(x + i * stride, columns, buffer + i * columns);
}
template <class Source, class Sink>
void move_blocks(Source x, int x_stride, Sink y, int y_stride, int rows, int columns)
{
    // The views decide how numbers are laid out, so a move between two kinds of view also converts
    // them. Whole blocks are moved: columns must be a multiple of the block size.
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < columns; j += block<typename Sink::T>)
            (y + i * y_stride).store_block(j, (x + i * x_stride).load_block(j));
}
template <class T>
void scatter_columns(Cx<T>* y, const Cx<T>* buffer, int stride, int rows, int columns, int interleave)
{
    const Blocked from{buffer};
    // After the last columns the result has to be interleaved; a zero keeps the blocks for a
    // further stage.
    if (interleave) move_blocks(from, columns, Interleaved{y}, stride, rows, columns);
    else move_blocks(from, columns, Blocked{y}, stride, rows, columns);
}
template <class T> void gather_parts(T* re, T* im, Cx<T>* buffer, int stride, int rows, int columns)
{
    move_blocks(TwoArrays{re, im}, stride, Blocked{buffer}, columns, rows, columns);
}
template <class T> void scatter_parts(T* re, T* im, const Cx<T>* buffer, int stride, int rows, int columns)
{
    move_blocks(Blocked{buffer}, columns, TwoArrays{re, im}, stride, rows, columns);
}

} // namespace

#define DIRECTION(s, T, Direction, sign)                                                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft##Direction##_Large_##s##fc,                                                   \
        *static_cast<void (*)(const FftSpec<T>&, const Cx<T>*, Cx<T>*, int, Cx<T>*)>(transform_large<T, sign>))       \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crFft##Direction##_Large_##s##f,                                                   \
        *static_cast<void (*)(const FftSpec<T>&, const T*, const T*, T*, T*, int, Cx<T>*)>(transform_large<T, sign>)) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft##Direction##_Fact4_##s##fc, column_pass<T, sign>)
#define PRECISION(s, T)                                                        \
    DIRECTION(s, T, Fwd, forward)                                              \
    DIRECTION(s, T, Inv, inverse)                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft_BlkMerge_##s##fc, gather_columns<T>)   \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft_BlkSplit_##s##fc, scatter_columns<T>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crFft_BlkMerge_##s##f, gather_parts<T>)     \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crFft_BlkSplit_##s##f, scatter_parts<T>)
PRECISION(64, double)
PRECISION(32, float)

} // namespace zqr::signal
