// Convolutions element by element: for gradients of biases, and where memory is short. The parts of each result are
// added in a fixed order, whatever the threads.
#include "dnn/convolution.h"

namespace zqr::dnn {
namespace {

// Calls step(i) for i = 0 ... n - 1, shared among threads.
template <class T, class Step> void for_all(unsigned n, const Step& step)
{
    share<T>(n, [&](unsigned begin, unsigned end, unsigned) {
        for (unsigned i = begin; i < end; i++) step(i);
    });
}

// Channels are counted through all groups and images; those of a group's other side begin at:
template <class C> unsigned first_input(const C& c, unsigned output) { return output / c.outputs * c.inputs; }
template <class C> unsigned first_output(const C& c, unsigned input) { return input / c.inputs * c.outputs; }

template <class T> void go_forward(const Convolution<T>& c, const T* x, T* y, const T* w, const T* b)
{
    const Side width = c.width, height = c.height;
    const unsigned channels = c.groups * c.outputs;
    for_all<T>(c.images * channels, [&](unsigned output) {
        const T* const from = x + first_input(c, output) * c.plane_in();
        const T* const taps = w + output % channels * c.taps();
        T* to = y + output * c.plane_out();
        for (int i = 0; i < height.out; i++) for (int j = 0; j < width.out; j++) {
            T sum = b ? b[output % channels] : 0;
            const T *plane = from, *tap = taps;
            for (unsigned input = 0; input < c.inputs; input++, plane += c.plane_in()) {
                for (int k = 0; k < height.filter; k++) for (int l = 0; l < width.filter; l++, tap++) {
                    const unsigned row = height.input(i, k), column = width.input(j, l);
                    if (row >= unsigned(height.in) || column >= unsigned(width.in)) continue;
                    sum += plane[row * width.in + column] * *tap;
                }
            }
            *to++ = sum;
        }
    });
}

template <class T> void to_data(const Convolution<T>& c, T* dx, const T* dy, const T* w)
{
    const Side width = c.width, height = c.height;
    const unsigned channels = c.groups * c.outputs;
    // The output that meets this input at element k of the filter, or -1.
    const auto output_at = [](const Side& s, int in, int k) {
        const int way = in - s.first - k;
        return way < 0 || way % s.step || way / s.step >= s.out ? -1 : way / s.step;
    };
    for_all<T>(c.images * c.groups * c.inputs, [&](unsigned input) {
        const unsigned first = first_output(c, input);
        T* to = dx + input * c.plane_in();
        for (int i = 0; i < height.in; i++) for (int j = 0; j < width.in; j++) {
            T sum = 0;
            for (unsigned output = first; output < first + c.outputs; output++) {
                const T* const plane = dy + output * c.plane_out();
                const T* tap = w + (output % channels * c.inputs + input % c.inputs) * height.filter * width.filter;
                for (int k = 0; k < height.filter; k++) for (int l = 0; l < width.filter; l++, tap++) {
                    const int row = output_at(height, i, k), column = output_at(width, j, l);
                    if (row >= 0 && column >= 0) sum += *tap * plane[row * width.out + column];
                }
            }
            *to++ = sum;
        }
    });
}

template <class T> void to_filter(const Convolution<T>& c, const T* x, const T* dy, T* dw)
{
    const Side width = c.width, height = c.height;
    const unsigned channels = c.groups * c.outputs;
    for_all<T>(channels * c.inputs, [&](unsigned tap_plane) {
        const unsigned output = tap_plane / c.inputs, input = first_input(c, output) + tap_plane % c.inputs;
        T* to = dw + tap_plane * height.filter * width.filter;
        for (int k = 0; k < height.filter; k++) for (int l = 0; l < width.filter; l++) {
            T sum = 0;
            for (unsigned image = 0; image < c.images; image++) {
                const T* const from = x + (image * c.groups * c.inputs + input) * c.plane_in();
                const T* const plane = dy + (image * channels + output) * c.plane_out();
                for (int i = height.begin(k); i < height.end(k); i++) {
                    for (int j = width.begin(l); j < width.end(l); j++)
                        sum += from[height.input(i, k) * width.in + width.input(j, l)] * plane[i * width.out + j];
                }
            }
            *to++ = sum;
        }
    });
}

template <class T> int compute(Convolution<T>* c, T* x, T* y, T* w, T* b)
{
    const Direction direction = c->direction();
    if (!y || (direction == backward_bias ? !b : !x || !w)) return DNN_BAD_ARGUMENT;
    if (direction == backward_data) to_data(*c, x, y, w);
    else if (direction == backward_filter) to_filter(*c, x, y, w);
    else if (direction == backward_bias) bias_gradient(c->images, c->destination.sizes[2], c->plane_out(), y, b);
    else go_forward(*c, x, y, w, b);
    return DNN_SUCCESS;
}

} // namespace

template <class T> int use_definition(Convolution<T>* c)
{
    c->compute = compute<T>;
    return DNN_SUCCESS;
}

ZQR_DNN_EXPORT(bkdRefDirectConv, use_definition)
ZQR_DNN_EXPORT(RefDirectConv, compute)
template int use_definition(Convolution<float>*);
template int use_definition(Convolution<double>*);

} // namespace zqr::dnn
