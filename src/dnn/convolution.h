// A convolution primitive, and the ways to compute one.
#pragma once

#include "dnn/weights.h"

namespace zqr::dnn {

// One dimension of the images: output o meets element k of the filter at input o * step + first + k.
struct Side {
    int in = 0, out = 0, filter = 0, step = 1, first = 0;

    // Unsigned, since what lies behind the last output may be too far for an int.
    int input(unsigned o, int k) const { return o * step + first + k; }
    // The outputs that element k of the filter gives a part to.
    int begin(int k) const { return first + k < 0 ? std::min((-1 - first - k) / step + 1, out) : 0; }
    int end(int k) const
    {
        const int room = in - 1 - first - k;
        return room < 0 ? 0 : std::min(room / step + 1, out);
    }
    // The same with some of the outputs.
    Side part(int from, int to) const { return {in, to - from, filter, step, first + from * step}; }
};

template <class T> struct Convolution : WeightLayer {
    unsigned images, groups, inputs, outputs;  // the channels are those of one group
    Side width, height;

    // The backend that took the primitive: the buffers are those of source, destination, filter and bias.
    int (*compute)(Convolution*, T* x, T* y, T* w, T* b);

    // What a thread works on at once: some rows of outputs, or some columns of one, or `together` small images. Then
    // follow the threads that share the images of a filter, and the partial gradients of all of them but the first.
    unsigned threads, rows, columns, together, members;
    T *memory, *buffer, *partial;
    double* sums;  // of the gradients of all images, where these are added one by one

    int run(void** resources)
    {
        const auto buffer = [=, this](unsigned data, unsigned gradient) {
            return (T*)(needs & bit(data) ? resources[data] : needs & bit(gradient) ? resources[gradient] : nullptr);
        };
        return compute(this, buffer(DNN_SRC, DNN_DIFF_SRC), buffer(DNN_DST, DNN_DIFF_DST),
                       buffer(DNN_FILTER, DNN_DIFF_FILTER), buffer(DNN_BIAS, DNN_DIFF_BIAS));
    }

    Direction direction() const { return Direction(kind % groups_convolution); }
    // Unsigned, since the sides of no image at all may have any size.
    unsigned plane_in() const { return unsigned(width.in) * height.in; }
    unsigned plane_out() const { return unsigned(width.out) * height.out; }
    int taps() const { return inputs * width.filter * height.filter; }  // of one output
    // Whether no output sees an input. Where a tensor has no elements, the sides of the others may have any size.
    bool empty() const { return !images || !outputs || !taps() || !plane_out(); }
};

constexpr uint64_t most_bytes = 1 << 30;  // of work memory

template <class T> int release(DnnPrimitive* p)
{
    zqr_serv_free(static_cast<Convolution<T>*>(p)->memory);
    return DNN_SUCCESS;
}

// These bind `compute`, or refuse; the first that takes a primitive computes it. Batches are for windows as large as
// the image, planes for groups of few outputs, the definition for gradients of biases and where memory is short.
template <class T> int use_batches(Convolution<T>*);
template <class T> int use_planes(Convolution<T>*);
template <class T> int use_products(Convolution<T>*);
template <class T> int use_definition(Convolution<T>*);

} // namespace zqr::dnn
