// The updates of a tridiagonal reduction, on one triangle and there only in the last (upper) or first (lower) columns:
//     of rank 2     A += alpha x y^H + conj(alpha) y x^H
//     of rank 2k    C -= A B^H + B A^H
// Each element takes its terms one by one in this order, for real matrices too.
#include "blas/level2/sweep.h"

namespace zqr::lapack {
using namespace blas;
namespace {

// ---- Rank 2

// Some rows of neighbouring columns: a += x t + y u, each column with its own t and u. Inline, so that these stay in
// registers: behind pointers they might change with each store.
template <int columns, class T>
ZQR_INLINE void add_products(int rows, const Full<T>& column, int i, int j, const T* x, const T* y, const Pack<T>* t,
                             const Pack<T>* u)
{
    T* a[columns];
    for (int k = 0; k < columns; k++) a[k] = column(j + k) + i;
    x += i;
    y += i;
    sweep<T>(rows, 0, [&](auto at) {
        fetch_ahead(at, rows, a, columns * column.lda);
        const Pack<T> xi = at.load(x), yi = at.load(y);
        for (int k = 0; k < columns; k++) at.store(a[k], at.load(a[k]) + xi * t[k] + yi * u[k]);
    });
}

template <class T>
void update_rank_2(const char* uplo, const int* order, const int* columns, const T* factor, const T* x, const int*,
                   const T* y, const int*, T* a, const int* lda)
{
    const int n = *order, k = std::min(*columns, n);
    if (n < 1 || k < 1) return;
    const bool upper = is(uplo, 'U');
    const Pack<T> alpha = all(*factor);
    const Full<T> column = {a, *lda};
    in_blocks<2, 1>(upper ? n - k : 0, upper ? n : k, [&](auto width, int j) {
        Pack<T> t[width], u[width];
        for (int c = 0; c < width; c++) {
            t[c] = conj(all(y[j + c])) * alpha;
            u[c] = conjugate(all(x[j + c]) * alpha);
        }
        const int shared = j + width - 1;  // the first row that two lower columns share, the end for upper ones
        if (upper) add_products<width>(j + 1, column, 0, j, x, y, t, u);
        else add_products<width>(n - shared, column, shared, j, x, y, t, u);
        if (width == 2) {
            const int alone = upper ? 1 : 0;
            add_products<1>(1, column, j + alone, j + alone, x, y, t + alone, u + alone);
        }
        if constexpr (is_complex<T>)
            for (int c = 0; c < width; c++) column(j + c)[j + c].im = 0;
    });
}

// ---- Rank 2k

template <class T> struct Rank2k {
    static constexpr int size = Pack<T>::size, steps = 32, block = is_complex<T> ? 8 : 16;
    const T *a, *b;
    int lda, ldb, k;

    // A tile of C: some registers, or with `whole` false a single row, by some columns. In this order all of it stays
    // in registers, and loads don't hold up the sums.
    template <int columns, int registers, bool whole>
    static ZQR_INLINE void tile(int count, const Pack<T>* x, const By<T>* by, T* c, int ldc)
    {
        const At<T, whole> at = {0};
        Pack<T> sum[columns][registers];
        for (int j = 0; j < columns; j++)
            for (int r = 0; r < registers; r++) sum[j][r] = at.load(c + j * ldc + r * size);
        for (; count--; by += columns) {
            for (int r = 0; r < registers; r++) {
                const Pack<T> xr = keep(*x++);
                for (int j = 0; j < columns; j++) sum[j][r] = keep(sum[j][r] - by[j](xr));
            }
        }
        for (int j = 0; j < columns; j++)
            for (int r = 0; r < registers; r++) at.store(c + j * ldc + r * size, sum[j][r]);
    }

    // Rows i .. i + m - 1, columns j .. j + n - 1; c is the corner. Both factors pass through buffers: columns that lie
    // a power of two apart would push each other out of the cache.
    void subtract(int i, int m, int j, int n, T* c, int ldc) const
    {
        alignas(16) char memory[2 * steps * block * sizeof(By<T>)];
        auto* const factors = (By<T>*)memory;
        for (int l = 0; l < k; l += steps) {
            const int terms = 2 * std::min(steps, k - l);
            // The terms of an element in turn: a column of A and one of B
            const auto each_term = [&](int row, auto take) {
                const T *p = a + row + l * lda, *q = b + row + l * ldb;
                for (int t = 0; t < terms; t += 2, p += lda, q += ldb) take(p, q), take(q, p);
            };
            for (int j0 = 0; j0 < n; j0 += block) {
                const int width = std::min(block, n - j0);
                By<T>* next = factors;
                in_blocks<2, 1>(j0, j0 + width, [&](auto columns, int c) {
                    each_term(j + c, [&](const T*, const T* y) {
                        for (int q = 0; q < columns; q++) {
                            By<T> by = gather(y + q, 0);
                            if constexpr (is_complex<T>) by.b.v = -by.b.v;  // x conj(y)
                            *next++ = by;
                        }
                    });
                });
                const auto rows = [&](auto registers, auto whole, int r) {
                    Pack<T> x[2 * steps * registers], *next = x;
                    each_term(i + r, [&](const T* from, const T*) {
                        for (int q = 0; q < registers; q++) *next++ = At<T, whole>{0}.load(from + q * size);
                    });
                    in_blocks<2, 1>(0, width, [&](auto columns, int q) {
                        tile<columns, registers, whole>(terms, x, factors + terms * q, c + r + (j0 + q) * ldc, ldc);
                    });
                };
                int r = 0;
                for (; m - r >= 2 * size; r += 2 * size) rows(std::integral_constant<int, 2>(), std::true_type(), r);
                for (; m - r >= size; r += size) rows(std::integral_constant<int, 1>(), std::true_type(), r);
                for (; r < m; r++) rows(std::integral_constant<int, 1>(), std::false_type(), r);
            }
        }
    }

    // The triangle of order n from row and column j on
    void subtract_triangle(bool upper, int j, int n, T* c, int ldc) const
    {
        constexpr int smallest = 8;
        if (n <= smallest) {
            T square[smallest * smallest] = {};
            const auto copy = [&](auto to, int ldto, auto from, int ldfrom) {
                for (int q = 0; q < n; q++)
                    for (int r = upper ? 0 : q; r < (upper ? q + 1 : n); r++) to[r + q * ldto] = from[r + q * ldfrom];
            };
            copy(square, n, c, ldc);
            subtract(j, n, j, n, square, n);
            return copy(c, ldc, square, n);
        }
        const int half = (n / 2 + 7) & ~7, rest = n - half;
        subtract_triangle(upper, j, half, c, ldc);
        if (upper) subtract(j, half, j + half, rest, c + half * ldc, ldc);
        else subtract(j + half, rest, j, half, c + half, ldc);
        subtract_triangle(upper, j + half, rest, c + half + half * ldc, ldc);
    }
};

template <class T>
void update_rank_2k(const char* uplo, const void*, const int* order, const int* k, const int* columns, const void*,
                    const T* a, const int* lda, const T* b, const int* ldb, const void*, T* c, const int* ldc)
{
    const int n = *order, width = std::min(*columns, n), others = n - width;
    if (n < 1 || *k < 1 || width < 1) return;
    const Rank2k<T> product = {a, b, *lda, *ldb, *k};
    if (is(uplo, 'U')) {
        c += others * *ldc;
        product.subtract(0, others, others, width, c, *ldc);
        product.subtract_triangle(true, others, width, c + others, *ldc);
    } else {
        product.subtract_triangle(false, 0, width, c, *ldc);
        product.subtract(width, others, 0, width, c + width, *ldc);
    }
}

} // namespace

#define SYMMETRIC(l, T)                                            \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##syr2_nb, update_rank_2<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##syr2k_nb, update_rank_2k<T>)
#define HERMITIAN(l, T)                                            \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##her2_nb, update_rank_2<T>) \
    ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##her2k_nb, update_rank_2k<T>)
ZQR_SD(SYMMETRIC) ZQR_CZ(HERMITIAN)

} // namespace zqr::lapack
