// C += alpha op(A) B for matrices in block sparse rows, B and C being vectors or a few columns of dense matrices.
#pragma once

#include "spblas/bsr/block.h"

namespace zqr::spblas {

// What the blocks A_ij that are stored do
struct BlockUses {
    struct Use { bool on = false, conjugated = false, subtract = false; };

    enum Part : char { all, lower, upper, diagonal } part;
    Use own, transposed;  // C_i += alpha A_ij B_j and C_j += alpha A_ij^T B_i
    // The diagonal of a triangle belongs to the sums of its rows, that of a mirrored one is a term of its own.
    enum Diagonal : char { none, in_triangle, apart, unit } kind;
    bool conjugated_diagonal;

    bool skips(int i, int j) const
    {
        return part == lower ? j > i : part == upper ? j < i : part == diagonal && j != i;
    }
};

// How products are rounded. Lines of elements lie along memory or across it.
struct BlockRounding {
    struct Line { Alpha place; bool lanes; } along, across;
    Line triangle;        // lines along memory in blocks of the diagonal
    bool triangle_apart;  // those of mirrored triangles are summed before they join C
};

template <int constant_size, BlockRounding rounding, class T, class Columns>
void multiply_blocks(int first, int last, const Blocks<T>& a, const BlockUses& uses, T factor, Columns x, Columns y)
{
    using Row = decltype(y.load(0));
    constexpr bool later = rounding.along.place == Alpha::later;
    const int n = constant_size ? constant_size : a.size;
    const Pack<T> alpha = all(factor);

    // Blocks by columns are transposed ones by rows.
    const auto along = a.by_columns ? uses.transposed : uses.own, across = a.by_columns ? uses.own : uses.transposed;
    const bool lower = (uses.part == BlockUses::lower) != a.by_columns;
    const Pack<T> alpha_along = along.subtract ? all(-factor) : alpha, alpha_across = across.subtract ? all(-factor) : alpha;

    const auto add_block = [&](const T* s, int p, int q) ZQR_LAMBDA {
        if (along.on) {
            if constexpr (rounding.along.lanes) {
                for (int r = 0; r < n; r++)
                    y.store(p + r, add_line<rounding.along.place, true>(y.load(p + r), n, s + r * n, 1, along.conjugated, alpha_along, x, q));
            } else add_lines<rounding.along.place, false>(n, s, n, 1, along.conjugated, alpha_along, x, q, y, p);
        }
        if (across.on)
            add_lines<rounding.across.place, rounding.across.lanes>(n, s, 1, n, across.conjugated, alpha_across, x, p, y, q);
    };
    const auto add_triangle = [&](const T* s, int p) ZQR_LAMBDA {
        const bool with_diagonal = uses.kind == BlockUses::in_triangle;
        for (int r = 0; r < n; r++) {
            const auto sum_row = [&](Row sum) ZQR_LAMBDA {
                const int from = lower ? 0 : r + !with_diagonal, to = lower ? r + with_diagonal : n;
                const int above = lower ? r + !with_diagonal : 0, below = lower ? n : r + with_diagonal;
                const auto mirrored = [&] ZQR_LAMBDA {
                    if (across.on)
                        sum = add_line<rounding.across.place, false>(sum, below - above, s + above * n + r, n, across.conjugated, alpha_across, x, p + above);
                };
                if (!lower) mirrored();
                if (along.on) {
                    const auto line = [&](Row start) ZQR_LAMBDA {
                        return add_line<rounding.triangle.place, rounding.triangle.lanes>(start, to - from, s + r * n + from, 1, along.conjugated, alpha_along, x, p + from);
                    };
                    if (rounding.triangle_apart && across.on) sum += line(Row{});
                    else sum = line(sum);
                }
                if (uses.kind == BlockUses::apart)
                    sum = add_line<rounding.along.place, false>(sum, 1, s + r * (n + 1), 1, uses.conjugated_diagonal, alpha, x, p + r);
                if (lower) mirrored();
                return sum;
            };
            const Row old = y.load(p + r);
            y.store(p + r, later ? old + sum_row(Row{}) * alpha : sum_row(old));
            if (uses.kind == BlockUses::unit) y.store(p + r, y.load(p + r) + x.load(p + r) * alpha);
        }
    };

    for (int i = first; i < last; i++) {
        a.each(i, [&](int j, const T* s) ZQR_LAMBDA {
            if (uses.skips(i, j)) return;
            if (i == j && uses.part != BlockUses::all) add_triangle(s, i * n);
            else if (a.by_columns) add_block(s, j * n, i * n);
            else add_block(s, i * n, j * n);
        });
    }
}

} // namespace zqr::spblas
