// QR factorization of small matrices by Householder reflectors.
#include "common/division.h"
#include <algorithm>
#include <limits>
#include <utility>

namespace zqr::lapack {
namespace {

template <class R> ZQR_INLINE R hypotenuse(R x, R y)
{
    const R a = std::abs(x), b = std::abs(y), large = a > b ? a : b, small = a > b ? b : a;  // keeps a NaN
    return small == 0 ? large : large * std::sqrt(1 + small / large * (small / large));
}

template <class R> ZQR_INLINE R hypotenuse(Cx<R> x, R y)
{
    const R a = std::abs(x.re), b = std::abs(x.im), c = std::abs(y), large = std::max({a, b, c});
    if (large == 0) return a + b + c;
    return large * std::sqrt(a / large * (a / large) + b / large * (b / large) + c / large * (c / large));
}

// So many terms are added one after another. Longer sums of floats go by halves, which keep their digits.
template <class R> constexpr int most_in_turn = sizeof(R) == 4 ? 1024 : INT32_MAX;

// The sums of both halves of n terms, each by sum(first term, terms)
template <class Sum> [[gnu::noinline]] auto halves(int n, Sum sum)
{
    return std::pair(sum(0, n / 2), sum(n / 2, n - n / 2));
}

// The norm of n real numbers, scaled by the largest so far. Zeros don't count.
template <class R> ZQR_INLINE R norm(int n, const R* x)
{
    if (n > most_in_turn<R>) {
        const auto [a, b] = halves(n, [=](int i, int count) { return norm(count, x + i); });
        return hypotenuse(a, b);
    }
    R scale = 0, sum = 1;
    for (int i = 0; i < n; i++) {
        const R v = std::abs(x[i]);
        if (v == 0) continue;
        if (v > scale) {
            sum = 1 + sum * (scale / v * (scale / v));
            scale = v;
        } else
            sum += v / scale * (v / scale);
    }
    return scale * std::sqrt(sum);
}

// Turns alpha into beta, real, and the n elements x below it into the vector v of the reflector I - tau (1, v) (1, v)^H
// that does so to the column. Returns tau.
template <class T> ZQR_INLINE T reflector(int n, T& alpha, T* x)
{
    using R = Real<T>;
    constexpr R tiny = std::numeric_limits<R>::min() / (std::numeric_limits<R>::epsilon() / 2);
    constexpr int parts = sizeof(T) / sizeof(R);
    const auto find_beta = [&] {
        const R below = parts * n == 1 ? std::abs(*(R*)x) : norm(parts * n, (R*)x);
        const R h = hypotenuse(alpha, below);
        return real(alpha) < 0 ? h : -h;
    };

    bool is_real = true;
    if constexpr (is_complex<T>) is_real = alpha.im == 0;
    if (is_real && std::all_of((R*)x, (R*)(x + n), [](R t) { return t == 0; })) return 0;
    R beta = find_beta();
    // Once is enough. Then beta is found anew: it may be 0 where programs flush subnormal results to zero.
    const bool scaled = std::abs(beta) < tiny;
    if (scaled) {
        for (int i = 0; i < parts * n; i++) ((R*)x)[i] *= 1 / tiny;
        for (int i = 0; i < parts; i++) ((R*)&alpha)[i] *= 1 / tiny;
        beta = find_beta();
    }

    T tau;
    if constexpr (is_complex<T>) {
        tau = {(beta - alpha.re) / beta, -alpha.im / beta};
        const T r = scaled_reciprocal(alpha - T(beta));
        for (int i = 0; i < n; i++) x[i] = x[i] * r;
    } else {
        tau = (beta - alpha) / beta;
        for (int i = 0; i < n; i++) x[i] /= alpha - beta;
    }
    alpha = scaled ? beta * tiny : beta;
    return tau;
}

// The sum of conj(x) v for n elements
template <class T> ZQR_INLINE T product(int n, const T* x, const T* v)
{
    if (n > most_in_turn<Real<T>>) {
        const auto [a, b] = halves(n, [=](int i, int count) { return product(count, x + i, v + i); });
        return a + b;
    }
    Pack<T> sum = {};
    sweep<T>(n, 0, [&](auto at) { sum += conj(at.load(x)) * at.load(v); }, sum);
    return sum.first();
}

// Applies I - conj(tau) v v^H to a column of m elements.
template <class T> ZQR_INLINE void reflect(int m, T tau, const T* v, T* x)
{
    const T factor = -conj(tau) * conj(product(m, x, v));
    sweep<T>(m, 0, [&, factor = all(factor)](auto at) { at.store(x, at.load(x) + at.load(v) * factor); });
}

template <class T>
void geqrf(const int* m, const int* n, T* a, const int* lda, T* tau, T* work, const int* lwork, int* info)
{
    *info = 0;
    if (*lwork != -1) {
        if (*m == *n && *n <= 0) return;
        for (int i = 0; i < std::min(*m, *n); i++) {
            T* const v = a + i + i * *lda;
            const int below = *m - i - 1;
            tau[i] = below || is_complex<T> ? reflector(below, *v, v + 1) : 0;
            const T diagonal = *v;
            *v = 1;
            for (int j = 1; j < *n - i; j++) reflect(below + 1, tau[i], v, v + j * *lda);
            *v = diagonal;
        }
    }
    work[0] = T(Real<T>(std::max(*n, 1)));
}

#define EXPORT(p, T) ZQR_EXPORT_AS(zqr_lapack_ps_r7v_##p##geqrf_small, geqrf<T>)
ZQR_SDCZ(EXPORT)

} // namespace
} // namespace zqr::lapack
