// Backends that are not written yet decline every node. Their records are weak: a real one, wherever it is defined,
// takes the place of the one here.
#include "dft/dfti/node.h"

static int decline(const zqr::dft::BackendRecord*, zqr::dft::DftNode*) { return zqr::dft::backend_declines; }

#define BACKEND(name)                                                                        \
    extern "C" __attribute__((weak, visibility("default"))) const zqr::dft::BackendRecord zqr_dft_r7v_##name; \
    const zqr::dft::BackendRecord zqr_dft_r7v_##name = {decline, nullptr};
#include "records.inc"
