// Real transforms of even length n = 2 m through complex ones of length m, which take the numbers in pairs. The
// tables hold two values for each k = 1 to n / 4, rounded up; double ones in pairs: both first values, both second.
#include "signal/common.h"
#include "signal/gen/real.h"

namespace zqr::signal {

namespace {

template <class T> constexpr int in_group = sizeof(T) == 8 ? 2 : 1;

// ---- Tables

int quarter(int n) { return n / 4 + (n % 4 > 0); }
template <class T> int64_t table_bytes(int n)
{
    return int64_t(2 * sizeof(T)) * quarter(n) + (in_group<T> == 2 ? 16 : 0);
}
template <class T> int table_room(int n) { return up64(table_bytes<T>(n)); }

// base[k] = exp(-2 pi i k / n)
template <int sign, class T> void fill(int n, const Cx<T>* base, T* table)
{
    constexpr int size = in_group<T>;
    for (int k = 1; k <= quarter(n); k += size, table += 2 * size)
        for (int i = 0; i < size; i++) {
            const Cx<T> w = base[k + i];
            table[i] = sign == forward ? w.re * T(0.5) : w.re;
            table[i + size] = sign == forward ? T(w.im * 0.5 + 0.5) : w.im;
        }
}
template <int sign, class T> T* create(int n, const Cx<T>* base)
{
    T* const table = allocate<T>(table_bytes<T>(n));
    if (table) fill<sign>(n, base, table);
    return table;
}
template <int sign, class T> char* init(int n, const Cx<T>* base, char* memory)
{
    memory = aligned(memory);
    fill<sign>(n, base, (T*)memory);
    return memory + table_bytes<T>(n);
}

// ---- Recombination

// The values of the numbers k = i + 1 that `at` stands for.
template <class At> ZQR_INLINE void read(At at, const double* table, Vector<double>& first, Vector<double>& second)
{
    const double* const t = table + 2 * at.i - at.i % 2;
    first = Vector<double>{t[0], t[0]};
    second = Vector<double>{t[2], t[2]};
}
template <class At> ZQR_INLINE void read(At at, const float* table, Vector<float>& first, Vector<float>& second)
{
    const auto w = at.load((const Cx<float>*)table).v;
    first = spread<0>(w);
    second = spread<1>(w);
}

// Between the transform of the pairs and the spectrum R0, R(m), R1, I1, R2, I2 ... of m pairs. Numbers k and m - k of
// one side make those of the other. y may be x.
template <int sign, class T> ZQR_INLINE void recombine(const Cx<T>* x, Cx<T>* y, int m, const T* table)
{
    y[0] = {x[0].im + x[0].re, x[0].re - x[0].im};
    if (m % 2 == 0) y[m / 2] = sign == forward ? conj(x[m / 2]) : conj(x[m / 2] + x[m / 2]);
    sweep<Cx<T>>((m - 1) / 2, 0, [&](auto at) ZQR_LAMBDA {
        Vector<T> first, second;
        read(at, table, first, second);
        Bin<T> a = at.load(x + 1), b = at.load(x + m - 1, -1);
        signal::recombine<sign>(a, b, first, second);
        at.store(y + 1, a);
        at.store(y + m - 1, -1, b);
    });
}
template <class T> void recombine_forward(Cx<T>* x, int m, const T* table) { recombine<forward>(x, x, m, table); }
template <class T> void recombine_inverse(const Cx<T>* x, Cx<T>* y, int m, const T* table)
{
    recombine<inverse>(x, y, m, table);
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

} // namespace zqr::signal
