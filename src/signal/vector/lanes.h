// Integer vectors, eight numbers at a time: exact results in 32 bits, then a scale, rounding and saturation.
#pragma once

#include "signal/vector/forms.h"
#include <algorithm>
#include <tmmintrin.h>

namespace zqr::signal::vectors {

typedef int32_t Ints __attribute__((vector_size(16)));
typedef int16_t Shorts __attribute__((vector_size(16)));

ZQR_INLINE Ints wrapping_sum(Ints a, Ints b) { return (Ints)_mm_add_epi32((__m128i)a, (__m128i)b); }

struct Eight { Ints low, high; };
template <class F, class... E> ZQR_INLINE Eight both(F f, E... e) { return {f(e.low...), f(e.high...)}; }

// ---- Loads and stores, at any address

template <int bytes> ZQR_INLINE __m128i load_bytes(const void* p)
{
    if constexpr (bytes == 16) return _mm_loadu_si128((const __m128i*)p);
    else if constexpr (bytes == 8) return _mm_loadl_epi64((const __m128i*)p);
    else {
        int t = 0;
        memcpy(&t, p, bytes);
        return _mm_cvtsi32_si128(t);
    }
}
template <int bytes> ZQR_INLINE void store_bytes(void* p, __m128i v)
{
    if constexpr (bytes == 16) _mm_storeu_si128((__m128i*)p, v);
    else if constexpr (bytes == 8) _mm_storel_epi64((__m128i*)p, v);
    else {
        const int t = _mm_cvtsi128_si32(v);
        memcpy(p, &t, bytes);
    }
}

// A sweep over this type takes eight numbers a step: four complex ones.
template <class T> using Step = std::conditional_t<is_complex<T>, Cx<int16_t>, int16_t>;
template <class T, class At> constexpr int step_bytes = At::whole ? 8 * sizeof(Real<T>) : sizeof(T);

// Numbers of up to 16 bits come as Shorts, longer ones as Eight.
template <class T, class At> ZQR_INLINE auto numbers(At at, const T* p)
{
    constexpr int bytes = step_bytes<T, At>;
    if constexpr (sizeof(Real<T>) == 1) return (Shorts)_mm_unpacklo_epi8(load_bytes<bytes>(p + at.i), __m128i{});
    else if constexpr (sizeof(Real<T>) == 2) return (Shorts)load_bytes<bytes>(p + at.i);
    else if constexpr (bytes <= 16) return Eight{(Ints)load_bytes<bytes>(p + at.i), {}};
    else return Eight{(Ints)load_bytes<16>(p + at.i), (Ints)load_bytes<16>((const char*)(p + at.i) + 16)};
}

// Stores saturate to the type.
template <class T, class At> ZQR_INLINE void put(At at, T* p, Eight e)
{
    constexpr int bytes = step_bytes<T, At>;
    __m128i low = (__m128i)e.low, high = (__m128i)e.high;
    if constexpr (std::is_same_v<T, float>) {
        low = (__m128i)_mm_cvtepi32_ps(low);
        high = (__m128i)_mm_cvtepi32_ps(high);
    }
    if constexpr (sizeof(Real<T>) < 4) low = _mm_packs_epi32(low, high);
    if constexpr (sizeof(Real<T>) == 1) low = _mm_packus_epi16(low, low);
    store_bytes<std::min(bytes, 16)>(p + at.i, low);
    if constexpr (bytes > 16) store_bytes<16>((char*)(p + at.i) + 16, high);
}
template <class T, class At> ZQR_INLINE void put(At at, T* p, Shorts s)
{
    store_bytes<step_bytes<T, At>>(p + at.i, (__m128i)s);
}

template <class T> ZQR_INLINE auto operand(const T* p)
{
    return [p](auto at) { return numbers(at, p); };
}
template <class T> ZQR_INLINE auto operand(T constant)
{
    T repeated[8];
    std::fill_n(repeated, 8, constant);
    return [c = numbers(At<Step<T>, true>{0}, repeated)](auto) { return c; };
}

// dst = f(x, y), y a vector or a constant.
template <class X, class Y, class D, class F> ZQR_INLINE void map(const X* x, Y y, D* dst, int len, F f)
{
    const auto second = operand(y);
    sweep<Step<X>>(len, 0, [&](auto at) { put(at, dst, f(numbers(at, x), second(at))); });
}

// ---- Exact results

ZQR_INLINE Eight interleave(__m128i low, __m128i high)
{
    return {(Ints)_mm_unpacklo_epi16(low, high), (Ints)_mm_unpackhi_epi16(low, high)};
}

struct Product {
    ZQR_INLINE Eight operator()(Shorts a, Shorts b) const
    {
        return interleave(_mm_mullo_epi16((__m128i)a, (__m128i)b), _mm_mulhi_epi16((__m128i)a, (__m128i)b));
    }
};

struct UnsignedBySigned {
    ZQR_INLINE Eight operator()(Shorts a, Shorts b) const
    {
        const __m128i as_unsigned = _mm_mulhi_epu16((__m128i)a, (__m128i)b);
        const __m128i high = _mm_sub_epi16(as_unsigned, (__m128i)(a & b >> 15));
        return interleave(_mm_mullo_epi16((__m128i)a, (__m128i)b), high);
    }
};

struct Sum {
    ZQR_INLINE Eight operator()(Shorts a, Shorts b) const
    {
        const Eight pairs = interleave((__m128i)a, (__m128i)b);
        return both([](Ints p) { return (Ints)_mm_madd_epi16((__m128i)p, _mm_set1_epi16(1)); }, pairs);
    }
};

struct ComplexProduct {
    ZQR_INLINE Eight operator()(Shorts a, Shorts b) const
    {
        // -32768 has no negative, so im a is complemented and the missing im b added afterwards.
        const Shorts conjugate = a ^ (Shorts)_mm_set1_epi32(0xffff0000);
        const Ints re = wrapping_sum((Ints)_mm_madd_epi16((__m128i)conjugate, (__m128i)b), (Ints)b >> 16);
        const Shorts swapped = __builtin_shufflevector(a, a, 1, 0, 3, 2, 5, 4, 7, 6);
        Ints im = (Ints)_mm_madd_epi16((__m128i)swapped, (__m128i)b);
        // 2^31, from -32768 in all four places, wraps and becomes 2^31 - 1: all scales round the two alike.
        im = wrapping_sum(im, im == INT32_MIN);
        return {(Ints)_mm_unpacklo_epi32((__m128i)re, (__m128i)im), (Ints)_mm_unpackhi_epi32((__m128i)re, (__m128i)im)};
    }
};

// ---- Scales

ZQR_INLINE Ints choose(Ints mask, Ints yes, Ints no) { return no ^ ((no ^ yes) & mask); }

// v * 2^n, saturated, for n up to 31.
struct Left {
    int n;
    ZQR_INLINE Ints operator()(Ints v) const
    {
        const Ints shifted = v << n;
        return choose(shifted >> n == v, shifted, v >> 31 ^ INT32_MAX);
    }
};

// v / 2^n for n from 1 to 31, rounded half to even. With `more` odd, v is a little more than its bits say.
struct Right {
    int n, rest = int((1u << n) - 1), half = 1 << (n - 1);
    explicit Right(int n) : n(n) {}
    ZQR_INLINE Ints operator()(Ints v, Ints more = Ints{}) const
    {
        const Ints quotient = v >> n;
        return quotient - ((v & rest) > half - ((quotient | more) & 1));  // true is -1
    }
};

// dst = Op(x, y) / 2^factor
template <class Op, class X, class Y, class D> void scaled(const X* x, Y y, D* dst, int len, int factor)
{
    const auto run = [&](auto scale) {
        map(x, y, dst, len, [=](auto a, auto b) { return both(scale, Op{}(a, b)); });
    };
    if (factor == 0) run([](Ints v) { return v; });
    else if (factor < 0) run(Left{-std::max(factor, bound)});
    else if (factor < 32) run(Right(factor));
    else memset(dst, 0, len * sizeof(D));
}

} // namespace zqr::signal::vectors
