// Matrices in slices of h rows times a vector. The rows of a slice lie side by side, so that registers hold one sum for
// each of them however short they are.
#include "sparse/exec/dot.h"

namespace zqr::sparse {
namespace {

// A slice from some row on: step k of its row r is at k + r, where k grows by the height.
template <class T> struct Slice {
    const T* values;
    const int* columns;
    int height, length;
};

// y = alpha A x + beta y for n registers of rows or n single rows
template <int n, bool whole, class T>
ZQR_INLINE void multiply_rows(const Slice<T>& a, int row, const T* x, T* y, Pack<T> alpha, Pack<T> beta, bool keeps)
{
    constexpr int width = whole ? Pack<T>::size : 1;
    Pack<T> sum[n] = {};
    for (int k = row; k < a.length + row; k += a.height)
        unroll<n>([&](auto g) ZQR_LAMBDA {
            const At<T, whole> at = {k + g * width};
            sum[g] += at.load(a.values) * at.load(x, a.columns);
        });
    unroll<n>([&](auto g) ZQR_LAMBDA {
        const At<T, whole> at = {row + g * width};
        const Pack<T> product = sum[g] * alpha;
        at.store(y, keeps ? at.load(y) * beta + product : product);
    });
}

// `fixed` is the height of kernels that have but one, `dot` null for those that form no dot product.
template <int fixed, class T>
void multiply_slices(int height, int first, int end, int rows, int slices, const T* values, const int* columns,
                     const int* starts, const int* ends, const T* x, T* y, Real<T>* dot, int base, T alpha, T beta)
{
    constexpr int width = Pack<T>::size;
    const Pack<T> by_alpha = all(alpha), by_beta = all(beta);
    const bool keeps = !(beta == 0);
    Real<T> total = 0;
    for (int s = first; s < end; s++) {
        const int at = starts[s] - base, m = s < slices - 1 ? height : rows - s * height;
        if (m > height) return;
        const Slice<T> slice = {values + at, columns + at, height, ends[s] - starts[s]};
        T* const to = y + s * height;
        int row = 0;
        const auto take = [&]<int n, bool whole>() ZQR_LAMBDA {
            for (constexpr int step = n * (whole ? width : 1); row + step <= m; row += step)
                multiply_rows<n, whole>(slice, row, x, to, by_alpha, by_beta, keeps);
        };
        take.template operator()<4, true>();
        take.template operator()<2, true>();
        take.template operator()<1, true>();
        if (width > 1) take.template operator()<1, false>();
        if (!dot) continue;
        // Kernels of one height sum each full slice by itself.
        const bool apart = fixed && s < slices - 1 && !is_complex<T>;
        const Real<T> sum = add_dot(m, x + s * height, to, apart ? 0 : total);
        total = apart ? total + sum : sum;
    }
    if (dot) *dot = total;
}

template <class T>
void multiply(int height, int first, int end, int rows, int slices, const T* values, const int* columns,
              const int* starts, const int* ends, const T* x, T* y, int base, T alpha, T beta)
{
    multiply_slices<0>(height, first, end, rows, slices, values, columns, starts, ends, x, y, nullptr, base, alpha,
                       beta);
}
template <class T, int height>
void multiply_fixed(int first, int end, int rows, int slices, const T* values, const int* columns, const int* starts,
                    const int* ends, const T* x, T* y, int base, T alpha, T beta)
{
    multiply_slices<height>(height, first, end, rows, slices, values, columns, starts, ends, x, y, nullptr, base, alpha,
                            beta);
}
template <class T, int height>
void multiply_dot(int first, int end, int rows, int slices, const T* values, const int* columns, const int* starts,
                  const int* ends, const T* x, T* y, Real<T>* dot, int base, T alpha, T beta)
{
    multiply_slices<height>(height, first, end, rows, slices, values, columns, starts, ends, x, y, dot, base, alpha,
                            beta);
}

} // namespace

#define SLICES(l, T)                                                         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_xESB_SpMV_i4_r7v, multiply<T>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_xESB_SpMV_4_i4_r7v, multiply_fixed<T, 4>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_xESB_SpMV_8_i4_r7v, multiply_fixed<T, 8>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_ESB_SpDOTMV_i4_r7v, multiply_slices<0, T>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_ESB_SpDOTMV_4_i4_r7v, multiply_dot<T, 4>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_ESB_SpDOTMV_8_i4_r7v, multiply_dot<T, 8>)
ZQR_SDCZ(SLICES)

} // namespace zqr::sparse
