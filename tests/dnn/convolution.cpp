#include "layer.h"
#include "threads.h"
#include <cmath>

namespace {

struct Geometry {
    const char* what;
    unsigned in[2], out[2], window[2], steps[2];
    int offsets[4];
    unsigned inputs, outputs, groups, images;  // the channels are those of a group
};

const Geometry geometries[] = {
    {"one tap", {4, 3}, {4, 3}, {1, 1}, {1, 1}, {0, 0, 0, 0}, 3, 2, 1, 2},
    {"one tap, in steps from the padding", {3, 5}, {3, 3}, {1, 1}, {2, 2}, {-1, 0, -1, 0}, 2, 2, 1, 1},
    {"one tap, shifted", {4, 4}, {4, 4}, {1, 1}, {1, 1}, {-1, 1, 1, -1}, 1, 2, 1, 1},
    {"padded", {5, 4}, {5, 4}, {3, 3}, {1, 1}, {-1, -1, -1, -1}, 2, 3, 1, 3},
    {"more padding than image", {2, 3}, {6, 5}, {5, 3}, {1, 1}, {-4, -2, -4, -2}, 1, 2, 1, 1},
    {"steps", {9, 8}, {4, 3}, {3, 4}, {2, 3}, {0, -1, 0, -1}, 2, 1, 1, 2},
    {"steps beyond the window", {8, 7}, {3, 2}, {2, 1}, {3, 4}, {0, 1, 0, 1}, 2, 2, 1, 1},
    {"a step beyond all images", {5, 4}, {1, 1}, {3, 2}, {INT_MAX, INT_MAX}, {-2, 0, 0, 0}, 1, 2, 1, 1},
    {"cropped", {9, 7}, {5, 4}, {3, 2}, {1, 1}, {1, 2, 1, 0}, 1, 1, 1, 1},
    {"groups", {5, 5}, {3, 5}, {3, 1}, {1, 1}, {0, 0, 0, 0}, 2, 3, 4, 2},
    {"a channel for each group", {6, 6}, {6, 6}, {3, 3}, {1, 1}, {-1, -1, -1, -1}, 1, 1, 5, 5},
    {"a channel for each group, in steps", {11, 9}, {6, 3}, {3, 4}, {2, 3}, {-1, -2, -1, -1}, 1, 1, 3, 2},
    {"a channel for each group, steps beyond the window", {8, 7}, {3, 2}, {2, 1}, {3, 4}, {0, 1, 0, 1}, 1, 1, 2, 1},
    {"a channel for each group, a step beyond all images", {5, 4}, {1, 1}, {3, 2}, {INT_MAX, INT_MAX}, {-2, 0, 0, 0},
     1, 1, 2, 1},
    {"two outputs for each group, in steps", {5, 9}, {3, 5}, {5, 5}, {2, 2}, {-2, -2, -2, -2}, 3, 2, 2, 2},
    {"one pixel wide", {1, 9}, {1, 5}, {1, 3}, {1, 2}, {0, -1, 0, -1}, 2, 3, 1, 2},
    {"small images", {2, 2}, {2, 2}, {1, 1}, {1, 1}, {0, 0, 0, 0}, 64, 65, 1, 9},
    {"whole images in groups", {3, 2}, {1, 1}, {3, 2}, {1, 1}, {0, 0, 0, 0}, 2, 3, 2, 5},
    {"no tap", {4, 3}, {5, 1}, {0, 3}, {1, 1}, {0, 0, 0, 0}, 2, 1, 1, 1},
    {"no output", {2, 4}, {0, 2}, {3, 3}, {1, 1}, {0, 0, 0, 0}, 2, 1, 1, 1},
    {"no point", {0, 3}, {0, 3}, {1, 3}, {1, 1}, {0, -1, 0, -1}, 1, 1, 2, 1},
    {"no image", {5, 5}, {3, 3}, {3, 3}, {1, 1}, {0, 0, 0, 0}, 2, 2, 1, 0},
    {"no channel, and huge sides", {131072, 131072}, {2, 2}, {65536, 65536}, {65536, 65536}, {0, 0, 0, 0}, 0, 0, 1, 0},
    {"strips", {1500, 4}, {1500, 4}, {3, 3}, {1, 1}, {-1, -1, -1, -1}, 12, 1, 1, 1},
    {"strips of one row", {5000, 2}, {5000, 2}, {3, 3}, {1, 1}, {-1, -1, -1, -1}, 12, 1, 1, 1},
    {"strips of one channel", {5000, 5}, {5000, 5}, {3, 3}, {1, 1}, {-1, -1, -1, -1}, 1, 1, 1, 1},
};

template <class T> std::vector<T> small_integers(unsigned n)
{
    std::vector<T> x(n);
    for (T& v : x) v = rand() % 7 - 3;
    return x;
}

template <class T> double dot(const std::vector<T>& a, const std::vector<T>& b)
{
    double sum = 0;
    for (size_t i = 0; i < a.size(); i++) sum += double(a[i]) * b[i];
    return sum;
}

template <class T>
std::vector<T> expected(const Geometry& g, const std::vector<T>& x, const std::vector<T>& w, const std::vector<T>& b)
{
    std::vector<T> y;
    for (unsigned n = 0; n < g.images; n++) for (unsigned c = 0; c < g.groups * g.outputs; c++)
    for (unsigned i = 0; i < g.out[1]; i++) for (unsigned j = 0; j < g.out[0]; j++) {
        T sum = b[c];
        for (unsigned d = 0; d < g.inputs; d++)
        for (unsigned k = 0; k < g.window[1]; k++) for (unsigned l = 0; l < g.window[0]; l++) {
            const int row = i * g.steps[1] + k + g.offsets[1], column = j * g.steps[0] + l + g.offsets[0];
            if (row < 0 || row >= int(g.in[1]) || column < 0 || column >= int(g.in[0])) continue;
            const unsigned channel = (n * g.groups + c / g.outputs) * g.inputs + d;
            sum += x[(channel * g.in[1] + row) * g.in[0] + column] *
                   w[((c * g.inputs + d) * g.window[1] + k) * g.window[0] + l];
        }
        y.push_back(sum);
    }
    return y;
}

template <class T> struct Convolution : testing::Test {};
TYPED_TEST_SUITE(Convolution, Precisions);

// All sums are exact here, so that the gradients can be held against the layer: they are transposes of the same map.
TYPED_TEST(Convolution, DirectionsAgree)
{
    using T = TypeParam;
    for (const Geometry& g : geometries) for (unsigned variant : {1, 8, 12}) {
        const unsigned threads = variant % 10;
        const bool little_memory = variant > 10;
        SCOPED_TRACE(testing::Message() << g.what << ", threads: " << threads << (little_memory ? ", no memory" : ""));
        team::size = threads;
        const unsigned in[] = {g.in[0], g.in[1], g.groups * g.inputs, g.images};
        const unsigned out[] = {g.out[0], g.out[1], g.groups * g.outputs, g.images};
        const unsigned filter[] = {g.window[0], g.window[1], g.inputs, g.outputs, g.groups};
        const auto layer = [&](auto create) {
            const auto with_memory = [=](auto... a) {
                memory::left = little_memory ? 1 : INT_MAX;  // for the primitive alone
                const int status = create(a...);
                memory::left = INT_MAX;
                return status;
            };
            return Layer<T>(with_memory, DNN_CONVOLUTION, g.groups, 4u, in, out, filter, g.steps, g.offsets,
                            DNN_ALL_OFFSETS);
        };
        Layer<T> forward = layer(DNN(GroupsConvolutionCreateForwardBias));
        Layer<T> to_data = layer(DNN(GroupsConvolutionCreateBackwardData));
        Layer<T> to_filter = layer(DNN(GroupsConvolutionCreateBackwardFilter));
        Layer<T> to_bias(DNN(GroupsConvolutionCreateBackwardBias), DNN_CONVOLUTION, g.groups, 4u, out);

        const auto x = small_integers<T>(forward.count(DNN_SRC)), w = small_integers<T>(forward.count(DNN_FILTER));
        const auto b = small_integers<T>(out[2]), dy = small_integers<T>(forward.count(DNN_DST));
        forward.set(DNN_SRC, x), forward.set(DNN_FILTER, w), forward.set(DNN_BIAS, b);
        to_data.set(DNN_DIFF_DST, dy), to_data.set(DNN_FILTER, w), to_data.set(DNN_DIFF_SRC, x);
        to_filter.set(DNN_SRC, x), to_filter.set(DNN_DIFF_DST, dy);
        to_bias.set(DNN_DIFF_DST, dy);

        const auto y = forward.run(DNN_DST);
        EXPECT_EQ(y, expected(g, x, w, b));
        const double from_bias = dot(b, to_bias.run(DNN_DIFF_BIAS));
        EXPECT_EQ(dot(x, to_data.run(DNN_DIFF_SRC)) + from_bias, dot(dy, y));
        EXPECT_EQ(dot(w, to_filter.run(DNN_DIFF_FILTER)) + from_bias, dot(dy, y));
    }
}

// A window as large as the image makes the same of it.
TYPED_TEST(Convolution, InnerProductIsOneToo)
{
    using T = TypeParam;
    const unsigned image[] = {4, 3, 2, 5}, out[] = {1, 1, 7, 5}, filter[] = {4, 3, 2, 7}, one[] = {1, 1};
    const int none[] = {0, 0};
    const auto compare = [&](Layer<T>&& product, auto create, unsigned result) {
        Layer<T> convolution(create, DNN_CONVOLUTION, 4u, image, out, filter, one, none, DNN_LEADING_OFFSETS);
        for (unsigned slot = 0; slot < 8; slot++) {
            if (slot == result || !(product.p->needs >> slot & 1)) continue;
            const auto x = small_integers<T>(product.count(slot));
            product.set(slot, x), convolution.set(slot, x);
        }
        EXPECT_EQ(product.run(result), convolution.run(result));
    };
    compare({DNN(InnerProductCreateForward), 4u, image, 7u}, DNN(ConvolutionCreateForward), DNN_DST);
    compare({DNN(InnerProductCreateForwardBias), 4u, image, 7u}, DNN(ConvolutionCreateForwardBias), DNN_DST);
    compare({DNN(InnerProductCreateBackwardData), 4u, image, 7u}, DNN(ConvolutionCreateBackwardData), DNN_DIFF_SRC);
    compare({DNN(InnerProductCreateBackwardFilter), 4u, image, 7u}, DNN(ConvolutionCreateBackwardFilter),
            DNN_DIFF_FILTER);

    Layer<T> to_bias(DNN(InnerProductCreateBackwardBias), 2u, out + 2);
    to_bias.set(DNN_DIFF_DST, std::vector<T>(35, 2));
    EXPECT_EQ(to_bias.run(DNN_DIFF_BIAS), std::vector<T>(7, 10));

    // Images without a point give zeros.
    const unsigned empty[] = {0, 5};
    Layer<T> nothing(DNN(InnerProductCreateForward), 2u, empty, 7u);
    nothing.resources[DNN_SRC] = nothing.resources[DNN_FILTER] = &nothing;
    nothing.set(DNN_DST, std::vector<T>(35, 9));
    EXPECT_EQ(nothing.run(DNN_DST), std::vector<T>(35));
}

// What an infinite number has no part in stays finite.
TYPED_TEST(Convolution, InfiniteNumbersStayWhereTheyAre)
{
    using T = TypeParam;
    const unsigned image[] = {5, 5, 1, 1}, out[] = {3, 3, 1, 1}, filter[] = {3, 3, 1, 1}, one[] = {1, 1};
    const int none[] = {0, 0};
    const auto finite = [&](auto create, unsigned factors, unsigned result) {
        Layer<T> layer(create, DNN_CONVOLUTION, 4u, image, out, filter, one, none, DNN_LEADING_OFFSETS);
        std::vector<T> x(layer.count(factors), 1);
        x[4] = INFINITY;  // the last of its row, or the centre of the filter
        layer.set(factors, x), layer.set(DNN_DIFF_DST, std::vector<T>(9, 1));
        const auto gradient = layer.run(result);
        return std::count_if(gradient.begin(), gradient.end(), [](T v) { return std::isfinite(v); });
    };
    EXPECT_EQ(finite(DNN(ConvolutionCreateBackwardFilter), DNN_SRC, DNN_DIFF_FILTER), 8);
    EXPECT_EQ(finite(DNN(ConvolutionCreateBackwardData), DNN_FILTER, DNN_DIFF_SRC), 16);
}

// Equal numbers show best what a sum of many loses: their errors add up, too.
TEST(SinglePrecision, LargeSumsKeepTheirDigits)
{
    using T = float;
    const unsigned picture[] = {1000, 1000, 1, 1}, small_ones[] = {5, 5, 1, 40000}, batch[] = {1, 200000};
    const unsigned one[] = {1, 1, 1, 1}, three[] = {3, 3, 1, 1};
    const int none[] = {0, 0}, padding[] = {-1, -1};
    const auto error = [](Layer<T>&& layer, unsigned result, unsigned terms) {
        layer.set(result == DNN_DST ? DNN_SRC : DNN_DIFF_DST, std::vector<T>(terms, 0.1f));
        const unsigned factors = result == DNN_DIFF_FILTER ? DNN_SRC : DNN_FILTER;
        if (result != DNN_DIFF_BIAS) layer.set(factors, std::vector<T>(terms, 1));
        const auto sums = layer.run(result);
        return std::abs(sums[sums.size() / 2] / (terms * double(0.1f)) - 1);
    };
    const auto to_filter = [&](const unsigned* images, const unsigned* filter, const int* offsets) {
        return error({DNN(ConvolutionCreateBackwardFilter), DNN_CONVOLUTION, 4u, images, images, filter, one, offsets,
                      DNN_LEADING_OFFSETS}, DNN_DIFF_FILTER, 1000000);
    };
    EXPECT_LT(error({DNN(ConvolutionCreateBackwardBias), DNN_CONVOLUTION, 4u, picture}, DNN_DIFF_BIAS, 1000000), 1e-6);
    EXPECT_LT(error({DNN(InnerProductCreateBackwardBias), 2u, batch}, DNN_DIFF_BIAS, 200000), 3e-6);
    EXPECT_LT(error({DNN(InnerProductCreateBackwardFilter), 2u, batch, 1u}, DNN_DIFF_FILTER, 200000), 1e-4);
    EXPECT_LT(error({DNN(InnerProductCreateBackwardData), 2u, one, 200000u}, DNN_DIFF_SRC, 200000), 1e-4);
    EXPECT_LT(error({DNN(InnerProductCreateForward), 4u, picture, 1u}, DNN_DST, 1000000), 1e-4);
    EXPECT_LT(to_filter(picture, one, none), 1e-4);
    EXPECT_LT(to_filter(picture, three, padding), 1e-6);
    EXPECT_LT(to_filter(small_ones, three, padding), 1e-6);
}

} // namespace
