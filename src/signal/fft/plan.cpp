/*
 * Works out how much memory a transform plan takes, builds the plan in that memory and releases it
 * again, for complex and real data in both precisions. Sizes come first: a caller allocates by
 * them and has the plan placed, or create_fft_plan takes both steps itself. A plan and its tables
 * share one block of memory, the tables behind the structure, so the sizes have to cover all that
 * placing fills. The id written into a plan ties it to a precision and kind, and later calls
 * compare it before they use the plan.
 */
#include "signal/fft/fft.h"
#include "signal/fft/tables.h"

#include <cmath>

namespace zqr::signal {
namespace {

// A real transform of order 10 runs as a complex one of order 9, so `real` counts as 1 in
// `largest` and in complex_order.
template <class T, FftKind kind> struct Kind {
    using Limits = FftLimits<T>;
    static constexpr bool real = kind == FftKind::real;
    static constexpr int largest = Limits::largest + real;

    static bool needs_tables(int order) { return order > (real ? Limits::small_real : Limits::small); }
    // Real transforms run through complex ones of half the length, of which the smallest need no tables.
    static int complex_order(int order) { return order - real; }
    static bool has_passes(int order) { return complex_order(order) > Limits::small; }
};

constexpr bool is_flag(int flag) { return flag == 1 || flag == 2 || flag == 4 || flag == 8; }

} // namespace

// Each block has room to start on a 64-byte boundary.
template <class T, FftKind kind> int fft_plan_sizes(int order, int flag, int, int* spec, int* init, int* buffer)
{
    using K = Kind<T, kind>;
    if (order < 0 || order > 30) return bad_order;
    if (!spec || !init || !buffer) return null_pointer;
    if (!is_flag(flag)) return bad_flag;
    // An order up to 30 but above the largest is reported only after the pointers and the flag
    // have passed, so a null pointer takes precedence over it.
    if (order > K::largest) return bad_order;

    *spec = sizeof(FftSpec<T>) + 64;
    *init = *buffer = 0;
    if (!K::needs_tables(order)) return primitive_ok;
    int64_t tables = 192;
    if (K::has_passes(order)) {
        const FftSizes sizes = fft_sizes<T>(K::complex_order(order));
        tables += sizes.tables;
        *buffer = sizes.work + 64;
    }
    if (K::real) tables += 2 * recombination_bytes<T>(order);
    *spec = tables;
    // Where no sine table is needed, *init stays 0, and create_fft_plan then accepts a null
    // scratch.
    if (const int sine = sine_bytes<T>(order)) *init = sine + 64;
    return primitive_ok;
}

template <class T, FftKind kind>
int place_fft_plan(FftSpec<T>** spec, int order, int flag, int hint, void* memory, void* scratch)
{
    using K = Kind<T, kind>;
    if (!spec) return null_pointer;
    if (order < 0 || order > K::largest) return bad_order;
    if (!memory) return null_pointer;
    const auto plan = (FftSpec<T>*)aligned((char*)memory);
    *plan = {};
    plan->hint = hint;
    plan->order = order;
    // The plan is cleared by now, but its id is not set and *spec not written, so a refused flag
    // hands out no plan.
    if (!is_flag(flag)) return bad_flag;
    plan->id = spec_id<T>(kind);
    // Flag 1 scales the forward transform by 1/n, 2 the inverse by 1/n, 4 both by 1/sqrt(n), and 8
    // neither. For order 4 the factor is 1/16 with flag 1 or 2, and 1/4 with flag 4.
    plan->scales_forward = flag == 1 || flag == 4;
    plan->scales_inverse = flag == 2 || flag == 4;
    if (flag == 4) plan->factor = 1 / std::sqrt(double(1 << order));
    else if (flag != 8) plan->factor = 1 / T(1 << order);

    if (K::needs_tables(order)) {
        if (sine_bytes<T>(order) && !scratch) return null_pointer;
        const Sine<T> sine = sine_for<T>(order, scratch);
        char* end = (char*)(plan + 1);
        if (K::has_passes(order)) end = fill_tables(plan, K::complex_order(order), sine, end);
        if (K::real) {
            // The second table starts where filling the first one ended, so to_real must be
            // initialised before to_pairs.
            char *const to_real = aligned(end), *const to_pairs = fill_recombination<T, forward>(order, sine, to_real);
            fill_recombination<T, inverse>(order, sine, to_pairs);
            plan->recombination = (T*)to_real;
            plan->inverse_recombination = (T*)to_pairs;
        }
    }
    *spec = plan;
    return primitive_ok;
}

template <class T, FftKind kind> int fft_buffer_size(const FftSpec<T>* spec, int* size)
{
    if (!spec || !size) return null_pointer;
    if (spec->id != spec_id<T>(kind)) return wrong_kind;
    *size = spec->work_size > 0 ? spec->work_size + 64 : 0;
    return primitive_ok;
}

template <class T, FftKind kind> int create_fft_plan(FftSpec<T>** spec, int order, int flag, int hint)
{
    if (!spec) return null_pointer;
    int spec_size, init_size, buffer_size;
    if (const int status = fft_plan_sizes<T, kind>(order, flag, hint, &spec_size, &init_size, &buffer_size))
        return status;
    char *const memory = allocate<char>(spec_size), *const scratch = allocate<char>(init_size);
    FftSpec<T>* plan;
    int status = no_memory;
    // A null scratch is a failure only if a size was asked for.
    if (memory && (scratch || !init_size)) status = place_fft_plan<T, kind>(&plan, order, flag, hint, memory, scratch);
    zqr_serv_deallocate(scratch);
    if (status) {
        zqr_serv_deallocate(memory);
        return status;
    }
    // The plan may start some bytes into the block, so the address to deallocate is kept apart
    // from it.
    plan->memory = memory;
    plan->owns_memory = 1;
    *spec = plan;
    return primitive_ok;
}

template <class T, FftKind kind> int release_fft_plan(FftSpec<T>* spec)
{
    if (!spec) return null_pointer;
    if (spec->id != spec_id<T>(kind)) return wrong_kind;
    // Cleared before the memory goes, since a plan that owns its memory lies inside it.
    spec->id = 0;
    if (spec->owns_memory) zqr_serv_deallocate(spec->memory);
    return primitive_ok;
}

#define PLANS(name, ...)                                                              \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTGetSize_##name, fft_plan_sizes<__VA_ARGS__>)     \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTInit_##name, place_fft_plan<__VA_ARGS__>)        \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTInitAlloc_##name, create_fft_plan<__VA_ARGS__>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTFree_##name, release_fft_plan<__VA_ARGS__>)      \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFTGetBufSize_##name, fft_buffer_size<__VA_ARGS__>)
PLANS(C_64fc, double, FftKind::interleaved)
PLANS(C_64f, double, FftKind::split)
PLANS(R_64f, double, FftKind::real)
PLANS(C_32fc, float, FftKind::interleaved)
PLANS(C_32f, float, FftKind::split)
PLANS(R_32f, float, FftKind::real)

} // namespace zqr::signal
