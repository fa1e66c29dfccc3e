// Conjugates, and spectra of real vectors in their packed forms: expansion to all n values, products.
#include "signal/vector/float.h"
#include "signal/vector/lanes.h"

namespace zqr::signal::vectors {
namespace {

// ---- Conjugates

template <class T> ZQR_INLINE __m128i repeated(Cx<T> z)
{
    Cx<T> all[16 / sizeof z];
    for (Cx<T>& a : all) a = z;
    return load_bytes<16>(all);
}

template <class T> ZQR_INLINE __m128i conjugate(__m128i z)
{
    if constexpr (std::is_floating_point_v<T>) return z ^ repeated<T>({0, -T(0)});
    // Integers as complement plus 1, saturated: -32768 becomes 32767.
    else return _mm_adds_epi16(z ^ repeated<T>({0, -1}), repeated<T>({0, 1}));
}

template <class T> void conjugates(const Cx<T>* x, Cx<T>* dst, int len)
{
    sweep<Cx<T>>(len, 0, [=](auto at) {
        constexpr int bytes = at.whole ? 16 : sizeof *x;
        store_bytes<bytes>(dst + at.i, conjugate<T>(load_bytes<bytes>(x + at.i)));
    });
}

// dst = the conjugates of x, last one first.
template <class T> void conjugates_back(const Cx<T>* x, Cx<T>* dst, int len)
{
    sweep<Cx<T>>(len, 0, [=](auto at) {
        constexpr int count = at.whole ? 16 / sizeof *x : 1, bytes = count * sizeof *x;
        __m128i z = conjugate<T>(load_bytes<bytes>(x + len - at.i - count));
        if (count > 1) z = exchange<2>(z);
        if (count > 2) z = exchange<1>(z);
        store_bytes<bytes>(dst + at.i, z);
    });
}

// Both a copy, which may begin within x, and the conjugates in reverse, which may not.
template <class T> void extend(const Cx<T>* x, Cx<T>* copy, Cx<T>* back, int len)
{
    conjugates_back(x, back, len);
    memmove(copy, x, len * sizeof *x);
}

// ---- Packed spectra

// n numbers hold the spectrum of n real ones: the real value 0, for even n the real value n / 2, and pairs (re, im) of
// those between them.
enum Packing { pack, perm };
struct Packed {
    int pairs, first_pair, middle;  // middle is 0 for odd n
    Packed(Packing packing, int n)
        : pairs((n - 1) / 2),
          first_pair(packing == perm && n % 2 == 0 ? 2 : 1),
          middle(n % 2 ? 0 : packing == perm ? 1 : n - 1)
    {
    }
};

// In place too: the second half lies beyond the packed numbers, and single values are read before they are overwritten.
template <class T, Packing packing> void expand(const T* x, Cx<T>* dst, int n)
{
    const Packed at(packing, n);
    const T first = x[0], middle = x[at.middle];
    extend((const Cx<T>*)(x + at.first_pair), dst + 1, dst + n / 2 + 1, at.pairs);
    if (at.middle) dst[n / 2] = middle;
    dst[0] = first;
}

// From n / 2 + 1 complex values.
template <class T> void expand_half(const Cx<T>* x, Cx<T>* dst, int n)
{
    if (x != dst) memcpy(dst, x, (n / 2 + 1) * sizeof *dst);
    conjugates_back(x + 1, dst + n / 2 + 1, (n - 1) / 2);
}

// multiply(x, y, dst, len, factor...) serves real and complex numbers.
template <Packing packing, auto multiply_reals, auto multiply_pairs, class T, class... Factor>
void multiply_packed(const T* x, const T* y, T* dst, int n, Factor... factor)
{
    const Packed at(packing, n);
    const auto pairs = [&](auto* p) { return p + at.first_pair; };
    multiply_reals(x, y, dst, 1, factor...);
    if (at.middle) multiply_reals(x + at.middle, y + at.middle, dst + at.middle, 1, factor...);
    multiply_pairs((const Cx<T>*)pairs(x), (const Cx<T>*)pairs(y), (Cx<T>*)pairs(dst), at.pairs, factor...);
}

template <class T, Packing packing> void multiply_spectra(const T* x, const T* y, T* dst, int n)
{
    multiply_packed<packing, multiply<T, const T*>, multiply<Cx<T>, const Cx<T>*>>(x, y, dst, n);
}

// x times the conjugate of y.
struct ByConjugate {
    template <class T> ZQR_INLINE Pack<T> operator()(Pack<T> x, Pack<T> y) const { return conj(y) * x; }
};
template <class T> void correlate_spectra(const T* x, const T* y, T* dst, int n)
{
    multiply_packed<pack, multiply<T, const T*>, elementwise<ByConjugate, Cx<T>, const Cx<T>*>>(x, y, dst, n);
}

// Products of 16-bit spectra are rounded down, unlike those of other vectors.
template <class Op, class T> void scaled_down(const T* x, const T* y, T* dst, int len, int factor)
{
    if (factor <= 0) return scaled<Op>(x, y, dst, len, factor);
    map(x, y, dst, len, [n = std::min(factor, 31)](Shorts a, Shorts b) {
        return both([=](Ints v) { return v >> n; }, Op{}(a, b));
    });
}
constexpr auto multiply_shorts = scaled_down<Product, int16_t>;
constexpr auto multiply_short_pairs = scaled_down<ComplexProduct, Cx<int16_t>>;
template <Packing packing>
void multiply_short_spectra(const int16_t* x, const int16_t* y, int16_t* dst, int n, int factor)
{
    multiply_packed<packing, multiply_shorts, multiply_short_pairs>(x, y, dst, n, factor);
}

} // namespace

#define CONJUGATES(suffix, T)                                            \
    EXPORT_BOTH(ownsConj_##suffix, _T7, conjugates<T>)                   \
    EXPORT(ownsConjFlip_##suffix##_T7, conjugates_back<T>)               \
    EXPORT_BOTH(rvosConj_##suffix, , Form<conjugates<T>>::checked)       \
    EXPORT(rvosConjFlip_##suffix, Form<conjugates_back<T>>::checked)     \
    EXPORT_BOTH(rvosConjCcs_##suffix, , Form<expand_half<T>>::checked)   \
    EXPORT_BOTH(rvosConjPack_##suffix, , Form<expand<T, pack>>::checked) \
    EXPORT_BOTH(rvosConjPerm_##suffix, , Form<expand<T, perm>>::checked)
CONJUGATES(16sc, int16_t) CONJUGATES(32fc, float) CONJUGATES(64fc, double)
EXPORT(ownsConjExtend_16sc_M6, extend<int16_t>)

#define SPECTRUM_PRODUCTS(suffix, T)                                              \
    EXPORT(ownps_Mpy3_##suffix##c, multiply<Cx<T>, const Cx<T>*>)                 \
    EXPORT(ownps_Mpy2_##suffix##c, Form<multiply<Cx<T>, const Cx<T>*>>::in_place) \
    EXPORT_BOTH(rvosMulPack_##suffix, , Form<multiply_spectra<T, pack>>::checked) \
    EXPORT_BOTH(rvosMulPerm_##suffix, , Form<multiply_spectra<T, perm>>::checked) \
    EXPORT_IN_PLACE(rvosMulPackConj_##suffix, , Form<correlate_spectra<T>>::checked)
SPECTRUM_PRODUCTS(32f, float) SPECTRUM_PRODUCTS(64f, double)
EXPORT(ownps_Mpy3_16sc, multiply_short_pairs)
EXPORT(ownps_Mpy2_16sc, Form<multiply_short_pairs>::in_place)
SCALED(MulPack_16s, multiply_short_spectra<pack>)
SCALED(MulPerm_16s, multiply_short_spectra<perm>)

} // namespace zqr::signal::vectors
