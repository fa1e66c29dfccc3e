// Timers on the processor's time-stamp counter, and the frequencies of counter and core.
#include "common/zqr.h"
#include "services/core.h"
#include "services/cpu.h"
#include "services/first_use.h"
#include <algorithm>
#include <ctime>
#include <x86intrin.h>

namespace zqr {
namespace {

double steady_clock()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec + now.tv_nsec / 1e9;
}

double rated_ghz()
{
    if (cpuid(0x80000000).eax < 0x80000004) return 0;
    const cpu::Regs end_of_brand = cpuid(0x80000004);
    return cpu::rated_frequency((const char*)&end_of_brand) * 0.001;
}

double core_ghz(double (*seconds)())
{
    double shortest;
    do {
        double time[3];
        for (double& t : time) {
            const double start = seconds();
            fixedloop(1000000);
            t = seconds() - start;
        }
        shortest = std::min({time[0], time[1], time[2]});
    } while (shortest < 0);  // the thread moved to a core with another counter
    return 1000000 / shortest * 1e-9;
}

double counter_ghz()
{
    double start, elapsed;
    uint64_t first;
    for (int i = 0; i < 2; i++) {  // the first time pages are missing in between
        start = steady_clock();
        first = zqr_serv_get_cpu_clocks(nullptr);
    }
    do elapsed = steady_clock() - start;
    while (elapsed < 0.05);
    if (const uint64_t ticks = zqr_serv_get_cpu_clocks(nullptr) - first) return ticks / elapsed * 1e-9;
    const double rated = rated_ghz();
    return rated > 0 ? rated : core_ghz(steady_clock);
}

} // namespace

ZQR_EXPORT uint64_t zqr_serv_get_cpu_clocks(uint64_t* out)
{
    _mm_lfence();  // orders the reading like CPUID, which costs microseconds in a virtual machine
    const uint64_t clocks = __rdtsc();
    if (out) *out = clocks;
    return clocks;
}

ZQR_EXPORT double zqr_serv_get_clocks_frequency()
{
    static FirstUse<double> ghz;
    return ghz.get(counter_ghz);
}

ZQR_EXPORT double zqr_serv_dsecnd()
{
    const double hz = zqr_serv_get_clocks_frequency() / 1e-9;
    return zqr_serv_get_cpu_clocks(nullptr) / hz;
}

ZQR_EXPORT float zqr_serv_second() { return zqr_serv_dsecnd(); }

ZQR_EXPORT double zqr_serv_get_cpu_frequency() { return core_ghz(zqr_serv_dsecnd); }

ZQR_EXPORT double zqr_serv_get_max_cpu_frequency()
{
    const double rated = rated_ghz();
    return rated > 0 ? rated : zqr_serv_get_cpu_frequency();
}

// A million dependent steps of one cycle each, whatever n says.
ZQR_EXPORT void fixedloop(int)
{
    int steps = 1000000;
    _mm_lfence();
    asm volatile("1:\n .rept 1000\n leal -1(%0), %0\n .endr\n testl %0, %0\n jnz 1b" : "+r"(steps) : : "cc");
}

} // namespace zqr
