// Memory of the signal layer: blocks, copies and fills for every element type.
#include "signal/vector/forms.h"

// The size is an int, so a byte count has to be limited before it is passed.
extern "C" void* zqr_dft_rvoMalloc(int bytes);
extern "C" void zqr_dft_rvoFree(void* block);

namespace zqr::signal::vectors {
namespace {

template <class T> void* new_vector(int len)
{
    // A length below 1, or one that too_long rejects, gives null without a call to the allocator.
    // Both tests come before the product: a negative len would turn into a huge size_t there.
    return len < 1 || too_long(len, (T*)nullptr) ? nullptr : zqr_dft_rvoMalloc(len * sizeof(T));
}

// memmove, so the two ranges may overlap. Like the two fills below, it returns dst.
void* copy_bytes(const void* src, void* dst, int bytes) { return memmove(dst, src, bytes); }
void* zero_bytes(void* dst, int bytes) { return memset(dst, 0, bytes); }
void* fill_bytes(uint8_t value, void* dst, int bytes) { return memset(dst, value, bytes); }

// The destination may lie at any address, so elements are written as parts of whole registers.
template <class T> void* fill(T value, void* dst, int count)
{
    // Every type used here has a size that divides 16, so the pattern holds whole elements only,
    // just one for Cx<int64_t>.
    T pattern[16 / sizeof(T)];
    for (T& p : pattern) memcpy(&p, &value, sizeof value);
    const auto whole = load((const float*)pattern);
    // count must not be negative, as the product is unsigned.
    const size_t bytes = count * sizeof(T);
    size_t done = 0;
    for (; done + 16 <= bytes; done += 16) store((float*)((char*)dst + done), whole);
    // Whole registers end between two elements, so the rest begins at the start of the pattern.
    // Seven int32_t are 28 bytes: one register, then 12 bytes from here.
    memcpy((char*)dst + done, pattern, bytes - done);
    return dst;
}

template <class T> void copy(const T* src, T* dst, int len) { copy_bytes(src, dst, len * sizeof(T)); }
template <class T> int zero(T* dst, int len)
{
    // Checked before the length is turned into bytes; with any code but 0 nothing is written, and
    // the caller gets that code.
    const int bad = fault(len, dst);
    if (!bad) zero_bytes(dst, len * sizeof(T));
    return bad;
}
template <class T> int set(T value, T* dst, int len)
{
    // As in zero, a fault leaves dst untouched.
    const int bad = fault(len, dst);
    if (!bad) fill(value, dst, len);
    return bad;
}

} // namespace

#define MALLOC(suffix, T) EXPORT(rvosMalloc_##suffix, new_vector<T>)
MALLOC(8u, uint8_t) MALLOC(8s, int8_t) MALLOC(8sc, Cx<int8_t>)
MALLOC(16u, uint16_t) MALLOC(16s, int16_t) MALLOC(16sc, Cx<int16_t>)
MALLOC(32u, uint32_t) MALLOC(32s, int32_t) MALLOC(32sc, Cx<int32_t>)
MALLOC(64s, int64_t) MALLOC(64sc, Cx<int64_t>)
MALLOC(32f, float) MALLOC(32fc, Cx<float>) MALLOC(64f, double) MALLOC(64fc, Cx<double>)
ZQR_EXPORT void zqr_dft_r7v_rvosFree(void* block) { zqr_dft_rvoFree(block); }

// These names reach the functions directly, without the call of fault that zero and set make, and
// return dst instead of a code.
EXPORT(ownsCopy_8u, copy_bytes)
EXPORT(ownsZero_8u, zero_bytes)
EXPORT(ownsSet_8u, fill_bytes)
EXPORT(ownsSet_16u, fill<uint16_t>)
EXPORT(ownsSet_32s, fill<int32_t>)
EXPORT(ownsSet_64s, fill<int64_t>)
EXPORT(ownsSet_64sc, fill<Cx<int64_t>>)

#define COPY_ZERO(suffix, T)                          \
    EXPORT(rvosCopy_##suffix, Form<copy<T>>::checked) \
    EXPORT(rvosZero_##suffix, zero<T>)
COPY_ZERO(8u, uint8_t) COPY_ZERO(16s, int16_t) COPY_ZERO(16sc, Cx<int16_t>)
COPY_ZERO(32s, int32_t) COPY_ZERO(32sc, Cx<int32_t>) COPY_ZERO(64s, int64_t) COPY_ZERO(64sc, Cx<int64_t>)
COPY_ZERO(32f, float) COPY_ZERO(32fc, Cx<float>) COPY_ZERO(64f, double) COPY_ZERO(64fc, Cx<double>)

// As patterns of bits, so that a fill reproduces every NaN.
#define SET(suffix, T) EXPORT(rvosSet_##suffix, set<T>)
SET(8u, uint8_t) SET(16s, int16_t)
SET(16sc, int32_t) SET(32s, int32_t) SET(32f, int32_t)
SET(32sc, int64_t) SET(32fc, int64_t) SET(64s, int64_t) SET(64f, int64_t)
SET(64sc, Cx<int64_t>) SET(64fc, Cx<int64_t>)

} // namespace zqr::signal::vectors
