// Transforms of lengths with small factors, by decimation in time: a first pass without twiddles that reads the
// input in digit-reversed order, then for each level a pass that joins spectra. Between passes the numbers lie in
// the blocks of real and imaginary parts that the passes work on.
#include "plan.h"
#include "exported.h"
#include "kernels.h"

#include <algorithm>

namespace zqr::signal {
namespace {

// What a transform reads, and the first passes that read it.
template <class T> struct Interleaved {
    using Pass = PrimePass<T>;
    using AnyPass = AnyPrimePass<T>;
    const Cx<T>* x;

    Interleaved operator+(int n) const { return {x + n}; }
    Cx<T> operator*() const { return *x; }
    template <class F, class... Args> void run(F pass, Args... args) const { pass(x, args...); }
};
template <class T> struct Separate {
    using Pass = SplitPrimePass<T>;
    using AnyPass = AnySplitPrimePass<T>;
    const T *re, *im;

    Separate operator+(int n) const { return {re + n, im + n}; }
    Cx<T> operator*() const { return {*re, *im}; }
    template <class F, class... Args> void run(F pass, Args... args) const { pass(re, im, args...); }
};

template <class T, int sign> class MixedRadix {
public:
    // `work` has what the plan's buffer holds beside the numbers.
    MixedRadix(const DftPlan<T>& plan, Cx<T>* work) : plan(plan), scratch((T*)work) {}

    // The spectra that the pass of level 0 joins.
    template <class Input> void run(Input src, Cx<T>* out)
    {
        const auto& top = plan.levels[0];
        if (!is_long(0)) return transform_short(0, src, out, plan.starts, 1);
        const int together = packs_input(plan) ? prepare_packing() : 1;
        for (int i = 0; i < top.factor; i += together) {
            branches = std::min(together, top.factor - i);
            transform(1, src + i, out + i * top.columns);
        }
    }

private:
    const DftPlan<T>& plan;
    T* scratch;  // for the passes of large factors

    // Branches of level 0 that go through the other levels side by side. Their inputs alternate in memory: copied
    // apart before each first pass, they share the cache lines that hold them.
    int branches = 1;
    Cx<T>* packed;
    int packed_step;
    int packed_starts[DftLimits<T>::depth_first / 2];

    int prepare_packing()
    {
        int k = 1;
        while (is_long(k)) k++;
        packed_step = plan.levels[k].stride;
        for (int i = 0; i < plan.levels[plan.last_level].run; i++) packed_starts[i] = plan.starts[i] / packed_step;
        packed = (Cx<T>*)scratch;
        scratch = (T*)(packed + packed_branches * DftLimits<T>::depth_first);
        return packed_branches;
    }

    bool is_long(int k) const { return is_depth_first(plan, k); }

    // The transform of level k, for all branches. Long ones are finished part by part, so that they are joined while
    // they are still in the cache.
    template <class Input> void transform(int k, Input src, Cx<T>* out) const
    {
        const auto& level = plan.levels[k];
        const int apart = plan.levels[0].columns, n = level.factor * level.columns;
        if (is_long(k)) {
            for (int i = 0; i < level.factor; i++) transform(k + 1, src + i * level.stride, out + i * level.columns);
            for (int b = 0; b < branches; b++) join(k, out + b * apart, 1);
        }
        else if (branches == 1) transform_short(k, src, out, plan.starts, 1);
        else {
            for (int i = 0; i < n; i++, src = src + level.stride)
                for (int b = 0; b < branches; b++) packed[b * n + i] = *(src + b);
            for (int b = 0; b < branches; b++)
                transform_short(k, Interleaved<T>{packed + b * n}, out + b * apart, packed_starts, packed_step);
        }
    }

    // Short ones go through each pass together. Level 0 is left to the caller.
    template <class Input>
    void transform_short(int k, Input src, Cx<T>* out, const int* starts, int step) const
    {
        const int last = plan.last_level;
        first_pass(src, out, starts, step);
        for (int j = last; j >= std::max(k, 1); j--) join(j, out, plan.levels[j].run);
    }

    template <class Input> void first_pass(Input src, Cx<T>* out, const int* starts, int step) const
    {
        const auto& [count, length, stride, groups, unused, twiddles] = plan.levels[plan.last_level];
        if (const auto pass = dft_kernel<typename Input::Pass>(sign, length))
            return src.run(pass, stride / step, out, count, groups, starts);
        const auto pass = dft_kernel<typename Input::AnyPass>(sign);
        const T* const direct = plan.levels[plan.last_level + 1].direct;
        for (int b = 0; b < groups; b++, out += count * length)
            (src + starts[b]).run(pass, stride / step, out, length, count, direct, scratch);
    }

    void join(int k, Cx<T>* data, int blocks) const
    {
        const auto& [fact, length, stride, run, direct, twiddles] = plan.levels[k];
        if (const auto pass = dft_kernel<TwiddlePass<T>>(sign, fact)) return pass(data, data, length, blocks, twiddles);
        const auto pass = dft_kernel<AnyTwiddlePass<T>>(sign);
        for (int b = 0; b < blocks; b++, data += fact * length)
            pass(data, data, fact, length, direct, twiddles, scratch);
    }
};

} // namespace

template <class T, int sign> void mixed_radix(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work)
{
    const auto& [fact, length, stride, run, direct, twiddles] = plan.levels[0];
    const int n = fact * length;
    if (has_replaced_passes(plan)) return (void)transform<T, sign>(plan, src, dst, n, work);
    const bool blocked = length % (16 / sizeof(T)) == 0;
    const bool in_place = src == dst;
    Cx<T>* const data = in_place ? work : dst;
    Cx<T>* const scratch = in_place ? aligned(work + n) : work;
    MixedRadix<T, sign>(plan, scratch).run(Interleaved<T>{src}, data);

    if (const auto pass = dft_kernel<TwiddlePass<T>>(sign, fact)) return pass(data, dst, length, !blocked, twiddles);
    dft_kernel<AnyTwiddlePass<T>>(sign)(data, dst, fact, length, direct, twiddles, (T*)scratch);
    if (blocked) Exported<T>::unblock(dst, n);
}

template <class T, int sign>
void mixed_radix_split(const DftPlan<T>& plan, const T* re, const T* im, T* dst_re, T* dst_im, Cx<T>* work)
{
    const auto& [fact, length, stride, run, direct, twiddles] = plan.levels[0];
    if (has_replaced_passes(plan)) return (void)transform_joined<T, sign>(plan, re, im, dst_re, dst_im, work);
    Cx<T>* const scratch = aligned(work + fact * length);
    MixedRadix<T, sign>(plan, scratch).run(Separate<T>{re, im}, work);

    if (const auto pass = dft_kernel<ClosingPass<T>>(sign, fact)) return pass(work, dst_re, dst_im, length, twiddles);
    dft_kernel<AnyClosingPass<T>>(sign)(work, dst_re, dst_im, fact, length, direct, twiddles, (T*)scratch);
}

#define DRIVERS(s, T, Direction, sign)                                                                       \
    template void signal::mixed_radix<T, sign>(const DftPlan<T>&, const Cx<T>*, Cx<T>*, Cx<T>*);             \
    template void signal::mixed_radix_split<T, sign>(const DftPlan<T>&, const T*, const T*, T*, T*, Cx<T>*); \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft##Direction##_PrimeFact_##s##fc, mixed_radix<T, sign>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscrDft##Direction##_PrimeFact_##s##f, mixed_radix_split<T, sign>)
DRIVERS(64, double, Fwd, forward)
DRIVERS(64, double, Inv, inverse)
DRIVERS(32, float, Fwd, forward)
DRIVERS(32, float, Inv, inverse)

} // namespace zqr::signal
