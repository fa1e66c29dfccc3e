// Convolutions with few outputs in a group, where a product of matrices would have as few columns. The rows of a
// plane are laid out in one line, with padding between them: each element of the filter then meets all of it at one
// distance. Steps take the inputs apart into several planes, each with a part of the filter.
#include "dnn/convolution_lines.h"
#include <cmath>

namespace zqr::dnn {
namespace {

constexpr int strip_bytes = 1 << 17, registers = 4;
template <class T> constexpr int block = registers * Pack<T>::size;

// One side of the planes, for unfold() and fold(): plane k has the inputs that element k of the filter meets, and a few
// more, since elements k + step, k + 2 step ... meet the same ones, moved by one, two ...
Side planes_along(const Side& s)
{
    return {s.in, s.out + (s.filter - 1) / s.step, std::min(s.filter, s.step), s.step, s.first};
}

// The elements of a filter that meet one of the planes. Steps lead from row to row and from column to column.
template <class T> struct Taps {
    int rows, columns, row_step, column_step;
    T* first;

    Taps backwards() const
    {
        T* const last = first + (rows - 1) * row_step + (columns - 1) * column_step;
        return {rows, columns, -row_step, -column_step, last};
    }
};

// y[i] = sum of w[k, l] x[i + k pitch + l], added to y or not, for n rounded up to whole blocks. Without keep() g++
// saves loads of x, and spills the sums for it. An innermost loop across one more line of the cache costs a quarter.
template <class T> __attribute__((aligned(64)))
void filter_line(const Taps<T>& w, const T* x, int pitch, T* y, int n, bool add)
{
    constexpr int size = Pack<T>::size;
    for (int i = 0; i < n; i += block<T>) {
        Pack<T> sum[registers] = {};
        if (add) unroll<registers>([&](auto r) { sum[r] = zqr::load(y + i + r * size); });
        const T *row = x + i, *taps = w.first;
        for (int k = 0; k < w.rows; k++, row += pitch, taps += w.row_step) {
            const T* tap = taps;
            for (int l = 0; l < w.columns; l++, tap += w.column_step) {
                const Pack<T> factor = all(*tap);
                unroll<registers>([&](auto r) { sum[r] += keep(zqr::load(row + l + r * size)) * factor; });
            }
        }
        unroll<registers>([&](auto r) { zqr::store(y + i + r * size, sum[r]); });
    }
}

// w[c step] += sum of x[i + c] y[i], some columns at once, for n rounded up to whole registers: zeros follow y.
template <int columns, class T> [[gnu::noinline]]
void correlate_columns(double* w, int step, const T* x, const T* y, int n)
{
    for (int i = 0; i < n;) {
        Pack<T> sum[columns] = {};
        for (const int end = std::min<int>(i + summed_at_once, n); i < end; i += Pack<T>::size) {
            const Pack<T> factor = zqr::load(y + i);
            unroll<columns>([&](auto c) { sum[c] += zqr::load(x + i + c) * factor; });
        }
        join(sum);
        unroll<columns>([&](auto c) { w[c * step] += sum[c].first(); });
    }
}

// w[k, l] += sum of x[i + k pitch + l] y[i].
template <class T> void correlate(const Taps<double>& w, const T* x, int pitch, const T* y, int n)
{
    constexpr int most = 5;
    for (int k = 0; k < w.rows; k++) for (int l = 0, columns; l < w.columns; l += columns) {
        columns = std::min(w.columns - l, most);
        unroll<most>([&](auto c) {
            if (columns == c + 1)
                correlate_columns<c + 1>(w.first + k * w.row_step + l * w.column_step, w.column_step,
                                         x + k * pitch + l, y, n);
        });
    }
}

// The work memory of a thread, and what it holds for some rows: the planes of one input, and a line for each output.
template <class T> struct Scratch {
    const Convolution<T>& c;
    const Side height = planes_along(c.height), width = planes_along(c.width);
    const int before = height.out - c.height.out, left = width.out - c.width.out;  // more outputs see an input than one
    const int pitch = width.out, planes = height.filter * width.filter;
    const int64_t line = int64_t(c.rows + before) * pitch;
    const int behind = block<T> + left;  // numbers that whole blocks read too
    const int rows = c.height.filter / c.height.step, more_rows = c.height.filter % c.height.step;
    const int columns = c.width.filter / c.width.step, more_columns = c.width.filter % c.width.step;
    T *const inputs, *const outputs;

    Scratch(const Convolution<T>& c, unsigned thread)
        : c(c), inputs(c.buffer + thread * size()), outputs(inputs + planes * line + behind) {}
    int64_t size() const { return (planes + c.outputs) * line + (1 + c.outputs) * behind; }

    T* output(int o) const { return outputs + o * (line + behind); }
    template <class W> W* filter(W* w, unsigned group, int output, int input) const
    {
        return w + ((group * c.outputs + output) * c.inputs + input) * c.width.filter * c.height.filter;
    }

    // f(filter, plane) for all planes of inputs.
    template <class W, class F> ZQR_INLINE void each_plane(W* w, const F& f) const
    {
        T* plane = inputs;
        for (int k = 0; k < height.filter; k++) for (int l = 0; l < width.filter; l++, plane += line) {
            f(Taps<W>{rows + (k < more_rows), columns + (l < more_columns), height.filter * c.width.filter,
                      width.filter, w + k * c.width.filter + l}, plane);
        }
    }
    // Output rows begin ... end - 1, each behind `margin` zeros and with zeros up to the pitch.
    void lay_out(const T* y, int begin, int end, int margin) const
    {
        const Side h{c.height.out, end - begin, 1, 1, begin}, w{c.width.out, pitch, 1, 1, -margin};
        for (unsigned o = 0; o < c.outputs; o++, y += c.plane_out()) {
            unfold(y, 1, h, w, output(o), line);
            std::fill_n(output(o) + (end - begin) * pitch, behind, T(0));
        }
    }
};

template <class T> int go_forward(Convolution<T>* p, T* x, T* y, T* w, T* b)
{
    const Convolution<T>& c = *p;
    const unsigned strips = (c.height.out + c.rows - 1) / c.rows;
    share<T>(c.images * c.groups * strips, [=, &c](unsigned from, unsigned to, unsigned thread) {
        const Scratch<T> s(c, thread);
        for (unsigned strip = from; strip < to; strip++) {
            const unsigned i = strip / strips, group = i % c.groups;
            const int begin = strip % strips * c.rows, rows = std::min<int>(c.rows, c.height.out - begin);
            for (unsigned k = 0; k < c.inputs; k++) {
                unfold(x + (i * c.inputs + k) * c.plane_in(), 1, s.height.part(begin, begin + rows + s.before), s.width,
                       s.inputs, s.line);
                for (unsigned o = 0; o < c.outputs; o++)
                    s.each_plane(s.filter(w, group, o, k), [&](const Taps<T>& taps, T* plane) {
                        filter_line(taps, plane, s.pitch, s.output(o), rows * s.pitch, k || plane != s.inputs);
                    });
            }
            for (unsigned o = 0; o < c.outputs; o++) {
                const Pack<T> bias = all(b ? b[group * c.outputs + o] : T(0));
                T* row = y + (i * c.outputs + o) * c.plane_out() + begin * c.width.out;
                const T* const end = s.output(o) + rows * s.pitch;
                for (const T* line = s.output(o); line < end; line += s.pitch, row += c.width.out)
                    cover<T>(c.width.out, [=](auto at) { at.store(row, at.load(line) + bias); });
            }
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_data(Convolution<T>* p, T* dx, T* dy, T* w, T*)
{
    const Convolution<T>& c = *p;
    share<T>(c.images * c.groups, [=, &c](unsigned from, unsigned to, unsigned thread) {
        const Scratch<T> s(c, thread);
        for (unsigned i = from; i < to; i++) {
            T* const gradients = dx + i * c.inputs * c.plane_in();
            std::fill_n(gradients, c.inputs * c.plane_in(), T(0));
            // Rows in the padding have no gradient.
            const int last = s.height.end(0);
            for (int begin = s.height.begin(s.height.filter - 1); begin < last; begin += c.rows) {
                const int end = std::min<int>(begin + c.rows, last);
                s.lay_out(dy + i * c.outputs * c.plane_out(), begin - s.before, end, s.left);
                for (unsigned k = 0; k < c.inputs; k++) {
                    for (unsigned o = 0; o < c.outputs; o++)
                        s.each_plane(s.filter(w, i % c.groups, o, k), [&](const Taps<T>& taps, T* plane) {
                            const int unseen = (s.before + 1 - taps.rows) * s.pitch + s.left + 1 - taps.columns;
                            filter_line(taps.backwards(), s.output(o) + unseen, s.pitch, plane, (end - begin) * s.pitch,
                                        o > 0);
                        });
                    fold(gradients + k * c.plane_in(), 1, s.height.part(begin, end), s.width, s.inputs, s.line);
                }
            }
        }
    }, c.threads);
    return DNN_SUCCESS;
}

template <class T> int to_filter(Convolution<T>* p, T* x, T* dy, T* dw, T*)
{
    const Convolution<T>& c = *p;
    share<T>(c.groups, [=, &c](unsigned from, unsigned to, unsigned thread) {
        const Scratch<T> s(c, thread);
        double *const first = s.filter(c.sums, from, 0, 0), *const last = s.filter(c.sums, to, 0, 0);
        std::fill(first, last, 0);
        for (unsigned image = 0; image < c.images; image++) for (unsigned group = from; group < to; group++) {
            const unsigned i = image * c.groups + group;
            for (int begin = 0; begin < c.height.out; begin += c.rows) {
                const int end = std::min<int>(begin + c.rows, c.height.out);
                s.lay_out(dy + i * c.outputs * c.plane_out(), begin, end, 0);
                for (unsigned k = 0; k < c.inputs; k++) {
                    unfold(x + (i * c.inputs + k) * c.plane_in(), 1, s.height.part(begin, end + s.before), s.width,
                           s.inputs, s.line);
                    for (unsigned o = 0; o < c.outputs; o++)
                        s.each_plane(s.filter(c.sums, group, o, k), [&](const Taps<double>& taps, T* plane) {
                            correlate(taps, plane, s.pitch, s.output(o), (end - begin) * s.pitch);
                        });
                }
            }
        }
        std::copy(first, last, s.filter(dw, from, 0, 0));
    }, c.threads);
    return DNN_SUCCESS;
}

// The zeros between rows also meet inputs, or elements of the filter, that have no part there. Times infinity they are
// NaN: then the gradients are computed again in another way. w tells: it holds these elements of the filter, or the
// gradients themselves.
template <class T, auto planes> int gradient(Convolution<T>* p, T* x, T* dy, T* w, T*)
{
    planes(p, x, dy, w, nullptr);
    if (std::isfinite(sum(w, p->groups * p->outputs * p->taps()))) return DNN_SUCCESS;
    Convolution<T> other = *p;
    other.destructor = nullptr;  // the memory is not its own yet
    if (use_products(&other)) use_definition(&other);
    const int status = other.compute(&other, x, dy, w, nullptr);
    if (other.destructor) other.destructor(&other);
    return status;
}

// Whether planes take less time than products, as measured.
template <class T> bool beat_products(const Convolution<T>& c)
{
    // How many elements of the filter meet a plane.
    const Side width = planes_along(c.width), height = planes_along(c.height);
    const double together = double(c.width.filter) * c.height.filter / (width.filter * height.filter);
    const double outputs = c.outputs, pixels = c.plane_out();
    if (c.inputs == 1 && c.outputs == 1) return together > 1 || (c.taps() > 1 && c.images == 1);
    // Each output takes a turn of its own, through the padding of the rows too. Gradients of data have rows of padding.
    return together >= 2 && together * pixels > 30 * outputs && outputs * outputs <= 1.5 * together &&
           outputs * width.out <= 8. * c.width.out &&
           (c.direction() != backward_data || outputs * (height.out - c.height.out) <= 4. * (c.height.out - 1));
}

} // namespace

template <class T> int use_planes(Convolution<T>* c)
{
    const Direction direction = c->direction();
    if (c->empty() || !beat_products(*c)) return DNN_NOT_IMPLEMENTED;
    c->threads = threads<T>().count();
    // Threads can't share the gradient of a filter here.
    if (direction == backward_filter && c->groups < c->threads && c->images > 1) return DNN_NOT_IMPLEMENTED;
    c->rows = 1;
    const Scratch<T> row(*c, 0);
    const int64_t rows = strip_bytes / sizeof(T) / ((row.planes + c->outputs) * int64_t(row.pitch)) - row.before;
    c->rows = std::clamp<int64_t>(rows, 1, std::max(row.height.out, 1));
    const uint64_t size = Scratch<T>(*c, 0).size();
    const uint64_t filters = direction == backward_filter ? uint64_t(c->groups) * c->outputs * c->taps() : 0;
    const uint64_t sums = (filters + 7) / 8 * 8;  // whole lines of the cache
    if (size > most_bytes / sizeof(T) / c->threads || sums > most_bytes / sizeof(double)) return DNN_ALLOCATION_FAILED;
    c->memory = (T*)zqr_serv_calloc(sums * sizeof(double) + c->threads * size * sizeof(T), 1, 64);
    if (!c->memory) return DNN_ALLOCATION_FAILED;
    c->sums = (double*)c->memory, c->buffer = (T*)(c->sums + sums);
    c->destructor = release<T>;
    c->compute = direction == backward_data     ? gradient<T, to_data<T>>
                 : direction == backward_filter ? gradient<T, to_filter<T>>
                                                : go_forward<T>;
    return DNN_SUCCESS;
}

template int use_planes(Convolution<float>*);
template int use_planes(Convolution<double>*);

} // namespace zqr::dnn
