// Convolution tasks run on the calling thread.
#include "common/zqr.h"

ZQR_EXPORT int zqr_conv_do_parallel(void (*task)(int thread, int threads, void* argument), void* argument)
{
    task(0, 1, argument);
    return 0;
}
