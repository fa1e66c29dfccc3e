// Real transforms of even length n = 2 m through complex ones of length m, which take the numbers in pairs. The
// tables hold a value or two for each k = 1 to n / 4, rounded up; double ones in pairs: both first values, both second.
#include "signal/gen/lanes.h"

#include <cstdint>

extern "C" [[gnu::weak]] void* zqr_dft_r7v_rvosMalloc_8u(int bytes);

namespace zqr {

namespace {

constexpr int in_group(double) { return 2; }
constexpr int in_group(float) { return 1; }

template <class T> Cx<T> entry(const T* table, int k)
{
    constexpr int size = in_group(T());
    const T* at = table + (k - 1) / size * 2 * size + (k - 1) % size;
    return {at[0], at[size]};
}

// ---- Tables

int quarter(int n) { return (n + 3) / 4; }
template <class T> int table_bytes(int n) { return 2 * sizeof(T) * quarter(n) + (in_group(T()) == 2 ? 16 : 0); }
template <class T> int table_room(int n) { return (table_bytes<T>(n) + 63) & -64; }

// base[k] = exp(-2 pi i k / n)
template <int sign, class T> void fill(int n, const Cx<T>* base, T* table)
{
    constexpr int size = in_group(T());
    for (int k = 1; k <= quarter(n); k += size)
        for (int i = 0; i < size; i++, table++) {
            const Cx<T> w = base[k + i];
            table[0] = sign == forward ? w.re * T(0.5) : w.re;
            table[size] = sign == forward ? T(w.im * 0.5 + 0.5) : w.im;
            if (i == size - 1) table += size;
        }
}
template <int sign, class T> T* create(int n, const Cx<T>* base)
{
    T* table = (T*)zqr_dft_r7v_rvosMalloc_8u(table_bytes<T>(n));
    if (table) fill<sign>(n, base, table);
    return table;
}
template <int sign, class T> char* init(int n, const Cx<T>* base, char* memory)
{
    memory = (char*)(((uintptr_t)memory + 63) & -64);
    fill<sign>(n, base, (T*)memory);
    return memory + table_bytes<T>(n);
}

// ---- Recombination

// x[k] holds the transform of the pairs, and becomes R0, R(m), R1, I1, R2, I2 ...
template <class T> void recombine_forward(Cx<T>* x, int m, const T* table)
{
    x[0] = {x[0].im + x[0].re, x[0].re - x[0].im};
    for (int k = 1; 2 * k < m; k++) {
        const Cx<T> a = x[k], b = x[m - k], w = entry(table, k);
        const T re = a.re - b.re, im = a.im + b.im;
        const T p = w.im * im - w.re * re, q = w.re * im + w.im * re;
        x[k] = {b.re + q, p - b.im};
        x[m - k] = {a.re - q, p - a.im};
    }
    if (m % 2 == 0) x[m / 2].im = -x[m / 2].im;
}
template <class T> void recombine_inverse(const Cx<T>* x, Cx<T>* y, int m, const T* table)
{
    y[0] = {x[0].im + x[0].re, x[0].re - x[0].im};
    if (m % 2 == 0) y[m / 2] = {x[m / 2].re + x[m / 2].re, -(x[m / 2].im + x[m / 2].im)};
    for (int k = 1; 2 * k < m; k++) {
        const Cx<T> a = x[k], b = x[m - k], w = entry(table, k);
        const Cx<T> sum = a + b, difference = a - b;
        const T u = w.im * sum.im + w.re * difference.re, v = w.im * difference.re - w.re * sum.im;
        y[k] = {sum.re + v, difference.im + u};
        y[m - k] = {sum.re - v, u - difference.im};
    }
}

} // namespace

#define ZQR_RECOMBINE(T, ending)                                                                    \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeTabDftFwdRec_##ending, table_room<T>)                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsGetSizeTabDftInvRec_##ending, table_room<T>)                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsCreateTabDftFwdRec_##ending, create<forward, T>)                  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsCreateTabDftInvRec_##ending, create<inverse, T>)                  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitTabDftFwdRec_##ending, init<forward, T>)                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsInitTabDftInvRec_##ending, init<inverse, T>)                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftFwdRecombine_##ending, recombine_forward<T>)                  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftInvRecombine_##ending, recombine_inverse<T>)
ZQR_RECOMBINE(double, 64f)
ZQR_RECOMBINE(float, 32f)

} // namespace zqr
