// Transforms of n = f m numbers in columns, side by side, where they are: a codelet for each factor reads and writes
// whole cache lines. Between them stands one block of columns.
#pragma once

#include "signal/codelets/codelets.h"

namespace zqr::signal {

// f, or 0 if the length has no such factors.
constexpr int column_factor(int n)
{
    for (int f = longest_joining; f > 1; f--) {
        if (n % f == 0 && f * f <= n) return n / f <= longest_codelet ? f : 0;
    }
    return 0;
}

// Columns of a block: two cache lines.
template <class T> constexpr int columns_together = 128 / sizeof(Cx<T>);

// Transforms up to columns_together neighbours, of float two at least. The roots are exp(-2 pi i k / n), k = 0 to
// n - 1. The block has room for n rows. `next` asks for the rows of the one behind it.
template <class T>
void transform_columns(int n, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale,
                       const Cx<T>* roots, Cx<T>* block, bool next);

} // namespace zqr::signal
