// Transforms of 2^order real numbers, through complex ones of half the length that take them in pairs.
#include "signal/fft/fft.h"
#include "signal/fft/transforms.h"
#include "signal/gen/real.h"

namespace zqr::signal {
namespace {

// ---- Recombination, see gen/real.h. Numbers 0 are left alone.

// The factors of bins k and k + 1: side by side for double, for float those of k + 1 before those of k.
ZQR_INLINE Split<Vector<double>> factors(const double* table) { return {load(table).v, load(table + 2).v}; }
// Four table values serve two bins in either precision, so callers step through the table alike.
ZQR_INLINE Split<Vector<float>> factors(const float* table)
{
    const Vector<float> w = load(table).v;
    return {spread<0>(w), spread<1>(w)};
}

// Each bin k is worked out together with bin m - k, and both are loaded before either is stored,
// so y may be x.
template <int sign>
ZQR_INLINE void recombine_two(const Cx<double>* x, Cx<double>* y, int k, int m, Split<Vector<double>> w)
{
    unroll<2>([&](auto i) ZQR_LAMBDA {
        Bin<double> a = load(x + k + i), b = load(x + m - k - i);
        recombine<sign>(a, b, spread<i>(w.re), spread<i>(w.im));
        store(y + k + i, a);
        store(y + m - k - i, b);
    });
}
template <int sign>
ZQR_INLINE void recombine_two(const Cx<float>* x, Cx<float>* y, int k, int m, Split<Vector<float>> w)
{
    // The register from the far end holds bins m - k - 1 and m - k, the partners of k + 1 and k.
    // Exchanging the halves of the near one lines them up: with m = 32 and k = 1, bins 2, 1 meet
    // 30, 31.
    Bin<float> a = {exchange<2>(load(x + k).v)}, b = load(x + m - k - 1);
    recombine<sign>(a, b, w.re, w.im);
    store(y + k, {exchange<2>(a.v)});
    store(y + m - k - 1, b);
}

// Bins 1 to m / 2 are visited in twos, which covers their partners too: for m = 8 the pairs are 1
// and 7, 2 and 6, 3 and 5, then 4 with itself. That middle bin is stored twice, and the second
// store stands.
template <int sign, class T> void recombine_all(const Cx<T>* x, Cx<T>* y, int m, const T* table)
{
    constexpr int fine = FftLimits<T>::fine_twiddles;
    if (2 * m <= 1 << FftLimits<T>::tabled_real) {
        for (int k = 1; k < m / 2; k += 2, table += 4) recombine_two<sign>(x, y, k, m, factors(table));
        return;
    }
    // Long tables would take longer to read than their products.
    const T* coarse = table + 2 * fine;
    // The fine table covers bins 1 to `fine`, and one coarse factor moves it on by `start`, so a
    // step handles bins start + 1 to start + fine and the next goes on without a gap.
    for (int start = 0; start < m / 2; start += fine, coarse += 2) {
        const Split<Vector<T>> block_twiddle = {all(coarse[0]).v, all(coarse[1]).v};
        for (int k = 1; k < fine; k += 2) {
            Split<Vector<T>> w = rotated<forward>(factors(table + 2 * (k - 1)), block_twiddle);
            // The halving and the added 1/2 can only come after the product, which needs plain
            // twiddles. Short forward tables go to recombine_two unchanged, so they have to
            // contain this already.
            if (sign == forward) w = {w.re * T(0.5), w.im * T(0.5) + T(0.5)};
            recombine_two<sign>(x, y, start + k, m, w);
        }
    }
}

// Bin 0 has to be set by the caller, as fft_real does before its own call.
template <class T> void recombine_forward(Cx<T>* x, int m, int, const T* table)
{
    recombine_all<forward>(x, x, m, table);
}
template <class T> void recombine_inverse(const Cx<T>* x, Cx<T>* y, int m, int, const T* table)
{
    recombine_all<inverse>(x, y, m, table);
}

} // namespace

// ---- Entries

template <int sign, Order order, class T> int fft_real(const T* x, T* y, const FftSpec<T>* plan, void* buffer)
{
    if (const int status = check(plan, spec_id<T>(FftKind::real), x, y)) return status;
    const int n = 1 << plan->order, m = n / 2;
    if (plan->order <= FftLimits<T>::small_real) {
        // The kernels read the perm layout, so other inputs are first rearranged into y and the
        // transform then runs in place.
        if (sign == inverse && order != Order::perm) {
            restore<order>(x, y, n);
            x = y;
        }
        if (is_scaled(*plan, sign)) dft_kernel<ScaledRealKernel<T>>(sign, n)(x, y, plan->factor);
        else dft_kernel<RealKernel<T>>(sign, n)(x, y);
        if (sign == forward) reorder<order>(y, n);
        return primitive_ok;
    }

    const WorkBuffer<T> work(buffer, plan->work_size);
    if (work.missing) return no_memory;
    const auto pairs = (Cx<T>*)y;
    if (sign == forward) {
        transform_complex<T, forward>(*plan, (const Cx<T>*)x, pairs, plan->order - 1, work.start);
        // The first complex number holds the sum of the even-placed inputs and that of the
        // odd-placed ones. Their sum is bin 0 and their difference bin n / 2; both are real and
        // share this place. Inputs 1, 2, 3, 4 have sums 4 and 6, which gives 10 and -2.
        pairs[0] = {y[0] + y[1], y[0] - y[1]};
        recombine_all<forward>(pairs, pairs, m, plan->recombination);
        reorder<order>(y, n);
    } else {
        // Only pack needs rearranging here. In ccs the bins from 1 on lie where perm has them, and
        // just the middle one is elsewhere, at x[n].
        if (order == Order::pack) {
            restore<order>(x, y, n);
            x = y;
        }
        const T first = x[0], middle = x[order == Order::ccs ? n : 1];
        recombine_all<inverse>((const Cx<T>*)x, pairs, m, plan->inverse_recombination);
        // Nothing is halved: 10 and -2 become 8 and 12, twice the sums 4 and 6. With the factor m
        // of the complex inverse this makes n in all, which a plan factor of 1/n cancels.
        pairs[0] = {first + middle, first - middle};
        transform_complex<T, inverse>(*plan, pairs, pairs, plan->order - 1, work.start);
    }
    return primitive_ok;
}

namespace {

// Works because fft_real allows x and y to be the same array. With ccs that array must reach
// beyond n values, as the middle bin is read from x[n].
template <int sign, Order order, class T> int fft_real_in_place(T* x, const FftSpec<T>* plan, void* buffer)
{
    return fft_real<sign, order>(x, x, plan, buffer);
}

} // namespace

#define ENTRY(name, s, ...)                                               \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##name##_##s, fft_real<__VA_ARGS__>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvosFFT##name##_##s##_I, fft_real_in_place<__VA_ARGS__>)
// The layout is a template argument, so its tests are settled at compile time for each entry.
#define PRECISION(s, T)                                                      \
    ENTRY(Fwd_RToPerm, s, forward, Order::perm, T)                           \
    ENTRY(Fwd_RToPack, s, forward, Order::pack, T)                           \
    ENTRY(Fwd_RToCCS, s, forward, Order::ccs, T)                             \
    ENTRY(Inv_PermToR, s, inverse, Order::perm, T)                           \
    ENTRY(Inv_PackToR, s, inverse, Order::pack, T)                           \
    ENTRY(Inv_CCSToR, s, inverse, Order::ccs, T)                             \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cRealRecombine_##s, recombine_forward<T>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_rvos_cCcsRecombine_##s, recombine_inverse<T>)
PRECISION(64f, double)
PRECISION(32f, float)

} // namespace zqr::signal
