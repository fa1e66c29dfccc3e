// What the entries of the signal-processing layer share: statuses, memory, scaling.
#pragma once

#include "common/memory.h"
#include "common/simd.h"

#include <cstddef>
#include <cstdint>

namespace zqr::signal {

enum PrimitiveStatus {
    primitive_ok = 0,
    bad_length = -6,
    null_pointer = -8,
    no_memory = -9,
    bad_type = -12,
    bad_order = -15,
    bad_flag = -16,
    wrong_kind = -17,
    bad_method = -228,
};

// Of a plan, which begins with the number of its kind, and of the data to transform.
template <class... Data> int check(const void* plan, int kind, Data*... data)
{
    if (!plan) return null_pointer;
    if (*(const int*)plan != kind) return wrong_kind;
    return (!data || ...) ? null_pointer : primitive_ok;
}

template <class P> ZQR_INLINE P* aligned(P* p) { return (P*)(((uintptr_t)p + 63) & ~uintptr_t(63)); }
constexpr int64_t up64(int64_t bytes) { return (bytes + 63) & ~int64_t(63); }

template <class P> P* allocate(int64_t bytes)
{
    return bytes > 0 && bytes <= INT32_MAX ? (P*)zqr_serv_allocate(bytes, 64) : nullptr;
}

// The caller's work buffer from its next 64-byte boundary, or one that lasts as long as the call.
template <class T> class WorkBuffer {
    const Work<Cx<T>> own;

public:
    Cx<T>* const start;
    const bool missing;

    WorkBuffer(void* given, int bytes)
        : own(given || bytes <= 0 ? 0 : (bytes + sizeof(Cx<T>) - 1) / sizeof(Cx<T>)),
          start(given ? aligned((Cx<T>*)given) : +own),
          missing(bytes > 0 && !start)
    {
    }
};

template <class T> void scale(T* x, int n, T factor)
{
    const Pack<T> f = all(factor);
    sweep<T>(n, 0, [&](auto at) { at.store(x, Pack<T>{at.load(x).v * f.v}); });
}

} // namespace zqr::signal
