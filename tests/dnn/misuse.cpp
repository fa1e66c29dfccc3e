// What callers get wrong is answered with a status, and nothing is touched.
#include "layer.h"
#include "threads.h"

namespace {

template <class T> struct Misuse : testing::Test {};
TYPED_TEST_SUITE(Misuse, Precisions);

TYPED_TEST(Misuse, Primitives)
{
    using T = TypeParam;
    for (unsigned kind = 0; kind < 30; kind++) {
        // The function in the primitive answers 5, which no other path here gives, so a 5 from
        // Execute proves that it was called and its status passed on.
        DnnPrimitive p = {kind, 0, [](DnnPrimitive*, void**) { return 5; }, nullptr, nullptr, 0, 0};
        void* resources[32] = {};
        // Kinds 15, 16 and those from 28 on must be refused before the function in the primitive
        // is reached.
        const bool known = kind < 28 && kind != 15 && kind != 16;
        EXPECT_EQ(DNN(Execute)(&p, resources), known ? 5 : DNN_BAD_ARGUMENT);
        EXPECT_EQ(DNN(ExecuteAsync)(&p, resources), known ? DNN_NOT_IMPLEMENTED : DNN_BAD_ARGUMENT);
        EXPECT_EQ(DNN(WaitFor)(&p), known ? DNN_NOT_IMPLEMENTED : DNN_BAD_ARGUMENT);
        EXPECT_EQ(DNN(Execute)(&p, (void**)nullptr), DNN_BAD_ARGUMENT);
        // Delete is tried only on kinds it has to refuse, since p is a local variable and not a
        // primitive the library created.
        if (!known) EXPECT_EQ(DNN(Delete)(&p), DNN_BAD_ARGUMENT);
    }
    EXPECT_EQ(DNN(Delete)((DnnPrimitive*)nullptr), DNN_BAD_ARGUMENT);
    int here;
    void* handle = &here;
    EXPECT_EQ(DNN(PrimitiveAttributesCreate)(&handle), DNN_SUCCESS);
    EXPECT_EQ(DNN(PrimitiveAttributesDestroy)(handle), DNN_SUCCESS);  // the handle is the caller's
}

// Every buffer that a layer needs is missed, every layout that it lacks refused.
TYPED_TEST(Misuse, Resources)
{
    using T = TypeParam;
    const Layout<T> l({4, 4, 2, 1});
    const unsigned two[] = {2, 2}, channels[] = {1, 1};
    const int none[] = {0, 0};
    const T factors[] = {1, 2};
    DnnLayout* const both[] = {l.p, l.p};
    // Both masks have one bit for each slot. For a slot in needs, Execute must refuse a null
    // buffer while the others are filled; for a slot in offers, a layout can be created, and for
    // the rest it must be refused. A sum of two has 0x30002: bit 1 for the result, bits 16 and 17
    // for its inputs.
    const auto check = [](Layer<T>&& layer, unsigned needs, unsigned offers) {
        char buffer[256] = {};
        for (unsigned slot = 0; slot < 40; slot++) {
            // Slots 32 to 39 lie past the resource table. Their bit is 0, so they must be refused,
            // and a shift by 32 or more would be undefined.
            const unsigned bit = slot < 32 ? 1u << slot : 0;
            DnnLayout* layout = nullptr;
            const int status = DNN(LayoutCreateFromPrimitive)(&layout, layer.p, slot);
            EXPECT_EQ(status, offers & bit ? DNN_SUCCESS : DNN_BAD_ARGUMENT) << slot;
            DNN(LayoutDelete)(layout);
            if (!(needs & bit)) continue;
            // One small buffer serves all slots, whatever their size, since Execute is expected to
            // refuse before it touches the data.
            for (unsigned i = 0; i < 32; i++) layer.resources[i] = i == slot ? nullptr : buffer;
            EXPECT_EQ(DNN(Execute)(layer.p, layer.resources), DNN_BAD_ARGUMENT) << slot;
        }
    };
    // std::move only passes the reference on. The layer stays the temporary of the calling line
    // and is destroyed at its end.
    const auto same = [=](Layer<T>&& layer, unsigned slots) { check(std::move(layer), slots, slots); };
    same(Layer<T>(DNN(ReLUCreateForward), l.p, T(0)), 0x3);
    same(Layer<T>(DNN(ReLUCreateBackward), l.p, l.p, T(0)), 0x91);
    same(Layer<T>(DNN(PoolingCreateForward), DNN_AVERAGE_INSIDE, l.p, two, two, none, 0u), 0x103);
    same(Layer<T>(DNN(PoolingCreateBackward), DNN_MAXIMUM, l.p, two, two, none, 0u), 0x190);
    same(Layer<T>(DNN(LRNCreateForward), l.p, 5u, T(1), T(1), T(1)), 0x103);
    same(Layer<T>(DNN(LRNCreateBackward), l.p, l.p, 5u, T(1), T(1), T(1)), 0x191);
    same(Layer<T>(DNN(SumCreate), 2u, l.p, factors), 0x30002);
    same(Layer<T>(DNN(ConcatCreate), 2u, both), 0x30002);
    same(Layer<T>(DNN(SplitCreate), 2u, l.p, channels), 0x3000001);
    same(Layer<T>(DNN(ScaleCreate), l.p, T(2)), 0x3);
    same(Layer<T>(DNN(InnerProductCreateForward), 2u, two, 3u), 0x7);
    same(Layer<T>(DNN(InnerProductCreateForwardBias), 2u, two, 3u), 0xf);
    same(Layer<T>(DNN(InnerProductCreateBackwardData), 2u, two, 3u), 0x94);
    same(Layer<T>(DNN(InnerProductCreateBackwardFilter), 2u, two, 3u), 0xa1);
    same(Layer<T>(DNN(InnerProductCreateBackwardBias), 2u, two), 0xc0);
    const unsigned image[] = {4, 4, 1, 1}, filter[] = {1, 1, 1, 1};
    // The 1 by 1 filter also serves as the steps, whose two entries are its first two. The layer
    // is built directly in the caller's place, as it can't be copied.
    const auto convolution = [&](auto create) {
        return Layer<T>(create, 1u, 4u, image, image, filter, filter, none, 0u);
    };
    same(convolution(DNN(ConvolutionCreateForward)), 0x7);
    same(convolution(DNN(ConvolutionCreateForwardBias)), 0xf);
    same(convolution(DNN(ConvolutionCreateBackwardData)), 0x94);
    same(convolution(DNN(ConvolutionCreateBackwardFilter)), 0xa1);
    same(Layer<T>(DNN(ConvolutionCreateBackwardBias), 1u, 4u, image), 0xc0);
    check(Layer<T>(DNN(BatchNormalizationCreateForward), l.p, T(1)), 0x107, 0x107);
    // Slot 5, the bit 0x20, is offered but may stay null, so the masks differ.
    check(Layer<T>(DNN(BatchNormalizationCreateBackwardData), l.p, T(1)), 0x195, 0x1b5);
    check(Layer<T>(DNN(BatchNormalizationCreateBackwardScaleShift), l.p, T(1)), 0x1a1, 0x1a1);
    // The last argument decides what is required. With 0, slot 2 may stay null; with 3 it is
    // needed. Going backward, 1 lets slots 2 and 5 stay null, while 2 needs both.
    check(Layer<T>(DNN(BatchNormalizationCreateForward_v2), l.p, T(1), 0u), 0x4b, 0x4f);
    check(Layer<T>(DNN(BatchNormalizationCreateForward_v2), l.p, T(1), 3u), 0x4f, 0x4f);
    check(Layer<T>(DNN(BatchNormalizationCreateBackward_v2), l.p, T(1), 1u), 0xd9, 0xfd);
    check(Layer<T>(DNN(BatchNormalizationCreateBackward_v2), l.p, T(1), 2u), 0xfd, 0xfd);
}

TYPED_TEST(Misuse, Convolutions)
{
    using T = TypeParam;
    struct Call {
        int status;
        unsigned dimension, groups, in[4], out[4], filter[5], steps[2];
        int offsets[4];
        unsigned border, algorithm;
    };
    // One column is added on each side, so a filter of 3 with step 1 gives 5 + 2 - 3 + 1 = 5
    // columns again. The other calls change this one, so a status can be traced to that change.
    const Call good = {0, 4, 1, {5, 5, 2, 1}, {5, 5, 3, 1}, {3, 3, 2, 3, 1}, {1, 1}, {-1, -1, -1, -1}, 0, 1};
    const auto with = [&](int status, auto change) {
        Call c = good;
        c.status = status;
        change(c);
        return c;
    };
    // With a width of 4, a filter of 3 and step 2, two results span 2 + 3 = 5 columns, one beyond
    // the input, which is allowed. With a width of 7 the same span leaves two columns unread; with
    // a filter of 2 and step 3 the third result starts at column 6 of an input of 4. The offsets
    // with INT_MAX add up to 5 - (INT_MAX - 2) + INT_MAX = 7 columns, just what the filter needs,
    // so comparing sums isn't enough. In the last call 2 * 2^31 input channels wrap to 0, which
    // equals in[2].
    const Call calls[] = {
        good,
        with(-4, [](Call& c) { c.dimension = 5; }),
        with(-127, [](Call& c) { c.border = 1; }),
        with(-127, [](Call& c) { c.algorithm = 2; }),
        with(-1, [](Call& c) { c.out[3] = 2; }),
        with(-1, [](Call& c) { c.filter[2] = 1; }),
        with(-1, [](Call& c) { c.steps[0] = 0; }),
        with(-1, [](Call& c) { c.groups = 0; }),
        with(-1, [](Call& c) { c.groups = 2; }),                                     // the filter has one
        with(-1, [](Call& c) { c.border = 256, c.offsets[2] = -2; }),
        with(-1, [](Call& c) { c.border = 256, c.offsets[0] = INT_MAX - 2, c.offsets[2] = -INT_MAX; }),
        with(0, [](Call& c) { c.in[0] = 4, c.out[0] = 2, c.steps[0] = 2, c.offsets[0] = 0; }),
        with(-127, [](Call& c) { c.in[0] = 7, c.out[0] = 2, c.steps[0] = 2, c.offsets[0] = 0; }),
        with(-127, [](Call& c) { c.in[0] = 4, c.out[0] = 3, c.filter[0] = 2, c.steps[0] = 3, c.offsets[0] = 0; }),
        with(-1, [](Call& c) { c.in[3] = c.out[3] = 1 << 30; }),                      // too large for any buffer
        with(-1, [](Call& c) { c.groups = c.filter[4] = 1u << 31, c.in[2] = 0, c.out[2] = 0, c.filter[3] = 0; }),
    };
    for (const Call& c : calls) {
        DnnPrimitive* p = nullptr;
        const auto create = DNN(GroupsConvolutionCreateForward);
        const int status = create(&p, nullptr, c.algorithm, c.groups, c.dimension, c.in, c.out, c.filter, c.steps,
                                  c.offsets, c.border);
        EXPECT_EQ(status, c.status) << "call " << &c - calls;
        // A primitive is handed out exactly when the status is 0.
        EXPECT_EQ(p != nullptr, c.status == 0);
        if (p) DNN(Delete)(p);
    }
}

TYPED_TEST(Misuse, Layouts)
{
    using T = TypeParam;
    // The sizes in huge multiply to 2^33, which is 0 in 32 bits.
    const unsigned two[] = {2, 2}, zero[] = {0, 2}, huge[] = {1 << 16, 1 << 16, 2};
    // These counts add up to 2^32 + 2, which wraps to 2, exactly the number of channels in l. A
    // 32-bit sum would take them as fitting.
    const unsigned wrapping[] = {1u << 31, 1u << 31, 2};
    const unsigned endless[] = {INT_MAX, 1};
    // Four offsets go with border 256; with border 0 two are enough. In farther the width becomes
    // 4 - 1 - (3 - INT_MAX) = INT_MAX, the same as the first entry of endless.
    const int none[] = {0, 0}, far[] = {0, 0, -1, -1}, farther[] = {1, 0, 3 - INT_MAX, 0};
    const T one[8] = {};
    // large has 2^16 * 2^14 * 4 = 2^32 elements, one more than 32 bits can count. line has a
    // single dimension, and wide differs from l in its width alone.
    const Layout<T> l({4, 4, 2, 1}), line({4}), large({1 << 16, 1 << 14, 4, 1}), wide({5, 4, 2, 1});
    Layout<T> flagged({4, 4, 2, 1}), other({4, 4, 2, 1});
    // Both are changed after they were created, as the constructor makes only plain layouts.
    flagged.p->flags = 1, other.p->elementSize = sizeof(T) / 2;
    DnnLayout *const flags[] = {l.p, flagged.p}, *const widths[] = {l.p, wide.p};
    DnnPrimitive* p = nullptr;
    const auto create = [&](auto function, auto... arguments) { return function(&p, nullptr, arguments...); };
    // The calls run while this table is built; the loop below only compares. Counts of 8 or 9 come
    // with arrays of two entries in the split and the join, so the count has to be refused before
    // the entries are read.
    const struct { int status, answer; } calls[] = {
        {-127, create(DNN(ReLUCreateForward), flagged.p, T(0))},
        {-1, create(DNN(ReLUCreateForward), (DnnLayout*)nullptr, T(0))},
        {-1, create(DNN(ReLUCreateForward), large.p, T(0))},
        {-1, create(DNN(ReLUCreateForward), other.p, T(0))},  // its buffers are too small
        {-1, create(DNN(ReLUCreateBackward), wide.p, l.p, T(0))},
        {-1, create(DNN(PoolingCreateForward), DNN_CONVOLUTION, l.p, two, two, none, 0u)},
        {-127, create(DNN(PoolingCreateForward), DNN_MAXIMUM, l.p, two, two, none, 257u)},
        {-1, create(DNN(PoolingCreateForward), DNN_MAXIMUM, l.p, two, zero, none, 0u)},
        {-1, create(DNN(PoolingCreateForward), DNN_MAXIMUM, l.p, zero, two, far, 256u)},
        {-1, create(DNN(PoolingCreateForward), DNN_MAXIMUM, l.p, endless, two, farther, 256u)},
        {-1, create(DNN(PoolingCreateForward), DNN_MAXIMUM, line.p, two, two, none, 0u)},
        {-1, create(DNN(LRNCreateForward), l.p, 0u, T(1), T(1), T(1))},
        {-1, create(DNN(LRNCreateForward), line.p, 5u, T(1), T(1), T(1))},
        {-1, create(DNN(BatchNormalizationCreateForward), line.p, T(1))},
        {-1, create(DNN(BatchNormalizationCreateForward_v2), l.p, T(1), 4u)},
        {-1, create(DNN(ConcatCreate), 9u, widths)},
        {-1, create(DNN(ConcatCreate), 2u, widths)},
        {-127, create(DNN(ConcatCreate), 2u, flags)},
        {-1, create(DNN(SplitCreate), 8u, l.p, two)},
        {-1, create(DNN(SplitCreate), 2u, l.p, two)},
        {-1, create(DNN(SplitCreate), 3u, l.p, wrapping)},
        {-1, create(DNN(SumCreate), 0u, l.p, one)},
        {-1, create(DNN(SumCreate), 8u, l.p, one)},
        {-4, create(DNN(InnerProductCreateForward), 1u, two, 3u)},
        {-1, create(DNN(InnerProductCreateForward), 2u, two, 0u)},
        {-1, create(DNN(InnerProductCreateForward), 3u, huge, 3u)},
        {-4, create(DNN(InnerProductCreateBackwardBias), 4u, two)},
    };
    for (const auto& c : calls) EXPECT_EQ(c.answer, c.status) << "call " << &c - calls;
    // All calls share p, so one that left a primitive behind would show here.
    EXPECT_EQ(p, nullptr);
    const unsigned sizes[] = {4, 4}, no_blocks[] = {1, 0}, strides[4] = {};
    EXPECT_EQ(DNN(LayoutFillBlk)(other.p, 0u, 2u, sizes, no_blocks, strides, 0u), DNN_BAD_ARGUMENT);
    // sizes has two entries, so 33 dimensions must be refused before they are read.
    EXPECT_EQ(DNN(LayoutFillSimple)(other.p, 0u, 33u, sizes, nullptr), DNN_UNSUPPORTED_DIMENSION);
    flagged.p->flags = 0;  // so that it can be deleted
}

// A refusal of memory at any point leaves nothing behind.
TYPED_TEST(Misuse, MemoryRunsOut)
{
    using T = TypeParam;
    const unsigned in[] = {5, 5, 1, 2}, filter[] = {3, 3, 1, 1}, one[] = {1, 1};
    const int padding[] = {-1, -1};
    const int held = memory::held;
    DnnPrimitive* p = nullptr;
    // left is the number of allocations that still succeed. With 0 the first request of the create
    // call fails, and the same call must work once memory is back.
    memory::left = 0;
    const auto create = [&] {
        return DNN(ConvolutionCreateForward)(&p, nullptr, 1u, 4u, in, in, filter, one, padding, 0u);
    };
    EXPECT_EQ(create(), DNN_ALLOCATION_FAILED);
    memory::left = INT_MAX;
    EXPECT_EQ(create(), DNN_SUCCESS);
    DnnLayout* l = nullptr;
    void* buffer = nullptr;
    memory::left = 0;
    EXPECT_EQ(DNN(LayoutCreateFromPrimitive)(&l, p, DNN_SRC), DNN_ALLOCATION_FAILED);
    // The one allocation goes to the layout, so the buffer that follows finds nothing left.
    memory::left = 1;
    EXPECT_EQ(DNN(LayoutCreateFromPrimitive)(&l, p, DNN_SRC), DNN_SUCCESS);
    EXPECT_EQ(DNN(AllocateBuffer)(&buffer, l), DNN_ALLOCATION_FAILED);
    // The limit is shared with the tests that run later, so it has to be lifted again.
    memory::left = INT_MAX;
    DNN(LayoutDelete)(l);
    DNN(Delete)(p);
    // Layout and primitive are deleted by now, so a difference means that a failed or a successful
    // call kept memory.
    EXPECT_EQ(memory::held, held);
}

} // namespace
