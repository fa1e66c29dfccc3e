// Rectifiers, sums, scaling, joining and cutting.
#include "layer.h"
#include "threads.h"
#include <cmath>

namespace {

template <class T> struct Elementwise : testing::Test {};
TYPED_TEST_SUITE(Elementwise, Precisions);

// Casting to T happens at the call, so a caller can start below zero, as Rectifier does with -500.
template <class T> std::vector<T> count_from(T first, unsigned n)
{
    std::vector<T> x(n);
    for (T& v : x) v = first++;
    return x;
}

TYPED_TEST(Elementwise, Rectifier)
{
    using T = TypeParam;
    const T nan = NAN;
    // The second list holds strides. Rows of gaps start four places apart but have three elements,
    // so places 3 and 7 belong to none; turned puts element (x, y) at 2x + y.
    const Layout<T> dense({1003}), gaps({3, 2}, {1, 4}), turned({3, 2}, {2, 1});
    Layer<T> flat(DNN(ReLUCreateForward), dense.p, T(0.5)), back(DNN(ReLUCreateBackward), dense.p, dense.p, T(0.5));
    auto x = count_from<T>(-500, 1003), y = x, dx = x;
    // Zero takes the branch of the negative values, so its gradient is halved too, from 8 to 4.
    // Whole numbers and halves of this size are exact in both precisions, so == is enough below.
    for (size_t i = 0; i < x.size(); i++) y[i] = x[i] > 0 ? x[i] : x[i] / 2, dx[i] = x[i] > 0 ? 8 : 4;
    flat.set(DNN_SRC, x), back.set(DNN_SRC, x), back.set(DNN_DIFF_DST, std::vector<T>(1003, 8));
    EXPECT_EQ(flat.run(DNN_DST), y);
    EXPECT_EQ(back.run(DNN_DIFF_SRC), dx);

    // Gaps are left alone. Dense tensors keep a NaN, others lose it.
    Layer<T> rows(DNN(ReLUCreateForward), gaps.p, T(0.5));
    rows.set(DNN_SRC, {-2, 3, nan, 9, 5, -6, 7, 9});
    // The gaps hold 11 here but 9 in the source, so a gap that was copied over would show.
    rows.at(DNN_DST)[3] = rows.at(DNN_DST)[7] = 11;
    EXPECT_EQ(rows.run(DNN_DST), (std::vector<T>{-1, 3, 0, 11, 5, -3, 7, 11}));
    // NaN is unequal to itself, so this element is tested alone and not by comparing vectors.
    flat.at(DNN_SRC)[7] = nan;
    EXPECT_TRUE(std::isnan(flat.run(DNN_DST)[7]));

    // The first layout is that of the gradients, the second that of the source. Element (1, 1) is
    // -6 at place 5 of the source; its gradient 8 lies at place 2 * 1 + 1 = 3, where the result
    // must be 4.
    Layer<T> mixed(DNN(ReLUCreateBackward), turned.p, gaps.p, T(0.5));
    mixed.set(DNN_SRC, {-2, 3, 0, 9, 5, -6, 7, 9});
    mixed.set(DNN_DIFF_DST, {2, 4, 6, 8, 10, 12});
    EXPECT_EQ(mixed.run(DNN_DIFF_SRC), (std::vector<T>{1, 4, 6, 4, 5, 12}));
}

TYPED_TEST(Elementwise, SumAndScale)
{
    using T = TypeParam;
    const T factors[] = {1, 2, -1, 0.5, 3, 1, 1};
    const Layout<T> dense({20011}), gaps({3, 2}, {1, 4});
    for (unsigned n = 1; n <= 7; n++) {
        Layer<T> sum(DNN(SumCreate), n, dense.p, factors);
        std::vector<T> expected(20011);
        for (unsigned i = 0; i < n; i++) {
            // Input i starts at i, so no two inputs are equal and a factor applied to the wrong
            // one changes the sum. For n = 3 element 0 is 1 * 0 + 2 * 1 - 1 * 2 = 0.
            const auto x = count_from<T>(i, 20011);
            sum.set(DNN_MULTIPLE_SRC + i, x);
            for (size_t k = 0; k < x.size(); k++) expected[k] += factors[i] * x[k];
        }
        EXPECT_EQ(sum.run(DNN_DST), expected);
    }
    Layer<T> scale(DNN(ScaleCreate), gaps.p, T(3));
    scale.set(DNN_SRC, {1, 2, 3, 4, 5, 6, 7, 8});
    // Source and result share one buffer, so this scales in place. It must follow set, which
    // allocates the buffer; own lists it once, so it is freed once.
    scale.resources[DNN_DST] = scale.at(DNN_SRC);
    EXPECT_EQ(scale.run(DNN_DST), (std::vector<T>{3, 6, 9, 4, 15, 18, 21, 8}));
}

template <class T> struct Blocks : Layout<T> {
    Blocks(Sizes sizes, unsigned padding = 0) : Layout<T>(sizes)
    {
        // The strides stay those of the dense layout. The sizes include the padding: 7 by 6 with a
        // padding of 2 leaves 3 by 2 for elements.
        this->p->format = DNN_NBX_DATA, this->p->tail.nbx = {padding, padding, 1};
    }
};

// Joins tensors and cuts the result again. Each element tells its place.
template <class T> void join_and_cut(std::initializer_list<DnnLayout*> parts, unsigned format)
{
    constexpr unsigned w = 3, h = 2, images = 2;
    Layer<T> concat(DNN(ConcatCreate), unsigned(parts.size()), parts.begin());
    const Layout<T> whole = concat.layout(DNN_DST);
    EXPECT_EQ(whole.p->format, format);
    Sizes channels;
    std::vector<T> expected;
    // Channel c of all tensors together holds 1000 c + its places; padding holds -1.
    unsigned first = 0, slot = DNN_MULTIPLE_SRC;
    // With n = 3 and first = 0, i = 20 is plane 3, that is channel 0 of image 1, at place 2, which
    // gives 0 + 10 + 2 = 12.
    const auto value = [](unsigned i, unsigned first, unsigned n) {
        const unsigned plane = i / (w * h);
        return T(1000 * (first + plane % n) + 10 * (plane / n) + i % (w * h));
    };
    for (DnnLayout* part : parts) {
        const bool blocks = part->format == DNN_NBX_DATA;
        channels.push_back(blocks ? part->sizes[0] * part->sizes[3] : part->sizes[2]);
        T* const x = concat.at(slot);
        std::fill_n(x, DNN(LayoutGetMemorySize)(part) / sizeof(T), -1);
        for (unsigned i = 0; i < w * h * images * channels.back(); i++)
            x[part->offsetLogical(part, i)] = value(i, first, channels.back());
        first += channels.back(), slot++;
    }
    const auto y = concat.run(DNN_DST);
    for (unsigned i = 0; i < w * h * images * first; i++)
        ASSERT_EQ(y[whole.p->offsetLogical(whole.p, i)], value(i, 0, first)) << i;

    // Reversed counts put the cuts elsewhere than the seams: 3, 5, 0, 3b is cut as 3b, 0, 5, 3.
    std::reverse(channels.begin(), channels.end());
    Layer<T> split(DNN(SplitCreate), unsigned(channels.size()), whole.p, channels.data());
    split.set(DNN_SRC, y);
    // run() without a slot allocates nothing, so the output buffers must exist before it.
    for (unsigned i = 0; i < channels.size(); i++) split.at(DNN_MULTIPLE_DST + i);
    split.run();
    first = 0;
    for (unsigned k = 0; k < channels.size(); first += channels[k++]) {
        const Layout<T> part = split.layout(DNN_MULTIPLE_DST + k);
        for (unsigned i = 0; i < w * h * images * channels[k]; i++)
            ASSERT_EQ(split.at(DNN_MULTIPLE_DST + k)[part.p->offsetLogical(part.p, i)], value(i, first, channels[k]));
    }
}

TYPED_TEST(Elementwise, Channels)
{
    using T = TypeParam;
    constexpr unsigned b = 16 / sizeof(T);
    const Layout<T> three({3, 2, 3, 2}), none({3, 2, 0, 2}), even({3, 2, 3 * b, 2});
    const Layout<T> turned({3, 2, 5, 2}, {5, 15, 1, 30});
    const Blocks<T> blocks({b, 3, 2, 2, 2}), padded({b, 7, 6, 1, 2}, 2);
    join_and_cut<T>({three.p}, DNN_SIMPLE);
    join_and_cut<T>({three.p, turned.p, none.p, even.p}, DNN_SIMPLE);
    join_and_cut<T>({blocks.p, three.p, padded.p}, DNN_SIMPLE);
    // The result is blocked only here, where the parts have 3b, b and 2b channels. Above, three
    // has 3 channels, which is no multiple of b = 4 or 2.
    join_and_cut<T>({even.p, padded.p, blocks.p}, DNN_NBX_DATA);

    // Counts that begin inside blocks.
    const unsigned channels[] = {1, b, b - 1};
    Layer<T> split(DNN(SplitCreate), 3u, blocks.p, channels);
    // The source holds its own places, so the value expected of an element is simply its offset in
    // blocks.
    split.set(DNN_SRC, count_from<T>(0, 12 * 2 * b));
    for (unsigned i = 0; i < 3; i++) split.at(DNN_MULTIPLE_DST + i);
    split.run();
    EXPECT_EQ(split.layout(DNN_MULTIPLE_DST).p->dimension, b == 1 ? 5u : 4u);
    for (unsigned c = 0, part = 0, first = 0; c < 2 * b; c++) {
        // For b = 4 the parts begin at channels 0, 1 and 5. One step is enough because no part is
        // empty.
        if (c == first + channels[part]) first += channels[part++];
        const Layout<T> l = split.layout(DNN_MULTIPLE_DST + part);
        for (unsigned i = 0; i < 6; i++)
            EXPECT_EQ(split.at(DNN_MULTIPLE_DST + part)[l.p->offsetLogical(l.p, (c - first) * 6 + i)],
                      blocks.p->offsetLogical(blocks.p, c * 6 + i));
    }
}

} // namespace
