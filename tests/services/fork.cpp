// A child of fork() goes on, whatever the other threads of its parent were at.
#include "services/core.h"
#include <atomic>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

extern "C" int ZQR_Detect_Cpu_Global_Lock;

namespace {

template <class Body> bool child_ends(Body body)
{
    const pid_t child = fork();
    if (!child) {
        alarm(20);
        body();
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status);
}

TEST(Fork, ChildCanDetectTheProcessor)
{
    ZQR_Detect_Cpu_Global_Lock = 1;  // as while another thread detects it
    const bool ended = child_ends([] { zqr_serv_cpu_detect(), zqr_serv_cbwr_get(1); });
    ZQR_Detect_Cpu_Global_Lock = 0;
    EXPECT_TRUE(ended);
}

TEST(Fork, ChildCanAllocate)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer's own allocator may keep a lock that another thread held";
#endif
    std::atomic<bool> done = false;
    const auto busy = [] { zqr_serv_deallocate(zqr_serv_allocate(1 << 20, 64)); };
    std::thread other([&] { while (!done) busy(); });
    bool ended = true;
    for (int i = 0; i < 30 && ended; i++) ended = child_ends(busy);
    done = true;
    other.join();
    EXPECT_TRUE(ended);
}

} // namespace
