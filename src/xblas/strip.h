// A strip of rows. Each row's sum is a chain of operations that wait for each other, in a fixed order; what runs side
// by side are the rows.
#pragma once

#include "arithmetic.h"
#include "common/simd.h"
#include "layout.h"
#include <algorithm>

namespace zqr::xblas {

constexpr int strip_height = 64;

// A number for each row, part by part, so that neighbours fill registers.
template <class S> struct Rows {
    alignas(16) S value[strip_height];
    ZQR_INLINE S get(int k) const { return value[k]; }
    ZQR_INLINE void put(int k, S s) { value[k] = s; }
};
template <> struct Rows<DoubleDouble> {
    alignas(16) double head[strip_height], tail[strip_height];
    ZQR_INLINE DoubleDouble get(int k) const { return {head[k], tail[k]}; }
    ZQR_INLINE void put(int k, DoubleDouble s) { head[k] = s.head, tail[k] = s.tail; }
};
template <class S> struct Rows<Cx<S>> {
    Rows<S> re, im;
    ZQR_INLINE Cx<S> get(int k) const { return {re.get(k), im.get(k)}; }
    ZQR_INLINE void put(int k, Cx<S> s) { re.put(k, s.re), im.put(k, s.im); }
};

// Calls step(first, rows) for each strip, from the first or from the last one on.
template <class Step> ZQR_INLINE void for_strips(int rows, bool from_last, Step step)
{
    const int strips = (rows + strip_height - 1) / strip_height;
    for (int t = 0; t < strips; t++) {
        const int first = (from_last ? strips - 1 - t : t) * strip_height;
        step(first, std::min(strip_height, rows - first));
    }
}

// Rows `first` to `first + rows - 1` of a matrix, column by column.
template <class A> class Strip {
    static constexpr int width = 8;

    const Layout& layout;
    const A* const a;
    const int first, rows, columns;
    const bool one_side = layout.above == layout.below && layout.diagonal == Diagonal::stored;
    const bool adjacent = layout.above.by_columns && layout.below.by_columns;
    A turned[width][strip_height];  // eight columns of what lies row by row

    int next(int j, int c) const { return layout.backward ? j - c : j + c; }
    int top(int j) const { return std::max(0, j - layout.after - first); }
    int bottom(int j) const { return std::min(rows, j + layout.before - first + 1); }

    void load(int group)
    {
        const int left = group * width, right = std::min(columns, left + width);
        for (int k = top(left), end = bottom(right - 1); k < end; k++) {
            const int i = first + k;  // of which the part below the diagonal, the one above it or both lie by rows
            const int from = std::max(left, layout.below.by_columns ? i : i - layout.before);
            const int to = std::min(right, layout.above.by_columns ? i : i + layout.after + 1);
            const A* row = a + layout.line(i);
            if (to - from == width) for (int c = 0; c < width; c++) turned[c][k] = row[left + c];
            else for (int j = from; j < to; j++) turned[j - left][k] = row[j];
        }
    }

public:
    Strip(const Layout& layout, const A* a, int first, int rows, int columns)
        : layout(layout), a(a), first(first), rows(rows), columns(columns) {}

    const A& diagonal(int j) const { return a[layout.line(j) + j]; }

    // Calls step(n, j, from, split, to) for the columns in the order of their terms: for `most` of them, j the first,
    // where all rows meet them on one side of the diagonal, and else for one. Its rows are `from` to `to` - 1, of which
    // those from `split` on lie below the diagonal.
    template <int most, class Step> ZQR_INLINE void for_columns(Step step)
    {
        int begin = std::max(0, first - layout.before), end = std::min(columns, first + rows + layout.after);
        while (begin < end) {
            const int group = (layout.backward ? end - 1 : begin) / width;
            const int left = std::max(begin, group * width), right = std::min(end, (group + 1) * width);
            if (!adjacent) load(group);
            int rest = right - left;
            const auto walk = [&](auto n) ZQR_LAMBDA {
                for (; rest >= n; rest -= n) {
                    const int j = layout.backward ? left + rest - 1 : right - rest, from = top(j), to = bottom(j);
                    step(n, j, from, one_side ? to : std::clamp(j - first + 1, from, to), to);
                }
            };
            const bool off_diagonal = one_side || right <= first || left >= first + rows;
            if (most > 1 && off_diagonal && !top(right - 1) && bottom(left) == rows)
                walk(std::integral_constant<int, most>());
            walk(std::integral_constant<int, 1>());
            if (layout.backward) end = left;
            else begin = right;
        }
    }

    // Adds A(i, j) x(j) to the sums of the rows `from` to `to` - 1, or subtracts it, for n columns from j on.
    template <class S, bool subtract, int n, class X, class Sums>
    ZQR_INLINE void add(const Layout::Side& side, int j, int from, int to, X x, Sums& sums) const
    {
        const A* column[n];
        Factor<decltype(x(j))> factor[n];
        for (int c = 0; c < n; c++) {
            const int jc = next(j, c);
            column[c] = side.by_columns ? a + layout.line(jc) + first : turned[jc % width];
            factor[c] = {x(jc), side.conjugated};
        }
#pragma GCC ivdep
        for (int k = from; k < to; k++) {
            auto sum = sums.get(k);
            for (int c = 0; c < n; c++) {
                const auto term = times<S>(column[c][k], factor[c]);
                sum = sum + (subtract ? -term : term);
            }
            sums.put(k, sum);
        }
    }
};

} // namespace zqr::xblas
