#include "dft/codelets/kernels.h"
#include "dft/backends/plan_kernels.h"
#include "signal/codelets/codelet.h"
#include "signal/dft/kernels.h"

namespace zqr::dft {
using namespace signal;
namespace {

// The shortest lengths have code of their own: it saves up to half of their time.
constexpr int very_short = 16;

template <int N, bool backward> int kernel(void* in, void* out, DftNode* d, void*)
{
    const auto* from = (const Cx<double>*)in;
    auto* to = (Cx<double>*)out;
    const double scale = commit_scale<double, backward>(d);
    const Strided<const Cx<double>> line = {from, 1, 0};
    const Strided<Cx<double>> result = {to, 1, 0};
    with_scale(scale, [&](auto scale) ZQR_LAMBDA {
        if constexpr (N > very_short) transform_apart<N, Form::contiguous>(line, result, backward, scale);
        else transform_lines<N, Form::contiguous>(line, result, load(turns<double>[backward]), scale);
    });
    return 0;
}

template <bool backward> constexpr CodeletKernels kernels = []<int... i>(std::integer_sequence<int, i...>) {
    return CodeletKernels{kernel<i + 2, backward>..., nullptr};
}(std::make_integer_sequence<int, longest_codelet - 1>{});

template <bool backward> int single_kernel(void* in, void* out, DftNode* d, void*)
{
    const int n = d->length;
    const auto* from = (const Cx<float>*)in;
    auto* to = (Cx<float>*)out;
    const float scale = commit_scale<float, backward>(d);
    if (n <= very_short) dft_kernel<ScaledComplexKernel<float>>(backward ? inverse : forward, n)(from, to, scale);
    else codelet<float>(n)({from, 1, 0}, {to, 1, 0}, 1, backward, scale);
    return 0;
}

} // namespace

const CodeletKernels zqr_dft_r7v_zsmallradix_forward = kernels<false>;
const CodeletKernels zqr_dft_r7v_zsmallradix_inverse = kernels<true>;

template <> DimensionKernel codelet_kernel<double>(int n, bool backward)
{
    return n < 2 || n > longest_codelet ? nullptr : (backward ? kernels<true> : kernels<false>).of_length[n - 2];
}
template <> DimensionKernel codelet_kernel<float>(int n, bool backward)
{
    return n < 2 || n > longest_codelet ? nullptr : backward ? single_kernel<true> : single_kernel<false>;
}

} // namespace zqr::dft
