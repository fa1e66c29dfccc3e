// Spin locks for what is filled in on first use, with marks for an optional analysis tool.
#include "common/zqr.h"
#include "services/core.h"
#include "services/cpu.h"
#include <atomic>
#include <dlfcn.h>
#include <pthread.h>
#include <sched.h>

using Mark = void (*)(int taking, int kind, void*, int);

extern "C" {
__attribute__((visibility("default"))) int ZQR_Detect_Cpu_Global_Lock = 0;
__attribute__((visibility("default"))) std::atomic<Mark> zqr_serv_xkt_suppress_range = nullptr;
}

namespace zqr {
namespace {

// The detection holds its lock for longer than others. What it stores is complete or missing, so a child of fork()
// whose parent was at it starts anew.
__attribute__((constructor)) void free_lock_in_children()
{
    pthread_atfork(nullptr, nullptr, [] { ZQR_Detect_Cpu_Global_Lock = 0; });
}

constexpr int busy_waits = 5000;  // the guarded regions are short: wait this often before giving the processor away

std::atomic<int> search_done = -1;  // -1 not searched, 0 no tool, 1 tool loaded

void search_for_tool()
{
    // Answered before the tool is opened: its start-up code may take a lock itself.
    int unsearched = -1;
    if (!search_done.compare_exchange_strong(unsearched, 0)) return;
    if (void* tool = load_library("libxktnotify.so")) {
        zqr_serv_xkt_suppress_range = (Mark)dlsym(tool, "__xkt_suppress_mark_range");
        search_done = 1;
    }
}

ZQR_INLINE void mark(int taking)
{
    if (search_done.load(std::memory_order_acquire) < 0) search_for_tool();
    if (const Mark hook = zqr_serv_xkt_suppress_range.load(std::memory_order_acquire)) hook(taking, 255, nullptr, 0);
}

ZQR_INLINE bool take(int* word)
{
    std::atomic_ref lock(*word);
    int free = 0;
    return !lock.load(std::memory_order_relaxed) && lock.compare_exchange_strong(free, 1, std::memory_order_acquire);
}

} // namespace

ZQR_EXPORT void zqr_serv_lock(int* word)
{
    mark(1);
    for (int waits = 0; !take(word);) {
        if (waits < busy_waits) waits++, __builtin_ia32_pause();
        else sched_yield();
    }
}

ZQR_EXPORT void zqr_serv_unlock(int* word)
{
    std::atomic_ref(*word).store(0, std::memory_order_release);
    mark(0);
}

ZQR_EXPORT int zqr_serv_trylock(int* word) { return take(word); }

ZQR_EXPORT int zqr_serv_cmpxchg(int* word, const int* expected, const int* desired)
{
    int held = *expected;
    std::atomic_ref(*word).compare_exchange_strong(held, *desired);
    return held;
}

ZQR_EXPORT int zqr_serv_thread_yield() { return sched_yield(); }

ZQR_EXPORT int zqr_serv_load_inspector()
{
    if (search_done < 0) search_for_tool();
    return search_done;
}

} // namespace zqr
