/*
 * Times the primitives of a neural network library. Each Layer creates its primitive and buffers
 * before the row is measured, so the timed call only executes. Plain convolutions are set against
 * a matrix product of the same sizes, grouped ones and a small classifier against the
 * single-precision limit, and the remaining layers against a copy, by the bytes they touch. Layers
 * are joined by overwriting a resource pointer of one with that of another; such a pointer owns
 * nothing, so the layer that made the buffer must live on.
 */
#include "bench.h"
#include <cstdlib>
#include <vector>
#include <zqr/blas.h>
#include <zqr/dnn.h>

namespace {

// A single-precision layer with buffers for all its resources.
struct Layer {
    DnnPrimitive* p = nullptr;
    // Indexed by the library's resource numbers, such as DNN_SRC; slots that the primitive does
    // not use stay null. The memory belongs to `buffers`.
    void* resources[32] = {};
    std::vector<std::shared_ptr<float>> buffers;

    // `create` must take the address of the primitive and a pointer for attributes before its own
    // arguments.
    template <class Create, class... Arguments> Layer(Create create, Arguments... arguments)
    {
        // A failed creation ends the program, so a finished Layer always has a primitive.
        if (create(&p, nullptr, arguments...)) abort();
        for (unsigned slot = 0; slot < 32; slot++) {
            DnnLayout* l;
            // Failure here only means that the primitive has no such resource.
            if (zqr_dnn_r7v_LayoutCreateFromPrimitive_F32(&l, p, slot)) continue;
            // The library gives bytes, while numbers() counts floats of 4 bytes.
            buffers.push_back(bench::numbers<float>(zqr_dnn_r7v_LayoutGetMemorySize_F32(l) / 4));
            resources[slot] = buffers.back().get();
            zqr_dnn_r7v_LayoutDelete_F32(l);
        }
    }
    // A copy would delete the same primitive twice.
    Layer(const Layer&) = delete;
    ~Layer() { zqr_dnn_r7v_Delete_F32(p); }
};

// Arguments go by value, so arrays arrive as pointers, as the library's functions want them.
template <class... Arguments> std::shared_ptr<Layer> layer(Arguments... arguments)
{
    return std::make_shared<Layer>(arguments...);
}
void run(const std::shared_ptr<Layer>& l) { zqr_dnn_r7v_Execute_F32(l->p, l->resources); }

std::shared_ptr<Layer> convolution(int size, int inputs, int outputs, int window, int step, int padding, int images,
                                   decltype(zqr_dnn_r7v_ConvolutionCreateForward_F32)* create)
{
    // Rounds down: 224 points with padding 3, a window of 7 and steps of 2 give 223 / 2 + 1 = 112.
    const unsigned in = size, out = (size + 2 * padding - window) / step + 1, s = step, w = window;
    const unsigned source[] = {in, in, unsigned(inputs), unsigned(images)};
    const unsigned destination[] = {out, out, unsigned(outputs), unsigned(images)};
    const unsigned filter[] = {w, w, unsigned(inputs), unsigned(outputs)}, steps[] = {s, s};
    // Padding is given as the place where the first window begins, hence negative.
    const int offsets[] = {-padding, -padding};
    return layer(create, DNN_CONVOLUTION, 4, source, destination, filter, steps, offsets, DNN_LEADING_OFFSETS);
}

// Beside the product of the same sizes.
void convolutions(int size, int inputs, int outputs, int window, int step)
{
    // As a matrix product, each output point is a row of m and each weight of a filter an entry of
    // k: 224 points in steps of 2 with 3 inputs and a window of 7 give m = 112 * 112 = 12544 and k
    // = 147. The size must be divisible by the step to agree with `out` in convolution().
    const int out = size / step, m = out * out, k = inputs * window * window;
    const auto name = std::to_string(inputs) + " to " + std::to_string(outputs) + ", " + std::to_string(out) + " wide";
    const double work = 2.0 * m * outputs * k;
    const auto a = bench::numbers<float>(m * k), b = bench::numbers<float>(k * outputs);
    const auto c = bench::numbers<float>(m * outputs);
    const auto product = "sgemm of " + name;
    // Comes first, since the three rows below name it as their limit.
    bench::row(product, work, "single", [=] {
        const float one = 1, zero = 0;
        zqr_blas_sgemm("N", "N", &m, &outputs, &k, &one, a.get(), &m, b.get(), &k, &zero, c.get(), &m);
    });
    const auto with = [=](const char* what, auto* create) {
        const auto l = convolution(size, inputs, outputs, window, step, window / 2, 1, create);
        bench::row(what + name, work, product.c_str(), [=] { run(l); });
    };
    with("forward ", zqr_dnn_r7v_ConvolutionCreateForward_F32);
    with("to data ", zqr_dnn_r7v_ConvolutionCreateBackwardData_F32);
    with("to filter ", zqr_dnn_r7v_ConvolutionCreateBackwardFilter_F32);
}

// Outputs as large as the images. The sizes of the filter end with the groups.
void shape(const char* name, const unsigned (&images)[4], const unsigned (&filter)[5])
{
    // The filter counts inputs and outputs of one group, so all outputs are filter[3] * filter[4]:
    // {3, 3, 1, 1, 64} makes 64.
    const unsigned out[] = {images[0], images[1], filter[3] * filter[4], images[3]}, steps[] = {1, 1};
    // Converted before the minus, as negating an unsigned number would wrap around.
    const int padding[] = {-int(filter[0] / 2), -int(filter[1] / 2)};
    double work = 2.0 * images[0] * images[1] * images[3];
    for (unsigned size : filter) work *= size;
    const auto l = layer(zqr_dnn_r7v_GroupsConvolutionCreateForward_F32, DNN_CONVOLUTION, filter[4], 4, images, out,
                         filter, steps, padding, DNN_LEADING_OFFSETS);
    bench::row(name, work, "single", [=] { run(l); });
}

// Handwritten digits of 28 by 28 points.
void classifier(unsigned images)
{
    // 28 points shrink to 24 by the first window of 5, to 12 by pooling, then to 8 and 4. With 50
    // channels the inner product sees 4 * 4 * 50 = 800 inputs.
    const unsigned two[] = {2, 2}, pooled[] = {4, 4, 50, images}, hidden[] = {500, images};
    const int none[] = {0, 0};
    const auto forward = zqr_dnn_r7v_ConvolutionCreateForwardBias_F32;
    std::vector<std::shared_ptr<Layer>> layers;
    // Takes the layout from the output of the layer before, so that pooling reads the data just as
    // they were written.
    const auto pool = [&] {
        DnnLayout* l;
        zqr_dnn_r7v_LayoutCreateFromPrimitive_F32(&l, layers.back()->p, DNN_DST);
        layers.push_back(layer(zqr_dnn_r7v_PoolingCreateForward_F32, DNN_MAXIMUM, l, two, two, none, 0));
        zqr_dnn_r7v_LayoutDelete_F32(l);
    };
    layers.push_back(convolution(28, 1, 20, 5, 1, 0, images, forward));
    pool();
    layers.push_back(convolution(12, 20, 50, 5, 1, 0, images, forward));
    pool();
    layers.push_back(layer(zqr_dnn_r7v_InnerProductCreateForwardBias_F32, 4, pooled, 500));
    layers.push_back(layer(zqr_dnn_r7v_InnerProductCreateForwardBias_F32, 2, hidden, 10));
    // Each layer reads what its predecessor writes; the buffer made for its own source goes
    // unused. The layers must run in this order.
    for (size_t i = 1; i < layers.size(); i++) layers[i]->resources[DNN_SRC] = layers[i - 1]->resources[DNN_DST];
    // Multiply-adds of the two convolutions and the two inner products, 2,293,000 for each image.
    // Pooling is not counted.
    const double work = 2.0 * images * (24 * 24 * 20 * 25 + 8 * 8 * 50 * 500 + 800 * 500 + 500 * 10);
    bench::row("digits, " + std::to_string(images) + " at once", work, "single", [=] {
        for (const auto& l : layers) run(l);
    });
}

} // namespace

BENCH(dnn)
{
    using namespace bench;
    convolutions(224, 3, 64, 7, 2);
    convolutions(56, 64, 64, 3, 1);
    convolutions(14, 256, 256, 3, 1);
    shape("a filter for each channel", {56, 56, 64, 4}, {3, 3, 1, 1, 64});
    shape("two outputs", {56, 56, 16, 8}, {3, 3, 16, 2, 1});
    shape("one pixel wide", {1, 1000, 64, 4}, {1, 9, 64, 64, 1});
    shape("1568 images of one pixel", {1, 1, 512, 1568}, {1, 1, 512, 512, 1});
    for (unsigned images : {1, 64}) classifier(images);

    // The work of the others is what they read and write.
    constexpr unsigned w = 56, c = 64, n = 32, sizes[] = {w, w, c, n};
    // Strides count numbers, not bytes. The first set has width fastest; `turned` puts the 64
    // channels of a point side by side.
    constexpr unsigned strides[] = {1, w, w * w, w * w * c}, turned[] = {c, c * w, 1, w * w * c};
    const double bytes = 4.0 * w * w * c * n;
    const float factors[] = {1, 2};
    DnnLayout *l, *channels_fastest;
    zqr_dnn_r7v_LayoutCreate_F32(&l, 4, sizes, strides);
    zqr_dnn_r7v_LayoutCreate_F32(&channels_fastest, 4, sizes, turned);
    // `tensors` is how often a whole tensor is read or written: 2 for one source and one result.
    // The layer is returned so that another can share its resources.
    const auto elements = [=](const char* name, double tensors, auto... arguments) {
        const auto made = layer(arguments...);
        row(name, tensors * bytes, "copy", [=] { run(made); });
        return made;
    };
    elements("relu", 2, zqr_dnn_r7v_ReLUCreateForward_F32, l, 0.f);
    elements("relu, gradient", 3, zqr_dnn_r7v_ReLUCreateBackward_F32, l, l, 0.f);
    elements("scale", 2, zqr_dnn_r7v_ScaleCreate_F32, l, 2.f);
    elements("sum of 2", 3, zqr_dnn_r7v_SumCreate_F32, 2, l, factors);
    // Mean, variance and result take a pass each.
    elements("batch normalization", 4, zqr_dnn_r7v_BatchNormalizationCreateForward_F32, l, 1e-5f);
    elements("batch normalization, gradient", 5, zqr_dnn_r7v_BatchNormalizationCreateBackwardData_F32, l, 1e-5f);
    elements("lrn", 2, zqr_dnn_r7v_LRNCreateForward_F32, l, 5, 1e-4f, 0.75f, 1.f);
    elements("lrn, gradient", 3, zqr_dnn_r7v_LRNCreateBackward_F32, l, l, 5, 1e-4f, 0.75f, 1.f);
    const unsigned two[] = {2, 2}, three[] = {3, 3};
    const int none[] = {0, 0};
    const auto forward = zqr_dnn_r7v_PoolingCreateForward_F32, backward = zqr_dnn_r7v_PoolingCreateBackward_F32;
    // The image is read once; a quarter as many results and a quarter for the workspace make 1.5.
    // Averages have no workspace, hence 1.25.
    const auto maximum = elements("maximum of 2 x 2", 1.5, forward, DNN_MAXIMUM, l, two, two, none, 0);
    elements("maximum of 3 x 3, in steps of 2", 1.5, forward, DNN_MAXIMUM, l, three, two, none, 0);
    elements("average of 2 x 2", 1.25, forward, DNN_AVERAGE_INSIDE, l, two, two, none, 0);
    // The gradient needs the positions that the forward layer put into its workspace; its own
    // buffer would hold arbitrary numbers.
    elements("maximum of 2 x 2, gradient", 1.5, backward, DNN_MAXIMUM, l, two, two, none, 0)
        ->resources[DNN_WORKSPACE] = maximum->resources[DNN_WORKSPACE];
    elements("average of 2 x 2, gradient", 1.25, backward, DNN_AVERAGE_INSIDE, l, two, two, none, 0);

    // As many numbers in small planes.
    constexpr unsigned seven[] = {7, 7}, small[] = {7, 7, 1024, 128}, small_strides[] = {1, 7, 49, 50176};
    // 1024 channels side by side, 7 * 1024 to the next line and 49 * 1024 to the next image. The
    // total is the same as before, so `bytes` still holds.
    constexpr unsigned side_by_side[] = {1024, 7168, 1, 50176};
    DnnLayout *planes, *pixels;
    zqr_dnn_r7v_LayoutCreate_F32(&planes, 4, small, small_strides);
    zqr_dnn_r7v_LayoutCreate_F32(&pixels, 4, small, side_by_side);
    elements("batch normalization, 1024 channels", 4, zqr_dnn_r7v_BatchNormalizationCreateForward_F32,
             pixels, 1e-5f);
    elements("lrn, 1024 channels", 2, zqr_dnn_r7v_LRNCreateForward_F32, pixels, 5, 1e-4f, 0.75f, 1.f);
    // Planes of 7 give 4 x 4 results, 16 / 49 or about 0.33 of the input, counted twice with the
    // workspace: 1.65.
    const auto side_by_side_maximum =
        elements("maximum of 2 x 2, 1024 channels", 1.65, forward, DNN_MAXIMUM, pixels, two, two, none, 0);
    elements("maximum of 2 x 2, 1024 channels, gradient", 1.65, backward, DNN_MAXIMUM, pixels, two, two, none, 0)
        ->resources[DNN_WORKSPACE] = side_by_side_maximum->resources[DNN_WORKSPACE];
    elements("maximum of 2 x 2 in planes of 7 x 7", 1.65, forward, DNN_MAXIMUM, planes, two, two, none, 0);
    elements("average of planes of 7 x 7", 1, forward, DNN_AVERAGE_INSIDE, planes, seven, seven, none, 0);
    for (DnnLayout* made : {planes, pixels}) zqr_dnn_r7v_LayoutDelete_F32(made);

    // Conversions take no attributes, so this adapter drops the null pointer that Layer passes
    // second.
    const auto convert = [=](DnnPrimitive** p, void*, const DnnLayout* from, const DnnLayout* to) {
        return zqr_dnn_r7v_ConversionCreate_F32(p, from, to);
    };
    elements("channels fastest", 2, convert, l, channels_fastest);
    elements("width fastest", 2, convert, channels_fastest, l);
    zqr_dnn_r7v_LayoutDelete_F32(l);
    zqr_dnn_r7v_LayoutDelete_F32(channels_fastest);
}
