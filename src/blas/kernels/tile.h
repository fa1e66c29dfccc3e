// The register tile: a few rows by a few columns of C, summed over all steps of the inner dimension.
//
// A and B come packed. Products are rounded before they are added, sums start at zero and take their steps in
// order; C is added last. Four sums fill the registers best, each fed by one load per product.
#pragma once

#include "blas/gemm/pack.h"
#include "common/simd.h"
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

// One step of a complex column: re += a.re b.re - a.im b.im and im += a.re b.im + a.im b.re, in this order, or
// for an `odd` column with the parts of a in the other order. Left to the compiler, the sums leave their registers.
#define COLUMN_STEP(type, p, name, plus, minus)                                                              \
    ZQR_INLINE void name(type& x, type& y, const type& first, const type& second, const Eight& re, const Eight& im) \
    {                                                                                                        \
        type a, b, t, u;                                                                                     \
        asm("movaps %[first], %[a]\n movaps %[second], %[b]\n"                                               \
            "movddup %[re], %[t]\n movaps %[t], %[u]\n"                                                      \
            "mul" p " %[a], %[u]\n add" p " %[u], %[x]\n mul" p " %[b], %[t]\n"                              \
            "movddup %[im], %[u]\n"                                                                          \
            "mul" p " %[u], %[a]\n " plus p " %[a], %[y]\n"                                                  \
            "mul" p " %[b], %[u]\n add" p " %[t], %[y]\n " minus p " %[u], %[x]"                             \
            : [x] "+x"(x), [y] "+x"(y), [a] "=&x"(a), [b] "=&x"(b), [t] "=&x"(t), [u] "=&x"(u)               \
            : [first] "m"(first), [second] "m"(second), [re] "m"(re), [im] "m"(im));                         \
    }
COLUMN_STEP(Pack<double>::Vector, "pd", column_step, "add", "sub")
COLUMN_STEP(Pack<double>::Vector, "pd", odd_column_step, "sub", "add")
COLUMN_STEP(Pack<float>::Vector, "ps", column_step, "add", "sub")
COLUMN_STEP(Pack<float>::Vector, "ps", odd_column_step, "sub", "add")
#undef COLUMN_STEP

// C += A B, or C = A B to `store`, for S::rows rows and the first `wanted` of the columns.
template <class S, int columns, bool store>
ZQR_INLINE void tile(const typename S::Number* a, const typename S::Number* b, int k, typename S::Number* c, int ldc,
                     int wanted)
{
    using Number = typename S::Number;
    using Vector = typename Pack<Number>::Vector;
    constexpr int lanes = 16 / sizeof(Number), sums = S::parts * S::steps;
    Vector x[columns][2] = {};
#pragma GCC unroll 4
    for (int j = 0; j < columns; j++) _mm_prefetch((const char*)(c + j * ldc), _MM_HINT_T0);
#pragma GCC unroll 4
    for (int turns = k / S::steps; turns > 0; turns--) {
        const Vector* rows = (const Vector*)a;
#pragma GCC unroll 4
        for (int j = 0; j < columns; j++) {
            const Number* q = b + j * S::step_size;
            if constexpr (S::complex) {
                const Eight &re = *(const Eight*)q, &im = *(const Eight*)(q + S::step_size / 2);
                if (!S::second && j % 2) odd_column_step(x[j][1], x[j][0], rows[1], rows[0], re, im);
                else column_step(x[j][0], x[j][1], rows[0], rows[1], re, im);
            } else {
                const Vector v = S::steps * sizeof(Number) == 16 ? load(q).v : repeat8<Vector>(q);
                x[j][0] += v * rows[0];
                if (sums == 2) x[j][1] += v * rows[1];
            }
        }
        a += sums * lanes;
        b += columns * S::step_size;
    }
#pragma GCC unroll 4
    for (int j = 0; j < columns && j < wanted; j++, c += ldc) {
        const auto finish = [&](int i, Vector v) { zqr::store(c + i, Pack<Number>{store ? v : v + load(c + i).v}); };
        const Vector p = x[j][0], q = x[j][1];
        if constexpr (S::complex && lanes == 4) {
            finish(0, __builtin_shufflevector(p, q, 0, 4, 1, 5));
            finish(4, __builtin_shufflevector(p, q, 2, 6, 3, 7));
        } else if constexpr (S::complex) {
            finish(0, __builtin_shufflevector(p, q, 0, 2));
            finish(2, __builtin_shufflevector(p, q, 1, 3));
        } else if constexpr (sums == 1) finish(0, p);
        else if constexpr (lanes == 4)
            finish(0, __builtin_shufflevector(p, q, 0, 2, 4, 6) + __builtin_shufflevector(p, q, 1, 3, 5, 7));
        else finish(0, __builtin_shufflevector(p, q, 0, 2) + __builtin_shufflevector(p, q, 1, 3));
    }
}

} // namespace zqr
