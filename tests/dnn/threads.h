// Real threads for the layers of a test program, and memory that can run out.
#pragma once

#include "dnn/dnn.h"
#include "tests/memory.h"

namespace team {

inline unsigned size = 3;

inline const zqr::dnn::ThreadTable table = {
    [] { return size; },
    [](auto body, void* context) { together(size, [=](int thread) { body(thread, size, context); }); },
    [] { abort(); },  // no layer waits for its threads
    [] { return unsigned(size > 1); },
};

} // namespace team

ZQR_EXPORT const zqr::dnn::ThreadTable* zqr_dnn_getTtl_F32() { return &team::table; }
ZQR_EXPORT const zqr::dnn::ThreadTable* zqr_dnn_getTtl_F64() { return &team::table; }
