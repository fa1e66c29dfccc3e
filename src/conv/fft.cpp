// Convolution through spectra: operands among zeros, so that nothing wraps around.
#include "common/memory.h"
#include "conv/operands.h"
#include "services/forward.h"
#include "zqr/dfti.h"
#include "zqr/signal.h"
#include <algorithm>
#include <bit>
#include <cstdint>

extern "C" {
// Calls task(thread, threads, argument) on each thread.
int zqr_conv_do_parallel(void (*task)(int thread, int threads, void* argument), void* argument);
}
ZQR_FORWARD(zqr_conv_do_parallel)

namespace zqr::conv {
namespace {

// Calls body(first, end) for the share of each thread.
template <class Body> void share_out(int64_t n, const Body& body)
{
    struct Job { const Body& body; int64_t n; } job = {body, n};
    zqr_conv_do_parallel([](int thread, int threads, void* argument) {
        const auto& [body, n] = *(const Job*)argument;
        body(n * thread / threads, n * (thread + 1) / threads);
    }, &job);
}

template <class From, class To> void copy_shared(const Grid<From>& from, const Grid<To>& to)
{
    const int last = to.rank - 1;
    share_out(to.shape[last], [&](int first, int end) { copy(from, to, last, from.first, to.first, first, end); });
}

int convolve(const float* x, int nx, const float* y, int ny, float* w)
{
    return zqr_dft_r7v_rvosConv_32f(x, nx, y, ny, w);
}
int convolve(const double* x, int nx, const double* y, int ny, double* w)
{
    return zqr_dft_r7v_rvosConv_64f(x, nx, y, ny, w);
}

// ---- Lines, which the signal layer convolves. Complex ones are four products of their parts.

template <class N, class E>
int convolve_lines(const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const int* start,
                   const int* decimation)
{
    using R = Real<N>;
    constexpr int parts = is_complex<N> ? 2 : 1;
    const int nx = x.shape[0], ny = y.shape[0];
    const int64_t n = int64_t(nx) + ny - 1;

    constexpr bool same = std::is_same_v<E, R>;
    const bool x_in_place = same && x.step[0] == 1, y_in_place = same && y.step[0] == 1;
    const bool z_in_place = same && z.step[0] == 1 && z.shape[0] == n && !overlap(x, z) && !overlap(y, z);
    const Work<R> x_room(x_in_place ? 0 : int64_t(parts) * nx), y_room(y_in_place ? 0 : int64_t(parts) * ny);
    const Work<R> room(z_in_place ? 0 : (parts == 2 ? 3 : 1) * n);
    if (!x_room || !y_room || !room) return CONV_NO_MEMORY;

    const auto gather = [](const Grid<const E>& from, R* to) {
        const int n = from.shape[0];
        for (int i = 0; i < n; i++) {
            const N t = conv::to<N>(from.first[i * from.step[0]]);
            if constexpr (parts == 2) to[i] = t.re, to[n + i] = t.im;
            else to[i] = t;
        }
    };
    if (!x_in_place) gather(x, x_room);
    if (!y_in_place) gather(y, y_room);
    const R *xs = x_in_place ? (const R*)x.first : +x_room, *ys = y_in_place ? (const R*)y.first : +y_room;
    R* w = z_in_place ? (R*)z.first : +room;

    if (convolve(xs, nx, ys, ny, w)) return CONV_TRANSFORM_FAILED;
    if constexpr (parts == 2) {
        R *im = w + n, *t = im + n;
        if (convolve(xs + nx, nx, ys + ny, ny, t)) return CONV_TRANSFORM_FAILED;
        for (int i = 0; i < n; i++) w[i] -= t[i];
        if (convolve(xs, nx, ys + ny, ny, im) || convolve(xs + nx, nx, ys, ny, t)) return CONV_TRANSFORM_FAILED;
        for (int i = 0; i < n; i++) im[i] += t[i];
    }
    if (z_in_place) return CONV_OK;
    for (int i = 0; i < z.shape[0]; i++) {
        const int64_t at = *start + int64_t(i) * *decimation;
        if constexpr (parts == 2) z.first[i * z.step[0]] = to<E>(N(w[at], w[n + at]));
        else z.first[i * z.step[0]] = to<E>(w[at]);
    }
    return CONV_OK;
}

// ---- More dimensions

// The least number from n on without prime factors above 5.
int good_length(int n)
{
    for (;; n++) {
        int left = n;
        for (const int factor : {2, 3, 5})
            while (left % factor == 0) left /= factor;
        if (left == 1) return n;
    }
}

// What wraps around may fall on results that nobody asked for: transforms need no more room than an operand, than all
// from the first output on, or than all up to the last.
int64_t cyclic_length(int nx, int ny, int first, int outputs, int decimation)
{
    const int64_t all = int64_t(nx) + ny - 1, end = first + (outputs - int64_t(1)) * decimation + 1;
    return std::max({int64_t(nx), int64_t(ny), all - first, end});
}

// A committed descriptor for data of this shape in dense arrays of the shape `room`, where lines of reals have some for
// their spectrum. The backward transform undoes the forward one, and both are in place.
class Transform {
    DFTI_DESCRIPTOR_HANDLE handle = nullptr;

public:
    bool failed;

    template <class N> Transform(N, int rank, const int* shape, const int* room, double count)
    {
        int lengths[max_rank], steps[max_rank], reals[max_rank + 1] = {}, spectrum[max_rank + 1] = {};
        std::reverse_copy(shape, shape + rank, lengths);
        std::reverse_copy(steps, dense_steps(rank, room, steps) + rank, reals + 1);
        std::transform(reals, reals + rank, spectrum, [](int step) { return step / 2; });
        spectrum[rank] = 1;
        const auto create = sizeof(Real<N>) == 4 ? DftiCreateDescriptor_s_md : DftiCreateDescriptor_d_md;
        failed = create(&handle, is_complex<N> ? DFTI_COMPLEX : DFTI_REAL, rank, lengths) ||
                 (!is_complex<N> && (DftiSetValue(handle, DFTI_PACKED_FORMAT, DFTI_CCE_FORMAT) ||
                                     DftiSetValue(handle, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX) ||
                                     DftiSetValue(handle, DFTI_INPUT_STRIDES, reals) ||
                                     DftiSetValue(handle, DFTI_OUTPUT_STRIDES, spectrum))) ||
                 DftiSetValue(handle, DFTI_BACKWARD_SCALE, 1 / count) || DftiCommitDescriptor(handle);
    }
    ~Transform()
    {
        if (handle) DftiFreeDescriptor(&handle);
    }
    Transform(const Transform&) = delete;

    bool forward(void* x) { return !(failed |= DftiComputeForward(handle, x) != 0); }
    bool backward(void* x) { return !(failed |= DftiComputeBackward(handle, x) != 0); }
};

template <class N, class E>
int convolve_grids(const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z, const int* start,
                   const int* decimation)
{
    using Z = Cx<Real<N>>;
    int shape[max_rank], room[max_rank];
    double count = 1;
    for (int d = 0; d < z.rank; d++) {
        const int64_t n = cyclic_length(x.shape[d], y.shape[d], start[d], z.shape[d], decimation[d]);
        if (n > 1 << 30) return CONV_NO_MEMORY;
        const bool halve = d == 0 && !is_complex<N>;  // lines of an odd number of reals take up to half as long again
        count *= room[d] = shape[d] = halve ? 2 * good_length((n + 1) / 2) : good_length(n);
    }
    if (!is_complex<N>) room[0] += 2;
    const uint64_t size = std::min(count / shape[0] * room[0], 0x1p62);
    const Work<N> xs(size), ys(size);
    if (!xs || !ys) return CONV_NO_MEMORY;

    const auto place = [&](const Grid<const E>& from, N* among_zeros) {
        share_out(size, [=](int64_t first, int64_t end) { std::fill(among_zeros + first, among_zeros + end, N(0)); });
        Grid<N> to(z.rank, among_zeros, room);
        std::copy(from.shape, from.shape + z.rank, to.shape);
        copy_shared(from, to);
    };
    place(x, xs);
    place(y, ys);

    Transform transform(N(), z.rank, shape, room, count);
    if (transform.failed || !transform.forward(xs) || !transform.forward(ys)) return CONV_TRANSFORM_FAILED;
    Z *const a = (Z*)+xs, *const b = (Z*)+ys;
    share_out(size * sizeof(N) / sizeof(Z), [=](int64_t first, int64_t end) {
        sweep<Z>(end - first, 0, [=](auto at) { at.store(b + first, at.load(a + first) * at.load(b + first)); });
    });
    if (!transform.backward(ys)) return CONV_TRANSFORM_FAILED;

    Grid<const N> result(z.rank, ys, room);
    for (int d = 0; d < z.rank; d++) {
        result.first += start[d] * result.step[d];
        result.step[d] = int(unsigned(result.step[d]) * decimation[d]);  // a single output may have any decimation
    }
    copy_shared(result, z);
    return CONV_OK;
}
} // namespace

template <class N, class E>
int convolve_fastest(Operation operation, const Grid<const E>& x, const Grid<const E>& y, const Grid<E>& z,
                     const Window& window)
{
    // A correlation is the convolution with x turned round, whose first output has the lowest lag. What no output meets
    // is left out.
    const bool turn = operation == correlation;
    Grid<const E> from = turn ? x.reversed() : x, with = y;
    int start[max_rank] = {}, decimation[max_rank] = {1, 1};
    double products = z.count();
    for (int d = 0; d < z.rank; d++) {
        decimation[d] = window.decimation[d];
        const int64_t first = int64_t(window.start[d]) + (turn ? x.shape[d] - 1 : 0);
        const int64_t end = first + (z.shape[d] - int64_t(1)) * decimation[d] + 1;
        start[d] = first - from.crop(d, first - y.shape[d] + 1, end) - with.crop(d, first - x.shape[d] + 1, end);
        products *= std::min(from.shape[d], with.shape[d]);
    }

    // Few taps are faster one by one: that takes a time for each product, half as long again where floats are converted
    // for double arithmetic. All times here are counted in products.
    const double directly = products * (std::is_same_v<E, N> ? 1 : 1.5);
    if (z.rank == 1) {
        const double taps = std::min(from.shape[0], with.shape[0]), length = std::max(from.shape[0], with.shape[0]);
        // The signal layer computes whole lines, and copying what is wanted takes as long as one more tap. It makes
        // four real products of a complex one, in the same time. From 64 taps on, spectra take a time for each element.
        const double by_line = (taps + 1) * length, by_spectra = taps < 64 ? by_line : 40 * (length + 6 * taps);
        const bool copies = is_complex<N> || z.shape[0] < length + taps - 1 || z.step[0] != 1;
        const int later = is_complex<N> ? 0 : 600;  // one by one, real products begin so much later
        if (!copies || directly + later > std::min(by_line, by_spectra))
            return convolve_lines<N, E>(from, with, z, start, decimation);
    } else {
        // Transforms take a time for each element and pass, and some for their plan.
        double elements = 1;
        for (int d = 0; d < z.rank; d++)
            elements *= cyclic_length(from.shape[d], with.shape[d], start[d], z.shape[d], decimation[d]);
        const int passes = std::bit_width(uint64_t(std::min(elements, 0x1p62)));
        if (directly > (is_complex<N> ? 3 : 6) * passes * (elements + 500))
            return convolve_grids<N, E>(from, with, z, start, decimation);
    }
    return convolve_in_any_order<N>(from, with, z, start, decimation);
}

#define PAIR(name, E, N)                                                                                           \
    template int convolve_fastest<N>(Operation, const Grid<const E>&, const Grid<const E>&, const Grid<E>&,        \
                                     const Window&);
ZQR_CONV_PAIRS(PAIR)

} // namespace zqr::conv
