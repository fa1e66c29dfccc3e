// Settings from the environment, and the cache sizes that block sizes follow.
#include "common/zqr.h"
#include "services/core.h"
#include "services/cpu.h"
#include "services/first_use.h"
#include <atomic>
#include <cstdlib>
#include <dlfcn.h>

namespace zqr {
namespace {

std::atomic<int> restricted = 0;

// What the libraries and the messages are found by.
bool always_read(const char* name)
{
    for (const char* kept : {"ZPH_LD_LIBRARY_PATH", "LD_LIBRARY_PATH", "ZQRROOT", "LANG"})
        if (!strcmp(name, kept)) return true;
    return false;
}

int verbose_by_environment()
{
    char value[128], *end;
    return zqr_serv_getenv("ZQR_VERBOSE", value, sizeof value) > 0 && strtol(value, &end, 0) == 1 && !*end;
}

cpu::Caches caches()
{
    const int branch = zqr_serv_cbwr_get(1), type = branch == 2 ? zqr_serv_cpu_detect() : 0;
    static FirstUse<cpu::Caches> sizes;
    return sizes.get([=]() -> cpu::Caches {
        // Blocks, and with them the order of additions, must not depend on the machine when results are reproducible.
        if (branch >= 8 || type >= 5) return {3, 32 << 10, 256 << 10, 4 << 20};
        if (branch != 1) return {2, 32 << 10, 256 << 10};
        const cpu::Caches found = cpu::data_caches([](int i) { return cpuid(4, i); });
        if (found[0] || cpuid(0x80000000).eax < 0x8000001d) return found;
        return cpu::data_caches([](int i) { return cpuid(0x8000001d, i); });  // other vendors describe them here
    });
}

} // namespace

ZQR_EXPORT int zqr_serv_getenv(const char* name, char* buffer, int size)
{
    if (size > 0) *buffer = 0;
    const char* value = restricted > 0 && !always_read(name) ? nullptr : getenv(name);
    if (!value) return 0;
    const int length = zqr_serv_strnlen_s(value, 4096);
    if (length >= size) return -length;
    zqr_serv_strncpy_s(buffer, size, value, size);
    return length;
}

ZQR_EXPORT void zqr_serv_set_envmode_variable(int value) { restricted = value; }
ZQR_EXPORT int zqr_serv_get_envmode_variable() { return restricted; }

ZQR_EXPORT int zqr_serv_libc_is_static()
{
    Dl_info image;
    return !dladdr((void*)printf, &image);
}

// Callers read the setting through this address.
ZQR_EXPORT int* zqr_serv_verbose_mode()
{
    static std::atomic<int> verbose = -1;  // not asked yet
    if (int unknown = -1; verbose == unknown) verbose.compare_exchange_strong(unknown, verbose_by_environment());
    return (int*)&verbose;
}

ZQR_EXPORT int zqr_serv_verbose(int enable)
{
    const std::atomic_ref verbose(*zqr_serv_verbose_mode());
    if (enable != 0 && enable != 1) return -1;
    verbose = enable;
    return enable;
}

ZQR_EXPORT void zqr_serv_cache_info(int64_t out[5]) { memcpy(out, caches().data(), sizeof(cpu::Caches)); }

ZQR_EXPORT int64_t zqr_serv_get_cache_size(int level)
{
    const cpu::Caches size = caches();
    if (level < 0 || level > size[0]) return -1;
    return size[level ? level : size[0]];
}

} // namespace zqr
