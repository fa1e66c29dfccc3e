// Radix sort: one pass counts all digits of the keys, then a stable pass per digit moves them. The counters alone would
// take longer than short arrays, whose keys are inserted one after the other.
#include "signal/gen/lanes.h"
#include "signal/vector/forms.h"
#include <algorithm>
#include <utility>

namespace zqr::signal::vectors {
namespace {

// ---- Keys: unsigned numbers in the order wanted

template <class T> struct KeyOf { using type = std::make_unsigned_t<T>; };
template <> struct KeyOf<float> { using type = uint32_t; };
template <> struct KeyOf<double> { using type = uint64_t; };
template <class T> using Key = typename KeyOf<T>::type;

template <class T> constexpr Key<T> top_bit = std::is_signed_v<T> ? Key<T>(1) << (8 * sizeof(T) - 1) : 0;

// Descending order is that of inverted keys, so that equal ones keep their order there too.
template <class T, bool descending> ZQR_INLINE Key<T> to_key(Key<T> bits)
{
    const bool negative_float = std::is_floating_point_v<T> && bits & top_bit<T>;
    return (negative_float ? ~bits : bits ^ top_bit<T>) ^ Key<T>(-descending);
}
template <class T, bool descending> ZQR_INLINE Key<T> from_key(Key<T> key)
{
    key ^= Key<T>(-descending);
    const bool negative_float = std::is_floating_point_v<T> && !(key & top_bit<T>);
    return negative_float ? ~key : key ^ top_bit<T>;
}

// ---- Digits

template <class K> struct Digits {
    static constexpr int bits = sizeof(K) > 2 ? 11 : 8, per_word = sizeof(K) > 2 ? 3 : sizeof(K);
    static constexpr int count = per_word * (sizeof(K) > 4 ? 2 : 1);

    // No digit crosses the middle of a 64-bit key: that would take shifts of two registers.
    static ZQR_INLINE unsigned of(K key, int digit)
    {
        const uint32_t word = digit < per_word ? key : uint64_t(key) >> 32;
        return word >> digit % per_word * bits & ((1 << bits) - 1);
    }

    alignas(16) uint32_t place[count][1 << bits] = {};  // first how many keys have it, then where the next one goes

    ZQR_INLINE void add(K key)
    {
        for (int d = 0; d < count; d++) place[d][of(key, d)]++;
    }
    void start()
    {
        for (auto& places : place) {
            __m128i before = {};  // the sum of all counts so far, in each lane
            for (auto* p = (__m128i*)places; p < (__m128i*)(places + (1 << bits)); p++) {
                const __m128i counts = *p, pairs = _mm_add_epi32(counts, _mm_slli_si128(counts, 4)),
                              sums = _mm_add_epi32(pairs, _mm_slli_si128(pairs, 8));
                *p = _mm_add_epi32(before, _mm_sub_epi32(sums, counts));
                before = _mm_add_epi32(before, _mm_shuffle_epi32(sums, 0xff));
            }
        }
    }
};

// ---- Short arrays

template <class K> constexpr int longest_inserted = sizeof(K) > 4 ? 96 : sizeof(K) > 2 ? 64 : 16;

template <class K> void insert_all(K* keys, int len)
{
    for (int i = 1; i < len; i++) {
        const K key = keys[i];
        int at = i;
        for (; at && keys[at - 1] > key; at--) keys[at] = keys[at - 1];
        keys[at] = key;
    }
}

template <class T, bool descending> int sort(Key<T>* x, Key<T>* buffer, int len)
{
    const int bad = fault(len, x, buffer);
    if (bad) return bad;
    using K = Key<T>;
    if (len <= longest_inserted<K>) {
        for (int i = 0; i < len; i++) x[i] = to_key<T, descending>(x[i]);
        insert_all(x, len);
        for (int i = 0; i < len; i++) x[i] = from_key<T, descending>(x[i]);
        return primitive_ok;
    }
    Digits<K> digits;
    if constexpr (sizeof(T) == 1) {
        for (int i = 0; i < len; i++) digits.add(to_key<T, descending>(x[i]));
        for (int key = 0; key < 256; key++) {
            const int count = digits.place[0][key];
            if (count) memset(x, from_key<T, descending>(key), count);
            x += count;
        }
    } else {
        // The keys start where an even number of moves brings them back to x.
        K *from = digits.count % 2 ? buffer : x, *to = digits.count % 2 ? x : buffer;
        for (int i = 0; i < len; i++) {
            const K key = to_key<T, descending>(x[i]);
            from[i] = key;
            digits.add(key);
        }
        digits.start();
        unroll<digits.count>([&](auto digit) {
            for (int i = 0; i < len; i++) {
                const K key = from[i];
                const bool last = digit + 1 == digits.count;
                to[digits.place[digit][digits.of(key, digit)]++] = last ? from_key<T, descending>(key) : key;
            }
            std::swap(from, to);
        });
    }
    return primitive_ok;
}

// The order of keys that lie `stride` bytes apart, as their indices.
template <class T, bool descending> int sort_index(const char* x, uint32_t stride, int* index, int* buffer, int len)
{
    const int bad = fault(len, x, index, buffer);
    if (bad) return bad;
    if (stride < sizeof(T)) return bad_length;
    using K = Key<T>;
    const auto key = [=](int i) {
        K bits;
        memcpy(&bits, x + i * stride, sizeof bits);
        return to_key<T, descending>(bits);
    };
    if (len <= longest_inserted<K>) {
        uint64_t keys[longest_inserted<K>];  // each before its index
        for (int i = 0; i < len; i++) keys[i] = uint64_t(key(i)) << 32 | i;
        insert_all(keys, len);
        for (int i = 0; i < len; i++) index[i] = keys[i];
        return primitive_ok;
    }
    Digits<K> digits;
    for (int i = 0; i < len; i++) digits.add(key(i));
    digits.start();
    int *to = digits.count % 2 ? index : buffer, *from = digits.count % 2 ? buffer : index;
    unroll<digits.count>([&](auto digit) {
        for (int k = 0; k < len; k++) {
            const int i = digit ? from[k] : k;
            to[digits.place[digit][digits.of(key(i), digit)]++] = i;
        }
        std::swap(from, to);
    });
    return primitive_ok;
}

} // namespace

#define SORT(suffix, T)                                      \
    EXPORT(rvosSortRadixAscend_##suffix##_I, sort<T, false>) \
    EXPORT(rvosSortRadixDescend_##suffix##_I, sort<T, true>)
#define SORT_INDEX(suffix, T)                                       \
    EXPORT(rvosSortRadixIndexAscend_##suffix, sort_index<T, false>) \
    EXPORT(rvosSortRadixIndexDescend_##suffix, sort_index<T, true>)
#define SORTS(suffix, T) SORT(suffix, T) SORT_INDEX(suffix, T)
SORTS(8u, uint8_t) SORTS(16u, uint16_t) SORTS(16s, int16_t) SORTS(32u, uint32_t) SORTS(32s, int32_t) SORTS(32f, float)
SORT(64f, double)

} // namespace zqr::signal::vectors
