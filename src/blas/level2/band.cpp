// Products with a symmetric or Hermitian band matrix of which one triangle is stored.
#include "blas/level2/triangle.h"
#include <algorithm>

namespace zqr::blas {
namespace {

template <bool upper, bool unit>
constexpr Recipe single = {1, unit ? on_y : none, "y0", {upper ? "y0s" : "y0", "", "", ""}};

// Columns j and j + 1. Below the first k columns, or above the last, each has one row that the other lacks.
template <bool upper, class T>
void add_pair(int j, int k, T alpha, Full<const T> column, const T* x, T* y)
{
    const bool head = upper && j < k;
    const T *a = column(j), *b = column(j + 1);
    const T t = alpha * x[j], u = alpha * x[j + 1], cross = k == 0 ? 0 : upper ? b[j] : a[j + 1];
    const int from = !upper ? j + 2 : head ? 0 : j - k + 1, to = upper ? j : j + k + 1;
    T sums[2] = {0, 0};
    if (!upper) y[j] = a[j] * t + y[j], y[j + 1] = b[j + 1] * u + y[j + 1];
    if (head) {
        sums[0] = x[j + 1] * cross;
    } else if (k > 0 && upper) {
        const T edge = a[j - k];
        sums[0] = x[j - k] * edge + x[j + 1] * cross;
        sums[1] = cross * x[j];
        y[j - k] = edge * t + y[j - k];
    } else if (k > 0) {
        const T edge = b[j + k + 1];
        sums[0] = x[j + 1] * cross;
        sums[1] = x[j + k + 1] * edge + x[j] * cross;
        y[j + k + 1] = edge * u + y[j + k + 1];
    }

    Rows<T> rows = {y + from, 1};
    const Pack<T> factors[2] = {all(t), all(u)};
    Pack<T> s[2] = {load1(&sums[0]), load1(&sums[1])};
    add_and_dot<left_to_right>(to - from, peel(rows.p), Columns<T, 2>(column, j, from), factors, x + from, 1, rows, s);

    if (upper) {
        y[j] = (a[j] * t + y[j]) + alpha * s[0].first();
        const T own = head ? (cross * t + y[j + 1]) + b[j + 1] * u : b[j + 1] * u + y[j + 1];
        y[j + 1] = own + alpha * s[1].first();
    } else {
        y[j] = y[j] + alpha * s[0].first();
        y[j + 1] = y[j + 1] + alpha * s[1].first();
    }
}

template <bool upper, class T>
void add_columns(int n, int k, T alpha, Full<const T> column, const T* x, int incx, T* y, int incy)
{
    const Pack<T> factor = all(alpha);
    const auto add_single = [&](int j, auto unit) {
        const int from = upper ? std::max(0, j - k) : j + 1, to = upper ? j : std::min(n, j + k + 1);
        constexpr bool one = decltype(unit)::value;
        add_block<single<upper, one>, upper, 1>(j, from, to, factor, column, x, one ? 1 : incx, y, one ? 1 : incy);
    };
    if (incx != 1 || incy != 1) {
        for (int j = 0; j < n; j++) add_single(j, std::false_type{});
        return;
    }
    // Real columns go in pairs, but not across the place where the band begins to be whole, nor in the lower tail.
    const auto add_range = [&](int from, int to, bool pairs) {
        int j = from;
        if constexpr (!is_complex<T>) {
            for (; pairs && j + 1 < to; j += 2) add_pair<upper>(j, k, alpha, column, x, y);
        }
        for (; j < to; j++) add_single(j, std::true_type{});
    };
    const int middle = upper ? std::min(n, k) : std::max(n - k, 0);
    add_range(0, middle, true);
    add_range(middle, n, upper);
}

// A band is a full matrix with a leading dimension smaller by one.
template <class T>
void sbmv(const char* uplo, const int* order, const int* diagonals, const T* factor, const T* a, const int* lda,
    const T* x, const int* incx, const T* beta, T* y, const int* incy)
{
    const int n = *order, k = *diagonals, ix = *incx, iy = *incy;
    if (n < 1) return;
    const T alpha = *factor;
    if (!begin(alpha, n, x, ix, *beta, n, y, iy)) return;
    if (is(uplo, 'U')) add_columns<true>(n, k, alpha, Full<const T>{a + k, *lda - 1}, x, ix, y, iy);
    else add_columns<false>(n, k, alpha, Full<const T>{a, *lda - 1}, x, ix, y, iy);
}
} // namespace

#define REAL(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##sbmv, sbmv<T>)
#define COMPLEX(l, T) ZQR_EXPORT_AS(zqr_blas_r7v_##l##hbmv, sbmv<T>)
ZQR_SD(REAL)
ZQR_CZ(COMPLEX)

} // namespace zqr::blas
