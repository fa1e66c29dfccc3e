// Twiddle factors of long lines that are transformed as matrices, without a table as long as the line.
#pragma once

#include "common/simd.h"
#include "services/core.h"
#include <cmath>
#include <numbers>

namespace zqr::dft {

// Element before + m of the table is c(m) = exp(-2 pi i m^2 / period), from m = -before to count - 1; before < count.
// Two of them make a twiddle factor of a matrix, c(a + b) conj(c(a - b)), since (a + b)^2 - (a - b)^2 = 4 a b. Null
// without memory.
template <class T> Cx<T>* chirp_table(int64_t period, int before, int64_t count)
{
    const uint64_t bytes = (before + count) * sizeof(Cx<T>);
    auto* table = bytes > INT32_MAX ? nullptr : (Cx<T>*)zqr_serv_malloc(bytes, 64);
    if (!table) return nullptr;
    for (int64_t m = 0; m < count; m++) {
        const double angle = 2 * std::numbers::pi / period * (m * m % period);
        table[before + m] = {T(cos(angle)), T(-sin(angle))};
    }
    for (int m = 1; m <= before; m++) table[before - m] = table[before + m];
    return table;
}

// The length of rows in a buffer: an odd number of cache lines.
template <class T> int padded(int n)
{
    constexpr int line = 64 / sizeof(Cx<T>);
    return (n + line - 1) / line * line | line;
}

} // namespace zqr::dft
