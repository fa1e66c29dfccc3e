// The checks of all entries.
#pragma once

#include "plan.h"

namespace zqr::signal {

// Replaces the handle by the plan. `data` are the pointers that must not be null.
template <class T, DftKind kind, class... Data> int open_plan(const DftPlan<T>*& plan, Data... data)
{
    plan = handle<T, kind>(plan);
    return check(plan, kind_id<T>(kind), data...);
}

} // namespace zqr::signal
