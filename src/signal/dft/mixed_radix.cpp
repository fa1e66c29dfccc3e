// Transforms of lengths with small factors, by decimation in time: a first pass without twiddles that reads the
// input in digit-reversed order, then for each level a pass that joins spectra. Between passes the numbers lie in
// the blocks of real and imaginary parts that the passes work on.
#include "ctx.h"
#include "kernels.h"

namespace zqr {
namespace {

// What a transform reads, and the first passes that read it.
template <class T> struct Interleaved {
    using Pass = PrimePass<T>;
    using AnyPass = AnyPrimePass<T>;
    const Cx<T>* x;

    Interleaved operator+(int n) const { return {x + n}; }
    template <class F, class... Args> void run(F pass, Args... args) const { pass(x, args...); }
};
template <class T> struct Separate {
    using Pass = SplitPrimePass<T>;
    using AnyPass = AnySplitPrimePass<T>;
    const T *re, *im;

    Separate operator+(int n) const { return {re + n, im + n}; }
    template <class F, class... Args> void run(F pass, Args... args) const { pass(re, im, args...); }
};

template <class T, int sign> struct MixedRadix {
    const DftCtx<T>& plan;
    T* const scratch;  // for the passes of large factors

    // The spectra that the pass of level k joins. Short ones go through each pass together; long ones are finished
    // one at a time, so that they are joined while they are still in the cache.
    template <class Input> void spectra(int k, Input src, Cx<T>* out) const
    {
        const auto& level = plan.factRec[k];
        const int last = plan.lastFact;
        if (k < last && level.fact * level.lenRest > DftLimits<T>::depth_first)
            for (int i = 0; i < level.fact; i++, out += level.lenRest) {
                spectra(k + 1, src + i * level.stride, out);
                join(k + 1, out, 1);
            }
        else {
            first_pass(src, out);
            for (int j = last; j > k; j--) join(j, out, plan.factRec[j].runLen);
        }
    }

    template <class Input> void first_pass(Input src, Cx<T>* out) const
    {
        const auto& [count, length, stride, starts, unused, twiddles] = plan.factRec[plan.lastFact];
        if (const auto pass = dft_kernel<typename Input::Pass>(sign, length))
            return src.run(pass, stride, out, count, starts, plan.pIdx);
        const auto pass = dft_kernel<typename Input::AnyPass>(sign);
        const T* const direct = plan.factRec[plan.lastFact + 1].pTabDirFact;
        for (int b = 0; b < starts; b++, out += count * length)
            (src + plan.pIdx[b]).run(pass, stride, out, length, count, direct, scratch);
    }

    void join(int k, Cx<T>* data, int blocks) const
    {
        const auto& [fact, length, stride, run, direct, twiddles] = plan.factRec[k];
        if (const auto pass = dft_kernel<TwiddlePass<T>>(sign, fact)) return pass(data, data, length, blocks, twiddles);
        const auto pass = dft_kernel<AnyTwiddlePass<T>>(sign);
        for (int b = 0; b < blocks; b++, data += fact * length) pass(data, data, fact, length, direct, twiddles, scratch);
    }
};

// Turns n blocked numbers into ordinary ones.
template <class T> void interleave(Cx<T>* x, int n)
{
    constexpr int lanes = 16 / sizeof(T);
    for (int k = 0; k < n; k += lanes) {
        T block[2 * lanes];
        memcpy(block, x + k, sizeof block);
        for (int i = 0; i < lanes; i++) x[k + i] = {block[i], block[lanes + i]};
    }
}

} // namespace

template <class T, int sign> void mixed_radix(const DftCtx<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work)
{
    const auto& [fact, length, stride, run, direct, twiddles] = plan.factRec[0];
    const int n = fact * length;
    const bool blocked = length % (16 / sizeof(T)) == 0;
    const bool in_place = src == dst;
    Cx<T>* const data = in_place ? work : dst;
    const auto scratch = (T*)(in_place ? aligned(work + n) : work);
    MixedRadix<T, sign>{plan, scratch}.spectra(0, Interleaved<T>{src}, data);

    if (const auto pass = dft_kernel<TwiddlePass<T>>(sign, fact)) return pass(data, dst, length, !blocked, twiddles);
    dft_kernel<AnyTwiddlePass<T>>(sign)(data, dst, fact, length, direct, twiddles, scratch);
    if (blocked) interleave(dst, n);
}

template <class T, int sign>
void mixed_radix_split(const DftCtx<T>& plan, const T* re, const T* im, T* dst_re, T* dst_im, Cx<T>* work)
{
    const auto& [fact, length, stride, run, direct, twiddles] = plan.factRec[0];
    const auto scratch = (T*)aligned(work + fact * length);
    MixedRadix<T, sign>{plan, scratch}.spectra(0, Separate<T>{re, im}, work);

    if (const auto pass = dft_kernel<ClosingPass<T>>(sign, fact)) return pass(work, dst_re, dst_im, length, twiddles);
    dft_kernel<AnyClosingPass<T>>(sign)(work, dst_re, dst_im, fact, length, direct, twiddles, scratch);
}

} // namespace zqr

using namespace zqr;

#define DRIVERS(s, T, Direction, sign)                                                                       \
    template void zqr::mixed_radix<T, sign>(const DftCtx<T>&, const Cx<T>*, Cx<T>*, Cx<T>*);                 \
    template void zqr::mixed_radix_split<T, sign>(const DftCtx<T>&, const T*, const T*, T*, T*, Cx<T>*);     \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft##Direction##_PrimeFact_##s##fc, mixed_radix<T, sign>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscrDft##Direction##_PrimeFact_##s##f, mixed_radix_split<T, sign>)
DRIVERS(64, double, Fwd, forward)
DRIVERS(64, double, Inv, inverse)
DRIVERS(32, float, Fwd, forward)
DRIVERS(32, float, Inv, inverse)

ZQR_EXPORT void zqr_dft_r7v_ownscDftReord_64fc(Cx<double>* x, int n) { interleave(x, n); }
