// Some compressed rows times a dense matrix
#include "common/simd.h"
#include "zqr/sparse.h"

namespace zqr::sparse {
namespace {

template <class T> struct Call {
    int first, end, base;
    T alpha, beta;
    const T* values;
    const int *columns, *starts;
    const T* b;
    T* c;
};

// By rows of n numbers, as many registers or single numbers at a time as `width` says
template <int width, bool whole, class T> ZQR_INLINE void sum_rows(const Call<T>& a, int n, int column)
{
    constexpr int step = whole ? Pack<T>::size : 1;
    const Pack<T> alpha = all(a.alpha), beta = all(a.beta);
    for (int i = a.first; i < a.end; i++) {
        Pack<T> sum[width] = {};
        for (int p = a.starts[i] - a.base; p < a.starts[i + 1] - a.base; p++) {
            const Pack<T> value = all(a.values[p]);
            const T* const from = a.b + (a.columns[p] - a.base) * n + column;
            unroll<width>([&](auto k) ZQR_LAMBDA { sum[k] += At<T, whole>{k * step}.load(from) * value; });
        }
        T* const to = a.c + i * n + column;
        unroll<width>([&](auto k) ZQR_LAMBDA {
            const At<T, whole> at = {k * step};
            at.store(to, sum[k] * alpha + at.load(to) * beta);
        });
    }
}

// The leading dimensions are n. Real sums meet alpha and the old C at the end, complex products join C one by one.
template <class T>
int multiply_by_rows(int first, int end, int n, T alpha, const T* values, const int* columns, const int* starts,
                     const int*, const T* b, int, T* c, int, T beta, int base)
{
    const Call<T> a = {first, end, base, alpha, beta, values, columns, starts, b, c};
    if constexpr (is_complex<T>) {
        for (int i = first; i < end; i++) {
            T* const to = c + i * n;
            sweep<T>(n, 0, [=, by = all(beta)](auto at) ZQR_LAMBDA {
                at.store(to, beta == 0 ? Pack<T>{} : at.load(to) * by);
            });
            for (int p = starts[i] - base; p < starts[i + 1] - base; p++)
                sweep<T>(n, 0, [=, from = b + (columns[p] - base) * n, t = all(alpha * values[p])](auto at) ZQR_LAMBDA {
                    at.store(to, at.load(to) + at.load(from) * t);
                });
        }
    } else {
        constexpr int size = Pack<T>::size;
        int j = 0;
        for (; j + 4 * size <= n; j += 4 * size) sum_rows<4, true>(a, n, j);
        for (; j + size <= n; j += size) sum_rows<1, true>(a, n, j);
        for (; j < n; j++) sum_rows<1, false>(a, n, j);
        if (n < 1 && first < end) return SPARSE_INTERNAL_ERROR;
    }
    return SPARSE_SUCCESS;
}

// By columns, `width` at a time. Long rows have sums of their own for the odd terms, and the last of an odd number
// after.
template <int width, bool long_rows, class T>
ZQR_INLINE void sum_columns(const Call<T>& a, const int* ends, int ldb, int ldc)
{
    const Pack<T> alpha = all(a.alpha), beta = all(a.beta);
    for (int i = a.first; i < a.end; i++) {
        Pack<T> sum[width] = {}, odd[width] = {};
        const auto add = [&](int p, Pack<T>(&to)[width]) ZQR_LAMBDA {
            const Pack<T> value = load1(a.values + p);
            const T* const from = a.b + a.columns[p];
            unroll<width>([&](auto k) ZQR_LAMBDA { to[k] += load1(from + k * ldb) * value; });
        };
        int p = a.starts[i] - a.base;
        const int end = ends[i] - a.base;
        if (long_rows) {
            for (; p + 1 < end; p += 2) {
                add(p, sum);
                add(p + 1, odd);
            }
            unroll<width>([&](auto k) ZQR_LAMBDA { sum[k] += odd[k]; });
        }
        for (; p < end; p++) add(p, sum);
        unroll<width>([&](auto k) ZQR_LAMBDA {
            T* const to = a.c + i + k * ldc;
            store1(to, load1(to) * beta + sum[k] * alpha);
        });
    }
}

// Columns of A are used as they are stored: where they count from 1, b is the place before the first row.
template <class T>
int multiply_by_columns(int first, int end, int n, T alpha, const T* values, const int* columns, const int* starts,
                        const int* ends, const T* b, int ldb, T* c, int ldc, T beta, int base)
{
    if (first >= end) return SPARSE_SUCCESS;
    const bool long_rows = (ends[end - 1] - starts[first]) / double(end - first) > 8;
    Call<T> a = {first, end, base, alpha, beta, values, columns, starts, b, c};
    for (int left = n; left > 0; left -= 4, a.b += 4 * ldb, a.c += 4 * ldc) {
        const auto run = [&]<int width>() ZQR_LAMBDA {
            long_rows ? sum_columns<width, true>(a, ends, ldb, ldc) : sum_columns<width, false>(a, ends, ldb, ldc);
        };
        switch (left) {
        case 1: run.template operator()<1>(); break;
        case 2: run.template operator()<2>(); break;
        case 3: run.template operator()<3>(); break;
        default: run.template operator()<4>();
        }
    }
    return SPARSE_SUCCESS;
}

} // namespace

#define PRODUCTS(l, T)                                                             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_mm_c_ker_i4_r7v, multiply_by_rows<T>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csr_ng_n_mm_f_ker_i4_r7v, multiply_by_columns<T>)
ZQR_SDCZ(PRODUCTS)

} // namespace zqr::sparse
