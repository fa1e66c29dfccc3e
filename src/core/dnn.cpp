// Threads for layers of neural networks: the core library of this repository has one, the caller's.
#include "dnn/dnn.h"

namespace zqr::dnn {
namespace {

const ThreadTable caller_only = {
    [] { return 1u; },
    [](auto body, void* context) { body(0, 1, context); },
    [] {},
    [] { return 0u; },
};

} // namespace

ZQR_EXPORT const ThreadTable* zqr_dnn_getTtl_F32() { return &caller_only; }
ZQR_EXPORT const ThreadTable* zqr_dnn_getTtl_F64() { return &caller_only; }

} // namespace zqr::dnn
