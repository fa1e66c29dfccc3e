// Triangular solves with a matrix in compressed rows. The right-hand sides turn into the solution in place.
#pragma once

#include "common/division.h"
#include "spblas/csr/rows.h"
#include <limits>

namespace zqr::spblas {

// Where a row has its diagonal, and which entries lie beside it in the triangle that counts. Rows hold what is left of
// the diagonal first. Without a diagonal a unit solve has nothing to skip; others take the entry that stands in its
// place.
struct Split {
    int diagonal, from, to;

    template <class T> ZQR_INLINE Split(const Entries<T>& row, int index, bool lower, bool unit, bool from_end)
    {
        int p = from_end ? row.count - 1 : 0;
        if (from_end) while (p >= 0 && row.columns[p] > index) p--;
        else while (p < row.count && row.columns[p] < index) p++;
        const bool found = p >= 0 && p < row.count, beside = unit && found && row.columns[p] != index;
        const bool skipped = found && !beside;
        diagonal = found ? p : -1;
        from = lower ? 0 : p + skipped;
        to = !lower ? row.count : from_end ? p + !skipped : p;
    }
    // A missing diagonal is a zero.
    template <class T> ZQR_INLINE T divisor(const Entries<T>& row, bool conjugated) const
    {
        const T stored = diagonal < 0 ? T(0) : row.values[diagonal];
        return conjugated ? conj(stored) : stored;
    }
};

// Reciprocals of subnormal numbers may overflow although what they are multiplied with is as small.
template <class T> ZQR_INLINE bool has_reciprocal(T x) { return magnitude(x) >= std::numeric_limits<Real<T>>::min(); }

template <class T> constexpr Order solve_order(Letters l, bool one_vector)
{
    if (l.triangle == 'l' || l.transposes() || l.structure == 'd') return Order::running;
    if (one_vector || l.base == '1' || l.op == 's') return order_of<T>(Order::eights);
    return is_complex<T> ? order_of<T>(Order::whole_eights) : Order::running;
}

template <class Columns, class T> ZQR_INLINE void divide(Columns y, int row, T divisor)
{
    for (int k = 0; k < Columns::width; k++) {
        T& number = y.number(row, k);
        number = fast_quotient(number, divisor);
    }
}

// Solves op(A) x = y for one triangle of A, in the steps `begin` to before `end` of the m that it takes, a row each.
template <Letters kind, Order order, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in numbers only
void solve_rows(int begin, int end, int m, int first_index, const Csr<T>& matrix, Letters l, bool divides, Columns y)
{
    if (begin >= end) return;
    const Csr<T> a = matrix.from_zero();
    constexpr int n = sizeof(y.load(0)) / 16;
    using Row = Numbers<T, n>;
    const bool lower = l.triangle == 'l', unit = l.unit(), downwards = lower != kind.transposes();
    for (int step = begin; step < end; step++) {
        const int i = downwards ? step : m - 1 - step, index = i + first_index;
        const Entries<T> row = a.row(i);
        const Split split(row, index, lower, unit, lower && kind.transposes());
        const T divisor = unit ? T(1) : split.divisor(row, kind.conjugates());
        const T* values = row.values + split.from;
        const int *columns = row.columns + split.from, count = split.to - split.from;
        if constexpr (kind.transposes()) {
            if (!unit) divide(y, index, divisor);
            const Row x = y.load(index);
            for (int p = 0; p < count; p++)
                update(y, columns[p], x, conjugate(y.factor(values + p), kind.conjugates()), true);
        } else {
            const Row sum = add_terms<order, Columns>(count, Row{}, [&](auto at, Row& sum) ZQR_LAMBDA {
                add_product(sum, y, at, columns, conjugate(y.factors(at, values), kind.conjugates()));
            });
            const Row rest = y.load(index) - sum;
            // With several right-hand sides a reciprocal may be cheaper, and callers know its rounding.
            if (!unit && !divides && has_reciprocal(divisor)) {
                y.store(index, rest * all(fast_quotient(T(1), divisor)));
                continue;
            }
            y.store(index, rest);
            if (!unit) divide(y, index, divisor);
        }
    }
}

// y_row = alpha y_row / divisor, where alpha / divisor may overflow. It stands apart: the loop below hardly ever needs
// it and would run out of registers.
template <class Columns, class T> [[gnu::noinline]] void multiply_first(Columns y, int row, T alpha, T divisor)
{
    for (int k = 0; k < Columns::width; k++) y.number(row, k) = alpha * y.number(row, k);
    divide(y, row, divisor);
}

// y_i = alpha / a_ii y_i
template <class T, class Columns>
void solve_diagonal(int begin, int end, int first_index, const Csr<T>& matrix, bool conjugated, T alpha, Columns y)
{
    const Csr<T> a = matrix.from_zero();
    for (int i = begin; i < end; i++) {
        const int index = i + first_index;
        const Entries<T> row = a.row(i);
        const T divisor = Split(row, index, true, false, false).divisor(row, conjugated);
        if (has_reciprocal(divisor)) y.store(index, y.load(index) * all(fast_quotient(alpha, divisor)));
        else multiply_first(y, index, alpha, divisor);
    }
}

template <Letters kind, Order order, class T>
void solve_columns(Letters l, int first_index, int first, int last, int m, const T* alpha, const Csr<T>& a,
                   bool divides, T* c, int ld)
{
    constexpr bool rows = kind.by_rows();
    constexpr int wide = order == Order::running ? 4 : 2, block = rows ? 128 : 8192;
    c -= first_index * (rows ? ld : 1);
    for (int from = 0; from < m; from += block) {
        const int to = m - from < block ? m : from + block;
        over_columns<rows, wide>(first, last, c, ld, c, ld, [&](auto, auto y) {
            if constexpr (kind.structure == 'd') solve_diagonal(from, to, first_index, a, kind.conjugates(), *alpha, y);
            else solve_rows<kind, order>(from, to, m, first_index, a, l, divides, y);
        });
    }
}

template <class T, Letters l>
void csr_svout_seq(const int* m, const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre,
                   T* y)
{
    if (*m < 1) return;
    constexpr Letters kind = Letters{'_', 'f', l.op, l.structure, '_', '_'};
    solve_columns<kind, solve_order<T>(l, true)>(
        l, l.first_index(), 1, 1, *m, alpha, Csr<T>{val, indx, pntrb, pntre}, true, y, 0);
}

template <class T, Letters l>
void csr_smout_par(const int* first, const int* last, const int* m, const int*, const T* alpha, const T* val,
                   const int* indx, const int* pntrb, const int* pntre, T* c, const int* ldc, const int* indxshift)
{
    if (*m < 1) return;
    const int first_index = l.base == '0' ? *indxshift : 1 - *indxshift;
    solve_columns<l.kind(), solve_order<T>(l, false)>(
        l, first_index, *first, *last, *m, alpha, Csr<T>{val, indx, pntrb, pntre}, false, c, *ldc);
}

} // namespace zqr::spblas
