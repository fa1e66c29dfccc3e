// A block of C from a packed block of A and a block of B, packed or in the caller's matrix.
#pragma once

#include "blas/kernels/tile.h"
#include <algorithm>
#include <type_traits>

namespace zqr::blas {

// op(B), in packed slices or in the caller's matrix.
template <class S> struct OperandB {
    using Number = typename S::Number;
    // From a number to that of the next pair of steps, the next step and the next column: some slices interleave pairs.
    struct Walk { int pair, step, column; };

    const bool packed;
    const Op op;
    const Number* const b;
    const int ld, n;

    OperandB(const char* transb, int n, const typename S::Element* b, int ldb, bool packed)
        : packed(packed), op(packed ? Op::plain : zqr::op<typename S::Element>(transb)), b((const Number*)b),
          ld(ldb * S::parts), n(n)
    {
    }

    // In the slice of column j.
    Walk walk(int j) const
    {
        constexpr int parts = S::parts, columns = S::columns;
        if (packed) {
            // The last slice has half the columns if they are enough.
            const int width = n - j / columns * columns <= columns / 2 ? columns / 2 : columns;
            return {2 * width * parts, S::steps == 2 ? 1 : width * parts, S::steps * parts};
        }
        if (op == Op::plain) return {2 * parts, parts, ld};
        return {2 * ld, ld, parts};
    }
    const Number* column(int j) const
    {
        return packed ? b + j / S::columns * ld + j % S::columns * walk(j).column : b + j * walk(j).column;
    }
};

// Fills a register for each column and turn: with one number, two of a pair of steps, or the parts of a complex one. An
// odd last column is there twice.
template <class S, class Number = typename S::Number>
__attribute__((noinline)) void stage(const OperandB<S>& operand, int j, int columns, int k, Number* work, int tile_size)
{
    using Vector = typename Pack<Number>::Vector;
    constexpr int lanes = S::lanes;
    const bool conjugate = operand.op == Op::adjoint;
    const auto fill = [](Number* to, Number first, Number second) __attribute__((always_inline)) {
        if constexpr (lanes == 2) *(Vector*)to = Vector{first, second};
        else if constexpr (S::complex) *(Vector*)to = Vector{first, first, second, second};
        else *(Vector*)to = Vector{first, second, first, second};
    };
    for (int i = 0; i < columns; i += S::tile_columns, work += tile_size) {
        const auto walk = operand.walk(j + i);
        const Number *b0 = operand.column(j + i), *b1 = b0 + (i + 1 < columns ? walk.column : 0);
        const auto fill_tile = [&](auto turn) __attribute__((always_inline)) {
            Number* to = work;
#pragma GCC unroll 4
            for (int l = 0; l < k; l += S::steps, b0 += turn, b1 += turn, to += S::tile_columns * lanes)
                for (int column = 0; column < S::tile_columns; column++) {
                    const Number *b = column ? b1 : b0, first = b[0];
                    if constexpr (S::complex) fill(to, first, conjugate ? -b[1] : b[1]);
                    else fill(to + column * lanes, first, S::steps == 1 ? first : l + 1 < k ? b[walk.step] : 0);
                }
        };
        const int turn = S::steps == 2 ? walk.pair : walk.step;
        if (turn == 1) fill_tile(std::integral_constant<int, 1>());  // a constant saves a third of the time
        else fill_tile(turn);
    }
}

// Fetches columns of the caller's B: the processor foresees no jump from one to the next.
template <class S> void fetch(const OperandB<S>& operand, int j, int columns, int k)
{
    constexpr int line = 64 / sizeof(typename S::Number);
    if (operand.packed || operand.op != Op::plain) return;
    for (int i = j; i < j + columns && i < operand.n; i++)
        for (int l = 0; l < k * S::parts; l += line) _mm_prefetch((const char*)(operand.column(i) + l), _MM_HINT_T1);
}

// One with fewer rows of C than the kernel computes.
template <class S, bool odd, bool staged, bool wide, bool store, class Number = typename S::Number>
__attribute__((noinline)) void low_tile(int m, int n, const Number* a, int lda, const Number* b, int ldb, Strides to,
                                        int turns, Number* c, int ldc)
{
    // If there is no second panel, the first will do.
    if (m <= S::rows) lda = 0;
    if (m == S::rows) return tile<S, odd, staged, wide, store>(m, n, a, lda, b, ldb, to, turns, c, ldc);
    constexpr int height = wide ? S::rows : S::tile_rows, width = S::tile_columns * (wide ? 2 : 1);
    alignas(16) Number sums[width * height * S::parts];
    tile<S, odd, staged, wide, true>(height, width, a, lda, b, ldb, to, turns, sums, height * S::parts);
    for (int j = 0; j < n && j < width; j++)
        for (int i = 0; i < m * S::parts; i++) {
            const Number sum = sums[i + j * height * S::parts];
            c[i + j * ldc] = store ? sum : sum + c[i + j * ldc];
        }
}

// Those of m rows and n columns, with B's numbers for a tile `ldb` after those for the one before. The panels of A stay
// in the cache for all columns.
template <class S, bool staged, bool store, class Number = typename S::Number>
__attribute__((noinline)) void tiles(int m, int n, int turns, const Number* a, int lda, const Number* b, int ldb,
                                     Strides to, Number* c, int ldc)
{
    constexpr int height = S::tile_rows, width = S::tile_columns, alone = staged ? 0 : S::rows;
    for (; m > alone; m -= height, a += height / S::rows * lda, c += height * S::parts)
        for (int j = 0; j < n; j += width) {
            const Number* bj = b + j / width * ldb;
            Number* cj = c + j * ldc;
            const auto one = [&](auto odd) __attribute__((always_inline)) {
                constexpr bool o = odd.value;
                if (m < height) low_tile<S, o, staged, false, store>(m, n - j, a, lda, bj, ldb, to, turns, cj, ldc);
                else tile<S, o, staged, false, store>(height, n - j, a, lda, bj, ldb, to, turns, cj, ldc);
            };
            if (S::complex && !S::second && j % 2) one(std::true_type());
            else one(std::false_type());
        }
    if constexpr (!staged) {
        static_assert(!S::second || S::columns == 2 * width);  // all that are not staged
        if (m > 0) low_tile<S, false, false, true, store>(m, n, a, lda, b, ldb, to, turns, c, ldc);
    }
}

template <class S, bool store, class T = typename S::Element>
void multiply(const char* transb, int m, int n, int k, const T* a, int lda, const T* b, int ldb, T* c, int ldc, T* work,
              bool packed)
{
    using Number = typename S::Number;
    const OperandB<S> operand(transb, n, b, ldb, packed);
    const int turns = (k + S::steps - 1) / S::steps, tile_size = turns * S::tile_columns * S::lanes;
    // Doubles are repeated while they are loaded, so that copies of B pay only if its steps are far apart. Floats are
    // not, and for few rows that costs less than a copy.
    const bool in_place = S::second && operand.op != Op::adjoint
                          && (m <= 24 || (sizeof(Number) == 8 && operand.op == Op::plain));
    for (int j = 0, now; j < n; j += now) {
        const bool here = in_place && n - j >= S::columns;
        now = here ? S::columns : std::min(n - j, S::staged);
        fetch(operand, j + now, now, k);
        const auto run = [&](auto tiles, const Number* b, int ldb, Strides to) {
            tiles(m, now, turns, (const Number*)a, lda * S::parts, b, ldb, to, (Number*)(c + j * ldc), ldc * S::parts);
        };
        if (here) {
            const auto walk = operand.walk(j);
            constexpr int size = sizeof(Number);
            run(tiles<S, false, store>, operand.column(j), S::tile_columns * walk.column,
                {(S::complex ? 1 : walk.column) * size, walk.step * size});
        } else {
            stage(operand, j, now, k, (Number*)work, tile_size);
            run(tiles<S, true, store>, (const Number*)work, tile_size, {});
        }
    }
}

} // namespace zqr::blas
