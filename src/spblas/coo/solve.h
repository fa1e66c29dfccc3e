// Triangular solves with a matrix of single entries: the triangle is brought into rows first.
#pragma once

#include "common/memory.h"
#include "spblas/coo/products.h"
#include "spblas/csr/solve.h"

namespace zqr::spblas {

// Lists the entries beside the diagonal of one triangle by rows: `order` holds their positions, counted from 1, and `counts`
// grows by their number in each row. `diagonals` gets the last position of each stored diagonal, if it is asked for.
template <bool lower, int base>
void list_triangle(int m, const int* rows, const int* columns, int nnz, int* diagonals, int* counts, int* total, int* order,
                   int* failed)
{
    *total = 0;
    const Work<int> next(m);
    if (!next) {
        *failed = 1;
        return;
    }
    const auto counts_in = [=](int p) { return lower ? rows[p] > columns[p] : rows[p] < columns[p]; };
    for (int p = 0; p < nnz; p++) {
        if (counts_in(p)) counts[rows[p] - base]++, ++*total;
        else if (diagonals && rows[p] == columns[p]) diagonals[rows[p] - base] = p + 1;
    }
    for (int i = 0, sum = 0; i < m; i++) {
        next[i] = sum;
        sum += counts[i];
    }
    for (int p = 0; p < nnz; p++)
        if (counts_in(p)) order[next[rows[p] - base]++] = p + 1;
}

// Without memory: looks through all entries for each row.
template <bool conjugated, class T>
void solve_by_search(Letters l, int first, int last, int m, const Coo<T>& a, T* c, int row_step, int column_step)
{
    const bool lower = l.triangle == 'l';
    for (int j = first - 1; j < last; j++) {
        T* y = c + j * column_step;
        for (int step = 0; step < m; step++) {
            const int i = lower ? step : m - 1 - step, index = i + l.first_index();
            T sum(0), divisor(0);
            for (int p = 0; p < a.count; p++) {
                if (a.rows[p] != index) continue;
                const T value = conjugated ? conj(a.values[p]) : a.values[p];
                const int column = a.columns[p];
                if (column == index) divisor = value;
                else if ((column < index) == lower) sum += value * y[(column - l.first_index()) * row_step];
            }
            T& number = y[i * row_step];
            number = l.unit() ? number - sum : fast_quotient(T(number - sum), divisor);
        }
    }
}

template <Letters kind, class T>
void solve_entries(Letters l, int first, int last, int m, const Coo<T>& a, T* c, int ld)
{
    constexpr bool rows = kind.by_rows();
    if (last < first || m < 1) return;
    const bool lower = l.triangle == 'l', unit = l.unit();
    const uint64_t size = (uint64_t)a.count + m;
    const Work<int> order(a.count), counts(m), diagonals(m), starts(m + 1ull), columns(size);
    const Work<T> values(size);
    int total, failed = !(order && counts && diagonals && starts && columns && values);
    if (!failed) {
        std::fill_n((int*)counts, m, 0);
        std::fill_n((int*)diagonals, m, 0);
        const auto list = lower ? l.base == '0' ? list_triangle<true, 0> : list_triangle<true, 1>
                                : l.base == '0' ? list_triangle<false, 0> : list_triangle<false, 1>;
        list(m, a.rows, a.columns, a.count, diagonals, counts, &total, order, &failed);
    }
    if (failed) return solve_by_search<kind.conjugates()>(l, first, last, m, a, c, rows ? ld : 1, rows ? 1 : ld);

    // Rows above the diagonal are summed from their last entry on, and begin with the diagonal.
    int at = 0, p = 0;
    const auto add_diagonal = [&](int i) {
        if (unit) return;
        columns[at] = i + l.first_index();
        values[at++] = diagonals[i] ? a.values[diagonals[i] - 1] : T(0);
    };
    for (int i = 0; i < m; i++) {
        starts[i] = at;
        if (!lower) add_diagonal(i);
        for (int k = 0; k < counts[i]; k++) {
            const int entry = order[lower ? p + k : p + counts[i] - 1 - k] - 1;
            columns[at] = a.columns[entry];
            values[at++] = a.values[entry];
        }
        p += counts[i];
        if (lower) add_diagonal(i);
    }
    starts[m] = at;
    solve_columns<kind, Order::running>(l, l.first_index(), first, last, m, (const T*)nullptr,
                                        Csr<T>{values, columns, starts, starts + 1}, true, c, ld);
}

// Divides by each stored diagonal in turn.
template <bool conjugated, class T>
void divide_by_diagonals(int first_index, int first, int last, const Coo<T>& a, T* c, int row_step, int column_step)
{
    for (int p = 0; p < a.count; p++) {
        if (a.rows[p] != a.columns[p]) continue;
        const T divisor = conjugated ? conj(a.values[p]) : a.values[p];
        for (int j = first - 1; j < last; j++) {
            T& number = c[(a.rows[p] - first_index) * row_step + j * column_step];
            number = fast_quotient(number, divisor);
        }
    }
}

template <class T, Letters l>
void coo_smout_par(const int* first, const int* last, const int* m, const int*, const T*, const T* val, const int* rowind,
                   const int* colind, const int* nnz, T* b, const int* ldb)
{
    constexpr bool rows = l.by_rows();
    const Coo<T> a = {val, rowind, colind, *nnz};
    if constexpr (l.structure == 'd')
        divide_by_diagonals<l.conjugates()>(l.first_index(), *first, *last, a, b, rows ? *ldb : 1, rows ? 1 : *ldb);
    else solve_entries<l.kind()>(l, *first, *last, *m, a, b, *ldb);
}

template <class T, Letters l>
void coo_svout_seq(const int* m, const int*, const T*, const T* val, const int* rowind, const int* colind, const int* nnz,
                   const T*, T* y)
{
    constexpr Letters by_columns = {l.base, 'f', l.op, l.structure, l.triangle, l.diagonal};
    const int one = 1, none = 0;
    coo_smout_par<T, by_columns>(&one, &one, m, nullptr, nullptr, val, rowind, colind, nnz, y, &none);
}

} // namespace zqr::spblas
