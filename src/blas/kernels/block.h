// A block of C from a packed block of A and a block of B, packed or in the caller's matrix.
#pragma once

#include "blas/kernels/tile.h"
#include <type_traits>

namespace zqr {

template <class S>
__attribute__((noinline)) void stage_caller(Op op, int k, int n, const typename S::Element* b, int ldb,
                                            typename S::Element* work, int slice)
{
    using T = typename S::Element;
    if (op == Op::plain) pack_b<T, S::second, Op::plain, S::form>(k, n, b, ldb, work, slice);
    else if (op == Op::transposed) pack_b<T, S::second, Op::transposed, S::form>(k, n, b, ldb, work, slice);
    else if constexpr (S::complex) pack_b<T, S::second, Op::conjugated, S::form>(k, n, b, ldb, work, slice);
}

// Writes each of n real numbers twice.
template <class Number> __attribute__((noinline)) void stage_doubled(int n, const Number* b, Number* work)
{
    for (int i = 0; i < n; i++) work[2 * i] = work[2 * i + 1] = b[i];
}

// A tile of fewer rows of C than the kernel computes.
template <class S, int columns, bool store>
__attribute__((noinline)) void low_tile(int m, const typename S::Number* a, const typename S::Number* b, int k,
                                        typename S::Number* c, int ldc, int wanted)
{
    constexpr int height = S::rows * S::parts;
    alignas(16) typename S::Number sums[columns * height];
    tile<S, columns, true>(a, b, k, sums, height, columns);
    for (int j = 0; j < wanted && j < columns; j++)
        for (int i = 0; i < m * S::parts; i++) {
            auto& to = c[i + j * ldc];
            to = store ? sums[i + j * height] : sums[i + j * height] + to;
        }
}

// The tiles of m rows and n columns, slice by slice; a panel of A stays in the cache for all slices.
template <class S, int columns, bool store>
__attribute__((noinline)) void tiles(int m, int n, int k, const typename S::Number* a, int lda,
                                     const typename S::Number* b, int slice, typename S::Number* c, int ldc)
{
    for (; m > 0; m -= S::rows, a += lda, c += S::rows * S::parts)
        for (int j = 0; j < n; j += columns) {
            const auto w = b + j / columns * slice;
            if (m >= S::rows) tile<S, columns, store>(a, w, k, c + j * ldc, ldc, n - j);
            else low_tile<S, columns, store>(m, a, w, k, c + j * ldc, ldc, n - j);
        }
}

// The same with B in the caller's matrix. For few rows a copy of it takes longer than it saves.
template <class S, bool store, bool plain>
__attribute__((noinline)) void tiles_in_place(int m, int n, int k, const typename S::Number* a, int lda,
                                              const typename S::Number* b, int ldb, typename S::Number* c, int ldc)
{
    const int column = plain ? ldb : 1, step = plain ? 1 : ldb;
    for (int j = 0; j < n; j += S::columns, b += S::columns * column, c += S::columns * ldc)
        for (int i = 0; i < m; i += S::rows)
            tile<S, S::columns, store>(a + i / S::rows * lda, b, column, step, k, c + i, ldc, S::columns);
}

template <class S, bool store>
void multiply(const char* transb, int m, int n, int k, const typename S::Element* a, int lda,
              const typename S::Element* b, int ldb, typename S::Element* c, int ldc, typename S::Element* work,
              bool packed)
{
    using Number = typename S::Number;
    const int padded = (k + S::granule - 1) / S::granule * S::granule;
    constexpr int copies = S::form == Form::doubled ? 2 : 1;
    const Op b_op = packed ? Op::plain : op<typename S::Element>(transb);
    int j = 0;
    if constexpr (S::step_size == 1) {
        const bool plain = b_op == Op::plain;
        if (!packed && m <= (plain ? 32 : 6)) {
            const auto run = plain ? tiles_in_place<S, store, true> : tiles_in_place<S, store, false>;
            run(m, j = n / S::columns * S::columns, k, a, lda, b, ldb, c, ldc);
        }
    }
    for (; j < n; j += S::staged) {
        int slice = copies * S::columns * padded;
        const typename S::Element* w = work;
        const int left = n - j < S::staged ? n - j : S::staged;
        const int whole = left / S::columns * S::columns, rest = left - whole;
        const bool narrow = rest && rest <= S::columns / 2;  // the last slice has half the columns
        if (!packed) stage_caller<S>(b_op, k, left, b_op == Op::plain ? b + j * ldb : b + j, ldb, work, slice);
        else if (copies == 1) w = b + j / S::columns * ldb, slice = ldb;
        else {
            for (int i = 0; i < left; i += S::columns) {
                const int width = narrow && i == whole ? S::columns / 2 : S::columns;
                stage_doubled(width * padded * S::parts, (const Number*)(b + (j + i) / S::columns * ldb),
                              (Number*)(work + i / S::columns * slice));
            }
        }
        const auto run = [&](auto columns, int from, int count) {
            if (count) tiles<S, columns.value, store>(m, count, padded, (const Number*)a, lda * S::parts,
                                                 (const Number*)(w + from / S::columns * slice), slice * S::parts,
                                                 (Number*)(c + (j + from) * ldc), ldc * S::parts);
        };
        run(std::integral_constant<int, S::columns>(), 0, narrow ? whole : left);
        if (narrow) run(std::integral_constant<int, S::columns / 2>(), whole, rest);
    }
}

} // namespace zqr
