// Sine and cosine transforms of n real numbers, each through one real Fourier transform of the same length. Between
// calls everything stands in the caller's arrays: the parameters, and behind two of the real ones the tables.
#include "pde/trig.h"
#include "common/zqr.h"
#include "pde/report.h"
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
    int *stat, *ipar;
    void operator()(int status) const { *stat = ipar[STATUS] = status; }
};

template <class T> void fourier_failed(int status, int* ipar, const T* par, int* stat)
{
    char text[81] = {};
    zqr_dft_dfti_error_message_external(text, 80, &status);
    if (ipar[trig::ERRORS]) report(1001, ipar, par, text);
    Result{stat, ipar}(TRANSFORM_FAILED);
}

template <class T> constexpr T default_tolerance = sizeof(T) == 8 ? 1e-12 : 1e-5;  // for each number transformed

// ---- Tables

template <class T> struct Angles {
    T angle, step;
    T next() { return angle += step; }
};
template <class T> T sine(T x) { return std::sin(double(x)); }
template <class T> T cosine(T x) { return std::cos(double(x)); }

// In this order: sines for a sine transform, otherwise cosines and sines in turn; for the staggered ones sines of the
// angles halfway. The sums that make up the angles are part of the result.
template <class T> void fill_tables(int type, int n, T* table)
{
    const T h = std::numbers::pi_v<T> / n;
    const int m = n / 2;
    if (type == SINE) for (int j = 1; j <= m; j++) table[j - 1] = sine(j * h);
    else {
        Angles<T> whole{0, h};
        for (int j = 1; j <= m; j++) {
            const T angle = type == COSINE ? j * h : whole.next();
            table[2 * j - 2] = cosine(angle);
            table[2 * j - 1] = sine(angle);
        }
    }
    if (type < STAGGERED_COSINE) return;
    table += n;
    if (type >= TWICE_STAGGERED_COSINE) {
        Angles<T> quarters{-h / 4, h / 2};
        for (int j = 0; j < n; j++) table[j] = sine(quarters.next());
        table += n;
    }
    Angles<T> halves{-h / 2, h};
    for (int j = 0; j < m; j++) table[j] = sine(halves.next());
}

// ---- Kernels

// One unscaled transform of f in place. The spectrum of the Fourier transform is R(0), then, if n is even, R(n/2), then
// pairs R(k), I(k). The sums over it run in the stated direction. A kernel answers whether it came to its end.
template <class T> struct Kernel {
    T* const f;
    Handle* const handle;
    int* const ipar;
    const T* const table;
    int* const stat;
    const int n = ipar[N], m = n / 2, odd = n % 2, pairs = (n - 1) / 2;

    template <auto compute> bool fourier()
    {
        const int status = compute(*handle, f);
        if (status) fourier_failed(status, ipar, table, stat);
        return !status;
    }
    T re(int k) const { return f[2 * k - odd]; }
    T im(int k) const { return f[2 * k + 1 - odd]; }

    // Row k of both rotations of a pair by its angle
    T turned(int k, T a, T b) const { return table[2 * k - 2] * a + table[2 * k - 1] * b; }
    T crossed(int k, T a, T b) const { return table[2 * k - 1] * a - table[2 * k - 2] * b; }

    // Folds an odd function: the first m numbers from x on with the last ones up to `last`.
    void fold(T* x, T* last, const T* sines) const
    {
        for (int j = 0; j < m; j++) {
            const T a = x[j], b = last[-j], t = 2 * sines[j] * (a + b);
            x[j] = (a - b) + t;
            last[-j] = t - (a - b);
        }
    }

    bool sine()
    {
        f[0] = 0;
        fold(f + 1, f + n - 1, table);
        if (!fourier<DftiComputeForward>()) return false;
        T sum = T(0.5) * f[0];
        f[0] = 0;
        for (int k = 1; k <= pairs; k++) {
            const T r = re(k), i = im(k);
            f[2 * k - 1] = sum;
            f[2 * k] = -i;
            sum += r;
        }
        if (!odd) f[n - 1] = sum;
        return true;
    }

    bool cosine()
    {
        T sum = f[0] - f[n];
        f[0] += f[n];
        for (int i = 0; i < m; i++) {
            const int j = sizeof(T) == 8 ? m - 1 - i : i;
            const T a = f[j + 1], b = f[n - 1 - j], d = 2 * (a - b), t = table[2 * j + 1] * d;
            sum += table[2 * j] * d;
            f[j + 1] = (a + b) - t;
            f[n - 1 - j] = (a + b) + t;
        }
        if (!fourier<DftiComputeForward>()) return false;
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

    bool staggered_cosine_back(const T* sines)
    {
        for (int j = 0; j < m; j++) {
            const T a = f[j], b = f[n - 1 - j], t = 2 * sines[j] * (a - b);
            f[j] = (a + b) + t;
            f[n - 1 - j] = (a + b) - t;
        }
        if (odd) f[m] *= 2;
        if (!fourier<DftiComputeForward>()) return false;
        T sum = odd ? 0 : T(0.5) * f[1];
        for (int k = pairs; k > 0; k--) {
            const T a = turned(k, re(k), im(k)), b = crossed(k, re(k), im(k)), before = sum;
            sum += b;
            f[2 * k - odd] = odd ? sum : a;
            f[2 * k + 1 - odd] = odd ? a : before;
        }
        if (!odd) f[1] = sum;
        return true;
    }

    bool staggered_sine_back(const T* sines)
    {
        fold(f, f + n - 1, sines);
        if (odd) f[m] *= 4;
        if (!fourier<DftiComputeForward>()) return false;
        const T middle = f[1];
        T sum = f[0] *= T(0.5);
        for (int k = 1; k <= pairs; k++) {
            const T r = re(k), i = im(k);
            f[2 * k - 1] = crossed(k, r, i);
            f[2 * k] = sum += turned(k, r, i);
        }
        if (!odd) f[n - 1] = middle;
        return true;
    }

    // Builds the spectrum that the staggered transforms back would leave, and transforms it.
    template <bool of_sine> bool restore()
    {
        T even_before = f[0], odd_before = f[1];
        for (int k = 1; k <= pairs; k++) {
            const T here = f[2 * k], next = 2 * k + 1 < n ? f[2 * k + 1] : 0;
            const T u = of_sine ? here - even_before : here, v = of_sine ? odd_before : odd_before - next;
            f[2 * k - odd] = turned(k, u, v);
            f[2 * k + 1 - odd] = of_sine ? crossed(k, u, v) : -crossed(k, u, v);
            even_before = here;
            odd_before = next;
        }
        if (of_sine) f[0] *= 2;
        if (!odd) f[1] = of_sine ? odd_before : 2 * odd_before;
        return fourier<DftiComputeBackward>();
    }

    bool no_divisor()
    {
        if (ipar[trig::ERRORS]) report(4, ipar, table);
        *stat = ZERO_DIVISOR;
        return false;
    }

    // `scale` is 2 for the twice staggered transforms.
    bool staggered_cosine(const T* sines, T scale)
    {
        if (!restore<false>()) return false;
        T a = f[0];
        for (int j = 0; j < m; j++) {
            if (sines[j] == 0) return no_divisor();
            const T next = f[n - 1 - j], b = f[j + 1];
            const T h = T(0.5) * scale * (a + b), q = T(0.25) * scale * (a - b) / sines[j];
            f[j] = h + q;
            f[n - 1 - j] = h - q;
            a = next;
        }
        if (odd) f[m] = scale * a;
        return true;
    }

    bool staggered_sine(const T* sines, T scale)
    {
        if (!restore<true>()) return false;
        if (odd) f[m] *= T(0.5) * scale;
        for (int j = 0; j < m; j++) {
            if (sines[j] == 0) return no_divisor();
            const T a = f[j], b = f[n - 1 - j];
            const T h = T(0.5) * scale * (a - b), q = T(0.25) * scale * (a + b) / sines[j];
            f[j] = h + q;
            f[n - 1 - j] = q - h;
        }
        return true;
    }

    // The twice staggered transforms take sums or differences of the staggered ones of the other kind.
    void multiply() { for (int j = 0; j < n; j++) f[j] *= table[n + j]; }
    bool divide()
    {
        for (int j = 0; j < n; j++) f[j] /= table[n + j] * 4;
        return true;
    }

    bool scos_f() { return staggered_cosine(table + n, 1); }
    bool scos_b() { return staggered_cosine_back(table + n); }
    bool ssin_f() { return staggered_sine(table + n, 1); }
    bool ssin_b() { return staggered_sine_back(table + n); }

    bool scos2_f()
    {
        for (int j = 0; j < n - 1; j++) f[j] -= f[j + 1];
        f[n - 1] *= 2;
        return staggered_sine(table + 2 * n, 2) && divide();
    }
    bool scos2_b()
    {
        multiply();
        if (!staggered_sine_back(table + 2 * n)) return false;
        for (int k = n - 2; k >= 0; k--) f[k] = f[k + 1] + 2 * f[k];
        return true;
    }
    bool ssin2_f()
    {
        for (int j = n - 1; j > 0; j--) f[j] -= f[j - 1];
        f[0] *= 2;
        return staggered_cosine(table + 2 * n, 2) && divide();
    }
    bool ssin2_b()
    {
        multiply();
        if (!staggered_cosine_back(table + 2 * n)) return false;
        for (int k = 1; k < n; k++) f[k] = f[k - 1] + 2 * f[k];
        return true;
    }
};

template <class T, bool (Kernel<T>::*run)()> void kernel(T* f, Handle* handle, int* ipar, const T* table, int* stat)
{
    if ((Kernel<T>{f, handle, ipar, table, stat}.*run)()) Result{stat, ipar}(DONE);
}

template <class T> using KernelOf = void (*)(T*, Handle*, int*, const T*, int*);
#define KERNEL(name) kernel<T, &Kernel<T>::name>
template <class T> constexpr KernelOf<T> kernels[TYPES][2] = {  // back, forward
    {KERNEL(sine), KERNEL(sine)}, {KERNEL(cosine), KERNEL(cosine)}, {KERNEL(scos_b), KERNEL(scos_f)},
    {KERNEL(ssin_b), KERNEL(ssin_f)}, {KERNEL(scos2_b), KERNEL(scos2_f)}, {KERNEL(ssin2_b), KERNEL(ssin2_f)}};

// ---- The public calls

template <class T, bool forward> void transform(T* f, Handle* handle, int* ipar, const T* par, int* stat)
{
    const Result end{stat, ipar};
    const int n = ipar[N];
    const auto type = unsigned(ipar[TYPE]);
    const auto fail = [&](int code, int status) {
        if (ipar[trig::ERRORS]) report(code, ipar, par);
        end(status);
    };
    if (ipar[STATUS]) return fail(5, BAD_STATE);
    if (type >= TYPES) return fail(3, BAD_PARAMETER);
    if (n < 1) return fail(6, BAD_STATE);  // here, since the kernels write f[n - 1]

    const bool raw = ipar[RAW];
    kernels<T>[type][forward](f + (type == STAGGERED_SINE && !raw), handle, ipar, par + 2, stat);
    if (*stat) return end(*stat);
    if (!raw) {
        const T factor = forward ? T(1) / n : T(0.5);
        const bool ends = type != SINE || forward;  // sums of sines are 0 there
        for (int i = !ends; i < (ends && type < TWICE_STAGGERED_COSINE ? n + 1 : n); i++) f[i] *= factor;
    }
    end(DONE);
}

} // namespace

template <class T> void init_transform(const int* n, const int* type, int* ipar, T* par, int* stat)
{
    ipar[N] = *n;
    ipar[TYPE] = *type;
    ipar[trig::ERRORS] = ipar[trig::WARNINGS] = ipar[PREPARE] = ipar[trig::C_NAMES] = ipar[trig::THREADS] = 1;
    ipar[RAW] = 0;
    par[0] = *n * default_tolerance<T>;
    Result{stat, ipar}(DONE);
}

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
        if (type == SINE) must_vanish(0, 302), must_vanish(n, 303);
        else if (type == STAGGERED_COSINE) must_vanish(n, 307);
        else must_vanish(0, 309);
    }
    if (ipar[trig::THREADS] < 0) {
        warn(308);
        ipar[trig::THREADS] = 1;
        mended = 10;
    }

    if (ipar[PREPARE]) {
        fill_tables(type, n, par + 2);
        int status = (sizeof(T) == 8 ? DftiCreateDescriptor_d_1d : DftiCreateDescriptor_s_1d)(handle, DFTI_REAL, n);
        if (!status) status = DftiSetValue(*handle, DFTI_PACKED_FORMAT, DFTI_PERM_FORMAT);
        if (!status && ipar[trig::THREADS] > 1)
            status = DftiSetValue(*handle, DFTI_NUMBER_OF_USER_THREADS, ipar[trig::THREADS]);
        if (!status) status = DftiCommitDescriptor(*handle);
        if (status) return fourier_failed(status, ipar, par, stat);
    }
    end(unfit + mended);
}

void free_transform(Handle* handle, int* ipar, int* stat)
{
    const double unread = 0;
    if (const int status = DftiFreeDescriptor(handle)) fourier_failed(status, ipar, &unread, stat);
    else Result{stat, ipar}(DONE);
}

#define BOTH_NAMES(name, ...) \
    ZQR_EXPORT_AS(zqr_pdett_r7v_##name, __VA_ARGS__) ZQR_EXPORT_AS(zqr_pdett_r7v__##name, __VA_ARGS__)
#define KERNELS(s, T, name, member) ZQR_EXPORT_AS(zqr_pdett_r7v_##s##ptk_dft_##name, kernel<T, &Kernel<T>::member>)
#define EXPORTS(s, T)                                                                                   \
    BOTH_NAMES(s##_init_trig_transform, init_transform<T>)                                              \
    BOTH_NAMES(s##_commit_trig_transform, commit_transform<T>)                                          \
    BOTH_NAMES(s##_forward_trig_transform, transform<T, true>)                                          \
    BOTH_NAMES(s##_backward_trig_transform, transform<T, false>)                                        \
    KERNELS(s, T, sin, sine) KERNELS(s, T, cos, cosine)                                                 \
    KERNELS(s, T, scos_f, scos_f) KERNELS(s, T, scos_b, scos_b)                                         \
    KERNELS(s, T, ssin_f, ssin_f) KERNELS(s, T, ssin_b, ssin_b)                                         \
    KERNELS(s, T, scos2_f, scos2_f) KERNELS(s, T, scos2_b, scos2_b)                                     \
    KERNELS(s, T, ssin2_f, ssin2_f) KERNELS(s, T, ssin2_b, ssin2_b)
ZQR_SD(EXPORTS)
BOTH_NAMES(free_trig_transform, free_transform)

} // namespace zqr::pde
