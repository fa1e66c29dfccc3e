// Sums of products for several outputs at once: taps in the lanes of a register, or neighbouring outputs.
#pragma once

#include "common/simd.h"
#include <algorithm>

namespace zqr::conv {

// Elements of E as numbers of the arithmetic N.
template <class N, bool whole, class E> ZQR_INLINE Pack<N> read(At<N, whole> at, const E* p, int step)
{
    if constexpr (std::is_same_v<N, E>) {
        if constexpr (whole && std::is_same_v<E, float>)
            if (step == 2) return {__builtin_shufflevector(load(p + 2 * at.i).v, load(p + 2 * at.i + 3).v, 0, 2, 5, 7)};
        return step == 1 ? at.load(p) : at.load(p, step);
    } else if constexpr (is_complex<N>) return {Doubles{p[at.i * step].re, p[at.i * step].im}};
    else if constexpr (!whole) return {Doubles{p[at.i * step], 0}};
    else if (step == 1) return {widen(p + at.i)};
    else return {Doubles{p[at.i * step], p[(at.i + 1) * step]}};
}

// A number in all lanes. One that needs no conversion comes straight from memory: by way of a local variable g++ stores
// a complex number in halves and waits to read it whole.
template <class N, class E> ZQR_INLINE Pack<N> everywhere(const E* p)
{
    if constexpr (std::is_same_v<N, E>) return gather(p, 0);
    else return all(to<N>(*p));
}

template <int registers, class N, class E> ZQR_INLINE void put(E* out, int step, const Pack<N> (&numbers)[registers])
{
    constexpr int size = Pack<N>::size;
    unroll<registers>([&](auto j) ZQR_LAMBDA {
        E* const to = out + j * size * step;
        if constexpr (std::is_same_v<N, E>)
            if (step == 1) return store(to, numbers[j]);
        N number[size];
        store(number, numbers[j]);
        for (int i = 0; i < size; i++) to[i * step] = conv::to<E>(number[i]);
    });
}

// to[i] = from[i * step]. Out of line, where it has the registers for itself.
template <class E> [[gnu::noinline]] void gather_line(const E* from, int step, int n, E* to)
{
    constexpr int size = Pack<E>::size;
    for (; n >= size; n -= size, from += size * step, to += size) store(to, read(At<E, true>{0}, from, step));
    for (; n > 0; n--, from += step) *to++ = *from;
}

// ---- Neighbouring taps take turns in the lanes

// sum[j] += taps[i] * signal[j * apart + i * signal_step] for n taps. In single precision only taps that lie side by
// side, as the signal must, have lanes of their own.
template <int outputs, class N, class E>
ZQR_INLINE void add_row(Pack<N> (&sum)[outputs], const E* taps, int taps_step, const E* signal, int signal_step,
                        int apart, int n)
{
    const auto run = [&](int taps_step, int signal_step, int peel) ZQR_LAMBDA {
        sweep<N>(n, peel, [&](auto at) ZQR_LAMBDA {
            const Pack<N> tap = read<N>(at, taps, taps_step);
            for (int j = 0; j < outputs; j++) sum[j] += read<N>(at, signal + j * apart, signal_step) * tap;
        }, sum);
    };
    if (taps_step == 1 && signal_step == 1) run(1, 1, 0);
    else run(taps_step, signal_step, sizeof(N) == 4 ? -1 : 0);
}

// ---- Neighbouring outputs stand in the lanes, and one product at a time goes to each sum

// Taps, the numbers of the signal that they meet for the first output, and how many they are
template <class E> struct Run { const E *taps, *signal; int count; };

// All that an output adds up, and from a number that it meets to the one that its neighbour meets with the same tap
template <class E> struct Taps {
    const Run<E> *begin, *end;
    int step, signal_step, apart;
};

// The registers, or with `whole` false single outputs, meet numbers `next` from each other.
template <bool whole, class N, int count, class E>
ZQR_INLINE void add_taps(Pack<N> (&sum)[count], Taps<E> taps, int place, int next, int apart)
{
    for (auto& t : sum) t = Pack<N>{};  // one by one: g++ clears an array by a slow instruction
    for (const Run<E>* run = taps.begin; run < taps.end; run++) {
        const E *tap = run->taps, *x = run->signal + place;
        for (int i = run->count; i > 0; i--, tap += taps.step, x += taps.signal_step) {
            asm("" : "+r"(x));  // else g++ may keep numbers for the next tap, and runs out of registers
            const Pack<N> t = everywhere<N>(tap);
            unroll<count>([&](auto j) ZQR_LAMBDA {
                sum[j] += read(At<N, whole>{0}, x + j * next, apart) * t;
            });
        }
    }
}

// Where some rows of outputs go, which meet numbers `next` from each other. Each row has at least a register of them.
template <class N, class E> struct Rows {
    int columns, count, next;
    E* out;
    int next_out;
    bool plain;  // they lie side by side and are complete

    // Calls sum(x, y, registers) for as many registers as are asked for at a time, and stores these or hands them to
    // put(x, y, registers). The last outputs of a row come twice if they fill no such group.
    template <int registers, class Sum, class Put> ZQR_INLINE void fill(const Sum& sum, const Put& put) const
    {
        constexpr int size = Pack<N>::size, width = registers * size;
        const int last = columns - width;
        const bool same = std::is_same_v<N, E> && plain;
        E* row = out;
        for (int y = 0; y < count; y++, row += next_out)
            for (int i = 0; i < columns; i += width) {
                const int x = std::min(i, last);
                Pack<N> t[registers];
                sum(x, y, t);
                if (same) {
                    unroll<registers>([&](auto j) ZQR_LAMBDA { store((N*)row + x + j * size, t[j]); });
                    continue;
                }
                Pack<N> kept[registers];  // else g++ splits all sums into their numbers
                unroll<registers>([&](auto j) ZQR_LAMBDA { kept[j] = keep(t[j]); });
                put(x, y, kept);
            }
    }
};

// These functions stand alone, so that their sums have all registers for themselves.
template <int step, int registers, class N, class E, class Put>
[[gnu::noinline]] void fill(Taps<E> taps, Rows<N, E> rows, const Put& put)
{
    const int apart = step ? step : taps.apart;
    rows.template fill<registers>([=](int x, int y, Pack<N> (&sum)[registers]) ZQR_LAMBDA {
        add_taps<true>(sum, taps, y * rows.next + x * apart, Pack<N>::size * apart, apart);
    }, put);
}
template <int step, class N, class E, class Put> void fill(Taps<E> taps, Rows<N, E> rows, const Put& put)
{
    constexpr int size = Pack<N>::size, many = is_complex<N> ? 4 : 5;  // one more, and g++ may run out of registers
    if (rows.columns >= many * size) fill<step, many>(taps, rows, put);
    else fill<step, 1>(taps, rows, put);
}
template <class N, class E, class Put> void fill(Taps<E> taps, Rows<N, E> rows, const Put& put)
{
    // Constants for the usual distances: the loops are too short to look each time.
    if (taps.apart == 1) fill<1>(taps, rows, put);
    else if (taps.apart == 2) fill<2>(taps, rows, put);
    else fill<0>(taps, rows, put);
}

// Adds a row of taps in each lane as add_row does for its output: taps that take turns there have sums of their own
// here, half of them at a time, which leaves registers for more outputs.
template <int registers, class N, class E>
ZQR_INLINE void add_row_to_each(Pack<N> (&total)[registers], const E* taps, int taps_step, const E* signal,
                                int signal_step, int apart, int n)
{
    constexpr int size = Pack<N>::size, half = size / 2;
    const auto run = [&](int taps_step, int signal_step, int apart, bool in_turns) ZQR_LAMBDA {
        const auto add = [=](Pack<N> (&sum)[registers], int i) ZQR_LAMBDA {
            const Pack<N> t = everywhere<N>(taps + i * taps_step);
            const E* const x = signal + i * signal_step;
            unroll<registers>([&](auto j) ZQR_LAMBDA { sum[j] += read(At<N, true>{j * size}, x, apart) * t; });
        };
        const int whole = in_turns ? n - n % size : 0;
        if (in_turns) unroll<half>([&](auto turn) ZQR_LAMBDA {
            Pack<N> sum[registers] = {}, other[registers] = {};
            if (!turn) std::copy_n(total, registers, sum);
#pragma GCC unroll 2
            for (int i = turn; i < whole; i += size) add(sum, i), add(other, i + half);
            unroll<registers>([&](auto j) ZQR_LAMBDA {
                sum[j] += other[j];
                total[j] = turn ? total[j] + sum[j] : sum[j];
            });
        });
        for (int i = whole; i < n; i++) add(total, i);
    };
    const bool dense = taps_step == 1 && signal_step == 1;
    if (dense && apart == 1) run(1, 1, 1, size > 1);
    else run(taps_step, signal_step, apart, size == 2 || (size == 4 && dense));
}

// A line of outputs
template <class N, class E>
[[gnu::noinline]] void fill_in_turns(const E* taps, int n, const E* signal, int count, E* out, int out_step)
{
    constexpr int registers = 2;
    const Rows<N, E> row = {count, 1, 0, out, 0, out_step == 1};
    row.template fill<registers>([=](int x, int, Pack<N> (&total)[registers]) ZQR_LAMBDA {
        for (auto& t : total) t = Pack<N>{};
        add_row_to_each(total, taps, 1, signal + x, 1, 1, n);
    }, [=](int x, int, const auto& sums) ZQR_LAMBDA { put(out + x * out_step, out_step, sums); });
}

} // namespace zqr::conv
