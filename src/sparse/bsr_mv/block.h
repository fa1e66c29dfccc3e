// One dense block of a sparse matrix
#pragma once

#include "common/simd.h"

namespace zqr::sparse {

template <bool by_rows, class T> struct Block {
    const T* at;
    int n;
    T operator()(int r, int c) const { return at[by_rows ? r * n + c : c * n + r]; }
};

// y += B f(x), where B consists of lines of n numbers, which are its rows or its columns
template <bool rows, class T, class F> ZQR_INLINE void add_block(int n, const T* lines, const T* x, T* y, F f)
{
    for (int l = 0; l < n; l++, lines += n) {
        if (rows) {
            Pack<T> sum = load1(y + l);
            sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA { sum += f(at.load(x)) * at.load(lines); }, sum);
            store1(y + l, sum);
        } else {
            const Pack<T> t = f(all(x[l]));
            sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA { at.store(y, at.load(y) + at.load(lines) * t); });
        }
    }
}

} // namespace zqr::sparse
