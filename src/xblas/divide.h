// Division by an element of a diagonal.
#pragma once

#include "arithmetic.h"
#include "common/simd.h"

namespace zqr::xblas {

// Divides real and complex numbers held as float, double or DoubleDouble; the operand types pick
// the overload and so the rounding. A complex divisor first has the operands brought into range,
// with the correction kept in a scale. DoubleDouble quotients then go back through the real
// overloads.
ZQR_INLINE float divide(float a, float b) { return a / b; }
ZQR_INLINE double divide(double a, double b) { return a / b; }
// Without this overload a double over a float would be ambiguous between the two above.
ZQR_INLINE double divide(double a, float b) { return a / b; }
ZQR_INLINE DoubleDouble divide(DoubleDouble a, double b)
{
    // Barring overflow and underflow p is exactly q b, so what q leaves of a can be divided by b
    // once more to correct it.
    const double q = a.head / b;
    const DoubleDouble p = product(q, b), rest = two_sum(a.head, -p.head);
    return fast_two_sum(q, (rest.head + ((rest.tail + a.tail) - p.tail)) / b);
}
// Long division in three digits. The tail is left as it comes.
ZQR_INLINE DoubleDouble divide(DoubleDouble a, DoubleDouble b)
{
    const auto rest = [&](DoubleDouble from, double q) ZQR_LAMBDA {
        const DoubleDouble p = product(q, b.head), sum = two_sum(p.head, q * b.tail);
        return from + -fast_two_sum(sum.head, sum.tail + p.tail);
    };
    const double q = a.head / b.head;
    const DoubleDouble r = rest(a, q);
    const double q2 = r.head / b.head, q3 = rest(r, q2).head / b.head;
    const DoubleDouble low = fast_two_sum(q2, q3), high = fast_two_sum(q, low.head);
    return {high.head, low.tail + high.tail};
}

// Operands beyond `large` are divided by 16, those below `small` multiplied by `up`.
struct Limits { double large, small, up; };
constexpr Limits single_limits = {0x1.fffffep+123, 0x1p-101, 0x1p49},
                 double_limits = {0x1.fffffffffffffp+1019, 0x1p-968, 0x1p107},
                 extra_limits = {0x1.fffffffffffffp+1019, 0x1p-917, 0x1p209};

// Smith's method. Its ratio has the precision of the divisor, and doubles that divide doubles keep to the limits of
// floats: callers rely on these results.
template <class N, class D> Cx<N> divide(Cx<N> n, Cx<D> d)
{
    constexpr bool is_extra = std::is_same_v<N, DoubleDouble>, single_divisor = sizeof(D) == 4;
    constexpr Limits for_n = is_extra ? extra_limits : sizeof(N) > sizeof(D) ? double_limits : single_limits;
    constexpr Limits for_d = is_extra && !single_divisor ? double_limits : single_limits;
    using Q = std::conditional_t<is_extra, DoubleDouble, double>;

    const auto size = [](double a, double b) ZQR_LAMBDA { return a > b ? a : b; };
    const double re = __builtin_fabs(d.re), im = __builtin_fabs(d.im), d_size = size(re, im);
    const double n_size = size(__builtin_fabs(head(n.re)), __builtin_fabs(head(n.im)));
    // The quotient of the changed operands times scale is the wanted one: dividing n by 16 makes
    // it 16, dividing d as well brings it back to 1.
    double scale = 1;
    if (n_size > for_n.large) {
        n = {N(divide(n.re, 16.0f)), N(divide(n.im, 16.0f))};
        scale = 16;
    }
    if (d_size > for_d.large) {
        d = {d.re / 16, d.im / 16};
        scale /= 16;
    }
    if (n_size < for_n.small) {
        n = {N(times<Q>(n.re, for_n.up)), N(times<Q>(n.im, for_n.up))};
        scale /= for_n.up;
    }
    if (d_size < for_d.small) {
        d = {D(d.re * for_d.up), D(d.im * for_d.up)};
        scale *= for_d.up;
    }

    // The ratio is at most 1 in size, so den is at most twice the larger part. (1 + 2i) / (3 + 4i)
    // has ratio 0.75 and den 6.25, which gives 2.75 / 6.25 = 0.44 and 0.5 / 6.25 = 0.08.
    const bool by_re = re > im;
    const double larger = by_re ? d.re : d.im, smaller = by_re ? d.im : d.re, ratio = by_re ? d.im / d.re : d.re / d.im;
    const auto den = times<Q>(ratio, smaller) + term<Q>(larger);
    const Q a = n.re, b = n.im, ar = times<Q>(a, ratio), br = times<Q>(b, ratio);
    Q x = by_re ? a + br : ar + b, y = by_re ? b + -ar : br + -a;
    if constexpr (is_extra) {
        x = divide(x, den), y = divide(y, den);
        // A product with 1 would add head and tail anew and could change their bits.
        if (scale != 1) x = product(x, scale), y = product(y, scale);
    } else {
        const double reciprocal = 1 / den;
        x = x * reciprocal * scale, y = y * reciprocal * scale;
    }
    return {N(x), N(y)};
}

// For a real d: a complex one goes to the more specialized template above.
template <class N, class D> ZQR_INLINE Cx<N> divide(Cx<N> n, D d) { return {divide(n.re, d), divide(n.im, d)}; }

} // namespace zqr::xblas
