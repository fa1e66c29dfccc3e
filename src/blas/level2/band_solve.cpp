// x := inv(op(A)) x for a triangular band matrix with k diagonals beside the main one.
#include "blas/level2/triangular_band.h"

namespace zqr::blas {
namespace {

// Once x[j] is solved, its multiple of column j is taken from the rows still open. An upper matrix
// is therefore solved from the last element back, a lower one from the first on.
template <bool upper, bool contiguous, class T>
void solve(int n, int k, bool unit, Full<const T> column, T* x, int inc)
{
    int i = 0;
    if (contiguous && k > 0) {
        // Columns j and j + 1: all rows that both have, then the one that only the second column solved has.
        for (; i + 1 < n; i += 2) {
            // Pairs are formed right up to the matrix's edge here, so both ends of the shared
            // range are cut. Upper with n = 8, k = 2 and i = 0: j is 6, column 7 has rows 5 and 6,
            // column 6 has 4 and 5; they share row 5, and far is 4.
            const int j = upper ? n - 2 - i : i, outer = upper ? j : j + 1, far = upper ? outer - k : outer + k;
            const int from = upper ? std::max(far + 1, 0) : j + 2, to = upper ? j : std::min(far, n);
            solve_block<upper ? Orders("y10") : Orders("y01"), upper, 2>(j, from, to, unit, column, x, 1);
            // This has to follow solve_block, because it needs the solved x[outer] and not the old
            // one.
            if (far >= 0 && far < n) x[far] = x[far] - column(outer)[far] * x[outer];
        }
    }
    for (; i < n; i++) {
        const int j = upper ? n - 1 - i : i;
        const auto [from, to] = beside(upper, j, n, k);
        solve_block<"y0", upper, 1>(j, from, to, unit, column, x, contiguous ? 1 : inc);
    }
}

// Elements j and j + 1. The far row, which one of them lacks, has its turn where the walk over the rows meets it.
template <bool upper, class T> void solve_transposed_pair(int j, int k, const Options& how, Full<const T> column, T* x)
{
    // Neither end is checked: the caller must see to it that the far row exists. It does so by
    // pairing only from i = k on; lower with n = 10, k = 3 and i = 3 gives j = 5 and far = 9, the
    // last row.
    const int outer = upper ? j : j + 1, far = upper ? j - k : j + 1 + k;
    const int from = upper ? far + 1 : j + 2, to = upper ? j : far;
    const Columns<T, 2> shared(column, j, from);
    Pack<T> s[2];
    load_block(s, x + j, 1);
    const auto take_far_row = [&] { s[outer - j] -= conj(load1(column(outer) + far), how.conjugate) * load1(x + far); };
    if (upper) {
        const int p = is_complex<T> ? peel(x + from) : peel(shared.at[1]);
        dot(to - from, p, Minus<T, 2>{shared}, how.conjugate, x + from, 1, s);
        take_far_row();
    } else {
        take_far_row();
        dot_upwards<-1>(to - from, shared, how.conjugate, x + from, 1, s);
    }
    // Rows j and j + 1 were left out of the range above, so the element that links the two
    // unknowns and the diagonal are still to be dealt with.
    finish_block<upper>(j, how, s, column, x, 1);
}

template <bool upper, bool contiguous, class T>
void solve_transposed(int n, int k, const Options& how, Full<const T> column, T* x, int inc)
{
    for (int i = 0; i < n; i++) {
        const int j = upper ? i : n - 1 - i;
        const auto [from, to] = beside(upper, j, n, k);
        if (!contiguous) {
            solve_transposed_block<upper, false, 1>(j, from, to, how, column, x, inc);
        } else if (i < k || k == 0 || i + 1 == n) {
            // The first k elements have shorter columns, and the last may lack a partner. With k =
            // 0 there is nothing beside the diagonal to share.
            solve_transposed_block<upper, true, 1>(j, from, to, how, column, x, 1);
        } else {
            // A pair is named by its smaller index, hence j - 1 when walking down. The extra i++
            // steps over the second element.
            solve_transposed_pair<upper>(upper ? j : j - 1, k, how, column, x);
            i++;
        }
    }
}

template <class T> void tbsv(const Options& how, int n, int k, Full<const T> column, T* x, int inc)
{
    choose(how.upper, inc == 1, [&](auto upper, auto contiguous) {
        if (how.plain) solve<upper, contiguous>(n, k, how.unit, column, x, inc);
        else solve_transposed<upper, contiguous>(n, k, how, column, x, inc);
    });
}

template <class T> void tbsv_by_vectors(const Options& how, int n, int k, Full<const T> column, T* x, int inc)
{
    by_columns(how.upper, how.upper != how.plain, n, k, column, x, inc,
        [&](T* xj, const T* diagonal, int length, const T* beside, T* run) {
            // A plain solve divides first and then takes the solved value out of the open rows; a
            // transposed one first subtracts the terms of the elements already solved and divides
            // last.
            Pack<T> t = load1(xj);
            if (!how.plain) t -= dot_product(length, how.conjugate, beside, run, inc);
            if (!how.unit) t = divide(t, conjugate(load1(diagonal), how.conjugate));
            store1(xj, t);
            if (how.plain) add_multiple(length, {-t.v}, beside, run, inc);
        });
}

// The vector routines win for middle sizes.
template <class T> void complex_tbsv(const Options& how, int n, int k, Full<const T> column, T* x, int inc)
{
    // From n = 1500 on, 8-byte elements keep to the vector routines only while k is at most 500;
    // 16-byte elements leave them above n = 700 whatever k is.
    const bool by_vectors = sizeof(T) == 16 ? n >= 64 && n <= 700
                                            : n >= (how.plain ? 500 : 200) && (n < 1500 || k <= 500);
    (by_vectors ? tbsv_by_vectors<T> : tbsv<T>)(how, n, k, column, x, inc);
}

} // namespace

#define REAL(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbsv, on_band<T, tbsv>)
#define COMPLEX(l, T)                                                        \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbsv_f, on_band<T, tbsv>)                \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbsv_vial1, on_band<T, tbsv_by_vectors>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbsv, on_band<T, complex_tbsv>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
