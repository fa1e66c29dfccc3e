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
        for (int k = starts[i] - starts[0]; k < ends[i] - starts[0]; k++) use(columns[k] - base, values + k * size * size);
    }
};

// Calls f with the size as a constant if it is one of these, else with 0.
template <int... sizes, class F> ZQR_INLINE void with_size(int size, F f)
{
    if (!((size == sizes && (f(std::integral_constant<int, sizes>{}), true)) || ...)) f(std::integral_constant<int, 0>{});
}

// What alpha multiplies in a sum of products a x: nothing yet, each a, or each x
enum class Alpha : char { later, entry, vector };

// sum + a_0 x_0 + ... + a_(n - 1) x_(n - 1) for elements `step` apart and the rows of x from `row` on. For a vector the
// terms may go to as many sums as a register has numbers.
template <Alpha place, bool lanes, class T, class Columns, class Sum>
ZQR_INLINE Sum add_line(Sum sum, int n, const T* a, int step, bool conjugated, Pack<T> alpha, Columns x, int row)
{
    const auto product = [&](auto xs, Pack<T> entry) ZQR_LAMBDA {
        if constexpr (place == Alpha::entry) return xs * (conj(entry, conjugated) * alpha);
        else if constexpr (place == Alpha::vector) return (xs * alpha) * conjugate(entry, conjugated);
        else return xs * conjugate(entry, conjugated);
    };
    if constexpr (lanes) {
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            sum += product(Sum{{at.load(x.p + row)}}, step == 1 ? at.load(a) : at.load(a, step));
        }, sum.v);
    } else {
        for (int k = 0; k < n; k++) sum += product(x.load(row + k), Columns::factor(a + k * step));
    }
    return sum;
}

} // namespace zqr::spblas
