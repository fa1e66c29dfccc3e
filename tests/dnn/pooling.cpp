/*
 * Checks pooling and its gradient against plain loops. The geometries of a table run with maximum,
 * minimum and both averages: the test builds a forward and a backward layer, walks the windows
 * with for_window to work out the expected values and gradients, and compares. Backward reads the
 * workspace of the forward layer, so the forward run comes first. Two further tests average large
 * pictures in float and give the backward layer a workspace with places outside the picture.
 */
#include "layer.h"
#include "threads.h"

namespace {

// `in` holds the sides of the picture, then channels and images, while `window`, `steps` and `out`
// hold the sides alone: one for a line, three for a volume.
struct Geometry {
    const char* what;
    Sizes in, strides, window, steps;  // strides of the source; none: dense
    std::vector<int> offsets;          // leading ones, or leading and trailing ones
    Sizes out;
};

// `out` must agree with the other columns. In the second case windows 2 wide start at columns 0, 2
// and 4 of 5, the last one half outside, which gives 3.
const Geometry geometries[] = {
    {"halves", {8, 6, 3, 2}, {}, {2, 2}, {2, 2}, {0, 0}, {4, 3}},
    {"overhanging the far end", {5, 7, 2, 2}, {}, {2, 3}, {2, 3}, {0, 0}, {3, 3}},
    {"overlapping, padded", {30, 4, 2, 1}, {}, {3, 3}, {1, 1}, {-1, -1}, {30, 4}},
    {"wide steps", {41, 9, 1, 2}, {}, {4, 2}, {3, 4}, {-2, 0}, {15, 3}},
    {"one window", {3, 4, 2, 1}, {}, {3, 4}, {1, 1}, {0, 0}, {1, 1}},
    {"a window in the padding", {3, 3, 1, 1}, {}, {2, 2}, {1, 1}, {-2, 0, 0, 0}, {4, 2}},
    {"a window far outside", {10, 1, 1, 1}, {}, {1, 1}, {INT_MAX - 4, 1}, {4 - INT_MAX, 0, 6, 0}, {2, 1}},
    {"small planes", {5, 3, 71, 2}, {}, {2, 2}, {2, 1}, {0, 0}, {3, 2}},
    {"whole planes", {16, 8, 5, 2}, {}, {16, 8}, {1, 1}, {0, 0}, {1, 1}},
    {"channels fastest", {6, 5, 7, 2}, {7, 42, 1, 210}, {3, 2}, {2, 1}, {-1, 0}, {4, 4}},
    {"many channels fastest", {4, 3, 9, 2}, {9, 36, 1, 108}, {2, 2}, {2, 1}, {0, 0}, {2, 2}},
    {"pixels whole kilobytes apart", {7, 5, 512, 1}, {512, 3584, 1, 17920}, {3, 2}, {2, 1}, {-1, 0}, {4, 4}},
    {"a line", {5, 2, 3}, {}, {3}, {1}, {0}, {3}},
    {"volumes", {4, 5, 5, 2, 1}, {}, {2, 3, 2}, {2, 1, 3}, {0, -1, 0}, {2, 5, 2}},
    {"long rows", {600, 1, 1, 1}, {}, {3, 1}, {1, 1}, {-1, 0}, {600, 1}},
};

template <class T> struct Pooling : testing::Test {};
TYPED_TEST_SUITE(Pooling, Precisions);

// Calls f(place in the plane) for the elements of a window, the first dimension fastest.
template <class F> void for_window(const Geometry& g, const DnnLayout& in, unsigned output, F f)
{
    const unsigned k = g.window.size();
    unsigned cells = 1, first[3], step[3];
    for (unsigned d = 0; d < k; output /= g.out[d], cells *= g.window[d++]) {
        // Starts may be negative and then wrap as unsigned. The window far outside steps by
        // INT_MAX - 4 from 4 - INT_MAX, so its second output starts at exactly 0.
        first[d] = output % g.out[d] * g.steps[d] + g.offsets[d], step[d] = cells;
    }
    for (unsigned c = 0; c < cells; c++) {
        unsigned place = 0;
        bool inside = true;
        for (unsigned d = 0; d < k; d++) {
            // A place before the picture becomes a huge unsigned number, so one comparison covers
            // both ends, and -1 + 1 wraps back to 0.
            const unsigned at = first[d] + c / step[d] % g.window[d];
            inside &= at < in.sizes[d], place += at * in.strides[d];
        }
        if (inside) f(place);
    }
}

TYPED_TEST(Pooling, BothWays)
{
    using T = TypeParam;
    for (const Geometry& g : geometries)
    for (unsigned algorithm = DNN_MAXIMUM; algorithm <= DNN_AVERAGE_WINDOW; algorithm++) {
        SCOPED_TRACE(testing::Message() << g.what << ", algorithm " << algorithm);
        const Layout<T> source(g.in, g.strides);
        const unsigned k = g.window.size(), border = g.offsets.size() > k ? DNN_ALL_OFFSETS : DNN_LEADING_OFFSETS;
        const auto layer = [&](auto create) {
            return Layer<T>(create, algorithm, source.p, g.window.data(), g.steps.data(), g.offsets.data(), border);
        };
        Layer<T> forward = layer(DNN(PoolingCreateForward)), backward = layer(DNN(PoolingCreateBackward));
        Sizes out = g.out;
        out.insert(out.end(), g.in.end() - 2, g.in.end());
        EXPECT_EQ(DNN(LayoutCompare)(forward.layout(DNN_DST).p, Layout<T>(out).p), 1u);

        std::vector<T> x(forward.count(DNN_SRC)), dy(forward.count(DNN_DST)), y, dx(x.size()), volume(1);
        for (T& v : x) v = rand() % 40 - 20;
        for (T& v : dy) v = rand() % 9 * 64;
        forward.set(DNN_SRC, x), backward.set(DNN_DIFF_DST, dy);
        backward.resources[DNN_WORKSPACE] = forward.at(DNN_WORKSPACE);

        unsigned outputs = 1, window = 1;
        for (unsigned d = 0; d < k; d++) outputs *= g.out[d], window *= g.window[d];
        for (unsigned i = 0; i < dy.size(); i++) {
            const unsigned plane = i / outputs, channels = g.in[k];
            // Planes count channels first: with 3 channels, plane 4 is channel 1 of image 1.
            const unsigned at = plane % channels * source.p->strides[k] + plane / channels * source.p->strides[k + 1];
            unsigned inside = 0, chosen = 0;
            for_window(g, *source.p, i % outputs, [&](unsigned place) {
                const T sign = algorithm == DNN_MAXIMUM ? 1 : -1;
                // The first element inside is taken whatever its value, later ones only if
                // strictly better, so among equals the first place gets the gradient.
                if (!inside++ || sign * x[at + place] > sign * x[at + chosen]) chosen = place;
            });
            if (algorithm <= DNN_MINIMUM) {
                // A window with no element inside yields 0 and passes no gradient back.
                y.push_back(inside ? x[at + chosen] : 0);
                if (inside) dx[at + chosen] += dy[i];
                continue;
            }
            // The count inside is 0 for a window wholly in the padding, but then the loop below
            // has nothing to divide and the average stays 0.
            const T n = algorithm == DNN_AVERAGE_INSIDE ? inside : window;
            y.push_back(0);
            for_window(g, *source.p, i % outputs, [&](unsigned place) {
                y.back() += x[at + place] / n, dx[at + place] += dy[i] / n;
            });
        }
        const auto expect_near = [&](const std::vector<T>& a, const std::vector<T>& b) {
            // Volumes are divided by one side after the other.
            if (k == 2 || algorithm <= DNN_MINIMUM) EXPECT_EQ(a, b);
            else for (size_t i = 0; i < a.size(); i++) EXPECT_NEAR(a[i], b[i], 1e-4);
        };
        expect_near(forward.run(DNN_DST), y);
        expect_near(backward.run(DNN_DIFF_SRC), dx);
    }
}

// Sums of whole pictures must keep their digits.
TEST(LargeWindows, AreAveraged)
{
    using T = float;
    // A million values of 1000.1 add up to 1e9, where floats are 64 apart: near the end of a plain
    // float sum, each addition would count as 1024.
    const struct { Sizes sizes, window; } cases[] = {
        {{1000, 1000, 1, 1}, {1000, 1000}}, {{224, 224, 5, 1}, {224, 224}}, {{100, 60, 1, 1}, {60, 59}}};
    for (const auto& c : cases) {
        const unsigned steps[] = {1, 1};
        const int none[] = {0, 0};
        const Layout<T> source(c.sizes);
        const unsigned* const window = c.window.data();
        Layer<T> forward(DNN(PoolingCreateForward), DNN_AVERAGE_INSIDE, source.p, window, steps, none, 0u);
        forward.at(DNN_WORKSPACE);
        forward.set(DNN_SRC, std::vector<T>(forward.count(DNN_SRC), 1000.1));
        for (T mean : forward.run(DNN_DST)) EXPECT_NEAR(mean, 1000.1, 0.01);
    }
}

// A workspace that no forward run has filled must not lead outside the gradient.
TYPED_TEST(Pooling, ForeignWorkspace)
{
    using T = TypeParam;
    const unsigned two[] = {2, 2};
    const int none[] = {0, 0};
    const Layout<T> source({4, 4, 1, 1});
    Layer<T> backward(DNN(PoolingCreateBackward), DNN_MAXIMUM, source.p, two, two, none, DNN_LEADING_OFFSETS);
    backward.set(DNN_DIFF_DST, {1, 2, 3, 4});
    // The plane has places 0 to 15, so three of these four must be ignored. The third output still
    // gives its 3 to place 15, though its own window covers 8, 9, 12 and 13.
    const int places[] = {16, -1, 15, 1 << 30};
    std::copy(places, places + 4, (int*)backward.at(DNN_WORKSPACE));
    std::vector<T> expected(16);
    expected[15] = 3;
    EXPECT_EQ(backward.run(DNN_DIFF_SRC), expected);
}

} // namespace
