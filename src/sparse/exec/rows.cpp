// Some compressed rows times a vector. Only the length of rows is read from their positions: values and columns begin
// with the first row, and x is where column 0 would be.
#include "sparse/exec/dot.h"

namespace zqr::sparse {
namespace {

// Real numbers in groups of four with a sum for each number of a register, the rest one by one
template <class T> ZQR_INLINE Pack<T> sum_groups(int count, const T* values, const int* columns, const T* x)
{
    Pack<T> sum = {};
    int p = 0;
    for (; p + 4 <= count; p += 4)
        for (int k = 0; k < 4; k += sum.size) {
            const At<T, true> at = {p + k};
            sum += at.load(values) * at.load(x, columns);
        }
    if (sizeof(T) == 4) sum.v += exchange<1>(sum.v);
    sum.v += exchange<2>(sum.v);
    for (; p < count; p++) {
        const At<T, false> at = {p};
        sum += at.load(values) * at.load(x, columns);
    }
    return sum;
}

// y = alpha A x + beta y for rows `first` to before `end`, where all values are 1 if there are none.
template <class T, bool has_values>
ZQR_INLINE void multiply_rows(int first, int end, T beta, T alpha, T* y, Real<T>* dot, const T* x, const T* values,
                              const int* starts, const int* columns)
{
    const Pack<T> by_alpha = all(alpha), by_beta = all(beta);
    const bool keeps = (has_values && !is_complex<T>) || !(beta == 0);
    const double average = (double)(starts[end] - starts[first]) / (end - first);
    const bool long_rows = has_values && !is_complex<T> && average > (sizeof(T) == 4 ? 6 : 3);
    Real<T> total = 0;
    for (int i = first; i < end; i++) {
        const int count = starts[i + 1] - starts[i];
        Pack<T> sum = {};
        if constexpr (!has_values)
            sweep<T>(count, sizeof(T) == 8 ? 0 : -1, [&](auto at) ZQR_LAMBDA { sum += at.load(x, columns); }, sum);
        else {
            if (long_rows) {
                if constexpr (!is_complex<T>) sum = sum_groups(count, values, columns, x);
            } else
                sweep<T>(count, is_complex<T> ? 0 : -1,
                         [&](auto at) ZQR_LAMBDA { sum += at.load(values) * at.load(x, columns); }, sum);
            values += count;
        }
        columns += count;
        const Pack<T> product = sum * by_alpha;
        store1(y + i, keeps ? load1(y + i) * by_beta + product : product);
        if (dot) total = add_dot(1, x + i, y + i, total);
    }
    if (dot) *dot = total;
}

template <class T>
void multiply(int first, int end, int, T beta, T alpha, T* y, const T* x, const T* values, const int* starts,
              const int* columns)
{
    multiply_rows<T, true>(first, end, beta, alpha, y, nullptr, x, values, starts, columns);
}
template <class T>
void multiply_pattern(int first, int end, int, T beta, T alpha, T* y, const T* x, const int* starts, const int* columns)
{
    multiply_rows<T, false>(first, end, beta, alpha, y, nullptr, x, nullptr, starts, columns);
}
template <class T>
void multiply_dot(int first, int end, int, T beta, T alpha, T* y, Real<T>* dot, const T* x, const T* values,
                  const int* starts, const int* columns)
{
    multiply_rows<T, true>(first, end, beta, alpha, y, dot, x, values, starts, columns);
}
template <class T> void dot(int n, const T* x, const T* y, Real<T>* result) { *result = add_dot(n, x, y, 0); }

} // namespace

#define ROWS(l, T)                                                              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_mv_ker_i4_r7v, multiply<T>)         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_mv_ker_b_i4_r7v, multiply_pattern<T>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_dotmv_ker_i4_r7v, multiply_dot<T>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_dot_ker_i4_r7v, dot<T>)
ZQR_SDCZ(ROWS)

} // namespace zqr::sparse
