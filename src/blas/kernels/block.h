// A block of C from a packed block of A and a block of B, packed or in the caller's matrix.
#pragma once

#include "blas/kernels/tile.h"
#include <type_traits>

namespace zqr {

// ---- Columns of B on their way to the tiles

template <class S, class T = typename S::Element>
__attribute__((noinline)) void stage_caller(Op op, int k, int n, const T* b, int ldb, T* work, int slice)
{
    if (op == Op::plain) pack_b<T, S::second, Op::plain, S::form>(k, n, b, ldb, work, slice);
    else if (op == Op::transposed) pack_b<T, S::second, Op::transposed, S::form>(k, n, b, ldb, work, slice);
    else if constexpr (S::complex) pack_b<T, S::second, Op::conjugated, S::form>(k, n, b, ldb, work, slice);
}

// Writes each of n real numbers twice.
template <class Number> __attribute__((noinline)) void stage_doubled(int n, const Number* b, Number* work)
{
    for (int i = 0; i < n; i++) work[2 * i] = work[2 * i + 1] = b[i];
}

// ---- Tiles

// One with fewer rows of C than the kernel computes.
template <class S, int panels, int columns, bool store, class Number = typename S::Number>
__attribute__((noinline)) void low_tile(int m, const Number* a, int lda, const Number* b, int column, int step, int k,
                                        Number* c, int ldc, int wanted)
{
    constexpr int height = panels * S::rows * S::parts;
    alignas(16) Number sums[columns * height];
    tile<S, panels, columns, true>(a, lda, b, column, step, k, sums, height, columns);
    for (int j = 0; j < wanted && j < columns; j++)
        for (int i = 0; i < m * S::parts; i++) {
            Number& to = c[i + j * ldc];
            to = store ? sums[i + j * height] : sums[i + j * height] + to;
        }
}

template <class S, int panels, int columns, bool store, class Number = typename S::Number>
ZQR_INLINE void any_tile(int m, const Number* a, int lda, const Number* b, int column, int step, int k, Number* c,
                         int ldc, int wanted)
{
    if (m >= panels * S::rows) tile<S, panels, columns, store>(a, lda, b, column, step, k, c, ldc, wanted);
    else low_tile<S, panels, columns, store>(m, a, lda, b, column, step, k, c, ldc, wanted);
}

enum class From { slices, plain, transposed };  // where op(B) comes from: packed slices, or its place

// Those of m rows and n columns; a panel of A stays in the cache for all slices.
template <class S, int columns, bool store, From from, class Number = typename S::Number>
__attribute__((noinline)) void tiles(int m, int n, int k, const Number* a, int lda, const Number* b, int ldb, Number* c,
                                     int ldc)
{
    const int column = from == From::plain ? ldb : S::step_size;
    const int step = from == From::slices ? columns * S::step_size : from == From::plain ? 1 : ldb;
    constexpr int height = S::rows * S::parts;
    if constexpr (!S::complex && S::steps == 1) {
        // Two panels by two columns need fewer loads than one by four.
        for (; m > S::rows; m -= 2 * S::rows, a += 2 * lda, c += 2 * height)
            for (int j = 0; j < n; j += 2)
                any_tile<S, 2, 2, store>(m, a, lda, b + j * column, column, step, k, c + j * ldc, ldc, n - j);
    }
    for (; m > 0; m -= S::rows, a += lda, c += height)
        for (int j = 0; j < n; j += columns)
            any_tile<S, 1, columns, store>(m, a, lda, b + j / columns * ldb, column, step, k, c + j * ldc, ldc, n - j);
}

// ---- The block

template <class S, bool store, class T = typename S::Element>
void multiply(const char* transb, int m, int n, int k, const T* a, int lda, const T* b, int ldb, T* c, int ldc, T* work,
              bool packed)
{
    using Number = typename S::Number;
    constexpr int copies = S::form == Form::doubled ? 2 : 1;
    const int padded = (k + S::granule - 1) / S::granule * S::granule;
    const bool plain = packed || op<T>(transb) == Op::plain;
    for (int j = 0; j < n; j += S::staged) {
        const int left = n - j < S::staged ? n - j : S::staged;
        const T* w = packed ? b + j / S::columns * ldb : plain ? b + j * ldb : b + j;
        int slice = ldb;
        const auto run = [&](auto kernel, int depth, int from, int columns) {
            kernel(m, columns, depth, (const Number*)a, lda * S::parts, (const Number*)(w + from / S::columns * slice),
                   slice * S::parts, (Number*)(c + (j + from) * ldc), ldc * S::parts);
        };
        if constexpr (S::step_size == 1) {
            // For few rows a copy of B takes longer than it saves.
            if (!packed && m <= (plain ? 32 : 6) && left == S::columns) {
                const auto kernel = plain ? tiles<S, S::columns, store, From::plain>
                                          : tiles<S, S::columns, store, From::transposed>;
                run(kernel, k, 0, left);
                continue;
            }
        }
        // The last slice has half the columns if they are enough.
        const int rest = left % S::columns, narrow = rest <= S::columns / 2 ? rest : 0, wide = left - narrow;
        if (!packed || copies == 2) {
            slice = copies * S::columns * padded;
            if (!packed) stage_caller<S>(op<T>(transb), k, left, w, ldb, work, slice);
            else {
                for (int i = 0; i < left; i += S::columns) {
                    const int width = i < wide ? S::columns : S::columns / 2;
                    stage_doubled(width * padded * S::parts, (const Number*)(w + i / S::columns * ldb),
                                  (Number*)(work + i / S::columns * slice));
                }
            }
            w = work;
        }
        if (wide) run(tiles<S, S::columns, store, From::slices>, padded, 0, wide);
        if (narrow) run(tiles<S, S::columns / 2, store, From::slices>, padded, wide, narrow);
    }
}

} // namespace zqr
