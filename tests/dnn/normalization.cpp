// Normalizations against their formulas, and their gradients against difference quotients.
#include "layer.h"
#include "threads.h"
#include <cmath>

namespace {

template <class T> std::vector<T> random_numbers(unsigned n)
{
    std::vector<T> x(n);
    for (T& v : x) v = rand() % 2001 / T(1000) - 1;
    return x;
}

// `gradient` holds the derivatives of the sum of dy times f(x).
using Numbers = std::vector<double>;
// Nudges one element of x at a time both ways and compares the central difference of the weighted
// sum with the derivative given. x comes by value because it is changed in place.
template <class F> void expect_gradient(const Numbers& gradient, Numbers x, const Numbers& dy, const F& f)
{
    constexpr double h = 1e-5;
    team::size = 1;  // which is quicker for so little
    for (size_t i = 0; i < x.size(); i++) {
        double quotient = 0;
        for (double step : {h, -h}) {
            x[i] += step;
            const auto y = f(x);
            // Dividing by the signed step subtracts the second pass from the first: dy * (f(x + h)
            // - f(x - h)) / 2h.
            for (size_t k = 0; k < y.size(); k++) quotient += dy[k] * y[k] / (2 * step);
            x[i] -= step;
        }
        EXPECT_NEAR(gradient[i], quotient, 1e-7) << i;
    }
}

template <class T> struct Normalization : testing::Test {};
TYPED_TEST_SUITE(Normalization, Precisions);

// ---- Over the images of a batch

constexpr unsigned w = 5, h = 3, channels = 5, images = 2;
// Strides count elements: with channels fastest, the next column is 5 away, the next row 25, the
// next channel 1 and the next image 75.
const Sizes sizes{w, h, channels, images}, channels_fastest{channels, channels * w, 1, channels * w * h};

// Mean or variance of each channel over the pixels of both images, with the sums in double. The
// variance is the mean of the squares less the square of the mean, so it divides by n = 30 and not
// by n - 1.
template <class T> std::vector<T> of_each_channel(const std::vector<T>& x, const DnnLayout& l, bool variance)
{
    std::vector<T> result;
    for (unsigned c = 0; c < channels; c++) {
        double sum[2] = {};
        for (unsigned i = 0; i < w * h * images; i++) {
            // Builds the logical number of element i of channel c, which the layout turns into a
            // place in memory. For i = 17 and c = 2 that is pixel 2 of image 1: 2 + (1 * 5 + 2) *
            // 15 = 107.
            const T v = x[l.offsetLogical(&l, i % (w * h) + (i / (w * h) * channels + c) * w * h)];
            sum[0] += v, sum[1] += v * v;
        }
        const double n = w * h * images, mean = sum[0] / n;
        result.push_back(variance ? sum[1] / n - mean * mean : mean);
    }
    return result;
}

TYPED_TEST(Normalization, OfBatches)
{
    using T = TypeParam;
    const T epsilon = 0.25;
    // With 1 the caller gives mean and variance, with 2 the layer scales and shifts, with 3 it
    // does both. Version 1 counts as scaled here, since 12 is above 1 too.
    for (unsigned flags : {0, 1, 2, 3, 12}) for (const Sizes& strides : {Sizes{}, channels_fastest}) {
        const bool old = flags > 3, given = flags == 1 || flags == 3, scaled = flags > 1;  // 12: version 1
        SCOPED_TRACE(testing::Message() << "flags " << flags << (strides.empty() ? "" : ", channels fastest"));
        const Layout<T> data(sizes, strides);
        const auto layer = [&](auto create_old, auto create) {
            const auto either = [=](DnnPrimitive** p, void* none, const DnnLayout* l, T epsilon) {
                return old ? create_old(p, none, l, epsilon) : create(p, none, l, epsilon, flags);
            };
            return Layer<T>(either, data.p, epsilon);
        };
        Layer<T> forward = layer(DNN(BatchNormalizationCreateForward), DNN(BatchNormalizationCreateForward_v2));
        Layer<T> backward = layer(DNN(BatchNormalizationCreateBackwardData), DNN(BatchNormalizationCreateBackward_v2));
        const auto x = random_numbers<T>(w * h * channels * images), dy = random_numbers<T>(x.size());
        auto mean = of_each_channel(x, *data.p, false), variance = of_each_channel(x, *data.p, true);
        // The zero variance leaves epsilon alone under the root, so channel 1 is divided by
        // sqrt(0.25) = 0.5.
        if (given) mean = {1, 2, 3, 4, 0}, variance = {0.5, 0, 1, 2, 1};
        // Five scales, then five shifts: channel 2 is multiplied by -1 and raised by 3.
        const std::vector<T> scale{2, 1, -1, 0.5, 4, 1, 0, 3, -2, 1};

        if (scaled) forward.set(DNN_FILTER, scale);
        if (old) forward.at(DNN_WORKSPACE);
        else if (given) forward.set(DNN_BIAS, mean), forward.set(DNN_DIFF_BIAS, variance);
        else forward.at(DNN_BIAS), forward.at(DNN_DIFF_BIAS);
        const auto run = [&](const auto& x) {
            forward.set(DNN_SRC, x);
            return forward.run(DNN_DST);
        };
        const auto y = run(x);
        for (unsigned i = 0; i < x.size(); i++) {
            const unsigned at = data.p->offsetLogical(data, i), c = i / (w * h) % channels;
            const T normal = (x[at] - mean[c]) / std::sqrt(variance[c] + epsilon);
            EXPECT_NEAR(y[at], scaled ? normal * scale[c] + scale[channels + c] : normal, 1e-5) << i;
        }
        // Given statistics must come out unchanged, computed ones must match the reference.
        for (unsigned c = 0; !old && c < channels; c++) {
            EXPECT_NEAR(forward.at(DNN_BIAS)[c], mean[c], 1e-6);
            EXPECT_NEAR(forward.at(DNN_DIFF_BIAS)[c], variance[c], 1e-6);
        }

        // Backward works on the very buffers of the forward layer, so it has to run before `run`
        // is called again with a nudged x.
        for (unsigned slot : {DNN_FILTER, DNN_BIAS, DNN_DIFF_BIAS, DNN_WORKSPACE}) {
            backward.resources[slot] = forward.resources[slot];
        }
        backward.set(DNN_SRC, x), backward.set(DNN_DIFF_DST, dy);
        if (scaled && !old) backward.at(DNN_DIFF_FILTER);
        const auto dx = backward.run(DNN_DIFF_SRC);
        std::vector<T> of_scale;
        if (old) {
            Layer<T> last(DNN(BatchNormalizationCreateBackwardScaleShift), data.p, epsilon);
            last.resources[DNN_SRC] = last.resources[DNN_DIFF_DST] = backward.at(DNN_SRC);
            last.resources[DNN_WORKSPACE] = forward.at(DNN_WORKSPACE);
            of_scale = last.run(DNN_DIFF_FILTER);
        } else if (scaled) of_scale = backward.get(DNN_DIFF_FILTER);
        // The step and the tolerance need double: in float, rounding errors divided by 2h = 2e-5
        // would drown the quotient. Unless the statistics are given, nudging x moves mean and
        // variance too, and dx must include that.
        if constexpr (sizeof(T) == 8) {
            expect_gradient(dx, x, dy, run);
            if (scaled) expect_gradient(of_scale, scale, dy, [&](const auto& scale) {
                forward.set(DNN_FILTER, scale);
                return run(x);
            });
        }
    }
}

// Sums of a whole batch must keep their digits.
TEST(LargeBatches, AreNormalized)
{
    using T = float;
    // With 500000 values near 100, a float sum reaches 5e7, where floats are 4 apart, and a sum of
    // squares 5e9, where they are 512 apart. Adding one by one in float would lose the digits
    // checked below.
    const struct { Sizes sizes, strides; } cases[] = {
        {{1000, 500, 1, 1}, {}}, {{500, 400, 3, 1}, {3, 1500, 1, 1}}, {{250, 200, 4, 4}, {4, 1000, 1, 200000}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.sizes[2] << " channels");
        const Layout<T> data(c.sizes, c.strides);
        Layer<T> forward(DNN(BatchNormalizationCreateForward_v2), data.p, T(0), 0u);
        Layer<T> backward(DNN(BatchNormalizationCreateBackward_v2), data.p, T(0), 2u);
        const unsigned channels = c.sizes[2], all = forward.count(DNN_SRC), n = all / channels;
        T *const x = forward.at(DNN_SRC), *const dy = backward.at(DNN_DIFF_DST);
        // Pixels alternate between 99.1 and 101.1, which makes the mean 100.1 and the variance 1;
        // dy alternates between 0.1 and 2.1. Dividing i by `channels` gives the neighbouring
        // channels of a pixel the same value.
        for (unsigned i = 0; i < all; i++) x[i] = 99.1 + i / channels % 2 * 2, dy[i] = 0.1 + i / channels % 2 * 2;
        const auto mean = forward.at(DNN_BIAS), variance = forward.at(DNN_DIFF_BIAS);
        const auto y = forward.run(DNN_DST);
        backward.set(DNN_FILTER, std::vector<T>(2 * channels, 1));
        backward.resources[DNN_SRC] = x, backward.resources[DNN_BIAS] = mean;
        backward.resources[DNN_DIFF_BIAS] = variance;
        backward.at(DNN_DIFF_SRC);
        const auto gradient = backward.run(DNN_DIFF_FILTER);
        for (unsigned k = 0; k < channels; k++) {
            EXPECT_NEAR(mean[k], 100.1, 1e-3);
            EXPECT_NEAR(variance[k], 1, 1e-5);
            EXPECT_NEAR(y[k], -1, 1e-3);
            // The normalized values are -1 and 1, so the gradient of the scale averages (-0.1 +
            // 2.1) / 2 = 1 for a pixel, and that of the shift (0.1 + 2.1) / 2 = 1.1.
            EXPECT_NEAR(gradient[k] / n, 1, 1e-3);
            EXPECT_NEAR(gradient[channels + k] / n, 1.1, 1e-5);
        }
    }
}

// ---- Over neighbouring channels

TYPED_TEST(Normalization, OfResponses)
{
    using T = TypeParam;
    constexpr unsigned b = 16 / sizeof(T);
    // In the blocked case the first size is the b channels of a block and the fourth the number of
    // blocks, hence 3 * b channels.
    const struct { Sizes sizes, strides; unsigned format, channels, size; T beta; } cases[] = {
        {{3, 2, 7, 2}, {}, DNN_SIMPLE, 7, 5, 0.75},
        {{3, 2, 6, 1}, {6, 18, 1, 36}, DNN_SIMPLE, 6, 4, 0.6},
        {{135, 1, 1, 1}, {}, DNN_SIMPLE, 1, 3, 0.75},
        {{1, 1, 36, 1}, {}, DNN_SIMPLE, 36, 40, 0.75},  // a window beyond all channels
        {{b, 3, 2, 3, 1}, {}, DNN_NBX_DATA, 3 * b, 3, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const T alpha = 2, k = 1.5;
        const Layout<T> data(c.sizes, c.strides);
        data.p->format = c.format, data.p->tail.nbx = {};
        Layer<T> forward(DNN(LRNCreateForward), data.p, c.size, alpha, c.beta, k);
        Layer<T> backward(DNN(LRNCreateBackward), data.p, data.p, c.size, alpha, c.beta, k);
        forward.resources[DNN_WORKSPACE] = backward.resources[DNN_WORKSPACE] = &forward;
        const auto x = random_numbers<T>(forward.count(DNN_SRC)), dy = random_numbers<T>(x.size());
        const auto run = [&](const auto& x) {
            forward.set(DNN_SRC, x);
            return forward.run(DNN_DST);
        };
        const auto y = run(x);
        const bool blocks = c.format == DNN_NBX_DATA;
        const unsigned plane = blocks ? c.sizes[1] * c.sizes[2] : c.sizes[0] * c.sizes[1];
        for (unsigned i = 0; i < x.size(); i++) {
            // An even window reaches one further up than down: size 4 around channel 2 runs from 2
            // - 3 / 2 = 1 to 4. The cast keeps the start signed, so that it can fall below 0 and
            // be cut off there.
            const int channel = i / plane % c.channels, first = channel - int(c.size - 1) / 2;
            double sum = 0;
            for (int j = std::max(first, 0); j < std::min<int>(first + c.size, c.channels); j++) {
                const double v = x[data.p->offsetLogical(data, i + (j - channel) * plane)];
                sum += v * v;
            }
            const unsigned at = data.p->offsetLogical(data, i);
            // alpha is divided by the full window size even where the ends cut the window short.
            const double expected = x[at] / std::pow(k + alpha / c.size * sum, c.beta);
            EXPECT_NEAR(y[at], expected, 4 * std::numeric_limits<T>::epsilon());
        }
        backward.set(DNN_SRC, x), backward.set(DNN_DIFF_DST, dy);
        const auto dx = backward.run(DNN_DIFF_SRC);
        if constexpr (sizeof(T) == 8) expect_gradient(dx, x, dy, run);
    }
}

} // namespace
