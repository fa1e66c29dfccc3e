// The row loop of all products with a matrix in compressed rows.
#pragma once

#include "spblas/common/letters.h"
#include "spblas/common/row_sum.h"
#include <climits>
#include <type_traits>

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

// What is left of the old y
template <class T> struct Old {
    enum Kind : char { cleared, kept, scaled } kind;
    Pack<T> beta;

    explicit Old(T beta) : kind(beta == 0 ? cleared : scaled), beta(all(beta)) {}
    template <class Columns> ZQR_INLINE auto row(const Columns& y, int i) const
    {
        return kind == kept ? y.load(i) : y.load(i) * beta;
    }
};

// y_i += alpha (a x_j + ...): the sum joins y when its row is complete.
template <class T, class Columns> struct SumOfRow {
    using Row = decltype(Columns{}.load(0));
    Columns x, y;
    Pack<T> alpha;
    Old<T> old;

    ZQR_INLINE Row start(int i, Rounding::Unit unit) const { return unit == Rounding::first ? x.load(i) : Row{}; }
    template <Order order, class Term> ZQR_INLINE Row add(Row sum, int count, Term term) const
    {
        return add_terms<order, Columns>(count, sum, term);
    }
    ZQR_INLINE void finish(int i, Row sum, Rounding::Unit unit) const
    {
        if (unit == Rounding::last) sum += x.load(i);
        sum = sum * alpha;
        y.store(i, old.kind == Old<T>::cleared ? sum : sum + old.row(y, i));
    }
    // The factors of a term
    ZQR_INLINE Pack<T> entry(Pack<T> a, bool conjugated) const { return conjugate(a, conjugated); }
    ZQR_INLINE Row number(Row x) const { return x * alpha; }
};

// y_i += (alpha a) x_j + ...: the terms are added to y.
template <class T, class Columns> struct RowOfY {
    using Row = decltype(Columns{}.load(0));
    Columns x, y;
    Pack<T> alpha;
    Old<T> old;

    ZQR_INLINE Row start(int i, Rounding::Unit) const { return old.kind == Old<T>::cleared ? Row{} : old.row(y, i); }
    template <Order order, class Term> ZQR_INLINE Row add(Row sum, int count, Term term) const
    {
        if constexpr (order != Order::pairs) return add_terms<order, Columns>(count, sum, term);
        // Pairs are summed apart before they join y, which takes the odd one out first.
        const Row pairs = add_terms<order, Columns>(count & ~1, Row{}, term);
        if (count & 1) term(At<T, false>{count - 1}, sum);
        return pairs + sum;
    }
    ZQR_INLINE void finish(int i, Row sum, Rounding::Unit) const { y.store(i, sum); }
    ZQR_INLINE Pack<T> entry(Pack<T> a, bool conjugated) const { return conj(a, conjugated) * alpha; }
    ZQR_INLINE Row number(Row x) const { return x; }
};

// y += alpha op(A) x over the rows from `begin` to before `end`; x and y are addressed by column indices. `whole` rows
// count with all their entries.
template <Uses use, Rounding::Alpha place, Order order, bool whole, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in numbers only
void multiply_rows(int begin, int end, int first_index, const Csr<T>& matrix, Part part, Rounding::Unit unit, T alpha,
                   const Old<T>& old, Columns x, Columns y)
{
    using Product = std::conditional_t<place == Rounding::sum, SumOfRow<T, Columns>, RowOfY<T, Columns>>;
    using Row = typename Product::Row;
    // One walk serves both uses, unless the sum has an order of its own or whole registers of columns leave no room.
    constexpr bool sums_apart = use.by_row() && (order != Order::running || whole || (use.both() && Columns::by_rows));
    if (begin >= end) return;
    if (whole) unit = Rounding::none;
    const Csr<T> a = matrix.from_zero();
    const Product product = {x, y, all(alpha), old};
    for (int i = begin; i < end; i++) {
        const Entries<T> row = a.row(i);
        const int index = i + first_index;
        const Range range = part.row(index);
        Row sum = use.by_row() ? product.start(index, unit) : Row{};
        if constexpr (sums_apart) {
            const auto add = [&](const Entries<T>& e) ZQR_LAMBDA {
                const auto term = [&](auto at, Row& sum) ZQR_LAMBDA {
                    const Pack<T> entries = product.entry(x.factors(at, e.values), use.row == Uses::conjugated);
                    add_product(sum, x, at, e.columns, entries);
                };
                sum = product.template add<order>(sum, e.count, term);
            };
            whole ? add(row) : runs(row, range, add);
        }
        if constexpr (use.by_column() || !sums_apart) {
            const Row number = use.by_column() ? product.number(x.load(index)) : Row{};
            for (int p = 0; p < row.count; p++) {
                const int j = row.columns[p];
                if (!whole && !range.has(j)) continue;
                const Pack<T> value = x.factor(row.values + p);
                if (use.by_row() && !sums_apart)
                    add_product(sum, x, At<T, false>{p}, row.columns,
                                product.entry(value, use.row == Uses::conjugated));
                if (use.by_column() && !(use.by_row() && j == index))
                    update(y, j, number, product.entry(value, use.column == Uses::conjugated), use.subtract);
            }
        }
        if constexpr (use.by_row()) product.finish(index, sum, unit);
        if (unit == Rounding::after) y.store(index, y.load(index) + x.load(index) * product.alpha);
    }
}

} // namespace zqr::spblas
