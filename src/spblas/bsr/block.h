// Block sparse rows: the blocks of a matrix, and sums of their elements times numbers of a dense matrix.
#pragma once

#include "spblas/common/columns.h"

namespace zqr::spblas {

// `rows` rows of blocks with `size` rows and columns each. Positions count from starts[0].
template <class T> struct Blocks {
    int rows, size;
    const T* values;
    const int *columns, *starts, *ends;
    int base;         // the index of the first column of blocks
    bool by_columns;  // how the elements of a block lie

    // Calls use(j, block) for the blocks of row i, as they are stored.
    template <class Use> ZQR_INLINE void each(int i, Use use) const
    {
        for (int k = starts[i] - starts[0]; k < ends[i] - starts[0]; k++)
            use(columns[k] - base, values + k * size * size);
    }
};

// Calls f with the size as a constant if it is one of these, else with 0.
template <int... sizes, class F> ZQR_INLINE void with_size(int size, F f)
{
    if (!((size == sizes && (f(std::integral_constant<int, sizes>{}), true)) || ...))
        f(std::integral_constant<int, 0>{});
}

// What alpha multiplies in a sum of products a x: nothing yet, each a, or each x
enum class Alpha : char { later, entry, vector };

// The factor of the elements of a block, which may be conjugated
template <class T> struct Factor {
    Pack<T> alpha = {};
    bool conjugated = false;
};

template <Alpha place, class T> ZQR_INLINE Pack<T> entry(Pack<T> a, Factor<T> f)
{
    return place == Alpha::entry ? conj(a, f.conjugated) * f.alpha : conjugate(a, f.conjugated);
}
template <Alpha place, class T, class X> ZQR_INLINE X number(X x, Factor<T> f)
{
    return place == Alpha::vector ? x * f.alpha : x;
}

// sum + a_0 x_0 + ... + a_(n - 1) x_(n - 1) for elements `step` apart and the rows of x from `row` on. For a vector the
// terms may go to as many sums as a register has numbers.
template <Alpha place, bool lanes, class T, class Columns, class Sum>
ZQR_INLINE Sum add_line(Sum sum, int n, const T* a, int step, Factor<T> f, Columns x, int row)
{
    if constexpr (lanes) {
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            const Pack<T> entries = step == 1 ? at.load(a) : at.load(a, step);
            sum += number<place>(Sum{{at.load(x.p + row)}}, f) * entry<place>(entries, f);
        }, sum.v);
    } else {
        for (int k = 0; k < n; k++)
            sum += number<place>(x.load(row + k), f) * entry<place>(Columns::factor(a + k * step), f);
    }
    return sum;
}

// The same for the n rows of y from `to` on and a whole block, in which the next element of a column is `down` away and
// that of a row `right`. With `pairs`, even and odd terms are summed apart.
template <Alpha place, bool pairs, class T, class Columns>
ZQR_INLINE void add_lines(int n, const T* s, int down, int right, Factor<T> f, Columns x, int from, Columns y, int to)
{
    const auto add = [&](auto old, auto term) ZQR_LAMBDA {
        auto sum = place == Alpha::later ? decltype(old){} : old;
        int k = 0;
        if (pairs && n > 1) {
            decltype(old) odd = {};
            for (; k < n - 1; k += 2) sum += term(k), odd += term(k + 1);
            sum += odd;
        }
        for (; k < n; k++) sum += term(k);
        return place == Alpha::later ? old + sum * f.alpha : sum;
    };
    if constexpr (Columns::width == 1 && !Columns::by_rows) {  // several rows of a vector to a register
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            at.store(y.p + to, add(at.load(y.p + to), [&](int k) ZQR_LAMBDA {
                const T *a = s + k * right, *b = x.p + from + k;
                const Pack<T> entries = down == 1 ? at.load(a) : at.load(a, down);
                return entry<place>(entries, f) * number<place>(at.whole ? all(*b) : load1(b), f);
            }));
        });
    } else {
        for (int r = 0; r < n; r++) {
            y.store(to + r, add(y.load(to + r), [&](int k) ZQR_LAMBDA {
                return x.load(from + k) * entry<place>(Columns::factor(s + r * down + k * right), f);
            }));
        }
    }
}

} // namespace zqr::spblas
