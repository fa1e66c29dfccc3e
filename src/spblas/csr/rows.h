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

    ZQR_INLINE Entries<T> row(int i) const
    {
        const int from = starts[i] - starts[0];
        return {values + from, columns + from, ends[i] - starts[i]};
    }
};

// The entries of a row that count lie in one range of columns.
struct Range {
    int from, to;

    ZQR_INLINE bool all() const { return from == INT_MIN && to == INT_MAX; }
    ZQR_INLINE bool has(int column) const { return column >= from && column <= to; }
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
    // `sum`: alpha (a x + ...); `entry`: y + (alpha a) x + ..., in each column too; `vector`: a (alpha x)
    enum Alpha : char { sum, entry } alpha;
    Order order;
    // Where a unit diagonal comes in: as the first or the last term of the sum, or as alpha x after the row
    enum Unit : char { none, first, last, after } unit;
};

// The old y of an update
template <class T> struct Old {
    enum Kind : char { cleared, kept, scaled } kind;
    Pack<T> beta;
};

// y += alpha op(A) x over the rows from `begin` to before `end`; x and y are addressed by column indices.
template <Uses use, Rounding::Alpha place, Order order, class T, class Columns>
void multiply_rows(int begin, int end, int first_index, const Csr<T>& a, Part part, Rounding::Unit unit, T scale, Old<T> old,
                   Columns x, Columns y)
{
    constexpr int n = sizeof(x.load(0)) / 16;
    using Row = Numbers<T, n>;
    const Pack<T> alpha = all(scale);
    const auto factor = [&](Pack<T> value, Uses::Use how) ZQR_LAMBDA {
        const bool conjugated = how == Uses::conjugated;
        return place == Rounding::entry ? conj(value, conjugated) * alpha : conjugate(value, conjugated);
    };
    for (int i = begin; i < end; i++) {
        const Entries<T> row = a.row(i);
        const int index = i + first_index;
        if constexpr (use.row != Uses::none) {
            const auto add = [&](Row& sum) ZQR_LAMBDA {
                runs(row, part.row(index), [&](const Entries<T>& e) ZQR_LAMBDA {
                    const auto term = [&](auto at) ZQR_LAMBDA {
                        return x.load(at, e.columns) * factor(x.factors(at, e.values), use.row);
                    };
                    // Pairs are summed apart before they join y, which takes the odd one out first.
                    if constexpr (place == Rounding::entry && order == Order::pairs && sizeof(T) == 8) {
                        const Row pairs = add_terms<order, Columns>(e.count & ~1, Row{}, term);
                        if (e.count & 1) sum += term(At<T, false>{e.count - 1});
                        sum = pairs + sum;
                    } else sum = add_terms<order, Columns>(e.count, sum, term);
                });
            };
            Row sum = {};
            if constexpr (place == Rounding::entry) {
                if (old.kind != Old<T>::cleared) sum = y.load(index);
                if (old.kind == Old<T>::scaled) sum = sum * old.beta;
                add(sum);
            } else {
                if (unit == Rounding::first) sum = x.load(index);
                add(sum);
                if (unit == Rounding::last) sum += x.load(index);
                sum = sum * alpha;
                if (old.kind == Old<T>::kept) sum += y.load(index);
                if (old.kind == Old<T>::scaled) sum += y.load(index) * old.beta;
            }
            y.store(index, sum);
        }
        if constexpr (use.column != Uses::none) {
            const Row xi = x.load(index), t = place == Rounding::entry ? xi : xi * alpha;
            runs(row, use.both() ? part.strict(index) : part.row(index), [&](const Entries<T>& e) ZQR_LAMBDA {
                for (int p = 0; p < e.count; p++) {
                    const Row more = t * factor(x.factor(e.values + p), use.column);
                    const int j = e.columns[p];
                    y.store(j, use.subtract ? y.load(j) - more : y.load(j) + more);
                }
            });
        }
        if (unit == Rounding::after) y.store(index, y.load(index) + x.load(index) * alpha);
    }
}

} // namespace zqr::spblas
