// Single short lines: the way to their kernel is one call.
#include "dft/backends/backend.h"
#include "dft/backends/main_backend.h"
#include "dft/backends/plan_kernels.h"
#include "dft/codelets/kernels.h"

namespace zqr::dft {
namespace {

// Bytes of stack that compute offers a kernel. commit_plan must turn away any plan that needs
// more, since compute doesn't check.
constexpr int work_size = 2048;

template <class T, bool backward> int compute(DftNode* node, void* in, void* out, void*, void*)
{
    alignas(64) char work[work_size];
    // A null `out` means in place. The scale isn't handled here, so it is up to the kernel.
    return node->kernels[complex_kind<T>][backward](in, out ? out : in, node, work);
}

template <class T> bool is_contiguous_line(const DftNode* node)
{
    const auto starts = [](int offset, int stride) { return offset == 0 && stride == 1; };
    // The rank is tested before element 0 is read, so the order of the conditions matters. The
    // output stride and offset count only out of place. A batch of length 1 passes as a single
    // line.
    return node->precision == precision_of<T> && node->forward_domain == DFTI_COMPLEX &&
           node->complex_storage == DFTI_COMPLEX_COMPLEX && node->work_lengths.rank == 1 &&
           (node->work_batch.rank < 1 || (node->work_batch.rank == 1 && node->work_batch[0].length == 1)) &&
           starts(node->input_offset, node->work_lengths[0].in_stride) &&
           (node->placement == DFTI_INPLACE || starts(node->output_offset, node->work_lengths[0].out_stride));
}

int install(DftNode* node, ComputeEntry forward, ComputeEntry backward)
{
    node->compute_forward = forward;
    node->compute_backward = backward;
    node->nioargs = zqr_dft_r7v_determine_nioargs(node);
    node->commit_status = DFTI_COMMITTED;
    return 0;
}

// Lengths with a codelet. The node keeps nothing, not even the record.
template <class T, int... lengths> int commit_codelet(const BackendRecord*, DftNode* node)
{
    const int n = node->work_lengths[0].length;
    const bool scaled = node->forward_scale != 1 || node->backward_scale != 1;
    // The fold is true if n equals none of the listed lengths: with 2, 4, 8, 16, 32, 64, a line of
    // 24 is declined and one of 16 goes on. Declining comes before uncommit, so the node is still
    // untouched.
    if (!is_contiguous_line<T>(node) || scaled || ((n != lengths) && ...)) return backend_declines_too;
    node->uncommit(node);
    for (bool backward : {false, true}) node->kernels[complex_kind<T>][backward] = line_kernel<T>(n, backward, false);
    return install(node, line_entry<T, false>(node), line_entry<T, true>(node));
}

// Others up to 4096, unless their plan needs more memory than the stack is asked for.
template <class T> int commit_plan(const BackendRecord*, DftNode* node)
{
    // An unsuitable node gets length 0, which the range test below rejects along with lines that
    // are too long.
    const int n = is_contiguous_line<T>(node) ? node->work_lengths[0].length : 0;
    if (n < 1 || n > 4096 || !zqr_dft_r7v_rvo_can_scale(node, nullptr)) return backend_declines_too;
    node->uncommit(node);
    int status = plan_line<T>(node);
    // The work size is known only once the line is planned. Too large a plan counts as declined,
    // not as an error, and is dropped below like a failed one.
    if (!status && node->dimension_work_size > work_size) status = backend_declines_too;
    if (!status) return install(node, compute<T, false>, compute<T, true>);
    node->uncommit(node);
    return status;
}

// The commits above store what they need in the node itself, so there is nothing to set up here.
int keep_nothing(const BackendRecord*, DftNode*) { return 0; }

} // namespace
} // namespace zqr::dft

// Commas between template arguments split them into several macro arguments, and __VA_ARGS__ joins
// them again.
#define RECORD(name, ...) ZQR_RECORD(name, zqr::dft::__VA_ARGS__, zqr::dft::keep_nothing)
RECORD(bkd2_c, commit_codelet<float, 2, 4, 8, 16, 32, 64>)
RECORD(bkd2_z, commit_codelet<double, 2, 4, 8, 16, 32, 64>)
RECORD(bkd3_c, commit_codelet<float, 16, 32, 64>)
RECORD(bkd3_z, commit_codelet<double, 8, 16, 32, 64, 128>)
RECORD(bkd1_c, commit_plan<float>)
RECORD(bkd1_z, commit_plan<double>)
