// The place of the first element of largest or smallest magnitude, |re| + |im| for complex numbers.
#include "blas/level1/level1.h"
#include <climits>
#include <cmath>

namespace zqr::blas {
namespace {

template <class T> ZQR_INLINE T magnitude(const T* x) { return std::abs(*x); }
template <class T> ZQR_INLINE T magnitude(const Cx<T>* x) { return std::abs(x->re) + std::abs(x->im); }

// Magnitudes in register lanes. Of complex numbers with an increment there are two, each held twice.
template <class T, class Step> ZQR_INLINE auto magnitudes(const T* x, Step inc)
{
    constexpr bool in_a_row = !std::is_same_v<Step, int>;
    if constexpr (!is_complex<T>) {
        if constexpr (in_a_row) return abs(load(x)).v;
        else return abs(gather(x, inc)).v;
    } else {
        const auto a = abs(in_a_row ? load(x) : gather(x, inc)).v, b = in_a_row ? abs(load(x + 2)).v : a;
        return __builtin_shufflevector(a, b, 0, 2, 4, 6) + __builtin_shufflevector(a, b, 1, 3, 5, 7);
    }
}

enum Extreme { largest, smallest };
template <Extreme e, class V> ZQR_INLINE auto better(V a, V b) { return e == largest ? a > b : a < b; }
template <Extreme e, class V> ZQR_INLINE auto not_better(V a, V b) { return e == largest ? a <= b : a >= b; }

typedef char Bytes __attribute__((vector_size(16)));  // of comparisons; g++ takes wider ones apart

template <class T, Extreme e> int index_of(const int* count, const T* x, const int* step)
{
    using R = Real<T>;
    const int n = *count;
    if (n < 1) return 0;
    const int inc = *step;
    if (inc < 1) return 0;
    if (n == 1) return 1;

    R best = magnitude(x);
    int index = 1, i = 1;
    // A NaN is never better, and nothing is better than it: it takes over, and the next one takes over from it.
    const auto one_by_one = [&](int end) {
        for (; i < end; i++) {
            const R a = magnitude(x + i * inc);
            if (!not_better<e>(a, best)) {
                best = a, index = i + 1;
                asm volatile("" : "+x"(best));  // else g++ does without the branch, by slow x87 moves
            }
        }
    };
    // Each lane keeps its best magnitude and the index of that; lanes that found nothing keep INT_MAX.
    const auto in_lanes = [&]<int lanes>(std::integral_constant<int, lanes>, auto inc, int end) {
        auto bests = all(best).v;
        using Bits = decltype(bests < bests);
        constexpr int size = 16 / sizeof(R);
        Bits places, held;
        for (int k = 0; k < size; k++) places[k] = i + 1 + k % lanes, held[k] = INT_MAX;
        const auto row = [&](int k) { return magnitudes(x + (i + k * lanes) * inc, inc); };
        constexpr int rows = std::is_same_v<decltype(inc), int> ? 1 : 8;
        while (i < end) {
            const int left = (end - i) / lanes;
            if (rows > 1 && left >= rows) {  // most blocks hold nothing better, and one test for all of it is quick
                Bytes none = (Bytes)not_better<e>(row(0), bests);
#pragma GCC unroll 8
                for (int k = 1; k < rows; k++) none &= (Bytes)not_better<e>(row(k), bests);
                if (__builtin_ia32_pmovmskb128(none) == 0xffff) {
                    i += rows * lanes, places += rows * lanes;
                    continue;
                }
            }
            for (int k = std::min(left, rows); k > 0; k--, i += lanes, places += lanes) {
                const auto a = row(0);
                const Bits old = not_better<e>(a, bests);
                held = (held & old) | (places & ~old);
                bests = better<e>(a, bests) ? a : bests;
            }
        }
        const auto of = [](R a, R b) { return better<e>(a, b) ? a : b; };
        best = size == 4 ? of(of(bests[0], bests[2 % size]), of(bests[1], bests[3 % size])) : of(bests[0], bests[1]);
        int found = INT_MAX;
        for (int k = 0; k < size; k++)
            if (bests[k] == best) found = std::min(found, (int)held[k]);
        if (found < INT_MAX) index = found;
    };

    if constexpr (sizeof(T) < 16) {
        constexpr int size = Pack<T>::size, row = 16 / sizeof(R);
        if (inc == 1) {
            const int head = peel(x + 1);
            if (head >= 0 && n - 1 - head >= row) {
                one_by_one(1 + head);
                in_lanes(std::integral_constant<int, row>(), std::integral_constant<int, 1>(), n - (n - i) % row);
            }
        } else if (n - 1 >= size)
            in_lanes(std::integral_constant<int, size>(), inc, n - (n - 1) % size);
    }
    one_by_one(n);
    return index;
}

template <class T> Real<T> cabs1(const T* z) { return magnitude(z); }
} // namespace

#define INDEX(l, T)                                                 \
    ZQR_EXPORT_AS(zqr_blas_r7v_xi##l##amax, index_of<T, largest>)   \
    ZQR_EXPORT_AS(zqr_blas_r7v_xi##l##amin, index_of<T, smallest>)
ZQR_SDCZ(INDEX)

ZQR_EXPORT_AS(zqr_blas_r7v_scabs1, cabs1<Cx<float>>)
ZQR_EXPORT_AS(zqr_blas_r7v_dcabs1, cabs1<Cx<double>>)

} // namespace zqr::blas
