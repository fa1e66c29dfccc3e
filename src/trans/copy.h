// Copies of whole matrices: m lines of n elements, line i of the source at a + i * lda.
#pragma once

#include "trans/operation.h"
#include "trans/tiles.h"

namespace zqr::trans {

// b(j, i) = f(a(i, j))
template <class T, class F>
void copy_transposed(size_t m, size_t n, const F& f, const T* a, size_t lda, T* b, size_t ldb)
{
    for_tiles<T>(n, m, [=](auto at) { at.store(b, ldb, transposed(apply(f, at.mirrored().load(a, lda)))); });
}

} // namespace zqr::trans
