// The row loop of all products with a matrix in compressed rows.
#pragma once

#include "spblas/common/letters.h"
#include "spblas/common/row_sum.h"

namespace zqr::spblas {

// Positions count from starts[0], whatever the index base.
template <class T> struct Csr {
    const T* values;
    const int *columns, *starts, *ends;

    // The same with positions that count from 0: to be asked for only if there are rows.
    Csr from_zero() const { return {values - starts[0], columns - starts[0], starts, ends}; }
};

// Which entries of a row count
struct Part {
    bool below, diagonal, above;

    constexpr Part(Letters l)
        : below(l.structure == 'g' || l.triangle == 'l'), diagonal(l.structure != 'a' && !l.unit()),
          above(l.structure == 'g' || l.triangle == 'u')
    {
    }
    constexpr bool all() const { return below && diagonal && above; }

    // `i` is the index that the row has as a column.
    ZQR_INLINE bool has(int column, int i) const { return column < i ? below : column > i ? above : diagonal; }
};

// Calls f for each run of entries that count: once for a sorted row.
template <class F> ZQR_INLINE void runs(const int* columns, int from, int to, Part part, int i, F f)
{
    if (part.all()) return f(from, to);
    for (int end; from < to; from = end + 1) {
        while (from < to && !part.has(columns[from], i)) from++;
        for (end = from; end < to && part.has(columns[end], i);) end++;
        if (from < end) f(from, end);
    }
}

// How a product is rounded. Callers compare results between versions, so each kernel keeps its own way.
struct Rounding {
    // alpha (a x_j + ...) by rows and a (alpha x_i) by columns, or (alpha a) x added to y in both
    enum Alpha : char { sum, entry } alpha;
    Order order;
    // A unit diagonal is the first or the last term of the sum, or alpha x after the row.
    enum Unit : char { none, first, last, after } unit;
};

// How the terms of a row get into y
template <Rounding rounding, class Columns> struct RowOfY {
    using Row = typename Columns::Row;
    using Value = typename Columns::Value;
    static constexpr bool alpha_last = rounding.alpha == Rounding::sum;

    Columns x, y;
    Value alpha, beta;
    enum Old : char { cleared, kept, scaled } old;

    ZQR_INLINE Row old_row(int i) const
    {
        return Row::each([&](int k) ZQR_LAMBDA {
            const Value number = y.load(i, k);
            if (old == kept) return number;
            return (is_complex<typename Columns::Number> ? held(number) : number) * beta;
        });
    }
    // The terms begin with nothing if alpha is still to come, else with the old row.
    ZQR_INLINE Row start(int i) const
    {
        if (alpha_last) return rounding.unit == Rounding::first ? x.load(i) : Row{};
        return old == cleared ? Row{} : old_row(i);
    }
    template <class Term> ZQR_INLINE Row add(Row sum, int from, int to, Term term) const
    {
        if constexpr (alpha_last || rounding.order != Order::pairs)
            return add_terms<rounding.order, Columns>(from, to, sum, term);
        // Pairs are summed apart before they join y, which takes the odd one out first.
        const int odd = (to - from) & 1;
        const Row pairs = add_terms<rounding.order, Columns>(from, to - odd, Row{}, term);
        if (odd) term(At<typename Columns::Number, false>{to - 1}, sum);
        return pairs + sum;
    }
    ZQR_INLINE void finish(int i, Row sum) const
    {
        if (alpha_last) {
            if (rounding.unit == Rounding::last) sum += x.load(i);
            sum = sum * alpha;
            if (old != cleared) sum += old_row(i);
        }
        y.store(i, sum);
    }
    // The factors of a term
    template <class Entry> ZQR_INLINE Entry entry(Entry a, bool conjugated) const
    {
        if constexpr (alpha_last) return conjugate(a, conjugated);
        else return conj(a, conjugated) * alpha;
    }
    ZQR_INLINE Row number(Row x) const { return alpha_last ? x * alpha : x; }
};

// y = alpha op(A) x + beta y over the rows from `begin` to before `end`; x and y are addressed by column indices. If
// entries add to other rows than their own, y has got its beta before.
template <Uses use, Part part, Rounding rounding, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in the index base only
void multiply_rows(int begin, int end, int first_index, const Csr<T>& matrix, T alpha, T beta, Columns x, Columns y)
{
    using Output = RowOfY<rounding, Columns>;
    using Row = typename Columns::Row;
    // One walk serves both uses, unless the sum has an order of its own or four registers of columns leave no room.
    constexpr bool sums_apart = use.by_row() && (rounding.order != Order::running || (use.both() && sizeof(Row) > 32));
    if (begin >= end) return;
    const Csr<T> a = matrix.from_zero();
    const auto old = use.by_column() ? Output::kept : beta == 0 ? Output::cleared : Output::scaled;
    const Output out = {x, y, x.factor(&alpha), x.factor(&beta), old};
    for (int i = begin; i < end; i++) {
        const int from = a.starts[i], to = a.ends[i], index = i + first_index;
        Row sum = use.by_row() ? out.start(index) : Row{};
        const auto term = [&](auto at, auto& sum) ZQR_LAMBDA {
            add_product(sum, x, at, a.columns, out.entry(factors<Columns>(at, a.values), use.row == Uses::conjugated));
        };
        if constexpr (sums_apart)
            runs(a.columns, from, to, part, index,
                 [&](int from, int to) ZQR_LAMBDA { sum = out.add(sum, from, to, term); });
        if constexpr (use.by_column() || !sums_apart) {
            const Row number = use.by_column() ? out.number(x.load(index)) : Row{};
            for (int p = from; p < to; p++) {
                const int j = a.columns[p];
                if (!part.has(j, index)) continue;
                if (use.by_row() && !sums_apart) term(At<T, false>{p}, sum);
                if (use.by_column() && !(use.by_row() && j == index))
                    update(y, j, number, out.entry(x.factor(a.values + p), use.column == Uses::conjugated),
                           use.subtract);
            }
        }
        if constexpr (use.by_row()) out.finish(index, sum);
        if (rounding.unit == Rounding::after) y.store(index, y.load(index) + x.load(index) * out.alpha);
    }
}

} // namespace zqr::spblas
