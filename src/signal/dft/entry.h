// What the entries of all kinds share: checks, the work buffer, scaling.
#pragma once

#include "ctx.h"
#include "common/simd.h"

namespace zqr {

// Replaces the handle by the plan. `data` are the pointers that must not be null.
template <class T, DftKind kind, class... Data> int open_plan(const DftCtx<T>*& plan, Data... data)
{
    plan = handle<T, kind>(plan);
    if (!plan) return null_pointer;
    if (plan->idCtx != kind_id<T>(kind)) return wrong_kind;
    return (!data || ...) ? null_pointer : primitive_ok;
}

// The caller's work buffer from its next 64-byte boundary, or one that lasts as long as the call.
template <class T> class WorkBuffer {
public:
    WorkBuffer(void* given, int bytes)
        : own(given || bytes <= 0 ? nullptr : allocate<Cx<T>>(bytes)),
          start(own ? own : aligned((Cx<T>*)given)),
          missing(bytes > 0 && !start)
    {
    }
    ~WorkBuffer() { zqr_serv_deallocate(own); }
    WorkBuffer(const WorkBuffer&) = delete;

private:
    Cx<T>* const own;

public:
    Cx<T>* const start;
    const bool missing;
};

template <class T> void scale(T* x, int n, T factor)
{
    const Pack<T> f = all(factor);
    sweep<T>(n, 0, [&](auto at) { at.store(x, Pack<T>{at.load(x).v * f.v}); });
}

} // namespace zqr
