// Copies of whole matrices: m lines of n elements, line i of the source at a + i * lda.
#pragma once

#include "trans/operation.h"
#include "trans/tiles.h"

namespace zqr::trans {

// b(j, i) = f(a(i, j)) for a few rows or columns, one after the other, in pieces that stay in the cache.
template <class T, class F>
__attribute__((noinline)) void copy_lines(size_t m, size_t n, F f, const T* a, size_t lda, T* b, size_t ldb)
{
    const bool are_rows = m < n;
    const size_t lines = are_rows ? m : n, length = are_rows ? n : m, piece = 512;
    const size_t step = are_rows ? 1 : lda, next = are_rows ? ldb : 1;
    for (size_t begin = 0; begin < length; begin += piece)
        for (size_t line = 0; line < lines; line++) {
            const T* from = a + line * (are_rows ? lda : 1) + begin * step;
            T* to = b + line * (are_rows ? 1 : ldb) + begin * next;
            const size_t count = std::min(piece, length - begin);
            if (step == 1 && next == 1) sweep<T>(count, 0, [=](auto at) { at.store(to, f(at.load(from))); });
            else if (next == 1) sweep<T>(count, 0, [=](auto at) { at.store(to, f(at.load(from, int(step)))); });
            else for (size_t k = 0; k < count; k++) store1(to + k * next, f(load1(from + k * step)));
        }
}

// The same for any matrix
template <class T, class F>
void copy_transposed(size_t m, size_t n, const F& f, const T* a, size_t lda, T* b, size_t ldb)
{
    // Neighbours in a line have to share cache lines, or each further line would ask for all of them again. Elements as
    // wide as a register gain nothing by filling one.
    const size_t lines = std::min(m, n), few = m < n || Pack<T>::size > 1 ? 8 : 2;
    if (lines == 1 || (lines < few && (m < n ? ldb : lda) <= block<T>)) return copy_lines(m, n, f, a, lda, b, ldb);
    for_tiles<T>(n, m, [=](auto at) { at.store(b, ldb, transposed(apply(f, at.mirrored().load(a, lda)))); });
}

} // namespace zqr::trans
