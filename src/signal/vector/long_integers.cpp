// Products and sums of 32-bit integers, and floating-point products stored as 16-bit integers.
#include "signal/vector/lanes.h"
#include <cmath>

namespace zqr::signal::vectors {
namespace {

using s32 = int32_t;
using Pair = Cx<s32>;

// ---- Sums: their 33 bits are kept as half the sum and an odd bit

ZQR_INLINE Ints saturated_sum(Ints a, Ints b)
{
    const Ints sum = wrapping_sum(a, b), overflow = (a ^ sum) & (b ^ sum);
    return choose(overflow >> 31, sum >> 31 ^ INT32_MIN, sum);
}
ZQR_INLINE Ints half_sum(Ints a, Ints b) { return (a >> 1) + (b >> 1) + (a & b & 1); }
ZQR_INLINE Ints rounded_half_sum(Ints a, Ints b)
{
    const Ints half = half_sum(a, b);
    return half + (half & (a ^ b) & 1);
}

template <class T, class Y> void add_long(const T* x, Y y, T* dst, int len, int factor)
{
    const auto run = [&](auto f) {
        map(x, y, dst, len, [=](Eight a, Eight b) { return both(f, a, b); });
    };
    // Functions passed by name would be called, not inlined.
    if (factor == 0) run([](Ints a, Ints b) { return saturated_sum(a, b); });
    else if (factor < 0) run([up = Left{-std::max(factor, bound)}](Ints a, Ints b) { return up(saturated_sum(a, b)); });
    else if (factor == 1) run([](Ints a, Ints b) { return rounded_half_sum(a, b); });
    else if (factor <= 32) run([down = Right(factor - 1)](Ints a, Ints b) { return down(half_sum(a, b), a ^ b); });
    else memset(dst, 0, len * sizeof(T));
}

void add_short(const int16_t* x, const s32* y, s32* dst, int len)
{
    map(x, y, dst, len, [](Shorts a, Eight b) {
        const Eight high = interleave((__m128i)a, (__m128i)a);
        return both([](Ints a, Ints b) { return saturated_sum(a >> 16, b); }, high, b);
    });
}

// ---- Exact products

// v / 2^factor, rounded half to even and saturated.
ZQR_INLINE s32 scaled(int64_t v, int factor)
{
    const auto saturated = [](int64_t v) { return std::clamp<int64_t>(v, INT32_MIN, INT32_MAX); };
    if (factor > 63) return 0;
    if (factor > 0) {
        const int64_t half = int64_t(1) << (factor - 1), quotient = v >> factor, rest = v & (2 * uint64_t(half) - 1);
        v = quotient + (rest > half - (quotient & 1));
    }
    v = saturated(v);
    return factor < 0 ? saturated(v << -std::max(factor, bound)) : v;
}

ZQR_INLINE s32 product(s32 a, s32 b, int factor) { return scaled(int64_t(a) * b, factor); }
ZQR_INLINE Pair product(s32 a, Pair b, int factor) { return {product(a, b.re, factor), product(a, b.im, factor)}; }
ZQR_INLINE Pair product(Pair a, Pair b, int factor)
{
    int64_t im;
    // 2^63, from -2^31 in all four places, becomes 2^63 - 1: all factors round the two alike.
    if (__builtin_add_overflow(int64_t(a.re) * b.im, int64_t(a.im) * b.re, &im)) im = INT64_MAX;
    return {scaled(int64_t(a.re) * b.re - int64_t(a.im) * b.im, factor), scaled(im, factor)};
}

template <class T> ZQR_INLINE T element(const T* y, int i) { return y[i]; }
template <class T> ZQR_INLINE T element(T constant, int) { return constant; }

template <class X, class Y, class D> void multiply_long(const X* x, Y y, D* dst, int len, int factor)
{
    for (int i = 0; i < len; i++) dst[i] = product(x[i], element(y, i), factor);
}

// ---- Products in floating point

// Results must not depend on the caller's rounding mode.
class RoundToNearest {
public:
    RoundToNearest() { change_to(_MM_ROUND_NEAREST); }
    ~RoundToNearest() { change_to(callers); }
    RoundToNearest(const RoundToNearest&) = delete;

private:
    const unsigned callers = _MM_GET_ROUNDING_MODE();
    void change_to(unsigned mode) { if (callers != _MM_ROUND_NEAREST) _MM_SET_ROUNDING_MODE(mode); }
};

// Two vectors are multiplied in double precision: a product beyond 2^53 is rounded before it is scaled.
void multiply_as_double(const s32* x, const s32* y, s32* dst, int len, int factor)
{
    const RoundToNearest rounding;
    // At the limits every product but 0 saturates or vanishes.
    const Doubles scale = all(std::ldexp(1.0, -std::clamp(factor, -32, 63))).v;
    const auto two = [=](Ints a, Ints b) {
        const __m128d p = _mm_cvtepi32_pd((__m128i)a) * scale * _mm_cvtepi32_pd((__m128i)b);
        return _mm_cvtpd_epi32(_mm_max_pd(_mm_min_pd(p, _mm_set1_pd(INT32_MAX)), _mm_set1_pd(INT32_MIN)));
    };
    map(x, y, dst, len, [=](Eight a, Eight b) {
        return both([=](Ints a, Ints b) {
            return (Ints)_mm_unpacklo_epi64(two(a, b), two(exchange<2>(a), exchange<2>(b)));
        }, a, b);
    });
}

// In the caller's rounding mode. Products beyond 32 bits, positive ones too, become the lowest number.
void to_short(const float* x, float value, int16_t* dst, int len)
{
    map(x, value, dst, len, [](Eight a, Eight b) {
        return both([](Ints a, Ints b) { return (Ints)_mm_cvtps_epi32((__m128)a * (__m128)b); }, a, b);
    });
}

void to_short_scaled(const float* x, float value, int16_t* dst, int len, int factor)
{
    if (factor) value *= std::ldexp(1.0f, -std::clamp(factor, -127, 126));
    const RoundToNearest rounding;
    map(x, value, dst, len, [](Eight a, Eight b) {
        return both([](Ints a, Ints b) {
            // In this order of operands a NaN becomes the upper limit.
            const __m128 p = _mm_min_ps((__m128)a * (__m128)b, _mm_set1_ps(INT16_MAX));
            return (Ints)_mm_cvtps_epi32(_mm_max_ps(p, _mm_set1_ps(INT16_MIN)));
        }, a, b);
    });
}

} // namespace

KERNELS_BUT_BOUND(EXPORT_BOTH, AddC_32s, add_long<s32, s32>)
KERNELS_BUT_BOUND(EXPORT_BOTH, AddC_32sc, add_long<Pair, Pair>)
KERNELS_BUT_BOUND(EXPORT_BOTH, Add_32s, add_long<s32, const s32*>)
EXPORT_IN_PLACE(ownsAdd_16s32s, , add_short)

SCALED(MulC_32s, multiply_long<s32, s32, s32>)
SCALED(MulC_32sc, multiply_long<Pair, Pair, Pair>)
SCALED(Mul_32s32sc, multiply_long<s32, const Pair*, Pair>)
SCALED(Mul_32sc, multiply_long<Pair, const Pair*, Pair>)
SCALED(Mul_32s, multiply_as_double)
EXPORT_BOTH(ownsMul_32s, , Factor<multiply_as_double>::is<0>)
EXPORT_BOTH(ownsMul_32s, _Sfs, multiply_as_double)

EXPORT(ownsMulC_Low_32f16s, to_short)
EXPORT(rvosMulC_Low_32f16s, Form<to_short>::checked)
EXPORT(ownsMulC_32f16s_Sfs, to_short_scaled)
EXPORT(rvosMulC_32f16s_Sfs, Form<to_short_scaled>::checked)

} // namespace zqr::signal::vectors
