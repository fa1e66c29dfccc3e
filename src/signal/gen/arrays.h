// Where complex numbers lie in memory: as (re, im), with real and imaginary parts in two arrays, or, between the
// passes of a mixed-radix transform, in blocks of as many real parts as fill a register, then their imaginary parts.
// load and store move a register of complex numbers, load1 and store1 one of them, load_block a block, store_part the
// real or imaginary half of one. x + i is the array from element i on, and so is x.from(i), at an address of its own;
// plain() takes blocks for ordinary complex numbers.
#pragma once

#include "signal/gen/lanes.h"

namespace zqr::signal {

template <class T> constexpr int block = Pack<T>::size;

// A block of the numbers y[0], y[1] ... for each transform in their lanes.
ZQR_INLINE void transpose(const Pack<Cx<double>>* y, Split<Vector<double>>* z)
{
    z[0] = {__builtin_shufflevector(y[0].v, y[1].v, 0, 2), __builtin_shufflevector(y[0].v, y[1].v, 1, 3)};
}
ZQR_INLINE void transpose(const Pack<Cx<float>>* y, Split<Vector<float>>* z)
{
    z[0] = {y[0].v, y[1].v};
    z[1] = {y[2].v, y[3].v};
    _MM_TRANSPOSE4_PS(z[0].re, z[0].im, z[1].re, z[1].im);
}

// p + i, as a pointer of which g++ knows nothing else. Otherwise it advances one for each row that a loop touches, and
// those don't fit the registers.
template <class T> ZQR_INLINE T* advanced(T* p, int i)
{
    p += i;
    asm("" : "+r"(p));
    return p;
}

template <class C> struct Interleaved {
    using T = Real<std::remove_const_t<C>>;
    using X = Pack<Cx<T>>;
    using Block = Split<Vector<T>>;
    C* x;

    ZQR_INLINE Interleaved operator+(int i) const { return {x + i}; }
    ZQR_INLINE X load1(int i) const { return zqr::load1(x + i); }
    ZQR_INLINE X load(int i) const { return zqr::load(x + i); }
    ZQR_INLINE X gather(int i, int stride) const { return zqr::gather(x + i, stride); }
    ZQR_INLINE Block load_block(int i) const
    {
        const Vector<T> a = load(i).v, b = load(i + block<T> / 2).v;
        if constexpr (sizeof(T) == 8) return {__builtin_shufflevector(a, b, 0, 2), __builtin_shufflevector(a, b, 1, 3)};
        else return {__builtin_shufflevector(a, b, 0, 2, 4, 6), __builtin_shufflevector(a, b, 1, 3, 5, 7)};
    }

    ZQR_INLINE void store1(int i, X z) const
    {
        if constexpr (X::size == 2) *(AnyDouble*)(x + i) = ((Doubles)z.v)[0];
        else zqr::store(x + i, z);
    }
    // The second number of a register of Cx<float>.
    ZQR_INLINE void store_second(int i, X z) const { *(AnyDouble*)(x + i) = ((Doubles)z.v)[1]; }
    ZQR_INLINE void store(int i, X z) const { zqr::store(x + i, z); }
    ZQR_INLINE void store_block(int i, Block z) const
    {
        if constexpr (sizeof(T) == 4) {
            store(i, {__builtin_shufflevector(z.re, z.im, 0, 4, 1, 5)});
            store(i + 2, {__builtin_shufflevector(z.re, z.im, 2, 6, 3, 7)});
        } else {
            store(i, {__builtin_shufflevector(z.re, z.im, 0, 2)});
            store(i + 1, {__builtin_shufflevector(z.re, z.im, 1, 3)});
        }
    }
    ZQR_INLINE Interleaved from(int i) const { return {advanced(x, i)}; }
    ZQR_INLINE Interleaved plain() const { return *this; }
};
template <class C> Interleaved(C*) -> Interleaved<C>;

// Work data: blocks are blocked, anything else is as above.
template <class C> struct Blocked : Interleaved<C> {
    using typename Interleaved<C>::T, typename Interleaved<C>::Block;

    ZQR_INLINE Blocked operator+(int i) const { return {{this->x + i}}; }
    ZQR_INLINE Block load_block(int i) const
    {
        const T* at = (const T*)(this->x + i);
        return {zqr::load(at).v, zqr::load(at + block<T>).v};
    }
    ZQR_INLINE void store_block(int i, Block z) const
    {
        T* at = (T*)(this->x + i);
        zqr::store(at, Pack<T>{z.re});
        zqr::store(at + block<T>, Pack<T>{z.im});
    }
    ZQR_INLINE Blocked from(int i) const { return {advanced(this->x, i)}; }
    ZQR_INLINE Interleaved<C> plain() const { return *this; }
};
template <class C> Blocked(C*) -> Blocked<C>;

template <class R> struct TwoArrays {
    using T = std::remove_const_t<R>;
    using X = Pack<Cx<T>>;
    using Block = Split<Vector<T>>;
    R *re, *im;

    ZQR_INLINE TwoArrays operator+(int i) const { return {re + i, im + i}; }
    ZQR_INLINE X load1(int i) const
    {
        if constexpr (sizeof(T) == 4) return {Vector<T>{re[i], im[i], 0, 0}};
        else return {Vector<T>{re[i], im[i]}};
    }
    ZQR_INLINE X gather(int i, int stride) const
    {
        if constexpr (sizeof(T) == 4) return {Vector<T>{re[i], im[i], re[i + stride], im[i + stride]}};
        else return load1(i);
    }
    ZQR_INLINE X load(int i) const
    {
        if constexpr (sizeof(T) == 8) return load1(i);
        else return {_mm_unpacklo_ps((Vector<T>)Doubles{load8(re + i)}, (Vector<T>)Doubles{load8(im + i)})};
    }
    ZQR_INLINE Block load_block(int i) const { return {zqr::load(re + i).v, zqr::load(im + i).v}; }

    ZQR_INLINE void store1(int i, X z) const
    {
        re[i] = z.v[0];
        im[i] = z.v[1];
    }
    ZQR_INLINE void store(int i, X z) const
    {
        store1(i, z);
        if constexpr (X::size == 2) store1(i + 1, {exchange<2>(z.v)});
    }
    ZQR_INLINE void store_block(int i, Block z) const
    {
        zqr::store(re + i, Pack<T>{z.re});
        zqr::store(im + i, Pack<T>{z.im});
    }
    ZQR_INLINE TwoArrays from(int i) const { return {advanced(re, i), advanced(im, i)}; }
    template <int part> ZQR_INLINE void store_part(Vector<T> v) const { zqr::store(part ? im : re, Pack<T>{v}); }
    ZQR_INLINE TwoArrays plain() const { return *this; }
};
template <class R> TwoArrays(R*, R*) -> TwoArrays<R>;

template <class Array> constexpr bool in_two_arrays = false;
template <class R> constexpr bool in_two_arrays<TwoArrays<R>> = true;

} // namespace zqr::signal
