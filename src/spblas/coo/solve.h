// Triangular solves with a matrix of single entries: the triangle is brought into rows first.
#pragma once

#include "common/memory.h"
#include "spblas/convert/lines.h"
#include "spblas/coo/products.h"
#include "spblas/csr/solve.h"

namespace zqr::spblas {

// Without memory: looks through all entries for each row.
template <Letters l, class T>
void solve_by_search(int base, int first, int last, int m, const Coo<T>& a, T* c, int row_step, int column_step)
{
    constexpr bool lower = l.triangle == 'l';
    for (int j = first - 1; j < last; j++) {
        T* y = c + j * column_step;
        // A lower triangle is solved from the first row down, an upper one from the last row up,
        // so that y already holds the solved numbers a row refers to.
        for (int step = 0; step < m; step++) {
            const int i = lower ? step : m - 1 - step, index = i + base;
            // The divisor stays zero if no diagonal is stored. Of repeated diagonals the last one
            // counts, while repeated entries beside it add up; fill_rows keeps to the same rules.
            T sum(0), divisor(0);
            for (int p = 0; p < a.count; p++) {
                if (a.rows[p] != index) continue;
                const T value = l.conjugates() ? conj(a.values[p]) : a.values[p];
                const int column = a.columns[p];
                if (column == index) divisor = value;
                else if ((column < index) == lower) sum += value * y[(column - base) * row_step];
            }
            T& number = y[i * row_step];
            number = l.unit() ? number - sum : fast_quotient(T(number - sum), divisor);
        }
    }
}

// Fills the rows of a triangle. Unless the diagonal is all ones, each has one, which is zero if it is not stored. Rows
// above the diagonal begin with it, and are summed from their last entry on.
template <class T>
[[gnu::noinline]] void fill_rows(bool lower, bool unit, int base, int m, const Coo<T>& a, int* starts, int* columns,
                                 T* values)
{
    const auto each_diagonal = [=](auto f) {
        for (int i = 0; i < m && !unit; i++) f(i, i + base, T(0));
    };
    const auto each = [=](auto f) {
        // The place of the diagonals in the walk decides their place in the row: first for an
        // upper triangle, last for a lower one.
        if (!lower) each_diagonal(f);
        for (int k = 0; k < a.count; k++) {
            // Upper triangles are walked from the back, so a row ends with the entry that was
            // stored first.
            const int p = lower ? k : a.count - 1 - k, i = a.rows[p], j = a.columns[p];
            if (lower ? j < i : j > i) f(i - base, j, a.values[p]);
        }
        if (lower) each_diagonal(f);
    };
    // The walk runs twice, to count and to place, and must give the same entries both times. For a
    // lower triangle of two rows with base 1 and the single entry (2, 1), starts becomes 0, 1, 3
    // and columns 1, 1, 2: positions count from 0, columns keep their base.
    group_lines(m, starts, 0, each, [&](int at, int column, T value) {
        columns[at] = column;
        values[at] = value;
    });
    // The diagonal slots exist by now, so stored values replace their zeros. In the example above,
    // row 2 has its slot at 3 - 1 = 2.
    for (int p = 0; p < a.count && !unit; p++) {
        const int i = a.rows[p] - base;
        if (a.rows[p] == a.columns[p]) values[lower ? starts[i + 1] - 1 : starts[i]] = a.values[p];
    }
}

template <Letters l, class T> void solve_entries(int base, int first, int last, int m, const Coo<T>& a, T* c, int ld)
{
    constexpr bool rows = l.by_rows();
    if (last < first || m < 1) return;
    // Enough for all entries and one added diagonal per row. The sum is formed in 64 bits, as two
    // int sizes could overflow.
    const uint64_t size = (uint64_t)a.count + m;
    const Work<int> starts(m + 1ull), columns(size);
    const Work<T> values(size);
    // One refused block is enough to fall back on the search, which needs no memory but reads all
    // entries m times per column.
    if (!(starts && columns && values))
        return solve_by_search<l>(base, first, last, m, a, c, rows ? ld : 1, rows ? 1 : ld);
    fill_rows<T>(l.triangle == 'l', l.unit(), base, m, a, starts, columns, values);
    // Rows lie next to each other, so each one ends where the next starts and starts + 1 serves as
    // the ends.
    solve_columns<l, Order::running, true>(base, first, last, m, (const T*)nullptr,
                                           Csr<T>{values, columns, starts, starts + 1}, c, ld);
}

// Divides by each stored diagonal in turn.
template <bool conjugated, class T>
void divide_by_diagonals(int first_index, int first, int last, const Coo<T>& a, T* c, int row_step, int column_step)
{
    for (int p = 0; p < a.count; p++) {
        // Repeated diagonals all divide: 2 and 4 in the same place divide by 8. Rows without one
        // keep their numbers.
        if (a.rows[p] != a.columns[p]) continue;
        const T divisor = conjugated ? conj(a.values[p]) : a.values[p];
        for (int j = first - 1; j < last; j++) {
            T& number = c[(a.rows[p] - first_index) * row_step + j * column_step];
            number = fast_quotient(number, divisor);
        }
    }
}

template <class T, Letters l>
void coo_smout_par(const int* first, const int* last, const int* m, const int*, const T*, const T* val,
                   const int* rowind, const int* colind, const int* nnz, T* b, const int* ldb)
{
    constexpr bool rows = l.by_rows();
    const Coo<T> a = {val, rowind, colind, *nnz};
    if constexpr (l.structure == 'd')
        divide_by_diagonals<l.conjugates()>(l.first_index(), *first, *last, a, b, rows ? *ldb : 1, rows ? 1 : *ldb);
    else solve_entries<l.any_base()>(l.first_index(), *first, *last, *m, a, b, *ldb);
}

template <class T, Letters l>
void coo_svout_seq(const int* m, const int*, const T*, const T* val, const int* rowind, const int* colind,
                   const int* nnz, const T*, T* y)
{
    // A vector is solved as the only column of a matrix stored by columns. Column 1 has offset 0,
    // so a leading dimension of 0 will do.
    constexpr Letters by_columns = {l.base, 'f', l.op, l.structure, l.triangle, l.diagonal};
    const int one = 1, none = 0;
    coo_smout_par<T, by_columns>(&one, &one, m, nullptr, nullptr, val, rowind, colind, nnz, y, &none);
}

} // namespace zqr::spblas
