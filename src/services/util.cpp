// Small helpers that kernels and the other libraries share; arguments come by address.
#include "common/zqr.h"
#include "services/core.h"
#include <algorithm>
#include <cmath>
#include <cstring>

namespace zqr {

// ---- Strings of fixed length, padded with blanks

ZQR_EXPORT void zqr_serv_strcpy(char* to, const char* from, const int* size, const int* length)
{
    const int none = 0;
    zqr_serv_strcat2(to, from, "", size, length, &none);
}

ZQR_EXPORT void zqr_serv_strcat2(char* to, const char* first, const char* second, const int* size, const int* length1,
                                 const int* length2)
{
    const int room = std::max(*size, 0);
    const int a = std::clamp(*length1, 0, room), b = std::clamp(*length2, 0, room - a);
    memmove(to, first, a);  // a string is often extended in place
    memmove(to + a, second, b);
    memset(to + a + b, ' ', room - a - b);
}

ZQR_EXPORT int zqr_serv_lsame(const char* a, const char* b)
{
    const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; };
    return a && b && upper(*a) == upper(*b);
}

// ---- Numbers

namespace {

// |a| with the sign of b. A zero stays as it is, and so does a NaN.
template <class T> T sign(const T* a, const T* b)
{
    return (*b < 0 ? *a > 0 : *a < 0) ? -*a : *a;
}

template <class T> T powi(const T* base, const int* power)
{
    T x = *power < 0 ? 1 / *base : *base, r = 1;
    for (unsigned n = std::abs((int64_t)*power); n; n /= 2, x *= x)
        if (n % 2) r *= x;
    return r;
}

template <class T> int truncated(const T* x) { return *x; }
template <class T> int rounded(const T* x) { return std::round(*x); }

// A value that does not fall below n when it is converted back.
template <class T> T ceiling(const int* n)
{
    const double wanted = *n;
    double m = wanted;  // holds every sum exactly, and is rounded to T by the conversion alone
    T f = m;
    for (double step = m - f; f < wanted; step = 2 * (m - f)) m += step, f = m;
    return f;
}

} // namespace

#define NUMBERS(l, T)                                    \
    ZQR_EXPORT_AS(zqr_serv_##l##_sign, sign<T>)          \
    ZQR_EXPORT_AS(zqr_serv_##l##_powi, powi<T>)          \
    ZQR_EXPORT_AS(zqr_serv_##l##_int, truncated<T>)      \
    ZQR_EXPORT_AS(zqr_serv_##l##_round, rounded<T>)
ZQR_SD(NUMBERS)
ZQR_EXPORT_AS(zqr_serv_int2f_ceil, ceiling<float>)
ZQR_EXPORT_AS(zqr_serv_int2d_ceil, ceiling<double>)

ZQR_EXPORT float zqr_serv_s_cos(const float* x) { return std::cos((double)*x); }

// ---- Complex numbers. A long double holds the square of any double, so nothing needs scaling.

ZQR_EXPORT double zqr_serv_hypot(double x, double y)
{
    const long double a = x, b = y;
    return sqrtl(a * a + b * b);
}

ZQR_EXPORT void zqr_serv_sqrt(double* root_re, double* root_im, double x, double y)
{
    const long double re = x, im = y, size = sqrtl(re * re + im * im);
    const long double larger = sqrtl((size + fabsl(re)) / 2), smaller = larger ? fabsl(im) / 2 / larger : 0;
    *root_re = re >= 0 ? larger : smaller;
    *root_im = copysignl(re >= 0 ? smaller : larger, im);
}

ZQR_EXPORT double zqr_serv_z_abs(const double* z) { return zqr_serv_hypot(z[0], z[1]); }
ZQR_EXPORT float zqr_serv_c_abs(const float* z) { return zqr_serv_hypot(z[0], z[1]); }
ZQR_EXPORT void zqr_serv_z_sqrt(double* root, const double* z) { zqr_serv_sqrt(root, root + 1, z[0], z[1]); }

ZQR_EXPORT void zqr_serv_c_sqrt(float* root, const float* z)
{
    double re, im;
    zqr_serv_sqrt(&re, &im, z[0], z[1]);
    root[0] = re, root[1] = im;
}

// ---- Shares of a range for threads. Each answers the first item of a thread and stores the count.

namespace {

int share(int first, int size, int* count)
{
    *count = size;
    return first;
}

// One thread does everything.
int undivided(int thread, int n, int* count) { return share(0, thread == 0 ? n : 0, count); }

} // namespace

ZQR_EXPORT int zqr_serv_divbythreads(const int* ithr, const int* nthr, const int* items, int* count)
{
    const int t = *ithr, threads = *nthr, n = *items;
    if (threads < 2) return undivided(t, n, count);
    if (t < 0 || t >= threads) return share(0, 0, count);
    const int each = n / threads, left = n % threads;
    return share(each * t + std::min(left, t), each + (t < left), count);
}

ZQR_EXPORT int zqr_serv_divbythreadsnb(const int* ithr, const int* nthr, const int* items, const int* block, int* count)
{
    const int t = *ithr, threads = *nthr, n = *items, nb = *block;
    if (threads < 2 || nb < 1) return undivided(t, n, count);
    if (t < 0 || t >= threads) return share(0, 0, count);
    const int64_t round = int64_t(threads) * nb;
    const int each = n / round, left = n % round, blocks_left = left / nb;
    const int partial = t == threads - 1 ? left % nb : 0;
    return share((each * t + std::min(t, blocks_left)) * nb, (each + (t < blocks_left)) * nb + partial, count);
}

ZQR_EXPORT int zqr_serv_divbythreadstr(const int* ithr, const int* nthr, const int* size, const char* uplo, int* count)
{
    const int t = *ithr, threads = *nthr, n = *size;
    if (threads < 2) return undivided(t, n, count);
    if (t < 0 || t >= threads) return share(0, 0, count);
    const double area = int64_t(n) * (n + int64_t(1)) / 2 / threads;
    // Rows of the triangle's small end that hold the shares of so many threads.
    const auto rows = [&](int shares) -> int { return (std::sqrt(1 + 8 * shares * area) - 1) * 0.5; };
    const auto row = [&](int thread) { return is(uplo, 'U') ? rows(thread) : n - rows(threads - thread); };
    const int first = t == 0 ? 0 : row(t), end = t == threads - 1 ? n : row(t + 1);
    return share(first, end - first, count);
}

} // namespace zqr
