// Which kernel a double complex call reaches.
#include "../../services/fresh.h"
#include "common/zqr.h"
#include <gtest/gtest.h>
#include <zqr/blas.h>

using Number = zqr::Cx<double>;

// At an address that is not a multiple of 8, one kernel finishes alpha x first, the other adds y in between.
static void finished_first()
{
    alignas(16) char space[2][24];
    Number *x = (Number*)(space[0] + 4), *y = (Number*)(space[1] + 4);
    const Number alpha = {1, 1};
    const int one = 1;
    *x = {1, 1};
    *y = {0x1p-60, 0};
    zqr_blas_r7v_xzaxpy(&one, &alpha, x, &one, y, &one);
    printf("%d", y->re == 0x1p-60);
}

TEST(Variant, FollowsTheProcessor)
{
    EXPECT_EQ(fresh({}, finished_first).out, "1");
    EXPECT_EQ(fresh({{"ZQR_DEBUG_CPU_TYPE", "4"}}, finished_first).out, "0");
}
