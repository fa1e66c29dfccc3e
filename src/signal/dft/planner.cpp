// Chooses the method for a length and builds the plan, in allocated memory or in the caller's.
#include "two_stages.h"
#include "exported.h"
#include "signal/codelets/columns.h"
#include "signal/fft/fft.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zqr::signal {
namespace {

constexpr bool power_of_two(int n) { return (n & (n - 1)) == 0; }

// Scaling is asked for as 1: forward by 1/n, 2: inverse by 1/n, 4: both by 1/sqrt(n), 8: not at all.
template <class T> bool set_scale(DftPlan<T>& plan, int flag)
{
    if (flag != 1 && flag != 2 && flag != 4 && flag != 8) return false;
    plan.scales_forward = flag == 1 || flag == 4;
    plan.scales_inverse = flag == 2 || flag == 4;
    if (flag == 4) plan.factor = 1 / std::sqrt(double(plan.length));
    else if (flag != 8) plan.factor = 1 / T(plan.length);
    return true;
}

// Splits n into the factors of the plan's levels: fours, at most one other even factor, then odd primes. 2 and 3 alone
// make a 6. False for lengths with a large prime factor, and for primes.
template <class T> bool factorise(DftPlan<T>& plan, int n)
{
    constexpr int wide = sizeof(T) == 8 ? 2 : 4;
    const int largest_last = n % wide == 0 && !plan.is_out_of_order ? 150 : DftLimits<T>::direct;
    const auto level = plan.levels;
    int count = 0, rest = n;
    const auto append = [&](int fact) {
        if (fact == 3 && count == 1 && level[0].factor == 2 && !plan.is_out_of_order) level[0].factor = 6;
        else level[count++].factor = fact;
        rest /= fact;
    };

    while (rest % 4 == 0) append(4);
    if (rest % 2 == 0) {
        level[count++].factor = 4;
        level[0].factor = 2;
        rest /= 2;
    }
    for (int d = 3; d * d <= rest;) {
        if (rest % d == 0) append(d);
        else if ((d += 2) > DftLimits<T>::direct) return false;
    }
    if (count == 0 || rest > largest_last) return false;
    if (rest > 1) append(rest);
    plan.last_level = count - 2;
    return true;
}

template <FftKind kind, class T> int build_fft(DftPlan<T>& plan, int flag, PlanMemory& tables, PlanMemory& scratch)
{
    const int order = __builtin_ctz(plan.length);
    int spec_size, init_size;
    if (const int status =
            fft_plan_sizes<T, kind>(order, flag, plan.hint, &spec_size, &init_size, &plan.work_size))
        return status;
    plan.method = Method::fft;
    char* init = nullptr;
    if (!tables.take(plan.fft, spec_size) || (init_size && !scratch.take(init, init_size))) return no_memory;
    if (!plan.fft) return primitive_ok;
    const int status = place_fft_plan<T, kind>(&plan.fft, order, flag, plan.hint, plan.fft, init);
    scratch.give_back(init);
    return status;
}

int largest_prime(int n)
{
    int p = 1;
    for (int d = 2; d * d <= n; d++)
        for (; n % d == 0; n /= d) p = d;
    return std::max(n, p);
}

// Whether the powers of a primitive root order n numbers. Its multiples have to fit into an int.
bool has_primitive_root(int n) { return n < 1 << 24 && largest_prime(n) == n; }

// Whether a cyclic convolution of n numbers pays. The codelets for 47, 53 and 59 take too long, and with factors that
// have none results lose digits.
bool convolves_well(int n)
{
    const int p = largest_prime(n);
    return p <= 43 || p == 61;
}

// In no unit. Powers of two and products of two codelets take a fifth less than other lengths.
double convolution_time(int n)
{
    const int length = convolution_length(n, false);
    const bool is_fast = power_of_two(length) || column_factor(length);
    return (is_fast ? 0.8 : 1) * length * std::log2(length);
}

// For the second of two stages: the columns' codelet.
template <class T> int second_factor(int n, bool of_reals)
{
    const auto divisor = [&](int f) {
        while (n % f) f--;
        return f;
    };
    // Numbers whole pages apart share few places of the cache: columns of eight still fit.
    const bool pages_apart = n % (longest_codelet * 4096 / sizeof(Cx<T>)) == 0;
    const int f = divisor(pages_apart ? 8 : longest_codelet), line = n / f, joining = divisor(longest_joining);
    // Further stages take longer than turning the spectra.
    const bool ends = line <= longest_codelet || largest_prime(line) == line;
    return of_reals || ends || joining == 1 || !joins_at_once<T>(joining, n) ? f : joining;
}

struct Choice {
    Method method;
    Method plain;    // what it would be without codelets. Callers may know how much memory that takes
    int factor = 0;  // of the second of two stages
};

template <class T> Choice choose(const DftPlan<T>& plan, DftKind kind, int n, bool has_passes, bool for_caller)
{
    const bool has_butterflies = beside_butterflies(n) == 1;
    const Method plain = has_passes ? plan.is_out_of_order ? Method::out_of_order : Method::mixed_radix
                       : n <= DftLimits<T>::direct ? Method::direct : Method::bluestein;
    const Choice keep = {plain, plain};
    const bool own_passes = kind == DftKind::split || plan.is_odd_real;
    if (plan.is_out_of_order || (own_passes && has_butterflies)) return keep;

    // An odd line of floats fills half a register. Passes do not mind, and are faster from 49 numbers on.
    const auto pays = [&](int line) { return sizeof(T) == 8 || line % 2 == 0 || !has_butterflies; };
    if (n <= longest_codelet && (plan.is_odd_real ? !has_passes : n < 49 || pays(n))) return {Method::codelet, plain};
    if (plan.is_odd_real && for_caller) return keep;
    if (const int f = column_factor(n); f && pays(n / f)) return {Method::two_stages, plain, f};
    if (has_butterflies || for_caller) return keep;

    int rest = n;  // without the factors that have codelets
    for (int p = 2; p <= longest_codelet; p++)
        while (rest % p == 0) rest /= p;
    const bool is_prime = has_primitive_root(rest), is_good_prime = is_prime && convolves_well(rest - 1);
    if (rest == n) return is_good_prime || (is_prime && plan.is_odd_real) ? Choice{Method::rader, plain} : keep;
    // One longer convolution of all numbers may take less time than one for each line: columns add a tenth to those.
    if (rest > 1 && !is_good_prime && 1.1 * (n / rest) * convolution_time(rest) > convolution_time(n))
        return n < DftLimits<T>::convolved ? Choice{Method::bluestein, plain} : keep;
    return {Method::two_stages, plain, second_factor<T>(n, plan.is_odd_real)};
}

template <class T>
int build_method(DftPlan<T>& plan, Choice choice, int n, Cx<T>*& base, int order, PlanMemory& tables,
    PlanMemory& scratch)
{
    const auto [method, plain, f] = choice;
    plan.method = method;
    switch (method) {
    case Method::codelet: {
        // It needs no memory, but keeps the sizes of the method whose place it takes: callers may know them.
        auto unread = PlanMemory::counted(), unread_scratch = PlanMemory::counted();
        Cx<T>* no_roots = nullptr;
        const int status = build_method(plan, {plain, plain}, n, no_roots, order, unread, unread_scratch);
        tables.skip(unread);
        scratch.skip(unread_scratch);
        plan.method = method;
        return status;
    }
    case Method::two_stages:
        plan.is_factored = 1;
        return plan.is_odd_real ? build_real_two_stages(plan, f, n / f, base, tables, scratch)
                                : build_two_stages(plan, f, n / f, base, order, tables, scratch);
    case Method::mixed_radix:
    case Method::out_of_order:
        plan.is_factored = 1;
        return build_levels(plan, n, base, order, tables, scratch);
    case Method::direct:
        if (!tables.take(plan.direct, direct_table_bytes<T>(n))) return no_memory;
        if (plan.direct) fill_direct_table(plan.direct, n, base, order);
        plan.work_size = n * int(plan.is_odd_real ? sizeof(T) : sizeof(Cx<T>)) + 64;
        return primitive_ok;
    default:
        plan.levels[0] = {n, 1, 1, 1, nullptr, nullptr};  // for those who take it for a plan with passes
        if (method == Method::rader) {
            if (!plan.is_odd_real) return build_rader(plan, n, base, order, tables, scratch);
            const int length = convolves_well(n - 1) ? n - 1 : convolution_length(n - 1, false);
            return build_real_rader(plan, n, length, base, tables, scratch);
        }
        if (n >= DftLimits<T>::convolved) return bad_length;
        if (order == n) scratch.give_back(std::exchange(base, nullptr));  // it makes roots of its own
        return build_bluestein(plan, n, base, order, tables, scratch);
    }
}

} // namespace

template <class T>
int build_plan(DftPlan<T>& plan, DftKind kind, int len, int flag, int hint, PlanMemory& tables, PlanMemory& scratch)
{
    using Limits = DftLimits<T>;
    plan.id = kind_id<T>(kind);
    plan.length = len;
    plan.hint = hint;
    if (!set_scale(plan, flag)) return bad_flag;
    if (len <= Limits::small) return primitive_ok;
    if (power_of_two(len)) {
        if (kind == DftKind::real) return build_fft<FftKind::real>(plan, flag, tables, scratch);
        if (kind == DftKind::split) return build_fft<FftKind::split>(plan, flag, tables, scratch);
        return build_fft<FftKind::interleaved>(plan, flag, tables, scratch);
    }
    if (len >= Limits::factored) return bad_length;
    if (scratch.missing()) return null_pointer;

    // An even number of real values goes through a complex transform of half the length.
    const bool halved = kind == DftKind::real && len % 2 == 0;
    const int n = halved ? len / 2 : len;
    plan.is_out_of_order = kind == DftKind::out_of_order && len >= Limits::out_of_order;
    plan.is_odd_real = kind == DftKind::real && !halved;
    const bool has_passes = factorise(plan, n);
    const Choice choice = choose(plan, kind, n, has_passes, tables.is_callers());

    Cx<T>* base;
    if (!scratch.take(base, len * int64_t(sizeof *base))) return no_memory;
    if (base && (halved || choice.method != Method::codelet)) fill_roots(base, len);

    const auto build = [&]() -> int {
        if (halved) {
            const int bytes = Exported<T>::recombination_bytes(len);
            if (!tables.take(plan.recombination, bytes) || !tables.take(plan.inverse_recombination, bytes))
                return no_memory;
            if (base) {
                Exported<T>::fill_forward_recombination(len, base, plan.recombination);
                Exported<T>::fill_inverse_recombination(len, base, plan.inverse_recombination);
            }
            if (n <= Limits::small) return primitive_ok;
        }
        if (const int status = build_method(plan, choice, n, base, len, tables, scratch)) return status;
        // For these, data in two arrays become as many complex numbers first.
        const bool joins = plan.method == Method::two_stages || plan.method == Method::rader;
        const int64_t joined = kind == DftKind::split && joins ? up64(n * sizeof *base) : 0;
        return set_buffer(plan.work_size, plan.work_size + joined);
    };
    const int status = build();
    scratch.give_back(base);
    return status;
}

template <class T>
int build_inner_plan(DftPlan<T>& plan, DftPlan<T>& inner, int length, PlanMemory& tables, PlanMemory& scratch,
    DftKind kind)
{
    if (!tables.take(plan.inner, sizeof plan)) return no_memory;
    inner = {};
    const int status = build_plan(inner, kind, length, 8, 0, tables, scratch);
    if (plan.inner) *plan.inner = inner;
    return status;
}

template int build_plan(DftPlan<float>&, DftKind, int, int, int, PlanMemory&, PlanMemory&);
template int build_plan(DftPlan<double>&, DftKind, int, int, int, PlanMemory&, PlanMemory&);
template int build_inner_plan(DftPlan<float>&, DftPlan<float>&, int, PlanMemory&, PlanMemory&, DftKind);
template int build_inner_plan(DftPlan<double>&, DftPlan<double>&, int, PlanMemory&, PlanMemory&, DftKind);

namespace {

template <class T> void release(DftPlan<T>* plan)
{
    if (!plan) return;
    for (void* table : {(void*)plan->direct, (void*)plan->recombination, (void*)plan->inverse_recombination,
             (void*)plan->chirp, (void*)plan->filter, (void*)plan->fft, (void*)plan->starts})
        zqr_serv_deallocate(table);
    release(plan->inner);
    void* released = nullptr;
    for (int k = 0; plan->is_factored && k <= plan->last_level + 1; k++) {
        zqr_serv_deallocate(plan->levels[k].twiddles);
        void* const shared = plan->levels[k].direct;
        if (shared && shared != released) zqr_serv_deallocate(released = shared);
    }
    plan->id = 0;
    zqr_serv_deallocate(plan);
}

template <class T, DftKind kind> int init_alloc(DftPlan<T>** spec, int len, int flag, int hint)
{
    if (!spec) return null_pointer;
    if (len < 1) return bad_length;
    auto tables = PlanMemory::allocated(), scratch = PlanMemory::allocated();
    DftPlan<T>* plan;
    if (!tables.take(plan, sizeof *plan)) return no_memory;
    *plan = {};
    const int status = build_plan(*plan, kind, len, flag, hint, tables, scratch);
    if (status) release(plan);
    else *spec = plan;
    return status;
}

template <class T, DftKind kind> int init(int len, int flag, int hint, void* spec_memory, void* init_memory)
{
    if (!spec_memory) return null_pointer;
    if (len < 1) return bad_length;
    auto tables = PlanMemory::placed(spec_memory), scratch = PlanMemory::placed(init_memory);
    DftPlan<T>* plan;
    tables.take(plan, sizeof *plan);
    *plan = {};
    return build_plan(*plan, kind, len, flag, hint, tables, scratch);
}

// The sizes include room to align the blocks.
template <class T, DftKind kind>
int get_size(int len, int flag, int hint, int* spec_size, int* init_size, int* buffer_size)
{
    if (!spec_size || !init_size || !buffer_size) return null_pointer;
    if (len < 1) return bad_length;
    auto tables = PlanMemory::counted(), scratch = PlanMemory::counted();
    DftPlan<T> plan{}, *counted;
    tables.take(counted, sizeof plan);
    if (const int status = build_plan(plan, kind, len, flag, hint, tables, scratch)) return status;
    const auto with_slack = [](int& size, int64_t bytes) { return set_buffer(size, bytes ? up64(bytes) + 64 : 0); };
    // The buffer may serve a plan that was allocated.
    auto unread = PlanMemory::counted_for_allocation(), unread_scratch = PlanMemory::counted_for_allocation();
    DftPlan<T> allocated{};
    if (const int status = build_plan(allocated, kind, len, flag, hint, unread, unread_scratch)) return status;
    plan.work_size = std::max(plan.work_size, allocated.work_size);
    int status = with_slack(*spec_size, tables.bytes());
    if (!status) status = with_slack(*init_size, scratch.bytes());
    if (!status) status = with_slack(*buffer_size, plan.work_size);
    return status;
}

template <class T, DftKind kind> int get_buffer_size(const DftPlan<T>* spec, int* size)
{
    const auto plan = handle<T, kind>(spec);
    if (!plan || !size) return null_pointer;
    if (plan->id != kind_id<T>(kind)) return wrong_kind;
    *size = plan->work_size;
    return primitive_ok;
}

template <class T, DftKind kind> int free_plan(DftPlan<T>* plan)
{
    if (!plan) return null_pointer;
    if (plan->id != kind_id<T>(kind)) return wrong_kind;
    release(plan);
    return primitive_ok;
}

} // namespace

#define ALLOCATED(prefix, s, ...)                                                     \
    ZQR_EXPORT_AS(zqr_dft_r7v_##prefix##InitAlloc_##s, init_alloc<__VA_ARGS__>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_##prefix##GetBufSize_##s, get_buffer_size<__VA_ARGS__>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_##prefix##Free_##s, free_plan<__VA_ARGS__>)
#define PLACED(s, ...)                                            \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTInit_##s, init<__VA_ARGS__>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosDFTGetSize_##s, get_size<__VA_ARGS__>)

#define PLANS(s, T)                                                     \
    ALLOCATED(rvosDFT, C_##s##fc, T, DftKind::interleaved)              \
    ALLOCATED(rvosDFT, C_##s##f, T, DftKind::split)                     \
    ALLOCATED(rvosDFT, R_##s##f, T, DftKind::real)                      \
    ALLOCATED(rvosDFTOutOrd, C_##s##fc, T, DftKind::out_of_order)       \
    PLACED(C_##s##fc, T, DftKind::interleaved)                          \
    PLACED(R_##s##f, T, DftKind::real)
PLANS(64, double)
PLANS(32, float)

} // namespace zqr::signal
