// Roots of the secular equation of the divide-and-conquer singular value decomposition.
#include "lapack/auxiliaries.h"
#include <algorithm>
#include <cmath>

namespace zqr::lapack {
namespace {

constexpr int most_steps = 400;  // the first guess counts as one

template <class R> ZQR_INLINE R square(R x) { return x * x; }

// The root of c x^2 - a x + b that is nearer to 0, if b and c agree with the signs of a step
template <class R> ZQR_INLINE R smaller_root(R a, R b, R c)
{
    const R root = std::sqrt(std::abs(a * a - 4 * b * c));
    return a <= 0 ? (a - root) / (c + c) : 2 * b / (a + root);
}
template <class R> ZQR_INLINE R larger_root(R a, R b, R c)
{
    const R root = std::sqrt(std::abs(a * a - 4 * b * c));
    return a >= 0 ? (a + root) / (c + c) : 2 * b / (a - root);
}

// f(sigma) = 1 / rho + sum of z(j)^2 / ((d(j) - sigma) (d(j) + sigma)). The factors are kept in delta and work:
// computed from a pole near the root, then as a rule only corrected, they don't cancel.
template <class R> struct Secular {
    const int n;
    const R *const d, *const z;
    R *const delta, *const work;
    const R inverse_rho;

    // Sums over the poles left and right of the origin k, their derivatives, and a bound of the rounding error
    R left, right, left1, right1, error;

    ZQR_INLINE R product(int j) const { return work[j] * delta[j]; }
    ZQR_INLINE R term(int j) const { return z[j] * z[j] / product(j); }

    // sigma = d(k) + tau
    void place(int k, R tau)
    {
        for (int j = 0; j < n; j++) {
            delta[j] = d[j] - d[k] - tau;
            work[j] = d[j] + d[k] + tau;
        }
    }
    void move(R eta)
    {
        for (int j = 0; j < n; j++) {
            delta[j] -= eta;
            work[j] += eta;
        }
    }
    // Both sums run towards the origin.
    void evaluate(int k)
    {
        const auto sum = [this](int from, int to, int way, R& value, R& derivative, R e) {
            R f = 0, f1 = 0;
            for (int j = from; j != to; j += way) {
                const R t = z[j] / product(j);
                f += z[j] * t;
                f1 += t * t;
                e += f;
            }
            value = f;
            derivative = f1;
            return e;
        };
        error = sum(n - 1, k, -1, right, right1, std::abs(sum(0, k, 1, left, left1, 0)));
    }

    // Two models of f near a guess between poles, where its value is w: a constant and two poles, or three. Their roots
    // are found as squares, less that of the guess. from_left: the origin is the pole to its left.

    // Poles i and i + 1, between which the guess lies
    ZQR_INLINE R solve_two_poles(int i, bool from_left, bool fixed_weights, R w, R derivative) const
    {
        const R p = product(i), q = product(i + 1), apart = (d[i + 1] - d[i]) * (d[i + 1] + d[i]);
        R c, below = left1, above = right1;
        if (fixed_weights) {
            (from_left ? below : above) += square(z[i + !from_left] / product(i + !from_left));
            c = w - p * below - q * above;
        } else if (from_left)
            c = w - q * derivative + apart * square(z[i] / p);
        else
            c = w - p * derivative - apart * square(z[i + 1] / q);
        R a = (q + p) * w - q * p * derivative;
        const R b = q * p * w;
        if (c != 0) return smaller_root(a, b, c);
        if (a == 0)
            a = fixed_weights ? p * p * below + q * q * above
                : from_left   ? z[i] * z[i] + q * q * (below + above)
                              : z[i + 1] * z[i + 1] + p * p * (below + above);
        return b / a;
    }
    // Poles k - 1 to k + 1, with the origin k. Returns whether a root was found.
    bool solve_three_poles(auto laed6, int k, bool from_left, bool fixed_weights, int step, R w, R& eta) const
    {
        const R p = product(k - 1), q = product(k + 1), sum = inverse_rho + left + right;
        const R poles[] = {p, product(k), q};
        R c, weights[] = {0, z[k] * z[k], 0};
        if (fixed_weights) {
            c = sum - p * left1 - q * right1;
            weights[0] = p * p * left1;
            weights[2] = q * q * right1;
        } else if (from_left) {
            const R t = square(z[k - 1] / p);
            c = sum - q * (left1 + right1) - (d[k - 1] - d[k + 1]) * (d[k - 1] + d[k + 1]) * t;
            weights[0] = z[k - 1] * z[k - 1];
            weights[2] = left1 < t ? q * q * right1 : q * q * (left1 - t + right1);
        } else {
            const R t = square(z[k + 1] / q);
            c = sum - p * (left1 + right1) - (d[k + 1] - d[k - 1]) * (d[k - 1] + d[k + 1]) * t;
            weights[0] = right1 < t ? p * p * left1 : p * p * (left1 + (right1 - t));
            weights[2] = z[k + 1] * z[k + 1];
        }
        const int count = step + 1, upper = from_left;
        int failed;
        laed6(&count, &upper, &c, poles, weights, &w, &eta, &failed);
        return !failed;
    }
};

// The root behind all poles. Returns whether it converged.
template <class R> bool last_root(Secular<R>& f, R rho, R eps, R* sigma_out)
{
    const int n = f.n - 1, m = n - 1;  // the last two poles
    const R *const d = f.d, *const z = f.z;
    const R half = R(0.5) * rho;
    f.place(n, half / (d[n] + std::sqrt(d[n] * d[n] + half)));
    R sum = 0;
    for (int j = 0; j < m; j++) sum += f.term(j);
    const R c = f.inverse_rho + sum, w0 = c + f.term(m) + f.term(n);

    const R apart = (d[n] - d[m]) * (d[n] + d[m]);
    const R a = -c * apart + z[m] * z[m] + z[n] * z[n], b = z[n] * z[n] * apart, root = std::sqrt(a * a + 4 * b * c);
    const R shift = a < 0 ? 2 * b / (root - a) : (a + root) / (c + c);
    R tau = shift / (d[n] + std::sqrt(d[n] * d[n] + shift));
    if (w0 <= 0) {
        const R far = std::sqrt(d[n] * d[n] + rho);
        const R value = z[m] * z[m] / ((d[m] + far) * (d[n] - d[m] + rho / (d[n] + far))) + z[n] * z[n] / rho;
        if (c <= value) tau = rho;
    }
    R& sigma = *sigma_out = d[n] + tau;
    f.place(n, tau);

    for (int step = 1;; step++) {
        f.evaluate(n);
        const R t = z[n] / f.product(n), last = z[n] * t, last1 = t * t;
        const R w = f.inverse_rho + last + f.left;
        if (step == most_steps) return false;
        if (std::abs(w) <= eps * (8 * (-last - f.left) + f.error - last + f.inverse_rho)) return true;

        const R p = f.product(m), q = f.product(n), derivative = f.left1 + last1;
        R c = w - p * f.left1 - q * last1;
        const R a = (q + p) * w - q * p * derivative, b = q * p * w;
        if (step == 1) c = std::abs(c);
        R eta = step == 1 && c == 0 ? rho - sigma * sigma : larger_root(a, b, c);
        if (w * eta > 0) eta = -w / derivative;
        if (step == 1) {
            if (eta - q > rho) eta = rho + q;
        } else if (eta - q <= 0)
            eta *= R(0.5);
        eta /= sigma + std::sqrt(sigma * sigma + eta);
        sigma += eta;
        f.move(eta);
    }
}

// The root between poles i and i + 1. Returns whether it converged.
template <class R, auto laed6> bool inner_root(Secular<R>& f, int i, R eps, R* sigma_out)
{
    const int n = f.n;
    const R *const d = f.d, *const z = f.z;
    const R apart = (d[i + 1] - d[i]) * (d[i + 1] + d[i]);
    const R middle = std::sqrt((d[i] * d[i] + d[i + 1] * d[i + 1]) * R(0.5));
    const R to_middle = R(0.5) * apart / (d[i] + middle);
    f.place(i, to_middle);
    R below = 0, above = 0;
    for (int j = 0; j < i; j++) below += f.term(j);
    for (int j = n - 1; j > i + 1; j--) above += f.term(j);
    const R c = f.inverse_rho + below + above, w0 = c + f.term(i) + f.term(i + 1);

    // The origin k is the nearer pole; low <= tau <= high.
    const bool from_left = w0 > 0;
    const int k = from_left ? i : i + 1;
    R low = 0, high = 0, tau;
    bool geometric = false;
    if (from_left) {
        high = to_middle;
        const R a = c * apart + z[i] * z[i] + z[i + 1] * z[i + 1], b = z[i] * z[i] * apart;
        const R shift = smaller_root(a, b, c);
        tau = shift / (d[i] + std::sqrt(d[i] * d[i] + shift));
        const R r = std::sqrt(eps);
        if (d[i] <= r * d[i + 1] && std::abs(z[i]) <= r && d[i] > 0) {
            tau = std::min(10 * d[i], high);
            geometric = true;
        }
    } else {
        low = -(R(0.5) * apart) / (middle + d[k]);
        const R a = c * apart - z[i] * z[i] - z[k] * z[k], b = z[k] * z[k] * apart;
        const R root = std::sqrt(std::abs(a * a + 4 * b * c));
        const R shift = a < 0 ? 2 * b / (a - root) : -(a + root) / (c + c);
        tau = shift / (d[k] + std::sqrt(std::abs(d[k] * d[k] + shift)));
    }
    R& sigma = *sigma_out = d[k] + tau;
    f.place(k, tau);

    bool three_poles = false, fixed_weights = false;
    R previous = 0;
    for (int step = 1;; step++) {
        f.evaluate(k);
        R w = f.inverse_rho + f.right + f.left;
        if (step == 1) three_poles = (from_left ? w < 0 : w > 0) && k > 0 && k < n - 1;
        R t = z[k] / f.product(k);
        const R derivative = f.left1 + f.right1 + t * t;
        t = z[k] * t;
        w += t;
        const R error = 8 * (f.right - f.left) + f.error + 2 * f.inverse_rho + 3 * std::abs(t);
        // Steps that gain too little change their kind.
        if (step == 2) fixed_weights = (from_left ? -w : w) > std::abs(previous) / 10;
        else if (step > 2 && w * previous > 0 && std::abs(w) > std::abs(previous) / 10) fixed_weights = !fixed_weights;
        if (step == most_steps) return false;
        if (std::abs(w) <= eps * error) return true;
        if (w <= 0) low = std::max(low, tau);
        else high = std::min(high, tau);
        if (high - low <= 4 * eps * std::abs(tau)) return true;

        R eta = 0;
        if (three_poles) three_poles = f.solve_three_poles(laed6, k, from_left, fixed_weights, step, w, eta);
        if (!three_poles) eta = f.solve_two_poles(i, from_left, fixed_weights, w, derivative);
        if (w * eta >= 0) eta = -w / derivative;
        eta /= sigma + std::sqrt(sigma * sigma + eta);
        previous = w;
        const R next = tau + eta;
        const bool leads_on = next >= low && next <= high && next != tau && next != 0;  // not if it is a NaN
        if (leads_on && std::abs(next) > std::abs(tau) / 16) {
            tau = next;
            sigma += eta;
            f.move(eta);
            continue;
        }
        const R bound = w < 0 ? high : low;
        tau = leads_on                               ? next
              : geometric && (w < 0 ? tau : low) > 0 ? std::sqrt(tau * bound)
                                                     : tau + (bound - tau) * R(0.5);
        // Factors of a root much nearer to its pole than the last guess would be left with few digits.
        sigma = d[k] + tau;
        f.place(k, tau);
    }
}

template <class R, auto lamch, auto lasd5, auto laed6>
void lasd4(const int* n, const int* i, const R* d, const R* z, R* delta, const R* rho, R* sigma, R* work, int* info)
{
    *info = 0;
    if (*n == 1) {
        *sigma = std::sqrt(d[0] * d[0] + *rho * z[0] * z[0]);
        delta[0] = work[0] = 1;
        return;
    }
    if (*n == 2) return lasd5(i, d, z, delta, rho, sigma, work);
    const R eps = lamch("Epsilon");
    Secular<R> f{*n, d, z, delta, work, 1 / *rho, 0, 0, 0, 0, 0};
    *info = !(*i == *n ? last_root(f, *rho, eps, sigma) : inner_root<R, laed6>(f, *i - 1, eps, sigma));
}

ZQR_EXPORT_AS(zqr_lapack_ps_r7v_slasd4, lasd4<float, zqr_lapack_slamch, zqr_lapack_slasd5, zqr_lapack_slaed6>)
ZQR_EXPORT_AS(zqr_lapack_ps_r7v_dlasd4, lasd4<double, zqr_lapack_dlamch, zqr_lapack_dlasd5, zqr_lapack_dlaed6>)

} // namespace
} // namespace zqr::lapack
