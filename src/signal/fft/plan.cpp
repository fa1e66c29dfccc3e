#include "tables.h"

#include <cmath>

namespace zqr {
namespace {

template <class T, FftKind kind> struct Planner {
    using Spec = FftSpec<T>;
    using Limits = FftLimits<T>;
    static constexpr bool is_real = kind == FftKind::real;
    static constexpr int largest = Limits::largest + is_real;

    static bool is_small(int order) { return order <= (is_real ? Limits::small_real : Limits::small); }
    // Real transforms run through complex ones of half the length, of which the smallest need no tables.
    static int complex_order(int order) { return order - is_real; }
    static bool has_passes(int order) { return complex_order(order) > Limits::small; }
    static bool is_flag(int flag) { return flag == 1 || flag == 2 || flag == 4 || flag == 8; }

    // Each block has room to start on a 64-byte boundary.
    static void sizes(int order, int* spec, int* init, int* work)
    {
        *spec = sizeof(Spec) + 64;
        *init = *work = 0;
        if (is_small(order)) return;
        int64_t tables = 192;
        if (has_passes(order)) {
            const FftSizes passes = fft_sizes<T>(complex_order(order));
            tables += passes.tables;
            *work = passes.work + 64;
        }
        if (is_real) tables += 2 * recombination_bytes<T>(order);
        *spec = tables;
        if (const int sine = sine_bytes<T>(order)) *init = sine + 64;
    }

    static int get_sizes(int order, int flag, int, int* spec, int* init, int* work)
    {
        if (order < 0 || order > 30) return bad_order;
        if (!spec || !init || !work) return null_pointer;
        if (!is_flag(flag)) return bad_flag;
        if (order > largest) return bad_order;
        sizes(order, spec, init, work);
        return primitive_ok;
    }

    static int init(Spec** spec, int order, int flag, int hint, void* memory, void* scratch)
    {
        if (!spec) return null_pointer;
        if (order < 0 || order > largest) return bad_order;
        if (!memory) return null_pointer;
        const auto plan = (Spec*)aligned((char*)memory);
        *plan = {};
        plan->hint = hint;
        plan->order = order;
        if (!is_flag(flag)) return bad_flag;
        plan->specId = spec_id<T>(kind);
        plan->scaleFwd = flag == 1 || flag == 4;
        plan->scaleInv = flag == 2 || flag == 4;
        const int n = 1 << order;
        if (flag == 4) plan->normFactor = 1 / std::sqrt(double(n));
        else if (flag != 8) plan->normFactor = 1 / T(n);
        if (!is_small(order)) {
            if (sine_bytes<T>(order) && !scratch) return null_pointer;
            const Sine<T> sine = sine_for<T>(order, scratch);
            auto end = (char*)(plan + 1);
            if (has_passes(order)) end = fill_tables(plan, complex_order(order), sine, end);
            if (is_real) {
                const auto to_real = aligned(end), to_ccs = fill_recombination<T, forward>(order, sine, to_real);
                fill_recombination<T, inverse>(order, sine, to_ccs);
                plan->tabRealRec = (T*)to_real;
                plan->tabCcsRec = (T*)to_ccs;
            }
        }
        *spec = plan;
        return primitive_ok;
    }

    static int init_allocated(Spec** spec, int order, int flag, int hint)
    {
        if (!spec) return null_pointer;
        int spec_size, init_size, work_size;
        if (const int status = get_sizes(order, flag, hint, &spec_size, &init_size, &work_size)) return status;
        const auto memory = allocate<char>(spec_size), scratch = allocate<char>(init_size);
        Spec* plan;
        const int status = !memory || (init_size && !scratch) ? no_memory : init(&plan, order, flag, hint, memory, scratch);
        zqr_serv_deallocate(scratch);
        if (status) {
            zqr_serv_deallocate(memory);
            return status;
        }
        plan->specMemory = memory;
        plan->ownsMemory = 1;
        *spec = plan;
        return primitive_ok;
    }

    static int release(Spec* spec)
    {
        if (!spec) return null_pointer;
        if (spec->specId != spec_id<T>(kind)) return wrong_kind;
        spec->specId = 0;
        if (spec->ownsMemory) zqr_serv_deallocate(spec->specMemory);
        return primitive_ok;
    }

    static int get_buffer_size(const Spec* spec, int* size)
    {
        if (!spec || !size) return null_pointer;
        if (spec->specId != spec_id<T>(kind)) return wrong_kind;
        *size = spec->workBufSize > 0 ? spec->workBufSize + 64 : 0;
        return primitive_ok;
    }
};

} // namespace
} // namespace zqr

using namespace zqr;

#define PLANS(kind, ...)                                                                       \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTGetSize_##kind, Planner<__VA_ARGS__>::get_sizes)          \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTInit_##kind, Planner<__VA_ARGS__>::init)                  \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTInitAlloc_##kind, Planner<__VA_ARGS__>::init_allocated)   \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTFree_##kind, Planner<__VA_ARGS__>::release)               \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTGetBufSize_##kind, Planner<__VA_ARGS__>::get_buffer_size)
PLANS(C_64fc, double, FftKind::interleaved)
PLANS(C_64f, double, FftKind::split)
PLANS(R_64f, double, FftKind::real)
PLANS(C_32fc, float, FftKind::interleaved)
PLANS(C_32f, float, FftKind::split)
PLANS(R_32f, float, FftKind::real)
