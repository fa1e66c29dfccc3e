// Branches that results can be made reproducible on: which one a user names, and whether the processor can run it.
#pragma once
#include <cstring>

namespace zqr::cbwr {

enum Branch { OFF = 1, AUTO, SSSE3 = 6, SSE4_1, SSE4_2, AVX, AVX2, AVX512_ZPH, AVX512, AVX512_ZPH_E1 };
enum Status { DONE = 0, NO_SUCH_QUERY = -2, NOT_USABLE = -3, NO_SUCH_BRANCH = -4, TOO_LATE = -8 };

// The branch that a setting asks for, alone or after "BRANCH="; what nobody knows is AUTO.
inline int named(const char* setting)
{
    constexpr struct { const char* name; Branch branch; } names[] = {
        {"SSSE3", SSSE3}, {"SSE4_1", SSE4_1},         {"SSE4_2", SSE4_2}, {"AVX", AVX},
        {"AVX2", AVX2},   {"AVX512_ZPH", AVX512_ZPH}, {"AVX512", AVX512}, {"AVX512_ZPH_E1", AVX512_ZPH_E1},
    };
    if (!strncmp(setting, "BRANCH=", 7)) setting += 7;
    for (auto [name, branch] : names)
        if (!strcmp(setting, name)) return branch;
    return AUTO;
}

// The highest branch for a CPU type; NO_SUCH_BRANCH when there is no such type.
inline int highest(int cpu_type, bool sse4_1)
{
    if (cpu_type < 0 || cpu_type > 10) return NO_SUCH_BRANCH;
    if (cpu_type < 4) return 4;
    return cpu_type == 4 ? sse4_1 ? SSE4_1 : SSSE3 : cpu_type + 3;
}

inline int check(int branch, bool makers_own, int highest)
{
    if (branch < AUTO || branch > AVX512_ZPH_E1) return NO_SUCH_BRANCH;
    if (!makers_own) return branch == AUTO ? DONE : NOT_USABLE;
    // Codes 3 to 5 are older than this library, and it has no many-core branches.
    const bool built = branch == AUTO || (branch >= SSSE3 && branch != AVX512_ZPH && branch != AVX512_ZPH_E1);
    return built && branch <= highest && !(branch == AVX512 && highest == AVX512_ZPH_E1) ? DONE : NOT_USABLE;
}

} // namespace zqr::cbwr
