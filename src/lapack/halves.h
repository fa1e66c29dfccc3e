// Long sums of floats by halves: these keep the digits that are lost when one float takes many terms.
#pragma once

#include <cstdint>
#include <utility>

namespace zqr::lapack {

// So many terms are added one after another.
template <class R> constexpr int most_in_turn = sizeof(R) == 4 ? 256 : INT32_MAX;

// The sums of both halves of n terms, each by sum(first term, terms)
template <class Sum> [[gnu::noinline]] auto halves(int n, Sum sum)
{
    return std::pair(sum(0, n / 2), sum(n / 2, n - n / 2));
}

} // namespace zqr::lapack
