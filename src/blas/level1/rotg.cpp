// Construction of plane rotations that turn b, or y1, into zero.
#include "common/zqr.h"
#include <cmath>
#include <initializer_list>
#include <limits>

namespace zqr::blas {
namespace {

// Works in W, which is T unless the operands come near its limits.
template <class T, class W = T> void rotg(T* pa, T* pb, T* pc, T* ps)
{
    const W a = *pa, b = *pb, size_a = std::abs(a), size_b = std::abs(b), scale = size_a + size_b;
    if (scale == 0) {
        *pc = 1;
        *ps = *pa = *pb = 0;
        return;
    }
    if constexpr (std::is_same_v<T, W>) {
        using Limits = std::numeric_limits<T>;
        if (scale > Limits::max() || scale < 2 * Limits::min()) return rotg<T, Wider<T>>(pa, pb, pc, ps);
    }
    const W u = a / scale, v = b / scale, length = scale * std::sqrt(u * u + v * v);
    const W r = (size_a > size_b ? a : b) < 0 ? -length : length;
    const W c = a / r, s = b / r;
    *pc = T(c);
    *ps = T(s);
    *pa = T(r);
    *pb = T(size_a > size_b ? s : size_a <= size_b && c != 0 ? 1 / c : 1);  // tells c and s to who keeps b alone
}

template <class T, class W = T> void complex_rotg(Cx<T>* pa, const Cx<T>* pb, T* pc, Cx<T>* ps)
{
    const Cx<W> a = {pa->re, pa->im}, b = {pb->re, pb->im};
    if (a == 0) {
        *pc = 0;
        *ps = 1;
        *pa = *pb;
        return;
    }
    const W square_a = a.re * a.re + a.im * a.im, square_b = b.re * b.re + b.im * b.im;
    if constexpr (std::is_same_v<T, W>) {
        if (!std::isnormal(square_a) || !std::isfinite(square_b))
            return complex_rotg<T, Wider<T>>(pa, pb, pc, ps);
    }
    const W size_a = std::sqrt(square_a), scale = std::sqrt(square_b) + size_a;
    W sum = 0;
    for (const W part : {a.re, a.im, b.re, b.im}) sum += (part / scale) * (part / scale);
    const W norm = scale * std::sqrt(sum);
    const Cx<W> direction = {a.re / size_a, a.im / size_a}, s = direction * conj(b);
    *pc = T(size_a / norm);
    *ps = {T(s.re / norm), T(s.im / norm)};
    *pa = {T(norm * direction.re), T(norm * direction.im)};
}

// The modified rotation H of (sqrt(d1) x1, sqrt(d2) y1), with the weights d1 and d2 kept between 2^-24 and 2^24.
template <class T> void rotmg(T* pd1, T* pd2, T* px1, const T* py1, T* param)
{
    constexpr T gam = 4096, gamsq = gam * gam;
    // These are not quite powers of two, and results depend on it.
    constexpr T rgamsq = T(5.960464477539e-8), rgam = sizeof(T) == 4 ? T(2.44141e-4) : T(0x1p-12);

    T d1 = *pd1, d2 = *pd2, x1 = *px1;
    const T y1 = *py1;
    T h11 = 0, h21 = 0, h12 = 0, h22 = 0, flag;
    const auto give_up = [&] {
        param[0] = -1;
        param[1] = param[2] = param[3] = param[4] = *pd1 = *pd2 = *px1 = 0;
    };

    if (d1 < 0) return give_up();
    const T p2 = y1 * d2;
    if (p2 == 0) {
        param[0] = -2;
        return;
    }
    const T p1 = d1 * x1, q2 = y1 * p2, q1 = x1 * p1;
    if (std::abs(q1) > std::abs(q2)) {
        const T t = y1 / p1;
        h21 = -(d1 * t);
        h12 = t * d2;
        const T u = 1 - h21 * h12, v = 1 / u;
        if (u <= 0) return give_up();  // by rounding only: d1 would turn negative or infinite
        d1 *= v;
        d2 *= v;
        x1 *= u;
        flag = 0;
    } else {
        if (q2 < 0) return give_up();
        const T t = x1 / p2;
        h11 = d1 * t;
        h22 = d2 * t;
        const T u = h11 * h22 + 1, v = 1 / u, old = d1;
        d1 = d2 * v;
        d2 = old * v;
        x1 = y1 * u;
        flag = 1;
    }

    // What belongs to a weight moves the other way. An infinite weight stays so: one pass.
    const auto rescale = [&](T& d, auto&... others) {
        if (d == 0 || (rgamsq < std::abs(d) && std::abs(d) < gamsq)) return;
        if (flag == 0) h11 = h22 = 1;
        if (flag == 1) h12 = 1, h21 = -1;
        flag = -1;
        const bool large = std::abs(d) >= gamsq;
        do {
            d *= large ? rgamsq : gamsq;
            ((others *= large ? gam : rgam), ...);
        } while (large ? std::abs(d) >= gamsq && std::isfinite(d) : std::abs(d) <= rgamsq);
    };
    rescale(d1, x1, h11, h12);
    rescale(d2, h21, h22);

    *pd1 = d1;
    *pd2 = d2;
    *px1 = x1;
    param[0] = flag;
    if (flag != 0) param[1] = h11, param[4] = h22;
    if (flag != 1) param[2] = h21, param[3] = h12;
}
} // namespace

#define REAL(l, T)                                  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##rotg, rotg<T>)  \
    ZQR_EXPORT_AS(zqr_blas_r7v_##l##rotmg, rotmg<T>)
ZQR_SD(REAL)
ZQR_EXPORT_AS(zqr_blas_r7v_crotg, complex_rotg<float>)
ZQR_EXPORT_AS(zqr_blas_r7v_zrotg, complex_rotg<double>)

} // namespace zqr::blas
