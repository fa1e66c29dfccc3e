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

// The shortest lengths have code of their own: it saves up to half of their time.
constexpr int very_short = 16;

template <class T, int N, bool backward> int kernel(void* in, void* out, DftNode* d, void*)
{
    const Strided<const Cx<T>> from = {(const Cx<T>*)in, 1, 0};
    const Strided<Cx<T>> to = {(Cx<T>*)out, 1, 0};
    const T scale = commit_scale<T, backward>(d);
    if constexpr (sizeof(T) == 8) with_scale(scale, [&](auto scale) ZQR_LAMBDA {
        if constexpr (N > very_short) transform_apart<N, Form::contiguous>(from, to, backward, scale);
        else transform_lines<N, Form::contiguous>(from, to, load(turns<T>[backward]), scale);
    });
    else if constexpr (N > very_short) short_transform<N>(from, to, 1, backward, scale);
    else dft_kernel<ScaledComplexKernel<T>>(backward ? inverse : forward, N)(from.at, to.at, scale);
    return 0;
}

template <class T, bool backward> constexpr CodeletKernels kernels = []<int... i>(std::integer_sequence<int, i...>) {
    return CodeletKernels{kernel<T, i + 2, backward>..., nullptr};
}(std::make_integer_sequence<int, longest_codelet - 1>{});

} // namespace

const CodeletKernels zqr_dft_r7v_zsmallradix_forward = kernels<double, false>;
const CodeletKernels zqr_dft_r7v_zsmallradix_inverse = kernels<double, true>;

template <class T> DimensionKernel codelet_kernel(int n, bool backward)
{
    return n < 2 || n > longest_codelet ? nullptr : (backward ? kernels<T, true> : kernels<T, false>).of_length[n - 2];
}
template DimensionKernel codelet_kernel<double>(int, bool);
template DimensionKernel codelet_kernel<float>(int, bool);

} // namespace zqr::dft
