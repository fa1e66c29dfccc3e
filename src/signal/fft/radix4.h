// Power-of-two transforms in radix-4 passes, decimated in time. The first pass takes its numbers in bit-reversed order
// and needs no twiddles; each later one joins four neighbouring spectra to one. Between the passes data are Blocked,
// see gen/arrays.h, with positions unchanged.
//
// Passes have no direction. An inverse transform is the forward one of data whose parts are exchanged, bit for bit:
// the first pass stores them so, and the last exchanges them again.
#pragma once

#include "signal/gen/arrays.h"
#include "signal/gen/butterfly.h"

#include <algorithm>

// Loops over registers are not to be unrolled, even where their length is known: they need all registers as they are.
#define ZQR_ROLLED _Pragma("GCC unroll 1")

namespace zqr::signal {

// ---- Arrays

// Blocked data on a 16-byte boundary: instructions then take them from memory themselves.
template <class C> struct OnBoundary {
    using T = Real<std::remove_const_t<C>>;
    using Block = Split<Vector<T>>;
    C* x;

    ZQR_INLINE OnBoundary operator+(int i) const { return {x + i}; }
    ZQR_INLINE Block load_block(int i) const
    {
        const auto at = (const Vector<T>*)(x + i);
        return {at[0], at[1]};
    }
    ZQR_INLINE void store_block(int i, Block z) const
    {
        const auto at = (Vector<T>*)(x + i);
        at[0] = z.re;
        at[1] = z.im;
    }
    template <int part> ZQR_INLINE void store_part(Vector<T> v) const { ((Vector<T>*)x)[part] = v; }
};
template <class C> OnBoundary(C*) -> OnBoundary<C>;

// Whether real parts can be stored before the imaginary ones are known.
template <class Array>
constexpr bool parts_apart = requires(Array y, decltype(Array::Block::re) v) { y.template store_part<0>(v); };

template <class V> ZQR_INLINE Split<V> exchanged(Split<V> z) { return {z.im, z.re}; }

template <class Array> struct PartsExchanged : Array {
    using typename Array::Block;
    ZQR_INLINE PartsExchanged operator+(int i) const { return {Array::operator+(i)}; }
    ZQR_INLINE Block load_block(int i) const { return exchanged(Array::load_block(i)); }
    ZQR_INLINE void store_block(int i, Block z) const { Array::store_block(i, exchanged(z)); }
    template <int part> void store_part(decltype(Block::re)) const = delete;  // would hit what is still to be read
};
template <int sign, class Array> ZQR_INLINE auto directed(Array x)
{
    if constexpr (sign == forward) return x;
    else if constexpr (in_two_arrays<Array>) return Array{x.im, x.re};
    else return PartsExchanged<Array>{x};
}

// ---- First pass

// A transform of R numbers in each lane of x(0), x(1) ...: of the first lane to y, of a second to y + second.
template <int R, int sign, class Fetch, class T>
ZQR_INLINE void first_butterfly(Fetch x, OnBoundary<Cx<T>> y, int second)
{
    using X = Pack<Cx<T>>;
    X out[R];
    if constexpr (R == 4) dft4<sign>(Fetched{x}, out);
    else {
        constexpr T r = 0.7071067811865475;
        X even[4], odd[4];
        dft4<sign>(Fetched{[&](int j) ZQR_LAMBDA { return x(2 * j + 1); }}, odd);
        odd[1] = (odd[1] + turned<sign>(odd[1])) * r;
        odd[2] = turned<sign>(odd[2]);
        odd[3] = (turned<sign>(odd[3]) - odd[3]) * r;
        dft4<sign>(Fetched{[&](int j) ZQR_LAMBDA { return x(2 * j); }}, even);
        unroll<4>([&](auto k) ZQR_LAMBDA {
            out[k] = even[k] + odd[k];
            out[k + 4] = even[k] - odd[k];
        });
    }
    unroll<R / block<T>>([&](auto k) ZQR_LAMBDA {
        Split<Vector<T>> z[X::size];
        transpose(out + k * block<T>, z);
        directed<sign>(y).store_block(k * block<T>, z[0]);
        if constexpr (X::size == 2) directed<sign>(y + second).store_block(k * block<T>, z[1]);
    });
}

// From data in natural order, or from every `stride`-th number; `reversed` is the table of n / stride numbers.
// Neighbouring inputs belong to transforms far apart. Four of them go together, since they share cache lines.
template <int R, int sign, int stride = 1, class Source, class T>
ZQR_INLINE void first_pass(Source x, OnBoundary<Cx<T>> y, int n, const int* reversed)
{
    constexpr int lanes = block<T> / 2, together = 4 / stride;
    const int half = n / 2, part = stride * n / R, end = n / together;
    ZQR_ROLLED for (int i = 0; i < end; i += R, y = y + R) {
        const auto from = x + stride * reversed[i / (2 * stride)];
        unroll<together / lanes>([&](auto k) ZQR_LAMBDA {
            constexpr int first = k * lanes;
            const auto to = y + (first % 2 * half + first / 2 * (n / 4));
            first_butterfly<R, sign>([&](int j) ZQR_LAMBDA {
                return (from + j % (R / 2) * part).load(2 * j / R * (stride * half) + first);
            }, to, half);
        });
    }
}

// From data in bit-reversed order, which may be y itself.
template <int R, int sign, class Source, class T>
ZQR_INLINE void first_pass_reversed(Source x, OnBoundary<Cx<T>> y, int n)
{
    constexpr int lanes = block<T> / 2;
    for (int i = 0; i < n; i += R * lanes) {
        first_butterfly<R, sign>([&](int j) ZQR_LAMBDA {
            return x.gather(i + j / 4 + j / 2 % 2 * (R / 4) + j % 2 * (R / 2), R);
        }, y + i, R);
    }
}

// ---- Passes with twiddles

template <class T> using Twiddles = OnBoundary<const Cx<T>>;

// Holds a number in its registers. Without it g++ loads it again for each product, and loads set the pace.
template <class V> ZQR_INLINE Split<V> keep(Split<V> a)
{
    asm("" : "+x"(a.re), "+x"(a.im));
    return a;
}

// The sums of a radix-4 pass: of the number at x, of c, and of two others, whose sum and difference are given.
template <class Source, class Sink, class V>
ZQR_INLINE void join4(Source x, Split<V> c, Split<V> sum, Split<V> difference, Sink y, int quarter)
{
    const auto turn = turned<forward>(difference);
    Split<V> z[4];
    // One part after the other: half as many numbers are then alive, and eight registers hold them.
    unroll<2>([&](auto part) ZQR_LAMBDA {
        const auto of = [&](auto& z) ZQR_LAMBDA -> auto& { return part ? z.im : z.re; };
        const auto set = [&](int k, V value) ZQR_LAMBDA {
            of(z[k]) = value;
            if constexpr (parts_apart<Sink>) (y + k * quarter).template store_part<part>(value);
        };
        const auto a = x.load_block(0);
        const V even = of(a) + of(c), odd = of(a) - of(c);
        set(0, even + of(sum));
        set(2, even - of(sum));
        set(1, odd + of(turn));
        set(3, odd - of(turn));
    });
    if constexpr (!parts_apart<Sink>) unroll<4>([&](auto k) ZQR_LAMBDA { (y + k * quarter).store_block(0, z[k]); });
}

// Joins one block of frequencies of the spectra at x, x + quarter ... They are those of every fourth number, from 0, 2,
// 1 and 3 on, so w^2 comes before w; or in natural order.
enum Quarters { reversed_quarters, natural_quarters };
template <Quarters order = reversed_quarters, class Source, class Sink, class T>
ZQR_INLINE void radix4(Source x, int x_quarter, Sink y, int y_quarter, Twiddles<T> w)
{
    constexpr int second = order == natural_quarters ? 1 : 2;
    const auto rotated_leg = [&](int j, int power) ZQR_LAMBDA {
        return keep(rotated<forward>(keep((x + j * x_quarter).load_block(0)), w.load_block((power - 1) * block<T>)));
    };
    const auto b = rotated_leg(second, 1), d = rotated_leg(3, 3);
    const auto sum = keep(b + d), difference = keep(b - d);
    join4(x, rotated_leg(3 - second, 2), sum, difference, y, y_quarter);
}

// With a constant quarter no address is calculated but the block's.
template <int quarter, class Array, class T> ZQR_INLINE void radix4_blocks(Array x, int n, const Cx<T>* twiddles)
{
    ZQR_ROLLED for (int i = 0; i < n; i += 4 * quarter)
        unroll<quarter / block<T>>([&](auto k) ZQR_LAMBDA {
            const Array at = x + i + k * block<T>;
            radix4(at, quarter, at, quarter, Twiddles<T>{twiddles + 3 * k * block<T>});
        });
}

// Joins `count` frequencies.
template <class Source, class Sink, class T>
ZQR_INLINE void radix4_pass(Source x, int x_quarter, Sink y, int y_quarter, int count, const Cx<T>* twiddles)
{
    const Cx<T>* const end = twiddles + 3 * count;
    ZQR_ROLLED for (Twiddles<T> w{twiddles}; w.x != end; w = w + 3 * block<T>, x = x + block<T>, y = y + block<T>)
        radix4(x, x_quarter, y, y_quarter, w);
}

template <class Source, class Sink, class T>
ZQR_INLINE void radix2_pass(Source x, Sink y, int half, const Cx<T>* twiddles)
{
    const Twiddles<T> w{twiddles};
    for (int i = 0; i < half; i += block<T>) {
        const auto b = keep(rotated<forward>(keep((x + half + i).load_block(0)), w.load_block(i)));
        const auto a = (x + i).load_block(0);
        (y + i).store_block(0, a + b);
        (y + half + i).store_block(0, a - b);
    }
}

// How far the spectra have been joined, and the twiddles of the next pass.
template <class T> struct Stage {
    int length;
    const Cx<T>* twiddles;
};
// Joins spectra until the next pass would make them longer than `longest`.
template <class T> __attribute__((noinline)) Stage<T> join(Cx<T>* x, int n, int longest, Stage<T> stage)
{
    constexpr int cached = 16384 / sizeof(Cx<T>);
    const int part = n / 4;
    if (n > cached && 4 * stage.length <= part) {
        Stage<T> joined = stage;
        for (int i = 0; i < n; i += part) joined = join(x + i, part, std::min(part, longest), stage);
        stage = joined;
    }
    const OnBoundary work{x};
    for (; 4 * stage.length <= longest; stage.twiddles += 3 * stage.length, stage.length *= 4) {
        const int quarter = stage.length;
        if (quarter == 4) radix4_blocks<4>(work, n, stage.twiddles);
        else if (quarter == 8) radix4_blocks<8>(work, n, stage.twiddles);
        else if (quarter == 16) radix4_blocks<16>(work, n, stage.twiddles);
        else
            for (int i = 0; i < n; i += 4 * quarter)
                radix4_pass(work + i, quarter, work + i, quarter, quarter, stage.twiddles);
    }
    return stage;
}

// From spectra of stage.length numbers to all n, the last pass into y.
template <class T, class Sink> ZQR_INLINE void finish(Cx<T>* x, Sink y, int n, Stage<T> stage)
{
    const bool last_halves = sizeof(T) == 4 && __builtin_ctz(n) % 2;
    stage = join(x, n, last_halves ? n / 2 : n / 4, stage);
    if (last_halves) radix2_pass(OnBoundary{x}, y, n / 2, stage.twiddles);
    else radix4_pass(OnBoundary{x}, n / 4, y, n / 4, n / 4, stage.twiddles);
}

// f(the length of the first pass). Single precision keeps an odd factor 2 for the last pass instead.
template <class T, class F> ZQR_INLINE void with_first_length(int n, F f)
{
    if (sizeof(T) == 8 && __builtin_ctz(n) % 2) f(std::integral_constant<int, 8>{});
    else f(std::integral_constant<int, 4>{});
}

} // namespace zqr::signal
