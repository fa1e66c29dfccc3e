// These passes fit the registers as they are written: g++ makes them a fortieth slower when it tries to save some.
#pragma GCC optimize("no-live-range-shrinkage", "rename-registers")
#include "signal/dft/kernels.h"
#include "signal/fft/radix4.h"
#include "signal/fft/transforms.h"

namespace zqr::signal {

// Blocked data are accessed as whole registers, which needs addresses divisible by 16. Arrays that
// fail this can still be source or result, but not the place where passes work.
template <class P> bool is_aligned(P* p) { return (uintptr_t)p % 16 == 0; }

// ---- Whole transforms

// 64 or 256 numbers, without calls and with known strides: that takes up to a sixth less.
template <int n, int sign, class Source, class Sink, class T>
__attribute__((noinline)) void transform_short(Source x, Sink y, const Cx<T>* twiddles, const int* reversed,
    Cx<T>* work)
{
    // The passes grow the spectra from 4 to 16 to 64, and for 256 numbers once more. A pass that
    // joins spectra of length q uses up 3 q twiddles, so the last one starts at 3 * 4 = 12 for n =
    // 64 and at 3 * (4 + 16) = 60 for n = 256, both of which are quarter - 4.
    constexpr int quarter = n / 4;
    first_pass<4, sign>(x, OnBoundary{work}, n, reversed);
    radix4_blocks<4>(OnBoundary{work}, n, twiddles);
    if constexpr (n == 256) radix4_blocks<16>(OnBoundary{work}, n, twiddles + 3 * 4);
    radix4_pass(OnBoundary{work}, quarter, directed<sign>(y), quarter, quarter, twiddles + quarter - 4);
}

template <int sign, class Source, class Sink, class T>
ZQR_INLINE void transform_natural(Source x, Sink y, int n, const Cx<T>* twiddles, const int* reversed, Cx<T>* work)
{
    if (n == 64) return transform_short<64, sign>(x, y, twiddles, reversed, work);
    if (n == 256) return transform_short<256, sign>(x, y, twiddles, reversed, work);
    // With n = 128, double goes 8, 32, 128, while float goes 4, 16, 64 and leaves the factor 2 to
    // the last pass in finish.
    with_first_length<T>(n, [&](auto first) {
        first_pass<first, sign>(x, OnBoundary{work}, n, reversed);
        finish(work, directed<sign>(y), n, {first, twiddles});
    });
}
template <class T, int sign>
void transform_natural(const Cx<T>* x, Cx<T>* y, int n, const Cx<T>* twiddles, const int* reversed, Cx<T>* work)
{
    // Eight numbers are too few for the passes: in double the first one would already have length
    // 8, and finish adds another in any case.
    if (n == 8) return dft_kernel<ComplexKernel<T>>(sign, 8)(x, y);
    // The first pass reads x in scattered order while it fills the work array, so y can serve as
    // that array only if it is not x. Otherwise y is written by the last pass alone, when x has
    // been read completely.
    transform_natural<sign>(Interleaved{x}, Interleaved{y}, n, twiddles, reversed, x != y && is_aligned(y) ? y : work);
}
template <class T, int sign>
void transform_natural(const T* re, const T* im, T* y_re, T* y_im, int n, const Cx<T>* twiddles, const int* reversed,
    Cx<T>* work)
{
    if (n == 8) return dft_kernel<SplitKernel<T>>(sign, 8)(re, im, y_re, y_im);
    transform_natural<sign>(TwoArrays{re, im}, TwoArrays{y_re, y_im}, n, twiddles, reversed, work);
}

// Returns the length of the first pass as a run-time value, since finish is called with different
// sinks after it.
template <class T, int sign, class Source> Stage<T> start_reversed(Source x, Cx<T>* work, int n, const Cx<T>* twiddles)
{
    Stage<T> stage;
    with_first_length<T>(n, [&](auto first) {
        first_pass_reversed<first, sign>(x, OnBoundary{work}, n);
        stage = {first, twiddles};
    });
    return stage;
}

template <class T, int sign>
void transform_reversed(Cx<T>* x, int n, const Cx<T>* twiddles, Cx<T>* work, int interleaved)
{
    // Input in bit-reversed order can be transformed where it lies, because each step of the first
    // pass loads just the numbers it then overwrites. The caller's work array matters only if x is
    // off the boundary.
    if (is_aligned(x)) work = x;
    const Stage<T> stage = start_reversed<T, sign>(Interleaved{x}, work, n, twiddles);
    // Any value but 1 leaves the result Blocked: for double two real parts, then their two
    // imaginary parts, and so on.
    if (interleaved == 1) finish(work, directed<sign>(Interleaved{x}), n, stage);
    else {
        finish(work, directed<sign>(OnBoundary{work}), n, stage);
        if (work != x) std::copy(work, work + n, x);
    }
}
template <class T, int sign> void transform_reversed(T* re, T* im, int n, const Cx<T>* twiddles, Cx<T>* work)
{
    const Stage<T> stage = start_reversed<T, sign>(TwoArrays{re, im}, work, n, twiddles);
    finish(work, directed<sign>(TwoArrays{re, im}), n, stage);
}

namespace {

// ---- A transform of 4 n numbers in parts that can run at the same time: twice the spectra of two neighbouring
// quarters of the numbers, x[0], x[4] ... and x[1], x[5] ..., then any ranges of the last pass.

template <class T, int sign, class Source>
void two_quarters(Source x, Cx<T>* work, int n, const Cx<T>* twiddles, const int* reversed)
{
    // The first pass is told 2 n, the count of numbers it writes, though it picks them from a
    // range of 4 n. With stride 2 its table has n entries, and the two spectra begin at work and
    // work + n.
    with_first_length<T>(n, [&](auto first) {
        first_pass<first, sign, 2>(x, OnBoundary{work}, 2 * n, reversed);
        // Both halves start from the same stage, as each is a separate transform of n numbers. The
        // result stays Blocked, which is how join_quarters reads it.
        for (int i = 0; i < 2 * n; i += n) finish(work + i, directed<sign>(OnBoundary{work + i}), n, {first, twiddles});
    });
}
template <class T, int sign>
void two_quarters_interleaved(const Cx<T>* x, Cx<T>* y, int n, const Cx<T>* twiddles, const int* reversed, Cx<T>* work)
{
    // The passes then run in y itself, so x must not overlap it.
    if (is_aligned(y)) work = y;
    two_quarters<T, sign>(Interleaved{x}, work, n, twiddles, reversed);
    if (work != y) std::copy(work, work + 2 * n, y);
}
template <class T, int sign>
void two_quarters_split(const T* re, const T* im, Cx<T>* y, int n, const Cx<T>* twiddles, const int* reversed)
{
    // No separate work array is passed here: y is worked in directly and has to lie on a 16-byte
    // boundary.
    two_quarters<T, sign>(TwoArrays{re, im}, y, n, twiddles, reversed);
}

// Here n is the length of one quarter. To join frequencies from s on, pass x + s, y + s and
// twiddles + 3 * s; such a range writes only its own places in each quarter of y, so ranges that
// do not overlap can run side by side.
template <class T, int sign, class Sink>
void join_quarters(const Cx<T>* x, Sink y, int n, int count, const Cx<T>* twiddles)
{
    // finish has put the parts of an inverse transform back in place, so they are exchanged again
    // on loading and once more on storing.
    const auto from = directed<sign>(OnBoundary{x});
    // Whole blocks are joined, so count has to be a multiple of block<T>, or the last step goes
    // past the range.
    for (int i = 0; i < count; i += block<T>)
        radix4<natural_quarters>(from + i, n, directed<sign>(y) + i, n, Twiddles<T>{twiddles} + 3 * i);
}
template <class T, int sign> void join_interleaved(const Cx<T>* x, Cx<T>* y, int n, int count, const Cx<T>* twiddles)
{
    join_quarters<T, sign>(x, Interleaved{y}, n, count, twiddles);
}
template <class T, int sign> void join_split(const Cx<T>* x, T* re, T* im, int n, int count, const Cx<T>* twiddles)
{
    join_quarters<T, sign>(x, TwoArrays{re, im}, n, count, twiddles);
}

} // namespace

// Both names are overloaded for interleaved and split data, and the cast selects one by its
// parameter list.
#define OVERLOAD(name, T, sign, ...) *static_cast<void (*)(__VA_ARGS__)>(name<T, sign>)
#define KERNELS(s, T, Direction, sign)                                                                               \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cRadix4##Direction##Norm_##s##fc,                                                 \
        OVERLOAD(transform_natural, T, sign, const Cx<T>*, Cx<T>*, int, const Cx<T>*, const int*, Cx<T>*))           \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crRadix4##Direction##Norm_##s##f,                                                 \
        OVERLOAD(transform_natural, T, sign, const T*, const T*, T*, T*, int, const Cx<T>*, const int*, Cx<T>*))     \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cRadix4##Direction##_##s##fc,                                                     \
        OVERLOAD(transform_reversed, T, sign, Cx<T>*, int, const Cx<T>*, Cx<T>*, int))                               \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crRadix4##Direction##_##s##f,                                                     \
        OVERLOAD(transform_reversed, T, sign, T*, T*, int, const Cx<T>*, Cx<T>*))                                    \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft##Direction##_CoreMT_##s##fc, two_quarters_interleaved<T, sign>)              \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crFft##Direction##_CoreMT_##s##f, two_quarters_split<T, sign>)                    \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cFft##Direction##_Fact4_Last_##s##fc, join_interleaved<T, sign>)                  \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_crFft##Direction##_Fact4_Last_##s##f, join_split<T, sign>)
KERNELS(64, double, Fwd, forward)
KERNELS(64, double, Inv, inverse)
KERNELS(32, float, Fwd, forward)
KERNELS(32, float, Inv, inverse)

} // namespace zqr::signal
