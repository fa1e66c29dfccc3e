// Transforms that leave the spectrum in the digit-reversed order in which it falls out, and their inverses. Every
// pass works in place on ordinary complex numbers, and a block has one twiddle for each of its parts.
#include "plan.h"
#include "signal/gen/butterfly.h"
#include "signal/kernels/direct.h"

namespace zqr::signal {
namespace {

// A pass takes transforms across the `length` parts of a block, m numbers each. The forward transform multiplies
// the parts by their twiddles before, the inverse by the conjugates after.
template <class T, int length, int sign, bool has_twiddles>
ZQR_INLINE void block_pass(const Cx<T>* src, Cx<T>* dst, int m, const Cx<T>* twiddles)
{
    using X = Pack<Cx<T>>;
    X w[length];
    // Part 0 needs no twiddle, so the table starts with that of part 1 and w[0] is never set.
    // Every use below is guarded by i > 0. Without twiddles the pointer may be null, and this line
    // is compiled out.
    if constexpr (has_twiddles) unroll<length - 1>([&](auto i) ZQR_LAMBDA { w[i + 1] = all(twiddles[i]); });
    // Each step loads all parts of its columns before it stores one, so src and dst may be the
    // same array.
    sweep<Cx<T>>(m, 0, [&](auto at) ZQR_LAMBDA {
        X x[length], y[length];
        unroll<length>([&](auto i) ZQR_LAMBDA {
            x[i] = at.load(src + i * m);
            // The sign is a template argument, so each direction has only its own multiplication:
            // here before the butterfly, or below after it.
            if constexpr (has_twiddles && sign == forward && i > 0) x[i] = rotated<sign>(x[i], w[i]);
        });
        dft<length, sign>(x, y);
        unroll<length>([&](auto i) ZQR_LAMBDA {
            if constexpr (has_twiddles && sign == inverse && i > 0) y[i] = rotated<sign>(y[i], w[i]);
            at.store(dst + i * m, y[i]);
        });
    });
}

// The same for any odd length, without twiddles if there are none.
template <class T, int sign>
void block_pass_of_any(const Cx<T>* src, Cx<T>* dst, int length, int m, const T* direct, const Cx<T>* twiddles,
    T* scratch)
{
    using X = Pack<Cx<T>>;
    // One column per round: the inputs and outputs of a transform lie m apart, and both pointers
    // move on by one number.
    for (int j = 0; j < m; j++, src++, dst++) {
        const auto input = [&](int i) ZQR_LAMBDA {
            const X x = load1(src + i * m);
            // Here twiddles are indexed by i itself, not i - 1 as in block_pass, because tables of
            // factors above largest_butterfly keep an entry for digit 0. That entry is skipped.
            return twiddles && i && sign == forward ? rotated<forward>(x, load1(twiddles + i)) : x;
        };
        const auto output = [&](int i, X y) ZQR_LAMBDA {
            store1(dst + i * m, twiddles && i && sign == inverse ? rotated<inverse>(y, load1(twiddles + i)) : y);
        };
        direct_dft<sign, Terms::in_order>(length, input, output, direct, scratch);
    }
}

template <class T, int length, int sign> void first_pass(const Cx<T>* src, Cx<T>* dst, int m)
{
    block_pass<T, length, sign, false>(src, dst, m, nullptr);
}
template <class T, int sign>
void first_pass_of_any(const Cx<T>* src, Cx<T>* dst, int length, int m, const T* direct, T* scratch)
{
    block_pass_of_any<T, sign>(src, dst, length, m, direct, nullptr, scratch);
}

// Runs `count` neighbouring blocks from block `start` on. Both pointers are those of the whole
// array, not of the first block.
template <class T, int fact, int sign>
void level_pass(const Cx<T>* src, Cx<T>* dst, int m, int start, int count, const Cx<T>* twiddles)
{
    // A block has fact * m numbers and fact - 1 twiddles. With fact 5 and m 4, block 2 starts at
    // number 40 and at twiddle 8.
    for (int b = start; b < start + count; b++)
        block_pass<T, fact, sign, true>(src + b * fact * m, dst + b * fact * m, m, twiddles + b * (fact - 1));
}
template <class T, int sign>
void level_pass_of_any(const Cx<T>* src, Cx<T>* dst, int fact, int m, int block, const T* direct,
    const Cx<T>* twiddles, T* scratch)
{
    // The twiddles of block 0 are 1.
    const bool rotates = sign == inverse || block > 0;
    const int at = block * fact * m;
    // The step is fact, not fact - 1, since digit 0 has its place in these tables: for factor 17,
    // block 2 reads from entry 34. A null pointer makes the pass skip the multiplications.
    const Cx<T>* const own = rotates ? twiddles + block * fact : nullptr;
    block_pass_of_any<T, sign>(src + at, dst + at, fact, m, direct, own, scratch);
}

// Holds the arguments of one transform and orders its passes. Level k splits each of its blocks
// into `factor` parts, and each part is a block of level k - 1.
template <class T, int sign> struct OutOfOrder {
    const DftPlan<T>& plan;
    const Cx<T>* const src;  // what level 0 of the inverse reads
    Cx<T>* const dst;
    // Only passes of factors without a case of their own get to use it. If the plan has none,
    // build_levels asks for no work memory.
    T* const scratch;

    // The pass between the whole transform and its blocks, which has no twiddles.
    void outer_pass(const Cx<T>* from) const
    {
        const auto& record = plan.levels[plan.last_level + 1];
        // Factor times columns of level 0 is the whole length. With levels of factors 4, 5 and 7
        // and an outer factor of 3 that is 4 * 105 = 420, and m is 140.
        const int m = plan.levels[0].factor * plan.levels[0].columns / record.factor;
        switch (record.factor) {
        case 3: return first_pass<T, 3, sign>(from, dst, m);
        case 5: return first_pass<T, 5, sign>(from, dst, m);
        case 7: return first_pass<T, 7, sign>(from, dst, m);
        case 11: return first_pass<T, 11, sign>(from, dst, m);
        case 13: return first_pass<T, 13, sign>(from, dst, m);
        default: return first_pass_of_any<T, sign>(from, dst, record.factor, m, record.direct, scratch);
        }
    }

    // Runs `count` blocks of level k from block `start` on. Blocks are numbered across the whole
    // transform, which is also the order of their twiddles in the table.
    void level(int k, int start, int count) const
    {
        // The stride of the record serves as m: the parts of a block are as long as the product of
        // the factors of the levels below.
        const auto& [fact, columns, m, run, direct, twiddles] = plan.levels[k];
        // The inverse starts with level 0, so that pass alone moves the data from src to dst. All
        // later ones must find their input in dst.
        const Cx<T>* const from = sign == inverse && k == 0 ? src : dst;
        switch (fact) {
        case 2: return level_pass<T, 2, sign>(from, dst, m, start, count, twiddles);
        case 3: return level_pass<T, 3, sign>(from, dst, m, start, count, twiddles);
        case 4: return level_pass<T, 4, sign>(from, dst, m, start, count, twiddles);
        case 5: return level_pass<T, 5, sign>(from, dst, m, start, count, twiddles);
        case 7: return level_pass<T, 7, sign>(from, dst, m, start, count, twiddles);
        case 11: return level_pass<T, 11, sign>(from, dst, m, start, count, twiddles);
        case 13: return level_pass<T, 13, sign>(from, dst, m, start, count, twiddles);
        }
        for (int b = start; b < start + count; b++)
            level_pass_of_any<T, sign>(from, dst, fact, m, b, direct, twiddles, scratch);
    }

    // Takes one block of level k through that level and all below it, the inverse in the opposite order.
    // Long blocks go down part by part, short ones level by level.
    void block(int b, int k) const
    {
        const auto& record = plan.levels[k];
        // This test has to agree with the one by which build_levels counts the runs, including the
        // exception for level 1. Otherwise the short branch would miss blocks or do some twice.
        if (record.factor * record.stride > DftLimits<T>::depth_first && k > 1) {
            if (sign == forward) level(k, b, 1);
            // Part i of block b is block b * factor + i one level down. The forward pass must come
            // before its parts and the inverse pass after them, as each reads what the other level
            // wrote.
            for (int i = 0; i < record.factor; i++) block(b * record.factor + i, k - 1);
            if (sign == inverse) level(k, b, 1);
        }
        else
            for (int i = 0; i <= k; i++) {
                const int j = sign == forward ? k - i : i;
                // `run` is the number of blocks of level j within one block of level k. With
                // factors 4, 5 and 7 and k = 2 the runs are 35, 7 and 1, so block 2 covers blocks
                // 70 to 104 of level 0, 14 to 20 of level 1 and itself.
                level(j, b * plan.levels[j].run, plan.levels[j].run);
            }
    }
};

} // namespace

template <class T, int sign> void out_of_order(const DftPlan<T>& plan, const Cx<T>* src, Cx<T>* dst, Cx<T>* work)
{
    const OutOfOrder<T, sign> passes{plan, src, dst, (T*)work};
    if (sign == forward) passes.outer_pass(src);
    // The outer factor is also the number of blocks of the last level. They are independent of
    // each other, so each is finished before the next begins.
    for (int b = 0; b < plan.levels[plan.last_level + 1].factor; b++) passes.block(b, plan.last_level);
    if (sign == inverse) passes.outer_pass(dst);
}

// The exported names are put together from the arguments: length 3 with Fwd and 64fc gives
// zqr_dft_r7v_ownscDftOutOrdFwd_Prime3_64fc.
#define FIRST(T, length, Direction, sign, s) \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftOutOrd##Direction##_Prime##length##_##s, first_pass<T, length, sign>)
#define LEVEL(T, fact, Direction, sign, s) \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftOutOrd##Direction##_Fact##fact##_##s, level_pass<T, fact, sign>)
// The template is defined in this source file, so other sources can link only to the
// instantiations made here. A new butterfly length needs its line here and a case in OutOfOrder.
#define OUT_OF_ORDER(T, Direction, sign, s)                                                       \
    template void signal::out_of_order<T, sign>(const DftPlan<T>&, const Cx<T>*, Cx<T>*, Cx<T>*); \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDft##Direction##_OutOrd_##s, out_of_order<T, sign>)            \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftOutOrd##Direction##_Prime_##s, first_pass_of_any<T, sign>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_ownscDftOutOrd##Direction##_Fact_##s, level_pass_of_any<T, sign>)   \
    FIRST(T, 3, Direction, sign, s)                                                               \
    FIRST(T, 5, Direction, sign, s)                                                               \
    FIRST(T, 7, Direction, sign, s)                                                               \
    FIRST(T, 11, Direction, sign, s)                                                              \
    FIRST(T, 13, Direction, sign, s)                                                              \
    LEVEL(T, 2, Direction, sign, s)                                                               \
    LEVEL(T, 3, Direction, sign, s)                                                               \
    LEVEL(T, 4, Direction, sign, s)                                                               \
    LEVEL(T, 5, Direction, sign, s)                                                               \
    LEVEL(T, 7, Direction, sign, s)                                                               \
    LEVEL(T, 11, Direction, sign, s)                                                              \
    LEVEL(T, 13, Direction, sign, s)
OUT_OF_ORDER(double, Fwd, forward, 64fc)
OUT_OF_ORDER(double, Inv, inverse, 64fc)
OUT_OF_ORDER(float, Fwd, forward, 32fc)
OUT_OF_ORDER(float, Inv, inverse, 32fc)

} // namespace zqr::signal
