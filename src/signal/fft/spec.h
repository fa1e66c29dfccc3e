// Plans of power-of-two transforms.
#pragma once

#include "signal/common.h"
#include "signal/gen/lanes.h"

namespace zqr::signal {

// What a plan transforms: complex numbers, complex numbers with their parts in two arrays, or real numbers.
enum class FftKind { interleaved, split, real };

// One block of memory holds this record and all tables behind it. Plans for n real numbers have the tables of n / 2
// complex ones.
template <class T> struct FftSpec {
    int id;
    int order;  // the logarithm of the length
    int scales_forward;
    int scales_inverse;
    T factor;
    int hint;
    int work_size;
    int owns_memory;
    int reserved;
    void* memory;
    int* reversal;
    Cx<T>* twiddles;
    int reserved2[2];
    T* recombination;
    T* inverse_recombination;
    int reserved3[3];
    Cx<T>* column_twiddles[3];
};
static_assert(sizeof(FftSpec<double>) == 92 && offsetof(FftSpec<double>, reversal) == 44);
static_assert(sizeof(FftSpec<float>) == 88 && offsetof(FftSpec<float>, column_twiddles) == 76);

template <class T> constexpr int spec_id(FftKind kind) { return (sizeof(T) == 8 ? 7 : 4) + int(kind); }

// The last orders, of complex transforms unless they say otherwise, ...
template <class T> struct FftLimits {
    static constexpr bool d = sizeof(T) == 8;
    static constexpr int small = 5;                      // with a kernel of their own
    static constexpr int small_real = d ? 5 : 4;
    static constexpr int passes = d ? 16 : 17;           // whose passes cover all numbers
    static constexpr int whole_reversal = passes + 1;    // that are not reversed in tiles
    static constexpr int tabled_real = d ? 17 : 18;      // whose recombination has a twiddle for each bin
    static constexpr int largest = d ? 27 : 28;

    static constexpr int tile = d ? 5 : 6;               // the logarithm of a tile's rows
    static constexpr int fine_twiddles = d ? 512 : 1024; // of longer recombinations, which multiply two twiddles
};

template <class T> bool is_scaled(const FftSpec<T>& plan, int sign)
{
    return sign == forward ? plan.scales_forward : plan.scales_inverse;
}

} // namespace zqr::signal
