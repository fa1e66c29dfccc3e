// Spectra of real numbers: the first half, in one of three orders.
#pragma once

#include <algorithm>

namespace zqr::signal {

// Orders of half a spectrum X(0) ... X(n/2). The transforms themselves know the first.
enum class Order {
    perm,  // X0, X(n/2) if n is even, then the others as (re, im): n numbers
    pack,  // the same with X(n/2) last
    ccs,   // all as (re, im)
};

template <Order order, class T> void reorder(T* x, int n)
{
    const bool even = n % 2 == 0;
    if (order == Order::pack && even) std::rotate(x + 1, x + 2, x + n);
    if (order == Order::ccs) {
        if (even) {
            x[n] = x[1];
            x[n + 1] = 0;
        }
        else std::copy_backward(x + 1, x + n, x + n + 1);
        x[1] = 0;
    }
}

// Back to perm, into dst, which may be src.
template <class T> void restore_pack(const T* src, T* dst, int n)
{
    const T middle = src[n - 1];
    if (n % 2) std::copy(src, src + n, dst);
    else {
        std::copy_backward(src + 1, src + n - 1, dst + n);
        dst[0] = src[0];
        dst[1] = middle;
    }
}
template <class T> void restore_ccs(const T* src, T* dst, int n)
{
    dst[0] = src[0];
    if (n % 2) std::copy(src + 2, src + n + 1, dst + 1);
    else {
        dst[1] = src[n];
        std::copy(src + 2, src + n, dst + 2);
    }
}
template <Order order, class T> void restore(const T* src, T* dst, int n)
{
    if (order == Order::pack) restore_pack(src, dst, n);
    if (order == Order::ccs) restore_ccs(src, dst, n);
}

} // namespace zqr::signal
