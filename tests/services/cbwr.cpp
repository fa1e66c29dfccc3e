#include "services/cbwr.h"
#include "fresh.h"
#include "zqr/service.h"
#include <gtest/gtest.h>

using namespace zqr::cbwr;

TEST(Branch, NamedBySettings)
{
    const struct { const char* setting; int branch; } cases[] = {
        {"AUTO", 2},     {"SSSE3", 6},   {"SSE4_1", 7}, {"BRANCH=SSE4_2", 8}, {"AVX", 9}, {"BRANCH=AVX2", 10},
        {"AVX512", 12},  {"BRANCH=", 2}, {"avx", 2},    {"AVX2 ", 2},         {"AVX51", 2},
    };
    for (auto c : cases) EXPECT_EQ(named(c.setting), c.branch) << c.setting;
}

TEST(Branch, UsableOnTheMakersProcessors)
{
    // Per CPU type: what codes 0 to 14 answer. '.' done, 3 not usable, 4 no such branch.
    const struct { int type; bool sse4_1; const char* answers; } cases[] = {
        {2, false, "44.333333333334"},  {4, false, "44.333.33333334"}, {4, true, "44.333..3333334"},
        {5, true, "44.333...333334"},   {6, true, "44.333....33334"},  {7, true, "44.333.....3334"},
        {9, true, "44.333.....3.34"},   {10, true, "44.333.....3334"}, {11, true, "443333333333334"},
    };
    for (auto c : cases)
        for (int code = 0; code < 15; code++)
            EXPECT_EQ(check(code, true, highest(c.type, c.sse4_1)), c.answers[code] == '.' ? 0 : '0' - c.answers[code])
                << c.type << ' ' << code;
    EXPECT_EQ(highest(-1, true), -4);
    EXPECT_EQ(check(2, false, 0), 0);
    EXPECT_EQ(check(9, false, 0), -3);
    EXPECT_EQ(check(14, false, 0), -4);
}

TEST(Mode, FromTheEnvironment)
{
    const auto modes = [] {
        show({zqr_serv_cbwr_get(-1), zqr_serv_cbwr_get(1), zqr_serv_cbwr_get(-1), zqr_serv_cbwr_get(5)});
    };
    EXPECT_EQ(fresh({}, modes).out, "0 1 0 -2 ");
    EXPECT_EQ(fresh({{"ZQR_CBWR", ""}}, modes).out, "0 1 0 -2 ");
    EXPECT_EQ(fresh({{"ZQR_CBWR", "AVX2"}}, modes).out, "0 2 2 -2 ");  // another maker's processor
}

TEST(Mode, OpenUntilTheLibraryIsLoaded)
{
    const Outcome o = fresh({}, [] {
        show({zqr_serv_cbwr_set(9), zqr_serv_cbwr_set(14), zqr_serv_cbwr_get_auto_branch()});
        show({zqr_serv_cbwr_set(1), zqr_serv_cbwr_set(2), zqr_serv_cbwr_set(0)});
        zqr_serv_cpu_detect();
        show({zqr_serv_cbwr_set(0), zqr_serv_cbwr_set(1), zqr_serv_cbwr_set(2)});
    });
    EXPECT_EQ(o.out, "-3 -4 2 0 0 0 0 -8 -8 ");
}

// The first branch set by a call wins over later ones.
TEST(Mode, FirstCallWins)
{
    EXPECT_EQ(fresh({}, [] {
        show({zqr_serv_cbwr_set(2), zqr_serv_cbwr_set(1), zqr_serv_cbwr_set(2), zqr_serv_cbwr_get(1)});
    }).out, "0 -8 0 2 ");
}

TEST(Mode, CachesDoNotDependOnTheMachine)
{
    EXPECT_EQ(fresh({{"ZQR_CBWR", "AUTO"}, {"ZQR_DEBUG_CPU_TYPE", "4"}}, [] {
        int64_t c[5];
        zqr_serv_cache_info(c);
        show({c[0], c[1], c[2], c[3], c[4]});
        show({zqr_serv_get_cache_size(0), zqr_serv_get_cache_size(3), zqr_serv_get_cache_size(-1)});
    }).out, "2 32768 262144 0 0 262144 -1 -1 ");
}
