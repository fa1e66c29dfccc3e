#include "services/cpu.h"
#include "fresh.h"
#include "zqr/service.h"
#include <gtest/gtest.h>
#include <atomic>
#include <thread>
#include <vector>

using namespace zqr::cpu;

namespace {

constexpr uint32_t ssse3_edx = 0x07808001, ssse3_ecx = 0x201;  // up to SSSE3, with FXSAVE
constexpr uint32_t sse4_2_ecx = ssse3_ecx | bit(19) | bit(20) | bit(23) | bit(25) | bit(1);
constexpr uint32_t avx_ecx = sse4_2_ecx | bit(27) | bit(28), avx2_ecx = avx_ecx | bit(12) | bit(29);
constexpr uint32_t avx2_ebx = bit(3) | bit(5) | bit(8), avx512_ebx = avx2_ebx | bit(16) | bit(17) | bit(30) | bit(31);

Answers machine(uint32_t ecx1, uint32_t ebx7 = 0, uint32_t xcr0 = 0, uint32_t edx1 = ssse3_edx)
{
    return {{13, 0, 0, 0}, {0, 0, ecx1, edx1}, {0, ebx7, 0, 0}, {0, 0, bit(5), 0}, xcr0};
}

struct Kind { Answers cpu; int own, other; };

const Kind kinds[] = {
    {machine(0, 0, 0, 0), -1, -1},
    {machine(0), -1, 2},
    {machine(ssse3_ecx), 4, 4},
    {machine(ssse3_ecx, 0, 0, ssse3_edx & ~bit(24)), -1, -1},  // the system does not save SSE registers
    {machine(sse4_2_ecx), 5, 5},
    {machine(avx_ecx, 0, 7), 6, 5},
    {machine(avx_ecx, 0, 3), 5, 5},  // ... nor AVX registers
    {machine(avx_ecx & ~bit(27), 0, 7), 5, 5},
    {machine(avx2_ecx, avx2_ebx, 7), 7, 5},
    {machine(avx2_ecx, avx512_ebx, 0xe7), 9, 5},
    {machine(avx2_ecx, avx512_ebx, 7), 7, 5},
    {machine(avx2_ecx, avx512_ebx & ~bit(31), 0xe7), 7, 5},
};

} // namespace

TEST(Classify, RecordedProcessors)
{
    for (const Kind& k : kinds) {
        EXPECT_EQ(classify(decode(k.cpu), true, allow_all), k.own) << &k - kinds;
        EXPECT_EQ(classify(decode(k.cpu), false, allow_all), k.other) << &k - kinds;
    }
}

TEST(Classify, UnderALimit)
{
    const uint64_t avx512 = decode(machine(avx2_ecx, avx512_ebx, 0xe7)), avx2 = decode(machine(avx2_ecx, avx2_ebx, 7));
    const int on_avx512[] = {5, 6, 7, 0, 9, 0}, on_avx2[] = {5, 6, 7, 7, 7, 7};
    for (int limit = 0; limit < 6; limit++) {
        const int allowed = allowed_by(limit, avx512);
        EXPECT_EQ(allowed ? classify(avx512, true, allowed) : 0, on_avx512[limit]) << limits[limit].name;
        EXPECT_EQ(classify(avx2, true, allowed_by(limit, avx2)), on_avx2[limit]) << limits[limit].name;
    }
    EXPECT_EQ(allowed_by(-1, avx2), 0);
    EXPECT_EQ(allowed_by(6, avx2), 0);
}

TEST(Features, PositionsOthersKnow)
{
    EXPECT_EQ(avx2_group, 0x9C2000u);
    EXPECT_EQ(avx512_group, 0x6009000000u);
    EXPECT_EQ(low_power_sse4_2, 0x7F8Au);
    EXPECT_EQ(low_power_ssse3, 0x98Au);

    // Everything on: all but the four unused bits and the model's.
    Answers all = {{13, 0, 0, 0}, {0, ~0u, ~0u, ~0u}, {0, ~0u, ~0u, ~0u}, {0, ~0u, ~0u, ~0u}, ~0u};
    EXPECT_EQ(decode(all), 0xFF'79FF'FFFFu);
    all.leaf1.eax = 0x106C2;  // model 0x1C
    EXPECT_EQ(decode(all), 0xFF'F9FF'FFFFu);
    // Without the AVX registers nothing that works on them is left.
    all.xcr0 = 3;
    EXPECT_EQ(decode(all), 0x08'B07A'7FFFu | mask(HLE, RTM));
    EXPECT_EQ(decode({}), 1u);
}

TEST(Microarchitecture, FollowsTypeAndBranch)
{
    const uint64_t plain = mask(SSSE3), full = mask(SSSE3, SSE4_1, SSE4_2, AES);
    const struct { int type, branch; uint64_t features; int code; } cases[] = {
        {4, 1, plain, 0x20}, {4, 1, full, 0x21}, {4, 6, full, 0x20}, {4, 7, plain, 0x21}, {5, 1, full, 0x42},
        {5, 2, full, 0x40},  {5, 8, full, 0x40}, {5, 1, plain, 0x40}, {6, 1, full, 0x80}, {7, 1, full, 0},
    };
    for (auto c : cases)
        EXPECT_EQ(microarchitecture(c.type, c.branch, c.features), c.code) << c.type << ' ' << c.branch;
}

TEST(Caches, SkipsInstructionCachesAndStopsAtFour)
{
    const auto cache = [](int type, uint32_t ways, uint32_t line, uint32_t sets) {
        return Regs{uint32_t(type), (ways - 1) << 22 | (line - 1), sets - 1, 0};
    };
    const std::vector<Regs> usual = {cache(1, 8, 64, 64), cache(2, 8, 64, 64), cache(3, 4, 64, 1024),
                                     cache(3, 16, 64, 8192), {}};
    EXPECT_EQ(data_caches([&](int i) { return usual.at(i); }), (Caches{3, 32768, 262144, 8388608, 0}));
    constexpr int64_t size = 1ll << 32;
    EXPECT_EQ(data_caches([&](int) { return cache(3, 1024, 4096, 1024); }), (Caches{4, size, size, size, size}));
    EXPECT_EQ(data_caches([](int) { return Regs{}; }), Caches{});
}

TEST(RatedFrequency, FromTheBrandString)
{
    const struct { const char* text; int mhz; } cases[] = {
        {"U @ 2.40GHz", 2400}, {"U @ 2400MHz", 2400}, {"CPU 1.50THz", 1500000}, {"CPU @  900MHz", 0},
        {"CPU @3.2GHz", 0},    {"Processor", 0},      {"", 0},                  {"x 2.40GHx", 0},
        {"2.40GHz", 2400},     {"123456 2.40GHz", 2400},
    };
    for (auto c : cases) {
        char text[16] = "";
        strncpy(text, c.text, 15);
        EXPECT_EQ(rated_frequency(text), c.mhz) << c.text;
    }
}

// ---- This machine; no real processor is the maker's own

TEST(Detect, OtherMakersGetThisLibrary)
{
    const Outcome o = fresh({}, [] {
        show({zqr_serv_get_cpu_type(0)});
        const int type = zqr_serv_cpu_detect();
        show({type == zqr_serv_get_cpu_type(1), type == zqr_serv_get_cpu_type(0),
              zqr_serv_load_fun("zqr_serv_cpu_detect") == (void*)zqr_serv_cpu_detect});
    });
    EXPECT_EQ(o.code, 0);
    EXPECT_EQ(o.out, "-1 1 1 1 ");
}

TEST(Detect, ForcedType)
{
    const auto detect = [] { printf("%d", zqr_serv_cpu_detect()); };
    const struct { const char* type; int code; const char* out; } cases[] = {
        {"4", 0, "4"},
        {"0x4", 0, "4"},
        {"8", 1, "Zelto ZQR ERROR: CPU 8 is not supported.\n"},
        {"-1", 1, "Zelto ZQR ERROR: CPU -1 is not supported.\n"},
        {"9", 2, "Zelto ZQR FATAL ERROR: Cannot load libzqr_avx512.so.\n"},
    };
    for (auto c : cases) {
        const Outcome o = fresh({{"ZQR_DEBUG_CPU_TYPE", c.type}, {"ZQR_CBWR", "AVX"}}, detect);
        EXPECT_EQ(o.code, c.code) << c.type;
        EXPECT_EQ(o.out, c.out) << c.type;
    }
    EXPECT_EQ(fresh({{"ZQR_DEBUG_CPU_TYPE", "abc"}}, detect).out, fresh({}, detect).out);
}

// What the processor can do is decoded once, so this brings one without SSSE3.
extern "C" std::atomic<uint64_t> __zelto_zqr_feature_indicator_x;
TEST(Detect, ProcessorBelowTheMinimum)
{
    const Outcome o = fresh({}, [] {
        __zelto_zqr_feature_indicator_x = mask(FILLED, SSE2);
        show({zqr_serv_get_cpu_type(1)});
        zqr_serv_cpu_detect();
    });
    EXPECT_EQ(o.code, 1);
    EXPECT_EQ(o.out, "2 Zelto ZQR FATAL ERROR: This system does not meet the minimum requirements for use of the "
                     "Zelto(R) Quandrix.\nThe processor must support the Zelto(R) Supplemental Streaming SIMD "
                     "Extensions 3 (Zelto(R) SSSE3) instructions.\n");
}

// The process ends with the lock free and nothing half initialized: its exit handlers may come back.
TEST(Detect, FailureLetsExitHandlersIn)
{
    const Outcome o = fresh({{"ZQR_DEBUG_CPU_TYPE", "3"}, {"ZQR_CBWR", "AUTO"}}, [] {
        atexit([] {
            if (!zqr_serv_trylock(&ZQR_Detect_Cpu_Global_Lock)) _exit(3);
            zqr_serv_unlock(&ZQR_Detect_Cpu_Global_Lock);
            zqr_serv_get_cache_size(0);
        });
        zqr_serv_get_cache_size(0);
    });
    EXPECT_EQ(o.code, 1);
    const std::string report = "Zelto ZQR ERROR: CPU 3 is not supported.\n";
    EXPECT_EQ(o.out, report + report);
}

TEST(Detect, ManyThreadsAtOnce)
{
    EXPECT_EQ(fresh({}, [] {
        std::vector<std::thread> threads;
        for (int i = 0; i < 8; i++)
            threads.emplace_back([] { if (zqr_serv_cpu_detect() < 4 || zqr_serv_cbwr_get(1) != 1) _exit(1); });
        for (auto& t : threads) t.join();
    }).code, 0);
}

TEST(Limit, InertOnOtherMakersProcessors)
{
    EXPECT_EQ(fresh({{"ZQR_ENABLE_INSTRUCTIONS", "SSE4_2"}}, [] {
        show({zqr_serv_is_sse4_2_enabled(), zqr_serv_is_avx_enabled(), zqr_serv_is_avx2_enabled(),
              zqr_serv_is_avx512_enabled(), zqr_serv_is_avx512_zph_enabled(), zqr_serv_enable_instructions(0)});
    }).out, "1 1 1 1 1 0 ");
}
