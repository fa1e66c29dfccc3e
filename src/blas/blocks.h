// Walks through blocks of a matrix, and memory for one call.
#pragma once

#include "services/core.h"
#include <algorithm>

namespace zqr {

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

// Memory for `count` numbers during one call. It may be refused: test it, and do without.
template <class T> class Work {
    T* const block;

public:
    // Warns the user in the name of `routine`, if there is one.
    Work(int count, const char* routine) : block((T*)zqr_serv_allocate(count * sizeof(T), 128))
    {
        if (routine) zqr_serv_check_ptr_and_warn(block, routine);
    }
    ~Work() { zqr_serv_deallocate(block); }
    Work(const Work&) = delete;
    operator T*() const { return block; }
};

} // namespace zqr
