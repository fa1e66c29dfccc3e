// The checks of all entries.
#pragma once

#include "ctx.h"

namespace zqr {

// Replaces the handle by the plan. `data` are the pointers that must not be null.
template <class T, DftKind kind, class... Data> int open_plan(const DftCtx<T>*& plan, Data... data)
{
    plan = handle<T, kind>(plan);
    if (!plan) return null_pointer;
    if (plan->idCtx != kind_id<T>(kind)) return wrong_kind;
    return (!data || ...) ? null_pointer : primitive_ok;
}

} // namespace zqr
