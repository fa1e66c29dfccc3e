// Convolutions as products of matrices. For some outputs at a time, the inputs that each of them sees are laid out in a
// matrix with a line of outputs for each tap of the filter: two megabytes do, where all outputs might take hundreds.
#include "dnn/convolution_lines.h"

namespace zqr::dnn {
namespace {

constexpr uint64_t strip_bytes = 1 << 21;
constexpr unsigned few_pixels = 50, enough_pixels = 256;  // of an image, and of a product
constexpr unsigned least_pixels = 64;  // of a strip, however many taps: each reads all filters

// Some outputs of one group: rows, or columns of one row, or several small images. They are a matrix with a column for
// each channel, what they see is one with a column for each tap. An image that is such a matrix is taken as it lies.
template <class T> struct Strip {
    const Convolution<T>& c;
    const unsigned image, images, group;
    Side height, width;
    int first;  // output of each image
    int pixels;
    T *const x, *const y;
    T *seen, *made;
    int seen_length, made_length;  // from column to column

    Strip(const Convolution<T>& c, unsigned image, unsigned end, unsigned group, int strip, unsigned thread, T* x, T* y)
        : c(c), image(image), images(std::min(end - image, c.together)), group(group), x(x), y(y)
    {
        const int across = strips(c.width, c.columns);
        const auto part = [](const Side& s, unsigned strip, unsigned n) {
            return s.part(strip * n, std::min<int>(strip * n + n, s.out));
        };
        height = part(c.height, strip / across, c.rows), width = part(c.width, strip % across, c.columns);
        first = strip / across * c.rows * c.width.out + strip % across * c.columns;
        pixels = images * plane();

        const size_t most = size_t(c.together) * c.rows * c.columns;
        T* const own = c.buffer + thread * most * (c.taps() + (c.together > 1 ? c.outputs : 0));
        if (c.buffer) seen = own, seen_length = pixels;
        else seen = inputs(0) + first, seen_length = c.plane_out();
        if (c.together > 1) made = own + most * c.taps(), made_length = pixels;
        else made = outputs(0), made_length = c.plane_out();
    }
    static int strips(const Side& s, unsigned n) { return (s.out + n - 1) / n; }
    static int strips(const Convolution<T>& c) { return strips(c.height, c.rows) * strips(c.width, c.columns); }

    int plane() const { return height.out * width.out; }
    T* inputs(unsigned i) const { return x + ((image + i) * c.groups + group) * c.inputs * c.plane_in(); }
    T* outputs(unsigned i) const { return y + ((image + i) * c.groups + group) * c.outputs * c.plane_out() + first; }

    void unfold_inputs() const
    {
        for (unsigned i = 0; c.buffer && i < images; i++)
            unfold(inputs(i), c.inputs, height, width, seen + i * plane(), seen_length);
    }
    void fold_inputs() const
    {
        for (unsigned i = 0; c.buffer && i < images; i++) {
            if (!first) std::fill_n(inputs(i), c.inputs * c.plane_in(), T(0));
            fold(inputs(i), c.inputs, height, width, seen + i * plane(), seen_length);
        }
    }
    void gather_outputs() const
    {
        const Side row{plane(), plane(), 1, 1, 0}, one{1, 1, 1, 1, 0};
        for (unsigned i = 0; c.together > 1 && i < images; i++)
            unfold(outputs(i), c.outputs, one, row, made + i * plane(), made_length);
    }
    void scatter_outputs(const T* b) const
    {
        if (c.together == 1 && !b) return;
        for (unsigned i = 0; i < images; i++) for (unsigned k = 0; k < c.outputs; k++) {
            const T* const from = made + k * made_length + i * plane();
            T* const to = outputs(i) + k * c.plane_out();
            const Pack<T> bias = all(b ? b[group * c.outputs + k] : T(0));
            sweep<T>(plane(), 0, [=](auto at) { at.store(to, at.load(from) + bias); });
        }
    }
};

template <class T> unsigned batches(const Convolution<T>& c) { return (c.images + c.together - 1) / c.together; }

template <class T> int go_forward(Convolution<T>* p, T* x, T* y, T* w, T* b)
{
    const Convolution<T>& c = *p;
    const int strips = Strip<T>::strips(c), taps = c.taps(), outputs = c.outputs;
    share<T>(batches(c) * c.groups * strips, [=, &c](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned i = begin; i < end; i++) {
            const unsigned group = i / strips % c.groups, image = i / strips / c.groups * c.together;
            const Strip<T> s(c, image, c.images, group, i % strips, thread, x, y);
            s.unfold_inputs();
            product("N", "N", s.pixels, outputs, taps, s.seen, s.seen_length, w + group * outputs * taps, taps, T(0),
                    s.made, s.made_length);
            s.scatter_outputs(b);
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_data(Convolution<T>* p, T* dx, T* dy, T* w, T*)
{
    const Convolution<T>& c = *p;
    const int strips = Strip<T>::strips(c), taps = c.taps(), outputs = c.outputs;
    share<T>(batches(c) * c.groups, [=, &c](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned i = begin; i < end; i++) for (int strip = 0; strip < strips; strip++) {
            const unsigned group = i % c.groups;
            const Strip<T> s(c, i / c.groups * c.together, c.images, group, strip, thread, dx, dy);
            s.gather_outputs();
            product("N", "T", s.pixels, taps, outputs, s.made, s.made_length, w + group * outputs * taps, taps, T(0),
                    s.seen, s.seen_length);
            s.fold_inputs();
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_filter(Convolution<T>* p, T* x, T* dy, T* dw, T*)
{
    const Convolution<T>& c = *p;
    const int strips = Strip<T>::strips(c), taps = c.taps(), outputs = c.outputs;
    const unsigned of_group = outputs * taps, all = c.groups * of_group;
    // Several members share the images when there are more threads than groups. Each goes through them as they lie.
    share<T>(c.members * c.groups, [=, &c](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned member = begin / c.groups; member * c.groups < end; member++) {
            const unsigned before = member * c.groups;
            const unsigned first = std::max(begin, before) - before, last = std::min(end - before, c.groups);
            T* const sums = member ? c.partial + (member - 1) * all : dw;
            const Part images(c.images, c.members, member);
            for (unsigned image = images.begin; image < images.end; image += c.together)
            for (unsigned group = first; group < last; group++) for (int strip = 0; strip < strips; strip++) {
                const Strip<T> s(c, image, images.end, group, strip, thread, x, dy);
                s.unfold_inputs(), s.gather_outputs();
                product("T", "N", taps, outputs, s.pixels, s.seen, s.seen_length, s.made, s.made_length,
                        T(strip || image > images.begin), sums + group * of_group, taps);
            }
        }
    }, c.threads);
    if (c.members > 1) share<T>(all, [&](unsigned begin, unsigned end, unsigned) {
        for (unsigned member = 1; member < c.members; member++) {
            const T* const part = c.partial + (member - 1) * all;
            for (unsigned i = begin; i < end; i++) dw[i] += part[i];
        }
    });
    return DNN_SUCCESS;
}

// Cuts the outputs into strips of about the same size, or takes small images together.
template <class T> void cut(Convolution<T>& c, bool plain)
{
    const unsigned pixels = c.plane_out();
    const uint64_t column = sizeof(T) * uint64_t(c.taps());
    const auto evenly = [](unsigned all, uint64_t most) {
        const unsigned strips = (all - 1) / most + 1;
        return (all - 1) / strips + 1;
    };
    const bool sums_pixels = c.direction() == backward_filter;
    const uint64_t all_digits = sums_pixels ? summed_by_products : ~0u;
    const uint64_t most = std::clamp<uint64_t>(strip_bytes / column, least_pixels, all_digits);
    c.columns = evenly(c.width.out, most);
    c.rows = int(c.columns) < c.width.out ? 1 : evenly(c.height.out, most / c.columns);

    // Images that need no copy gain by one only where the product takes much longer.
    const bool worth_it = !plain || (!sums_pixels && std::min(c.inputs, c.outputs) >= 64);
    c.together = 1;
    if (pixels > few_pixels || !worth_it) return;
    const uint64_t image = pixels * (column + sizeof(T) * c.outputs);
    c.together = std::min<uint64_t>({enough_pixels / pixels, strip_bytes / image, c.images / c.threads});
    c.together = std::max(c.together, 1u);
}

} // namespace

template <class T> int use_products(Convolution<T>* c)
{
    const Direction direction = c->direction();
    if (direction == backward_bias || c->empty()) return DNN_NOT_IMPLEMENTED;
    // Where each output sees one input, the image is such a matrix already, and its rows count as a single one.
    const auto alike = [](const Side& s) { return s.filter == 1 && s.step == 1 && !s.first && s.in == s.out; };
    const bool plain = alike(c->width) && alike(c->height);
    if (plain) c->width.in = c->width.out = c->plane_out(), c->height.in = c->height.out = 1;
    c->threads = threads<T>().count();
    cut(*c, plain);
    c->members = direction == backward_filter ? std::clamp(c->threads / c->groups, 1u, c->images) : 1;

    const uint64_t copied = (plain && c->together == 1 ? 0 : c->taps()) + (c->together == 1 ? 0 : c->outputs);
    const uint64_t strips = sizeof(T) * c->threads * copied * c->together * c->rows * c->columns;
    const uint64_t partial = sizeof(T) * uint64_t(c->members - 1) * c->groups * c->outputs * c->taps();
    if (strips + partial > most_bytes) return DNN_ALLOCATION_FAILED;
    if (strips + partial) {
        c->memory = (T*)zqr_serv_malloc(strips + partial, 64);
        if (!c->memory) return DNN_ALLOCATION_FAILED;
        c->destructor = release<T>;
    }
    c->buffer = strips ? c->memory : nullptr;
    c->partial = c->memory + strips / sizeof(T);
    c->compute = direction == backward_data ? to_data<T> : direction == backward_filter ? to_filter<T> : go_forward<T>;
    return DNN_SUCCESS;
}

ZQR_DNN_EXPORT(bkdGemmDirectConv, use_products)
template int use_products(Convolution<float>*);
template int use_products(Convolution<double>*);

} // namespace zqr::dnn
