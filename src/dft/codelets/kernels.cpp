/*
 * Wraps complex transforms of fixed length as kernels of a dimension, for single lines of
 * neighbouring numbers. One template is instantiated for each length, precision, direction and
 * choice of scaling, and the instances fill constant tables that codelet_kernel looks up. The
 * tables hold no scale: a scaled kernel reads it from its node at each call.
 */
#include "dft/codelets/kernels.h"
#include "dft/backends/plan_kernels.h"
#include "signal/codelets/codelet.h"
#include "signal/dft/kernels.h"

namespace zqr::dft {
using namespace signal;
namespace {

// The shortest lengths have code of their own: it saves up to half of their time.
constexpr int very_short = 16;

template <class T, int N, bool backward, bool scaled> int kernel(void* in, void* out, DftNode* d, void*)
{
    const Strided<const Cx<T>> from = {(const Cx<T>*)in, 1, 0};
    const Strided<Cx<T>> to = {(Cx<T>*)out, 1, 0};
    const auto transform = [=](auto scale) ZQR_LAMBDA {
        constexpr int sign = backward ? inverse : forward;
        if constexpr (N > very_short) transform_apart<N, Form::contiguous>(from, to, backward, scale);
        else if constexpr (sizeof(T) == 8 || N < 13)
            transform_lines<N, Form::contiguous>(from, to, load(turns<T>[backward]), scale);
        // Lines of 13 to 16 floats are a tenth to a quarter faster so.
        else if constexpr (scaled) dft_kernel<ScaledComplexKernel<T>>(sign, N)(from.at, to.at, scale.scale);
        else dft_kernel<ComplexKernel<T>>(sign, N)(from.at, to.at);
    };
    // Settled at compile time: an unscaled instance never touches the node, so it suits only a
    // scale of 1 or one applied elsewhere.
    if constexpr (scaled) transform(Scaled<T>{commit_scale<T, backward>(d)});
    else transform(Unscaled{});
    return 0;
}

// i runs from 0 to longest_codelet - 2, which gives the lengths 2 to longest_codelet and leaves
// the last entry for the null pointer.
template <class T, bool backward, bool scaled>
constexpr CodeletKernels kernels = []<int... i>(std::integer_sequence<int, i...>) {
    return CodeletKernels{kernel<T, i + 2, backward, scaled>..., nullptr};
}(std::make_integer_sequence<int, longest_codelet - 1>{});

} // namespace

const CodeletKernels zqr_dft_r7v_zsmallradix_forward = kernels<double, false, true>;
const CodeletKernels zqr_dft_r7v_zsmallradix_inverse = kernels<double, true, true>;

template <class T> DimensionKernel codelet_kernel(int n, bool backward, bool scaled)
{
    // Length 2 is entry 0, so 0 and 1 would index before the table.
    if (n < 2 || n > longest_codelet) return nullptr;
    const CodeletKernels& table = backward ? (scaled ? kernels<T, true, true> : kernels<T, true, false>)
                                           : (scaled ? kernels<T, false, true> : kernels<T, false, false>);
    return table.of_length[n - 2];
}
template DimensionKernel codelet_kernel<double>(int, bool, bool);
template DimensionKernel codelet_kernel<float>(int, bool, bool);

} // namespace zqr::dft
