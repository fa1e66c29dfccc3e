// A thread layer that computes nothing: each function notes its name and the arguments it got.
#include "common/zqr.h"
#include <cstdint>

struct Words { uint32_t word[18]; };
extern "C" {
__attribute__((visibility("default"))) const char* recorded_name;
__attribute__((visibility("default"))) Words recorded_words;
}

#define RECORD(name)                         \
    ZQR_EXPORT void zqr_blas_##name(Words w) \
    {                                        \
        recorded_name = #name;               \
        recorded_words = w;                  \
    }
#define RECORD_BOTH(name) RECORD(name) RECORD(x##name)
RECORD_BOTH(sgemm) RECORD_BOTH(dgemm) RECORD_BOTH(cgemm3m) RECORD_BOTH(dsyrk) RECORD_BOTH(ztrsm) RECORD_BOTH(daxpy)
RECORD_BOTH(ddot) RECORD(dgemm_batch) RECORD(dtrsm_batch)
