// Building of plans.
#pragma once

#include "plan.h"

#include <climits>

namespace zqr::signal {

// Where the blocks of a plan go, each on a 64-byte boundary: into allocations of their own, one after the other
// into the caller's memory, or nowhere, to learn how much they need.
class PlanMemory {
public:
    static PlanMemory allocated() { return {Allocated, nullptr}; }
    static PlanMemory placed(void* start) { return {Placed, aligned((char*)start)}; }
    static PlanMemory counted() { return {Counted, nullptr}; }
    static PlanMemory counted_for_allocation() { return {CountedForAllocation, nullptr}; }

    bool missing() const { return use == Placed && !start; }
    // Callers may know how much memory their plans take: faster methods that take more are for allocated ones.
    bool is_callers() const { return use == Placed || use == Counted; }
    int64_t bytes() const { return up64(used); }
    char* end() const { return start + used; }

    // False when no memory is left. A block that is only counted comes out null.
    template <class P> bool take(P*& block, int64_t size)
    {
        if (use == Allocated) return (block = allocate<P>(size));
        const int64_t at = up64(used);
        used = at + size;
        block = use == Placed ? (P*)(start + at) : nullptr;
        return true;
    }
    // Counts a block that nobody will use.
    void skip(const PlanMemory& block)
    {
        if (use != Allocated) used = up64(used) + block.bytes();
    }
    // For blocks that only planning needs.
    void give_back(void* block) const
    {
        if (use == Allocated) zqr_serv_deallocate(block);
    }

private:
    enum Use { Allocated, Placed, Counted, CountedForAllocation };
    PlanMemory(Use use, char* start) : use(use), start(start) {}

    Use use;
    char* start;
    int64_t used = 0;
};

// Builds a plan in a zeroed record. After a failure it holds what was allocated until then.
// `scratch` is for tables that only planning reads.
template <class T>
int build_plan(DftPlan<T>& plan, DftKind kind, int len, int flag, int hint, PlanMemory& tables, PlanMemory& scratch);

// The mixed-radix part of a plan whose factors are known. `base` holds `order` roots of unity, a multiple of n.
template <class T>
int build_levels(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch);

// The part of a plan for n = f m numbers in two stages, or for as many reals if n is odd.
template <class T>
int build_two_stages(DftPlan<T>& plan, int f, int m, const Cx<T>* base, int order, PlanMemory& tables,
    PlanMemory& scratch);
template <class T>
int build_real_two_stages(DftPlan<T>& plan, int f, int m, const Cx<T>* base, PlanMemory& tables, PlanMemory& scratch);

// The parts that compute a transform of length n as a convolution: of a prime one less, or of a longer one.
template <class T>
int build_rader(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch);
template <class T>
int build_real_rader(DftPlan<T>& plan, int p, int length, const Cx<T>* base, PlanMemory& tables, PlanMemory& scratch);
int convolution_length(int n, bool for_caller);
template <class T>
int build_bluestein(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch);

// The plan for what these do in between. `inner` is a copy of it, also where nothing is kept.
template <class T>
int build_inner_plan(DftPlan<T>& plan, DftPlan<T>& inner, int length, PlanMemory& tables, PlanMemory& scratch,
    DftKind kind = DftKind::interleaved);

// Work areas are counted in 32 bits; a larger one cannot be had.
inline int set_buffer(int& size, int64_t bytes)
{
    size = bytes;
    return bytes > INT_MAX ? no_memory : primitive_ok;
}

} // namespace zqr::signal
