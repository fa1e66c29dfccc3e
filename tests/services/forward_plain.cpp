// The plain forwarding functions: arguments and result pass through, on the first call and on those that know the way.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <zqr/blas.h>

TEST(PlainForward, ReachesTheThreadLayer)
{
    // This program is linked with a thread layer, whose functions hide those that forward to it.
    void* const library = dlopen("libzqr_r7v.so", RTLD_LAZY | RTLD_NOLOAD);
    const auto ddot = (decltype(&zqr_blas_ddot))dlsym(library, "zqr_blas_ddot");
    ASSERT_TRUE(ddot && ddot != zqr_blas_ddot);
    const int n = 2, one = 1, back = -1;
    const double x[] = {3, 5}, y[] = {4, 1};
    EXPECT_EQ(ddot(&n, x, &one, y, &one), 17);
    EXPECT_EQ(ddot(&n, x, &one, y, &back), 23);
}
