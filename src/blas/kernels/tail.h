// The rows of a block that fill no whole tile, one at a time. The order of additions differs from the tile's.
#pragma once

#include "blas/kernels/block.h"

namespace zqr::blas {

// `columns` elements of one row of C. If peel allows, even and odd turns have sums of their own, joined at the end.
template <class S, int columns, class Number = typename S::Number>
ZQR_INLINE void row_tail(int k, int peel, const Number* a, const Number* b, typename OperandB<S>::Walk walk,
                         bool conjugate, bool store, Number* c, int ldc)
{
    // A panel holds S::rows rows side by side, so one row's next turn lies a_step numbers on. For
    // complex numbers the real parts of all rows come first, then the imaginary ones.
    constexpr int rows = S::rows, a_step = S::parts * S::steps * rows;
    const int pair = walk.pair, step = walk.step, column = walk.column;
    // When storing, the old C is not read, so a NaN in it can't reach the result.
    const auto finish = [&](Number& to, Pack<Number> sum) { to = store ? sum.first() : sum.first() + to; };
    if constexpr (S::complex) {
        // A column at a time: the sums of two don't fit into the registers.
        const Pack<Number> sign = all(Number(conjugate ? -1 : 1));
        for (int j = 0; j < columns; j++, b += column, c += ldc) {
            Pack<Number> re = {}, im = {};
            sweep<Number>(k, peel, [&](auto at) {
                const auto ar = at.load(a, a_step), ai = at.load(a + rows, a_step);
                const auto br = at.load(b, step), bi = at.load(b + 1, step) * sign;
                re += ar * br, re -= ai * bi;
                im += ar * bi, im += ai * br;
            }, re, im);
            finish(c[0], re), finish(c[1], im);
        }
        return;
    }
    Pack<Number> sum[columns] = {};
    if constexpr (S::steps == 2) {
        sweep<Number>(k / 2, peel, [&](auto at) {
            const auto a0 = at.load(a, a_step), a1 = at.load(a + 1, a_step);
#pragma GCC unroll 4
            for (int j = 0; j < columns; j++) {
                const auto p0 = a0 * at.load(b + j * column, pair), p1 = a1 * at.load(b + j * column + step, pair);
                // One column adds its two products to each other first, several columns add them
                // to the sum in turn. The rounding differs, so the two forms can't be merged.
                if (columns > 1) sum[j] += p0, sum[j] += p1;
                else sum[j] += p0 + p1;
            }
        }, sum);
        // For k = 5 two turns cover four steps, and the fifth is read at a + 2 * a_step. Only an
        // unpacked B gets here, as tail rounds k up for a packed one.
        if (k % 2) {
            const auto last = load1(a + k / 2 * a_step);
            for (int j = 0; j < columns; j++) sum[j] += last * load1(b + k / 2 * pair + j * column);
        }
    } else {
        sweep<Number>(k, peel, [&](auto at) {
            const auto row = at.load(a, a_step);
#pragma GCC unroll 4
            for (int j = 0; j < columns; j++) sum[j] += row * at.load(b + j * column, step);
        }, sum);
    }
    for (int j = 0; j < columns; j++) finish(c[j * ldc], sum[j]);
}

template <class S, class T = typename S::Element>
void tail(const char* transb, int m, int n, int k, const T* a, const T* b, int ldb, bool store, T* c, int ldc,
          bool packed)
{
    using Number = typename S::Number;
    constexpr bool split = sizeof(Number) == 8;  // single precision takes all steps in order
    const OperandB<S> operand(transb, n, b, ldb, packed);
    // A packed B is read to the end of its last turn: with two steps in a turn, k = 5 becomes 6.
    // The filler's products are added too, so they must be zero.
    const int steps = packed ? (k + S::steps - 1) / S::steps * S::steps : k;
    for (int i = 0; i < m; i++) {
        const auto group = [&](auto width, int j) {
            const auto walk = operand.walk(j);
            const Number* from = operand.column(j);
            // At -1 all steps are summed in order; 0 splits the sums from the first turn.
            int peel = split ? 0 : -1;
            if (S::complex && packed && width.value == S::columns) peel = -1;
            // Here the split depends on where the group's last column lies in memory, so equal
            // numbers at another address may round differently.
            if (split && !S::complex && S::steps == 1 && !packed && operand.op == Op::plain)
                peel = zqr::peel(from + (width.value - 1) * walk.column);
            // row_tail counts in real numbers, hence ldc times S::parts.
            row_tail<S, width.value>(steps, peel, (const Number*)a + i * S::steps, from, walk,
                                     operand.op == Op::adjoint, store, (Number*)(c + i + j * ldc), ldc * S::parts);
        };
        int j = 0;
        // With S::columns 4 and n = 7, one group takes columns 0 to 3, and 4, 5 and 6 go singly.
        for (; j + S::columns <= n; j += S::columns) group(std::integral_constant<int, S::columns>(), j);
        for (; j < n; j++) group(std::integral_constant<int, 1>(), j);
    }
}

} // namespace zqr::blas
