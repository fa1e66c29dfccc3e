// Bit reversal: the number at i goes to the place whose binary digits are those of i backwards.
#pragma once

#include "common/simd.h"

namespace zqr {

// Memory of 4, 8 or 16 bytes that is only moved.
template <int bytes> struct Bytes;
template <> struct Bytes<4> { typedef unsigned type __attribute__((may_alias, aligned(1))); };
template <> struct Bytes<8> { typedef AnyDouble type; };
template <> struct Bytes<16> { typedef float type __attribute__((vector_size(16), may_alias, aligned(1))); };

template <int bytes> ZQR_INLINE void swap_bytes(typename Bytes<bytes>::type* x, typename Bytes<bytes>::type* y)
{
    const typename Bytes<bytes>::type a = *x;
    *x = *y;
    *y = a;
}

// In place, by a list of fill_exchanges.
template <int bytes> void reverse_by_list(void* data, int n, const int* list)
{
    using E = typename Bytes<bytes>::type;
    if (n < 4) return;
    E *const x = (E*)data, *const y = x + n / 2;
    for (; *list; list += 2) {
        const int i = list[0] / 2, j = list[1] / 2;
        swap_bytes<bytes>(x + i, x + j);
        swap_bytes<bytes>(x + i + 1, y + j);
        swap_bytes<bytes>(y + i, x + j + 1);
        swap_bytes<bytes>(y + i + 1, y + j + 1);
    }
    do swap_bytes<bytes>(x + *list / 2 + 1, y + *list / 2);
    while (*++list);
}

// By the table of fill_reversal; n is 8 or at least 16.
template <int bytes> void reverse_in_place(void* x, int n, const int* table);
template <int bytes> void reverse_into(const void* x, void* y, int n, const int* table);

} // namespace zqr
