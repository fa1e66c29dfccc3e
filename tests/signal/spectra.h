// Random numbers and their spectra, summed one by one.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <random>
#include <vector>

using std::vector;
using Complex = std::complex<double>;

// Fixture for transform tests on float or double. It draws the input, computes the expected
// spectrum from the defining sum, and counts the results that stray too far from it.
template <class T> class Spectra : public testing::Test {
protected:
    using Z = std::complex<T>;
    static constexpr bool d = sizeof(T) == 8;

    // The fixed seed gives each new fixture the same sequence, so a failure can be repeated.
    std::mt19937 random{1};

    vector<T> numbers(int n)
    {
        vector<T> x(n);
        for (T& t : x) t = std::uniform_real_distribution<>(-1, 1)(random);
        return x;
    }
    vector<Z> complex_numbers(int n)
    {
        // std::complex<T> is laid out as two T, so 2n random numbers can be read as n complex
        // ones.
        const vector<T> x = numbers(2 * n);
        return {(const Z*)x.data(), (const Z*)x.data() + n};
    }

    // Every step-th number of the spectrum.
    static vector<Complex> naive(const vector<Z>& x, int step = 1)
    {
        // The table outlives the call and serves each length that divides its own: after n = 12, n
        // = 4 takes every third root.
        static vector<Complex> roots;  // of a multiple of n
        const size_t n = x.size();
        if (roots.size() % n || roots.empty()) {
            roots.resize(n);
            for (size_t k = 0; k < n; k++) roots[k] = std::polar(1.0L, -2 * std::numbers::pi_v<long double> * k / n);
        }
        const size_t unit = roots.size() / n;
        vector<Complex> y(n);
        for (size_t k = 0; k < n; k += step) {
            // Only sums of sums need more digits; those take long in an emulator.
            std::complex<long double> sum = 0;
            for (size_t i = 0, at = 0; i < n;) {
                double re = 0, im = 0;
                for (const size_t end = std::min(n, i + 64); i < end; i++) {
                    const Complex a = x[i], w = roots[at];
                    re += a.real() * w.real() - a.imag() * w.imag();
                    im += a.real() * w.imag() + a.imag() * w.real();
                    // Since k * unit is less than the table's length, one subtraction brings the
                    // index back into range.
                    if ((at += k * unit) >= roots.size()) at -= roots.size();
                }
                sum += std::complex<long double>(re, im);
            }
            // Numbers that the step skips stay zero in the result.
            y[k] = Complex(sum);
        }
        return y;
    }
    // y(k) is the k-th number of a result.
    template <class Y> static void expect(const vector<Complex>& want, Y y, const char* what, int step = 1)
    {
        const int n = want.size();
        const double allowed = (d ? 4e-15 : 2e-6) * std::sqrt(n) * 2;
        int wrong = 0;
        // The negated comparison also counts NaN as wrong.
        for (int k = 0; k < n; k += step) wrong += !(std::abs(Complex(y(k)) - want[k]) < allowed);
        EXPECT_EQ(wrong, 0) << what << ", length " << n;
    }
};
