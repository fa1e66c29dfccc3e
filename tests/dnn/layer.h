// A primitive with buffers for its resources, for tests of either precision.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>
#include <zqr/dnn.h>

// The function of this name for elements of type T.
#define DNN(name)                                                       \
    [](auto... a) {                                                     \
        if constexpr (sizeof(T) == 4) return zqr_dnn_r7v_##name##_F32(a...); \
        else return zqr_dnn_r7v_##name##_F64(a...);                     \
    }

using Sizes = std::vector<unsigned>;

// Owns the DnnLayout it points to and deletes it at the end, also one handed to the first
// constructor. Copying is ruled out because both copies would delete it.
template <class T> struct Layout {
    DnnLayout* p = nullptr;

    explicit Layout(DnnLayout* p) : p(p) {}
    Layout(Sizes sizes, Sizes strides = {})
    {
        unsigned dense = 1;
        for (unsigned k = 0; k < sizes.size(); dense *= sizes[k++]) {
            // Strides left out are filled in as if the tensor were dense: sizes {3, 2} alone give
            // {1, 3}. Strides that were given stay as they are.
            if (strides.size() == k) strides.push_back(dense);
        }
        EXPECT_EQ(DNN(LayoutCreate)(&p, sizes.size(), sizes.data(), strides.data()), DNN_SUCCESS);
    }
    Layout(const Layout&) = delete;
    ~Layout() { DNN(LayoutDelete)(p); }
    operator const DnnLayout*() const { return p; }
};

template <class T> struct Layer {
    DnnPrimitive* p = nullptr;
    void* resources[32] = {};

    // create(&p, no attributes, arguments...)
    template <class Create, class... Arguments> Layer(Create create, Arguments... arguments)
    {
        EXPECT_EQ(create(&p, nullptr, arguments...), DNN_SUCCESS);
    }
    Layer(const Layer&) = delete;
    ~Layer()
    {
        // Only buffers that at() allocated are freed. A pointer that a test put into resources
        // itself stays the test's own.
        for (void* buffer : own) free(buffer);
        EXPECT_EQ(DNN(Delete)(p), DNN_SUCCESS);
    }

    Layout<T> layout(unsigned slot) const
    {
        DnnLayout* l = nullptr;
        EXPECT_EQ(DNN(LayoutCreateFromPrimitive)(&l, p, slot), DNN_SUCCESS) << slot;
        return Layout<T>(l);
    }
    // Counts the places of the buffer, gaps and padding included, not the elements: sizes {3, 2}
    // with strides {1, 4} give 8. A tensor with a size of zero has none, whatever its memory size.
    unsigned count(unsigned slot) const
    {
        const Layout<T> l = layout(slot);
        const unsigned *sizes = l.p->sizes, *end = sizes + l.p->dimension;
        return std::find(sizes, end, 0) == end ? DNN(LayoutGetMemorySize)(l.p) / l.p->elementSize : 0;
    }

    // The buffer of a resource: one that was set, or else a new one of exactly the size of its layout.
    T* at(unsigned slot)
    {
        if (!resources[slot]) {
            own.push_back(malloc(DNN(LayoutGetMemorySize)(layout(slot).p)));
            resources[slot] = own.back();
        }
        return (T*)resources[slot];
    }
    void set(unsigned slot, const std::vector<T>& values)
    {
        // Returns before the copy if the sizes differ, since more values than places would run
        // past the buffer.
        ASSERT_EQ(values.size(), count(slot));
        std::copy(values.begin(), values.end(), at(slot));
    }
    std::vector<T> get(unsigned slot) { return {at(slot), at(slot) + count(slot)}; }
    void run() { EXPECT_EQ(DNN(Execute)(p, resources), DNN_SUCCESS); }
    // Allocates the result only. Inputs and other outputs need their buffers before the call.
    std::vector<T> run(unsigned result)
    {
        at(result);
        run();
        return get(result);
    }

private:
    std::vector<void*> own;
};

using Precisions = testing::Types<float, double>;
