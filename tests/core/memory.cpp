#include <algorithm>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

extern "C" {
void* zqr_serv_allocate(size_t bytes, size_t align);
void* zqr_serv_calloc(size_t count, size_t size, size_t align);
void zqr_serv_deallocate(void* p);
}

// Several threads hold and refill blocks of all sizes at once: two owners of one block would see foreign bytes.
TEST(Memory, BlocksHaveOneOwner)
{
    const auto work = [](int seed) {
        unsigned r = seed;
        struct Block { unsigned char* p; size_t bytes; } held[6] = {};
        for (int i = 0; i < 600; i++) {
            r = r * 1664525 + 1013904223;
            Block& b = held[r >> 8 & 3];
            for (size_t k = 0; b.p && k < b.bytes; k += 997) ASSERT_EQ(b.p[k], seed);
            zqr_serv_deallocate(b.p);
            const size_t align = 1 << (r >> 12) % 13;
            b.bytes = r >> 16 & 1 ? (r >> 17) % 100 : (r >> 17) * 32;
            b.p = (unsigned char*)zqr_serv_allocate(b.bytes, align);
            ASSERT_NE(b.p, nullptr);
            ASSERT_EQ((uintptr_t)b.p % align, 0u);
            memset(b.p, seed, b.bytes);
        }
        for (Block& b : held) zqr_serv_deallocate(b.p);
    };
    std::vector<std::thread> threads;
    for (int seed = 1; seed < 5; seed++) threads.emplace_back(work, seed);
    for (auto& t : threads) t.join();
}

// Blocks that are just large enough to be kept serve later requests with any alignment.
TEST(Memory, AlignedWhenUsedBefore)
{
    for (size_t bytes = 16300; bytes < 16400; bytes++) {
        void *small = zqr_serv_allocate(bytes, 16), *page = zqr_serv_allocate(16384, 4096);
        ASSERT_EQ((uintptr_t)page % 4096, 0u) << bytes;
        zqr_serv_deallocate(small);
        zqr_serv_deallocate(page);
    }
}

TEST(Memory, ZeroedAlsoWhenUsedBefore)
{
    for (int i = 0; i < 2; i++) {
        auto p = (char*)zqr_serv_calloc(100000, 3, 64);
        ASSERT_NE(p, nullptr);
        EXPECT_EQ(std::count(p, p + 300000, 0), 300000);
        memset(p, 1, 300000);
        zqr_serv_deallocate(p);
    }
}

#ifndef __SANITIZE_ADDRESS__
// A fresh block holds zeros, one used before what was left in it.
TEST(Memory, UnusedBlocksMakeRoom)
{
    const size_t once = 50 << 20, often = 30 << 20;
    zqr_serv_deallocate(zqr_serv_allocate(once, 64));
    for (int i = 0; i < 2; i++) {
        auto p = (char*)zqr_serv_allocate(often, 64);
        EXPECT_EQ(p[often / 2], i);
        p[often / 2] = 1;
        zqr_serv_deallocate(p);
    }
}
#endif

TEST(Memory, TooMuchIsRefused)
{
    EXPECT_EQ(zqr_serv_calloc(1 << 20, 1 << 13, 64), nullptr);  // 2^33 bytes
#ifndef __SANITIZE_ADDRESS__
    EXPECT_EQ(zqr_serv_allocate(SIZE_MAX - 64, 64), nullptr);
#endif
}
