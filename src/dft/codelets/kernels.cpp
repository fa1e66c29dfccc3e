#include "dft/codelets/kernels.h"
#include "dft/backends/plan_kernels.h"
#include "signal/codelets/codelet.h"
#include "signal/dft/kernels.h"

namespace zqr::signal {

template <int N, class T>
void short_transform(Strided<const Cx<T>> from, Strided<Cx<T>> to, int count, bool backward, T scale);

} // namespace zqr::signal

namespace zqr::dft {
using namespace signal;
namespace {

// In double precision the shortest lengths have code of their own: it saves up to half of their time.
constexpr int very_short = 16;

template <class T, int N, bool backward, bool scaled> int kernel(void* in, void* out, DftNode* d, void*)
{
    const Strided<const Cx<T>> from = {(const Cx<T>*)in, 1, 0};
    const Strided<Cx<T>> to = {(Cx<T>*)out, 1, 0};
    const T factor = scaled ? commit_scale<T, backward>(d) : 1;
    if constexpr (sizeof(T) == 8) {
        const auto transform = [&](auto scale) ZQR_LAMBDA {
            if constexpr (N > very_short) transform_apart<N, Form::contiguous>(from, to, backward, scale);
            else transform_lines<N, Form::contiguous>(from, to, load(turns<T>[backward]), scale);
        };
        if constexpr (scaled) transform(Scaled<T>{factor});
        else transform(Unscaled{});
    } else if constexpr (N > very_short) short_transform<N>(from, to, 1, backward, factor);
    else if constexpr (scaled) dft_kernel<ScaledComplexKernel<T>>(backward ? inverse : forward, N)(from.at, to.at, factor);
    else dft_kernel<ComplexKernel<T>>(backward ? inverse : forward, N)(from.at, to.at);
    return 0;
}

template <class T, bool backward, bool scaled>
constexpr CodeletKernels kernels = []<int... i>(std::integer_sequence<int, i...>) {
    return CodeletKernels{kernel<T, i + 2, backward, scaled>..., nullptr};
}(std::make_integer_sequence<int, longest_codelet - 1>{});

} // namespace

const CodeletKernels zqr_dft_r7v_zsmallradix_forward = kernels<double, false, true>;
const CodeletKernels zqr_dft_r7v_zsmallradix_inverse = kernels<double, true, true>;

template <class T> DimensionKernel codelet_kernel(int n, bool backward, bool scaled)
{
    if (n < 2 || n > longest_codelet) return nullptr;
    const CodeletKernels& table = backward ? (scaled ? kernels<T, true, true> : kernels<T, true, false>)
                                           : (scaled ? kernels<T, false, true> : kernels<T, false, false>);
    return table.of_length[n - 2];
}
template DimensionKernel codelet_kernel<double>(int, bool, bool);
template DimensionKernel codelet_kernel<float>(int, bool, bool);

} // namespace zqr::dft
