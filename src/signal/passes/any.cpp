// The passes for factors without a butterfly, and what turns blocked results into ordinary complex numbers.
#include "signal/dft/kernels.h"
#include "signal/gen/arrays.h"
#include "signal/kernels/direct.h"

namespace zqr::signal {

namespace {

// Of columns one by one, and of a block of them.
template <class T> constexpr Terms column_terms = sizeof(T) == 8 ? Terms::in_order : Terms::by_parity;
template <class T> constexpr Terms block_terms = sizeof(T) == 8 ? Terms::centre_last : Terms::in_order;

// The p terms of column j lie count * stride apart: with count 3 and stride 2, column 1 reads
// places 2, 8, 14 and so on. Its results go to p successive places, and work then moves on by p,
// so the transforms lie end to end in column order.
template <int sign, class Source, class T>
ZQR_INLINE void transform_columns(Source x, int stride, Cx<T>* work, int p, int count, const T* direct, T* scratch)
{
    for (int j = 0; j < count; j++, work += p) {
        const auto load = [&](int q) ZQR_LAMBDA { return x.load1((j + q * count) * stride); };
        const auto store = [&](int k, Pack<Cx<T>> z) ZQR_LAMBDA { store1(work + k, z); };
        direct_dft<sign, column_terms<T>>(p, load, store, direct, scratch);
    }
}
template <int sign, class T>
void any_pass(const Cx<T>* x, int stride, Cx<T>* work, int p, int count, const T* direct, T* scratch)
{
    transform_columns<sign>(Interleaved{x}, stride, work, p, count, direct, scratch);
}
template <int sign, class T>
void any_pass(const T* re, const T* im, int stride, Cx<T>* work, int p, int count, const T* direct, T* scratch)
{
    transform_columns<sign>(TwoArrays{re, im}, stride, work, p, count, direct, scratch);
}

// The twiddles of all rows stand together, row 0 included.
template <int sign, class Sink, class T>
ZQR_INLINE void twiddle_block(const Cx<T>* work, Sink y, int f, int m, const T* direct, const Cx<T>* twiddles,
                              T* scratch)
{
    const Blocked x{work}, w{twiddles};
    // The width decides for the whole call: with blocks of 4, m = 8 takes two blocks, but m = 6
    // goes column by column to the end. The two ways index the table differently, so the twiddles
    // must be laid out for the same m.
    if (m % block<T> == 0) {
        using Y = Split<Vector<T>>;
        for (int j = 0; j < m; j += block<T>) {
            const auto load = [&](int q) ZQR_LAMBDA {
                const Y z = x.load_block(q * m + j);
                // Each block of columns has f blocks in the table, one a row: with blocks of 4 and
                // f = 17, row 2 of the columns from 4 on starts at 4 * 17 + 2 * 4 = 76. Column 0
                // is multiplied along with its neighbours, so its entries have to be 1.
                return q ? rotated<sign>(z, w.load_block(j * f + q * block<T>)) : z;
            };
            const auto store = [&](int k, Y z) ZQR_LAMBDA { y.store_block(k * m + j, z); };
            direct_dft<sign, block_terms<T>>(f, load, store, direct, scratch);
        }
    } else
        for (int j = 0; j < m; j++) {
            const auto load = [&](int q) ZQR_LAMBDA {
                const Pack<Cx<T>> z = x.load1(q * m + j);
                // Here the f twiddles of a column are neighbours: row 2 of column 3 takes entry 3
                // * 17 + 2 = 53 for f = 17.
                return q && j ? rotated<sign>(z, w.load1(j * f + q)) : z;
            };
            const auto store = [&](int k, Pack<Cx<T>> z) ZQR_LAMBDA { y.store1(k * m + j, z); };
            direct_dft<sign, column_terms<T>>(f, load, store, direct, scratch);
        }
}
template <int sign, class T>
void any_pass(const Cx<T>* x, Cx<T>* y, int f, int m, const T* direct, const Cx<T>* twiddles, T* scratch)
{
    twiddle_block<sign>(x, Blocked{y}, f, m, direct, twiddles, scratch);
}
template <int sign, class T>
void any_pass(const Cx<T>* work, T* re, T* im, int f, int m, const T* direct, const Cx<T>* twiddles, T* scratch)
{
    twiddle_block<sign>(work, TwoArrays{re, im}, f, m, direct, twiddles, scratch);
}

// Works in place, since a block is loaded whole before it is stored over itself. The last step
// handles a full block too, so n has to be a multiple of the block.
template <class T> void unblock(Cx<T>* x, int n)
{
    for (int i = 0; i < n; i += block<T>) Interleaved{x}.store_block(i, Blocked{x}.load_block(i));
}

} // namespace

// The cast to the pointer type picks one of the four overloads and fixes T.
#define ZQR_ANY_EXPORT(sign, n, Kind, T, name) ZQR_EXPORT_AS(name, *static_cast<Kind<T>>(any_pass<sign>))
ZQR_ANY_PASSES(ZQR_ANY_EXPORT, Fwd, forward, double, 64fc, 64f)
ZQR_ANY_PASSES(ZQR_ANY_EXPORT, Inv, inverse, double, 64fc, 64f)
ZQR_ANY_PASSES(ZQR_ANY_EXPORT, Fwd, forward, float, 32fc, 32f)
ZQR_ANY_PASSES(ZQR_ANY_EXPORT, Inv, inverse, float, 32fc, 32f)
ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftReord_32fc, unblock<float>)
ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftReord_64fc, unblock<double>)

} // namespace zqr::signal
