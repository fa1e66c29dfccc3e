// Where the elements of a tensor lie. One description serves every format, and one walk every pair of them.
#pragma once

#include "dnn/dnn.h"
#include <cstdint>

namespace zqr::dnn {

// Registers hold so many elements, and so do the blocks of channels that layouts of this branch have.
template <class T> constexpr unsigned block_width = 16 / sizeof(T);

// ---- One tensor

// Coordinate c of a dimension lies at c / block * between + c % block * inside.
struct Dim {
    unsigned n, block, inside, between;

    unsigned at(unsigned c) const { return c < block ? c * inside : c / block * between + c % block * inside; }
};
inline Dim plain(unsigned n, unsigned stride) { return {n, ~0u, stride, 0}; }

struct Shape {
    unsigned rank = 0, start = 0;
    Dim dim[32] = {};

    void add(Dim d) { dim[rank++] = d; }
    Dim remove(unsigned k)
    {
        const Dim d = dim[k];
        std::copy(dim + k + 1, dim + rank--, dim + k);
        return d;
    }
    // The place of an element by its number, counted with the first dimension fastest.
    unsigned offset(unsigned index) const;
    // How many elements there are, and how many places a buffer needs: exact up to 32 bits, else some larger number.
    uint64_t elements() const, extent() const;
};

inline bool is_filter(const DnnLayout& l)
{
    return l.format == DNN_NBX_FILTER_FORWARD || l.format == DNN_NBX_FILTER_BACKWARD;
}

// False for a layout that makes no sense, and for filters, whose places depend on what they are converted from or to.
bool describe(const DnnLayout&, Shape&);

// Whether a primitive for elements of type T can work on this layout.
template <class T> bool usable(const DnnLayout& layout, Shape& shape)
{
    return describe(layout, shape) && layout.elementSize >= sizeof(T) && shape.elements() <= INT32_MAX &&
           shape.extent() <= UINT32_MAX / sizeof(T);
}
template <class T> bool usable(const DnnLayout& layout) { Shape shape; return usable<T>(layout, shape); }

// What all layers check first that take a layout of gradients and one of data.
int check_layouts(DnnPrimitive** out, const DnnLayout* gradients, const DnnLayout* data);

// Strides without gaps, the first dimension fastest.
bool is_dense(const DnnLayout&);
bool same(const DnnLayout&, const DnnLayout&);
unsigned memory_size(const DnnLayout&);

// A dense one.
template <class T> DnnLayout simple_layout(unsigned dimension, const unsigned* sizes);
template <class T, int n> DnnLayout simple_layout(const unsigned (&sizes)[n]) { return simple_layout<T>(n, sizes); }

// Channels in blocks of a register where their number allows it, else side by side.
template <class T> DnnLayout nbx_layout(unsigned width, unsigned height, unsigned channels, unsigned images);

// ---- Two tensors side by side

struct Axis { unsigned n, from, to; };

// Calls f(from, to) for items begin to end of all places that some axes span, the first axis fastest.
template <class F>
void visit(const Axis* axis, int axes, unsigned begin, unsigned end, unsigned from, unsigned to, const F& f)
{
    if (begin == end) return;  // an axis may have no element
    unsigned digit[96], rest = begin;
    for (int k = 0; k < axes; k++) {
        digit[k] = rest % axis[k].n, rest /= axis[k].n;
        from += digit[k] * axis[k].from, to += digit[k] * axis[k].to;
    }
    for (unsigned i = begin; i < end; i++) {
        f(from, to);
        for (int k = 0; k < axes; k++) {
            from += axis[k].from, to += axis[k].to;
            if (++digit[k] < axis[k].n) break;
            from -= axis[k].n * axis[k].from, to -= axis[k].n * axis[k].to, digit[k] = 0;
        }
    }
}

// The elements of two tensors in pairs, row by row.
struct Walk {
    unsigned from = 0, to = 0;  // the first places
    int axes = 1;               // at least 1, by their steps in `to`, and merged where both tensors run on
    Axis axis[96] = {};         // up to three for a dimension
    bool by_number = false;     // blocks that cross: each element is looked up in both shapes
    Shape shape[2];

    // Pairs elements with the same coordinates, or, in shapes of different ranks, with the same number. The second
    // tensor may be larger if `inside` says so. False if they do not fit together.
    bool plan(const Shape& from, const Shape& to, bool inside = false);

    unsigned rows() const
    {
        unsigned n = 1;
        for (int k = 1; k < axes; k++) n *= axis[k].n;
        return n;
    }
    // f(from, to, n, step from, step to) for each row.
    template <class F> void each(const F& f) const { part(0, rows(), f); }
    // The same for all rows, shared among threads.
    template <class T, class F> void each_shared(const F& f) const;

private:
    template <class F> void part(unsigned begin, unsigned end, const F& f) const
    {
        visit(axis + 1, axes - 1, begin, end, from, to,
              [&](unsigned i, unsigned j) { f(i, j, axis[0].n, axis[0].from, axis[0].to); });
    }
};

template <class T, class F> void Walk::each_shared(const F& f) const
{
    if (by_number) {
        share<T>(shape[0].elements(), [&](unsigned begin, unsigned end, unsigned) {
            for (unsigned i = begin; i < end; i++) f(shape[0].offset(i), shape[1].offset(i), 1, 1, 1);
        });
    } else if (axes == 1) {
        share<T>(axis[0].n, [&](unsigned begin, unsigned end, unsigned) {
            f(from + begin * axis[0].from, to + begin * axis[0].to, end - begin, axis[0].from, axis[0].to);
        });
    } else {
        share<T>(rows(), [&](unsigned begin, unsigned end, unsigned) { part(begin, end, f); });
    }
}

} // namespace zqr::dnn
