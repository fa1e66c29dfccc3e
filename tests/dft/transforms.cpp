// Transforms through the DFTI functions against sums.
#include "threads.h"
#include <cmath>
#include <complex>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

namespace {

using Complex = std::complex<double>;
using Lengths = std::vector<int>;  // the slowest dimension first, as in the interface

// How a batch of arrays lies in memory.
enum Layout {
    dense,
    spaced,       // gaps between the elements, after each line and between the arrays
    padded,       // gaps after each line and between the arrays
    interleaved,  // element by element from each array of the batch
    turned,       // the slowest dimension is contiguous
};

struct Placed {
    std::vector<int> strides = {0};  // the offset first
    int distance, size;

    Placed(const Lengths& n, int batch, Layout layout)
    {
        const int rank = n.size();
        strides.resize(rank + 1);
        int stride = layout == spaced ? 2 : layout == interleaved ? batch : 1;
        for (int i = 0; i < rank; i++) {
            const int d = layout == turned ? i : rank - 1 - i;
            strides[d + 1] = stride;
            stride = stride * n[d] + (layout == spaced) + 2 * (layout == padded);
        }
        strides[0] = layout == spaced ? 3 : 0;
        distance = layout == interleaved ? 1 : stride;
        size = strides[0] + (layout == interleaved ? stride : batch * stride);
    }

    // Of the element with this number in a dense array.
    int operator()(const Lengths& n, int number, int transform) const
    {
        int at = strides[0] + transform * distance;
        for (int d = n.size(); d--; number /= n[d]) at += number % n[d] * strides[d + 1];
        return at;
    }
};

int product(const Lengths& n)
{
    int p = 1;
    for (int l : n) p *= l;
    return p;
}

// Along one dimension after the other, by definition.
std::vector<Complex> spectrum(std::vector<Complex> x, const Lengths& n)
{
    for (int d = n.size(), inner = 1; d--; inner *= n[d]) {
        const int length = n[d];
        std::vector<Complex> root(length), line(length);
        for (int i = 0; i < length; i++) root[i] = std::polar(1.0L, -2 * std::numbers::pi_v<long double> * i / length);
        for (size_t at = 0; at < x.size(); at++) {
            if (at / inner % length) continue;
            std::vector<int> nonzero;
            for (int i = 0; i < length; i++) if (x[at + i * inner] != Complex(0)) nonzero.push_back(i);
            for (int k = 0; k < length; k++) {
                double re = 0, im = 0;
                for (int i : nonzero) {
                    const Complex a = x[at + i * inner], w = root[unsigned(i * k) % length];
                    re += a.real() * w.real() - a.imag() * w.imag();
                    im += a.real() * w.imag() + a.imag() * w.real();
                }
                line[k] = {re, im};
            }
            for (int i = 0; i < length; i++) x[at + i * inner] = line[i];
        }
    }
    return x;
}

// The number of the element at the opposite frequency: backward transforms are forward ones in reverse.
int opposite(const Lengths& n, int number)
{
    int at = 0;
    for (int d = n.size(), inner = 1; d--; inner *= n[d]) at += (n[d] - number / inner % n[d]) % n[d] * inner;
    return at;
}

struct Case {
    Lengths n;
    int batch = 1;
    Layout in = dense, out = dense;
    int ordering = DFTI_ORDERED;
    int threads = 0;  // that share the transform; 0: none of the backends that do so shall take it
};

// A batch of random arrays and their spectra.
struct Data {
    std::vector<std::vector<Complex>> x, spectrum;
    double largest = 0;

    explicit Data(const Case& c, bool real = false)
    {
        for (int t = 0; t < c.batch; t++) {
            std::vector<Complex> values(product(c.n));
            const int total = values.size(), step = total < 10000 ? 1 : total / 5;  // long lines have five numbers
            for (int i = 0; i < total; i += step)
                values[i] = {rand() % 2000 / 1024.0f - 1, real ? 0 : rand() % 2000 / 1024.0f - 1};
            x.push_back(values);
            spectrum.push_back(::spectrum(values, c.n));
            for (Complex v : spectrum.back()) largest = std::max(largest, std::abs(v));
        }
    }
};

std::string name(const Case& c)
{
    std::string text;
    for (int l : c.n) text += std::to_string(l) + " ";
    return text + "batch " + std::to_string(c.batch) + " layouts " + std::to_string(c.in) + std::to_string(c.out);
}

template <class T>
DFTI_DESCRIPTOR_HANDLE descriptor(const Case& c, int domain, bool in_place, const Placed& in, const Placed& out,
                                  double scale, bool backward)
{
    DFTI_DESCRIPTOR_HANDLE h;
    const int rank = c.n.size(), precision = sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE;
    const auto create_line = sizeof(T) == 8 ? DftiCreateDescriptor_d_1d : DftiCreateDescriptor_s_1d;
    if (rank == 1 && c.threads) EXPECT_EQ(create_line(&h, domain, c.n[0]), 0);  // offered to more backends
    else if (rank == 1) EXPECT_EQ(DftiCreateDescriptor(&h, precision, domain, 1, c.n[0]), 0);
    else EXPECT_EQ(DftiCreateDescriptor(&h, precision, domain, rank, c.n.data()), 0);
    // A thread layer with one thread takes a higher limit all the same, for the way through its functions.
    share((zqr::dft::DftNode*)h, c.threads);
    int wrong = DftiSetValue(h, backward ? DFTI_BACKWARD_SCALE : DFTI_FORWARD_SCALE, scale);
    wrong += DftiSetValue(h, DFTI_PLACEMENT, in_place ? DFTI_INPLACE : DFTI_NOT_INPLACE);
    wrong += DftiSetValue(h, DFTI_THREAD_LIMIT, c.threads ? 11 : backward ? 4 : 0);
    wrong += DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, c.batch);
    wrong += DftiSetValue(h, DFTI_INPUT_STRIDES, in.strides.data()) +
             DftiSetValue(h, DFTI_OUTPUT_STRIDES, out.strides.data());
    wrong += DftiSetValue(h, DFTI_INPUT_DISTANCE, in.distance) + DftiSetValue(h, DFTI_OUTPUT_DISTANCE, out.distance);
    EXPECT_EQ(wrong, 0);
    return h;
}

// Split data are the real parts of all elements, then the imaginary parts.
template <class T> void check_complex(const Case& c, const Data& known, bool in_place, bool split, bool backward)
{
    SCOPED_TRACE(name(c) + (sizeof(T) == 8 ? " double" : " single") + (in_place ? " in place" : "") +
                 (split ? " split" : "") + (backward ? " backward" : " forward"));
    const Placed in(c.n, c.batch, c.in), out = in_place ? in : Placed(c.n, c.batch, c.out);
    const int total = product(c.n), size = std::max(in.size, out.size) + total;  // nothing is written behind the data
    const T untouched = 77, scale = c.threads ? 1 : 0.75;
    std::vector<T> x(2 * size, untouched), y(2 * size, untouched), expected(2 * size, untouched);
    std::vector<T>& result = in_place ? x : y;
    const auto part = [&](int at, int p) { return split ? p * size + at : 2 * at + p; };

    for (int t = 0; t < c.batch; t++) {
        for (int i = 0; i < total; i++) {
            const Complex from = known.x[t][i], to = known.spectrum[t][backward ? opposite(c.n, i) : i];
            x[part(in(c.n, i, t), 0)] = from.real();
            x[part(in(c.n, i, t), 1)] = from.imag();
            expected[part(out(c.n, i, t), 0)] = scale * to.real();
            expected[part(out(c.n, i, t), 1)] = scale * to.imag();
        }
    }
    const std::vector<T> input = x;

    DFTI_DESCRIPTOR_HANDLE h = descriptor<T>(c, DFTI_COMPLEX, in_place, in, out, scale, backward);
    ASSERT_EQ(DftiSetValue(h, DFTI_COMPLEX_STORAGE, split ? DFTI_REAL_REAL : DFTI_COMPLEX_COMPLEX), 0);
    ASSERT_EQ(DftiSetValue(h, DFTI_ORDERING, c.ordering), 0);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    if (c.threads) EXPECT_TRUE(((zqr::dft::DftNode*)h)->backend->detach);  // not the main backend
    void* data[4] = {x.data(), split ? x.data() + size : y.data(), y.data(), y.data() + size};
    const auto compute = backward ? DftiComputeBackward : DftiComputeForward;
    ASSERT_EQ(compute(h, data[0], data[1], data[2], data[3]), 0);
    EXPECT_EQ(DftiFreeDescriptor(&h), 0);

    const double tolerance = known.largest * (sizeof(T) == 8 ? 2e-15 : 1e-6) * std::log2(total + 1);
    int wrong = 0;
    for (int i = 0; i < 2 * size; i++) {
        wrong += expected[i] == untouched ? result[i] != untouched : !(std::abs(result[i] - expected[i]) <= tolerance);
    }
    EXPECT_EQ(wrong, 0);
    if (!in_place) EXPECT_EQ(x, input);
}

// ---- Real data

// Numbers and their places in an array of T.
using Values = std::vector<std::pair<int, double>>;

// The places of a line's packed spectrum: real and imaginary part of frequency k, or -1 where the order has none.
struct Order {
    int format, n;

    int length() const { return format == DFTI_CCS_FORMAT ? n / 2 * 2 + 2 : n; }
    std::pair<int, int> operator()(int k) const
    {
        if (format == DFTI_CCS_FORMAT) return {2 * k, 2 * k + 1};
        if (k == 0) return {0, -1};
        if (2 * k == n) return {format == DFTI_PACK_FORMAT ? n - 1 : 1, -1};
        const int shift = format == DFTI_PERM_FORMAT && n % 2 == 0;
        return {2 * k - 1 + shift, 2 * k + shift};
    }
};

// The spectra of real data: complex, or packed in one or two dimensions.
Values spectra(const Case& c, const Data& known, int format, const Lengths& kept, const Placed& place)
{
    Values v;
    const int n = c.n.back(), half = n / 2 + 1;
    for (int t = 0; t < c.batch; t++) {
        const auto& f = known.spectrum[t];
        if (format == DFTI_CCE_FORMAT) {
            for (int i = 0; i < product(kept); i++) {
                const Complex value = f[i / half * n + i % half];
                v.push_back({2 * place(kept, i, t), value.real()});
                v.push_back({2 * place(kept, i, t) + 1, value.imag()});
            }
            continue;
        }
        const Order row{format, n}, column{format, c.n[0]};
        const auto add = [&](int r, int at, double value) {
            if (at >= 0 && r >= 0) v.push_back({place(kept, r * kept.back() + at, t), value});
        };
        if (c.n.size() == 1 || c.n[0] == 1) {
            for (int k = 0; k < half; k++) add(0, row(k).first, f[k].real()), add(0, row(k).second, f[k].imag());
            continue;
        }
        for (int k = 0; k < half; k++) {
            const bool real = k == 0 || 2 * k == n;
            for (int r = 0; r < (real ? c.n[0] / 2 + 1 : c.n[0]); r++) {
                const Complex value = f[r * n + k];
                if (real)
                    add(column(r).first, row(k).first, value.real()), add(column(r).second, row(k).first, value.imag());
                else add(r, row(k).first, value.real()), add(r, row(k).second, value.imag());
            }
            for (int r = 0; real && r < c.n[0]; r++) add(r, row(k).second, 0);
        }
    }
    return v;
}

// Complex spectra can be asked for in another way: with a packed format, which they have not, and in place with the
// side that is written as the input.
template <class T>
void check_real(const Case& c, const Data& known, bool in_place, int format, bool backward, bool otherwise = false)
{
    SCOPED_TRACE(name(c) + (sizeof(T) == 8 ? " double" : " single") + (in_place ? " in place" : "") + " format " +
                 std::to_string(format) + (backward ? " backward" : " forward"));
    const bool packed = format != DFTI_CCE_FORMAT;
    Lengths kept = c.n;
    kept.back() = packed ? Order{format, c.n.back()}.length() : c.n.back() / 2 + 1;
    if (packed && c.n.size() == 2 && c.n[0] > 1) kept[0] = Order{format, c.n[0]}.length();
    const Placed spectrum(kept, c.batch, backward ? c.in : c.out);
    Placed real(c.n, c.batch, backward ? c.out : c.in);
    if (in_place) {  // complex numbers where the reals are
        real = spectrum;
        if (!packed) {
            for (int& s : real.strides) s *= 2;
            if (c.in != interleaved) real.strides.back() /= 2;
            real.distance *= 2;
        }
    }

    Values reals, frequencies = spectra(c, known, format, kept, spectrum);
    for (int t = 0; t < c.batch; t++) {
        for (int i = 0; i < product(c.n); i++) reals.push_back({real(c.n, i, t), known.x[t][i].real()});
    }
    int size = 0;
    for (const Values* v : {&reals, &frequencies}) {
        for (auto [at, value] : *v) size = std::max(size, at + 1);
    }
    const T untouched = 77;
    // Arrays that threads share have no scales.
    const double norm = backward ? product(c.n) : 1, scale = c.threads && c.n.size() > 1 ? 1 : 0.75 / norm;
    std::vector<T> x(size, untouched), y(size, untouched);
    for (auto [at, value] : backward ? frequencies : reals) x[at] = value;
    const std::vector<T> input = x;

    const bool exchanged = otherwise && in_place;
    const Placed &in = backward != exchanged ? spectrum : real, &out = backward != exchanged ? real : spectrum;
    DFTI_DESCRIPTOR_HANDLE h = descriptor<T>(c, DFTI_REAL, in_place, in, out, scale, backward);
    ASSERT_EQ(DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, packed ? DFTI_COMPLEX_REAL : DFTI_COMPLEX_COMPLEX), 0);
    ASSERT_EQ(DftiSetValue(h, DFTI_PACKED_FORMAT, otherwise ? DFTI_PERM_FORMAT : format), 0);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    if (c.threads) EXPECT_TRUE(((zqr::dft::DftNode*)h)->backend->detach);  // not the main backend
    ASSERT_EQ((backward ? DftiComputeBackward : DftiComputeForward)(h, x.data(), y.data()), 0);
    EXPECT_EQ(DftiFreeDescriptor(&h), 0);

    const double tolerance =
        (backward ? 1 : known.largest) * (sizeof(T) == 8 ? 2e-15 : 1e-6) * std::log2(product(c.n) + 1);
    std::vector<T>& result = in_place ? x : y;
    int wrong = 0;
    for (auto [at, value] : backward ? reals : frequencies) {
        wrong += !(std::abs(result[at] - scale * norm * value) <= tolerance * scale * norm);
        result[at] = untouched;
    }
    EXPECT_EQ(wrong, 0);
    if (in_place) return;
    EXPECT_EQ(x, input);
    EXPECT_EQ(y, std::vector<T>(size, untouched));
}

const Case cases[] = {
    // A line of every kind: tiny, factored, prime, powers of two, long.
    {{1}}, {{2}}, {{3}}, {{4}}, {{8}}, {{16}}, {{17}}, {{32}}, {{60}}, {{64}}, {{89}}, {{97}}, {{1000}}, {{1155}},
    {{2048}}, {{5040}}, {{1}, 3}, {{7}, 1, spaced, spaced}, {{60}, 5}, {{60}, 5, spaced, dense},
    {{60}, 5, dense, spaced}, {{1000}, 3, spaced, spaced}, {{12}, 21, interleaved, interleaved},
    {{12}, 21, interleaved, dense}, {{40}, 9, dense, interleaved},
    {{60}, 128, interleaved, interleaved},  // neighbours a power of two apart
    {{60}, 2201}, {{6}, 11001},             // more than fits into the cache
    // Many short lines and small planes, which go together, and some that are left over
    {{5}, 203, spaced, interleaved}, {{8}, 303, padded, dense}, {{3}, 1001, interleaved, spaced},
    {{3, 4}, 151, padded, dense}, {{2, 3, 2}, 151, dense, padded}, {{7, 1, 2}, 77, turned, spaced},
    {{5, 1}, 351, dense, padded},
    // Planes and more
    {{1, 64}}, {{64, 1}}, {{2, 3}}, {{16, 8}}, {{40, 36}}, {{5, 33}, 3}, {{33, 20}, 2, spaced, spaced},
    {{1, 9}, 3, spaced, interleaved},
    {{20, 33}, 2, spaced, dense}, {{12, 18}, 7, interleaved, interleaved}, {{18, 12}, 7, interleaved, spaced},
    {{18, 12}, 1, dense, turned}, {{9, 17}, 2, turned, dense},
    {{100, 17}}, {{72, 9}, 2},  // long columns, one more than a block
    {{20, 12}, 256, dense, interleaved},  // rows whose numbers lie a large power of two apart
    {{8, 9, 10}}, {{10, 9, 8}, 2, spaced, spaced}, {{4, 6, 5}, 3, interleaved, interleaved},
    {{4, 6, 5}, 2, dense, turned}, {{3, 4, 5, 6}, 2, spaced, dense}, {{2, 3, 1, 4, 2, 3, 2}, 2, dense, spaced},
    // Spectra in any order are in natural order when they are short.
    {{96}, 1, dense, dense, DFTI_BACKWARD_SCRAMBLED}, {{12, 10}, 1, dense, dense, DFTI_BACKWARD_SCRAMBLED},
};

TEST(Transforms, Complex)
{
    for (const Case& c : cases) {
        const Data known(c);
        for (bool in_place : {false, true}) {
            if (in_place && c.in != c.out) continue;
            for (bool backward : {false, true}) {
                for (bool split : {false, true}) {
                    check_complex<double>(c, known, in_place, split, backward);
                    check_complex<float>(c, known, in_place, split, backward);
                }
            }
        }
    }
}

TEST(Transforms, Real)
{
    for (const Case& c : cases) {
        if (c.ordering != DFTI_ORDERED) continue;
        const Data known(c, true);
        for (int format : {DFTI_CCE_FORMAT, DFTI_CCS_FORMAT, DFTI_PACK_FORMAT, DFTI_PERM_FORMAT}) {
            if (format != DFTI_CCE_FORMAT && c.n.size() > 2) continue;
            for (bool in_place : {false, true}) {
                if (in_place && c.in != c.out) continue;
                // Complex numbers have no room between the reals of several dimensions.
                if (in_place && format == DFTI_CCE_FORMAT && c.in == interleaved && c.n.size() > 1) continue;
                for (bool backward : {false, true}) {
                    check_real<double>(c, known, in_place, format, backward);
                    check_real<float>(c, known, in_place, format, backward);
                    if (format == DFTI_CCE_FORMAT) check_real<double>(c, known, in_place, format, backward, true);
                }
            }
        }
    }
}

// The reals of a line are shorter than its spectrum: the number behind them becomes 0. Short powers of two scale it.
template <class T> void check_rest(int n, int lines)
{
    DFTI_DESCRIPTOR_HANDLE h;
    ASSERT_EQ(DftiCreateDescriptor(&h, sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE, DFTI_REAL, 1, n), 0);
    DftiSetValue(h, DFTI_BACKWARD_SCALE, 0.5);
    DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, lines);
    DftiSetValue(h, DFTI_INPUT_DISTANCE, n + 2);
    DftiSetValue(h, DFTI_OUTPUT_DISTANCE, n + 2);
    ASSERT_EQ(DftiCommitDescriptor(h), 0);
    std::vector<T> x(lines * (n + 2), 1);
    EXPECT_EQ(DftiComputeBackward(h, x.data()), 0);
    for (int at = n; at < lines * (n + 2); at += n + 2) EXPECT_EQ(x[at], (n & (n - 1)) ? 0 : 0.5) << n << ' ' << at;
    DftiFreeDescriptor(&h);
}
TEST(Transforms, NothingIsLeftOfSpectra)
{
    for (int n : {6, 7, 8, 10, 24, 62, 64, 100})
        for (int lines : {1, 7}) check_rest<double>(n, lines), check_rest<float>(n, lines);
}

// Results may be finite where the sum before the scale isn't, or twice the scale.
TEST(Transforms, LargeSumsAndScales)
{
    const auto check = [](int domain, int n, float number, float scale) {
        const bool real = domain == DFTI_REAL;
        const Case c{{n}, 4};
        const Placed spectra({real ? n / 2 + 1 : n}, c.batch, dense), results(c.n, c.batch, dense);
        DFTI_DESCRIPTOR_HANDLE h = descriptor<float>(c, domain, false, spectra, results, scale, true);
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
        ASSERT_EQ(DftiCommitDescriptor(h), 0);
        std::vector<std::complex<float>> x(spectra.size, number);
        std::vector<float> y(results.size * (real ? 1 : 2));
        ASSERT_EQ(DftiComputeBackward(h, x.data(), y.data()), 0);
        const float sum = double(n) * number * scale;
        for (int t = 0; t < c.batch; t++) EXPECT_FLOAT_EQ(y[t * y.size() / c.batch], sum) << domain << ": " << n;
        DftiFreeDescriptor(&h);
    };
    for (int n : {4, 6, 8, 15, 16, 32}) check(DFTI_REAL, n, 3e38f, 1.0f / n), check(DFTI_REAL, n, 1e-30f, 3e38f);
    for (int n : {2, 4, 14, 16}) check(DFTI_COMPLEX, n, 3e38f, 1.0f / n);
}

// Planes that are interleaved say nothing by their distance: the steps of their rows tell reals and spectra apart.
TEST(Transforms, InterleavedPlanesThereAndBack)
{
    const int n[] = {3, 5}, batch = 2, kept = 3;
    const int reals[] = {0, 2 * kept * batch, batch}, spectra[] = {0, kept * batch, batch};
    for (bool exchanged : {false, true}) {
        DFTI_DESCRIPTOR_HANDLE h;
        ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 2, n), 0);
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
        DftiSetValue(h, DFTI_INPUT_STRIDES, exchanged ? spectra : reals);
        DftiSetValue(h, DFTI_OUTPUT_STRIDES, exchanged ? reals : spectra);
        for (int distance : {DFTI_INPUT_DISTANCE, DFTI_OUTPUT_DISTANCE}) DftiSetValue(h, distance, 1);
        DftiSetValue(h, DFTI_NUMBER_OF_TRANSFORMS, batch);
        ASSERT_EQ(DftiCommitDescriptor(h), 0);
        std::vector<double> x(4 * n[0] * reals[1]);
        const auto each = [&](auto f) {
            for (int j = 0; j < n[0]; j++) for (int i = 0; i < n[1] * batch; i++) f(x[j * reals[1] + i], 10 * j + i);
        };
        each([](double& v, int number) { v = number; });
        ASSERT_EQ(DftiComputeForward(h, x.data()), 0);
        ASSERT_EQ(DftiComputeBackward(h, x.data()), 0);
        each([&](double v, int number) { EXPECT_NEAR(v, n[0] * n[1] * number, 1e-11) << exchanged; });
        DftiFreeDescriptor(&h);
    }
}

// By several threads, with uneven shares of planes, rows and columns, and more threads than planes or rows.
TEST(Transforms, Shared)
{
    const Case shared[] = {
        {{10, 9, 12}, 1, dense, padded}, {{17, 10, 18}, 1, padded, padded}, {{9, 33, 10}},  // cubes
        {{50, 44}, 1, dense, padded}, {{17, 130}},                                          // planes
        {{40}, 9, spaced, dense}, {{9, 7}, 3, spaced, spaced},                              // data in two arrays
        {{16384}}, {{3 * 5462}}, {{20000}}, {{2 * 8209}},                                   // real lines
    };
    for (Case c : shared) {
        const bool line = c.n.size() == 1, split = line ? c.batch > 1 : c.n.size() == 2;
        const Data known(c), reals(c, true);
        for (int threads : {1, 2, 3, 7, 11}) {
            if (threads == 11 && c.n.size() < 3) continue;
            c.threads = threads;
            for (bool in_place : {false, true}) {
                if (in_place && c.in != c.out) continue;
                for (bool backward : {false, true}) {
                    const bool both = threads == 3;  // precisions
                    if (split || c.n.size() == 3) {
                        check_complex<double>(c, known, in_place, split, backward);
                        if (both) check_complex<float>(c, known, in_place, split, backward);
                    }
                    if (c.in == spaced) continue;
                    const int format = line && in_place ? DFTI_PERM_FORMAT : DFTI_CCE_FORMAT;
                    check_real<double>(c, reals, in_place, format, backward);
                    if (both) check_real<float>(c, reals, in_place, line ? DFTI_CCS_FORMAT : DFTI_CCE_FORMAT, backward);
                }
            }
        }
    }
}

} // namespace
