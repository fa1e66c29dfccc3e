#include "signal/gen/arrays.h"
#include "signal/kernels/direct.h"

namespace zqr::signal {

namespace {

template <class T> constexpr Terms complex_terms = sizeof(T) == 8 ? Terms::in_order : Terms::by_parity;

template <class T, class Source, class Sink>
void direct(Source x, Sink y, int n, int direction, const T* table, T* work)
{
    const auto load = [&](int q) ZQR_LAMBDA { return x.load1(q); };
    const auto store = [&](int k, Pack<Cx<T>> z) ZQR_LAMBDA { y.store1(k, z); };
    if (direction < 0) direct_dft<inverse, complex_terms<T>>(n, load, store, table, work);
    else direct_dft<forward, complex_terms<T>>(n, load, store, table, work);
}
template <class T> void direct_complex(const Cx<T>* x, Cx<T>* y, int n, int direction, const T* table, T* work)
{
    direct(Interleaved{x}, Interleaved{y}, n, direction, table, work);
}
template <class T>
void direct_split(const T* re, const T* im, T* y_re, T* y_im, int n, int direction, const T* table, T* work)
{
    direct(TwoArrays{re, im}, TwoArrays{y_re, y_im}, n, direction, table, work);
}

// Spectra of real numbers are in the order R0, R(n/2) if n is even, R1, I1, R2, I2 ...
template <class T> void direct_real_forward(const T* x, T* y, int n, const T* table, T* work)
{
    const int first = n % 2 ? -1 : 0;
    const auto fetch = [&](int q, T& s, T& d) ZQR_LAMBDA { s = x[q] + x[n - q]; d = x[q] - x[n - q]; };
    const auto put = [&](int k, T t) ZQR_LAMBDA { y[k ? 1 : 0] = t; };
    const auto finish = [&](int k, auto sum) ZQR_LAMBDA { store1((Cx<T>*)(y + first + 2 * k), sum.r[0]); };
    direct_dft<Terms::by_parity>(n, x[0], x[n / 2], fetch, put, finish, table, work);
}
template <class T> void direct_real_inverse(const T* x, T* y, int n, const T* table, T* work)
{
    const T* bins = n % 2 ? x - 1 : x;
    const auto fetch = [&](int k, T& s, T& d) ZQR_LAMBDA { s = 2 * bins[2 * k]; d = 2 * bins[2 * k + 1]; };
    const auto put = [&](int i, T t) ZQR_LAMBDA { y[i] = t; };
    const auto finish = [&](int i, auto sum) ZQR_LAMBDA {
        const auto z = sum.r[0].v;
        y[i] = z[0] + z[1];
        y[n - i] = z[0] - z[1];
    };
    direct_dft<Terms::by_parity>(n, x[0], n % 2 ? T(0) : x[1], fetch, put, finish, table, work);
}

} // namespace

#define ZQR_DIRECT(T, complex, real)                                                        \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft_Dir_##complex, direct_complex<T>)                    \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft_Dir_##real, direct_split<T>)                         \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftFwd_Dir_##real, direct_real_forward<T>)               \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownsrDftInv_Dir_##real, direct_real_inverse<T>)
ZQR_DIRECT(double, 64fc, 64f)
ZQR_DIRECT(float, 32fc, 32f)

} // namespace zqr::signal
