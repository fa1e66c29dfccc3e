// The second step of columns: joins f spectra of m rows each.
#pragma once

#include "signal/codelets/codelet.h"
#include <algorithm>

namespace zqr::signal {

// The signs are always the forward ones: for an inverse transform, transform_columns has already
// read the rows in reverse.
template <int N, class T> [[gnu::noinline]]
void join_apart(const Cx<T>* from, int row, Cx<T>* to, int stride, const Pack<Cx<T>>* twiddles)
{
    join_register<N>(from, row, to, stride, twiddles, load(turns<T>[0]));
}

// Takes row j of all N spectra at a time, with one set of twiddles for all columns. Spectrum r
// starts r * m rows into the block, and result k goes to row j + k * m.
template <int N, class T>
void join_columns(const Cx<T>* spectra, int m, Strided<Cx<T>> to, int count, const Cx<T>* roots)
{
    constexpr int together = 16 / sizeof(Cx<T>), row = 128 / sizeof(Cx<T>);
    for (int j = 0; j < m; j++, spectra += row, to.at += to.stride) {
        Pack<Cx<T>> twiddles[2 * N - 2];
        for (int r = 1; r < N; r++) {
            // No remainder is needed: j * r is at most (m - 1) * (N - 1), which is below n = N *
            // m. For N = m = 4 that is 9 of 16.
            const Cx<T> w = roots[j * r];
            twiddles[2 * r - 2].v = pairs<T>(w.re, w.re);
            twiddles[2 * r - 1].v = pairs<T>(-w.im, w.im);
        }
        for (int c = 0; c < count; c += together) {
            const int at = std::min(c, count - together);  // an odd last one goes with the one before it again
            join_apart<N>(spectra + at, m * row, to.at + at, m * to.stride, twiddles);
        }
    }
}

#define ZQR_COLUMN_JOINING(N)                                                                               \
    template void join_columns<N>(const Cx<double>*, int, Strided<Cx<double>>, int, const Cx<double>*);     \
    template void join_columns<N>(const Cx<float>*, int, Strided<Cx<float>>, int, const Cx<float>*);

} // namespace zqr::signal
