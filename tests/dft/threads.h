// A thread layer that has threads. For one source of a test program.
#pragma once

#include "../memory.h"
#include "dft/dfti/node.h"
#include <algorithm>

namespace threads {

inline int available;

inline int run_together(int asked, zqr::dft::ThreadServices::MeetingTask task, void* argument)
{
    const int threads = std::min(asked, available);
    alignas(64) char barrier[128] = {};
    std::vector<int> status(threads);
    together(threads, [&](int t) { status[t] = task(barrier, t, threads, argument); });
    return *std::max_element(status.begin(), status.end());
}

} // namespace threads

// Gives so many threads to a node, and to all others: the services are the same for all.
inline void share(zqr::dft::DftNode* node, int available)
{
    threads::available = std::max(available, 1);
    zqr::dft::ThreadServices& s = *node->thread_services;
    s.threads_forbidden = nullptr;
    s.run_together = s.run_together_too = threads::run_together;
    s.group_threads = [] { return 7; };
}
