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

template <class T> void copy_rows(int n, int count, const Cx<T>* from, int stride, Cx<T>* to, int to_stride)
{
    for (int i = 0; i < n; i++, from += stride, to += to_stride)
        if (count == columns_together<T>) memcpy(to, from, 128);  // a known size takes no call
        else memcpy(to, from, count * sizeof(Cx<T>));
}

} // namespace

template <class T>
void transform_columns(int n, Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale,
                       const Cx<T>* roots, Cx<T>* block, bool next)
{
    constexpr int row = columns_together<T>;
    if (n <= longest_copied) {
        copy_rows(n, count, from.at, from.stride, block, row);
        if (next)
            for (int i = 0; i < n; i++) fetch(from.at + row + i * from.stride, 128);
        codelet<T>(n)({block, row, 1}, {block, row, 1}, count, backward, scale);
        return copy_rows(n, count, block, row, to.at, to.stride);
    }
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
