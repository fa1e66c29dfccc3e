// Products and sums of 8- and 16-bit integers.
#include "signal/vector/lanes.h"

namespace zqr::signal::vectors {
namespace {

using u8 = uint8_t;
using u16 = uint16_t;
using s16 = int16_t;
using s32 = int32_t;
using Pair = Cx<s16>;

// Op is a type without state, made anew for the call. Sums of two 16-bit numbers need 17 bits and
// are exact in a float; products can need 30, more than its 24 bits of precision.
template <class Op> void as_float(const s16* x, const s16* y, float* dst, int len) { map(x, y, dst, len, Op{}); }

void byte_products(const u8* x, const u8* y, u16* dst, int len)
{
    // The low half is the whole product: 255 * 255 = 65025 still fits into 16 unsigned bits.
    map(x, y, dst, len, [](Shorts a, Shorts b) { return (Shorts)_mm_mullo_epi16((__m128i)a, (__m128i)b); });
}
template <class T> void unsigned_sums(const T* x, const T* y, u16* dst, int len)
{
    // Saturated, so 65535 + 1 stays 65535. Sums of bytes reach 510 at most, so the same code
    // serves both types.
    map(x, y, dst, len, [](Shorts a, Shorts b) { return (Shorts)_mm_adds_epu16((__m128i)a, (__m128i)b); });
}

// 255 for every byte but 0.
void byte_bounds(const u8* x, u8* dst, int len) { scaled<Sum>(x, u8(0), dst, len, bound); }

// Operations with a constant and with a second vector.
template <class Op, class T> constexpr auto by_constant = scaled<Op, T, T, T>;
// The third type decides what y is: a constant passed by value above, a second vector read along
// with x here. As constexpr pointers to functions, both can be arguments of the templates Form and
// Factor.
template <class Op, class T> constexpr auto by_vector = scaled<Op, T, const T*, T>;
// x needs an operation that takes it as unsigned: 40000 read as a signed number would be -25536.
constexpr auto mixed_products = scaled<UnsignedBySigned, u16, const s16*, s16>;
// With 32-bit results a factor of 0 loses nothing: the largest product, -32768 * -32768 = 2^30,
// still fits.
constexpr auto long_products = scaled<Product, s16, const s16*, s32>;

} // namespace

// Many names share one function. Where a name has no factor of its own, Factor<f>::is<n> fixes it
// at n. The bound variant of AddC_8u is left out here because byte_bounds, which takes no
// constant, is exported for it below.
KERNELS_BUT_BOUND(EXPORT_BOTH, MulC_8u, by_constant<Product, u8>)
KERNELS(EXPORT_BOTH, MulC_16s, by_constant<Product, s16>)
KERNELS(EXPORT_IN_PLACE, MulC_16sc, by_constant<ComplexProduct, Pair>)
KERNELS(EXPORT_BOTH, Mul_8u, by_vector<Product, u8>)
KERNELS(EXPORT_BOTH, Mul_16s, by_vector<Product, s16>)
KERNELS(EXPORT_BOTH, Mul_16sc, by_vector<ComplexProduct, Pair>)
KERNELS(EXPORT_ONE, Mul_16u16s, mixed_products)

KERNELS_BUT_BOUND(EXPORT_BOTH, AddC_8u, by_constant<Sum, u8>)
KERNELS(EXPORT_BOTH, AddC_16s, by_constant<Sum, s16>)
KERNELS(EXPORT_BOTH, AddC_16sc, by_constant<Sum, Pair>)
KERNELS(EXPORT_BOTH, Add_8u, by_vector<Sum, u8>)
KERNELS(EXPORT_BOTH, Add_16s, by_vector<Sum, s16>)

SCALED(MulC_8u, by_constant<Product, u8>)
SCALED(MulC_16s, by_constant<Product, s16>)
SCALED(MulC_16sc, by_constant<ComplexProduct, Pair>)
SCALED(Mul_8u, by_vector<Product, u8>)
SCALED(Mul_16s, by_vector<Product, s16>)
SCALED(Mul_16sc, by_vector<ComplexProduct, Pair>)
EXPORT(rvosMul_16u16s_Sfs, Form<mixed_products>::checked)
EXPORT(rvosMul_16s32s_Sfs, Form<long_products>::checked)

// Without a factor.
EXPORT_IN_PLACE(rvosMulC_16s, , Form<Factor<by_constant<Product, s16>>::is<0>>::checked)
EXPORT_BOTH(rvosMul_16s, , Form<Factor<by_vector<Product, s16>>::is<0>>::checked)
EXPORT(ownsMul_8u16u, byte_products)
EXPORT(rvosMul_8u16u, Form<byte_products>::checked)
EXPORT(ownsMul_16s32f, as_float<Product>)
EXPORT(rvosMul_16s32f, Form<as_float<Product>>::checked)
EXPORT(ownsAdd_16s32f, as_float<Sum>)
EXPORT(ownsAdd_8u16u, unsigned_sums<u8>)
EXPORT(ownsAdd_16u, unsigned_sums<u16>)

// Names with fewer ranges or a meaning of their own.
EXPORT(ownsMul_16s32s, Factor<long_products>::is<0>)
EXPORT(ownsMul_16s32s_1Sfs, Factor<long_products>::is<1>)
EXPORT(ownsMul_16s32s_PosSfs, long_products)
EXPORT_BOTH(ownsAddC_8u, _Bound, byte_bounds)

// For constants with -32768 as imaginary part, which need nothing special here.
EXPORT_IN_PLACE(ownsMulC_16sc, _Ovf, Factor<by_constant<ComplexProduct, Pair>>::is<0>)
EXPORT_IN_PLACE(ownsMulC_16sc, _1OvfSfs, Factor<by_constant<ComplexProduct, Pair>>::is<1>)
EXPORT_IN_PLACE(ownsMulC_16sc, _PosOvfSfs, by_constant<ComplexProduct, Pair>)
EXPORT_IN_PLACE(ownsMulC_16sc, _NegOvfSfs, Factor<by_constant<ComplexProduct, Pair>>::minus)
EXPORT_IN_PLACE(ownsMulC_16sc, _BoundOvf, Factor<by_constant<ComplexProduct, Pair>>::is<bound>)

} // namespace zqr::signal::vectors
