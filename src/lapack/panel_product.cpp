// The product that each column of a tridiagonal reduction needs: y = beta y + alpha H x, where only the last k columns
// (upper) or the first k (lower) of the symmetric or Hermitian H are not zero.
#include "blas/level2/sweep.h"
#include "zqr/service.h"

namespace zqr::lapack {
using namespace blas;
namespace {

// What `width` stored columns from j on and their mirror images add.
template <int width, class T>
void add_columns(bool upper, int n, int j, T alpha, const Full<const T>& column, const T* x, T* y)
{
    constexpr Orders order = sizeof(T) == 16 ? Orders("y3210") : left_to_right;
    const Columns<T, width> block(column, j, j);
    const Pack<T> factor = all(alpha);
    Pack<T> t[width], s[width] = {};
    set_factors(t, factor, x + j, 1);

    const auto add_block = [&] {
        for (int r = 0; r < width; r++) {
            Pack<T> sum = load1(y + j + r);
            for (int k = 0; k < width; k++) {
                const T* stored = (r < k) == upper ? block.at[k] + r : block.at[r] + k;
                if (r == k) {
                    // The diagonal is real, whatever its imaginary parts hold.
                    if constexpr (is_complex<T>) sum.v += spread<0>(load1(stored).v) * t[k].v;
                    else sum += load1(stored) * t[k];
                } else sum += conj(load1(stored), (r < k) != upper) * t[k];
            }
            store1(y + j + r, sum);
        }
    };
    const auto add_sums = [&] {
        for (int r = 0; r < width; r++) store1(y + j + r, load1(y + j + r) + s[r] * factor);
    };

    const int from = upper ? 0 : j + width, to = upper ? j : n;
    Rows<T> rows = {y + from, 1};
    if (!upper) add_block();
    add_and_dot<order>(to - from, 0, Columns<T, width>(column, j, from), t, x + from, 1, rows, s);
    add_sums();
    if (upper) add_block();
}

template <class T>
void multiply_panel(const char* uplo, const int* order, const int* columns, const T* alpha, const T* a, const int* lda,
                    const T* x, const int*, const T* beta, T* y)
{
    const int n = *order, k = std::min(*columns, n);
    if (n < 1 || k < 1) return;
    scale(n, *beta, y, 1);
    const bool upper = is(uplo, 'U');
    // Reproducible results: one column at a time. Otherwise four share a pass.
    const int in_fours = zqr_serv_cbwr_get(1) == 1 ? k / 4 * 4 : 0;
    const Full<const T> column = {a, *lda};
    for (int done = 0; done < in_fours; done += 4)
        add_columns<4>(upper, n, upper ? n - done - 4 : done, *alpha, column, x, y);
    for (int done = in_fours; done < k; done++)
        add_columns<1>(upper, n, upper ? n - done - 1 : done, *alpha, column, x, y);
}

} // namespace

#define SYMV(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##symv_nb, multiply_panel<T>)
#define HEMV(l, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##l##hemv_nb, multiply_panel<T>)
ZQR_SD(SYMV) ZQR_CZ(HEMV)

} // namespace zqr::lapack
