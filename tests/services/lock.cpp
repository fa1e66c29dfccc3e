#include "zqr/service.h"
#include <gtest/gtest.h>
#include <thread>
#include <vector>

TEST(Lock, GuardsACounter)
{
    int word = 0;
    long counter = 0;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; t++)
        threads.emplace_back([&] {
            for (int i = 0; i < 20000; i++) zqr_serv_lock(&word), counter++, zqr_serv_unlock(&word);
        });
    for (auto& t : threads) t.join();
    EXPECT_EQ(counter, 80000);
    EXPECT_EQ(word, 0);
}

TEST(Lock, Try)
{
    int word = 0;
    EXPECT_EQ(zqr_serv_trylock(&word), 1);
    EXPECT_EQ(zqr_serv_trylock(&word), 0);
    EXPECT_EQ(word, 1);
}

TEST(Lock, CompareAndSwap)
{
    int word = 5, four = 4, five = 5, seven = 7;
    EXPECT_EQ(zqr_serv_cmpxchg(&word, &four, &seven), 5);
    EXPECT_EQ(word, 5);
    EXPECT_EQ(zqr_serv_cmpxchg(&word, &five, &seven), 5);
    EXPECT_EQ(word, 7);
}

extern "C" void (*zqr_serv_xkt_suppress_range)(int taking, int kind, void*, int);

// An analysis tool hears of each region before the lock is taken and after it is released.
TEST(Lock, MarksItsRegions)
{
    static int word = 0;
    static std::vector<int> heard;
    EXPECT_EQ(zqr_serv_load_inspector(), 0);  // there is none here
    zqr_serv_xkt_suppress_range = [](int taking, int kind, void*, int) {
        heard.insert(heard.end(), {taking, kind, word});
    };
    zqr_serv_lock(&word);
    zqr_serv_unlock(&word);
    zqr_serv_trylock(&word);
    zqr_serv_xkt_suppress_range = nullptr;
    EXPECT_EQ(heard, (std::vector<int>{1, 255, 0, 0, 255, 0}));
}
