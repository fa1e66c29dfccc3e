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
template <class S, int columns, bool store, class Number = typename S::Number>
__attribute__((noinline)) void low_tile(int m, const Number* a, const Number* b, int k, Number* c, int ldc, int wanted)
{
    constexpr int height = S::rows * S::parts;
    alignas(16) Number sums[columns * height];
    tile<S, columns, true>(a, b, k, sums, height, columns);
    for (int j = 0; j < wanted && j < columns; j++)
        for (int i = 0; i < m * S::parts; i++) {
            Number& to = c[i + j * ldc];
            to = store ? sums[i + j * height] : sums[i + j * height] + to;
        }
}

// Those of m rows and n columns, slice by slice; a panel of A stays in the cache for all slices.
template <class S, int columns, bool store, class Number = typename S::Number>
__attribute__((noinline)) void tiles(int m, int n, int k, const Number* a, int lda, const Number* b, int slice,
                                     Number* c, int ldc)
{
    for (; m > 0; m -= S::rows, a += lda, c += S::rows * S::parts)
        for (int j = 0; j < n; j += columns) {
            const Number* w = b + j / columns * slice;
            if (m >= S::rows) tile<S, columns, store>(a, w, k, c + j * ldc, ldc, n - j);
            else low_tile<S, columns, store>(m, a, w, k, c + j * ldc, ldc, n - j);
        }
}

// The same with B in the caller's matrix. For few rows a copy of it takes longer than it saves.
template <class S, bool store, bool plain, class Number = typename S::Number>
__attribute__((noinline)) void tiles_in_place(int m, int n, int k, const Number* a, int lda, const Number* b, int ldb,
                                              Number* c, int ldc)
{
    const int column = plain ? ldb : 1, step = plain ? 1 : ldb;
    for (int j = 0; j < n; j += S::columns, b += S::columns * column, c += S::columns * ldc)
        for (int i = 0; i < m; i += S::rows)
            tile<S, S::columns, store>(a + i / S::rows * lda, b, column, step, k, c + i, ldc, S::columns);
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
    int j = 0;
    if constexpr (S::step_size == 1) {
        if (!packed && m <= (plain ? 32 : 6)) {
            const auto run = plain ? tiles_in_place<S, store, true> : tiles_in_place<S, store, false>;
            run(m, j = n / S::columns * S::columns, k, a, lda, b, ldb, c, ldc);
        }
    }
    for (; j < n; j += S::staged) {
        const int left = n - j < S::staged ? n - j : S::staged;
        // The last slice has half the columns if they are enough.
        const int rest = left % S::columns, narrow = rest <= S::columns / 2 ? rest : 0, wide = left - narrow;

        const T* w = work;
        int slice = copies * S::columns * padded;
        if (!packed) stage_caller<S>(op<T>(transb), k, left, plain ? b + j * ldb : b + j, ldb, work, slice);
        else if (copies == 1) w = b + j / S::columns * ldb, slice = ldb;
        else {
            for (int i = 0; i < left; i += S::columns) {
                const int width = i < wide ? S::columns : S::columns / 2;
                stage_doubled(width * padded * S::parts, (const Number*)(b + (j + i) / S::columns * ldb),
                              (Number*)(work + i / S::columns * slice));
            }
        }
        const auto run = [&](auto columns, int from, int count) {
            tiles<S, columns.value, store>(m, count, padded, (const Number*)a, lda * S::parts,
                                           (const Number*)(w + from / S::columns * slice), slice * S::parts,
                                           (Number*)(c + (j + from) * ldc), ldc * S::parts);
        };
        if (wide) run(std::integral_constant<int, S::columns>(), 0, wide);
        if (narrow) run(std::integral_constant<int, S::columns / 2>(), wide, narrow);
    }
}

} // namespace zqr
