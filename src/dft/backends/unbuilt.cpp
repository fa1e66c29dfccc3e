// Backends that are not written yet decline every node. Their records are weak: a real one, wherever it is defined,
// takes the place of the one here.
#include "dft/dfti/node.h"

static int decline(const zqr::BackendRecord*, zqr::DftNode*) { return zqr::backend_declines; }

#define BACKEND(name)                                                                        \
    extern "C" __attribute__((weak, visibility("default"))) const zqr::BackendRecord zqr_dft_r7v_##name; \
    const zqr::BackendRecord zqr_dft_r7v_##name = {decline, nullptr};
#include "records.inc"
