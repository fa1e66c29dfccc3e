// The code of all codelets. The sources beside this share the lengths, since they take long to compile.
#pragma once

#include "signal/codelets/codelet.h"

namespace zqr::signal {

// Kept out of line, so that a caller's loop takes none of its registers; it gets the direction and
// loads the signs itself.
template <int N, Form form, class T, class Scale> [[gnu::noinline]]
void transform_apart(Strided<const Cx<T>> from, Strided<Cx<T>> to, bool backward, Scale scale)
{
    transform_lines<N, form>(from, to, load(turns<T>[backward]), scale);
}

template <int N, class T>
void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale)
{
    constexpr int in_register = 16 / sizeof(Cx<T>);
    with_scale(scale, [&](auto scale) ZQR_LAMBDA {
        const Pack<Cx<T>> turn = load(turns<T>[backward]);
        const auto run = [&]<Form form>(std::integral_constant<Form, form>, int together) ZQR_LAMBDA {
            for (; count >= together; count -= together) {
                // A loop around the longer ones would take registers that they need.
                if constexpr (N > 16) transform_apart<N, form>(from, to, backward, scale);
                else transform_lines<N, form>(from, to, turn, scale);
                from.at += together * from.dist;
                to.at += together * to.dist;
            }
        };
        // Constant addresses save a fifth of the time, and so do whole registers.
        if (from.stride == 1 && to.stride == 1 && (in_register == 1 || N % 2 == 0 || count == 1))
            return run(std::integral_constant<Form, Form::contiguous>{}, 1);
        // Lines with a scale skip these two forms and go through the general ones below, which ask
        // nothing of the distances.
        if constexpr (std::is_same_v<decltype(scale), Unscaled>) {
            if (from.dist == 1 && to.stride == 1) run(std::integral_constant<Form, Form::part>{}, in_register);
            else if (in_register > 1 && from.dist == 1 && to.dist == 1)
                run(std::integral_constant<Form, Form::side_by_side>{}, in_register);
        }
        if constexpr (in_register > 1) run(std::integral_constant<Form, Form::any>{}, in_register);
        // The odd last line of float, or whatever lines of double are left, as a register holds
        // just one.
        run(std::integral_constant<Form, Form::alone>{}, 1);
    });
}

// Number r of a column stands in spectrum r, so the inputs of one transform are m apart, and so
// are its results.
template <int N, class T>
void join_spectra(const Cx<T>* from, Cx<T>* to, int m, const Cx<T>* twiddles, bool backward)
{
    constexpr int together = 16 / sizeof(Cx<T>);
    const Pack<Cx<T>> turn = load(turns<T>[backward]);
    auto* w = (const Pack<Cx<T>>*)twiddles;
    for (int left = m; left > 0; left -= together, from += together, to += together, w += 2 * (N - 1)) {
        // With m = 5 in float the steps take columns 0 and 1, 2 and 3, then 3 and 4. Column 3
        // comes out the same again, because the spectra are not overwritten. The twiddles do not
        // step back: their last group must be that of columns 3 and 4.
        if (left < together) from--, to--;
        join_register<N>(from, m, to, m, w, turn);
    }
}

#define ZQR_CODELET_OF(N, T)                                                                                      \
    template void transform_apart<N, Form::contiguous>(Strided<const Cx<T>>, Strided<Cx<T>>, bool, Unscaled);     \
    template void transform_apart<N, Form::contiguous>(Strided<const Cx<T>>, Strided<Cx<T>>, bool, Scaled<T>);    \
    template void short_transform<N>(Strided<const Cx<T>>, Strided<Cx<T>>, int, bool, T);
#define ZQR_CODELET(N) ZQR_CODELET_OF(N, double) ZQR_CODELET_OF(N, float)
#define ZQR_JOINING_CODELET(N)                                                                                    \
    ZQR_CODELET(N)                                                                                                \
    template void join_spectra<N>(const Cx<double>*, Cx<double>*, int, const Cx<double>*, bool);                  \
    template void join_spectra<N>(const Cx<float>*, Cx<float>*, int, const Cx<float>*, bool);

} // namespace zqr::signal
