// Radix sort: one pass counts all digits of the keys, then a stable pass per digit moves them.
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

    uint32_t place[count][1 << bits] = {};  // first how many keys have it, then where the next one goes

    ZQR_INLINE void add(K key)
    {
        for (int d = 0; d < count; d++) place[d][of(key, d)]++;
    }
    void start()
    {
        for (auto& places : place) {
            uint32_t sum = 0;
            for (uint32_t& p : places) sum += std::exchange(p, sum);
        }
    }
};

template <class T, bool descending> int sort(Key<T>* x, Key<T>* buffer, int len)
{
    const int bad = fault(len, x, buffer);
    if (bad) return bad;
    using K = Key<T>;
    Digits<K> digits;
    if constexpr (sizeof(T) == 1) {
        for (int i = 0; i < len; i++) digits.add(to_key<T, descending>(x[i]));
        for (int key = 0; key < 256; key++) {
            const int count = digits.place[0][key];
            memset(x, from_key<T, descending>(key), count);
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
