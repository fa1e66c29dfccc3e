// Unblocked factorizations of small matrices on top of the vector routines.
#include "lapack/auxiliaries.h"
#include "common/division.h"
#include "zqr/blas.h"
#include <algorithm>

namespace zqr::lapack {
namespace {

const int one = 1;

// LU factorization with complete pivoting. Pivots that are too small become the least that is not; info names the last.
template <class T, auto lamch, auto labad, auto swap, auto ger>
void getc2(const int* order, T* a, const int* lda, int* ipiv, int* jpiv, int* info)
{
    using R = Real<T>;
    const int n = *order;
    const auto at = [=, ld = *lda](int i, int j) { return a + i + j * ld; };
    *info = 0;
    if (n <= 0) return;
    const R precision = lamch("P");
    R small = lamch("S") / precision, large = 1 / small;
    labad(&small, &large);
    R least = small;
    for (int i = 0; i < n - 1; i++) {
        // The last of equal magnitudes wins.
        R largest = 0;
        int p = i, q = i;
        for (int j = i; j < n; j++)
            for (int k = i; k < n; k++)
                if (const R m = magnitude(*at(k, j)); m >= largest) largest = m, p = k, q = j;
        if (i == 0) least = std::max(precision * largest, small);
        if (p != i) swap(order, at(p, 0), lda, at(i, 0), lda);
        if (q != i) swap(order, at(0, q), &one, at(0, i), &one);
        ipiv[i] = p + 1;
        jpiv[i] = q + 1;
        if (magnitude(*at(i, i)) < least) {
            *at(i, i) = least;
            *info = i + 1;
        }
        for (int k = i + 1; k < n; k++) *at(k, i) = quotient(*at(k, i), *at(i, i));
        const int rest = n - i - 1;
        const T minus = -T(1);
        ger(&rest, &rest, &minus, at(i + 1, i), &one, at(i, i + 1), lda, at(i + 1, i + 1), lda);
    }
    if ((n == 1 ? modulus(*a) : magnitude(*at(n - 1, n - 1))) < least) {
        *at(n - 1, n - 1) = least;
        *info = n;
    }
    ipiv[n - 1] = jpiv[n - 1] = n;
}

// Dot product of a vector with itself
template <auto dot, class T> ZQR_INLINE Real<T> square(int n, const T* x, int inc)
{
    if constexpr (is_complex<T>) {
        T result;
        dot(&result, &n, x, &inc, x, &inc);
        return result.re;
    } else
        return dot(&n, x, &inc, x, &inc);
}

// Cholesky factorization by rows of U or columns of L. info is written for a pivot that is not positive only.
template <class T, bool upper, auto dot, auto gemv, auto scal>
void potrf(const char*, const int* order, T* a, const int* lda, int* info)
{
    const int n = *order, down = upper ? *lda : 1, right = upper ? 1 : *lda;
    const T minus = -T(1), plus = 1;
    for (int j = 0; j < n; j++) {
        T* const row = a + j * down;  // of the triangle seen as a lower one
        T* const pivot = row + j * right;
        const Real<T> d = real(*pivot) - square<dot>(j, row, right);
        if (!(d > 0)) {
            *pivot = d;
            *info = j + 1;
            return;
        }
        const Real<T> root = std::sqrt(d), reciprocal = 1 / root;
        *pivot = root;
        const int below = n - j - 1;
        if (!below) return;
        const auto conjugate = [&] {
            for (int k = 0; is_complex<T> && k < j; k++) row[k * right] = conj(row[k * right]);
        };
        conjugate();
        gemv(upper ? "T" : "N", upper ? &j : &below, upper ? &below : &j, &minus, row + down, lda, row, &right, &plus,
             pivot + down, &down);
        conjugate();
        scal(&below, &reciprocal, pivot + down, &down);
    }
}

// The larger one, or b if one is a NaN
template <class R> ZQR_INLINE R larger(R a, R b) { return a > b ? a : b; }

// Bunch-Kaufman factorization: L D L^T from the first column on, or U D U^T from the last one back, with blocks of
// order 1 or 2 in D. info names the first column of zeros. "Behind" an element means below it in L, above it in U.
template <class R, bool upper, auto amax, auto swap, auto syr, auto scal>
void sytrf(const char*, const int* order, R* a, const int* lda, int* ipiv, int* info)
{
    constexpr R alpha = 0.6403882032022076;  // (1 + sqrt 17) / 8
    constexpr int way = upper ? -1 : 1;
    const int n = *order;
    const auto at = [=, ld = *lda](int i, int j) { return a + i + j * ld; };
    const auto size = [=](int i, int j) { return std::abs(*at(i, j)); };
    const auto first_behind = [=](int i) { return upper ? 0 : i + 1; };
    const auto count_behind = [=](int i) { return upper ? i : n - 1 - i; };
    // The row of the largest element behind element i of column j
    const auto largest_behind = [=](int i, int j) {
        const int first = first_behind(i), count = count_behind(i);
        return first + amax(&count, at(first, j), &one) - 1;
    };

    *info = 0;
    for (int k = upper ? n - 1 : 0; k >= 0 && k < n;) {
        const R diagonal = size(k, k);
        const int row = count_behind(k) ? largest_behind(k, k) : k;
        const R in_column = row == k ? 0 : size(row, k);
        if (larger(diagonal, in_column) == 0) {
            if (!*info) *info = k + 1;
            ipiv[k] = k + 1;
            k += way;
            continue;
        }

        int p = k, block = 1;
        if (!(diagonal >= alpha * in_column)) {
            const int between = std::abs(row - k), first = std::min(row + upper, k);
            const int column = first + amax(&between, at(row, first), lda) - 1;
            R in_row = size(row, column);
            if (count_behind(row)) in_row = larger(in_row, size(largest_behind(row, row), row));
            if (!(diagonal >= alpha * in_column * (in_column / in_row))) {
                p = row;
                if (!(size(row, row) >= alpha * in_row)) block = 2;
            }
        }

        // Row and column p change places with the last ones of the block.
        const int last = k + way * (block - 1);
        if (p != last) {
            const int behind = count_behind(p), between = std::abs(p - last) - 1, low = std::min(p, last) + 1;
            if (behind) swap(&behind, at(first_behind(p), last), &one, at(first_behind(p), p), &one);
            if (between) swap(&between, at(low, last), &one, at(p, low), lda);
            std::swap(*at(last, last), *at(p, p));
            if (block == 2) std::swap(*at(last, k), *at(p, k));
        }
        ipiv[k] = ipiv[last] = block == 1 ? p + 1 : -(p + 1);

        const int behind = count_behind(last), first = first_behind(last);
        if (behind && block == 1) {
            const R r = 1 / *at(k, k), minus = -r;
            syr(upper ? "U" : "L", &behind, &minus, at(first, k), &one, at(first, first), lda);
            scal(&behind, &r, at(first, k), &one);
        } else if (behind) {
            const R corner = *at(last, k), d = *at(last, last) / corner, e = *at(k, k) / corner;
            const R r = 1 / (d * e - 1) / corner;
            for (int j = last + way; j >= 0 && j < n; j += way) {
                const R x = *at(j, k), y = *at(j, last), u = r * (d * x - y), v = r * (e * y - x);
                const int top = upper ? 0 : j;
                R* const to = at(top, j);
                sweep<R>(count_behind(j) + 1, 0, [=, f = all(u), g = all(v)](auto rows) {
                    rows.store(to, rows.load(to) - rows.load(at(top, k)) * f - rows.load(at(top, last)) * g);
                });
                *at(j, k) = u;
                *at(j, last) = v;
            }
        }
        k = last + way;
    }
}

#define GETC2(p, T, real, ger) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##getc2,                                                                       \
                  getc2<T, zqr_lapack_##real##lamch, zqr_lapack_##real##labad, zqr_blas_##p##swap, zqr_blas_##p##ger>)
GETC2(s, float, s, ger)
GETC2(d, double, d, ger)
GETC2(c, Cx<float>, s, geru)
GETC2(z, Cx<double>, d, geru)

#define POTRF(p, T, triangle, upper, dot, scal)                                                                       \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##potrf_##triangle##_small,                                                    \
                  potrf<T, upper, zqr_blas_##dot, zqr_blas_##p##gemv, zqr_blas_##scal>)
#define EITHER_TRIANGLE(p, T, dot, scal) POTRF(p, T, l, false, dot, scal) POTRF(p, T, u, true, dot, scal)
EITHER_TRIANGLE(s, float, sdot, sscal)
EITHER_TRIANGLE(d, double, ddot, dscal)
EITHER_TRIANGLE(c, Cx<float>, cdotc, csscal)
EITHER_TRIANGLE(z, Cx<double>, zdotc, zdscal)

#define SYTRF(p, T, triangle, upper)                                                                                  \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##sytrf_##triangle##_small,                                                    \
                  sytrf<T, upper, zqr_blas_i##p##amax, zqr_blas_##p##swap, zqr_blas_##p##syr, zqr_blas_##p##scal>)
SYTRF(s, float, l, false)
SYTRF(s, float, u, true)
SYTRF(d, double, l, false)
SYTRF(d, double, u, true)

} // namespace
} // namespace zqr::lapack
