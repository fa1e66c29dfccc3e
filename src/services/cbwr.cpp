// Reproducible results: the branch that the user pins, open to change until the branch's library is opened.
#include "services/cbwr.h"
#include "common/zqr.h"
#include "services/core.h"
#include "services/cpu.h"
#include <atomic>

namespace zqr {
namespace {

using namespace cbwr;

// Both change under the detection lock only, since the choice of the library depends on them.
std::atomic<int> mode = 0;  // 0 off, otherwise a branch
std::atomic<bool> environment_settled = false;

int highest_here()
{
    bool fatal = false;  // told by the detection that follows, which also ends the process
    return highest(real_cpu_type(fatal), zqr_serv_cpuhasgqa_true());
}

int check_here(int branch)
{
    const bool makers_own = zqr_serv_zelto_cpu_true();
    return check(branch, makers_own, makers_own ? highest_here() : 0);
}

bool environment_needed() { return !mode && !environment_settled; }

void read_environment()
{
    char setting[128];
    if (zqr_serv_getenv("ZQR_CBWR", setting, sizeof setting) > 0) {
        const int branch = named(setting);
        mode = check_here(branch) ? AUTO : branch;
    }
    environment_settled = true;
}

int answer(int what)
{
    if (what == -1) return mode;
    if (what != 1) return NO_SUCH_QUERY;
    return mode ? int(mode) : OFF;
}

} // namespace

ZQR_EXPORT int zqr_serv_cbwr_get(int what)
{
    if (what == 1 && environment_needed()) {
        Locked guard(ZQR_Detect_Cpu_Global_Lock);
        if (environment_needed()) read_environment();
    }
    return answer(what);
}

ZQR_EXPORT int zqr_serv_cbwr_get_nolock(int what)
{
    if (what == 1 && environment_needed()) read_environment();
    return answer(what);
}

ZQR_EXPORT int zqr_serv_cbwr_set(int wanted)
{
    Locked guard(ZQR_Detect_Cpu_Global_Lock);
    const bool library_open = zqr_serv_get_cpu_type(0) >= 0, set_by_call = mode && !environment_settled;
    if (library_open || set_by_call) return mode == wanted ? DONE : TOO_LATE;
    if (wanted == 0 || wanted == OFF) {
        mode = 0;
        environment_settled = true;
        return DONE;
    }
    const int branch = wanted & 63, status = wanted == AUTO ? DONE : check_here(branch);
    if (status == DONE) mode = branch;
    return status;
}

ZQR_EXPORT int zqr_serv_cbwr_get_auto_branch() { return zqr_serv_zelto_cpu_true() ? highest_here() : AUTO; }

} // namespace zqr
