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

// sum + term(from) + ... + term(to - 1). A term takes an At and adds itself to a sum.
template <Order order, class Columns, class Term>
ZQR_INLINE typename Columns::Row add_terms(int from, int to, typename Columns::Row sum, Term term)
{
    using T = typename Columns::Number;
    using Row = typename Columns::Row;
    using Lanes = decltype(lanes<T>(sum));
    const auto add_pairs = [&](int count) ZQR_LAMBDA {
        const int end = from + (count & ~1);
        // Pairs fill the registers of complex numbers and of many columns. Others go best as they are.
        if constexpr (Columns::by_rows || (!is_complex<T> && Columns::width < 4)) {
            Row odd = {};
            for (; from < end; from += 2) {
                term(At<T, false>{from}, sum);
                term(At<T, false>{from + 1}, odd);
            }
            sum += odd;
        } else if (from < end) {
            Lanes pairs = lanes<T>(sum);
            for (; from < end; from += 2) term(At<T, true>{from}, pairs);
            sum = joined<Row>(pairs);
        }
        if (count & 1) term(At<T, false>{from++}, sum);
    };
    const int n = to - from;
    if (order != Order::running && n < 1) return sum;  // a row may end before it starts
    if constexpr (order == Order::pairs) add_pairs(n);
    if constexpr (order == Order::whole_eights || (order == Order::eights && is_complex<T>)) add_pairs(n & ~7);
    if constexpr (order == Order::eights && is_complex<T>) add_pairs(n & 7);
    if constexpr (order == Order::eights && !is_complex<T>) {
        if (n >= 8) {
            Lanes s[4] = {};
            for (; from + 8 <= to; from += 8)
                unroll<4>([&](auto k) ZQR_LAMBDA { term(At<T, true>{from + 2 * k}, s[k]); });
            sum += joined<Row>((s[0] + s[1]) + (s[2] + s[3]));
        }
    }
    if constexpr (order == Order::blocks) {
        if (n >= 64) {
            constexpr int size = Pack<T>::size;
            const int end = from + (n & ~63);
            Lanes total = {};
            for (int k = 0; k < 64; k += 4 * size) {  // a line of the cache
                Lanes s[4] = {};
                for (int i = from + k; i < end; i += 64)
                    unroll<4>([&](auto q) ZQR_LAMBDA { term(At<T, true>{i + q * size}, s[q]); });
                for (const Lanes& part : s) total += part;
            }
            from = end;
            sum += joined<Row>(total);
        }
    }
    for (; from < to; from++) term(At<T, false>{from}, sum);
    return sum;
}

} // namespace zqr::spblas
