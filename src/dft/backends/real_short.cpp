// Real lines of 2, 4, ... 64 numbers without a plan, spectra in the dimension's packed order.
#include "dft/backends/moves.h"
#include "dft/backends/plan_kernels.h"
#include "signal/gen/real.h"

namespace zqr {
namespace {

// The input is copied to x before anything is written, so `in` and `out` may be the same line.
template <class T, int n> int forward_line(void* in, void* out, DftNode* d, void*)
{
    T x[n], *y = (T*)out;
    memcpy(x, in, sizeof x);
    Bin<T> z[n / 2 + 1];
    real_forward<n>(x, z);
    const PackedOrder at(d->packed_format, n);
    // With the middle value at index n, numbers 0 and n / 2 have room for imaginary parts, which
    // are zero for real input; the line then has n + 2 numbers.
    const bool ccs = at.middle == n;
    if (ccs) y[1] = y[n + 1] = 0;
    y[0] = real_part(z[0]);
    // For n = 8 numbers 1 to 3 go to at.pairs, at.pairs + 2 and at.pairs + 4.
    for (int k = 1; k < n / 2; k++) store1((Cx<T>*)(y + at.pairs) + k - 1, z[k]);
    y[at.middle] = real_part(z[n / 2]);
    const T scale = commit_scale<T, false>(d);
    if (scale != 1) scale_reals(y, n + 2 * ccs, scale);
    return 0;
}

template <class T, int n> int backward_line(void* in, void* out, DftNode* d, void*)
{
    const T* x = (const T*)in;
    // set_short_kernel sets the flag from reads_perm; it overrides the format of the dimension.
    const PackedOrder at(d->main_flag ? DFTI_PERM_FORMAT : d->packed_format, n);
    Bin<T> z[n / 2 + 1];
    // Imaginary parts of the two real values are taken as zero, whatever the input holds there.
    z[0] = {pairs<T>(x[0], 0)};
    z[n / 2] = {pairs<T>(x[at.middle], 0)};
    for (int k = 1; k < n / 2; k++) z[k] = load1((const Cx<T>*)(x + at.pairs) + k - 1);
    T y[n];
    real_inverse<n>(z, y);
    memcpy(out, y, sizeof y);
    const T scale = commit_scale<T, true>(d);
    // In place, what is left of the spectrum is scaled with the rest.
    if (scale != 1) scale_reals((T*)out, n + 2 * (at.middle == n && d->placement == DFTI_INPLACE), scale);
    return 0;
}

template <class T, bool backward> int set_short_kernel(DftNode* d)
{
    // The length arrives as an integral_constant, so that its value can be a template argument.
    constexpr auto kernel = [](auto n) -> DimensionKernel {
        return backward ? backward_line<T, n> : forward_line<T, n>;
    };
    // Entry i serves length 2 << i, from 2 at i = 0 to 64 at i = 5.
    static constexpr DimensionKernel kernels[] = {
        kernel(std::integral_constant<int, 2>{}),  kernel(std::integral_constant<int, 4>{}),
        kernel(std::integral_constant<int, 8>{}),  kernel(std::integral_constant<int, 16>{}),
        kernel(std::integral_constant<int, 32>{}), kernel(std::integral_constant<int, 64>{})};
    d->kernel_kind = 0;
    if (backward) d->main_flag = reads_perm(d);
    for (int i = 0; i < 6; i++) {
        // Any other length keeps the kernel it had, and the result is still 0.
        if (d->length == 2 << i) d->kernels[sizeof(T) == 8 ? double_real : single_real][backward] = kernels[i];
    }
    return 0;
}

} // namespace

#define LENGTH(t, T, n)                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_f##n##_1df, forward_line<T, n>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_f##n##_1db, backward_line<T, n>)
#define PRECISION(t, T)                                                                                              \
    LENGTH(t, T, 2) LENGTH(t, T, 4) LENGTH(t, T, 8) LENGTH(t, T, 16) LENGTH(t, T, 32) LENGTH(t, T, 64)               \
    ZQR_EXPORT_AS(zqr_dft_r7v_set_codelet_##t##f, set_short_kernel<T, false>)                                        \
    ZQR_EXPORT_AS(zqr_dft_r7v_set_codelet_##t##b, set_short_kernel<T, true>)
PRECISION(s, float) PRECISION(d, double)

} // namespace zqr
