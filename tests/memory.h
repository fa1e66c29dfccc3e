// Work memory that is counted and can run out, and threads. For one source of a test program.
#pragma once

#include "common/zqr.h"
#include <atomic>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

namespace memory {

inline std::atomic<int> requests;        // since the test last set it to 0
inline std::atomic<int> held;            // blocks that were not given back
inline std::atomic<size_t> largest;      // request, in bytes
inline std::atomic<int> left = INT_MAX;  // so many more requests are granted; below 0 once one was refused
inline std::atomic<int> before_gap = INT_MAX;  // so many more are granted until a single one is refused

} // namespace memory

ZQR_EXPORT void* zqr_serv_allocate(size_t bytes, size_t align)
{
    using namespace memory;
    void* p;
    requests++;
    if (bytes > largest) largest = bytes;
    if (before_gap-- == 0 || left-- <= 0 || posix_memalign(&p, align < 16 ? 16 : align, bytes + !bytes)) return nullptr;
    held++;
    return p;
}
ZQR_EXPORT void zqr_serv_deallocate(void* p)
{
    memory::held -= p != nullptr;
    free(p);
}
ZQR_EXPORT void* zqr_serv_malloc(size_t bytes, size_t align) { return zqr_serv_allocate(bytes, align); }
ZQR_EXPORT void* zqr_serv_calloc(size_t count, size_t size, size_t align)
{
    void* p = zqr_serv_allocate(count * size, align);
    return p ? memset(p, 0, count * size) : nullptr;
}
ZQR_EXPORT void zqr_serv_free(void* p) { zqr_serv_deallocate(p); }

// Calls body(thread) at once on so many threads, numbered from 0.
template <class Body> void together(int threads, Body body)
{
    std::vector<std::thread> others;
    for (int t = 1; t < threads; t++) others.emplace_back(body, t);
    body(0);
    for (auto& thread : others) thread.join();
}
