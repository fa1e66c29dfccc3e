// What follows from the processor's CPUID answers: features, kind of processor, caches, rated frequency. All of it is
// worked out from recorded answers, so that tests can bring processors that are not here.
#pragma once
#include <array>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <optional>

namespace zqr::cpu {

struct Regs { uint32_t eax, ebx, ecx, edx; };

struct Answers {
    Regs leaf0, leaf1, leaf7, extended1;  // extended1: leaf 0x80000001
    uint32_t xcr0;                        // what the system saves of a thread's registers; 0 when it does not say
};

inline bool made_by(const Answers& cpu, const char* vendor)
{
    const uint32_t text[] = {cpu.leaf0.ebx, cpu.leaf0.edx, cpu.leaf0.ecx};
    return !memcmp(text, vendor, sizeof text);
}

// ---- Features: bits of a 64-bit mask

// Other libraries know these positions. FILLED is always set, so a mask of 0 has not been decoded yet.
enum Feature {
    FILLED, FPU, CMOV, MMX, FXSAVE, SSE, SSE2, SSE3, SSSE3, SSE4_1, SSE4_2, MOVBE, POPCNT, PCLMULQDQ, AES, F16C,
    AVX, RDRAND, FMA, BMI, LZCNT, HLE, RTM, AVX2, AVX512DQ, AVX512F = 27, ADX, RDSEED, AVX512IFMA, LOW_POWER,
    AVX512ER, AVX512PF, AVX512CD, SHA, MPX, AVX512BW, AVX512VL, AVX512VBMI
};

template <class... F> constexpr uint64_t mask(F... features) { return ((uint64_t(1) << features) | ...); }

constexpr uint64_t avx2_group = mask(PCLMULQDQ, FMA, BMI, LZCNT, AVX2);
constexpr uint64_t avx512_group = mask(AVX512DQ, AVX512F, AVX512BW, AVX512VL);
constexpr uint64_t low_power_ssse3 = mask(FPU, MMX, SSE3, SSSE3, MOVBE);
constexpr uint64_t low_power_sse4_2 = low_power_ssse3 | mask(SSE4_1, SSE4_2, POPCNT, PCLMULQDQ, AES);

constexpr bool has(uint64_t features, uint64_t group) { return (features & group) == group; }

// A feature counts only where the system saves the registers it works on: bits of XCR0, and one of our own for the
// older FXSAVE.
constexpr uint32_t by_fxsave = 1u << 31, avx_state = 0x06, mpx_state = 0x1e, avx512_state = 0xe6;

struct Source {
    Feature feature;
    Regs Answers::*leaf;
    uint32_t Regs::*reg;
    uint32_t bits, state;
};

constexpr uint32_t bit(int n) { return 1u << n; }

constexpr Source sources[] = {
    {FPU, &Answers::leaf1, &Regs::edx, bit(0), 0},
    {CMOV, &Answers::leaf1, &Regs::edx, bit(15), 0},
    {MMX, &Answers::leaf1, &Regs::edx, bit(23), 0},
    {FXSAVE, &Answers::leaf1, &Regs::edx, bit(24), 0},
    {SSE, &Answers::leaf1, &Regs::edx, bit(25), by_fxsave},
    {SSE2, &Answers::leaf1, &Regs::edx, bit(26), by_fxsave},
    {SSE3, &Answers::leaf1, &Regs::ecx, bit(0), by_fxsave},
    {PCLMULQDQ, &Answers::leaf1, &Regs::ecx, bit(1), by_fxsave},
    {SSSE3, &Answers::leaf1, &Regs::ecx, bit(9), by_fxsave},
    {FMA, &Answers::leaf1, &Regs::ecx, bit(12), avx_state},
    {SSE4_1, &Answers::leaf1, &Regs::ecx, bit(19), by_fxsave},
    {SSE4_2, &Answers::leaf1, &Regs::ecx, bit(20), by_fxsave},
    {MOVBE, &Answers::leaf1, &Regs::ecx, bit(22), by_fxsave},
    {POPCNT, &Answers::leaf1, &Regs::ecx, bit(23), by_fxsave},
    {AES, &Answers::leaf1, &Regs::ecx, bit(25), by_fxsave},
    {AVX, &Answers::leaf1, &Regs::ecx, bit(28), avx_state},
    {F16C, &Answers::leaf1, &Regs::ecx, bit(29), avx_state},
    {RDRAND, &Answers::leaf1, &Regs::ecx, bit(30), 0},
    {BMI, &Answers::leaf7, &Regs::ebx, bit(3) | bit(8), 0},
    {HLE, &Answers::leaf7, &Regs::ebx, bit(4), 0},
    {AVX2, &Answers::leaf7, &Regs::ebx, bit(5), avx_state},
    {RTM, &Answers::leaf7, &Regs::ebx, bit(11), 0},
    {MPX, &Answers::leaf7, &Regs::ebx, bit(14), mpx_state},
    {AVX512F, &Answers::leaf7, &Regs::ebx, bit(16), avx512_state},
    {AVX512DQ, &Answers::leaf7, &Regs::ebx, bit(17), avx512_state},
    {RDSEED, &Answers::leaf7, &Regs::ebx, bit(18), 0},
    {ADX, &Answers::leaf7, &Regs::ebx, bit(19), 0},
    {AVX512IFMA, &Answers::leaf7, &Regs::ebx, bit(21), avx512_state},
    {AVX512PF, &Answers::leaf7, &Regs::ebx, bit(26), avx512_state},
    {AVX512ER, &Answers::leaf7, &Regs::ebx, bit(27), avx512_state},
    {AVX512CD, &Answers::leaf7, &Regs::ebx, bit(28), avx512_state},
    {SHA, &Answers::leaf7, &Regs::ebx, bit(29), by_fxsave},
    {AVX512BW, &Answers::leaf7, &Regs::ebx, bit(30), avx512_state},
    {AVX512VL, &Answers::leaf7, &Regs::ebx, bit(31), avx512_state},
    {AVX512VBMI, &Answers::leaf7, &Regs::ecx, bit(1), avx512_state},
    {LZCNT, &Answers::extended1, &Regs::ecx, bit(5), 0},
};

inline uint64_t decode(const Answers& cpu)
{
    if (!cpu.leaf0.eax) return mask(FILLED);
    const bool fxsave = cpu.leaf1.edx & bit(24), xsave = cpu.leaf1.ecx & bit(27);
    const uint32_t state = (fxsave ? by_fxsave : 0) | (xsave ? cpu.xcr0 & ~by_fxsave : 0);
    const uint32_t signature = cpu.leaf1.eax, model = (signature >> 12 & 0xf0) | (signature >> 4 & 0x0f);

    uint64_t features = mask(FILLED);
    for (const Source& s : sources)
        if (has(cpu.*s.leaf.*s.reg, s.bits) && has(state, s.state)) features |= mask(s.feature);
    if (model == 0x1c || model == 0x26 || model == 0x27) features |= mask(LOW_POWER);
    return features;
}

// ---- Instruction-set limits, by their code

enum Allowed { ALLOW_SSE4_2 = 1, ALLOW_AVX = 2, ALLOW_AVX2 = 4, ALLOW_AVX512 = 8, ALLOW_ZPH = 16, ALLOW_ZPH_E1 = 32 };
constexpr int allow_all = 63, up_to_avx2 = ALLOW_SSE4_2 | ALLOW_AVX | ALLOW_AVX2;

constexpr struct { const char* name; int allowed; } limits[] = {
    {"SSE4_2", ALLOW_SSE4_2},
    {"AVX", ALLOW_SSE4_2 | ALLOW_AVX},
    {"AVX2", up_to_avx2},
    {"AVX512_ZPH", up_to_avx2 | ALLOW_ZPH},
    {"AVX512", up_to_avx2 | ALLOW_AVX512},
    {"AVX512_ZPH_E1", up_to_avx2 | ALLOW_ZPH | ALLOW_ZPH_E1},
};

// What a limit allows on the maker's processor; 0 when it does not apply there.
inline int allowed_by(int limit, uint64_t features)
{
    if (limit < 0 || limit >= (int)std::size(limits)) return 0;
    const int allowed = limits[limit].allowed;
    return allowed & ALLOW_ZPH && has(features, avx512_group) ? 0 : allowed;
}

// ---- Kind of processor

// 2 SSE2, 4 SSSE3, 5 SSE4.2, 6 AVX, 7 AVX2, 9 AVX-512; -1 for one that the library cannot run on. Only the maker's own
// processors get more than SSE4.2.
inline int classify(uint64_t features, bool makers_own, int allowed)
{
    if (!makers_own)
        return has(features, mask(SSE4_2)) ? 5 : has(features, mask(SSSE3)) ? 4 : has(features, mask(SSE2)) ? 2 : -1;
    if (has(features, mask(AVX))) {
        if (has(features, avx2_group)) {
            if (allowed & ALLOW_AVX512 && has(features, avx512_group)) return 9;
            if (allowed & ALLOW_AVX2) return 7;
        }
        if (allowed & ALLOW_AVX) return 6;
    }
    if (allowed & ALLOW_SSE4_2 && has(features, mask(SSE4_2))) return 5;
    return has(features, mask(SSSE3)) ? 4 : -1;
}

// The finer kind that kernels tune for; `branch` is the one that results are reproducible on (1 off, 2 AUTO).
inline int microarchitecture(int type, int branch, uint64_t features)
{
    const bool sse4_1 = branch <= 2 ? has(features, mask(SSE4_1)) : branch >= 7;
    switch (type) {
    case 4: return sse4_1 ? 0x21 : 0x20;
    case 5: return branch == 1 && has(features, mask(AES)) ? 0x42 : 0x40;
    case 6: return 0x80;
    default: return 0;
    }
}

// ---- Caches

using Caches = std::array<int64_t, 5>;  // number of levels, then bytes of each level's data cache

// `leaf(i)` gives the description of the i-th cache.
template <class Leaf> Caches data_caches(Leaf leaf)
{
    Caches size = {};
    for (int i = 0; size[0] < 4; i++) {
        const Regs r = leaf(i);
        const int type = r.eax & 31;
        if (type == 0) break;
        if (type == 2) continue;  // instructions
        const int64_t ways = (r.ebx >> 22) + 1, partitions = (r.ebx >> 12 & 1023) + 1, line = (r.ebx & 4095) + 1;
        size[++size[0]] = ways * partitions * line * (int64_t(r.ecx) + 1);
    }
    return size;
}

// ---- Rated frequency

// In MHz, from the last 16 bytes of the brand string: "d.dd" or "dddd" before the unit. 0 when it names none.
inline int rated_frequency(const char* text)
{
    for (int j = 4; j <= 13; j++) {
        const int unit = text[j] == 'M' ? 1 : text[j] == 'G' ? 1000 : text[j] == 'T' ? 1000000 : 0;
        if (!unit || text[j + 1] != 'H' || text[j + 2] != 'z') continue;
        const char* digit = text + j - 4;
        const bool point = digit[1] == '.';
        for (int i = 0; i < 4; i++)
            if ((digit[i] < '0' || digit[i] > '9') && !(i == 1 && point)) return 0;
        const int a = digit[0] - '0', b = digit[1] - '0', c = digit[2] - '0', d = digit[3] - '0';
        return point ? a * unit + c * (unit / 10) + d * (unit / 100) : a * 1000 + b * 100 + c * 10 + d;
    }
    return 0;
}

} // namespace zqr::cpu

namespace zqr {

cpu::Regs cpuid(uint32_t leaf, uint32_t subleaf = 0);

// The CPU type that the user forces for tests of a branch.
std::optional<int> forced_cpu_type();

// Settles the instruction-set limit from the environment unless a call has set it.
int allowed_instructions();

// Says that the processor lacks what the library needs: SSE2 or SSSE3.
void report_missing(cpu::Feature);

// Classifies the processor again. Below the minimum requirements it says so, sets `fatal` and answers -1.
int real_cpu_type(bool& fatal);

// Opens a library of the product: beside this one, beside the program, then wherever the system finds it.
void* load_library(const char* name);

} // namespace zqr
