// Threads of the thread layer that work on one transform together.
#pragma once

#include "dft/dfti/node.h"
#include <algorithm>
#include <atomic>
#include <emmintrin.h>
#include <sched.h>

namespace zqr::dft {

// Where threads wait for each other, again and again. The thread layer hands one to each run, with equal counters.
struct TaskBarrier {
    alignas(64) std::atomic<int64_t> arrived;
    alignas(64) std::atomic<int64_t> released;

    void wait(int thread, int threads)
    {
        const int64_t all = released + threads - 1;
        if (thread) arrived++;
        spin(thread ? released : arrived, all);
        if (!thread) released = all;
    }

private:
    static void spin(const std::atomic<int64_t>& counter, int64_t target)
    {
        // Threads may outnumber the processors.
        for (int turn = 0; counter < target; turn++) turn < 1000 ? _mm_pause() : void(sched_yield());
    }
};
static_assert(sizeof(TaskBarrier) == 128 && offsetof(TaskBarrier, released) == 64);

struct Range {
    int first, count;
};

// The first failure of several steps. None of them may be left out: others wait for it.
class Status {
    int value = 0;

public:
    void operator|=(int next) { if (!value) value = next; }
    operator int() const { return value; }
};

class Team {
    TaskBarrier* barrier = nullptr;
    int thread = 0, threads = 1;

public:
    Team() {}
    Team(TaskBarrier* barrier, int thread, int threads) : barrier(barrier), thread(thread), threads(threads) {}

    bool leads() const { return thread == 0; }
    void meet() const { if (threads > 1) barrier->wait(thread, threads); }

    // This thread's part of n items, in whole blocks.
    Range part(int n, int block = 1) const
    {
        const int blocks = (n + block - 1) / block, each = blocks / threads, more = blocks % threads;
        const int first = std::min(n, (thread * each + std::min(thread, more)) * block);
        return {first, std::min(n - first, (each + (thread < more)) * block)};
    }

    // Calls job(i, team) for each of n jobs: every thread does some of them alone, or all work on one after the other
    // if there are fewer jobs than threads.
    template <class Job> int each(int n, Job job) const
    {
        const bool together = n < threads;
        const auto [first, count] = together ? Range{0, n} : part(n);
        Status status;
        for (int i = first; i < first + count; i++) status |= job(i, together ? *this : Team());
        return status;
    }
};

// Runs task(team) on at most so many threads at once. The result is a failure of one of them, if there is any.
template <class Task> int run_team(const DftNode* node, int threads, const Task& task)
{
    struct Run {
        const Task& task;
        std::atomic<int> status;
    } run{task, 0};
    const auto member = [](void* barrier, int thread, int threads, void* argument) {
        auto& run = *(Run*)argument;
        const int status = run.task(Team((TaskBarrier*)barrier, thread, threads));
        if (status) run.status = status;
        return status;
    };
    const auto run_together = node->thread_services->run_together;
    if (!run_together) return task(Team());
    const int status = run_together(std::max(threads, 1), member, &run);
    return run.status ? int(run.status) : status;
}

} // namespace zqr::dft
