// Windows reduced to their largest, smallest or mean element, in any number of dimensions.
#include "dnn/layout.h"
#include "dnn/steps.h"
#include <emmintrin.h>

namespace zqr::dnn {
namespace {

constexpr std::integral_constant<int, 1> in_a_row;  // the step from one output to the next

template <class T> struct Pooling : DnnPrimitive {
    DnnLayout source, destination;  // of the forward direction, or of their gradients
    bool forward;
    unsigned algorithm, channels;
    int dimensions;                 // of a window
    struct Extent {
        int in, out, window, step, first;  // the first window starts at `first`, negative inside padding
        unsigned stride;                   // of the source

        int begin(int i) const { return std::max(i * step + first, 0); }
        int end(int i) const { return std::min(i * step + first + window, in); }
        // The outputs from i on whose windows are whole, or 1.
        int alike(int i) const
        {
            return end(i) - begin(i) < window ? 1 : std::min((in - end(i)) / step + 1, out - i);
        }
    } extent[30];
    Walk plane;                     // the elements of one channel of one image

    int run(void** resources);
    DnnLayout layout(unsigned slot) const;

    // Whether windows share elements
    bool overlap() const
    {
        return std::any_of(extent, extent + dimensions, [](const Extent& e) { return e.step < e.window; });
    }
    unsigned planes_at_once(unsigned in_line) const, outputs_at_once() const;

    // Outputs side by side whose windows have equal shapes, in one row or more, or one output in several planes.
    struct Run {
        int first, n, rows, planes;
        unsigned place;     // in the plane: the first element of the first window; the others lie along the axes
        unsigned window;    // so many elements
        const Axis* cells;
    };
    // Calls f(run) for all outputs. Several rows at once are quicker, single ones keep the order.
    template <class F> void each_run(int planes, bool single_rows, const F& f) const;
    // Calls f(first output, place, n, step from window to window, step from output to output) for the rows of a run;
    // places are from its own on.
    template <class F> void each_row(const Run& run, const F& f) const
    {
        if (run.planes > 1) return with_step(source.strides[dimensions], [&](auto step) {
            f(run.first, 0, run.planes, step, int(destination.strides[dimensions]));
        });
        const Extent& y = extent[dimensions > 1];
        with_step(extent[0].step * extent[0].stride, [&](auto step) {
            for (int i = 0; i < run.rows; i++) {
                f(run.first + i * extent[0].out, i * y.step * y.stride, run.n, step, in_a_row);
            }
        });
    }
    unsigned largest_window() const
    {
        unsigned n = 1;
        for (int k = 0; k < dimensions; k++) n *= std::min(extent[k].window, extent[k].in);
        return n;
    }
    // What the elements of a window are divided by, one number after the other.
    int divisors(const Axis* cells, T* divisor) const;
};

constexpr int longest_run = 256;

template <class T> template <class F> void Pooling<T>::each_run(int planes, bool single_rows, const F& f) const
{
    const Extent& x = extent[0];
    Axis cells[30];
    int output[30] = {}, first = 0;
    for (;;) {
        unsigned row = 0, window = 1;
        for (int k = 1; k < dimensions; k++) {
            const int begin = extent[k].begin(output[k]);
            cells[k] = {unsigned(std::max(extent[k].end(output[k]) - begin, 0)), extent[k].stride, 0};
            row += begin * extent[k].stride, window *= cells[k].n;
        }
        const int rows = dimensions > 1 && !single_rows && planes == 1 ? extent[1].alike(output[1]) : 1;
        for (int i = 0, n; i < x.out; i += n) {
            const int begin = x.begin(i);
            n = planes > 1 ? 1 : std::min(x.alike(i), longest_run);
            cells[0] = {unsigned(std::max(x.end(i) - begin, 0)), x.stride, 0};
            f(Run{first + i, n, rows, planes, row + begin * x.stride, window * cells[0].n, cells});
        }
        first += rows * x.out;
        if (dimensions == 1) return;
        output[1] += rows - 1;
        int k = 1;
        for (; k < dimensions && ++output[k] == extent[k].out; k++) output[k] = 0;
        if (k == dimensions) return;
    }
}

template <class T> int Pooling<T>::divisors(const Axis* cells, T* divisor) const
{
    const auto side = [=, this](unsigned k) {
        return algorithm == DNN_AVERAGE_INSIDE ? cells[k].n : unsigned(extent[k].window);
    };
    // Images are divided once, by the size of the window.
    if (dimensions == 2) return divisor[0] = side(0) * side(1), 1;
    for (int k = 0; k < dimensions; k++) divisor[k] = side(k);
    return dimensions;
}

constexpr unsigned piece = 64;

// Calls f(places, n, first) for the elements of a window, piece by piece. A window inside the padding has none.
template <class F> void in_pieces(unsigned window, const Axis* cells, int dimensions, unsigned at, const F& f)
{
    for (unsigned begin = 0; begin < window; begin += piece) {
        int place[piece], n = 0;
        visit(cells, dimensions, begin, std::min(begin + piece, window), at, 0, [&](unsigned j, unsigned) {
            place[n++] = j;
        });
        f(place, n, begin == 0);
    }
}

// ---- Forward

// v where it is more extreme than m, in one instruction instead of four.
template <bool largest, class T> ZQR_INLINE Pack<T> extreme(Pack<T> v, Pack<T> m)
{
    if constexpr (sizeof(T) == 4) return {largest ? _mm_max_ps(v.v, m.v) : _mm_min_ps(v.v, m.v)};
    else return {largest ? _mm_max_pd(v.v, m.v) : _mm_min_pd(v.v, m.v)};
}

// Places in a plane, one for each number of a register. Integers of 8 bytes would be four times slower.
template <class T> using Place = std::conditional_t<sizeof(T) == 4, int, double>;
template <class T> using Places = Vector<Place<T>>;

template <class T, bool largest> void extremes(const Pooling<T>& p, const T* x, T* y, int* places, int planes)
{
    p.each_run(planes, false, [&](const auto& run) {
        if (!run.window) p.each_row(run, [&](int output, int, int n, auto, auto apart) {
            for (int k = 0; k < n; k++) y[output + k * apart] = 0, places[output + k * apart] = -1;
        });
        in_pieces(run.window, run.cells, p.dimensions, run.place, [&](const int* cell, int cells, bool first) {
            p.each_row(run, [&](int output, int row, int n, auto step, auto apart) {
                constexpr bool one_plane = !std::is_same_v<decltype(apart), int>;
                T* const best = y + output;
                int* const place = places + output;
                sweep<T>(n, 0, [=](auto at) {
                    constexpr int size = at.whole ? Pack<T>::size : 1;
                    Pack<T> most = first ? load(at, x + row + cell[0], step) : load(at, best, apart);
                    Places<T> where = {}, lane = {};
                    for (int k = 0; k < size; k++) {
                        if (one_plane) lane[k] = row + (at.i + k) * step;
                        where[k] = first ? lane[k] + cell[0] : place[(at.i + k) * apart];
                    }
                    // Of equal ones the first stays.
                    for (int k = first; k < cells; k++) {
                        const Pack<T> v = load(at, x + row + cell[k], step);
                        const auto better = largest ? v.v > most.v : v.v < most.v;
                        most = extreme<largest>(v, most);
                        where = better ? lane + Place<T>(cell[k]) : where;
                    }
                    store(at, best, apart, most);
                    for (int k = 0; k < size; k++) place[(at.i + k) * apart] = where[k];
                });
            });
        });
    });
}

template <class T> void averages(const Pooling<T>& p, const T* x, T* y, int planes)
{
    p.each_run(planes, p.largest_window() > piece, [&](const auto& run) {
        T divisor[30];
        const int divisors = p.divisors(run.cells, divisor);
        const bool at_once = run.window && run.window <= piece;
        double total[longest_run];  // in single precision the sums of large windows would lose digits
        if (!at_once) std::fill_n(total, longest_run, 0);
        in_pieces(run.window, run.cells, p.dimensions, run.place, [&](const int* cell, int cells, bool) {
            p.each_row(run, [&](int output, int row, int n, auto step, auto apart) {
                sweep<T>(n, 0, [&, y, d = all(divisor[0])](auto at) {
                    Pack<T> s = {};
                    for (int k = 0; k < cells; k++) {
                        auto v = load(at, x + row + cell[k], step).v / d.v;
                        for (int l = 1; l < divisors; l++) v /= all(divisor[l]).v;
                        s.v += v;
                    }
                    store(at, y + output, apart, s);
                });
                if (!at_once) for (int k = 0; k < n; k++) total[k] += y[output + k * apart];
            });
        });
        if (!at_once) p.each_row(run, [&](int output, int, int n, auto, auto apart) {
            for (int k = 0; k < n; k++) y[output + k * apart] = total[k];
        });
    });
}

// ---- Backward

// These stand apart, so that their few variables stay in registers.
template <class T> [[gnu::noinline]]
void to_extremes(int planes, unsigned extent, T* dx, unsigned apart, const T* dy, const int* place, unsigned outputs,
                 unsigned n)
{
    for (; planes-- > 0; dx += apart, dy += outputs, place += outputs) {
        for (unsigned i = 0; i < n; i++) {
            if (unsigned(place[i]) < extent) dx[place[i]] += dy[i];  // the workspace may hold anything
        }
    }
}
template <class T, class Step> [[gnu::noinline]] void add(int n, const T* x, T* y, Step step)
{
    for (int k = 0; k < n; k++) y[k * step] += x[k];
}
// Adds one number for each plane to some sides of a window in it.
template <class T, class Step> [[gnu::noinline]]
void add_to_sides(int planes, const T* x, T* y, int apart, const int* side, int sides, int length, Step step)
{
    for (; planes-- > 0; x++, y += apart) {
        const T part = *x;  // it might lie in y for all that g++ knows
        for (int i = 0; i < sides; i++) {
            T* const to = y + side[i];
            for (int k = 0; k < length; k++) to[k * step] += part;
        }
    }
}

template <class T> void to_averages(const Pooling<T>& p, T* dx, const T* dy, int planes)
{
    p.each_run(planes, p.overlap(), [&](const auto& run) {
        if (!run.window) return;
        // Backwards through the window, so that each element gets its parts in the order of the outputs. But a single
        // output fills whole sides of it at once, unless planes lie side by side.
        const bool fills_sides = run.n == 1 && (run.planes == 1 || p.source.strides[p.dimensions] > 1);
        Axis back[30], side = {1, 1, 0};
        unsigned last = run.place;
        for (int k = 0; k < p.dimensions; k++) {
            Axis cells = run.cells[k];
            if (fills_sides && side.n == 1) std::swap(side, cells);
            back[k] = {cells.n, -cells.from, 0}, last += (cells.n - 1) * cells.from;
        }
        T divisor[30];
        const int divisors = p.divisors(run.cells, divisor);
        in_pieces(run.window / side.n, back, p.dimensions, last, [&](const int* cell, int cells, bool) {
            p.each_row(run, [&](int output, int row, int n, auto step, auto apart) {
                T part[longest_run];
                for (int k = 0; k < n; k++) part[k] = dy[output + k * apart];
                for (int l = 0; l < divisors; l++) {
                    for (int k = 0; k < n; k++) part[k] /= divisor[l];
                }
                if (fills_sides) with_step(side.from, [&](auto next) {
                    add_to_sides(n, part, dx + row, step, cell, cells, side.n, next);
                });
                else for (int i = 0; i < cells; i++) add(n, part, dx + row + cell[i], step);
            });
        });
    });
}

// ---- The primitive

// How many planes are taken together, of so many at equal distances. Registers hold outputs side by side in a row of
// one plane, or the same output of many planes. All limits are measured.
template <class T> unsigned Pooling<T>::planes_at_once(unsigned in_line) const
{
    constexpr unsigned many = 64;
    const bool averages = algorithm > DNN_MINIMUM;
    if (!forward && !averages) return many;  // they are only cleared together
    const unsigned outputs = destination.strides[dimensions];
    // Channels side by side are loaded at once. But outputs whole kilobytes apart push each other out of the cache. For
    // averages it is worse if pixels lie so: a plane alone loads a line of the cache for each number.
    const unsigned pixel = extent[0].stride * sizeof(T);
    const unsigned far = !averages || pixel % 1024 ? 1024 : pixel % 4096 ? 2048 : 4096;
    const bool crowded = forward && outputs * sizeof(T) % far == 0;
    if (source.strides[dimensions] == 1 && in_line >= 16 && !crowded) return many;

    unsigned row = 1;  // outputs side by side with whole windows
    for (int i = 0, n; i < extent[0].out; i += n) n = extent[0].alike(i), row = std::max<unsigned>(row, n);
    // Equal rows of a plane go together, so that larger planes are quick alone; but not where gradients overlap: there
    // only those with long rows are.
    const unsigned long_row = forward ? 4 : overlap() ? 23 : 8, small_plane = averages ? 48 : 100;
    // Few planes leave registers empty that many rows of a single one would fill.
    const unsigned enough = std::max(2 * row, forward ? std::min(outputs, 8u) : 0);
    return (row < long_row || outputs <= small_plane) && in_line >= enough ? many : 1;
}

// How many gradients of a plane go to their maxima before it is the next plane's turn. Planes side by side use the same
// lines of the cache, and maxima whole kilobytes apart push each other out of it, unless many windows share theirs.
template <class T> unsigned Pooling<T>::outputs_at_once() const
{
    const Extent& x = extent[0];
    const unsigned pixel = x.stride * sizeof(T);
    const bool shared = (x.window - 1) / x.step > 2;
    if (source.strides[dimensions] > 1 || shared || x.step * pixel % 2048) return destination.strides[dimensions];
    return pixel % 4096 ? 4 : 2;
}

template <class T> int Pooling<T>::run(void** resources)
{
    const unsigned last = source.dimension - 1, outputs = destination.strides[last - 1];
    const unsigned apart = source.strides[last - 1], images = source.sizes[last];
    // Planes at equal distances: those of an image, or of all of them.
    const unsigned in_line = source.strides[last] == channels * apart ? channels * images : channels;
    const unsigned together = planes_at_once(in_line), some = outputs_at_once();
    share<T>(channels * images, [&](unsigned begin, unsigned end, unsigned) {
        for (unsigned i = begin, n; i < end; i += n) {
            n = std::min({together, in_line - i % in_line, end - i});
            const unsigned in = i % in_line * apart + i / in_line * source.strides[last];
            T* const x = (T*)resources[forward ? DNN_SRC : DNN_DIFF_SRC] + in;
            T* const y = (T*)resources[forward ? DNN_DST : DNN_DIFF_DST] + i * outputs;
            int* const place = (int*)resources[DNN_WORKSPACE] + i * outputs;
            if (forward) {
                // Each output then reads a little of every plane, which no processor expects.
                if (n > 1 && outputs > 1) fetch(x, std::min<unsigned>(n * apart * sizeof(T), 1 << 15));
                if (algorithm == DNN_MAXIMUM) extremes<T, true>(*this, x, y, place, n);
                else if (algorithm == DNN_MINIMUM) extremes<T, false>(*this, x, y, place, n);
                else averages(*this, x, y, n);
                continue;
            }
            plane.each([=](unsigned at, unsigned, unsigned length, unsigned step, unsigned) {
                Axis row = {length, step, 0}, others = {n, apart, 0};
                if (n > 1 && apart < step) std::swap(row, others);
                if (row.from == 1 && others.from == row.n) row.n *= std::exchange(others.n, 1);
                for (T* to = x + at; others.n-- > 0; to += others.from) {
                    if (row.from == 1) std::fill_n(to, row.n, T(0));
                    else for (unsigned k = 0; k < row.n; k++) to[k * row.from] = 0;
                }
            });
            if (algorithm > DNN_MINIMUM) to_averages(*this, x, y, n);
            else for (unsigned k = 0; k < outputs; k += some) {
                to_extremes(n, plane.shape[0].extent(), x, apart, y + k, place + k, outputs,
                            std::min(some, outputs - k));
            }
        }
    });
    return DNN_SUCCESS;
}

template <class T> DnnLayout Pooling<T>::layout(unsigned slot) const
{
    if (slot == DNN_SRC || slot == DNN_DIFF_SRC) return source;
    DnnLayout l = destination;
    if (slot == DNN_WORKSPACE) l.elementSize = 4;  // places are integers in both precisions
    return l;
}

// Callers rely on which sizes pass, also where a difference wraps around: hence the unsigned arithmetic.
template <class T>
int plan(Pooling<T>& p, const unsigned* window, const unsigned* steps, const int* offsets, bool all_offsets)
{
    DnnLayout &in = p.source, &out = p.destination;
    const unsigned first = in.format == DNN_NBX_DATA;  // there the channels of a block come before the width
    out = in;
    p.dimensions = in.dimension - first - 2;
    for (int k = 0; k < p.dimensions; k++) {
        const unsigned size = in.sizes[first + k], w = window[k], step = steps[k], lead = offsets[k];
        if (int(step) <= 0 || int(w) <= 0) return DNN_BAD_ARGUMENT;
        const unsigned trail = all_offsets ? offsets[p.dimensions + k]
                                           : size - w - lead - (size - w + step - 2 * lead - 1) / step * step;
        if (int(size - lead - trail) < int(w)) return DNN_BAD_ARGUMENT;
        const unsigned outputs = (size - trail - w - lead) / step + 1, last = lead + step * (outputs - 1);
        if (int(last + w) <= 0 || int(last) >= int(size)) return DNN_BAD_ARGUMENT;
        out.sizes[first + k] = outputs;
        p.extent[k] = {int(size), int(outputs), int(w), int(step), int(lead), in.strides[k]};
    }
    if (first) return DNN_NOT_IMPLEMENTED;
    out = simple_layout<T>(out.dimension, out.sizes);
    out.flags = in.flags, out.elementSize = in.elementSize;
    p.channels = in.sizes[p.dimensions];
    Shape s;
    if (!usable<T>(in, s) || !usable<T>(out)) return DNN_BAD_ARGUMENT;
    s.rank -= 2;
    p.plane.plan(s, s);
    return DNN_SUCCESS;
}

template <class T>
int create(DnnPrimitive** out, void*, int direction, unsigned algorithm, const DnnLayout* source,
           const unsigned* window, const unsigned* steps, const int* offsets, unsigned border)
{
    if (!out || !source || !window || !steps || !offsets) return DNN_BAD_ARGUMENT;
    if (source->format == DNN_NBX_DATA ? source->dimension != 5 : source->dimension < 3 || source->dimension > 32)
        return DNN_BAD_ARGUMENT;
    if (algorithm < DNN_MAXIMUM || algorithm > DNN_AVERAGE_WINDOW) return DNN_BAD_ARGUMENT;
    if (border & ~DNN_ALL_OFFSETS) return DNN_NOT_IMPLEMENTED;
    const bool forward = direction == 1;
    const unsigned slots = forward ? bit(DNN_SRC) | bit(DNN_DST) : bit(DNN_DIFF_SRC) | bit(DNN_DIFF_DST);
    auto p = make<Pooling<T>>(pooling_kind, slots | bit(DNN_WORKSPACE));
    if (!p) return DNN_ALLOCATION_FAILED;
    p->source = *source, p->forward = forward, p->algorithm = algorithm;
    const int status = source->format > DNN_NBX_DATA ? DNN_BAD_ARGUMENT
                                                     : plan(*p, window, steps, offsets, border == DNN_ALL_OFFSETS);
    if (status) zqr_serv_free(p);
    else *out = p;
    return status;
}

template <class T, int direction>
int create_one_way(DnnPrimitive** out, void* attributes, unsigned algorithm, const DnnLayout* source,
                   const unsigned* window, const unsigned* steps, const int* offsets, unsigned border)
{
    return create<T>(out, attributes, direction, algorithm, source, window, steps, offsets, border);
}

// One body for every layout and number of dimensions; the record knows its direction.
template <class T> int pool(DnnPrimitive* p, void** resources) { return execute<Pooling<T>>(p, resources); }

} // namespace

ZQR_DNN_EXPORT(PoolingCreateCommon, create)
ZQR_DNN_EXPORT(PoolingCreateForward, create_one_way, 1)
ZQR_DNN_EXPORT(PoolingCreateBackward, create_one_way, 3)

ZQR_DNN_EXPORT(refPoolingForward, pool)
ZQR_DNN_EXPORT(refPoolingBackward, pool)
ZQR_DNN_EXPORT(refPoolingWithStridesForward, pool)
ZQR_DNN_EXPORT(refPoolingWithStridesBackward, pool)
ZQR_DNN_EXPORT(refPoolingNDForward, pool)
ZQR_DNN_EXPORT(refPoolingNDBackward, pool)

} // namespace zqr::dnn
