// Sums over the entries of a matrix row, in the orders that callers have always got.
#pragma once

#include "spblas/common/columns.h"

namespace zqr::spblas {

// Numbers of 8 bytes go through registers in twos; for float, and mostly for complex double, all orders are `running`.
enum class Order {
    running,  // one after the other
    pairs,    // even and odd terms apart, the odd one out last
    eights,   // real: eight sums over the whole eights, the rest one after the other; complex: pairs of eights, then pairs
    blocks,   // from 64 terms on, 64 sums over whole blocks (complex double too), the rest one after the other
};

// sum + term(0) + ... + term(n - 1). A term takes an At and gives Numbers.
template <Order order, class Columns, int n_sums, class Term, class T = typename Columns::Number>
ZQR_INLINE Numbers<T, n_sums> add_terms(int n, Numbers<T, n_sums> sum, Term term)
{
    using Sum = Numbers<T, n_sums>;
    constexpr bool twos = sizeof(T) == 8;
    int done = 0;
    const auto add = [&](int count, int peel) ZQR_LAMBDA {
        sweep<T>(count, peel, [&](auto at) ZQR_LAMBDA { at.i += done; sum += term(at); }, sum.v);
        done += count;
    };
    if constexpr (order == Order::pairs && twos) {
        if constexpr (Columns::by_rows) {
            Sum odd = {};
            for (; done + 2 <= n; done += 2) {
                sum += term(At<T, false>{done});
                odd += term(At<T, false>{done + 1});
            }
            sum += odd;
        } else add(n, 0);
    }
    if constexpr (order == Order::eights && twos) {
        if constexpr (is_complex<T>) {
            add(n & ~7, 0);
            add(n & 7, 0);
        } else if (n >= 8) {
            Sum s[4] = {};
            for (; done + 8 <= n; done += 8)
                unroll<4>([&](auto k) ZQR_LAMBDA { s[k] += term(At<T, true>{done + 2 * k}); });
            s[0] = (s[0] + s[1]) + (s[2] + s[3]);
            join(s[0].v);
            sum += s[0];
        }
    }
    if constexpr (order == Order::blocks && sizeof(T) >= 8) {
        if (n >= 64) {
            done = n & ~63;
            Sum total = {};
            for (int k = 0; k < 64; k += Pack<T>::size) {
                Sum s = {};
                for (int i = k; i < done; i += 64) s += term(At<T, true>{i});
                total += s;
            }
            join(total.v);
            sum += total;
        }
    }
    for (; done < n; done++) sum += term(At<T, false>{done});
    return sum;
}

} // namespace zqr::spblas
