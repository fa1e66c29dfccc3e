// One-dimensional discrete Fourier transforms of any length: the plan, shared by its builders and its drivers.
#pragma once

#include "signal/codelets/codelets.h"
#include "signal/common.h"

namespace zqr::signal {

// What a transform reads and writes.
enum class DftKind {
    interleaved,   // complex numbers
    split,         // real and imaginary parts in two arrays
    real,          // real numbers, and half of their spectrum
    out_of_order,  // complex numbers, the spectrum in the order in which it falls out
};

// One level of a mixed-radix plan. Its twiddle pass joins `factor` spectra of length `columns`. The record after
// the last level holds the factor of the first pass, which has no twiddles.
template <class T> struct DftFactorRecord {
    int factor;
    int columns;
    int stride;  // the product of the factors before this one
    int run;     // how many blocks a pass of this level covers
    T* direct;   // the direct table of a large factor
    Cx<T>* twiddles;
};

template <class T> struct FftSpec;

// How a plan transforms complex numbers: of its length, or of half an even number of real ones.
enum class Method {
    kernel,        // of short lengths
    codelet,
    fft,           // of a power of two
    two_stages,    // a codelet for one factor, a codelet or a plan for the other
    rader,         // of primes: a convolution over the powers of a primitive root
    mixed_radix,
    out_of_order,
    bluestein,     // a convolution with a chirp, at least twice as long
    direct,
};

template <class T> struct DftPlan {
    int id;
    int length;
    int scales_forward;
    int scales_inverse;
    T factor;
    int hint;
    int work_size;
    Method method;
    int is_out_of_order;
    int is_odd_real;
    int convolution_length;
    T* direct;
    T* recombination;
    T* inverse_recombination;
    Cx<T>* chirp;
    Cx<T>* filter;  // what spectra are multiplied by. The second half of a chirp's is the first backwards
    FftSpec<T>* fft;  // of a power of two
    DftPlan* inner;   // of the convolution, or of the lines of two stages
    int is_factored;  // the levels are valid
    int last_level;   // of those with twiddles
    int* starts;      // of the first pass; for a prime, the powers of its primitive root
    DftFactorRecord<T> levels[20];
};
static_assert(sizeof(DftFactorRecord<double>) == 24 && offsetof(DftPlan<double>, length) == 4);
static_assert(sizeof(DftPlan<double>) == 568 && sizeof(DftPlan<float>) == 564);

template <class T> constexpr int kind_id(DftKind kind)
{
    constexpr bool d = sizeof(T) == 8;
    return kind == DftKind::out_of_order ? (d ? 0x434D414B : 0x434D414A) : (d ? 16 : 13) + int(kind);
}

// The largest prime factor with passes of its own, and what is left of n without those that have some.
constexpr int largest_butterfly = 13;
constexpr int beside_butterflies(int n)
{
    for (const int p : {2, 3, 5, 7, 11, largest_butterfly})
        while (n % p == 0) n /= p;
    return n;
}

// Where the methods change over. Single precision affords fewer roundings and fits more into the cache.
template <class T> struct DftLimits {
    static constexpr bool d = sizeof(T) == 8;
    static constexpr int small = 16;                      // lengths with a kernel of their own
    static constexpr int direct = d ? 90 : 50;            // summed directly if they do not factor; largest divisor
    static constexpr int out_of_order = d ? 5000 : 2000;  // shorter spectra come in natural order
    static constexpr int depth_first = d ? 500 : 2000;    // sub-transforms above it are finished one at a time
    static constexpr int packed = 1 << (d ? 13 : 15);     // see packs_input
    static constexpr int factored = 1 << (d ? 26 : 27);   // the first length refused
    static constexpr int convolved = factored / 2;
};

// Callers outside know the drivers of the passes by name, for all lengths with small factors. Where a plan has chosen a
// faster method, they run that. Plans that callers put together themselves name no method: those have passes.
template <class T> bool has_replaced_passes(const DftPlan<T>& plan)
{
    return plan.method == Method::codelet || plan.method == Method::two_stages ||
           plan.method == Method::rader || plan.method == Method::bluestein;
}

// Whether the transforms of level k are too long to go through each pass together.
template <class T> bool is_depth_first(const DftPlan<T>& plan, int k)
{
    const auto& level = plan.levels[k];
    return k < plan.last_level && level.factor * level.columns > DftLimits<T>::depth_first;
}

// Long complex transforms copy so many branches of their input together, see MixedRadix.
constexpr int packed_branches = 8;
template <class T> bool packs_input(const DftPlan<T>& plan)
{
    const auto& [fact, length, stride, run, direct, twiddles] = plan.levels[plan.last_level];
    return plan.levels[0].factor * plan.levels[0].columns >= DftLimits<T>::packed &&
           fact * length <= DftLimits<T>::depth_first;
}

// Handles of kinds that can live in the caller's memory may be given as that memory's unaligned address.
template <class T, DftKind kind> const DftPlan<T>* handle(const DftPlan<T>* spec)
{
    return kind == DftKind::interleaved || kind == DftKind::real ? aligned(spec) : spec;
}

// ---- Tables

// The n roots of unity exp(-2 pi i k / n).
template <class T> void fill_roots(Cx<T>* roots, int n);

// What the direct transform of length n reads: its roots, then twice the numbers 0 ... n - 1 as integers.
// `base` holds the roots of a multiple of n.
template <class T> void fill_direct_table(T* table, int n, const Cx<T>* base, int order);
template <class T> constexpr int64_t direct_table_bytes(int64_t n) { return n * (sizeof(Cx<T>) + 8); }

// What the entries for complex numbers do. A factor of the caller's own replaces the plan's.
template <class T, DftKind kind, int sign>
int run_plan(const Cx<T>* src, Cx<T>* dst, const DftPlan<T>* plan, void* buffer, const T* own_factor);

// ---- Transforms. `work` starts on a 64-byte boundary and has the plan's work_size; sign is that of the exponent,
// forward or inverse.

// Of n complex numbers, by the plan's method. The results are multiplied by the factor.
template <class T, int sign>
int transform(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, int n, Cx<T>* work, T factor = 1);
template <class T, int sign>
void two_stages(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work, T factor = 1);

// The others do not scale.
template <class T, int sign> void mixed_radix(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work);
template <class T, int sign>  // of numbers `step` apart
void rader(const DftPlan<T>& plan, const Cx<T>* src, int step, Cx<T>* dst, int p, Cx<T>* work);
template <class T, int sign>
void mixed_radix_split(const DftPlan<T>& plan, const T* re, const T* im, T* dst_re, T* dst_im, Cx<T>* work);

// Of an odd number of real values, to half of their spectrum and back.
template <class T, int sign> void mixed_radix_real(const DftPlan<T>& plan, const T* src, T* dst, T* work);
template <class T, int sign> void real_two_stages(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work);
template <class T, int sign> int real_rader(const DftPlan<T>& plan, const T* src, T* dst, T* work);
// Of any number of them, to the spectrum in perm order and back, by a plan for reals.
template <class T, int sign> int transform_reals(const DftPlan<T>& plan, const T* src, T* dst, void* work);

// Leaves the forward spectrum in digit-reversed order, and expects the inverse's so.
template <class T, int sign> void out_of_order(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work);

// Between arrays of gen/arrays.h.
template <int sign, class From, class To, class T>
int bluestein(const DftPlan<T>& plan, From src, To dst, int n, Cx<T>* work);
template <class T> int bluestein_real(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work);
template <class T> int bluestein_real_inverse(const DftPlan<T>& plan, const T* src, T* dst, Cx<T>* work);

// Of data in two arrays, by the plan's method for complex numbers.
template <class T, int sign>
int transform_joined(const DftPlan<T>& plan, const T* re, const T* im, T* dst_re, T* dst_im, Cx<T>* work);

} // namespace zqr::signal
