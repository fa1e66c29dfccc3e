// Matrices in slices of h rows times a vector
#include "sparse/exec/dot.h"
#include "sparse/exec/slice.h"

namespace zqr::sparse {
namespace {

// `fixed` is the height of kernels that have but one, `dot` null for those that form no dot product.
template <int fixed, class T>
void multiply_slices(int height, int first, int end, int rows, int slices, const T* values, const int* columns,
                     const int* starts, const int* ends, const T* x, T* y, Real<T>* dot, int base, T alpha, T beta)
{
    const Pack<T> by_alpha = all(alpha), by_beta = all(beta);
    // With beta zero, y is written without being read, so a NaN or an unset value in it can't
    // reach the result.
    const bool keeps = !(beta == 0);
    Real<T> total = 0;
    for (int s = first; s < end; s++) {
        // `base` is taken off the slice positions alone; columns index x as they stand. The last
        // slice has the rows that remain: with 21 rows in slices of 8, slice 2 has 21 - 16 = 5.
        const int at = starts[s] - base, m = s < slices - 1 ? height : rows - s * height;
        if (m > height) return;
        T* const to = y + s * height;
        // The length counts filler too, since the entries of a row lie `height` apart: length 24
        // at height 8 means three places for each row.
        walk<false, true>(
            m, height, x, [](auto) ZQR_LAMBDA { return Pack<T>{}; },
            [=](auto at, Pack<T> sum) ZQR_LAMBDA {
                const Pack<T> product = sum * by_alpha;
                at.store(to, keeps ? at.load(to) * by_beta + product : product);
            },
            Slice<T>{values + at, columns + at, ends[s] - starts[s]});
        if (!dot) continue;
        // Kernels of one height sum each full slice by itself.
        const bool apart = fixed && s < slices - 1 && !is_complex<T>;
        // The slice of y is final here, so its product with x can be added at once. Taken apart,
        // the sum starts from 0 and joins the total afterwards; otherwise it goes on from the
        // total. The two ways may round differently.
        const Real<T> sum = add_dot(m, x + s * height, to, apart ? 0 : total);
        total = apart ? total + sum : sum;
    }
    // This covers slices `first` to `end` - 1 alone, so the results of several ranges have to be
    // added up.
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
    // `height` also goes in as `fixed`; being nonzero, it makes full slices of real types sum
    // apart.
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
