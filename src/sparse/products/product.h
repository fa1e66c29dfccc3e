// C = A B in two walks over the rows: one lists the columns of C, the other adds up. Neither has a branch that depends
// on where the entries are, and nothing is counted beforehand: quicker than the row kernels, but it takes more memory.
#pragma once

#include "common/memory.h"
#include "sparse/common.h"
#include "sparse/products/rows.h"
#include "spblas/spsp/term.h"
#include <algorithm>

namespace zqr::sparse {

// Both walks need all registers there are: bases are taken off the arrays beforehand. If only the upper triangle is
// wanted, B is the transpose of A, and each row of A that needs a row of B begins one entry further on.
template <class T, bool upper> struct Terms {
    int rows;
    const T* a;
    const int *a_columns, *a_starts, *a_ends;
    const T* b;
    const int *b_columns, *b_starts, *b_ends;
    int* next;  // where rows of B begin, for the upper triangle

    Terms(int rows, const Rows<T>& a, const Rows<T>& b, int* next)
        : rows(rows), a(a.values - a.base), a_columns(a.columns - a.base), a_starts(a.starts), a_ends(a.ends),
          b(b.values - b.base), b_columns(b.columns - b.base), b_starts(b.starts - a.base), b_ends(b.ends - a.base),
          next(next)
    {
    }

    ZQR_INLINE int begin(int k) const { return upper ? next[k]++ : b_starts[k]; }

    // How many C can have, if each of its rows has one entry for each column at most
    __attribute__((noinline)) int64_t entries(unsigned columns) const
    {
        int64_t sum = 0;
        for (int i = 0; i < rows; i++) {
            unsigned in_row = 0;
            for (int p = a_starts[i], last = a_ends[i]; p < last; p++)
                in_row = std::min<unsigned>(in_row + std::max(b_ends[a_columns[p]] - begin(a_columns[p]), 0), columns);
            sum += in_row;
        }
        return sum;
    }

    // Lists the columns of each row of C in the order in which its terms have them. Those that are there already are
    // written behind the others, and then overwritten. `row_of` has no row of C at first.
    __attribute__((noinline)) void find_columns(int* row_of, int* start, int* found) const
    {
        int* to = found;
        start[0] = 0;
        for (int i = 0; i < rows; i++) {
            for (int p = a_starts[i], last = a_ends[i]; p < last; p++) {
                const int k = a_columns[p];
                for (const int *at = b_columns + begin(k), *end = b_columns + b_ends[k]; at < end; at++) {
                    const int column = *at;
                    *to = column;
                    to += row_of[column] != i;
                    row_of[column] = i;
                }
            }
            start[i + 1] = to - found;
        }
    }

    // `sums` has a zero for each column: -0, which leaves no trace in what is added to it.
    __attribute__((noinline)) void add_up(T* sums, T zero, const int* start, const int* columns, T* values) const
    {
        for (int i = 0; i < rows; i++) {
            for (int p = a_starts[i], last = a_ends[i]; p < last; p++) {
                const int k = a_columns[p], first = begin(k);
                const T* value = b + first;
                const auto factor = spblas::factor_of(a + p);
                for (const int *at = b_columns + first, *end = b_columns + b_ends[k]; at < end; at++, value++)
                    spblas::add_term(sums + *at, value, factor);
            }
            for (int p = start[i], last = start[i + 1]; p < last; p++)
                values[p] = std::exchange(sums[columns[p]], zero);
        }
    }
};

// False if there is no memory for it. For an upper triangle `next` has room for a number for each row of B.
template <bool upper = false, class T>
bool multiply_at_once(int rows, int columns, const Rows<T>& a, const Rows<T>& b, Array<int>& start, Array<int>& indices,
                      Array<T>& values, int inner = 0, int* next = nullptr)
{
    const Terms<T, upper> terms(rows, a, b, next - a.base);
    const auto begin = [=] { std::copy_n(b.starts, inner, next); };
    begin();
    const int64_t most = terms.entries(columns);
    start = allocate<int>(rows + int64_t(1));
    indices = allocate<int>(most + 1);
    const Work<int, 1024> row_of(columns);
    const Work<T, 1024> sums(columns);
    if (!start || !indices || !row_of || !sums) return false;
    std::fill_n(+row_of, columns, -1);
    begin();
    terms.find_columns(row_of - b.base, start.get(), indices.get());
    const int count = start[rows];
    if (most > count + count / 8 + 256) {  // A copy costs little beside so many sums.
        const auto found = std::exchange(indices, allocate<int>(count));
        if (!indices) return false;
        std::copy_n(found.get(), count, indices.get());
    }
    values = allocate<T>(count);
    if (!values) return false;
    const T zero = -T(0);
    if (count > columns) std::fill_n(+sums, columns, zero);
    else for (int p = 0; p < count; p++) sums[indices[p] - b.base] = zero;
    begin();
    terms.add_up(sums - b.base, zero, start.get(), indices.get(), values.get());
    for (int p = 0; b.base && p < count; p++) indices[p] -= b.base;
    return true;
}

} // namespace zqr::sparse
