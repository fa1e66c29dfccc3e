// Sums of magnitudes and Euclidean norms. The norms are not scaled: a wider format holds every square.
#include "blas/level1/level1.h"
#include <cmath>

namespace zqr::blas {
namespace {

// ---- Magnitudes

template <class T> T asum(int n, const T* x, int inc)
{
    constexpr int size = Pack<T>::size;
    if (n < 1) return 0;
    x = start(x, n, inc);
    T s = 0;
    int i = 0;
    Sums<T> sum = {};
    // A negative peel() means that no element of x falls on a 16-byte boundary. Otherwise single
    // elements are added up to the boundary and whole registers from there.
    if (inc == 1 && peel(x) >= 0) {
        for (const int head = std::min(n, peel(x)); i < head; i++) s += std::abs(x[i]);
        const auto term = [&, from = i](int k) { return abs(load(x + from + k * size)); };
        const int registers = (n - i) / size;
        // The inner call runs first and returns where it stopped; the outer one adds the registers
        // left over to sum[0]. With 23 floats and a head of 3 there are 5 registers: 0 to 3 go to
        // sums 0 to 3, number 4 to sum 0, and i ends at 23.
        add<1>(sum, add<size == 4 ? 4 : 16>(sum, 0, registers, term), registers, term);
        s += total(sum);
        i += registers * size;
    } else if (size == 2) {
        // Doubles with a stride, or off the boundary, are gathered two at a time. For n = 21 this
        // takes 8 pairs, the loop below two more, and the last loop element 20.
        i = 2 * add<4>(sum, 0, n / 8 * 4, [&](int k) { return abs(gather(x, inc, 2 * k)); });
        s = total(sum);
        T odd = 0;
        for (; n - i >= 2; i += 2) s += std::abs(x[i * inc]), odd += std::abs(x[(i + 1) * inc]);
        s += odd;
    }
    for (; i < n; i++) s += std::abs(x[i * inc]);
    return s;
}

template <class T> T asum(int n, const Cx<T>* x, int inc)
{
    // The sum takes |re| + |im|, not the modulus, so n adjacent complex numbers are just 2n reals.
    if (inc == 1) return asum(2 * n, &x->re, 1);
    if (n < 1) return 0;
    x = start(x, n, inc);
    const auto magnitude = [&](int i) { return std::abs(x[i * inc].re) + std::abs(x[i * inc].im); };
    T s = 0, odd = 0;
    int i = 0;
    if (sizeof(T) == 8)
        for (; n - i >= 2; i += 2) s += magnitude(i), odd += magnitude(i + 1);
    s += odd;
    for (; i < n; i++) s += magnitude(i);
    return s;
}

// ---- Norms in single precision

ZQR_INLINE Pack<double> square(Doubles a) { return {a * a}; }

float nrm2(int n, const float* x, int inc)
{
    if (n < 1) return 0;
    // An increment of -1 covers the same x[0] to x[n - 1], and the order does not matter to the
    // sum, so x stays at its lowest address.
    if (inc != 1 && inc != -1) {
        x = start(x, n, inc);
        double s = 0;
        for (int i = 0; i < n; i++) s += (double)x[i * inc] * x[i * inc];
        return (float)std::sqrt(s);
    }
    Sums<double> sum = {};
    const auto single = [&](int i) { return square(widen(load1(x + i).v)); };
    // With no boundary to reach, head is n and `single` takes everything. Otherwise 22 floats with
    // a head of 3 give 19 / 4 * 2 = 8 pairs, and the last 3 floats are added singly.
    const int head = peel(x) < 0 ? n : std::min(n, peel(x)), pairs = (n - head) / 4 * 2;
    const auto pair = [&](int k) { return square(widen(x + head + 2 * k)); };
    add<1>(sum, 0, head, single);
    add<2>(sum, add<4>(sum, 0, pairs, pair), pairs, pair);
    add<1>(sum, head + 2 * pairs, n, single);
    return (float)std::sqrt(total(sum));
}

float nrm2(int n, const Cx<float>* x, int inc)
{
    if (n < 1) return 0;
    Sums<double> sum = {};
    const bool forward = (inc == 1 || inc == -1) && peel(x) >= 0;
    // This has to precede start(), which would move x to the far end for -1.
    if (forward) inc = 1;
    x = start(x, n, inc);
    const auto element = [&](int i) { return square(widen(&x[i * inc].re)); };
    int i = 0;
    if (forward) i = add<1>(sum, 0, std::min(n, peel(x)), element);
    i = add<4>(sum, i, n, element);
    if (forward) i = add<2>(sum, i, n, element);
    add<1>(sum, i, n, element);
    return (float)std::sqrt(total(sum));
}

// ---- Norms in double precision

// Squares of groups of numbers in the x87 format, number k of a group going to sum place[k]. The sums are added
// up from the last one on.
template <int... place, class Number> ZQR_INLINE long double squares(int groups, Number number)
{
    // Places <0, 2, 0, 1> need three sums: numbers 0 and 2 share the first, and the result is
    // sum[2] + sum[0] + sum[1]. Other places would round differently.
    constexpr int sums = std::max({place...}) + 1;
    long double sum[sums] = {};
    for (int g = 0; g < groups; g++) {
        int k = 0;
        // The comma fold below runs from left to right, which is what brings number k to place[k].
        const auto square = [&] { const long double a = number(g, k++); return a * a; };
        ((sum[place] += square()), ...);
    }
    long double s = sum[sums - 1];
    for (int k = 0; k < sums - 1; k++) s += sum[k];
    return s;
}

double nrm2(int n, const double* x, int inc)
{
    if (n < 1) return 0;
    const bool forward = inc == 1 || inc == -1;
    if (forward) inc = 1;
    x = start(x, n, inc);
    const int done = forward ? n / 4 * 4 : n / 2 * 2;
    long double s = forward ? squares<0, 2, 0, 1>(n / 4, [&](int g, int k) { return x[4 * g + k]; })
                            : squares<0, 1>(n / 2, [&](int g, int k) { return x[(2 * g + k) * inc]; });
    // The cast keeps the product in the wide format: 1e200 squared would be infinite in double.
    for (int i = done; i < n; i++) s += (long double)x[i * inc] * x[i * inc];
    return (double)std::sqrt(s);
}

double nrm2(int n, const Cx<double>* x, int inc)
{
    if (n < 1) return 0;
    if (inc == -1) inc = 1;
    x = start(x, n, inc);
    const auto part = [&](int g, int k) { const auto& a = x[(2 * g + k / 2) * inc]; return k % 2 ? a.im : a.re; };
    long double s = squares<0, 1, 2, 3>(n / 2, part);
    if (n % 2) {
        // For n = 5 the two groups cover elements 0 to 3, and group 2 begins with the parts of
        // element 4.
        const Cx<long double> last = {part(n / 2, 0), part(n / 2, 1)};
        s += last.re * last.re;
        s += last.im * last.im;
    }
    return (double)std::sqrt(s);
}

template <class T> Real<T> asum_of(const int* n, const T* x, const int* inc) { return asum(*n, x, *inc); }
template <class T> Real<T> nrm2_of(const int* n, const T* x, const int* inc) { return nrm2(*n, x, *inc); }
} // namespace

#define NORMS(l, T)                                     \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##asum, asum_of<T>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_x##l##nrm2, nrm2_of<T>)
ZQR_SD(NORMS)
NORMS(sc, Cx<float>)
NORMS(dz, Cx<double>)

} // namespace zqr::blas
