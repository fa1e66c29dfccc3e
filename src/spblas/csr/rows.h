// The row loop of all products with a matrix in compressed rows.
#pragma once

#include "spblas/common/letters.h"
#include "spblas/common/row_sum.h"
#include <climits>

namespace zqr::spblas {

// Some entries of one row
template <class T> struct Entries {
    const T* values;
    const int* columns;
    int count;
};

// Positions count from starts[0], whatever the index base.
template <class T> struct Csr {
    const T* values;
    const int *columns, *starts, *ends;

    // The same with positions that count from 0: to be asked for only if there are rows.
    Csr from_zero() const { return {values - starts[0], columns - starts[0], starts, ends}; }

    ZQR_INLINE Entries<T> row(int i) const
    {
        return {values + starts[i], columns + starts[i], ends[i] - starts[i]};
    }
};

// The entries of a row that count lie in one range of columns.
struct Range {
    unsigned from, span;

    ZQR_INLINE Range(int from, int to) : from(from), span(to - this->from) {}
    ZQR_INLINE bool all() const { return span == UINT_MAX; }
    ZQR_INLINE bool has(int column) const { return column - from <= span; }
};

// Which side of the diagonal counts
struct Part {
    bool below, diagonal, above;

    constexpr Part(Letters l)
        : below(l.structure == 'g' || l.triangle == 'l'), diagonal(l.structure != 'a' && !l.unit()),
          above(l.structure == 'g' || l.triangle == 'u')
    {
    }
    // `i` is the index that the row has as a column.
    ZQR_INLINE Range row(int i) const
    {
        return {below ? INT_MIN : diagonal ? i : i + 1, above ? INT_MAX : diagonal ? i : i - 1};
    }
    ZQR_INLINE Range strict(int i) const { return Part(*this, false).row(i); }

private:
    constexpr Part(Part part, bool on) : below(part.below), diagonal(on), above(part.above) {}
};

// Calls f for each run of entries in the range: once for a sorted row.
template <class T, class F> ZQR_INLINE void runs(const Entries<T>& row, Range range, F f)
{
    for (int from = 0, to; from < row.count; from = to + 1) {
        to = row.count;
        if (!range.all()) {
            while (from < row.count && !range.has(row.columns[from])) from++;
            for (to = from; to < row.count && range.has(row.columns[to]);) to++;
        }
        if (from < to) f(Entries<T>{row.values + from, row.columns + from, to - from});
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

// The old y of an update
template <class T> struct Old {
    enum Kind : char { cleared, kept, scaled } kind;
    Pack<T> beta;

    explicit Old(T beta) : kind(beta == 0 ? cleared : scaled), beta(all(beta)) {}
};

// What one row adds to y. `whole` rows count with all their entries.
template <Uses use, Rounding::Alpha place, Order order, bool whole, class T, class Columns> struct RowProduct {
    using Row = decltype(Columns{}.load(0));
    // One walk serves both uses, unless the sum has an order of its own or whole registers of columns leave no room.
    static constexpr bool sums_apart = use.by_row() && (order != Order::running || whole || (use.both() && Columns::by_rows));

    Columns x, y;
    Pack<T> alpha;
    Old<T> old;
    Rounding::Unit unit;

    // An entry is multiplied by this much of it.
    static ZQR_INLINE Pack<T> factor(Pack<T> value, Uses::Use how, Pack<T> alpha)
    {
        const bool conjugated = how == Uses::conjugated;
        return place == Rounding::entry ? conj(value, conjugated) * alpha : conjugate(value, conjugated);
    }

    ZQR_INLINE Row start(int i) const
    {
        if (place == Rounding::sum) return !whole && unit == Rounding::first ? x.load(i) : Row{};
        return old.kind == Old<T>::cleared ? Row{} : old.kind == Old<T>::kept ? y.load(i) : y.load(i) * old.beta;
    }

    // The terms of neighbouring entries, in their order
    ZQR_INLINE void add(Row& sum, const Entries<T>& e) const
    {
        const auto term = [&](auto at, Row& sum) ZQR_LAMBDA {
            add_product(sum, x, at, e.columns, factor(x.factors(at, e.values), use.row, alpha));
        };
        if constexpr (place == Rounding::entry && order == Order::pairs) {
            // Pairs are summed apart before they join y, which takes the odd one out first.
            const Row pairs = add_terms<order, Columns>(e.count & ~1, Row{}, term);
            if (e.count & 1) term(At<T, false>{e.count - 1}, sum);
            sum = pairs + sum;
        } else sum = add_terms<order, Columns>(e.count, sum, term);
    }

    // Entries one by one
    ZQR_INLINE void walk(Row& sum, const Entries<T>& row, Range range, int i) const
    {
        const Row xi = use.by_column() ? x.load(i) : Row{}, t = place == Rounding::entry ? xi : xi * alpha;
        for (int p = 0; p < row.count; p++) {
            const int j = row.columns[p];
            if (!whole && !range.has(j)) continue;
            const Pack<T> value = x.factor(row.values + p);
            if (use.by_row() && !sums_apart)
                add_product(sum, x, At<T, false>{p}, row.columns, factor(value, use.row, alpha));
            if (use.by_column() && !(use.by_row() && j == i)) update(y, j, t, factor(value, use.column, alpha), use.subtract);
        }
    }

    ZQR_INLINE void finish(int i, Row sum) const
    {
        if (place == Rounding::sum) {
            if (!whole && unit == Rounding::last) sum += x.load(i);
            sum = sum * alpha;
            if (old.kind == Old<T>::kept) sum += y.load(i);
            if (old.kind == Old<T>::scaled) sum += y.load(i) * old.beta;
        }
        y.store(i, sum);
    }
};

// y += alpha op(A) x over the rows from `begin` to before `end`; x and y are addressed by column indices.
template <Uses use, Rounding::Alpha place, Order order, bool whole, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in numbers only
void multiply_rows(int begin, int end, int first_index, const Csr<T>& matrix, Part part, Rounding::Unit unit, T alpha,
                   const Old<T>& old, Columns x, Columns y)
{
    if (begin >= end) return;
    const Csr<T> a = matrix.from_zero();
    const RowProduct<use, place, order, whole, T, Columns> product = {x, y, all(alpha), old, unit};
    for (int i = begin; i < end; i++) {
        const Entries<T> row = a.row(i);
        const int index = i + first_index;
        const Range range = part.row(index);
        auto sum = use.by_row() ? product.start(index) : decltype(product.start(index)){};
        if constexpr (product.sums_apart && whole) product.add(sum, row);
        if constexpr (product.sums_apart && !whole)
            runs(row, range, [&](const Entries<T>& run) ZQR_LAMBDA { product.add(sum, run); });
        if constexpr (use.by_column() || !product.sums_apart) product.walk(sum, row, range, index);
        if constexpr (use.by_row()) product.finish(index, sum);
        if (!whole && unit == Rounding::after) y.store(index, y.load(index) + x.load(index) * product.alpha);
    }
}

} // namespace zqr::spblas
