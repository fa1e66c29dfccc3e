// Sums over the entries of a matrix row, in the orders that callers have always got.
#pragma once

#include "spblas/common/columns.h"

namespace zqr::spblas {

enum class Order {
    running,       // one after the other
    pairs,         // even and odd terms apart, the odd one out last
    eights,        // real: eight sums over whole eights, then one after the other; complex: pairs of eights, then pairs
    whole_eights,  // pairs over the whole eights, the rest one after the other
    blocks,        // from 64 terms on, 64 sums over whole blocks, the rest one after the other
};

// Numbers of 8 bytes go through registers in twos. Others mostly keep to one sum, whatever the order.
template <class T> constexpr Order order_of(Order order)
{
    return sizeof(T) == 8 || (sizeof(T) == 16 && order == Order::blocks) ? order : Order::running;
}

// sum + term(0) + ... + term(n - 1). A term takes an At and adds itself to a sum.
template <Order order, class Columns, int width, class Term, class T = typename Columns::Number>
ZQR_INLINE Numbers<T, width> add_terms(int n, Numbers<T, width> sum, Term term)
{
    using Sum = Numbers<T, width>;
    int done = 0;
    const auto add_pairs = [&](int count) ZQR_LAMBDA {
        if constexpr (Columns::by_rows) {  // columns fill the registers
            Sum odd = {};
            for (const int end = done + (count & ~1); done < end; done += 2) {
                term(At<T, false>{done}, sum);
                term(At<T, false>{done + 1}, odd);
            }
            sum += odd;
            if (count & 1) term(At<T, false>{done++}, sum);
        } else {
            sweep<T>(count, 0, [&](auto at) ZQR_LAMBDA { at.i += done; term(at, sum); }, sum.v);
            done += count;
        }
    };
    if constexpr (order == Order::pairs) add_pairs(n);
    if constexpr (order == Order::whole_eights || (order == Order::eights && is_complex<T>)) {
        if (n < 1) return sum;  // a row may end before it starts
        add_pairs(n & ~7);
    }
    if constexpr (order == Order::eights && is_complex<T>) add_pairs(n & 7);
    if constexpr (order == Order::eights && !is_complex<T>) {
        if (n >= 8) {
            Sum s[4] = {};
            for (; done + 8 <= n; done += 8)
                unroll<4>([&](auto k) ZQR_LAMBDA { term(At<T, true>{done + 2 * k}, s[k]); });
            s[0] = (s[0] + s[1]) + (s[2] + s[3]);
            join(s[0].v);
            sum += s[0];
        }
    }
    if constexpr (order == Order::blocks) {
        if (n >= 64) {
            done = n & ~63;
            Sum total = {};
            for (int k = 0; k < 64; k += Pack<T>::size) {
                Sum s = {};
                for (int i = k; i < done; i += 64) term(At<T, true>{i}, s);
                total += s;
            }
            join(total.v);
            sum += total;
        }
    }
    for (; done < n; done++) term(At<T, false>{done}, sum);
    return sum;
}

} // namespace zqr::spblas
