// The mixed-radix part of a plan: the order of the factors, the twiddle tables, and which levels run breadth first.
#include "planner.h"

#include <algorithm>

namespace zqr::signal {
namespace {

// Passes read their twiddles for `together` columns at a time, digit by digit, `lanes` real parts and then as many
// imaginary ones. Digit 0, whose twiddles are 1, is there for the large factors only.
struct TwiddleLayout {
    int together;
    int lanes;
    bool skips_column_0;
};

template <class T> TwiddleLayout twiddle_layout(int fact, int columns, bool one_by_one)
{
    constexpr bool d = sizeof(T) == 8;
    constexpr int widest = d ? 2 : 4;
    if (one_by_one) return {1, 1, false};
    if (columns % widest == 0) return {widest, widest, false};
    if (fact > largest_butterfly || (d && fact != 3)) return {1, 1, false};
    return {2, d ? 2 : 1, columns % 2 == 1};
}

// `column` gives the order of the columns; without it they come as they are.
template <class T>
void fill_twiddles(Cx<T>* table, int fact, int columns, const int* column, TwiddleLayout layout, const Cx<T>* base,
    int step)
{
    const int first = fact > largest_butterfly ? 0 : 1;
    const int lanes = layout.lanes;
    auto out = (T*)table;
    int j = 0;
    if (layout.skips_column_0) {
        out += 2 * (fact - 1);
        j = 1;
    }
    for (; j < columns; j += layout.together)
        for (int digit = first; digit < fact; digit++)
            for (int i = j; i < j + layout.together; i += lanes, out += 2 * lanes)
                for (int lane = 0; lane < lanes; lane++) {
                    const Cx<T> w = base[(column ? column[i + lane] : i + lane) * digit * step];
                    out[lane] = w.re;
                    out[lanes + lane] = w.im;
                }
}

// The first input of each block of the first pass, in digit-reversed order.
template <class T> void fill_starts(int* start, int count, const DftFactorRecord<T>* level, int levels)
{
    start[0] = 0;
    int known = 1;
    for (int k = levels - 2; k >= 0; k--) {
        const int fact = level[k].factor;
        if (known < count) {
            for (int digit = fact - 1; digit >= 0; digit--)
                for (int i = 0; i < known; i++) start[digit * known + i] = start[i] * fact + digit;
            known *= fact;
        }
        else
            for (int i = 0; i < known; i++) start[i] *= fact;
    }
}

// Twiddles for blocks that lie in digit-reversed order.
template <class T>
int fill_reversed(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& scratch)
{
    int *column, *previous;
    if (!scratch.take(column, n * int64_t(sizeof(int)))) return no_memory;
    if (!scratch.take(previous, n * int64_t(sizeof(int)))) {
        scratch.give_back(column);
        return no_memory;
    }
    if (column) {
        const int last = plan.last_level;
        for (int i = 0; i < plan.levels[last + 1].factor; i++) column[i] = i;
        for (int k = last; k >= 0; k--) {
            const auto& level = plan.levels[k];
            const int columns = level.columns;
            fill_twiddles(level.twiddles, level.factor, columns, column, {1, 1, false}, base,
                level.stride * (order / n));
            std::copy(column, column + columns, previous);
            for (int j = 0; j < columns; j++)
                for (int i = 0; i < level.factor; i++) column[j * level.factor + i] = previous[j] + i * columns;
        }
    }
    scratch.give_back(column);
    scratch.give_back(previous);
    return primitive_ok;
}

} // namespace

template <class T>
int build_levels(DftPlan<T>& plan, int n, const Cx<T>* base, int order, PlanMemory& tables, PlanMemory& scratch)
{
    constexpr int element = sizeof(Cx<T>);
    constexpr int depth_first = DftLimits<T>::depth_first;
    const auto level = plan.levels;

    // The even factor runs first, with the last 4 joined to it: then the lengths of all levels are even, and the
    // passes can work on several columns side by side.
    if (!plan.is_out_of_order) {
        if (level[1].factor == 4 && level[0].factor != 6) {
            level[0].factor *= 4;
            for (int k = 1; k <= plan.last_level; k++) level[k].factor = level[k + 1].factor;
            plan.last_level--;
        }
        if (level[0].factor % 2 == 0) std::swap(level[0].factor, level[plan.last_level + 1].factor);
    }

    const int levels = plan.last_level + 1;
    for (int k = 0, rest = n; k < levels; k++) {
        level[k].stride = n / rest;
        rest /= level[k].factor;
        level[k].columns = rest;
    }

    // Neighbours with the same large factor share its table.
    T* direct = nullptr;
    int fact_of_direct = 1, largest = 0;
    const auto take_direct = [&](auto& record) {
        const int fact = record.factor;
        if (fact <= largest_butterfly || fact % 2 == 0) return true;
        if (fact != fact_of_direct) {
            if (!tables.take(direct, direct_table_bytes<T>(fact))) return false;
            if (direct) fill_direct_table(direct, fact, base, order);
            fact_of_direct = fact;
        }
        record.direct = direct;
        largest = std::max(largest, fact);
        return true;
    };

    int run = 1;
    for (int k = 0; k < levels; k++) {
        auto& [fact, columns, stride, run_length, direct_table, twiddles] = level[k];
        run_length = run;
        if (!take_direct(level[k]) || (k == levels - 1 && !take_direct(level[levels]))) return no_memory;
        if (!tables.take(twiddles, int64_t(element) * fact * columns)) return no_memory;
        if (!plan.is_out_of_order) {
            const TwiddleLayout layout = twiddle_layout<T>(fact, columns, plan.is_odd_real);
            if (twiddles) fill_twiddles(twiddles, fact, columns, nullptr, layout, base, stride * (order / n));
            if (fact > largest_butterfly) largest = std::max(largest, fact * layout.lanes);
        }
        run = fact * columns > depth_first ? 1 : run * fact;
    }

    if (!plan.is_out_of_order) {
        const int starts = level[levels - 1].run;
        if (!tables.take(plan.starts, starts * int64_t(sizeof(int)))) return no_memory;
        if (plan.starts) fill_starts(plan.starts, starts, level, levels);
        const int packed = packs_input(plan) ? packed_branches * depth_first : 0;
        return set_buffer(plan.work_size, (int64_t(n) + packed + largest) * element + 128);
    }

    // The spectrum is taken apart from the last level down, so the runs are counted from there.
    run = 1;
    for (int k = levels - 1; k >= 0; k--) {
        level[k].run = run;
        if (level[k].stride * level[k].factor <= depth_first || k == 1) run *= level[k].factor;
    }
    plan.work_size = largest ? largest * element + 128 : 0;
    return fill_reversed(plan, n, base, order, scratch);
}

template int build_levels(DftPlan<float>&, int, const Cx<float>*, int, PlanMemory&, PlanMemory&);
template int build_levels(DftPlan<double>&, int, const Cx<double>*, int, PlanMemory&, PlanMemory&);

namespace {

template <class T> int count_levels(DftPlan<T>* plan, int n, int order, int* tables_bytes, int* scratch_bytes)
{
    auto tables = PlanMemory::counted(), scratch = PlanMemory::counted();
    build_levels<T>(*plan, n, nullptr, order, tables, scratch);
    *tables_bytes = tables.bytes();
    *scratch_bytes = scratch.bytes();
    return primitive_ok;
}
template <class T>
void place_levels(DftPlan<T>* plan, int n, const Cx<T>* base, int order, char** tables_at, char** scratch_at)
{
    auto tables = PlanMemory::placed(*tables_at), scratch = PlanMemory::placed(*scratch_at);
    build_levels(*plan, n, base, order, tables, scratch);
    *tables_at = tables.end();
    *scratch_at = scratch.end();
}
template <class T> int allocate_levels(DftPlan<T>* plan, int n, const Cx<T>* base, int order)
{
    auto tables = PlanMemory::allocated(), scratch = PlanMemory::allocated();
    return build_levels(*plan, n, base, order, tables, scratch);
}

} // namespace

#define LEVELS(s, T)                                                               \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeDftPrimeFact_##s##_##s, count_levels<T>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitDftPrimeFact_##s##_##s, place_levels<T>)     \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitAllocDftPrimeFact_##s, allocate_levels<T>)
LEVELS(64f, double)
LEVELS(32f, float)

} // namespace zqr::signal
