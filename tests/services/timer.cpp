/*
 * Checks that the timers count seconds, that the clock counter moves on, and that three frequency
 * functions answer in GHz within wide bounds.
 */
#include "zqr/service.h"
#include <gtest/gtest.h>
#include <unistd.h>

TEST(Timer, MeasuresSeconds)
{
    const double start = zqr_serv_dsecnd();
    usleep(50000);
    const double elapsed = zqr_serv_dsecnd() - start;
    // Time asleep counts too, so this must be elapsed time and not processor time.
    EXPECT_GT(elapsed, 0.045);
    EXPECT_LT(elapsed, 5);  // on a busy machine
    EXPECT_NEAR(zqr_serv_second() / zqr_serv_dsecnd(), 1, 1e-5);
}

TEST(Timer, Clocks)
{
    uint64_t stored = 0;
    EXPECT_EQ(zqr_serv_get_cpu_clocks(&stored), stored);
    EXPECT_GT(zqr_serv_get_cpu_clocks(nullptr), stored);
}

TEST(Frequency, Plausible)
{
    for (auto frequency : {zqr_serv_get_clocks_frequency, zqr_serv_get_cpu_frequency, zqr_serv_get_max_cpu_frequency}) {
        const double ghz = frequency();
        EXPECT_GT(ghz, 0.05);
        EXPECT_LT(ghz, 50);
    }
}
