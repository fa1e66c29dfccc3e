// Convolutions whose window sees the whole image. The batch is a matrix with an image in each column: a product for
// each image would read all filters for a single output.
#include "dnn/convolution.h"

namespace zqr::dnn {
namespace {

template <class T> int compute(Convolution<T>* p, T* x, T* y, T* w, T* b)
{
    const Convolution<T>& c = *p;
    const int taps = c.taps(), ldx = c.groups * taps, ldy = c.groups * c.outputs;
    const auto part = [=, &c](unsigned image, unsigned images, unsigned output, unsigned outputs) {
        for (unsigned group = 0; group < c.groups; group++) {
            const unsigned channel = group * c.outputs + output;
            weigh(c.direction(), images, taps, outputs, x + image * ldx + group * taps, ldx, y + image * ldy + channel,
                  ldy, w + channel * taps);
        }
        if (b) add_bias(images, ldy, y + image * ldy, b);
    };
    // Every image has a part in the gradients of all filters, but no output in that of another's.
    if (c.direction() == backward_filter) share<T>(c.outputs, [=, &c](unsigned begin, unsigned end, unsigned) {
        part(0, c.images, begin, end - begin);
    });
    else share<T>(c.images, [=, &c](unsigned begin, unsigned end, unsigned) {
        part(begin, end - begin, 0, c.outputs);
    });
    return DNN_SUCCESS;
}

} // namespace

template <class T> int use_batches(Convolution<T>* c)
{
    const auto whole = [](const Side& s) { return s.filter == s.in && !s.first && s.out == 1; };
    if (!whole(c->width) || !whole(c->height) || c->empty()) return DNN_NOT_IMPLEMENTED;
    c->compute = compute<T>;
    return DNN_SUCCESS;
}

template int use_batches(Convolution<float>*);
template int use_batches(Convolution<double>*);

} // namespace zqr::dnn
