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
template <class Value> struct Factor {
    Value alpha = {};
    bool conjugated = false;
};
template <std::floating_point R> ZQR_INLINE Factor<Pack<R>> in_registers(Factor<R> f) { return {all(f.alpha)}; }
template <class T> ZQR_INLINE Factor<Pack<T>> in_registers(Factor<Pack<T>> f) { return f; }

template <Alpha place, class Value> ZQR_INLINE Value entry(Value a, Factor<Value> f)
{
    if constexpr (place == Alpha::entry) return conj(a, f.conjugated) * f.alpha;
    else return conjugate(a, f.conjugated);
}
template <Alpha place, class Value, class X> ZQR_INLINE X number(X x, Factor<Value> f)
{
    return place == Alpha::vector ? x * f.alpha : x;
}

// sum + a_0 x_0 + ... + a_(n - 1) x_(n - 1) for elements `step` apart and the rows of x from `row` on. For a vector the
// terms may go to as many sums as a register has numbers.
template <Alpha place, bool in_lanes, class T, class Columns, class Row = typename Columns::Row>
ZQR_INLINE Row add_line(Row sum, int n, const T* a, int step, Factor<typename Columns::Value> f, Columns x, int row)
{
    if constexpr (in_lanes) {
        const auto factor = in_registers(f);
        auto sums = lanes<T>(sum);
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            const Pack<T> entries = step == 1 ? at.load(a) : at.load(a, step);
            sums.v[0] += number<place>(at.load(x.p + row), factor) * entry<place>(entries, factor);
        }, sums.v);
        return first_lanes<Row>(sums);
    }
    for (int k = 0; k < n; k++)
        sum += number<place>(x.load(row + k), f) * entry<place>(Columns::factor(a + k * step), f);
    return sum;
}

// The same for the n rows of y from `to` on and a whole block, in which the next element of a column is `down` away and
// that of a row `right`. With `pairs`, even and odd terms are summed apart.
template <Alpha place, bool pairs, class T, class Columns>
ZQR_INLINE void add_lines(int n, const T* s, int down, int right, Factor<typename Columns::Value> f, Columns x,
                          int from, Columns y, int to)
{
    const auto add = [&](auto old, auto alpha, auto term) ZQR_LAMBDA {
        auto sum = place == Alpha::later ? decltype(old){} : old;
        int k = 0;
        if (pairs && n > 1) {
            decltype(old) odd = {};
            for (; k < n - 1; k += 2) sum += term(k), odd += term(k + 1);
            sum += odd;
        }
        for (; k < n; k++) sum += term(k);
        return place == Alpha::later ? old + sum * alpha : sum;
    };
    if constexpr (Columns::width == 1 && !Columns::by_rows) {  // several rows of a vector to a register
        const auto factor = in_registers(f);
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            at.store(y.p + to, add(at.load(y.p + to), factor.alpha, [&](int k) ZQR_LAMBDA {
                const T *a = s + k * right, *b = x.p + from + k;
                const Pack<T> entries = down == 1 ? at.load(a) : at.load(a, down);
                return entry<place>(entries, factor) * number<place>(at.whole ? all(*b) : load1(b), factor);
            }));
        });
    } else {
        for (int r = 0; r < n; r++) {
            y.store(to + r, add(y.load(to + r), f.alpha, [&](int k) ZQR_LAMBDA {
                return x.load(from + k) * entry<place>(Columns::factor(s + r * down + k * right), f);
            }));
        }
    }
}

} // namespace zqr::spblas
