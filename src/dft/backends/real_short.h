// Real lines of an even number of elements up to 64, without a plan: their even and their odd elements, side by side in
// registers, go through one transform of half the length. Spectra are in the dimension's packed order.
#pragma once

#include "dft/backends/plan_kernels.h"
#include "signal/gen/real.h"
#include "signal/gen/sums.h"
#include <array>

namespace zqr::dft {
using namespace signal;
namespace {

// It also fixes the size of the kernel table: 32 entries, for the lengths 2, 4 ... 64.
constexpr int longest = 64;

// Reads the line as m complex numbers, with even elements as real and odd ones as imaginary parts.
// All are loaded before the first store, so the transform may run in place.
template <class T, int n> int forward_line(void* in, void* out, DftNode* d, void*)
{
    using X = Pack<Cx<T>>;
    constexpr int m = n / 2;
    const PackedOrder at(spectrum_format(d), n);
    const T scale = commit_scale<T, false>(d);
    const auto* from = (const Cx<T>*)in;
    auto* to = (T*)out;

    // Read backwards, so that the sums of the sines are the imaginary parts.
    X x[m], c[m / 2 + 1], s[m / 2 + 1];
    // Element 0 stays and the others swap ends: for m = 4 the order is 0, 3, 2, 1.
    unroll<m>([&](auto j) ZQR_LAMBDA { x[j] = load1(from + (m - j) % m); });
    analyse<m>(x, c, s);

    const bool ccs = at.middle == n;
    if (ccs) to[1] = to[n + 1] = 0;
    // c[0] holds the sum of the even elements and that of the odd ones. Added they give number 0,
    // subtracted number n / 2.
    to[0] = (c[0].v[0] + c[0].v[1]) * scale;
    to[at.middle] = (c[0].v[0] - c[0].v[1]) * scale;
    // Shifted back by one number, so that pairs_of + k is number k of the spectrum.
    auto* const pairs_of = (Cx<T>*)(to + at.pairs) - 1;
    // Each step yields numbers k and m - k from the same two halves. For n = 12, m is 6: k = 1
    // gives 1 and 5, k = 2 gives 2 and 4, and number 3 is left for the line after the loop.
    unroll<(m - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = i + 1;
        X even, odd;
        transpose(c[k], s[k], even, odd);
        odd = rotated_by<forward, k, n>(odd);
        store1(pairs_of + k, (even + odd) * scale);
        store1(pairs_of + m - k, conjugate(even - odd) * scale);
    });
    // This number is its own partner; a quarter turn of the odd part amounts to a conjugation
    // here.
    if constexpr (m % 2 == 0) store1(pairs_of + m / 2, conjugate(c[m / 2]) * scale);
    return 0;
}

// Undoes the steps of forward_line in reverse order. The whole spectrum is read before the reals
// are stored, so it may run in place.
template <class T, int n> int backward_line(void* in, void* out, DftNode* d, void*)
{
    using X = Pack<Cx<T>>;
    constexpr int m = n / 2;
    const PackedOrder at(d->short_reads_perm ? DFTI_PERM_FORMAT : spectrum_format(d), n);
    const T scale = commit_scale<T, true>(d);
    const auto* from = (const T*)in;
    auto* to = (Cx<T>*)out;

    X x[m], c[m / 2 + 1], s[m / 2 + 1];
    const auto* const pairs_of = (const Cx<T>*)(from + at.pairs) - 1;
    c[0] = X{pairs<T>(from[0] + from[at.middle], from[0] - from[at.middle])} * scale;
    unroll<(m - 1) / 2>([&](auto i) ZQR_LAMBDA {
        constexpr int k = i + 1;
        const X a = load1(pairs_of + k), b = conjugate(load1(pairs_of + m - k));
        // The sum holds the even half and the difference the odd one, still turned. The factor 2
        // stands for the mirrored numbers that the packed spectrum leaves out.
        transpose((a + b) * (2 * scale), rotated_by<inverse, k, n>(a - b) * (2 * scale), c[k], s[k]);
    });
    if constexpr (m % 2 == 0) c[m / 2] = conjugate(load1(pairs_of + m / 2)) * (2 * scale);
    synthesise<m>(c, s, x);
    // The same exchange of ends as on the way forward puts the elements back in order.
    unroll<m>([&](auto j) ZQR_LAMBDA { store1(to + (m - j) % m, x[j]); });
    // Powers of two scale what is left of the spectrum.
    if constexpr ((n & (n - 1)) != 0) clear_rest(d, in, (T*)out);
    else if (at.middle == n && leaves_spectrum(d, in, out) && scale != 1)
        to[m] = {to[m].re * scale, to[m].im * scale};
    return 0;
}

template <class T, bool backward> DimensionKernel short_kernel(int n)
{
    // Entry i is for length 2 * i + 2, so n = 12 is found at index 5.
    static constexpr auto of_pairs = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array{DimensionKernel(backward ? backward_line<T, 2 * i + 2> : forward_line<T, 2 * i + 2>)...};
    }(std::make_integer_sequence<int, longest / 2>{});
    return n % 2 || n > longest ? nullptr : of_pairs[n / 2 - 1];
}

// Tells whether there is a kernel for the length; if not, the dimension keeps what it had.
template <class T, bool backward> bool set_short_kernel(DftNode* d)
{
    const DimensionKernel kernel = short_kernel<T, backward>(d->length);
    if (kernel) d->kernels[real_kind<T>][backward] = kernel;
    return kernel;
}

// The exported functions know powers of two only.
template <class T, bool backward> int set_codelet(DftNode* d)
{
    d->kernel_kind = 0;
    // backward_line reads this flag on each call, so it has to be set along with the kernel.
    if (backward) d->short_reads_perm = reads_perm(d);
    if ((d->length & (d->length - 1)) == 0) set_short_kernel<T, backward>(d);
    return 0;
}

} // namespace

// If the forward kernel is missing the dimension is unchanged. The backward one needs no check, as
// both directions cover the same lengths.
template <class T> bool set_short_kernels(DftNode* d)
{
    if (!set_short_kernel<T, false>(d)) return false;
    set_short_kernel<T, true>(d);
    d->kernel_kind = 0;
    d->short_reads_perm = reads_perm(d);
    return true;
}

} // namespace zqr::dft

#define ZQR_SHORT_REAL(t, T, n)                                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_f##n##_1df, forward_line<T, n>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##_f##n##_1db, backward_line<T, n>)
// The last line instantiates set_short_kernels for T, so the file that expands this macro provides
// it to others.
#define ZQR_SHORT_REALS(t, T)                                                                                       \
    ZQR_SHORT_REAL(t, T, 2) ZQR_SHORT_REAL(t, T, 4) ZQR_SHORT_REAL(t, T, 8)                                         \
    ZQR_SHORT_REAL(t, T, 16) ZQR_SHORT_REAL(t, T, 32) ZQR_SHORT_REAL(t, T, 64)                                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_set_codelet_##t##f, set_codelet<T, false>)                                            \
    ZQR_EXPORT_AS(zqr_dft_r7v_set_codelet_##t##b, set_codelet<T, true>)                                             \
    template bool set_short_kernels<T>(DftNode*);
