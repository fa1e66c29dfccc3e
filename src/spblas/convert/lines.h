// Entries grouped by the line that holds them, a row or a column: what compressed forms are made of.
#pragma once

#include "common/memory.h"
#include <algorithm>
#include <utility>

namespace zqr::spblas {

constexpr unsigned small = 1024;  // bytes of work memory: to allocate them would take longer than small matrices do

// each(f) calls f(line, ...) for all entries, always in the same order. Afterwards start[i] counts those before line i.
template <class Each> void count_lines(int lines, int* start, Each each)
{
    for (int i = 0; i <= lines; i++) start[i] = 0;
    each([=](int line, auto...) { start[line + 1]++; });
    for (int i = 0; i < lines; i++) start[i + 1] += start[i];
}

// Then place(at, ...) puts each of them at its position, and start receives its index base.
template <class Each, class Place> void place_lines(int lines, int* start, int base, Each each, Place place)
{
    each([=](int line, auto... entry) { place(start[line]++, entry...); });
    for (int i = lines; i > 0; i--) start[i] = start[i - 1] + base;
    start[0] = base;
}

template <class Each, class Place> void group_lines(int lines, int* start, int base, Each each, Place place)
{
    count_lines(lines, start, each);
    place_lines(lines, start, base, each, place);
}

// Sorts a row by column; equal columns keep their order.
template <class T> void sort_row(int count, int* columns, T* values)
{
    if (count > 64) {  // beyond that many, moves of single entries take longer
        struct Entry { int column, place; T value; };
        const Work<Entry> entries(count);
        if (entries) {
            for (int k = 0; k < count; k++) entries[k] = {columns[k], k, values[k]};
            std::sort(+entries, entries + count, [](const Entry& a, const Entry& b) {
                return a.column != b.column ? a.column < b.column : a.place < b.place;
            });
            for (int k = 0; k < count; k++) columns[k] = entries[k].column, values[k] = entries[k].value;
            return;
        }
    }
    for (int k = 1; k < count; k++) {
        const int column = columns[k];
        if (columns[k - 1] <= column) continue;
        const T value = values[k];
        int to = k;
        for (; to > 0 && columns[to - 1] > column; to--) {
            columns[to] = columns[to - 1];
            values[to] = values[to - 1];
        }
        columns[to] = column;
        values[to] = value;
    }
}

// Rows count from 1, positions from 1 as well, unless the first row begins at 0.
template <class T> void sort_rows(const int* first, const int* last, const int* start, int* columns, T* values)
{
    const int base = *first == 1 && start[0] == 0 ? 0 : 1;
    for (int row = *first; row <= *last; row++) {
        const int begin = start[row - 1] - base, end = start[row] - base;
        if (begin < end && !std::is_sorted(columns + begin, columns + end))
            sort_row(end - begin, columns + begin, values + begin);
    }
}

} // namespace zqr::spblas
