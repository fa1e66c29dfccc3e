// Double precision, A on the left: four rows at a time, with the rows that they feed updated from packed panels of A.
#include "blas/level3/triangular_tile.h"

namespace zqr::blas {
namespace {

using System = TriangularSystem<double>;
using Vector = Vector<double>;

// A panel is op(A) by groups of four rows, in them by pairs of columns, in these by rows.
template <bool transposed> void pack_panel(const double* a, int lda, int rows, int steps, double* panel)
{
    for (int i = 0; i < rows; i += 4)
        for (int k = 0; k < steps; k += 2)
            for (int r = 0; r < 4; r++)
                for (int p = 0; p < 2; p++)
                    *panel++ = transposed ? a[k + p + (i + r) * lda] : a[i + r + (k + p) * lda];
}

// C -= P X for n columns. Even and odd steps have sums of their own.
template <int rows, int steps>
void update(int n, const double* panel, const double* x, int ldx, double* c, int ldc)
{
    for (; n > 0; n--, x += ldx, c += ldc) {
        const Vector* p = (const Vector*)panel;
        for (int i = 0; i < rows; i += 4) {
            Vector sum[4] = {};
            const double* xk = x;
            int pairs = steps / 2;
            asm("" : "+r"(pairs));  // g++ takes a quarter longer if it knows the number
#pragma GCC unroll 2
            for (; pairs > 0; pairs--, xk += 2, p += 4)
                for (int r = 0; r < 4; r++) sum[r] += p[r] * load(xk).v;
            for (int r = 0; r < 4; r += 2) {
                const Vector even = __builtin_shufflevector(sum[r], sum[r + 1], 0, 2);
                const Vector odd = __builtin_shufflevector(sum[r], sum[r + 1], 1, 3);
                store(c + i + r, Pack<double>{load(c + i + r).v - (odd + even)});
            }
        }
    }
}

// Up to four unknowns from the given one on, by substitution; two columns fill a register. The second four of eight
// lose their share of the first like the rows of a panel.
template <int rows, bool forward, bool second> void substitute(const System& s, int first)
{
    double* const b = s.b + first;
    const int ldb = s.ldb, before = forward ? -4 : 4;
    const bool unit = s.unit;
    const auto row = [](int i) { return forward ? i : rows - 1 - i; };  // of the unknown that is solved as number i
    // Constant indices keep the factors where the sweep reads them.
    const double one = 1, *const a = s.place(first, first);
    const int down = s.place(1, 0) - s.a, across = s.place(0, 1) - s.a;
    Vector f[rows][rows], g[rows][4];
    unroll<rows>([&](auto i) ZQR_LAMBDA {
        const double* const factors = a + row(i) * down;
        unroll<i>([&](auto k) ZQR_LAMBDA { f[i][k] = all(factors[row(k) * across]).v; });
        f[i][i] = all(unit ? one : factors[row(i) * across]).v;
        if constexpr (second) unroll<4>([&](auto k) ZQR_LAMBDA { g[i][k] = all(factors[(before + k) * across]).v; });
    });
    constexpr int together = rows % 2 ? 1 : 2;
    sweep<double>(s.n, 0, [&](auto at) {
        trans::Tile<double, together> x[rows / together];
        const auto unknown = [&](int i) -> Vector& { return x[row(i) / together].row[row(i) % together].v; };
        for (int i = 0; i < rows; i += together) x[i / together] = load_rows<together>(at, b + i, ldb);
        if constexpr (second) {
            const auto low = load_rows<2>(at, b + before, ldb), high = load_rows<2>(at, b + before + 2, ldb);
            for (int i = 0; i < rows; i++) {
                Vector sum[2] = {};
                for (int k = 0; k < 4; k++) sum[k % 2] += g[i][k] * (k < 2 ? low : high).row[k % 2].v;
                unknown(i) -= sum[1] + sum[0];
            }
        }
        for (int i = 0; i < rows; i++) {
            for (int k = 0; k < i; k++) unknown(i) -= f[i][k] * unknown(k);
            if (!unit) unknown(i) /= f[i][i];
        }
        for (int i = 0; i < rows; i += together) store_rows(at, b + i, ldb, x[i / together]);
    });
}
template <int rows, bool second = false> void substitute(const System& s, int first)
{
    s.forward() ? substitute<rows, true, second>(s, first) : substitute<rows, false, second>(s, first);
}

template <int rows, int steps> void subtract(const System& s, int to, int from)
{
    alignas(16) double panel[rows * steps];
    if (s.op == Op::plain) pack_panel<false>(s.a + to + from * s.lda, s.lda, rows, steps, panel);
    else pack_panel<true>(s.a + from + to * s.lda, s.lda, rows, steps, panel);
    update<rows, steps>(s.n, panel, s.b + from, s.ldb, s.b + to, s.ldb);
}

// The `rows` unknowns from `at` on.
template <int rows> void solve_rows(const System& s, int at)
{
    constexpr int half = rows / 2;
    const int from = s.forward() ? at : at + half, to = s.forward() ? at + half : at;
    if constexpr (rows == 4) substitute<4>(s, at);
    else if constexpr (rows == 8) substitute<4>(s, from), substitute<4, true>(s, to);
    else {
        solve_rows<half>(s, from);
        subtract<half, half>(s, to, from);
        solve_rows<half>(s, to);
    }
}

// Solves the leading ones of the unknowns `at` to `end`, takes them out of the rows of the others, most of these
// `together` at a time, and leaves the others.
template <int rows, int together> void solve_leading(const System& s, int& at, int& end)
{
    const int from = s.forward() ? at : end - rows;
    solve_rows<rows>(s, from);
    s.forward() ? at += rows : end -= rows;
    int to = at;
    for (; end - to >= together; to += together) subtract<together, rows>(s, to, from);
    for (; end - to >= 4; to += 4) subtract<4, rows>(s, to, from);
}

// The unknowns before `end`, a multiple of four.
void solve_fours(const System& s, int end)
{
    int at = 0;
    for (int left = end; left >= 8 || left == 4; left = end - at)
        left >= 32 ? solve_leading<32, 16>(s, at, end) : left >= 16 ? solve_leading<16, 8>(s, at, end)
        : left >= 8 ? solve_leading<8, 4>(s, at, end) : solve_leading<4, 4>(s, at, end);
}
} // namespace

// The last unknowns that fill no group of four go by themselves.
void solve_panel(const System& s)
{
    const int odd = s.m % 4, fours = s.m - odd;
    if (!odd) return solve_fours(s, s.m);
    const auto solve_odd = [&] { (odd == 1 ? substitute<1> : odd == 2 ? substitute<2> : substitute<3>)(s, fours); };
    const Block first = {0, fours, fours, odd}, last = {fours, odd, 0, fours};
    if (!s.forward()) solve_odd(), s.subtract(last, 0, s.n);
    solve_fours(s, fours);
    if (s.forward()) s.subtract(first, 0, s.n), solve_odd();
}

// ---- Exported names

namespace {

void solve_by_fours(const System& s) { solve_fours(s, s.m); }

template <bool upper, bool transposed, auto solve>
void solve_entry(const char* diag, const int* m, const int* n, const double* a, const int* lda, double* b,
                 const int* ldb)
{
    constexpr Op op = transposed ? Op::transposed : Op::plain;
    if (*n > 0) solve(System{true, upper, is(diag, 'U'), op, *m, *n, a, *lda, b, *ldb});
}

template <bool upper, bool transposed>
void solve_four(const char* diag, const int* n, const double* a, const int* lda, double* b, const int* ldb)
{
    constexpr Op op = transposed ? Op::transposed : Op::plain;
    if (*n > 0) substitute<4>(System{true, upper, is(diag, 'U'), op, 4, *n, a, *lda, b, *ldb}, 0);
}

template <bool transposed> void pack_entry(const double* a, const int* lda, const int* m, const int* n, double* panel)
{
    pack_panel<transposed>(a, *lda, *m, *n, panel);
}

template <int rows, int steps>
void update_entry(const int* n, const double* panel, const int*, const double* x, const int* ldx, double* c,
                  const int* ldc)
{
    update<rows, steps>(*n, panel, x, *ldx, c, *ldc);
}
} // namespace

#define SOLVES(name, upper, transposed)                                                                \
    ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_##name##_r, solve_entry<upper, transposed, solve<double>>)        \
    ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_##name##_rec, solve_entry<upper, transposed, solve<double>>)      \
    ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_##name##_by_4_a, solve_entry<upper, transposed, solve_by_fours>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_##name##_by_4_u, solve_entry<upper, transposed, solve_by_fours>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_dtrsm_##name##_4, solve_four<upper, transposed>)
SOLVES(lln, false, false) SOLVES(llt, false, true) SOLVES(lun, true, false) SOLVES(lut, true, true)

ZQR_EXPORT_AS(zqr_blas_r7v_dgtran_dtrsm, pack_entry<false>)
ZQR_EXPORT_AS(zqr_blas_r7v_dgtrat_dtrsm, pack_entry<true>)

#define UPDATES(rows, steps)                                                                        \
    ZQR_EXPORT_AS(zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_a, update_entry<rows, steps>)       \
    ZQR_EXPORT_AS(zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_u, update_entry<rows, steps>)
UPDATES(4, 4) UPDATES(4, 8) UPDATES(4, 16) UPDATES(4, 32) UPDATES(8, 8) UPDATES(8, 16) UPDATES(16, 16) UPDATES(16, 32)

} // namespace zqr::blas
