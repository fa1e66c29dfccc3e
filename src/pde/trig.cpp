// Sine and cosine transforms of n real numbers, each through one real Fourier transform of the same length. Between
// calls everything stands in the caller's arrays: the parameters, and behind two of the real ones the tables.
#include "pde/trig.h"
#include "common/memory.h"
#include "common/zqr.h"
#include "pde/report.h"
#include "pde/staggered.h"
#include "services/core.h"
#include <cmath>
#include <numbers>

extern "C" int zqr_dft_dfti_error_message_external(char* text, int n, const int* status);

namespace zqr::pde {
using namespace trig;
namespace {

template <class T> void report(int code, const int* ipar, const T* par, const char* text = "")
{
    (ipar[trig::C_NAMES] ? report_transform<T, false> : report_transform<T, true>)(code, ipar, par, text);
}

// What a call ends with, there and in the parameters.
struct Result {
    // The copy in ipar governs the next call: commit_transform and transform both refuse to start
    // while it is not 0, and the warnings of a commit count too.
    int *stat, *ipar;
    void operator()(int status) const { *stat = ipar[STATUS] = status; }
};

// Turns a status of the Fourier library into TRANSFORM_FAILED. ipar[ERRORS] only decides whether
// the library's text is reported; the status is set in either case.
template <class T> void fourier_failed(int status, int* ipar, const T* par, int* stat)
{
    // One character more than the length passed on, and all zero, so the text stays terminated if
    // the call keeps to that length.
    char text[81] = {};
    zqr_dft_dfti_error_message_external(text, 80, &status);
    if (ipar[trig::ERRORS]) report(1001, ipar, par, text);
    Result{stat, ipar}(TRANSFORM_FAILED);
}

template <class T> constexpr T default_tolerance = sizeof(T) == 8 ? 1e-12 : 1e-5;  // for each number transformed

// ---- Tables

// In this order: sines for a sine transform, otherwise cosines and sines in turn; for the staggered ones sines of the
// angles halfway, for the twice staggered ones those of the quarters first.
template <class T> void fill_tables(int type, int n, T* table)
{
    // For n = 8 and a staggered type, table[0] to table[7] hold the cosine and sine of j pi / 8
    // for j = 1 to 4, and table[8] to table[11] the sines halfway. Twice staggered types have 8
    // sines of the quarters from table[8] on, and those halfway from table[16].
    const double h = std::numbers::pi / n;
    const int m = n / 2;
    if (type == SINE) for (int j = 1; j <= m; j++) table[j - 1] = std::sin(j * h);
    else for (int j = 1; j <= m; j++) {
        table[2 * j - 2] = std::cos(j * h);
        table[2 * j - 1] = std::sin(j * h);
    }
    if (type < STAGGERED_COSINE) return;
    // Counted from n, not from the end of the pairs: for n = 5 these fill table[0] to table[3],
    // table[4] stays unset and the sines start at table[5]. Staggered relies on this offset.
    table += n;
    if (type >= TWICE_STAGGERED_COSINE) {
        for (int j = 0; j < n; j++) table[j] = std::sin((j + 0.5) * (h / 2));
        table += n;
    }
    for (int j = 0; j < m; j++) table[j] = std::sin((j + 0.5) * h);
}

// ---- Kernels

// One unscaled transform of f. The spectrum of the Fourier transform is R(0), then, if n is even, R(n/2), then pairs
// R(k), I(k). The direction of the sums over it is fixed: it decides on the last bits. A kernel answers whether it came
// to its end.
template <class T> struct Kernel {
    T* const f;
    Handle* const handle;
    int* const ipar;
    const T* const table;
    int* const stat;
    // Taken from ipar unchecked. Being initialised from ipar, they must be declared after it.
    const int n = ipar[N], m = n / 2, odd = n % 2, pairs = (n - 1) / 2;

    bool done(int status)
    {
        if (status) fourier_failed(status, ipar, table, stat);
        return !status;
    }
    // For n = 8, R(1) and I(1) are f[2] and f[3], since f[1] holds R(4). For n = 7 they are f[1]
    // and f[2].
    T re(int k) const { return f[2 * k - odd]; }
    T im(int k) const { return f[2 * k + 1 - odd]; }

    // Gives 2 sum over j of f(j) sin(j k pi / n) in place. The numbers are folded so that I(k) is
    // minus the result for 2k, while R(k) is the difference between the results for 2k + 1 and 2k
    // - 1. The odd results are therefore a running sum.
    bool sine()
    {
        f[0] = 0;
        for (int j = 0; j < pairs; j++) {
            const T a = f[j + 1], b = f[n - 1 - j], t = 2 * table[j] * (a + b);
            f[j + 1] = (a - b) + t;
            f[n - 1 - j] = t - (a - b);
        }
        // The middle number is its own partner: with a = b the formula above gives 2 sin(pi / 2) *
        // 2a, which is 4a.
        if (!odd) f[m] *= 4 * table[m - 1];  // apart: pairs that don't overlap fill the registers
        if (!done(DftiComputeForward(*handle, f))) return false;
        // R(0) is twice the result for k = 1, with which the running sum starts.
        T sum = T(0.5) * f[0];
        f[0] = 0;
        for (int k = 1; k <= pairs; k++) {
            // Both are read before anything is stored: for even n, f[2k] holds R(k) and is
            // overwritten below.
            const T r = re(k), i = im(k);
            f[2 * k - 1] = sum;
            f[2 * k] = -i;
            sum += r;
        }
        if (!odd) f[n - 1] = sum;
        return true;
    }

    // Gives f(0) + (-1)^k f(n) + 2 sum over 0 < j < n of f(j) cos(j k pi / n) for k = 0 to n, so f
    // has n + 1 numbers. R(k) is the result for 2k. The first odd result is summed up before the
    // transform, and each I(k) leads from one odd result to the next.
    bool cosine()
    {
        T sum = f[0] - f[n];
        f[0] += f[n];
        // For even n the middle number meets itself at j = m - 1: the difference is 0 and it is
        // stored doubled, as it should be.
        for (int i = 0; i < m; i++) {
            // The pairs don't depend on each other; the order only affects the rounding of sum.
            const int j = sizeof(T) == 8 ? m - 1 - i : i;
            const T a = f[j + 1], b = f[n - 1 - j], d = 2 * (a - b), t = table[2 * j + 1] * d;
            sum += table[2 * j] * d;
            f[j + 1] = (a + b) - t;
            f[n - 1 - j] = (a + b) + t;
        }
        if (!done(DftiComputeForward(*handle, f))) return false;
        // For even n this is R(n/2), the result for k = n. It has to be saved, as the loop stores
        // the result for k = 1 in its place.
        const T middle = f[1];
        for (int k = 1; k <= pairs; k++) {
            const T r = re(k), i = im(k);
            f[2 * k - 1] = sum;
            f[2 * k] = r;
            sum -= i;
        }
        if (odd) f[n] = sum;
        else f[n - 1] = sum, f[n] = middle;
        return true;
    }

    // Through work memory
    template <class Numbers, auto leave, auto compute, auto reach> bool staggered()
    {
        // f is only read until the Fourier transform has succeeded, so a failure here leaves it as
        // it was. The sine and cosine kernels work in place and give no such promise.
        const Work<T, 16384> x(n);
        const Numbers numbers{n, table};
        if (!x) return done(DFTI_MEMORY_ERROR);
        (numbers.*leave)(f, x);
        if (!done(compute(*handle, +x))) return false;
        (numbers.*reach)(x, f, 1);
        return true;
    }
    template <bool of_sine> bool to_nodes()
    {
        using S = Staggered<T, of_sine>;
        return staggered<S, &S::leave_halves, DftiComputeForward, &S::reach_nodes>();
    }
    template <bool of_sine> bool to_halves()
    {
        using S = Staggered<T, of_sine>;
        // The way to the halves starts from a spectrum, so the forward kernels scos_f and ssin_f
        // run the Fourier transform backward, and scos_b and ssin_b run it forward.
        return staggered<S, &S::leave_nodes, DftiComputeBackward, &S::reach_halves>();
    }
    template <bool of_sine> bool twice()
    {
        using S = TwiceStaggered<T, of_sine>;
        return staggered<S, &S::leave, DftiComputeForward, &S::reach>();
    }
    bool scos_f() { return to_halves<false>(); }
    bool scos_b() { return to_nodes<false>(); }
    bool ssin_f() { return to_halves<true>(); }
    bool ssin_b() { return to_nodes<true>(); }
    bool scos2() { return twice<false>(); }
    bool ssin2() { return twice<true>(); }
};

// Makes a plain function of a member, for the table below and for export. A kernel that fails has
// already left its status through fourier_failed, so only success is recorded here.
template <class T, bool (Kernel<T>::*run)()> void kernel(T* f, Handle* handle, int* ipar, const T* table, int* stat)
{
    if ((Kernel<T>{f, handle, ipar, table, stat}.*run)()) Result{stat, ipar}(DONE);
}

template <class T> using KernelOf = void (*)(T*, Handle*, int*, const T*, int*);
#define KERNEL(name) kernel<T, &Kernel<T>::name>
// The rows follow the numbers of the types and the columns the flag forward. Where both columns
// are equal, the directions differ only in the factor that transform applies.
template <class T> constexpr KernelOf<T> kernels[TYPES][2] = {  // back, forward
    {KERNEL(sine), KERNEL(sine)}, {KERNEL(cosine), KERNEL(cosine)}, {KERNEL(scos_b), KERNEL(scos_f)},
    {KERNEL(ssin_b), KERNEL(ssin_f)}, {KERNEL(scos2), KERNEL(scos2)}, {KERNEL(ssin2), KERNEL(ssin2)}};

// ---- The public calls

template <class T, bool forward> void transform(T* f, Handle* handle, int* ipar, const T* par, int* stat)
{
    const Result end{stat, ipar};
    const int n = ipar[N];
    // A negative type becomes a large unsigned number, so one comparison refuses both ends.
    const auto type = unsigned(ipar[TYPE]);
    const auto fail = [&](int code, int status) {
        if (ipar[trig::ERRORS]) report(code, ipar, par);
        end(status);
    };
    if (ipar[STATUS]) return fail(5, BAD_STATE);
    if (type >= TYPES) return fail(3, BAD_PARAMETER);
    if (n < 1) return fail(6, BAD_STATE);  // here, since the kernels write f[n - 1]

    const bool raw = ipar[RAW];
    // Staggered sines have their n numbers in f[1] to f[n] behind a zero at f[0]; raw callers pass
    // the n numbers alone. par + 2 is where the commit put the tables.
    kernels<T>[type][forward](f + (type == STAGGERED_SINE && !raw), handle, ipar, par + 2, stat);
    if (*stat) return end(*stat);
    if (!raw) {
        // A kernel applied there and back multiplies by 2n. For n = 4 the factors 1/4 and 1/2 make
        // up for this 8.
        const T factor = forward ? T(1) / n : T(0.5);
        const bool ends = type != SINE || forward;  // sums of sines are 0 there
        // For n = 4, sines on the way back scale f[1] to f[3], twice staggered types f[0] to f[3],
        // which is all they have, and the others f[0] to f[4].
        for (int i = !ends; i < (ends && type < TWICE_STAGGERED_COSINE ? n + 1 : n); i++) f[i] *= factor;
    }
    end(DONE);
}

} // namespace

// Only fills in defaults: n and the type are checked by the commit. The tolerance grows with n,
// for instance 1e-10 for n = 100 in double precision.
template <class T> void init_transform(const int* n, const int* type, int* ipar, T* par, int* stat)
{
    ipar[N] = *n;
    ipar[TYPE] = *type;
    ipar[trig::ERRORS] = ipar[trig::WARNINGS] = ipar[PREPARE] = ipar[trig::C_NAMES] = ipar[trig::THREADS] = 1;
    ipar[RAW] = 0;
    par[0] = *n * default_tolerance<T>;
    Result{stat, ipar}(DONE);
}

// Checks the settings and the numbers that must be 0, then builds tables and descriptor. Warnings
// don't stop it, and f is never changed.
template <class T> void commit_transform(const T* f, Handle* handle, int* ipar, T* par, int* stat)
{
    const Result end{stat, ipar};
    const int n = ipar[N], type = ipar[TYPE];
    const auto fail = [&](int code, int status) {
        if (ipar[trig::ERRORS]) report(code, ipar, par);
        end(status);
    };
    if (ipar[STATUS]) return fail(0, BAD_STATE);
    if (n < 2) return fail(1, BAD_PARAMETER);
    if (type < 0 || type >= TYPES) return fail(3, BAD_PARAMETER);

    // Warnings: numbers that the transform takes for 0, and settings that are put right.
    int unfit = 0, mended = 0;
    const auto warn = [&](int code, const char* text = "") { if (ipar[trig::WARNINGS]) report(code, ipar, par, text); };
    const auto must_vanish = [&](int i, int code) {
        if (ipar[RAW] || !(std::fabs(f[i]) > par[0])) return;
        // Set before the warning, which may be switched off: the status tells of it all the same.
        unfit = 1;
        char value[20];
        zqr_serv_sprintf_s(value, sizeof value, "%e", std::fabs(double(f[i])));
        warn(code, value);
    };
    if (type == SINE || type == STAGGERED_COSINE || type == STAGGERED_SINE) {
        if (par[0] < 0) {
            warn(300);
            par[0] = n * default_tolerance<T>;
            mended = 10;
        }
        // The sines need both ends to be 0, staggered cosines the last number and staggered sines
        // the first. The other types have no such condition and skip this block, tolerance
        // included.
        if (type == SINE) must_vanish(0, 302), must_vanish(n, 303);
        else if (type == STAGGERED_COSINE) must_vanish(n, 307);
        else must_vanish(0, 309);
    }
    if (ipar[trig::THREADS] < 0) {
        warn(308);
        ipar[trig::THREADS] = 1;
        mended = 10;
    }

    // Otherwise the tables and the handle stay as they are, and must come from an earlier commit.
    if (ipar[PREPARE]) {
        fill_tables(type, n, par + 2);
        int status = (sizeof(T) == 8 ? DftiCreateDescriptor_d_1d : DftiCreateDescriptor_s_1d)(handle, DFTI_REAL, n);
        // re, im and the staggered classes count on this order, with R(n/2) in second place for
        // even n.
        if (!status) status = DftiSetValue(*handle, DFTI_PACKED_FORMAT, DFTI_PERM_FORMAT);
        if (!status && ipar[trig::THREADS] > 1)
            status = DftiSetValue(*handle, DFTI_NUMBER_OF_USER_THREADS, ipar[trig::THREADS]);
        if (!status) status = DftiCommitDescriptor(*handle);
        if (status) return fourier_failed(status, ipar, par, stat);
    }
    // 1 for numbers that are not 0, 10 for settings put right, 11 for both.
    end(unfit + mended);
}

void free_transform(Handle* handle, int* ipar, int* stat)
{
    // This call gets no real parameters, so a report is given this 0 in their place.
    const double unread = 0;
    if (const int status = DftiFreeDescriptor(handle)) fourier_failed(status, ipar, &unread, stat);
    else Result{stat, ipar}(DONE);
}

#define BOTH_NAMES(name, ...) \
    ZQR_EXPORT_AS(zqr_pdett_r7v_##name, __VA_ARGS__) ZQR_EXPORT_AS(zqr_pdett_r7v__##name, __VA_ARGS__)
// Called by these names, a kernel neither looks at the status or the type nor applies a factor.
#define KERNELS(s, T, name, member) ZQR_EXPORT_AS(zqr_pdett_r7v_##s##ptk_dft_##name, kernel<T, &Kernel<T>::member>)
#define EXPORTS(s, T)                                                                                   \
    BOTH_NAMES(s##_init_trig_transform, init_transform<T>)                                              \
    BOTH_NAMES(s##_commit_trig_transform, commit_transform<T>)                                          \
    BOTH_NAMES(s##_forward_trig_transform, transform<T, true>)                                          \
    BOTH_NAMES(s##_backward_trig_transform, transform<T, false>)                                        \
    KERNELS(s, T, sin, sine) KERNELS(s, T, cos, cosine)                                                 \
    KERNELS(s, T, scos_f, scos_f) KERNELS(s, T, scos_b, scos_b)                                         \
    KERNELS(s, T, ssin_f, ssin_f) KERNELS(s, T, ssin_b, ssin_b)                                         \
    KERNELS(s, T, scos2_f, scos2) KERNELS(s, T, scos2_b, scos2)                                         \
    KERNELS(s, T, ssin2_f, ssin2) KERNELS(s, T, ssin2_b, ssin2)
ZQR_SD(EXPORTS)
BOTH_NAMES(free_trig_transform, free_transform)

} // namespace zqr::pde
