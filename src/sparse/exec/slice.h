// Rows in slices: those of a slice lie side by side, so that registers hold one sum for each of them however short they
// are.
#pragma once

#include "common/simd.h"

namespace zqr::sparse {

// Entry k of row r is at k * height + r; `length` is that of all rows together.
template <class T> struct Slice {
    const T* values;
    const int* columns;
    int length;
};

// n registers of rows or n single rows
template <int n, bool whole, bool down, bool adds, class T, class Begin, class Finish, class... Slices>
ZQR_INLINE void take_rows(int row, int height, const T* x, Begin begin, Finish finish, const Slices&... slices)
{
    constexpr int width = whole ? Pack<T>::size : 1;
    Pack<T> sum[n];
    unroll<n>([&](auto g) ZQR_LAMBDA { sum[g] = begin(At<T, whole>{row + g * width}); });
    const auto apply = [&](const Slice<T>& a) ZQR_LAMBDA {
        for (int k = row; k < a.length + row; k += height)
            unroll<n>([&](auto g) ZQR_LAMBDA {
                const At<T, whole> at = {k + g * width};
                const Pack<T> product = at.load(a.values) * at.load(x, a.columns);
                sum[g] = adds ? sum[g] + product : sum[g] - product;
            });
    };
    (apply(slices), ...);
    unroll<n>([&](auto i) ZQR_LAMBDA {
        constexpr int g = down ? n - 1 - i : i;
        finish(At<T, whole>{row + g * width}, sum[g]);
    });
}

// finish(at, sum) for `rows` rows, where sum is begin(at) and all products of the row with x, added or subtracted
template <bool down, bool adds, class T, class Begin, class Finish, class... Slices>
ZQR_INLINE void walk(int rows, int height, const T* x, Begin begin, Finish finish, const Slices&... slices)
{
    int left = rows;
    const auto take = [&]<int n, bool whole>() ZQR_LAMBDA {
        for (constexpr int step = n * (whole ? Pack<T>::size : 1); left >= step; left -= step)
            take_rows<n, whole, down, adds>(down ? left - step : rows - left, height, x, begin, finish, slices...);
    };
    take.template operator()<4, true>();
    take.template operator()<2, true>();
    take.template operator()<1, true>();
    if (Pack<T>::size > 1) take.template operator()<1, false>();
}

} // namespace zqr::sparse
