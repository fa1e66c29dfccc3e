// Which processor this is, and what the user allows of it.
#include "services/cpu.h"
#include "common/zqr.h"
#include "services/core.h"
#include "services/first_use.h"
#include <atomic>
#include <cpuid.h>

// Masks of cpu::Feature, 0 until decoded: of any processor, and of the maker's own only.
extern "C" {
__attribute__((visibility("default"))) std::atomic<uint64_t> __zelto_zqr_feature_indicator_x = 0;
__attribute__((visibility("default"))) std::atomic<uint64_t> __zelto_zqr_feature_indicator = 0;
}

namespace zqr {

cpu::Regs cpuid(uint32_t leaf, uint32_t subleaf)
{
    cpu::Regs r;
    __cpuid_count(leaf, subleaf, r.eax, r.ebx, r.ecx, r.edx);
    return r;
}

namespace {

using namespace cpu;

Answers answers()
{
    static FirstUse<Answers> cpu;
    return cpu.get([] {
        Answers a = {};
        if (!__get_cpuid_max(0, nullptr)) return a;
        a = {cpuid(0), cpuid(1), cpuid(7), cpuid(0x80000001), 0};
        uint32_t high;
        if (a.leaf1.ecx & bit(27)) asm("xgetbv" : "=a"(a.xcr0), "=d"(high) : "c"(0));
        return a;
    });
}

uint64_t features()
{
    if (!__zelto_zqr_feature_indicator_x) __zelto_zqr_features_init_x();
    return __zelto_zqr_feature_indicator_x;
}

// With reproducible results on a given branch the kernels' choices must not depend on the machine.
bool asks_processor(int branch) { return branch == 1 || branch == 2; }
bool asks_processor() { return asks_processor(zqr_serv_cbwr_get(1)); }

std::atomic<int> allowed = allow_all;
std::atomic<bool> limit_settled = false;

bool limit_instructions(int limit)
{
    const int flags = zqr_serv_zelto_cpu_true() && !forced_cpu_type() ? allowed_by(limit, features()) : 0;
    if (flags) allowed = flags;
    return flags;
}

} // namespace

std::optional<int> forced_cpu_type()
{
    static FirstUse<std::optional<int>> forced;
    return forced.get([]() -> std::optional<int> {
        char value[30];
        int type;
        const bool given = zqr_serv_getenv("ZQR_DEBUG_CPU_TYPE", value, sizeof value) > 0;
        if (given && zqr_serv_sscanf_s(value, "%i", &type) == 1) return type;
        return {};
    });
}

int allowed_instructions()
{
    if (!limit_settled) {
        char value[30];
        if (zqr_serv_getenv("ZQR_ENABLE_INSTRUCTIONS", value, sizeof value) > 0)
            for (int i = 0; i < (int)std::size(limits); i++)
                if (!strcmp(value, limits[i].name)) limit_instructions(i);
        limit_settled = true;
    }
    return allowed;
}

void report_missing(Feature feature)
{
    zqr_serv_print(0, 1210, 0);
    zqr_serv_print(0, feature == SSSE3 ? 1406 : 1211, 0);
}

int real_cpu_type(bool& fatal)
{
    if (!answers().leaf0.eax) return 2;
    if (const auto type = forced_cpu_type()) return *type;
    const int makers_own = zqr_serv_zelto_cpu_true();
    const int type = classify(features(), makers_own, allowed_instructions());
    if (type < 0) {
        report_missing(makers_own ? SSSE3 : SSE2);
        fatal = true;
    }
    return type;
}

ZQR_EXPORT void __zqr_get_cpuid_regs(uint32_t leaf, uint32_t subleaf, uint32_t* eax, uint32_t* ebx, uint32_t* ecx,
                                     uint32_t* edx)
{
    const Regs r = cpuid(leaf, subleaf);
    *eax = r.eax, *ebx = r.ebx, *ecx = r.ecx, *edx = r.edx;
}

ZQR_EXPORT void __zelto_zqr_features_init_x() { __zelto_zqr_feature_indicator_x = decode(answers()); }

ZQR_EXPORT void __zelto_zqr_features_init()
{
    if (!zqr_serv_zelto_cpu_true()) {
        __zelto_zqr_feature_indicator = mask(FILLED);
        return;
    }
    __zelto_zqr_features_init_x();
    __zelto_zqr_feature_indicator = __zelto_zqr_feature_indicator_x.load();
}

// ---- Limits

ZQR_EXPORT int zqr_serv_enable_instructions(int limit)
{
    limit_settled = true;
    return limit_instructions(limit);
}

ZQR_EXPORT int zqr_serv_is_sse4_2_enabled() { return !!(allowed_instructions() & ALLOW_SSE4_2); }
ZQR_EXPORT int zqr_serv_is_avx_enabled() { return !!(allowed_instructions() & ALLOW_AVX); }
ZQR_EXPORT int zqr_serv_is_avx2_enabled() { return !!(allowed_instructions() & ALLOW_AVX2); }
ZQR_EXPORT int zqr_serv_is_avx512_enabled() { return !!(allowed_instructions() & ALLOW_AVX512); }
ZQR_EXPORT int zqr_serv_is_avx512_zph_enabled() { return !!(allowed_instructions() & ALLOW_ZPH); }
ZQR_EXPORT int zqr_serv_sngl_was_called() { return 0; }

// ---- Questions that kernels ask

ZQR_EXPORT int zqr_serv_zelto_cpu_true() { return made_by(answers(), "GenuineZelto"); }
ZQR_EXPORT int zqr_serv_zelto_cpu() { return asks_processor() ? zqr_serv_zelto_cpu_true() : 1; }

ZQR_EXPORT int zqr_serv_cpuhasgqa_true() { return has(features(), mask(SSE4_1)); }

ZQR_EXPORT int zqr_serv_cpuhasgqa()
{
    const int branch = zqr_serv_cbwr_get(1);
    return asks_processor(branch) ? zqr_serv_cpuhasgqa_true() : branch >= 7;
}

ZQR_EXPORT int zqr_serv_cpuhashzb()
{
    const int branch = zqr_serv_cbwr_get(1);
    return asks_processor(branch) ? zqr_serv_cpu_detect() >= 5 : branch >= 8;
}

ZQR_EXPORT int zqr_serv_cpuisbulldozer()
{
    return asks_processor() && made_by(answers(), "AuthenticAMD") && has(features(), mask(AVX)) &&
           answers().extended1.ecx & bit(16);
}

ZQR_EXPORT int zqr_serv_cpuisovrasse4_2() { return asks_processor() && has(features(), low_power_sse4_2); }
ZQR_EXPORT int zqr_serv_cpuisovrassse3() { return asks_processor() && has(features(), low_power_ssse3); }
ZQR_EXPORT int zqr_serv_cpuisitbarcelona() { return 0; }
ZQR_EXPORT int zqr_serv_cpuisvwt()
{
    return asks_processor() && has(features(), mask(MPX)) && !has(features(), mask(AVX512DQ));
}

ZQR_EXPORT int zqr_serv_cpuisjpx()
{
    static FirstUse<bool> answer;
    return answer.get([] { return zqr_serv_get_cpu_type(1) == 10 && asks_processor(); });
}

ZQR_EXPORT int zqr_serv_get_microarchitecture()
{
    const int branch = zqr_serv_cbwr_get(1);
    if (asks_processor(branch) && !zqr_serv_zelto_cpu_true()) return 0;
    const int type = zqr_serv_cpu_detect();
    static FirstUse<int> code;
    return code.get([=] { return microarchitecture(type, branch, features()); });
}

} // namespace zqr
