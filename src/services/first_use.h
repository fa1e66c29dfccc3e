// Values that are found on first use.
#pragma once

#include <atomic>

namespace zqr {

// Threads that come at the same time each find the value for themselves; nobody waits. So a child of fork() can go on
// although another thread of its parent was at it, which a guarded static would not allow.
template <class T> class FirstUse {
    enum State { unknown, being_written, known };
    T value = {};
    std::atomic<State> state = unknown;

public:
    consteval FirstUse() = default;  // a constructor that ran would have to be waited for

    template <class Find> T get(Find find)
    {
        if (state.load(std::memory_order_acquire) == known) return value;
        const T found = find();
        State now = unknown;
        if (state.compare_exchange_strong(now, being_written)) {
            value = found;
            state.store(known, std::memory_order_release);
        }
        return found;
    }
};

} // namespace zqr
