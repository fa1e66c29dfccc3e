// Memory for one call.
#pragma once

#include "services/core.h"
#include <cstdint>
#include <type_traits>

namespace zqr {

// Room for `count` numbers, within the object if they take no more than `here` bytes. Memory may be refused: test it,
// and do without.
template <class T, unsigned here = 0> class Work {
    struct Room { alignas(64) char bytes[here + !here]; };
    struct NoRoom {};

    [[no_unique_address]] std::conditional_t<(here > 0), Room, NoRoom> room;
    T* const block;

    T* find(uint64_t count)
    {
        if (count <= here / sizeof(T)) return (T*)this;  // where the room is; an empty area is never refused
        return count > INT32_MAX / sizeof(T) ? nullptr : (T*)zqr_serv_allocate(count * sizeof(T), 128);
    }

public:
    // Warns the user in the name of `routine`, if there is one.
    explicit Work(uint64_t count, const char* routine = nullptr) : block(find(count))
    {
        if (routine) zqr_serv_check_ptr_and_warn(block, routine);
    }
    ~Work()
    {
        if (block != (void*)this) zqr_serv_deallocate(block);
    }
    Work(const Work&) = delete;
    operator T*() const { return block; }
};

} // namespace zqr
