// Arrays of any rank as callers describe them, and the two methods that convolve them.
#pragma once

#include "common/simd.h"
#include "zqr/conv.h"
#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace zqr::conv {

constexpr int max_rank = 7;

// X(name, data, arithmetic): which precisions go together.
#define ZQR_CONV_PAIRS(X)                                                               \
    X(dd, double, double) X(sd, float, double) X(ss, float, float)                      \
    X(zz, Cx<double>, Cx<double>) X(cz, Cx<float>, Cx<double>) X(cc, Cx<float>, Cx<float>)

template <class T> ZQR_INLINE T to(T x) { return x; }
template <class T, class X> requires(!std::is_same_v<T, X>) ZQR_INLINE T to(X x)
{
    if constexpr (is_complex<T>) return {Real<T>(x.re), Real<T>(x.im)};
    else return T(x);
}

// The steps of an array whose neighbours lie side by side. Those of arrays that fit nowhere may wrap.
inline int* dense_steps(int rank, const int* shape, int* steps)
{
    unsigned size = 1;
    for (int d = 0; d < rank; size *= shape[d++]) steps[d] = size;
    return steps;
}

// An array with a signed step between neighbours of each dimension. The first dimension is the fastest one.
template <class E> struct Grid {
    int rank;
    E* first;  // the element whose indices are all 0
    int shape[max_rank] = {1, 1, 1, 1, 1, 1, 1}, step[max_rank] = {};

    // A negative step runs its dimension from the far end: `lowest` is where the memory begins.
    Grid(int rank, E* lowest, const int* lengths, const int* steps) : rank(rank), first(lowest)
    {
        for (int d = 0; d < rank; d++) {
            shape[d] = lengths[d], step[d] = steps[d];
            if (step[d] < 0) first -= (shape[d] - 1) * step[d];
        }
    }
    // Neighbours lie side by side.
    Grid(int rank, E* first, const int* lengths) : rank(rank), first(first)
    {
        std::copy_n(lengths, rank, shape);
        dense_steps(rank, lengths, step);
    }

    void swap_dimensions(int a, int b) { std::swap(shape[a], shape[b]), std::swap(step[a], step[b]); }

    // Keeps the indices from `from` to before `end` of a dimension, if they exist, and answers the first one.
    int crop(int d, int64_t from, int64_t end)
    {
        const int at = std::max<int64_t>(from, 0);
        first += at * step[d];
        shape[d] = std::min<int64_t>(shape[d], end) - at;
        return at;
    }

    double count() const
    {
        double n = 1;
        for (int d = 0; d < rank; d++) n *= shape[d];
        return n;
    }
    Grid reversed() const
    {
        Grid g = *this;
        for (int d = 0; d < rank; d++) g.first += (shape[d] - 1) * step[d], g.step[d] = -step[d];
        return g;
    }

    // Where its memory begins, and how many bytes it is long: on a circle of so many, steps of whole turns add none.
    struct Area { int64_t from, length; };
    Area area(int64_t turn = 0) const
    {
        Area area = {int64_t(uintptr_t(first)), sizeof(E)};
        for (int d = 0; d < rank; d++) {
            const int64_t bytes = step[d] * int64_t(sizeof(E)), reach = (shape[d] - 1) * bytes;
            if (!turn || bytes % turn) area.from += std::min<int64_t>(reach, 0), area.length += std::abs(reach);
        }
        return area;
    }
};

// Whether two arrays may share memory. Not if they lie apart, nor if they do so on a circle as long as a step of b:
// there channels of one picture lie apart, and blocks side by side in one matrix.
template <class A, class B> bool overlap(const Grid<A>& a, const Grid<B>& b)
{
    const auto x = a.area(), y = b.area();
    bool may = x.from < y.from + y.length && y.from < x.from + x.length;
    for (int d = 0; d < b.rank && may; d++) {
        const int64_t turn = std::abs(b.step[d] * int64_t(sizeof(B)));
        const auto x = a.area(turn), y = b.area(turn);
        const int64_t from_x_to_y = ((y.from - x.from) % turn + turn) % turn;
        may = from_x_to_y < x.length || from_x_to_y + y.length > turn;
    }
    return may;
}

// Whether rows lie across memory and lose their cache lines before the next row comes, which shares them: numbers whole
// pages apart push each other out.
template <class E> bool rows_crowd(const Grid<E>& x)
{
    constexpr int64_t line = 64, page = 4096;
    const int64_t across = std::abs(x.step[0] * int64_t(sizeof(E))), down = std::abs(x.step[1] * int64_t(sizeof(E)));
    const int64_t apart = std::max((across | page) & -(across | page), line);  // a power of two
    return x.shape[1] >= 8 && down < line && line <= across && x.shape[0] * apart > 16 * page;
}

template <class From, class To> ZQR_INLINE void copy_row(From* from, int from_step, To* to, int to_step, int n)
{
    if (from_step == 1 && to_step == 1)
        for (int i = 0; i < n; i++) to[i] = conv::to<To>(from[i]);  // several at a time
    else
        for (int i = 0; i < n; i++) to[i * to_step] = conv::to<To>(from[i * from_step]);
}

// to[i] = from[i] for all indices that `to` has, and for those from first to end of dimension d, at least the second.
template <class From, class To>
void copy(const Grid<From>& from, const Grid<To>& to, int d, From* x, To* y, int first, int end)
{
    if (d > 1) {
        for (int i = first; i < end; i++)
            copy(from, to, d - 1, x + i * from.step[d], y + i * to.step[d], 0, to.shape[d - 1]);
        return;
    }
    // Of rows that crowd, a few numbers at a time: their lines are still in the cache when the next row comes.
    const int columns = to.shape[0], some = rows_crowd(from) || rows_crowd(to) ? 8 : columns;
    for (int at = 0; at < columns; at += some)
        for (int i = first; i < end; i++)
            copy_row(x + i * from.step[1] + at * from.step[0], from.step[0], y + i * to.step[1] + at * to.step[0],
                     to.step[0], std::min(some, columns - at));
}
template <class From, class To> void copy(const Grid<From>& from, const Grid<To>& to)
{
    const int last = std::max(to.rank, 2) - 1;
    copy(from, to, last, from.first, to.first, 0, to.shape[last]);
}

// Where in the full result z begins, and its steps there, for each dimension.
struct Window {
    const int *start, *decimation;
};

enum Operation { convolution, correlation };

// N is the arithmetic. x and y are not checked here; both may have any steps. Products are added as a direct task must,
// or as is fastest.
template <class N, class E>
int convolve_directly(Operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const Window&);
template <class N, class E>
int convolve_in_any_order(Grid<const E> x, Grid<const E> y, Grid<E> z, int* start, int* decimation);
template <class N, class E>
int convolve_fastest(Operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const Window&);

} // namespace zqr::conv
