// Tables of power-of-two transforms: bit reversal, and twiddles, which all come from a quarter of a sine.
#pragma once

#include "signal/fft/spec.h"

namespace zqr::signal {

// Large transforms of 2^order numbers are a matrix with 2^rows rows. Its rows are transformed one by one, then its
// columns, as many together as fit a buffer of 2^buffer numbers. Rows that are large themselves are split again.
struct LargeShape {
    int rows, buffer;
};
template <class T> constexpr LargeShape large_shape(int order)
{
    if (sizeof(T) == 8) return order <= 20 ? LargeShape{6, 10} : LargeShape{8, 13};
    return order <= 19 ? LargeShape{4, 10} : order == 20 ? LargeShape{6, 12} : LargeShape{8, 14};
}

// The first quarter of a sine of period 2^order, both ends included.
template <class T> struct Sine {
    const T* value;
    int order;
};
// The one for plans of this order. Larger ones than the core library's are built in `scratch`.
template <class T> Sine<T> sine_for(int order, void* scratch);
template <class T> int64_t sine_bytes(int order);

// What complex transforms need, in bytes.
struct FftSizes {
    int64_t tables, work;
};
template <class T> FftSizes fft_sizes(int order);
template <class T> int64_t recombination_bytes(int order);

// These fill tables in `memory` and return the next 64-byte boundary. The first also sets the fields of the plan that
// complex transforms read.
template <class T> char* fill_tables(FftSpec<T>* plan, int order, Sine<T> sine, char* memory);
template <class T, int sign> char* fill_recombination(int order, Sine<T> sine, char* memory);

} // namespace zqr::signal
