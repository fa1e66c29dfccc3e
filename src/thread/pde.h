// How the axes of a problem lie in its grid.
#pragma once

#include "common/memory.h"
#include "pde/task.h"
#include <cstdint>

namespace zqr::pde {

// The first and the last of the nodes 0 ... n whose values are to be found, and of the modes that stand for them
struct Range { int first, last; };
inline Range unknowns(int pair, int n) { return {pair == dd || pair == dn, n - !(pair == dn || pair == nn)}; }
inline Range modes(int pair, int n) { return {pair == dd, n - !(pair == nn)}; }

struct Grid {
    int nodes[3];
    int64_t stride[4] = {1};

    explicit Grid(const Task& t)
    {
        for (int a = 0; a < 3; a++) stride[a + 1] = stride[a] * (nodes[a] = t.n[a] + 1);
    }
};

// Intervals from end to end, also where the grid leaves nodes out
inline int intervals(const Task& t, int axis) { return t.compact ? t.ipar[FULL_COUNTS + axis] : t.n[axis]; }

// A step as the solvers call it; run(task) answers whether it came to its end.
template <auto run> void step(Task* task)
{
    if (!run(*task)) task->status = -1;
}

} // namespace zqr::pde
