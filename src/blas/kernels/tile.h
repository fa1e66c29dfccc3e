// The register tile: a few rows by a few columns of C, summed over all steps of the inner dimension.
//
// A and B come packed. Products are rounded before they are added, sums start at zero and take their steps in
// order; C is added last. Four sums are best: six leave too few registers for operands and lose a fifth.
#pragma once

#include "blas/gemm/pack.h"
#include "common/simd.h"
#include <utility>
#include <xmmintrin.h>

namespace zqr {

template <class T, bool wqe> struct KernelSet : GemmTile<T, wqe> {
    using Element = T;
    using Number = Real<T>;
    using Tile = GemmTile<T, wqe>;
    static constexpr bool second = wqe, complex = is_complex<T>;
    static constexpr int parts = complex ? 2 : 1;
    static constexpr int steps = Tile::unit;  // taken at a time; a sum for each, joined at the end
    static constexpr Form form = sizeof(Number) == 4 && steps == 1 ? Form::doubled : Form::plain;
    static constexpr int step_size = parts * steps * (form == Form::doubled ? 2 : 1);  // numbers of a column of B
    static constexpr int staged = Tile::columns == 4 ? 4 : 8;  // columns of B that are staged at a time
};

// A vector full of the 8 bytes at p.
template <class Vector> ZQR_INLINE Vector repeat8(const void* p)
{
    const double d = load8(p);
    return (Vector)Doubles{d, d};
}

// 8 bytes of any numbers.
typedef double Eight __attribute__((may_alias, aligned(4)));

// One step of a complex tile, in assembler: left to the compiler, the sums don't stay in their registers.
// re += a.re b.re - a.im b.im and im += a.re b.im + a.im b.re, in this order; an `odd` column starts with a.im.
#define COLUMN(p, x, y, first, second, re, im, plus, minus)                     \
    "movaps " first ", %%xmm4\n movaps " second ", %%xmm5\n"                    \
    "movddup " re ", %%xmm6\n movaps %%xmm6, %%xmm7\n"                          \
    "mul" p " %%xmm4, %%xmm7\n add" p " %%xmm7, " x "\n mul" p " %%xmm5, %%xmm6\n" \
    "movddup " im ", %%xmm7\n"                                                  \
    "mul" p " %%xmm7, %%xmm4\n " plus p " %%xmm4, " y "\n"                      \
    "mul" p " %%xmm5, %%xmm7\n add" p " %%xmm6, " y "\n " minus p " %%xmm7, " x "\n"
#define COMPLEX_STEP(type, p)                                                                              \
    template <int columns, bool odd>                                                                       \
    ZQR_INLINE void complex_step(type (&x)[columns][2], const type* a, const Eight* b)                     \
    {                                                                                                      \
        if constexpr (columns == 1)                                                                        \
            asm(COLUMN(p, "%0", "%1", "%2", "%3", "%4", "%5", "add", "sub")                                \
                : "+x"(x[0][0]), "+x"(x[0][1]) : "m"(a[0]), "m"(a[1]), "m"(b[0]), "m"(b[1])                \
                : "xmm4", "xmm5", "xmm6", "xmm7");                                                         \
        else if constexpr (odd)                                                                            \
            asm(COLUMN(p, "%0", "%1", "%4", "%5", "%6", "%7", "add", "sub")                                \
                COLUMN(p, "%3", "%2", "%5", "%4", "%8", "%9", "sub", "add")                                \
                : "+x"(x[0][0]), "+x"(x[0][1]), "+x"(x[1][0]), "+x"(x[1][1])                               \
                : "m"(a[0]), "m"(a[1]), "m"(b[0]), "m"(b[1]), "m"(b[2]), "m"(b[3])                         \
                : "xmm4", "xmm5", "xmm6", "xmm7");                                                         \
        else                                                                                               \
            asm(COLUMN(p, "%0", "%1", "%4", "%5", "%6", "%7", "add", "sub")                                \
                COLUMN(p, "%2", "%3", "%4", "%5", "%8", "%9", "add", "sub")                                \
                : "+x"(x[0][0]), "+x"(x[0][1]), "+x"(x[1][0]), "+x"(x[1][1])                               \
                : "m"(a[0]), "m"(a[1]), "m"(b[0]), "m"(b[1]), "m"(b[2]), "m"(b[3])                         \
                : "xmm4", "xmm5", "xmm6", "xmm7");                                                         \
    }
COMPLEX_STEP(Pack<double>::Vector, "pd")
COMPLEX_STEP(Pack<float>::Vector, "ps")

// Calls f(0), ..., f(n - 1) with constants. Arrays indexed by them can live in registers.
template <int n, class F> ZQR_INLINE void each(F f)
{
    [&]<int... i>(std::integer_sequence<int, i...>) __attribute__((always_inline)) {
        (f(std::integral_constant<int, i>()), ...);
    }(std::make_integer_sequence<int, n>());
}

// C += A B, or C = A B to `store`, for S::rows rows of each panel of A and the first `wanted` of the columns. The
// numbers of B for one turn stand `column` apart, those for the next turn `step` further.
template <class S, int panels, int columns, bool store, class Number = typename S::Number>
ZQR_INLINE void tile(const Number* a, int lda, const Number* b, int column, int step, int k, Number* c, int ldc,
                     int wanted)
{
    using Vector = typename Pack<Number>::Vector;
    constexpr int lanes = 16 / sizeof(Number), vectors = S::parts * S::steps;  // of a panel, in one turn
    const Number* next = a + (panels == 2 ? lda : lanes);
    Vector x[columns][2] = {};
    each<columns>([&](auto j) { _mm_prefetch((const char*)(c + j * ldc), _MM_HINT_T0); });
#pragma GCC unroll 4
    for (int turns = k / S::steps; turns > 0; turns--) {
        if constexpr (S::complex) complex_step<columns, !S::second>(x, (const Vector*)a, (const Eight*)b);
        else {
            const Vector p = *(const Vector*)a, q = panels * vectors == 2 ? *(const Vector*)next : p;
            each<columns>([&](auto j) __attribute__((always_inline)) {
                const Number* at = b + j * column;
                const Vector v = S::steps * sizeof(Number) == 16 ? load(at).v : repeat8<Vector>(at);
                x[j][0] += v * p;
                if (panels * vectors == 2) x[j][1] += v * q;
            });
        }
        a += vectors * lanes;
        next += vectors * lanes;
        b += step;
    }

    each<columns>([&](auto j) __attribute__((always_inline)) {
        if (j >= wanted) return;
        const auto finish = [&](int i, Vector v) __attribute__((always_inline)) {
            Number* to = c + j * ldc + i;
            zqr::store(to, Pack<Number>{store ? v : v + load(to).v});
        };
        const Vector p = x[j][0], q = x[j][1];
        if constexpr (S::complex && lanes == 4) {
            finish(0, __builtin_shufflevector(p, q, 0, 4, 1, 5));
            finish(4, __builtin_shufflevector(p, q, 2, 6, 3, 7));
        } else if constexpr (S::complex) {
            finish(0, __builtin_shufflevector(p, q, 0, 2));
            finish(2, __builtin_shufflevector(p, q, 1, 3));
        } else if constexpr (S::steps == 1) {
            finish(0, p);
            if (panels == 2) finish(lanes, q);
        } else if constexpr (lanes == 4)
            finish(0, __builtin_shufflevector(p, q, 0, 2, 4, 6) + __builtin_shufflevector(p, q, 1, 3, 5, 7));
        else finish(0, __builtin_shufflevector(p, q, 0, 2) + __builtin_shufflevector(p, q, 1, 3));
    });
}

} // namespace zqr
