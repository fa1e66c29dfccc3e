// Transforms of powers of two, counted as 5 n log2 n operations, half of that for real ones, and convolution.
#include "bench.h"
#include <algorithm>
#include <zqr/signal.h>

namespace {

using Create = int (*)(zqr_fft_spec**, int, int, int);
using BufferSize = int (*)(const zqr_fft_spec*, int*);

// Zeros in place: other numbers would grow or fade away, and those at the ends of the range are slow.
template <class T, class Transform>
void row(std::string name, int order, int parts, Create create, BufferSize buffer_size, Transform transform,
    bool in_place = false)
{
    zqr_fft_spec* spec;
    int bytes;
    // The order matters: the buffer size is asked for only once create has returned 0. A nonzero
    // status from either drops the row.
    if (create(&spec, order, 8, 0) || buffer_size(spec, &bytes)) return;
    const int n = 1 << order;
    // In place, y shares the storage of x, so transform gets the same pointer twice.
    const auto x = bench::numbers<T>(parts * size_t(n)), y = in_place ? x : bench::numbers<T>(parts * size_t(n));
    const auto buffer = bench::numbers<float>(bytes / 4 + 1);
    if (in_place) std::fill_n(x.get(), parts * size_t(n), T(0));
    // order is log2 n exactly, so no logarithm is needed: complex data of order 10 count 2 * 2.5 *
    // 1024 * 10 = 51200.
    bench::row(name + " " + std::to_string(n), parts * 2.5 * n * order, sizeof(T) == 8 ? "double" : "single",
        [=] { transform(x.get(), y.get(), spec, buffer.get()); });
}

template <class T> void complex_row(int order, bool in_place = false)
{
    const std::string name = in_place ? ", in place" : "";
    // if constexpr drops the other branch, so row<T> is not instantiated with functions of the
    // other precision.
    if constexpr (sizeof(T) == 8)
        row<T>("complex double" + name, order, 2, zqr_dft_r7v_rvosFFTInitAlloc_C_64fc,
            zqr_dft_r7v_rvosFFTGetBufSize_C_64fc, zqr_dft_r7v_rvosFFTFwd_CToC_64fc, in_place);
    else
        row<T>("complex single" + name, order, 2, zqr_dft_r7v_rvosFFTInitAlloc_C_32fc,
            zqr_dft_r7v_rvosFFTGetBufSize_C_32fc, zqr_dft_r7v_rvosFFTFwd_CToC_32fc, in_place);
}
template <class T> void real_row(int order)
{
    if constexpr (sizeof(T) == 8)
        row<T>("real double", order, 1, zqr_dft_r7v_rvosFFTInitAlloc_R_64f, zqr_dft_r7v_rvosFFTGetBufSize_R_64f,
            zqr_dft_r7v_rvosFFTFwd_RToPerm_64f);
    else
        row<T>("real single", order, 1, zqr_dft_r7v_rvosFFTInitAlloc_R_32f, zqr_dft_r7v_rvosFFTGetBufSize_R_32f,
            zqr_dft_r7v_rvosFFTFwd_RToPerm_32f);
}
// The overloads pick the precision by the pointer type, so convolution_row needs no branch on T.
int convolve(const double* x, int n, const double* h, int m, double* y)
{
    return zqr_dft_r7v_rvosConv_64f(x, n, h, m, y);
}
int convolve(const float* x, int n, const float* h, int m, float* y)
{
    return zqr_dft_r7v_rvosConv_32f(x, n, h, m, y);
}

// Counted as 2 n m operations, also where transforms need fewer.
template <class T> void convolution_row(int n, int m)
{
    // A full convolution has n + m - 1 results, 359 for 300 by 60, so n + m numbers are enough for
    // y.
    const auto x = bench::numbers<T>(n), h = bench::numbers<T>(m), y = bench::numbers<T>(n + m);
    const bool d = sizeof(T) == 8;
    bench::row((d ? "convolution double " : "convolution single ") + std::to_string(n) + " by " + std::to_string(m),
        2.0 * n * m, d ? "double" : "single", [=] { convolve(x.get(), n, h.get(), m, y.get()); });
}

template <class T> void rows()
{
    for (const int order : {4, 6, 8, 10, 11, 12, 14, 16, 18, 20, 22}) complex_row<T>(order);
    // Three of the orders again in place: the same work on half the memory.
    for (const int order : {10, 16, 20}) complex_row<T>(order, true);
    for (const int order : {10, 16, 20}) real_row<T>(order);
    // One long signal with filters of growing length, then a short pair: 2 * 300 * 60 = 36000
    // operations against 2e8 for the longest filter.
    for (const int m : {8, 60, 1000}) convolution_row<T>(100000, m);
    convolution_row<T>(300, 60);
}

} // namespace

BENCH(signal_fft)
{
    rows<double>();
    rows<float>();
}
