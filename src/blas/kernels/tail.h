// The rows of a block that fill no whole tile, one at a time. The order of additions differs from the tile's.
#pragma once

#include "blas/kernels/block.h"

namespace zqr {

// Where element (step, column) of op(B) stands, in numbers. Steps go in pairs, since some panels interleave them.
struct Walk { int pair, step, column; };

// `columns` elements of one row of C. Even and odd steps, or pairs of steps, have sums of their own if peel allows;
// then they are joined.
template <class S, int columns>
ZQR_INLINE void row_tail(int k, int peel, const typename S::Number* a, const typename S::Number* b, Walk walk,
                         bool conjugate, bool store, typename S::Number* c, int ldc)
{
    using Number = typename S::Number;
    constexpr int rows = S::rows, a_step = S::parts * S::steps * rows;
    const int pair = walk.pair, step = walk.step, column = walk.column;
    Pack<Number> re[columns] = {}, im[columns] = {};
    if constexpr (S::complex) {
        const Pack<Number> sign = all(Number(conjugate ? -1 : 1));
        for (int j = 0; j < columns; j++, b += column) {
            Pack<Number> r = {}, i = {};  // a column at a time: the sums of two don't fit into the registers
            sweep<Number>(k, peel, [&](auto at) {
                const auto ar = at.load(a, a_step), ai = at.load(a + rows, a_step);
                const auto br = at.load(b, step), bi = at.load(b + 1, step) * sign;
                r += ar * br, r -= ai * bi;
                i += ar * bi, i += ai * br;
            }, r, i);
            re[j] = r, im[j] = i;
        }
    } else if constexpr (S::steps == 2) {
        sweep<Number>(k / 2, peel, [&](auto at) {
            const auto a0 = at.load(a, a_step), a1 = at.load(a + 1, a_step);
#pragma GCC unroll 4
            for (int j = 0; j < columns; j++) {
                const auto p0 = a0 * at.load(b + j * column, pair), p1 = a1 * at.load(b + j * column + step, pair);
                if (columns > 1) re[j] += p0, re[j] += p1;
                else re[j] += p0 + p1;
            }
        }, re);
        if (k % 2) {
            for (int j = 0; j < columns; j++) re[j] += load1(a + k / 2 * a_step) * load1(b + k / 2 * pair + j * column);
        }
    } else {
        sweep<Number>(k, peel, [&](auto at) {
            const auto row = at.load(a, a_step);
#pragma GCC unroll 4
            for (int j = 0; j < columns; j++) re[j] += row * at.load(b + j * column, step);
        }, re);
    }
    for (int j = 0; j < columns; j++, c += ldc) {
        c[0] = store ? re[j].first() : re[j].first() + c[0];
        if (S::complex) c[1] = store ? im[j].first() : im[j].first() + c[1];
    }
}

template <class S>
void tail(const char* transb, int m, int n, int k, const typename S::Element* a, const typename S::Element* b, int ldb,
          bool store, typename S::Element* c, int ldc, bool packed)
{
    using Number = typename S::Number;
    constexpr int columns = S::columns, parts = S::parts;
    constexpr bool split = sizeof(Number) == 8;  // single precision takes all steps in order
    const Op b_op = packed ? Op::plain : op<typename S::Element>(transb);
    const int ld = ldb * parts, steps = packed ? (k + S::steps - 1) / S::steps * S::steps : k;
    // The slice of a panel is `width` columns wide.
    const auto walk = [&](int width) -> Walk {
        if (packed) return {2 * width * parts, S::steps == 2 ? 1 : width * parts, S::steps * parts};
        if (b_op == Op::plain) return {2 * parts, parts, ld};
        return {2 * ld, ld, parts};
    };
    for (int i = 0; i < m; i++) {
        const Number* row = (const Number*)a + i * S::steps;
        Number* to = (Number*)(c + i);
        const auto group = [&](auto width, int j, const Number* from, Walk w) {
            int peel = split ? 0 : -1;
            if (S::complex && packed && width.value == columns) peel = -1;
            if (split && !S::complex && S::steps == 1 && !packed && b_op == Op::plain)
                peel = zqr::peel(from + (width.value - 1) * w.column);
            row_tail<S, width.value>(steps, peel, row, from, w, b_op == Op::conjugated, store, to + j * ldc * parts,
                                     ldc * parts);
        };
        int j = 0;
        for (; j + columns <= n; j += columns)
            group(std::integral_constant<int, columns>(), j,
                  (const Number*)b + (packed ? j / columns * ld : j * walk(columns).column), walk(columns));
        const Walk last = walk(n - j <= columns / 2 ? columns / 2 : columns);
        const Number* rest = (const Number*)b + (packed ? j / columns * ld : j * last.column);
        for (; j < n; j++, rest += last.column) group(std::integral_constant<int, 1>(), j, rest, last);
    }
}

} // namespace zqr
