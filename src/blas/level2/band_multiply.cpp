// x := op(A) x for a triangular band matrix with k diagonals beside the main one.
#include "blas/level2/triangular_band.h"

namespace zqr::blas {
namespace {

// Columns j and j + 1: all rows that both have, then the one that only the outer column has.
template <bool upper, class T> void multiply_pair(int j, int n, int k, bool unit, Full<const T> column, T* x)
{
    // Outer is the column that reaches one row further from the diagonal than its partner, and far
    // is that row. Upper with j = 4 and k = 2: column 4 has rows 2 and 3, column 5 has 3 and 4, so
    // outer is 4, far is 2 and the shared range is row 3 alone.
    const int outer = upper ? j : j + 1, far = upper ? outer - k : outer + k;
    // Kept before multiply_block overwrites x[outer], since the far row needs the old value.
    const T t = x[outer];
    // The lower range is not cut at n: multiply forms lower pairs only where the far row lies
    // within the matrix.
    const int from = upper ? std::max(far + 1, 0) : j + 2, to = upper ? j : far;
    multiply_block<"y01", upper ? downwards : upwards, upper, 2>(j, from, to, unit, column, x, 1);
    if (far >= 0 && far < n) x[far] = x[far] + column(outer)[far] * t;
}

// Column j must meet the x[j] that was passed in. In an upper matrix later columns add to x[j], so
// columns go in ascending order; in a lower one earlier columns do, so they go from the last back.
template <bool upper, bool contiguous, class T>
void multiply(int n, int k, bool unit, Full<const T> column, T* x, int inc)
{
    const auto single = [&](int j, int step) {
        const auto [from, to] = beside(upper, j, n, k);
        multiply_block<"y0", upwards, upper, 1>(j, from, to, unit, column, x, step);
    };
    if (!contiguous) {
        for (int i = 0; i < n; i++) single(upper ? i : n - 1 - i, inc);
    } else if (upper) {
        int j = 0;
        // With k = 0 the far row would be the outer diagonal element itself, and its product would
        // be added a second time.
        if (k > 0) for (; j + 1 < n; j += 2) multiply_pair<upper>(j, n, k, unit, column, x);
        for (; j < n; j++) single(j, 1);
    } else {
        int j = n - 1;
        // The last k columns are cut short by the matrix's end and go singly. With n = 10 and k =
        // 2 these are 9 and 8; the first pair is then 6 and 7, with far row 9.
        for (; j >= std::max(n - k, 0); j--) single(j, 1);
        if (k > 0) for (; j > 0; j -= 2) multiply_pair<upper>(j - 1, n, k, unit, column, x);
        for (; j >= 0; j--) single(j, 1);
    }
}

// The sum that s begins, over the rows away from the diagonal: complex products go in pairs.
template <class T, class Product> ZQR_INLINE Pack<T> add_pairs(Pack<T> s, int rows, Product p)
{
    int i = 0;
    if (sizeof(T) == 8 && rows >= 4) {
        Pack<T> second = {};
        for (; rows - i >= 4; i += 4) s += p(i) + p(i + 1), second += p(i + 2) + p(i + 3);
        s += second;
    }
    for (; rows - i >= 2; i += 2) s += p(i) + p(i + 1);
    return i < rows ? s + p(i) : s;
}

// Each x[j] is stored as soon as its sum is complete, so the order must be such that no later sum
// needs the old x[j]: upper matrices start at the last element, lower ones at the first.
template <bool upper, bool contiguous, class T>
void multiply_transposed(int n, int k, const Options& how, Full<const T> column, T* x, int inc)
{
    for (int i = 0; i < n; i++) {
        const int j = upper ? n - 1 - i : i;
        const auto [from, to] = beside(upper, j, n, k);
        const T* const a = column(j);
        const auto product = [&](int row) { return conj(load1(a + row), how.conjugate) * load1(x + row * inc); };
        Pack<T> s[1] = {how.unit ? load1(x + j * inc) : product(j)};
        if constexpr (contiguous) {
            // Whole columns of single complex numbers go in pairs; the inner one tells where registers begin.
            const int inner = upper ? j - 1 : j + 1;
            // Both columns of a pair have all k rows here. The inner one only supplies the address
            // for peel, so that columns i and i + 1 use the same one; the sum still reads column
            // j.
            const bool pair = is_complex<T> && i % 2 == 0 && i + 1 < n - k;
            const int p = peel(pair ? column(inner) + from + inner - j : a + from);
            dot(to - from, p, Columns<T, 1>(column, j, from), how.conjugate, x + from, 1, s);
        } else if constexpr (is_complex<T>) {
            s[0] = add_pairs(s[0], to - from, [&](int i) { return product(upper ? j - 1 - i : j + 1 + i); });
        } else if constexpr (upper) {
            dot_upwards<1>(to - from, Columns<T, 1>(column, j, from), false, x + from * inc, inc, s);
        } else {
            const int p = sizeof(T) == 4 ? -1 : peel(a + from);
            dot(to - from, p, Columns<T, 1>(column, j, from), false, x + from * inc, inc, s);
        }
        store1(x + j * inc, s[0]);
    }
}

template <class T> void tbmv(const Options& how, int n, int k, Full<const T> column, T* x, int inc)
{
    choose(how.upper, inc == 1, [&](auto upper, auto contiguous) {
        if (how.plain) multiply<upper, contiguous>(n, k, how.unit, column, x, inc);
        else multiply_transposed<upper, contiguous>(n, k, how, column, x, inc);
    });
}

// Where the vector routines win.
template <class T> bool by_vectors(const Options& how, int n, int k)
{
    // Beyond these sizes a wide band goes back to the blocks: 16-byte elements with n = 1000
    // qualify for k = 500 but not for k = 600.
    if (sizeof(T) == 16) return n > 100 && (n < 901 || k < 501);
    return n >= (!how.plain ? 300 : how.upper ? 500 : 100) && (n < 1401 || k < 501);
}

template <class T> void complex_tbmv(const Options& how, int n, int k, Full<const T> column, T* x, int inc)
{
    if (!by_vectors<T>(how, n, k)) return tbmv(how, n, k, column, x, inc);
    // The second argument is true where columns must go in ascending order, as in the routines
    // above: upper plain and lower transposed.
    by_columns(how.upper, how.upper == how.plain, n, k, column, x, inc,
        [&](T* xj, const T* diagonal, int length, const T* beside, T* run) {
            const auto times_diagonal = [&](Pack<T> t) {
                return how.unit ? t : conj(load1(diagonal), how.conjugate) * t;
            };
            const Pack<T> t = load1(xj);
            if (how.plain) {
                add_multiple(length, t, beside, run, inc);
                store1(xj, times_diagonal(t));
            } else {
                store1(xj, times_diagonal(t) + dot_product(length, how.conjugate, beside, run, inc));
            }
        });
}

} // namespace

#define REAL(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbmv, on_band<T, tbmv>)
#define COMPLEX(l, T)                                         \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbmv_f, on_band<T, tbmv>) \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##tbmv, on_band<T, complex_tbmv>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
