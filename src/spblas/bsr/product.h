// C += alpha op(A) B for matrices in block sparse rows, B and C being vectors or a few columns of dense matrices.
#pragma once

#include "spblas/bsr/block.h"

namespace zqr::spblas {

// What the blocks A_ij that are stored do
struct BlockUses {
    struct Use { bool on = false, conjugated = false, subtract = false; };

    enum Part : char { all, lower, upper, neither } part;
    Use own, transposed;  // C_i += alpha A_ij B_j and C_j += alpha A_ij^T B_i
    // The diagonal of a triangle belongs to the sums of its rows, that of a mirrored one is a term of its own.
    enum Kind : char { none, in_triangle, apart, unit } kind;
    Use diagonal = {};

    bool skips(int i, int j) const
    {
        return part == lower ? j > i : part == upper ? j < i : part == neither && j != i;
    }
};

// How products are rounded. Lines of elements lie along memory or across it.
struct BlockRounding {
    struct Line { Alpha place; bool lanes; } along, across;
    Line triangle;        // lines along memory in blocks of the diagonal
    bool triangle_apart;  // those of mirrored triangles are summed before they join C
};
struct Lanes { bool along, across, triangle; };

// alpha multiplies the sum of a line, each of its elements, or elements along memory and numbers of B across it.
inline constexpr BlockRounding::Line later = {Alpha::later, false}, by_entry = {Alpha::entry, false};
inline constexpr BlockRounding alpha_last = {later, later, later, false};
inline constexpr BlockRounding alpha_first = {by_entry, by_entry, by_entry, false};
constexpr BlockRounding alpha_on_both(Lanes lanes)
{
    return {{Alpha::entry, lanes.along}, {Alpha::vector, lanes.across}, {Alpha::entry, lanes.triangle}, true};
}

template <int constant_size, BlockRounding rounding, class T, class Columns>
void multiply_blocks(int first, int last, const Blocks<T>& a, const BlockUses& uses, T alpha, Columns x, Columns y)
{
    using Row = typename Columns::Row;
    using Scale = Factor<typename Columns::Value>;
    constexpr bool later = rounding.along.place == Alpha::later;
    const int n = constant_size ? constant_size : a.size;

    // Blocks by columns are transposed ones by rows.
    const auto along = a.by_columns ? uses.transposed : uses.own, across = a.by_columns ? uses.own : uses.transposed;
    const bool lower = (uses.part == BlockUses::lower) != a.by_columns;
    const auto factor = [&](BlockUses::Use use) {
        const T signed_alpha = use.subtract ? -alpha : alpha;
        return Scale{x.factor(&signed_alpha), use.conjugated};
    };
    const Scale of_along = factor(along), of_across = factor(across), of_diagonal = factor(uses.diagonal);

    const auto add_block = [&](const T* s, int p, int q) ZQR_LAMBDA {
        if (along.on) {
            if constexpr (rounding.along.lanes) {
                for (int r = 0; r < n; r++)
                    y.store(p + r,
                            add_line<rounding.along.place, true>(y.load(p + r), n, s + r * n, 1, of_along, x, q));
            } else add_lines<rounding.along.place, false>(n, s, n, 1, of_along, x, q, y, p);
        }
        if (across.on) add_lines<rounding.across.place, rounding.across.lanes>(n, s, 1, n, of_across, x, p, y, q);
    };

    // What a triangle and its mirror image, if they are used, add to a row
    const auto add_along = [&](Row& sum, const T* s, int count, int from) ZQR_LAMBDA {
        if (!along.on) return;
        const auto line = [&](Row start) ZQR_LAMBDA {
            return add_line<rounding.triangle.place, rounding.triangle.lanes>(start, count, s, 1, of_along, x, from);
        };
        if (later && along.subtract) sum = sum - line(Row{});
        else if (rounding.triangle_apart && across.on) sum += line(Row{});
        else sum = line(sum);
    };
    const auto add_across = [&](Row& sum, const T* s, int count, int from) ZQR_LAMBDA {
        if (!across.on) return;
        const auto line = [&](Row start) ZQR_LAMBDA {
            return add_line<rounding.across.place, false>(start, count, s, n, of_across, x, from);
        };
        sum = later && across.subtract ? sum - line(Row{}) : line(sum);
    };
    const auto add_triangle = [&](const T* s, int p) ZQR_LAMBDA {
        const bool with_diagonal = uses.kind == BlockUses::in_triangle;
        for (int r = 0; r < n; r++) {
            const Row old = y.load(p + r);
            Row sum = later ? Row{} : old;
            const int end = r + with_diagonal, next = r + !with_diagonal;  // of the elements before r, and after it
            if (lower) add_along(sum, s + r * n, end, p);
            else add_across(sum, s + r, end, p), add_along(sum, s + r * n + next, n - next, p + next);
            if (uses.kind == BlockUses::apart)
                sum = add_line<rounding.along.place, false>(sum, 1, s + r * (n + 1), 1, of_diagonal, x, p + r);
            if (lower) add_across(sum, s + next * n + r, n - next, p + next);
            y.store(p + r, later ? old + sum * x.factor(&alpha) : sum);
            if (uses.kind == BlockUses::unit) y.store(p + r, y.load(p + r) + x.load(p + r) * x.factor(&alpha));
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

// ---- The matrix as it is, times a vector

// f(at, k) for register k of n numbers
template <class T, int n, class F> ZQR_INLINE void each_register(F f)
{
    constexpr int size = Pack<T>::size, whole = n / size;
    unroll<whole>([&](auto k) ZQR_LAMBDA { f(At<T, true>{k * size}, k); });
    unroll<n - whole * size>([&](auto k) ZQR_LAMBDA { f(At<T, false>{whole * size + k}, whole + k); });
}

// Calls use(i, at, sum) for the rows of A x, a register of block row i at a time. Until a row of blocks is complete,
// its sums stay in registers: those of neighbouring rows side by side if blocks lie by columns, else each in parts.
template <int n, bool by_columns, class T, class Use>
ZQR_INLINE void multiply_rows(int first, int last, const Blocks<T>& a, const T* x, Use use)
{
    for (int i = first; i < last; i++) {
        Pack<T> sums[n] = {};
        a.each(i, [&](int j, const T* s) ZQR_LAMBDA {
            const T* xj = x + j * n;
            each_register<T, n>([&](auto at, auto k) ZQR_LAMBDA {
                if constexpr (by_columns) {
                    const auto number = [&](int c) ZQR_LAMBDA { return at.whole ? all(xj[c]) : load1(xj + c); };
                    Pack<T> sum = at.load(s) * number(0);
                    unroll<n - 1>([&](auto c) ZQR_LAMBDA { sum += at.load(s + (c + 1) * n) * number(c + 1); });
                    sums[k] += sum;
                } else {
                    const Pack<T> numbers = at.load(xj);
                    unroll<n>([&](auto r) ZQR_LAMBDA { sums[r] += at.load(s + r * n) * numbers; });
                }
            });
        });
        if constexpr (by_columns) each_register<T, n>([&](auto at, auto k) ZQR_LAMBDA { use(i, at, sums[k]); });
        else unroll<n>([&](auto r) ZQR_LAMBDA { join(sums[r]), use(i, At<T, false>{r}, sums[r]); });
    }
}

} // namespace zqr::spblas
