#include "signal/codelets/columns.h"
#include "common/simd.h"
#include <array>

namespace zqr::signal {

template <int N, class T>
void join_columns(const Cx<T>* spectra, int m, Strided<Cx<T>> to, int count, const Cx<T>* roots);

namespace {

template <class T> constexpr auto joining = []<int... i>(std::integer_sequence<int, i...>) {
    return std::array{join_columns<i + 2, T>...};
}(std::make_integer_sequence<int, longest_joining - 1>{});

} // namespace

template <class T>
void transform_columns(int n, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale,
                       const Cx<T>* roots, Cx<T>* block, bool next)
{
    constexpr int row = columns_together<T>;
    const int f = column_factor(n), m = n / f;
    const auto transform = codelet<T>(m);
    for (int r = 0; r < f; r++) {
        if (next)
            for (int i = r; i < n; i += f) fetch(from.at + row + i * from.stride, 128);
        // An inverse transform is a forward one that reads rows 0, n - 1, n - 2 ... Those that include row 0 would wrap
        // around: they stay in order and go through an inverse codelet.
        const bool reversed = backward && r;
        const int first = reversed ? n - r : r, step = reversed ? -f : f;
        transform({from.at + first * from.stride, step * from.stride, 1}, {block + r * m * row, row, 1}, count,
                  backward && !r, scale);
    }
    joining<T>[f - 2](block, m, to, count, roots);
}

#define ZQR_COLUMNS(T)                                                                                          \
    template void transform_columns(int, Strided<const Cx<T>>, Strided<Cx<T>>, int, bool, T, const Cx<T>*,      \
                                    Cx<T>*, bool);
ZQR_COLUMNS(float)
ZQR_COLUMNS(double)

} // namespace zqr::signal
