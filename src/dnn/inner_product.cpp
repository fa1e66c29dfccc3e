// Layers in which every output is a weighted sum of the whole image.
#include "dnn/weights.h"

namespace zqr::dnn {
namespace {

// The record of one fully connected layer in one direction: create fills it, describe derives its
// layouts, run does the work.
template <class T> struct InnerProduct : WeightLayer {
    unsigned images, inputs, outputs;
    unsigned dimension, sizes[32];  // of the source

    int run(void** resources);
};

template <class T> int InnerProduct<T>::run(void** resources)
{
    // A slot whose bit `needs` lacks gives way to its gradient, so the code below is the same for
    // values and gradients.
    const auto at = [=, this](unsigned slot, unsigned gradient) {
        return (T*)resources[needs & bit(slot) ? slot : gradient];
    };
    // create stores inner_product + direction as the kind, so the subtraction gives the direction
    // back.
    const auto direction = Direction(kind - inner_product);
    T *const x = at(DNN_SRC, DNN_DIFF_SRC), *const y = at(DNN_DST, DNN_DIFF_DST);
    T* const b = at(DNN_BIAS, DNN_DIFF_BIAS);
    if (direction == backward_bias) bias_gradient(images, outputs, 1, y, b);
    else weigh(direction, images, inputs, outputs, x, inputs, y, outputs, at(DNN_FILTER, DNN_DIFF_FILTER));
    // Has to follow weigh, whose sums in y the bias is added to. Threads share the images: with 10
    // outputs, a thread whose begin is 3 starts at y + 30.
    if (direction == forward_bias) share<T>(images, [=, this](unsigned begin, unsigned end, unsigned) {
        add_bias(end - begin, outputs, y + begin * outputs, b);
    });
    return DNN_SUCCESS;
}

// The layouts of a record that knows its sizes.
template <class T> int describe(InnerProduct<T>* p)
{
    p->source = simple_layout<T>(p->dimension, p->sizes);
    // Inputs run fastest, so the weights of one output lie side by side.
    p->filter = simple_layout<T>({p->inputs, p->outputs});
    p->destination = simple_layout<T>({p->outputs, p->images});
    p->bias = simple_layout<T>({p->outputs});
    return DNN_SUCCESS;
}

// `sizes` are those of the source; for the gradient of the bias they are {channels, images} of the destination.
template <class T, Direction direction>
int create(DnnPrimitive** out, void*, unsigned dimension, const unsigned* sizes, unsigned outputs)
{
    constexpr bool bias_only = direction == backward_bias;
    // The last dimension counts the images, so at least one more must hold the inputs.
    if (dimension < 2 || dimension > (bias_only ? 2 : 32)) return DNN_UNSUPPORTED_DIMENSION;
    // For the gradient of the bias `outputs` is ignored, as sizes[0] gives the number.
    if (!out || !sizes || (!bias_only && !outputs)) return DNN_BAD_ARGUMENT;
    auto p = make<InnerProduct<T>>(inner_product + direction, direction_slots[direction]);
    if (!p) return DNN_ALLOCATION_FAILED;
    p->dimension = dimension, p->images = sizes[dimension - 1], p->outputs = bias_only ? sizes[0] : outputs;
    std::copy_n(sizes, dimension, p->sizes);
    p->inputs = 1;
    // The dimensions before the last are flattened: sizes {5, 5, 16, 32} give 400 inputs for each
    // of 32 images.
    for (unsigned k = 0; k < dimension - 1; k++) p->inputs *= sizes[k];
    describe(p);
    // Nothing has been handed out yet, so a refused record is freed here and `out` stays
    // untouched.
    if (!p->template usable_layouts<T>()) {
        zqr_serv_free(p);
        return DNN_BAD_ARGUMENT;
    }
    *out = p;
    return DNN_SUCCESS;
}

} // namespace

ZQR_DNN_EXPORT(InnerProductBkdGemm, describe)
ZQR_DNN_EXPORT(InnerProductCreateForward, create, forward)
ZQR_DNN_EXPORT(InnerProductCreateForwardBias, create, forward_bias)
ZQR_DNN_EXPORT(InnerProductCreateBackwardData, create, backward_data)
ZQR_DNN_EXPORT(InnerProductCreateBackwardFilter, create, backward_filter)
ZQR_DNN_EXPORT(InnerProductCreateBackwardBias, create, backward_bias)

} // namespace zqr::dnn
