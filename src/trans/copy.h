// Copies of whole matrices: m lines of n elements, line i of the source at a + i * lda.
#pragma once

#include "trans/operation.h"
#include "trans/tiles.h"

namespace zqr::trans {

// b(j, i) = f(a(i, j))
template <class T, class F>
void copy_transposed(size_t m, size_t n, const F& f, const T* a, size_t lda, T* b, size_t ldb)
{
    constexpr size_t size = Pack<T>::size;
    const auto copy = [=](auto tile, const T* from, T* to) ZQR_LAMBDA {
        tile.store(to, ldb, transposed(apply(f, tile.load(from, lda))));
    };
    const size_t page = 4096, bytes = ldb * sizeof(T) | page, apart = bytes & -bytes;  // a power of two
    if ((m == 1 && ldb == 1) || (n == 1 && lda == 1))
        sweep<T>(m * n, 0, [=](auto at) { at.store(b, f(at.load(a))); });
    else if (n > 1 && n < size)  // all columns at once: they share the cache lines of a
        unroll<size>([&](auto columns) {
            if (int(n) == columns) sweep<T>(m, 0, [=](auto at) {
                unroll<columns>([&](auto j) { at.store(b + j * ldb, f(at.load(a + j, int(lda)))); });
            });
        });
    // Lines of b that lie such a power of two apart share few places in the cache. Faster loops have so many short ones
    // under way that these push each other out, and take up to ten times as long. The limits are measured.
    else if (n == 1 || (apart >= page / 4 && m <= apart / (size == 4 ? 96 : 176)))
        for (; n--; a++, b += ldb) sweep<T>(m, 0, [=](auto at) { at.store(b, f(at.load(a, int(lda)))); });
    else if (m < size) turn_tiles<1>(m, n, a, lda, b, ldb, copy);
    else if (sizeof(T) == 4 && apart >= page / 2)  // eight lines at a time fit there, 16 don't
        turn_tiles<size, 2>(m, n, a, lda, b, ldb, copy);
    else turn_tiles<size>(m, n, a, lda, b, ldb, copy);
}

} // namespace zqr::trans
