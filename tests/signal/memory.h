// Memory of the library that can run out. For one source of a test program.
#pragma once

#include "common/zqr.h"

#include <climits>
#include <cstdlib>

static int blocks = 0, blocks_left = INT_MAX;

ZQR_EXPORT void* zqr_serv_allocate(size_t bytes, size_t align)
{
    void* p;
    if (blocks_left == 0 || posix_memalign(&p, align, bytes)) return nullptr;
    blocks++;
    blocks_left--;
    return p;
}
ZQR_EXPORT void zqr_serv_deallocate(void* p)
{
    blocks -= p != nullptr;
    free(p);
}
