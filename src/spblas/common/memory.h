// Memory for one call, which may be refused
#pragma once

#if __has_include("common/memory.h")
#include "common/memory.h"
#else
#include "services/core.h"
#include <cstdint>

namespace zqr::spblas {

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
#endif
