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
    if ((m == 1 && ldb == 1) || (n == 1 && lda == 1))
        sweep<T>(m * n, 0, [=](auto at) { at.store(b, f(at.load(a))); });
    // Short lines of b that lie whole KB apart share a few places in the cache. Faster loops have so many stores under
    // way that these push each other out, and take up to ten times as long.
    else if (m <= 16 && ldb * sizeof(T) % 1024 == 0)
        for (size_t j = 0; j < n; j++)
            for (size_t i = 0; i < m; i++) store1(b + j * ldb + i, f(load1(a + i * lda + j)));
    else if (n < size)
        for (; n--; a++, b += ldb) sweep<T>(m, 0, [=](auto at) { at.store(b, f(at.load(a, int(lda)))); });
    else if (m < size) turn_tiles<1>(m, n, a, lda, b, ldb, copy);
    else turn_tiles<size>(m, n, a, lda, b, ldb, copy);
}

} // namespace zqr::trans
