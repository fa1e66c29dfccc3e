#include "signal/codelets/codelets.h"
#include <array>
#include <utility>

namespace zqr {

template <int N, class T> void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, T scale);

template <class T> Codelet<T> codelet(int n)
{
    static constexpr auto of_length = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array<Codelet<T>, sizeof...(i)>{short_transform<i + 2, T>...};
    }(std::make_integer_sequence<int, longest_codelet - 1>{});
    return of_length[n - 2];
}
template Codelet<double> codelet(int);
template Codelet<float> codelet(int);

} // namespace zqr
