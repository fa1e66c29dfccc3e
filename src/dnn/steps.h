// Rows of numbers that lie some steps apart.
#pragma once

#include "common/simd.h"

namespace zqr::dnn {

// Calls f with the step as a constant where it is a usual one: its loops are then much quicker.
template <class F> ZQR_INLINE void with_step(int step, const F& f)
{
    if (step == 1) f(std::integral_constant<int, 1>{});
    else if (step == 2) f(std::integral_constant<int, 2>{});
    else f(step);
}

// Number i of a row, alone or with the others of its register.
template <class T, bool whole, class Step> ZQR_INLINE Pack<T> load(At<T, whole> at, const T* row, Step step)
{
    constexpr bool constant = !std::is_same_v<Step, int>;
    constexpr int last = Pack<T>::size - 1;
    const T* const p = row + at.i * step;
    if constexpr (!whole) return load1(p);
    else if constexpr (!constant) return gather(p, step);
    else if constexpr (Step() == 1) return zqr::load(p);
    // Two registers, of which the second ends with the last number: what lies behind may not be there.
    else if constexpr (last == 3) return {__builtin_shufflevector(zqr::load(p).v, zqr::load(p + last).v, 0, 2, 5, 7)};
    else return {__builtin_shufflevector(zqr::load(p).v, zqr::load(p + last).v, 0, 3)};
}

template <class T, bool whole, class Step> ZQR_INLINE void store(At<T, whole> at, T* row, Step step, Pack<T> a)
{
    if constexpr (std::is_same_v<Step, std::integral_constant<int, 1>>) at.store(row, a);
    else at.store(row, step, a);
}

} // namespace zqr::dnn
