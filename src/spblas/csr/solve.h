// Triangular solves with a matrix in compressed rows. The right-hand sides turn into the solution in place.
#pragma once

#include "common/division.h"
#include "spblas/csr/rows.h"
#include <limits>

namespace zqr::spblas {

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
    if constexpr (!is_complex<T>) y.store(row, y.load(row) / divisor);
    else {
        for (int k = 0; k < Columns::width; k++) {
            T& number = y.number(row, k);
            number = fast_quotient(number, divisor);
        }
    }
}

// Solves op(A) x = y for one triangle of A, in the steps `begin` to before `end` of the m that it takes, a row each.
// Rows hold what is left of the diagonal first. Without a diagonal a unit solve has nothing to skip; others take the
// entry that stands in its place, or a zero.
template <Letters l, Order order, bool divides, class T, class Columns>
__attribute__((noinline, noclone))  // shared by kernels that differ in the index base only
void solve_rows(int begin, int end, int m, int first_index, const Csr<T>& matrix, Columns y)
{
    using Row = typename Columns::Row;
    constexpr bool lower = l.triangle == 'l', transposed = l.transposes(), unit = l.unit();
    if (begin >= end) return;
    const Csr<T> a = matrix.from_zero();
    for (int step = begin; step < end; step++) {
        const int i = lower != transposed ? step : m - 1 - step, index = i + first_index;
        const int from = a.starts[i], to = a.ends[i];
        const auto term = [&](auto at, auto& sum) ZQR_LAMBDA {
            add_product(sum, y, at, a.columns, conjugate(factors<Columns>(at, a.values), l.conjugates()));
        };
        Row sum = {};
        int p;  // where the diagonal is, or would be
        if constexpr (lower && transposed) {
            for (p = to - 1; p >= from && a.columns[p] > index;) p--;
        } else {
            for (p = from; p < to && a.columns[p] < index; p++) {
                if constexpr (lower) term(At<T, false>{p}, sum);
            }
        }
        const bool found = p >= from && p < to, skipped = found && (!unit || a.columns[p] == index);
        const T stored = unit ? T(1) : found ? a.values[p] : T(0), divisor = l.conjugates() ? conj(stored) : stored;

        if constexpr (transposed) {
            if (!unit) divide(y, index, divisor);
            const Row x = y.load(index);
            for (int q = lower ? from : p + skipped, end = lower ? p + !skipped : to; q < end; q++)
                update(y, a.columns[q], x, conjugate(y.factor(a.values + q), l.conjugates()), true);
        } else {
            if constexpr (!lower) sum = add_terms<order, Columns>(p + skipped, to, sum, term);
            const Row rest = y.load(index) - sum;
            // With several right-hand sides a reciprocal may be cheaper, and callers know its rounding.
            if (!unit && !divides && has_reciprocal(divisor)) {
                const T reciprocal = fast_quotient(T(1), divisor);
                y.store(index, rest * y.factor(&reciprocal));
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
        int p = a.starts[i];
        while (p < a.ends[i] && a.columns[p] < index) p++;
        const T stored = p < a.ends[i] ? a.values[p] : T(0), divisor = conjugated ? conj(stored) : stored;
        if (has_reciprocal(divisor)) {
            const T factor = fast_quotient(alpha, divisor);
            y.store(index, y.load(index) * y.factor(&factor));
        } else multiply_first(y, index, alpha, divisor);
    }
}

template <Letters l, Order order, bool divides, class T>
void solve_columns(int first_index, int first, int last, int m, const T* alpha, const Csr<T>& a, T* c, int ld)
{
    constexpr bool rows = l.by_rows();
    constexpr int wide = order == Order::running ? 4 : 2, block = rows ? 128 : 8192;
    c -= first_index * (rows ? ld : 1);
    for (int from = 0; from < m; from += block) {
        const int to = m - from < block ? m : from + block;
        over_columns<rows, wide>(first, last, c, ld, c, ld, [&](auto, auto y) {
            if constexpr (l.structure == 'd') solve_diagonal(from, to, first_index, a, l.conjugates(), *alpha, y);
            else solve_rows<l, order, divides>(from, to, m, first_index, a, y);
        });
    }
}

template <class T, Letters l>
void csr_svout_seq(const int* m, const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre,
                   T* y)
{
    if (*m < 1) return;
    constexpr Letters by_columns = {'_', 'f', l.op, l.structure, l.triangle, l.diagonal};
    solve_columns<by_columns, solve_order<T>(l, true), true>(l.first_index(), 1, 1, *m, alpha,
                                                             Csr<T>{val, indx, pntrb, pntre}, y, 0);
}

template <class T, Letters l>
void csr_smout_par(const int* first, const int* last, const int* m, const int*, const T* alpha, const T* val,
                   const int* indx, const int* pntrb, const int* pntre, T* c, const int* ldc, const int* indxshift)
{
    if (*m < 1) return;
    const int first_index = l.base == '0' ? *indxshift : 1 - *indxshift;
    solve_columns<l.any_base(), solve_order<T>(l, false), false>(first_index, *first, *last, *m, alpha,
                                                                 Csr<T>{val, indx, pntrb, pntre}, c, *ldc);
}

} // namespace zqr::spblas
