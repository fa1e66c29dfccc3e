// Sine and cosine transforms whose numbers stand between the nodes: what goes before and behind one real Fourier
// transform of the same length, in work memory. No differences and no running sums: long ones keep their digits.
//
// Spectra are in Perm order: R(0), then, if n is even, R(n/2), then pairs R(k), I(k). The tables are those of a commit.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numbers>

namespace zqr::pde {

// Between n numbers halfway, at j + 1/2, and n at the nodes k:
//     to nodes     2 sum over j of f(j) cos((2j + 1) k pi / 2n)        leave_halves, forward, reach_nodes
//     to halves    f(0) + 2 sum over k > 0 of the same with f(k)       leave_nodes, backward, reach_halves
// Sines are cosines of numbers with changing signs, counted from the last node.
template <class T, bool of_sine = false> struct Staggered {
    const int n;
    const T* const tables;

    const int m = n / 2, odd = n % 2, pairs = (n - 1) / 2;
    static constexpr T second = of_sine ? -1 : 1;  // the sign of odd numbers

    // visit(k, c, s) for 0 < k < n / 2 with the cosine and the sine of k pi / 2n. The tables have both for an even k,
    // and the sines of odd ones.
    template <class Visit> void turns(Visit visit) const
    {
        const T *const sines = tables + n, *const cosines = odd ? tables + n - 2 : sines + m - 1;
        const int back = odd ? 2 : 1;
        for (int k = 1; k <= pairs; k += 2) visit(k, cosines[-(k / 2) * back], sines[k / 2]);
        for (int k = 2; k <= pairs; k += 2) visit(k, tables[k - 2], tables[k - 1]);
    }
    int place(int k) const { return of_sine ? n - 1 - k : k; }

    // Every second number, and on the way back the others: neighbours on a circle.
    void leave_halves(const T* f, T* x) const
    {
        for (int j = 0; j < m; j++) {
            x[j] = f[2 * j];
            x[n - 1 - j] = second * f[2 * j + 1];
        }
        if (odd) x[m] = f[n - 1];
    }
    void reach_halves(const T* x, T* f, T factor) const
    {
        for (int j = 0; j < m; j++) {
            f[2 * j] = factor * x[j];
            f[2 * j + 1] = second * factor * x[n - 1 - j];
        }
        if (odd) f[n - 1] = factor * x[m];
    }

    void reach_nodes(const T* x, T* f, T factor) const
    {
        const T twice = 2 * factor;
        f[place(0)] = twice * x[0];
        turns([=, this](int k, T c, T s) {
            const T re = twice * x[2 * k - odd], im = twice * x[2 * k + 1 - odd];
            f[place(k)] = c * re + s * im;
            f[place(n - k)] = s * re - c * im;
        });
        if (!odd) f[place(m)] = std::numbers::sqrt2_v<T> * factor * x[1];
    }
    void leave_nodes(const T* f, T* x) const
    {
        x[0] = f[place(0)];
        turns([=, this](int k, T c, T s) {
            const T a = f[place(k)], b = f[place(n - k)];
            x[2 * k - odd] = c * a + s * b;
            x[2 * k + 1 - odd] = s * a - c * b;
        });
        if (!odd) x[1] = std::numbers::sqrt2_v<T> * f[place(m)];
    }
};

// Both sides between the nodes: 2 sum over j of f(j) cos((2j + 1)(2k + 1) pi / 4n), by leave, forward and reach.
// Sums of sines are those of the reversed numbers, with changing signs.
template <class T, bool of_sine> struct TwiceStaggered {
    const int n;
    const T* const tables;

    const int odd = n % 2;

    T at(const T* f, int j) const { return f[of_sine ? n - 1 - j : j]; }

    // An even length: pairs from both ends are complex numbers, whose transform has half the length. Before and behind
    // it each turns by an angle of its own.
    void leave_even(const T* f, T* x) const
    {
        const T* const sines = tables + n;  // of (2j + 1) pi / 4n
        for (int j = 0; j < n; j += 2) {
            const T a = at(f, j), b = at(f, n - 1 - j), c = sines[n - 1 - j], s = sines[j];
            x[j] = a * c + b * s;
            x[j + 1] = b * c - a * s;
        }
    }
    void reach_even(const T* x, T* f) const
    {
        f[0] = x[0] + x[1];
        f[n - 1] = of_sine ? x[0] - x[1] : x[1] - x[0];
        for (int k = 2; k < n; k += 2) {
            const T c = tables[k - 2], s = tables[k - 1];
            const T re = x[k] + x[n - k], im = x[k + 1] - x[n - k + 1];  // the sum and the difference of both halves
            const T other_re = x[k] - x[n - k], other_im = x[k + 1] + x[n - k + 1];
            const T last = s * (re + other_im) - c * (im + other_re);
            f[k] = c * (re - other_im) + s * (im - other_re);
            f[n - 1 - k] = of_sine ? -last : last;
        }
    }

    // An odd length has no factor in common with 8: each angle is a multiple of an eighth of a turn and one of an nth.
    // The first only decides on signs, the second is that of a Fourier transform in another order. Numbers from both
    // ends have opposite angles.
    static T cosine_sign(unsigned eighths) { return (eighths + 1) & 4 ? -1 : 1; }
    static T sine_sign(unsigned eighths) { return eighths & 4 ? -1 : 1; }

    void leave_odd(const T* f, T* x) const
    {
        x[0] = cosine_sign(n) * f[n / 2];
        for (int j = 0; j < n / 2; j++) {
            const T a = cosine_sign(2 * j + 1) * at(f, j), b = cosine_sign(2 * (n - j) - 1) * at(f, n - 1 - j);
            x[2 * j + 1] = j % 2 ? b : a;
            x[n - 1 - 2 * j] = j % 2 ? a : b;
        }
    }
    void reach_odd(const T* x, T* f) const
    {
        constexpr T root = std::numbers::sqrt2_v<T>;
        const unsigned turn = n % 8;
        const auto after = [=, this](int wave, int step) { return wave + step - (wave + step < n ? 0 : n); };
        const int first = ((8 - turn) * uint64_t(n) + 1) / 8 % n, step = after(first, first);
        f[n / 2] = of_sine && n / 2 % 2 ? -root * x[0] : root * x[0];
        for (int k = 0, wave = first; k < n / 2; k++, wave = after(wave, step)) {
            const int i = std::min(wave, n - wave);
            const unsigned eighths = turn * (2 * k + 1);
            const T size = of_sine && k % 2 ? -root : root;
            const T c = size * cosine_sign(eighths), s = size * sine_sign(eighths);
            const T re = x[2 * i - 1], im = wave > i ? -x[2 * i] : x[2 * i];
            f[k] = c * re + s * im;
            f[n - 1 - k] = s * re - c * im;
        }
    }

    void leave(const T* f, T* x) const { odd ? leave_odd(f, x) : leave_even(f, x); }
    void reach(const T* x, T* f, T) const { odd ? reach_odd(x, f) : reach_even(x, f); }
};

} // namespace zqr::pde
