// Convolutions as products of matrices. For some output rows at a time, the inputs that each output sees are laid out
// in a matrix with a line of outputs for each tap of the filter: two megabytes do, where all rows might take hundreds.
#include "dnn/convolution.h"
#include "dnn/steps.h"

namespace zqr::dnn {
namespace {

constexpr uint64_t strip_bytes = 1 << 21, most_bytes = 1 << 30;

// A filter of one tap that meets each input once needs no such matrix: the image is one.
template <class T> bool is_plain(const Convolution<T>& c)
{
    const auto plain = [](const Side& s) { return s.filter == 1 && s.step == 1 && !s.first && s.in == s.out; };
    return plain(c.width) && plain(c.height);
}

// Output rows of one group of one image, and the lines of the matrix for them.
template <class T> struct Strip {
    const Convolution<T>& c;
    unsigned image_and_group;
    int begin, end;
    T* line;
    int length;  // from line to line

    Strip(const Convolution<T>& c, unsigned image_and_group, int strip, unsigned thread, T* x)
        : c(c), image_and_group(image_and_group), begin(strip * c.rows),
          end(std::min<int>(begin + c.rows, c.height.out))
    {
        if (c.buffer) line = c.buffer + thread * size_t(c.rows) * c.width.out * c.taps(), length = pixels();
        else line = inputs(x) + begin * c.width.in, length = c.plane_out();
    }
    int pixels() const { return (end - begin) * c.width.out; }
    unsigned group() const { return image_and_group % c.groups; }
    T* inputs(T* x) const { return x + image_and_group * c.inputs * c.plane_in(); }
    T* outputs(T* y) const { return y + image_and_group * c.outputs * c.plane_out() + begin * c.width.out; }

    void unfold(const T* x) const;  // fills the lines with the inputs
    void fold(T* dx) const;         // adds the lines to the inputs
};

template <class T> void Strip<T>::unfold(const T* x) const
{
    const Side w = c.width, h = c.height;
    T* to = line;
    with_step(w.step, [&](auto step) {
        for (unsigned input = 0; input < c.inputs; input++, x += c.plane_in())
        for (int k = 0; k < h.filter; k++) for (int l = 0; l < w.filter; l++) {
            const int left = w.begin(l), right = std::max(left, w.end(l));
            for (int i = begin; i < end; i++, to += w.out) {
                const int row = h.input(i, k);
                if (unsigned(row) >= unsigned(h.in)) {
                    std::fill_n(to, w.out, T(0));
                    continue;
                }
                const T* from = x + row * w.in + w.input(left, l);
                std::fill(to, to + left, T(0));
                sweep<T>(right - left, 0, [=, to = to + left](auto at) { at.store(to, load(at, from, step)); });
                std::fill(to + right, to + w.out, T(0));
            }
        }
    });
}

// Taps are taken backwards, so that each input gets its parts in the order of the outputs.
template <class T> void Strip<T>::fold(T* dx) const
{
    const Side w = c.width, h = c.height;
    with_step(w.step, [&](auto step) {
        for (unsigned input = 0; input < c.inputs; input++, dx += c.plane_in())
        for (int k = h.filter; k-- > 0;) for (int l = w.filter; l-- > 0;) {
            const int left = w.begin(l), n = w.end(l) - left;
            const T* from = line + ((input * h.filter + k) * w.filter + l) * length + left;
            for (int i = std::max(begin, h.begin(k)); i < std::min(end, h.end(k)); i++) {
                const T* const part = from + (i - begin) * w.out;
                T* const to = dx + h.input(i, k) * w.in + w.input(left, l);
                for (int j = 0; j < n; j++) to[j * step] += part[j];
            }
        }
    });
}

template <class T> int go_forward(Convolution<T>* p, T* x, T* y, T* w, T* b)
{
    const Convolution<T>& c = *p;
    const int strips = c.strips(), plane = c.plane_out(), taps = c.taps(), outputs = c.outputs;
    share<T>(c.images * c.groups * strips, [&](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned i = begin; i < end; i++) {
            const Strip<T> s(c, i / strips, i % strips, thread, x);
            const unsigned first = s.group() * outputs;
            if (c.buffer) s.unfold(s.inputs(x));
            T* const to = s.outputs(y);
            product("N", "N", s.pixels(), outputs, taps, s.line, s.length, w + first * taps, taps, T(0), to, plane);
            for (int k = 0; b && k < outputs; k++) {
                for (int j = 0; j < s.pixels(); j++) to[k * plane + j] += b[first + k];
            }
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_data(Convolution<T>* p, T* dx, T* dy, T* w, T*)
{
    const Convolution<T>& c = *p;
    const int taps = c.taps(), outputs = c.outputs;
    share<T>(c.images * c.groups, [&](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned i = begin; i < end; i++) {
            if (c.buffer) std::fill_n(dx + i * c.inputs * c.plane_in(), c.inputs * c.plane_in(), T(0));
            for (int strip = 0; strip < c.strips(); strip++) {
                const Strip<T> s(c, i, strip, thread, dx);
                product("N", "T", s.pixels(), taps, outputs, s.outputs(dy), c.plane_out(),
                        w + s.group() * outputs * taps, taps, T(0), s.line, s.length);
                if (c.buffer) s.fold(s.inputs(dx));
            }
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_filter(Convolution<T>* p, T* x, T* dy, T* dw, T*)
{
    const Convolution<T>& c = *p;
    const int taps = c.taps(), outputs = c.outputs;
    const unsigned of_group = outputs * taps, all = c.groups * of_group;
    // Several members share the images of a group when there are more threads than groups.
    share<T>(c.groups * c.members, [&](unsigned begin, unsigned end, unsigned thread) {
        for (unsigned i = begin; i < end; i++) {
            const unsigned group = i / c.members, member = i % c.members;
            T* const sum = (member ? c.partial + (member - 1) * all : dw) + group * of_group;
            const Part images(c.images, c.members, member);
            T beta = 0;
            for (unsigned image = images.begin; image < images.end; image++) {
                for (int strip = 0; strip < c.strips(); strip++, beta = 1) {
                    const Strip<T> s(c, image * c.groups + group, strip, thread, x);
                    if (c.buffer) s.unfold(s.inputs(x));
                    product("T", "N", taps, outputs, s.pixels(), s.line, s.length, s.outputs(dy), c.plane_out(), beta,
                            sum, taps);
                }
            }
            if (!beta) std::fill_n(sum, of_group, T(0));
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

template <class T> int release(DnnPrimitive* p)
{
    zqr_serv_free(static_cast<Convolution<T>*>(p)->memory);
    return DNN_SUCCESS;
}

} // namespace

template <class T> int use_products(Convolution<T>* c)
{
    const Direction direction = c->direction();
    if (direction == backward_bias) return DNN_NOT_IMPLEMENTED;
    const uint64_t row = sizeof(T) * uint64_t(c->taps()) * c->width.out;
    if (!row || !c->outputs) return DNN_ALLOCATION_FAILED;  // nothing to multiply
    c->threads = threads<T>().count();
    c->rows = std::clamp<uint64_t>(strip_bytes / row, 1, std::max(c->height.out, 1));
    if (c->strips()) c->rows = (c->height.out - 1) / c->strips() + 1;  // all alike
    c->members = direction == backward_filter ? std::clamp(c->threads / c->groups, 1u, std::max(c->images, 1u)) : 1;

    const uint64_t unfolded = is_plain(*c) ? 0 : c->threads * c->rows * row;
    const uint64_t partial = sizeof(T) * uint64_t(c->members - 1) * c->groups * c->outputs * c->taps();
    if (unfolded + partial > most_bytes) return DNN_ALLOCATION_FAILED;
    if (unfolded + partial) {
        c->memory = (T*)zqr_serv_malloc(unfolded + partial, 64);
        if (!c->memory) return DNN_ALLOCATION_FAILED;
        c->destructor = release<T>;
    }
    c->buffer = unfolded ? c->memory : nullptr;
    c->partial = c->memory + unfolded / sizeof(T);
    c->compute = direction == backward_data ? to_data<T> : direction == backward_filter ? to_filter<T> : go_forward<T>;
    return DNN_SUCCESS;
}

ZQR_DNN_EXPORT(bkdGemmDirectConv, use_products)
template int use_products(Convolution<float>*);
template int use_products(Convolution<double>*);

} // namespace zqr::dnn
