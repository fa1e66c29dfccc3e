// One loop for all products and sums of floating-point vectors.
#pragma once

#include "signal/gen/lanes.h"
#include "signal/vector/forms.h"
#include <algorithm>
#include <functional>

namespace zqr::signal::vectors {

template <class T> ZQR_INLINE auto float_operand(const T* p)
{
    return [p](auto at) { return at.load(p); };
}
template <class T> ZQR_INLINE auto float_operand(T constant)
{
    return [c = all(constant)](auto) { return c; };
}

template <class Op, class T, class Y> void elementwise(const T* x, Y y, T* dst, int len)
{
    const auto second = float_operand(y);
    sweep<T>(len, std::max(peel(dst), 0), [&](auto at) { at.store(dst, Op{}(at.load(x), second(at))); });
}

// A subtraction among the sums takes less than the change of a sign before them.
struct FloatProduct {
    template <class T> ZQR_INLINE Pack<T> operator()(Pack<T> a, Pack<T> b) const
    {
        if constexpr (!is_complex<T>) return a * b;
        else return rotated<forward>(keep(a), b);  // without keep() g++ would load a twice
    }
};

template <class T, class Y> constexpr auto multiply = elementwise<FloatProduct, T, Y>;
template <class T, class Y> constexpr auto add = elementwise<std::plus<>, T, Y>;

} // namespace zqr::signal::vectors
