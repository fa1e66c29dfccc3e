// What the core library does for transforms: creators and reports that go to this processor's branch, memory and
// tables of the signal-processing layer.
#include "common/zqr.h"
#include "services/core.h"
#include "services/first_use.h"
#include <cmath>
#include <cstddef>
#include <dlfcn.h>
#include <numbers>

namespace zqr {
namespace {

// A function of the branch library. It links this one, so it can only be reached by name.
template <class Function> Function* branch(const char* name)
{
    static FirstUse<void*> first_use;
    void* library = first_use.get([] { return dlopen("libzqr_r7v.so", RTLD_LAZY); });
    return library ? (Function*)dlsym(library, name) : nullptr;
}

} // namespace

#define CREATORS(kind)                                                                             \
    ZQR_EXPORT int zqr_dft_dfti_create_##kind##1d(void** handle, int length)                       \
    {                                                                                              \
        const auto create = branch<int(void**, int)>("zqr_dft_r7v_dfti_create_" #kind "1d"); \
        return create(handle, length);                                                             \
    }                                                                                              \
    ZQR_EXPORT int zqr_dft_dfti_create_##kind##md(void** handle, int rank, const int* lengths)     \
    {                                                                                              \
        const auto create = branch<int(void**, int, const int*)>("zqr_dft_r7v_dfti_create_" #kind "md"); \
        return create(handle, rank, lengths);                                                      \
    }
CREATORS(dc) CREATORS(dr) CREATORS(sc) CREATORS(sr)

ZQR_EXPORT int zqr_dft_dfti_verbose(void* descriptor)
{
    const auto verbose = branch<int(void*)>("zqr_dft_r7v_dfti_verbose");
    return verbose(descriptor);
}

ZQR_EXPORT int zqr_dft_dfti_get_version_string(char* text, int n)
{
    const auto version = branch<int(char*, int)>("zqr_dft_r7v_dfti_get_version_string");
    return version(text, n);
}

// ---- The signal-processing layer

ZQR_EXPORT void* zqr_dft_rvoMalloc(int bytes) { return bytes < 0 ? nullptr : zqr_serv_allocate(bytes, 64); }
ZQR_EXPORT void zqr_dft_rvoFree(void* block) { zqr_serv_deallocate(block); }

// The first quarter of a sine of period 1024, both ends included.
template <class T> struct SineTable {
    T value[257];

    SineTable()
    {
        for (int i = 0; i < 256; i++) value[i] = std::sin(2 * std::numbers::pi_v<long double> * i / 1024);
        value[256] = 1;
    }
};
#define EXPORTED_DATA extern "C" __attribute__((visibility("default")))
EXPORTED_DATA const SineTable<double> zqr_dft_fft_fix_twiddle_table_64f;
EXPORTED_DATA const SineTable<float> zqr_dft_fft_fix_twiddle_table_32f;
const SineTable<double> zqr_dft_fft_fix_twiddle_table_64f;
const SineTable<float> zqr_dft_fft_fix_twiddle_table_32f;

} // namespace zqr
