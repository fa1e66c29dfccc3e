// Walks through blocks of a matrix.
#pragma once

#include <algorithm>

namespace zqr::blas {

// `size` rows or columns from `at` on; the walk has yet to reach the `left` ones from `rest` on.
struct Block { int at, size, rest, left; };

// Calls step(Block) for each block of a range, from its start or from its end. The last one may be shorter.
template <class Step> void blocks(int range, int size, bool forward, Step step)
{
    for (int left = range; left > 0;) {
        const int at = range - left, now = std::min(size, left);
        left -= now;
        step(forward ? Block{at, now, at + now, left} : Block{left, now, 0, left});
    }
}

} // namespace zqr::blas
