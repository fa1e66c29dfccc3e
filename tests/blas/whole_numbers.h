// Numbers from -3 to 3. Sums of their products are exact, in any order of additions.
#pragma once

#include "tests/numbers.h"

namespace zqr {

template <class T> T whole_number()
{
    if constexpr (is_complex<T>) {
        const auto re = whole_number<Real<T>>();
        return {re, whole_number<Real<T>>()};
    } else return T(rand() % 7 - 3);
}
template <class T> std::vector<T> whole_numbers(int n)
{
    std::vector<T> x(n);
    for (T& v : x) v = whole_number<T>();
    return x;
}

} // namespace zqr
