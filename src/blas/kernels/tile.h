// The register tile: a few rows by a few columns of C, summed over all steps of the inner dimension.
//
// Products are rounded before they are added, sums start at zero and take their steps in order; C is added last.
#pragma once

#include "blas/gemm/pack.h"
#include "common/simd.h"
#include <xmmintrin.h>

namespace zqr::blas {

template <class T, bool is_second> struct KernelSet : GemmTile<T, is_second> {
    using Element = T;
    using Number = Real<T>;
    using Packing = GemmTile<T, is_second>;
    static constexpr bool second = is_second, complex = is_complex<T>;
    static constexpr int parts = complex ? 2 : 1, lanes = 16 / sizeof(Number);
    static constexpr int steps = Packing::unit;  // in one turn of the loop; a sum for each, joined at the end
    static constexpr int tile_rows = Packing::rows * (steps == 1 ? 2 : 1), tile_columns = complex ? 1 : 2;
    static constexpr int staged = Packing::columns == 4 ? 2 : 8;  // columns of B that are staged at a time
};

// ---- The loop over the turns
//
// In assembler: left to the compiler, the sums wander through memory. %0 to %3 are the sums, %4 and %5 two numbers of B
// for each turn: of two columns, or the parts of a complex one. They meet two vectors of A, at p and q. With more than
// four sums the loads would hold up the arithmetic. So few have no time to lose: every instruction counts, and so does
// multiplying twice before adding.

// Staged registers, staged complex numbers, numbers in place.
#define LOAD_REGISTERS(b) "movaps .Li*32(" b "), %4\n movaps .Li*32+16(" b "), %5\n"
#define LOAD_PARTS(b) "movddup .Li*16(" b "), %4\n movddup .Li*16+8(" b "), %5\n"
#define LOAD_DOUBLES(b) "movddup (" b "), %4\n movddup (" b ",%[second]), %5\n add %[turn], " b "\n"
#define LOAD_FLOATS(b)                                                                              \
    "movss (" b "), %4\n shufps $0, %4, %4\n movss (" b ",%[second]), %5\n shufps $0, %5, %5\n" \
    "add %[turn], " b "\n"

// s += a b0 (or -=), t += a b1. The last products with b0 and b1 spoil them, which saves copies.
#define MULTIPLY(f, a, b0, add, s, b1, t)                                          \
    "movaps " a ", %6\n movaps %6, %7\n mul" f " " b0 ", %6\n mul" f " " b1 ", %7\n " \
    add f " %6, " s "\n add" f " %7, " t "\n"
#define MULTIPLY_LAST(f, a, b0, add, s, b1, t) \
    "mul" f " " a ", " b0 "\n " add f " " b0 ", " s "\n mul" f " " a ", " b1 "\n add" f " " b1 ", " t "\n"

#define REAL(load, f)                                                                      \
    load("%[b]") MULTIPLY(f, ".Li*%c[a_turn](%[p])", "%4", "add", "%0", "%5", "%1")         \
    "movaps .Li*%c[a_turn](%[q]), %6\n" MULTIPLY_LAST(f, "%6", "%4", "add", "%2", "%5", "%3")
// The real parts of A, and the imaginary ones. The order matters: some columns begin with these.
#define RE(multiply, f, a, s, t) multiply(f, ".Li*32(" a ")", "%4", "add", s, "%5", t)
#define IM(multiply, f, a, s, t) multiply(f, ".Li*32+16(" a ")", "%5", "sub", s, "%4", t)
#define COMPLEX(load, f, first, last)                                                         \
    load("%[b]") first(MULTIPLY, f, "%[p]", "%0", "%1") last(MULTIPLY, f, "%[p]", "%0", "%1") \
    first(MULTIPLY, f, "%[q]", "%2", "%3") last(MULTIPLY_LAST, f, "%[q]", "%2", "%3")

// One vector of A, or both of its parts, and twice as many numbers of B: the others start at q.
#define WIDE_REAL(load, f)                                                                             \
    load("%[b]") "movaps .Li*16(%[p]), %6\n" MULTIPLY_LAST(f, "%6", "%4", "add", "%0", "%5", "%1")     \
    load("%[q]") MULTIPLY_LAST(f, "%6", "%4", "add", "%2", "%5", "%3")
#define WIDE_COMPLEX(load, f)                                                                     \
    load("%[b]") RE(MULTIPLY, f, "%[p]", "%0", "%1") IM(MULTIPLY_LAST, f, "%[p]", "%0", "%1")     \
    load("%[q]") RE(MULTIPLY, f, "%[p]", "%2", "%3") IM(MULTIPLY_LAST, f, "%[p]", "%2", "%3")

#define LOOP(text)                                                                                                   \
    asm volatile("1: .set .Li, 0\n .rept %c[times]\n" text ".set .Li, .Li+1\n .endr\n"                              \
                 "add $%c[times]*%c[a_turn], %[p]\n add $%c[times]*%c[q_turn], %[q]\n"                               \
                 "add $%c[times]*%c[b_turn], %[b]\n decl %[loops]\n jnz 1b"                                          \
                 : "+x"(sum[0]), "+x"(sum[1]), "+x"(sum[2]), "+x"(sum[3]), "=&x"(b0), "=&x"(b1), "=&x"(x), "=&x"(y), \
                   [p] "+r"(at.p), [q] "+r"(at.q), [b] "+r"(at.b), [loops] "+m"(loops)                               \
                 : [times] "i"(times), [a_turn] "i"(a_turn), [q_turn] "i"(wide ? 0 : a_turn),                        \
                   [b_turn] "i"(staged ? 16 * S::tile_columns : 0), [second] "r"(to.second), [turn] "r"(to.turn)     \
                 : "cc", "memory")

struct Reading { const void *p, *q, *b; };

// How many bytes after the first number of B the second one is, and those for the next turn, if B is in place.
struct Strides { ptrdiff_t second, turn; };

template <class S, int times, bool odd, bool staged, bool wide, class Vector>
ZQR_INLINE void add_turns(int loops, Reading& at, Strides to, Vector (&sum)[4])
{
    if (loops == 0) return;
    Vector b0, b1, x, y;
    constexpr int a_turn = 16 * S::parts * S::steps;
    constexpr bool single = sizeof b0[0] == 4;
    if constexpr (wide) {
        if constexpr (S::complex && single) LOOP(WIDE_COMPLEX(LOAD_FLOATS, "ps"));
        else if constexpr (S::complex) LOOP(WIDE_COMPLEX(LOAD_DOUBLES, "pd"));
        else if constexpr (single) LOOP(WIDE_REAL(LOAD_FLOATS, "ps"));
        else LOOP(WIDE_REAL(LOAD_DOUBLES, "pd"));
    } else if constexpr (!S::complex) {
        if constexpr (staged && single) LOOP(REAL(LOAD_REGISTERS, "ps"));
        else if constexpr (staged) LOOP(REAL(LOAD_REGISTERS, "pd"));
        else if constexpr (single) LOOP(REAL(LOAD_FLOATS, "ps"));
        else LOOP(REAL(LOAD_DOUBLES, "pd"));
    } else if constexpr (odd) {
        if constexpr (single) LOOP(COMPLEX(LOAD_PARTS, "ps", IM, RE));
        else LOOP(COMPLEX(LOAD_PARTS, "pd", IM, RE));
    } else {
        if constexpr (staged && single) LOOP(COMPLEX(LOAD_PARTS, "ps", RE, IM));
        else if constexpr (staged) LOOP(COMPLEX(LOAD_PARTS, "pd", RE, IM));
        else if constexpr (single) LOOP(COMPLEX(LOAD_FLOATS, "ps", RE, IM));
        else LOOP(COMPLEX(LOAD_DOUBLES, "pd", RE, IM));
    }
}
#undef LOAD_REGISTERS
#undef LOAD_PARTS
#undef LOAD_DOUBLES
#undef LOAD_FLOATS
#undef MULTIPLY
#undef MULTIPLY_LAST
#undef REAL
#undef RE
#undef IM
#undef COMPLEX
#undef WIDE_REAL
#undef WIDE_COMPLEX
#undef LOOP

// ---- The tile

// a0 b0 a1 b1 ..., of it the first or the second register.
template <int half, class Vector> ZQR_INLINE Vector interleave(Vector a, Vector b)
{
    constexpr int i = half * sizeof a / sizeof a[0] / 2;
    if constexpr (sizeof a[0] == 8) return __builtin_shufflevector(a, b, i, i + 2);
    else return __builtin_shufflevector(a, b, i, i + 4, i + 1, i + 5);
}
// The sums of neighbours in a, then in b.
template <class Vector> ZQR_INLINE Vector add_pairs(Vector a, Vector b)
{
    if constexpr (sizeof a[0] == 8) return __builtin_shufflevector(a, b, 0, 2) + __builtin_shufflevector(a, b, 1, 3);
    else return __builtin_shufflevector(a, b, 0, 2, 4, 6) + __builtin_shufflevector(a, b, 1, 3, 5, 7);
}

// C += A B, or C = A B to `store`, of it the first m rows, one panel or all, and the first n columns. A has two panels,
// or one if a turn takes two steps. A `wide` tile has one and twice the columns, the others `ldb` after the first.
// `odd` is the column's place in B modulo 2.
template <class S, bool odd, bool staged, bool wide, bool store, class Number = typename S::Number>
ZQR_INLINE void tile(int m, int n, const Number* a, int lda, const Number* b, int ldb, Strides to, int turns, Number* c,
                     int ldc)
{
    using Vector = typename Pack<Number>::Vector;
    constexpr int height = S::parts * (S::steps == 1 && !wide ? 2 : 1), width = S::tile_columns * (wide ? 2 : 1);
    // C of later tiles: with few turns their own order would come too late.
    constexpr int ahead = 8 * height * 16;
    for (int j = 0; j < width; j++) _mm_prefetch((const char*)((uintptr_t)(c + j * ldc) + ahead), _MM_HINT_T0);
    Reading at = {a, wide ? b + ldb : a + (S::steps == 1 ? lda : S::lanes), b};
    Vector sum[4] = {};
    // Loops of many short turns end with a branch that no processor foresees: a tenth of the time.
    add_turns<S, 16, odd, staged, wide>(turns / 16, at, to, sum);
    add_turns<S, 4, odd, staged, wide>(turns % 16 / 4, at, to, sum);
    add_turns<S, 1, odd, staged, wide>(turns % 4, at, to, sum);

    const auto finish = [&](int i, int j, Vector v) __attribute__((always_inline)) {
        Number* cij = c + i * S::lanes + j * ldc;
        if (i < m * S::parts / S::lanes && j < n) zqr::store(cij, Pack<Number>{store ? v : v + load(cij).v});
    };
    constexpr int row = wide ? 0 : S::parts, column = wide ? S::tile_columns : 0;  // of the second pair of sums
    if constexpr (S::complex) {
        finish(0, 0, interleave<0>(sum[0], sum[1])), finish(1, 0, interleave<1>(sum[0], sum[1]));
        finish(row, column, interleave<0>(sum[2], sum[3])), finish(row + 1, column, interleave<1>(sum[2], sum[3]));
    } else if constexpr (S::steps == 1) {
        finish(0, 0, sum[0]), finish(0, 1, sum[1]);
        finish(row, column, sum[2]), finish(row, column + 1, sum[3]);
    } else finish(0, 0, add_pairs(sum[0], sum[2])), finish(0, 1, add_pairs(sum[1], sum[3]));
}

} // namespace zqr::blas
