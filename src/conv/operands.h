// Arrays of any rank as callers describe them, and the two methods that convolve them.
#pragma once

#include "common/simd.h"
#include "zqr/conv.h"
#include <algorithm>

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
};

// to[i] = from[i] for all indices that `to` has, and for those from first to end of its last dimension.
template <class From, class To>
void copy(const Grid<From>& from, const Grid<To>& to, int d, From* x, To* y, int first, int end)
{
    for (int i = first; i < end; i++) {
        if (d > 0) copy(from, to, d - 1, x + i * from.step[d], y + i * to.step[d], 0, to.shape[d - 1]);
        else y[i * to.step[0]] = conv::to<To>(x[i * from.step[0]]);
    }
}
template <class From, class To> void copy(const Grid<From>& from, const Grid<To>& to)
{
    const int last = to.rank - 1;
    copy(from, to, last, from.first, to.first, 0, to.shape[last]);
}

// Where in the full result z begins, and its steps there, for each dimension.
struct Window {
    const int *start, *decimation;
};

enum Operation { convolution, correlation };

// N is the arithmetic. x and y are not checked here; both may have any steps. With `any_order` products are added as is
// fastest, else as a direct task must.
template <class N, class E>
int convolve_directly(Operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const Window&,
                      bool any_order = false);
template <class N, class E>
int convolve_by_transforms(Operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const Window&);

} // namespace zqr::conv
