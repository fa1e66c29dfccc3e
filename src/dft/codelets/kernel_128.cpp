// The longest line in straight-line code, apart from the others because of the time it takes to compile.
#include "dft/backends/plan_kernels.h"
#include "dft/codelets/kernels.h"
#include "signal/codelets/instances.h"

namespace zqr::dft {

template <bool backward> static int kernel_128(void* in, void* out, DftNode* d, void*)
{
    with_scale(commit_scale<double, backward>(d), [=](auto scale) ZQR_LAMBDA {
        transform_apart<128, Form::contiguous, double>({(const Cx<double>*)in, 1, 0}, {(Cx<double>*)out, 1, 0},
                                                       backward, scale);
    });
    return 0;
}

template <> DimensionKernel line_kernel<double>(int n, bool backward, bool scaled)
{
    return n != 128 ? codelet_kernel<double>(n, backward, scaled) : backward ? kernel_128<true> : kernel_128<false>;
}
template <> DimensionKernel line_kernel<float>(int n, bool backward, bool scaled)
{
    return codelet_kernel<float>(n, backward, scaled);
}

} // namespace zqr::dft
