#include "fresh.h"
#include "zqr/service.h"
#include <gtest/gtest.h>

TEST(Getenv, NeverCutsAValue)
{
    char buffer[5] = "zzzz";
    setenv("ZQR_TEST", "1234", 1);
    EXPECT_EQ(zqr_serv_getenv("ZQR_TEST", buffer, 0), -4);
    EXPECT_STREQ(buffer, "zzzz");
    EXPECT_EQ(zqr_serv_getenv("ZQR_TEST", buffer, 5), 4);
    EXPECT_STREQ(buffer, "1234");
    setenv("ZQR_TEST", "12345", 1);
    EXPECT_EQ(zqr_serv_getenv("ZQR_TEST", buffer, 5), -5);
    EXPECT_STREQ(buffer, "");
    EXPECT_EQ(zqr_serv_getenv("ZQR_ABSENT", buffer, 5), 0);
}

TEST(Getenv, Restricted)
{
    char buffer[20];
    setenv("ZQR_TEST", "a", 1);
    setenv("ZQRROOT", "b", 1);
    for (int restricted : {1, -1, 0}) {
        zqr_serv_set_envmode_variable(restricted);
        EXPECT_EQ(zqr_serv_get_envmode_variable(), restricted);
        EXPECT_EQ(zqr_serv_getenv("ZQR_TEST", buffer, 20), restricted > 0 ? 0 : 1);
        EXPECT_EQ(zqr_serv_getenv("ZQRROOT", buffer, 20), 1);
    }
}

TEST(Verbose, ByEnvironmentAndByCall)
{
    const struct { const char *value, *mode; } cases[] = {
        {"1", "1"}, {"01", "1"}, {"0x1", "1"}, {" 1", "1"}, {"2", "0"}, {"1x", "0"}, {"1 ", "0"}, {"", "0"},
    };
    for (auto c : cases)
        EXPECT_EQ(fresh({{"ZQR_VERBOSE", c.value}}, [] { printf("%d", *zqr_serv_verbose_mode()); }).out, c.mode)
            << c.value;
    EXPECT_EQ(fresh({{"ZQR_VERBOSE", "1"}}, [] {
        show({zqr_serv_verbose(2), *zqr_serv_verbose_mode(), zqr_serv_verbose(0), *zqr_serv_verbose_mode()});
    }).out, "-1 1 0 0 ");
}

TEST(Caches, OfThisMachine)
{
    const int64_t last = zqr_serv_get_cache_size(0);
    EXPECT_GE(last, 0);
    if (last) EXPECT_GE(last, zqr_serv_get_cache_size(1));
    EXPECT_EQ(zqr_serv_get_cache_size(5), -1);
}
