// Terms of sparse products, value by value. Complex numbers are quicker in registers, real ones slower.
#pragma once

#include "common/simd.h"
#include <type_traits>

namespace zqr::spblas {

template <class T> using Value = std::conditional_t<is_complex<T>, Pack<T>, T>;

template <class T> ZQR_INLINE Value<T> factor_of(const T* a, bool conjugated = false)
{
    if constexpr (is_complex<T>) return conjugate(load1(a), conjugated);
    else return *a;
}

template <class T> ZQR_INLINE void set_term(T* to, Value<T> value)
{
    if constexpr (is_complex<T>) store1(to, value);
    else *to = value;
}

template <class T> ZQR_INLINE void add_term(T* sum, const T* value, Value<T> factor)
{
    if constexpr (is_complex<T>) store1(sum, load1(sum) + load1(value) * factor);
    else *sum += *value * factor;
}

} // namespace zqr::spblas
