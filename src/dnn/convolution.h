// A convolution primitive, and the two ways to compute one.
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
};

template <class T> struct Convolution : WeightLayer {
    unsigned images, groups, inputs, outputs;  // the channels are those of one group
    Side width, height;

    // The backend that took the primitive: the buffers are those of source, destination, filter and bias.
    int (*compute)(Convolution*, T* x, T* y, T* w, T* b);

    // Work memory of the products: for each thread some output rows with all their inputs, then the partial gradients
    // of all members but the first that share the images of a filter.
    unsigned threads, rows, members;
    T *memory, *buffer, *partial;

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
    int strips() const { return (height.out + rows - 1) / rows; }
};

// Both bind `compute`. The first refuses gradients of biases, and what it finds no memory for.
template <class T> int use_products(Convolution<T>*);
template <class T> int use_definition(Convolution<T>*);

} // namespace zqr::dnn
