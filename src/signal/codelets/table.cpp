/*
 * Turns a length or factor known only at run time into a pointer to the template instance made for
 * it, through arrays filled at compile time.
 */
#include "signal/codelets/codelets.h"
#include <array>
#include <utility>

namespace zqr::signal {

template <int N, class T>
void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale);
template <int N, class T>
void join_spectra(const Cx<T>* spectra, Cx<T>* to, int m, const Cx<T>* twiddles, bool backward);

template <class T> Codelet<T> codelet(int n)
{
    static constexpr auto of_length = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array<Codelet<T>, sizeof...(i)>{short_transform<i + 1, T>...};
    }(std::make_integer_sequence<int, longest_codelet>{});
    // n must be 1 to longest_codelet, as the index is not checked.
    return of_length[n - 1];
}
template <class T> JoiningCodelet<T> joining_codelet(int f)
{
    static constexpr auto of_factor = []<int... i>(std::integer_sequence<int, i...>) {
        return std::array<JoiningCodelet<T>, sizeof...(i)>{join_spectra<i + 2, T>...};
    }(std::make_integer_sequence<int, longest_joining - 1>{});
    // Factors start at 2, so f = 2 reads entry 0 and the array has longest_joining - 1 entries.
    return of_factor[f - 2];
}

template Codelet<double> codelet(int);
template Codelet<float> codelet(int);
template JoiningCodelet<double> joining_codelet(int);
template JoiningCodelet<float> joining_codelet(int);

} // namespace zqr::signal
