#include "common/zqr.h"
#include "fresh.h"
#include "zqr/service.h"
#include <gtest/gtest.h>

// In this program no library can be loaded.
ZQR_EXPORT void* dlopen(const char*, int) { return nullptr; }

// Forwarding functions jump to the answer: there must be none, neither for a second thread nor for an exit handler.
TEST(Lookup, WithoutAThreadLayer)
{
    const auto look_up = [] {
        zqr_serv_load_thread_fun("zqr_blas_ddot");
        _exit(1);
    };
    const Outcome o = fresh({}, [&] {
        atexit(look_up);
        look_up();
    });
    EXPECT_EQ(o.code, 2);
    EXPECT_EQ(o.out, "Zelto ZQR FATAL ERROR: Cannot load <zqr-thread-layer>.\n");
}
