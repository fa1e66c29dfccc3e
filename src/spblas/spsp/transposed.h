// What sums and products of sparse matrices share: their requests, and the rows of a transposed operand. Rows, columns
// and positions count from 1 throughout.
#pragma once

#include "common/memory.h"
#include "spblas/convert/lines.h"

namespace zqr::spblas {

// Computes C while its nzmax entries last, only counts the entries of each row, or fills rows that such a count has
// sized.
enum Request { at_once, count, fill };

template <class T> struct Operand {
    const T* values;
    const int *columns, *starts;
};

// C while it grows. What follows counts rows and positions from 0.
template <class T> struct Result {
    T* values;
    int *columns, *starts;
    int end = 0, room = 0;  // of C's entries, when it is computed at once

    int begin_row(int request, int i) const { return request == at_once ? end : request == fill ? starts[i] - 1 : 0; }
    void end_row(int request, int i, int at)
    {
        if (request == at_once) end = at, starts[i + 1] = at + 1;
        if (request == count) starts[i + 1] = at;
    }
};

// Whether the columns of each row ascend. If they do not, one block has to take them all.
inline bool ascend(int rows, const int* ja, const int* ia)
{
    for (int i = 0; i < rows; i++)
        if (!std::is_sorted(ja + ia[i] - 1, ja + ia[i + 1] - 1)) return false;
    return true;
}

// f(i, p) for the entries of all rows i up to column `last`, from where earlier blocks stopped: next[i - 1]
template <class F> void up_to_column(int last, int rows, const int* ja, const int* ia, const int* next, F f)
{
    for (int i = 1; i <= rows; i++)
        for (int p = next[i - 1]; p < ia[i] && ja[p - 1] <= last; p++) f(i, p);
}

inline void skip_to_column(int last, int rows, const int* ja, const int* ia, int* next)
{
    for (int i = 1; i <= rows; i++)
        while (next[i - 1] < ia[i] && ja[next[i - 1] - 1] <= last) next[i - 1]++;
}

// Hands the columns of A as rows to use(first, last, start, columns, values), at least `block` at a time, until that
// answers something else than 0. Answers it too, or -1 or -3 when there is no memory for indices or values. Positions
// go on from block to block, so that the arrays of later ones seem to begin before their memory.
template <class T, class Use>
int transpose(int rows, int columns, int block, const T* a, const int* ja, const int* ia, bool conjugated,
              bool with_values, Use use)
{
    const Work<int, small> next(rows), start(columns + 2ull);
    if (!next || !start) return -1;
    std::copy_n(ia, rows, +next);
    // Where column j begins, until it is filled: then start[j] is where the next one does.
    std::fill_n(+start, columns + 2, 0);
    start[0] = start[1] = 1;
    for (int p = ia[0] - 1, end = ia[rows] - 1; p < end; p++) start[ja[p] + 1]++;
    for (int j = 1; j <= columns; j++) start[j + 1] += start[j];
    // Blocks save memory, but each costs a walk over all rows.
    const bool in_blocks = ia[rows] > 1 << 20 && ascend(rows, ja, ia);
    const int width = in_blocks ? std::max({block, columns / 8 + 1, 1000}) : columns;
    for (int first = 1, last; first <= columns; first = last + 1) {
        last = columns - first < width ? columns : first + width - 1;
        const int begin = start[first], count = start[last + 1] - begin;
        const Work<int, small> indices(count);
        if (!indices) return -1;
        const Work<T, small> values(with_values ? count : 0);
        if (!values) return -3;
        for (int i = 0; i < rows; i++) {
            int p = next[i] - 1;
            for (const int end = ia[i + 1] - 1; p < end && ja[p] <= last; p++) {
                const int at = start[ja[p]]++ - begin;
                indices[at] = i + 1;
                if (with_values) values[at] = conjugated ? conj(a[p]) : a[p];
            }
            next[i] = p + 1;
        }
        const int status = use(first, last, start + first - 1, indices + 1 - begin, values + 1 - begin);
        if (status) return status;
    }
    return 0;
}

} // namespace zqr::spblas
