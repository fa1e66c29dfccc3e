// Memory for one call.
#pragma once

#include "services/core.h"
#include <cstdint>

namespace zqr::spblas {

// Room for `count` numbers. It may be refused: test it, and do without.
template <class T> class Work {
    T* const block;

public:
    explicit Work(uint64_t count)
        : block(count > INT32_MAX / sizeof(T) ? nullptr : (T*)zqr_serv_allocate(count * sizeof(T), 128))
    {
    }
    ~Work() { zqr_serv_deallocate(block); }
    Work(const Work&) = delete;
    operator T*() const { return block; }
};

} // namespace zqr::spblas
