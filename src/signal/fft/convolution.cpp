// Convolution of real numbers: y[k] = sum over j of x[k - j] h[j]. The longer sequence is the signal x, with n numbers,
// the shorter one the filter h, with m.
#include "signal/fft/fft.h"

#include <algorithm>
#include <zqr/signal.h>

namespace zqr::signal {
namespace {

// Convolution doesn't depend on the order of its operands, so they are swapped to make n >= m,
// which the code below relies on. Lengths are 64 bits wide, so that n + m - 1 can't overflow for
// two int lengths.
template <class T> struct Sequences {
    const T *x, *h;
    int64_t n, m;

    Sequences(const T* first, int first_length, const T* second, int second_length)
        : x(first), h(second), n(first_length), m(second_length)
    {
        if (n >= m) return;
        std::swap(x, h);
        std::swap(n, m);
    }
    int64_t results() const { return n + m - 1; }
};

int fault(const void* x, int x_length, const void* h, int h_length, const void* y)
{
    if (!x || !h || !y) return null_pointer;
    return x_length < 1 || h_length < 1 ? bad_length : primitive_ok;
}

// ---- Direct sums

// Adds the products of a few numbers of the filter.
template <int taps, class T> void add_products(const T* x, int n, const T* h, T* y)
{
    Pack<T> factor[taps];
    for (int j = 0; j < taps; j++) factor[j] = all(h[j]);
    // One result near either end, where some taps fall outside x. The bounds of j keep i - j
    // between 0 and n - 1: for n = 8, 4 taps and i = 10, only x[7] h[3] is left.
    const auto add_end = [&](int i) {
        T sum = 0;
        for (int j = std::max(0, i - n + 1); j < taps && j <= i; j++) sum += x[i - j] * h[j];
        y[i] += sum;
    };
    const auto add = [&](const T* x, T* y) ZQR_LAMBDA {
        Pack<T> sum = load(x) * factor[0];
        for (int j = 1; j < taps; j++) sum += load(x - j) * factor[j];
        store(y, load(y) + sum);
    };
    constexpr int size = Pack<T>::size;
    int i = 0;
    for (; i < taps - 1; i++) add_end(i);
    // A load reaches back taps - 1 numbers, so this starts at i = taps - 1, and it stops while a
    // full double step still lies within x. What remains goes through add_end.
    for (; i + 2 * size <= n; i += 2 * size) {
        add(x + i, y + i);
        add(x + i + size, y + i + size);
    }
    for (; i < n + taps - 1; i++) add_end(i);
}
// Adds to y, so the caller must have set its n + m - 1 numbers. Taps h[j] and on contribute from
// y[j] on. For m = 11 and n >= 8, there are two passes of four taps and one of three; a shorter x
// takes its taps one by one.
template <class T> void add_convolution(const T* x, int n, const T* h, int m, T* y)
{
    int j = 0;
    if (n >= 8)
        for (; j + 4 <= m; j += 4) add_products<4>(x, n, h + j, y + j);
    switch (n < 8 ? 0 : m - j) {
    case 3: return add_products<3>(x, n, h + j, y + j);
    case 2: return add_products<2>(x, n, h + j, y + j);
    }
    for (; j < m; j++) add_products<1>(x, n, h + j, y + j);
}

// Goes through x in pieces, so that the passes over the filter reuse a short stretch of x and y. A
// piece's first m - 1 results already hold sums from the piece before, so just the numbers after
// them are cleared. With m = 3 and n = 5000, y[0] and y[1] are cleared first, then y[2] to
// y[4097], then y[4098] to y[5001]. y must not overlap x or h, as it is written while they are
// still read.
template <class T> void convolve_directly(const Sequences<T>& s, T* y)
{
    constexpr int cached = 4096;
    std::fill(y, y + s.m - 1, T(0));
    for (int i = 0; i < s.n; i += cached) {
        const int count = std::min<int>(cached, s.n - i);
        std::fill_n(y + i + s.m - 1, count, T(0));
        add_convolution(s.x + i, count, s.h, s.m, y + i);
    }
}

// ---- Products of spectra

int multiply(const double* x, double* y, int n) { return zqr_dft_r7v_rvosMulPerm_64f_I(x, y, n); }
int multiply(const float* x, float* y, int n) { return zqr_dft_r7v_rvosMulPerm_32f_I(x, y, n); }

// The smallest order whose power of two is at least n: 512 gives 9, 513 gives 10.
int order_above(int64_t n)
{
    int order = 0;
    while (int64_t(1) << order < n) order++;
    return order;
}

// One transform for all if the filter is long, else blocks of at least four times its length.
template <class T> int transform_order(const Sequences<T>& s)
{
    // With m = 100, n = 250 has 349 results and takes one transform of 512. n = 1000 also gets
    // 512, from 200 rounded up to 256 and doubled, but in blocks that yield 413 results each.
    return s.n < 3 * s.m ? order_above(s.results()) : order_above(2 * s.m) + 1;
}

// `work` has room for two transforms of the plan's length. The first m - 1 results of a block are spoilt by its end,
// and come from the block before.
template <class T> int convolve_spectra(const Sequences<T>& s, T* y, const FftSpec<T>* plan, T* work, void* buffer)
{
    const int length = 1 << plan->order, good = length - s.m + 1;
    T *const block = work, *const filter = work + length;
    std::fill(std::copy_n(s.h, s.m, filter), filter + length, T(0));
    int status = fft_real<forward, Order::perm>(filter, filter, plan, buffer);
    // Later blocks start m - 1 numbers early to make up for the spoilt results. With m = 100, n =
    // 1000 and length 512, the blocks take x from 0, 314 and 727 and give 413, 413 and 273
    // results. If the first block holds the whole signal, zeros fill the rest and nothing wraps
    // round, so its results are good to the end.
    for (int64_t done = 0; done < s.results() && !status;) {
        const int spoilt = done ? s.m - 1 : 0, start = done - spoilt;
        const int taken = std::min<int>(s.n - start, good + spoilt);
        const int count = std::min<int64_t>(s.results() - done, taken == s.n ? length : good);
        std::fill(std::copy_n(s.x + start, taken, block), block + length, T(0));
        status = fft_real<forward, Order::perm>(block, block, plan, buffer);
        // The product replaces the block and leaves the filter's spectrum for the next one. Both
        // are in the same perm order, as the multiplication requires.
        if (!status) status = multiply(filter, block, length);
        if (!status) status = fft_real<inverse, Order::perm>(block, block, plan, buffer);
        std::copy_n(block + spoilt, count, y + done);
        done += count;
    }
    return status;
}

constexpr int divide_inverse = 2;  // by the length: then nothing else has to be scaled

// Memory for the numbers comes first, then the transforms' buffer. Once the plan exists, it is
// released on success and failure alike.
template <class T> int convolve_allocating(const Sequences<T>& s, T* y)
{
    FftSpec<T>* plan;
    if (const int status = create_fft_plan<T, FftKind::real>(&plan, transform_order(s), divide_inverse, 0))
        return status;
    int buffer_size, status = fft_buffer_size<T, FftKind::real>(plan, &buffer_size);
    if (!status) {
        const int64_t numbers = 2 * int64_t(sizeof(T)) << plan->order;
        char* const work = allocate<char>(numbers + buffer_size);
        status = work ? convolve_spectra(s, y, plan, (T*)work, work + numbers) : no_memory;
        zqr_serv_deallocate(work);
    }
    release_fft_plan<T, FftKind::real>(plan);
    return status;
}

// ---- Choice

enum Method { automatic, direct, spectral, no_method };

// Callers pass more than the method; it is in the lowest byte.
Method method_of(int selector) { return Method(std::min(selector & 255, int(no_method))); }
// With m = 100, n = 412 has 511 results and is summed directly; n = 413 reaches 512 and goes
// through spectra.
template <class T> bool is_direct(const Sequences<T>& s, Method method)
{
    return method == direct || (method == automatic && (s.results() < 512 || s.m < 64));
}

template <class T> int convolve(const T* x, int x_length, const T* h, int h_length, T* y)
{
    if (const int bad = fault(x, x_length, h, h_length, y)) return bad;
    const Sequences<T> s(x, x_length, h, h_length);
    if (!is_direct(s, automatic)) return convolve_allocating(s, y);
    convolve_directly(s, y);
    return primitive_ok;
}

// ---- In the caller's memory: the plan, what its making needs, the transforms' buffer, two transforms

struct Layout {
    // Sizes in bytes of the areas, in the order in which they lie in memory. The two transforms
    // come last and have no field of their own.
    int spec, init, buffer;
    int64_t total;
};
template <class T> int lay_out(int order, Layout& areas)
{
    if (const int status =
            fft_plan_sizes<T, FftKind::real>(order, divide_inverse, 0, &areas.spec, &areas.init, &areas.buffer))
        return status;
    areas = {int(up64(areas.spec)), int(up64(areas.init)), int(up64(areas.buffer)), 0};
    // The sum is formed in 64 bits, because callers get the size as an int: a larger total is
    // refused instead of being cut.
    areas.total = int64_t(areas.spec) + areas.init + areas.buffer + up64(2 * int64_t(sizeof(T)) << order) + 64;
    return areas.total > INT32_MAX ? bad_order : primitive_ok;
}

template <class T> int buffer_size(int x_length, int h_length, Method method, int* size)
{
    // Only the lengths matter here, so there are no sequences to point to. A direct sum reports 64
    // bytes though it uses none, since convolve_in refuses null memory for either method.
    const Sequences<T> s(nullptr, x_length, nullptr, h_length);
    *size = 64;
    if (is_direct(s, method)) return primitive_ok;
    Layout areas;
    const int status = lay_out<T>(transform_order(s), areas);
    *size = status ? 0 : areas.total;
    return status;
}
int any_buffer_size(int x_length, int h_length, int type, int selector, int* size)
{
    constexpr int single = 13, double_precision = 19;
    // Passing size for the three pointers tests it for null along with the lengths.
    if (const int bad = fault(size, x_length, size, h_length, size)) return bad;
    const Method method = method_of(selector);
    if (method == no_method) return bad_method;
    if (type == single) return buffer_size<float>(x_length, h_length, method, size);
    if (type == double_precision) return buffer_size<double>(x_length, h_length, method, size);
    *size = 0;
    return bad_type;
}

template <class T> int convolve_in(const T* x, int x_length, const T* h, int h_length, T* y, int selector, char* memory)
{
    if (!memory) return null_pointer;
    if (const int bad = fault(x, x_length, h, h_length, y)) return bad;
    const Method method = method_of(selector);
    if (method == no_method) return bad_method;
    const Sequences<T> s(x, x_length, h, h_length);
    if (is_direct(s, method)) {
        convolve_directly(s, y);
        return primitive_ok;
    }
    // The order and layout are worked out again as in buffer_size. The memory is therefore large
    // enough only if its size was asked for with the same lengths, type and method.
    const int order = transform_order(s);
    Layout areas;
    if (const int status = lay_out<T>(order, areas)) return status;
    char *const init = memory + areas.spec, *const buffer = init + areas.init;
    FftSpec<T>* plan;
    // The plan lives in the caller's memory, so there is nothing to release. Its making uses init;
    // the transforms use buffer and the numbers behind it.
    if (const int status = place_fft_plan<T, FftKind::real>(&plan, order, divide_inverse, 0, memory, init))
        return status;
    return convolve_spectra(s, y, plan, (T*)(buffer + areas.buffer), buffer);
}

// ---- Integers

int16_t saturated(int v) { return std::clamp(v, -32768, 32767); }

// v / 2^factor, rounded down.
int16_t scaled(int64_t v, int factor)
{
    // Shifting 64 bits by 64 or more is undefined; 63 already leaves just 0 or -1. A negative
    // factor multiplies: v is clamped first so that the shift can't overflow, and 16 places
    // suffice, as they take even 1 out of range. So -5 with factor 1 gives -3, and 3 with factor
    // -2 gives 12.
    if (factor >= 0) v >>= std::min(factor, 63);
    else v = std::clamp<int64_t>(v, -32768, 32767) << std::min(-int64_t(factor), int64_t(16));
    return std::clamp<int64_t>(v, -32768, 32767);
}

int convolve_integers(const int16_t* x, int x_length, const int16_t* h, int h_length, int16_t* y, int factor)
{
    if (const int bad = fault(x, x_length, h, h_length, y)) return bad;
    const Sequences<int16_t> s(x, x_length, h, h_length);
    // Exact sums are collected in 64 bits and scaled once at the end, so rounding happens once per
    // result. y is written after the last read of x and h and may overlap them.
    const auto sum = allocate<int64_t>(s.results() * int(sizeof(int64_t)));
    if (!sum) return no_memory;
    std::fill_n(sum, s.results(), 0);
    for (int j = 0; j < s.m; j++)
        for (int i = 0; i < s.n; i++) sum[i + j] += s.x[i] * s.h[j];
    for (int k = 0; k < s.results(); k++) y[k] = scaled(sum[k], factor);
    zqr_serv_deallocate(sum);
    return primitive_ok;
}

// ---- Cyclic convolutions of n real numbers a with n numbers b of one or two parts

template <int n, int parts, class Sum, class T> void convolve_cyclically(const T* a, const T* b, Sum* sum)
{
    // With b written twice in a row, the index size + i - j parts stays between parts and 2 size -
    // 1 and needs no modulo. Steps of whole parts keep real and imaginary parts apart: for n = 4
    // and two parts, i = 1 and j = 3 read b[3], again a second part.
    constexpr int size = n * parts;
    T twice[2 * size];
    for (int i = 0; i < 2 * size; i++) twice[i] = b[i % size];
    std::fill_n(sum, size, Sum(0));
    for (int j = 0; j < n; j++)
        for (int i = 0; i < size; i++) sum[i] += Sum(a[j] * twice[size + i - j * parts]);
}
template <int n, int parts> void cyclic(const float* a, const float* b, float* c)
{
    // Sums are kept apart until the end, so c may be the same array as a or b.
    float sum[n * parts];
    convolve_cyclically<n, parts>(a, b, sum);
    std::copy_n(sum, n * parts, c);
}

// Sums wrap at 32 bits. Shifts of 32 and more leave only the sign, or count modulo 32.
template <bool modulo> void cyclic_integers(const int16_t* a, const int16_t* b, int16_t* c, int factor)
{
    // Eight products of up to 2^30 can exceed 32 bits. Unsigned sums wrap, where signed ones would
    // be undefined.
    unsigned sum[8];
    convolve_cyclically<8, 1>(a, b, sum);
    // Negating as unsigned is defined even for the smallest int. With factor 33, the modulo form
    // shifts right by 1, while the other shifts by 31 and leaves 0 or -1; with -33 they shift left
    // by 1 and give 0.
    const unsigned distance = factor < 0 ? -unsigned(factor) : factor;
    const bool far = !modulo && distance > 31;
    for (int k = 0; k < 8; k++) {
        if (factor < 0) c[k] = far ? 0 : saturated(sum[k] << distance % 32);
        else c[k] = saturated(int(sum[k]) >> (far ? 31 : distance % 32));
    }
}
int cyclic_integers_entry(const int16_t* a, const int16_t* b, int16_t* c, int factor)
{
    cyclic_integers<true>(a, b, c, factor);
    return primitive_ok;
}

} // namespace

ZQR_EXPORT_AS(zqr_dft_r7v_rvosConv_64f, convolve<double>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConv_32f, convolve<float>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConv_16s_Sfs, convolve_integers)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConvolve_64f, convolve_in<double>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConvolve_32f, convolve_in<float>)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConvolveGetBufferSize, any_buffer_size)
ZQR_EXPORT_AS(zqr_dft_r7v_rvosConvCyclic8x8_16s_Sfs, cyclic_integers_entry)
ZQR_EXPORT_AS(zqr_dft_r7v_ownConv_64f, add_convolution<double>)
ZQR_EXPORT_AS(zqr_dft_r7v_ownConv_32f, add_convolution<float>)
ZQR_EXPORT_AS(zqr_dft_r7v_ownConvCyclic8x8_32f, cyclic<8, 1>)
ZQR_EXPORT_AS(zqr_dft_r7v_ownConvCyclic4x4_32f32fc, cyclic<4, 2>)
ZQR_EXPORT_AS(zqr_dft_r7v_ownConvCyclic8x8_16s_Sfs, cyclic_integers<false>)

} // namespace zqr::signal
