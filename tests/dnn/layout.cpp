/*
 * The tests check where a layout puts its elements, how much memory it takes, whether it survives
 * being turned into bytes and back, and how data is converted from one layout to another. simple,
 * blocked and nbx build layouts by value. The first test compares places with numbers worked out
 * by hand; convert then relies on offsetLogical to build the buffer it expects, while Filters
 * computes its positions itself. memory and team are shared state: the tests reset the one before
 * reading it and leave the other as they last set it.
 */
#include "layer.h"
#include "threads.h"
#include <cstring>

namespace {

template <class T> DnnLayout simple(Sizes sizes, Sizes strides = {})
{
    DnnLayout l = {};
    const bool dense = strides.empty();
    EXPECT_EQ(DNN(LayoutFillSimple)(&l, 0u, unsigned(sizes.size()), sizes.data(), dense ? nullptr : strides.data()), 0);
    return l;
}

// Strides come in pairs for each dimension, first from block to block, then inside a block. Sizes
// {8}, blocks {4} and strides {4, 1} put element 6 in block 1 at rest 2, so at 4 + 2 = 6; a base
// of 10 moves it to 16. Without blocks the strides are ignored and null is passed for both.
template <class T> DnnLayout blocked(Sizes sizes, Sizes blocks = {}, Sizes strides = {}, unsigned base = 0)
{
    DnnLayout l = {};
    const unsigned* const none = nullptr;
    const bool plain = blocks.empty();
    EXPECT_EQ(DNN(LayoutFillBlk)(&l, 0u, unsigned(sizes.size()), sizes.data(), plain ? none : blocks.data(),
                                 plain ? none : strides.data(), base), 0);
    return l;
}

// {channels of a block, width, height, blocks, images} or {channels, width, height, images}, padding included.
template <class T> DnnLayout nbx(Sizes sizes, unsigned pad_width = 0, unsigned pad_height = 0)
{
    DnnLayout l = simple<T>(sizes);
    l.format = DNN_NBX_DATA, l.tail.nbx = {pad_width, pad_height, 1};
    return l;
}

template <class T> struct Layouts : testing::Test {};
TYPED_TEST_SUITE(Layouts, Precisions);

TYPED_TEST(Layouts, PlacesAndSizes)
{
    using T = TypeParam;
    // Index counts elements without padding, place is its offset, range and size are in elements.
    // With sizes {2, 6, 5, 3, 1} and a padding of 1, element 0 follows one row of 6 * 2 and one
    // column of 2, at 14. Element 12 opens channel 1 of the same block, at 15; element 24 opens
    // the next block, 60 places on, at 74. In the interleaved case the last element lies at 2 * 2
    // + 3 = 7, so 8 places are needed although the range is 6.
    const struct { DnnLayout l; unsigned index, place, range, size; } cases[] = {
        {simple<T>({3, 4, 5}), 59, 59, 60, 60},
        {simple<T>({3, 2}, {1, 4}), 4, 5, 8, 8},
        {simple<T>({3, 2}, {2, 3}), 5, 7, 6, 8},           // the rows interleave
        {nbx<T>({2, 6, 5, 3, 1}, 1, 1), 0, 14, 180, 180},
        {nbx<T>({2, 6, 5, 3, 1}, 1, 1), 12, 15, 180, 180},
        {nbx<T>({2, 6, 5, 3, 1}, 1, 1), 24, 74, 180, 180},
        {nbx<T>({3, 4, 4, 2}, 1, 1), 4 + 3, 3 * (2 * 4 + 2) + 1, 96, 96},
        {blocked<T>({3, 4}), 5, 5, 12, 12},
        {blocked<T>({8}, {4}, {4, 1}), 6, 6, 8, 8},
        {blocked<T>({7}, {4}, {4, 1}, 10), 6, 16, 4, 17},  // with a base and a last block of three
        {simple<T>({1 << 20, 1 << 20}), 5, 5, 1 << 20, 0},  // no buffer is as large
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        EXPECT_EQ(c.l.offsetLogical(&c.l, c.index), c.place);
        EXPECT_EQ(DNN(LayoutGetMemorySize)(&c.l), c.size * sizeof(T));
        EXPECT_EQ(c.l.rangePhysical(&c.l), c.range);

        void* buffer = nullptr;
        const int held = memory::held;
        // Reset so that it shows the request of this call alone. In the case without a size it
        // must stay 0, which means that no memory was even asked for.
        memory::largest = 0;
        EXPECT_EQ(DNN(AllocateBuffer)(&buffer, &c.l), c.size ? DNN_SUCCESS : DNN_BAD_ARGUMENT);
        EXPECT_EQ(memory::largest, c.size * sizeof(T));
        EXPECT_EQ(DNN(ReleaseBuffer)(buffer), DNN_SUCCESS);
        EXPECT_EQ(memory::held, held);

        char bytes[676];
        // Ends the test if the size differs, because the next call writes into an array of exactly
        // this length.
        ASSERT_EQ(DNN(LayoutSerializationBufferSize)(), sizeof bytes);
        EXPECT_EQ(DNN(LayoutSerialize)(&c.l, bytes), DNN_SUCCESS);
        DnnLayout* copy = nullptr;
        ASSERT_EQ(DNN(LayoutDeserialize)(&copy, bytes), DNN_SUCCESS);
        EXPECT_EQ(DNN(LayoutCompare)(copy, &c.l), 1u);
        EXPECT_EQ(copy->offsetLogical(copy, c.index), c.place);
        for (const auto& other : cases) {
            // Three cases share one layout and differ only in the index they ask for, so
            // inequality is expected only where the format or the 256 bytes from sizes onwards
            // differ.
            const bool same = other.l.format == c.l.format && !memcmp(&other.l.sizes, &c.l.sizes, 256);
            if (!same) EXPECT_EQ(DNN(LayoutCompare)(copy, &other.l), 0u);
        }
        DNN(LayoutDelete)(copy);
    }
}

TYPED_TEST(Layouts, DamagedBytesAreRefused)
{
    using T = TypeParam;
    const DnnLayout nbx_layout = nbx<T>({2, 6, 5, 3, 1}, 1, 1), blocks = blocked<T>({8}, {4}, {4, 1});
    const struct { const DnnLayout& l; int word; unsigned value; } cases[] = {
        {blocks, 0, 676}, {blocks, 1, 5}, {blocks, 3, 33}, {blocks, 68, 0},
        {blocks, 72, 0},      // the size of a block
        {nbx_layout, 71, 4},  // padding wider than the plane
        {nbx_layout, 3, 3},
    };
    for (const auto& c : cases) {
        unsigned words[169];
        DNN(LayoutSerialize)(&c.l, words);
        // One word changes in bytes that were valid before, so a refusal can only come from that
        // word.
        words[c.word] = c.value;
        DnnLayout* l = nullptr;
        EXPECT_EQ(DNN(LayoutDeserialize)(&l, words), DNN_BAD_ARGUMENT) << "case " << &c - cases;
        // A refused layout must not reach the caller, who would otherwise have to delete it.
        EXPECT_EQ(l, nullptr);
    }
}

// ---- Conversions

// A layout of elements 0 to n - 1, and where they lie.
struct Tensor {
    DnnLayout layout;
    // Place i is the offset of element i. Two Tensors with the same sizes number their elements
    // alike, and convert pairs them by this number.
    Sizes place;

    Tensor(const DnnLayout& l, unsigned n) : layout(l)
    {
        for (unsigned i = 0; i < n; i++) place.push_back(l.offsetLogical(&l, i));
    }
};

template <class T> void convert(const Tensor& from, const Tensor& to)
{
    const unsigned places = DNN(LayoutGetMemorySize)(&to.layout) / sizeof(T);
    std::vector<T> x(DNN(LayoutGetMemorySize)(&from.layout) / sizeof(T)), y(places, -1);
    std::vector<T> expected(places, to.layout.format ? 0 : -1);  // only simple layouts keep what is between
    // The values start at 1, so they can't be mistaken for the 0 or -1 of places without an
    // element. From dense {3, 2} to strides {1, 4}, element 3 is the value 4 at place 3 and must
    // arrive at place 4.
    for (size_t i = 0; i < x.size(); i++) x[i] = i + 1;
    for (size_t i = 0; i < from.place.size(); i++) expected[to.place[i]] = x[from.place[i]];
    DnnPrimitive* conversion;
    ASSERT_EQ(DNN(ConversionCreate)(&conversion, &from.layout, &to.layout), DNN_SUCCESS);
    ASSERT_EQ(DNN(ConversionExecute)(conversion, x.data(), y.data()), DNN_SUCCESS);
    DNN(Delete)(conversion);
    EXPECT_EQ(y, expected);
}

TYPED_TEST(Layouts, ConversionsKeepEveryElement)
{
    using T = TypeParam;
    const unsigned b = 16 / sizeof(T);
    for (Sizes s : {Sizes{5, 4, 2 * b, 3}, {23, 17, 3 * b, 1}, {1, 1, 8 * b, 2}, {33, 1, b, 1}}) {
        team::size = s[0] == 23 ? 2 : 1;
        const unsigned w = s[0], h = s[1], c = s[2], n = s[3], plane = w * h;
        // A tile is a block of 2b channels by b images. The number of tiles is c / 2b rounded up,
        // which this formula gives because c is a multiple of b: for c = 3b it is 4b / 2b = 2.
        const unsigned tile = 2 * b * b, tiles = (c + b) / (2 * b);
        // All of these hold the same w * h * c * n elements. The blocked ones cut the channels,
        // then channels and images together after a base of 5, then the columns in pairs; the
        // widths are odd, so w + 1 makes room for a last pair that is half empty. The padded one
        // adds 1 column and 2 rows on each side.
        const DnnLayout layouts[] = {
            simple<T>(s),
            simple<T>(s, {c, c * w, 1, c * plane}),                                // channels fastest
            simple<T>(s, {c * n, c * n * w, n, 1}),                                // images fastest
            simple<T>(s, {1, w + 1, (w + 1) * h + 2, ((w + 1) * h + 2) * c}),      // with gaps
            blocked<T>(s, {1, 1, b, 1}, {b, 1, b * w, 1, b * plane, 1, c * plane, 1}),
            blocked<T>(s, {1, 1, 2 * b, b}, {tile, 0, tile * w, 0, tile * plane, b, tile * plane * tiles, 1}, 5),
            blocked<T>(s, {2, 1, 1, 1}, {2, 1, w + 1, 0, (w + 1) * h, 0, (w + 1) * h * c, 0}),
            nbx<T>({b, w + 2, h + 4, c / b, n}, 1, 2),
            nbx<T>({c, w, h, n}),
        };
        std::vector<Tensor> all;
        for (const DnnLayout& l : layouts) all.emplace_back(l, plane * c * n);
        for (const Tensor& from : all) for (const Tensor& to : all) {
            SCOPED_TRACE(testing::Message() << w << " wide, " << &from - &all[0] << " to " << &to - &all[0]);
            // This leaves out the pair of NBX layouts with five and four dimensions, in both
            // directions. WhatDoesNotFitIsNotConverted expects such a pair to be refused.
            const bool refused = from.layout.format == to.layout.format && from.layout.dimension != to.layout.dimension;
            if (&from != &to && !refused) convert<T>(from, to);
        }
    }
}

// Positions as the formats define them, for filters whose input channels fill their blocks and others.
TYPED_TEST(Layouts, Filters)
{
    using T = TypeParam;
    constexpr unsigned b = 16 / sizeof(T), w = 3, h = 2, outputs = 4 * b;
    team::size = 1;
    // 2b inputs fill their blocks; 3 is a multiple of neither 4 nor 2.
    for (unsigned inputs : {2 * b, 3u}) for (unsigned groups : {1, 2}) {
        const Sizes sizes{w, h, inputs, outputs};
        DnnLayout simple_filter = simple<T>(sizes), forward = simple<T>({b, w, h, inputs, outputs / b});
        forward.format = DNN_NBX_FILTER_FORWARD;
        DnnLayout backward = forward;
        backward.format = DNN_NBX_FILTER_BACKWARD, backward.tail.nbx.groups = groups;

        std::vector<T> x(w * h * inputs * outputs), in_order[2] = {x, x};
        for (size_t i = 0; i < x.size(); i++) x[i] = i;
        for (unsigned i = 0, at = 0; at < x.size(); i = ++at) {
            const unsigned kw = i % w, kh = i / w % h, c = i / (w * h) % inputs, o = i / (w * h * inputs);
            const unsigned of_group = outputs / groups, g = o / of_group, p = o % of_group;
            const bool whole = inputs % b == 0;
            // The output within its block runs fastest in both orders. If the inputs fill blocks,
            // columns, rows and inputs follow; otherwise columns, inputs and rows. For b = 4 and 8
            // inputs, i = 463 is column 1, row 0, input 5, output 9, and goes to ((2 * 8 + 5) * 2
            // * 3 + 1) * 4 + 1 = 509.
            const unsigned first = whole ? (((o / b * inputs + c) * h + kh) * w + kw) * b + o % b
                                         : (((o / b * h + kh) * inputs + c) * w + kw) * b + o % b;
            // Blocks are numbered by group, then input block, then output block within the group.
            // With two groups of 8 outputs the same element has g = 1 and p = 1, so its block is
            // (2 + 1) * 2 = 6 and its place ((6 * 2 * 3 + 1) * 4 + 1) * 4 + 1 = 597.
            const unsigned block = (g * (inputs / b) + c / b) * (of_group / b) + p / b;
            const unsigned second = (((block * h + kh) * w + kw) * b + p % b) * b + c % b;
            // If the inputs don't fill blocks, the backward form has the order of the forward one,
            // and the groups make no difference.
            in_order[0][first] = x[i], in_order[1][whole ? second : first] = x[i];
        }
        const struct { const DnnLayout& layout; const std::vector<T>& data; } forms[] = {
            {simple_filter, x}, {forward, in_order[0]}, {backward, in_order[1]}};
        for (const auto& from : forms) for (const auto& to : forms) {
            SCOPED_TRACE(testing::Message() << inputs << " inputs, " << &from - forms << " to " << &to - forms);
            std::vector<T> y(x.size());
            DnnPrimitive* conversion;
            ASSERT_EQ(DNN(ConversionCreate)(&conversion, &from.layout, &to.layout), DNN_SUCCESS);
            ASSERT_EQ(DNN(ConversionExecute)(conversion, (void*)from.data.data(), y.data()), DNN_SUCCESS);
            DNN(Delete)(conversion);
            EXPECT_EQ(y, to.data);
        }
    }
}

TYPED_TEST(Layouts, WhatDoesNotFitIsNotConverted)
{
    using T = TypeParam;
    constexpr unsigned b = 16 / sizeof(T);
    DnnLayout flagged = simple<T>({2, 3}), backward = simple<T>({4, 4, 4, b + 1}), other = backward;
    flagged.flags = 1;
    backward.format = other.format = DNN_NBX_FILTER_BACKWARD;
    // The two must differ, here in groups and in a stride.
    backward.tail.nbx.groups = 1, other.tail.nbx.groups = 2, other.strides[3]++;
    const struct { DnnLayout from, to; int status; } cases[] = {
        {flagged, simple<T>({2, 3}), DNN_NOT_IMPLEMENTED},
        {simple<T>({2, 3}), simple<T>({2, 3, 1}), DNN_BAD_ARGUMENT},
        {simple<T>({2, 3}), simple<T>({3, 2}), DNN_BAD_ARGUMENT},
        {simple<T>({2, 3}), blocked<T>({2, 4}), DNN_BAD_ARGUMENT},
        {nbx<T>({b, 6, 5, 3, 1}, 1, 1), nbx<T>({b, 6, 5, 3, 1}, 2, 1), DNN_BAD_ARGUMENT},
        {nbx<T>({b, 6, 5, 3, 1}), nbx<T>({3 * b, 6, 5, 1}), DNN_BAD_ARGUMENT},
        {simple<T>({4, 4, b, b + 1}), backward, DNN_BAD_ARGUMENT},  // blocks would overlap
        {backward, other, DNN_BAD_ARGUMENT},                         // neither tells its sizes
        {simple<T>({1 << 16, 1 << 16}), blocked<T>({1 << 16, 1 << 16}), DNN_BAD_ARGUMENT},
    };
    for (const auto& c : cases) {
        DnnPrimitive* p = nullptr;
        EXPECT_EQ(DNN(ConversionCreate)(&p, &c.from, &c.to), c.status) << "case " << &c - cases;
        // A refusal must leave the caller's pointer alone, so there is nothing to delete.
        EXPECT_EQ(p, nullptr);
    }
    // Padding alone makes no difference.
    convert<T>({nbx<T>({b, 6, 5, 3, 1}, 1, 1), 36 * b}, {nbx<T>({b, 8, 3, 3, 1}, 2, 0), 36 * b});
}

} // namespace
