// The main backend plans a transform one dimension at a time: a pair of kernels and, where they need one, a plan.
#include "dft/backends/drivers.h"
#include "dft/backends/main_backend.h"
#include "dft/backends/plan_kernels.h"
#include "dft/backends/plans.h"
#include "dft/codelets/kernels.h"
#include "signal/codelets/columns.h"
#include "signal/dft/plan.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <initializer_list>

namespace zqr::dft {
namespace {

template <bool wide> using Number = std::conditional_t<wide, double, float>;

// Slot 0 holds the forward kernel and slot 1 the backward one, so callers can index the pair
// directly with a bool named backward.
void set_kernels(DftNode* d, KernelKind kind, DimensionKernel forward, DimensionKernel backward)
{
    d->kernels[kind][0] = forward;
    d->kernels[kind][1] = backward;
}

// ---- Plans

bool is_too_long(const DftNode* d, bool wide) { return unsigned(d->length) > longest_planned(d->length, wide); }

// The table entry for form and precision supplies the create function, the work-size function and
// the node member that receives the plan. The second node is ignored here; callers choose the form
// beforehand.
template <PlanForm form, bool wide> int make_plan(DftNode* d, DftNode* = nullptr)
{
    constexpr PlanKind kind = plan_kinds[form][wide];
    // The length is checked before anything is created, so a line beyond the limit leaves the plan
    // slot untouched.
    if (is_too_long(d, wide)) return DFTI_1D_LENGTH_EXCEEDS_INT32;
    // The same value that zqr_dft_r7v_rvo_can_scale answers when both scales are 1. The plan
    // itself therefore never scales, whatever the node asks for.
    constexpr int unscaled = 8;
    int status = kind.create(&(d->*kind.slot), d->length, unscaled, 0);
    // The work size is asked of the plan just created, so it is skipped when creation failed and
    // the creation status is kept.
    if (!status) status = kind.work_size(d->*kind.slot, (int*)&d->dimension_work_size);
    return zqr_dft_r7v_transfer_rvo_zqr_error(status);
}

// The ordering is read from head while the plan is stored in d, because a later dimension follows
// the choice made for the whole transform.
template <bool wide> int make_ordered_plan(DftNode* d, DftNode* head)
{
    return head->ordering == DFTI_ORDERED ? make_plan<ordered_plan, wide>(d) : make_plan<out_of_order_plan, wide>(d);
}

// ---- Kernels

template <bool backward> int set_short_kernel(DftNode* d)
{
    // Set for every length, even one that is neither 2 nor 4 and so keeps its present kernels. The
    // result is always 0.
    d->kernel_kind = 0;
    if (d->length == 2) d->kernels[single_complex][backward] = short_kernel<2, backward>;
    if (d->length == 4) d->kernels[single_complex][backward] = short_kernel<4, backward>;
    return 0;
}

// ---- One complex dimension

// Whether a line is long enough to be transformed as a matrix.
bool four_step_pays(const DftNode* d, const DftNode* head, bool wide)
{
    // A word below 16 rules the matrix out. From 16 to 31 it is used if no plan can take the
    // length or the workspace is to be avoided; from 32 on neither reason is needed. The other
    // conditions must hold in each case.
    const int word = d->four_step_word;
    return head->ordering == DFTI_ORDERED && head->complex_storage == DFTI_COMPLEX_COMPLEX && head->work_rank == 1 &&
           head->in_stride == 1 && head->out_stride == 1 && word >= 16 &&
           (is_too_long(d, wide) || word >= 32 || head->workspace == DFTI_AVOID);
}

// These kernels are tied to a plan form, so the caller has to create the plan with the same form.
template <class T, PlanForm form> void set_plan_kernels(DftNode* d)
{
    set_kernels(d, complex_kind<T>, complex_kernel<T, false, form>, complex_kernel<T, true, form>);
}

// Installs kernels but makes no plan; both callers go on to make one with the matching order.
template <bool wide> void set_complex_kernels(DftNode* d, bool ordered)
{
    using T = Number<wide>;
    // Out of natural order there is no codelet and no table of column roots, just the plan's
    // kernels.
    if (!ordered) return set_plan_kernels<T, out_of_order_plan>(d);
    const int n = d->length;
    // Each direction has its own scale, so one may need a scaling kernel while the other does not.
    const DimensionKernel forward = line_kernel<T>(n, false, commit_scale<T, false>(d) != 1),
                          backward = line_kernel<T>(n, true, commit_scale<T, true>(d) != 1);
    if (forward) set_kernels(d, complex_kind<T>, forward, backward);  // up to twice as fast as a plan
    else set_plan_kernels<T, ordered_plan>(d);
    // The codelet also matters when entries are chosen: with one, a node may skip work memory even
    // if its plan reported a work size.
    if (n <= longest_codelet) d->codelet = (void*)codelet<T>(n);

    // Without memory for them, lines go one by one.
    if (d->in_stride == 1 || d->out_stride == 1 || n <= 32 || !column_factor(n) || d->column_roots) return;
    // Reached for lines strided on both sides, longer than 32, with a column factor and no table
    // yet, so a repeated call does not replace a table already held. In double precision n = 64
    // would take 64 * 16 = 1024 bytes.
    auto* roots = (Cx<T>*)zqr_serv_malloc(n * sizeof(Cx<T>), 64);
    if (roots) signal::fill_roots(roots, n);
    // A failed allocation stores null and is not reported as an error.
    d->column_roots = roots;
}

} // namespace

// Natural order is fixed here, whatever ordering the head asks for. The plan is made even when
// set_complex_kernels found kernels faster than a plan.
template <class T> int plan_line(DftNode* d)
{
    constexpr bool wide = sizeof(T) == 8;
    set_complex_kernels<wide>(d, true);
    return make_plan<ordered_plan, wide>(d);
}
// The body is in this source file while the header merely declares it, so both precisions are
// instantiated for callers elsewhere.
template int plan_line<float>(DftNode*);
template int plan_line<double>(DftNode*);

namespace {

// Tries the special cases first: split data, then a matrix, then very short single-precision
// lines. What remains gets general kernels and a plan.
template <bool wide> int plan_complex(DftNode* d, DftNode* head)
{
    using T = Number<wide>;
    constexpr KernelKind kind = complex_kind<T>;
    // compute_complex hands a lone line to a non-null entry, so leftovers must not survive a path
    // that sets none.
    for (void*& entry : d->parallel_entries[wide]) entry = nullptr;
    d->kernel_kind = 1;

    if (head->complex_storage == DFTI_REAL_REAL) {  // always in natural order
        set_kernels(d, kind, split_kernel<T, false>, split_kernel<T, true>);
        return make_plan<split_plan, wide>(d);
    }

    if (four_step_pays(d, head, wide)) {
        // Success ends the planning without a plan for the whole length, which is how a line
        // longer than longest_planned can still be transformed.
        const int status = plan_matrix<T>(d, head);
        if (!status) {
            set_kernels(d, kind, transform_matrix<T, false>, transform_matrix<T, true>);
            d->kernel_kind = 0;
            if (head->number_of_transforms == 1) head->flags |= four_step_single;
            return 0;
        }
        // Running out of memory is final only if no ordinary plan could take the length. Other
        // failures fall through, and for a line that is too long make_plan then returns
        // DFTI_1D_LENGTH_EXCEEDS_INT32.
        if (status == DFTI_MEMORY_ERROR && is_too_long(d, wide)) return status;
    }

    // Limited to single precision because set_short_kernel fills the single_complex slots alone.
    // No plan is made on this path.
    if (!wide && (d->length == 2 || d->length == 4) && head->in_stride == 1 && head->out_stride == 1) {
        d->codelet = (void*)codelet<T>(d->length);  // for several lines
        set_short_kernel<false>(d);
        return set_short_kernel<true>(d);
    }
    // Kernels and plan must agree on the order, so both calls derive it from head->ordering.
    set_complex_kernels<wide>(d, head->ordering == DFTI_ORDERED);
    return make_ordered_plan<wide>(d, head);
}

// ---- One dimension of a real transform

// A later dimension has complex lines, and in packed storage a few real ones.
template <bool wide> int plan_complex_for_real(DftNode** dimension, DftNode* head)
{
    DftNode* d = *dimension;
    const int status = plan_line<Number<wide>>(d);
    // Dimensions share one block of work memory, so the head records the largest need, not the
    // sum.
    head->work_size = std::max(head->work_size, d->dimension_work_size);
    return status;
}

// The first dimension gets real kernels. Later ones get complex kernels, and real ones as well
// where some of their lines are real.
template <bool wide> int plan_real(DftNode* d, DftNode* head)
{
    const bool complex_spectrum = head->conjugate_even_storage == DFTI_COMPLEX_COMPLEX;
    // Packed spectra are planned for one and two dimensions at most.
    if (!complex_spectrum && head->work_rank >= 3) return DFTI_UNIMPLEMENTED;
    d->kernel_kind = 1;
    if (d != head) {
        const int status = plan_complex_for_real<wide>(&d, head);
        const bool real_column = head->work_rank == 2 && head->length == 1;  // see real_drivers.cpp
        // With a complex spectrum a later dimension is normally finished here. With packed
        // storage, or when the first of two lengths is 1, it goes on to receive real kernels too.
        if (status || (complex_spectrum && !real_column)) return status;
    }

    // The formats are numbered consecutively from DFTI_CCS_FORMAT, so the difference indexes the
    // table; anything above 2 has no row there.
    const int order = spectrum_format(head) - DFTI_CCS_FORMAT;
    if (order > 2) return DFTI_UNIMPLEMENTED;
    std::copy_n(real_primitives[wide][order], 2, d->real_primitives[wide]);
    // A short length needs no plan, so success returns before make_plan.
    if (set_short_kernels<Number<wide>>(d)) return 0;
    using T = Number<wide>;
    set_kernels(d, real_kind<T>, real_kernel<T, false>, real_kernel<T, true>);
    return make_plan<real_plan, wide>(d);
}

// ---- Threads

// These suggest a number of threads, or 0 without an opinion.
int suggest_for_small_plane(const DftNode* head)
{
    const unsigned points = head->total_length;
    // The truth value serves as the suggestion: 1 means one thread, 0 no opinion. A plane of 1024
    // points gives 1 because 1024 is a power of two below 2048; one of 400 gives 0 because it is
    // not below 343.
    return head->work_rank == 2 && head->number_of_transforms == 1 &&
           points < (std::has_single_bit(points) ? 2048 : 343);
}

int suggest_for_working_set(const DftNode* head)
{
    constexpr unsigned share = 16384;
    // Starts from the bytes of one real number per transform; lengths, a separate output and
    // complex data multiply it. One complex double line of 1024 points, not in place, gives 8 *
    // 1024 * 2 * 2 = 32768.
    unsigned bytes = head->number_of_transforms * (head->precision == DFTI_DOUBLE ? 8 : 4);
    for (const DftNode* d = head; d; d = d->next_dimension) bytes *= d->length;
    if (head->placement == DFTI_NOT_INPLACE) bytes *= 2;
    if (head->forward_domain == DFTI_COMPLEX) bytes *= 2;
    const unsigned threads = ask(head->thread_services->group_threads);
    if (bytes <= threads * share) return threads;
    if (head->number_of_transforms > 1) return 0;
    const int passes = head->work_rank > 1 ? head->work_rank : head->four_step_plan ? 2 : 1;
    // For 1048576 bytes the root is about 6.8, which rounds to 7; a transform with two passes
    // suggests 14. The caller takes the minimum, so this cannot raise the thread count.
    return int(sqrt(bytes * log(bytes) / 313600) + 0.5) * passes;
}

// Settles how many threads a compute uses, and whether it may go straight to a kernel.
template <int domain, bool wide, bool md> int settle_threads(DftNode* head, int token)
{
    const bool single = head->number_of_transforms == 1, line = !md || head->work_rank == 1;
    int& threads = head->thread_count;
    // A lone real line cannot be divided here, nor can a complex one without a parallel entry.
    if (single && line && (domain == DFTI_REAL || !head->parallel_entries[wide][0])) threads = 1;
    if (head->number_of_user_threads > 1) threads = 1;
    // Without a token the heuristics are skipped. With one they can lower the count but never
    // raise it, and a suggestion of 0 changes nothing.
    if (token) {
        for (const auto suggest : {suggest_for_small_plane, suggest_for_working_set}) {
            if (!md && suggest == suggest_for_small_plane) continue;
            if (const int s = suggest(head); s >= 1) threads = std::min(threads, s);
            if (threads == 1) break;
        }
    }
    // Both flags are derived anew, so a second call with other settings leaves no stale permission
    // behind.
    head->flags &= ~(direct_call | single_plane);
    // A direct call bypasses the batch and stride handling, hence the demand for one contiguous
    // line on one thread.
    if (single && line && threads == 1 && head->in_stride == 1 && head->out_stride == 1) head->flags |= direct_call;
    // The pass over a plane knows no split data.
    if (md && head->work_rank == 2 && single && threads == 1 && !is_split(head)) head->flags |= single_plane;
    return 0;
}

// ---- The whole node

void copy_configuration(DftNode* d, const DftNode* head, int index)
{
    // For the head itself this copies each field onto itself. Lengths, strides and scales are not
    // in the list, since they belong to the dimension.
    for (auto field :
         {&DftNode::input_offset, &DftNode::output_offset, &DftNode::input_distance, &DftNode::output_distance,
          &DftNode::precision, &DftNode::forward_domain, &DftNode::complex_storage, &DftNode::real_storage,
          &DftNode::conjugate_even_storage, &DftNode::packed_format, &DftNode::number_of_transforms,
          &DftNode::placement, &DftNode::workspace, &DftNode::ordering, &DftNode::transpose}) {
        d->*field = head->*field;
    }
    for (auto field : {&DftNode::destroy_input_flags, &DftNode::passed_on_a, &DftNode::passed_on_b})
        d->*field = head->*field;
    d->dimension_index = index;
}

template <int domain, bool wide, bool md> int plan_node(DftNode* head)
{
    constexpr bool real = domain == DFTI_REAL;
    // Comes first because the thread count decides below whether lines are planned here at all,
    // and the flags decide which entries are installed.
    settle_threads<domain, wide, md>(head, head->commit_token);
    install_plane_pass(head);

    // A single complex line on several threads is planned by the thread layer.
    const bool line = !md || head->work_rank == 1;
    if (real || !line || head->number_of_transforms > 1 || head->thread_count == 1) {
        DftNode* d = head;
        // The chain must hold at least work_rank nodes. The head comes first, and the first
        // failure stops the loop.
        for (int k = 0; k < head->work_rank; k++, d = d->next_dimension) {
            copy_configuration(d, head, k);
            if (const int status = real ? plan_real<wide>(d, head) : plan_complex<wide>(d, head)) return status;
            d->commit_status = DFTI_COMMITTED;
            head->work_size = std::max(head->work_size, d->dimension_work_size);
        }
    }
    // Must follow the loop, since the choice of entry reads the work size and codelet settled
    // there. A multidimensional commit of rank 1 gets the entries of a line.
    install_compute_entries(head, md && !line);
    head->nioargs = zqr_dft_r7v_determine_nioargs(head);
    head->commit_status = DFTI_COMMITTED;
    return 0;
}

// After a failure nothing is left of the plans, nor of the dimension chain.
template <int domain, bool wide, bool md> int commit(DftNode* head)
{
    // The planning status is what the caller receives; uncommit does not alter it.
    const int status = plan_node<domain, wide, md>(head);
    if (status) head->uncommit(head);
    return status;
}

} // namespace

#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_##name, __VA_ARGS__)
// Each kind exports two functions with the same template arguments: the commit, and the thread
// settlement on its own.
#define KIND(name, ...)                                                       \
    EXPORT(commit_descriptor_core_##name, commit<__VA_ARGS__>)                \
    EXPORT(threaded_mode_definition_##name, settle_threads<__VA_ARGS__>)
KIND(d_c2c_1d, DFTI_COMPLEX, true, false) KIND(d_c2c_md, DFTI_COMPLEX, true, true)
KIND(s_c2c_1d, DFTI_COMPLEX, false, false) KIND(s_c2c_md, DFTI_COMPLEX, false, true)
KIND(d_r2c_1d, DFTI_REAL, true, false) KIND(d_r2c_md, DFTI_REAL, true, true)
KIND(s_r2c_1d, DFTI_REAL, false, false) KIND(s_r2c_md, DFTI_REAL, false, true)

EXPORT(rvo_init_d_c2c, make_ordered_plan<true>) EXPORT(rvo_init_s_c2c, make_ordered_plan<false>)
EXPORT(rvo_init_d_r2c, make_plan<ordered_plan, true>) EXPORT(rvo_init_s_r2c, make_plan<ordered_plan, false>)
EXPORT(rvo_init_d_ri2ri, make_plan<split_plan, true>) EXPORT(rvo_init_s_ri2ri, make_plan<split_plan, false>)
EXPORT(z_rvo_real_init, make_plan<real_plan, true>) EXPORT(c_rvo_real_init, make_plan<real_plan, false>)
EXPORT(complex_for_real_dft_d, plan_complex_for_real<true>) EXPORT(complex_for_real_dft_c, plan_complex_for_real<false>)
EXPORT(set_codelet_cf, set_short_kernel<false>) EXPORT(set_codelet_cb, set_short_kernel<true>)

ZQR_EXPORT int zqr_dft_r7v_rvo_can_scale(const DftNode* node, int* flag)
{
    // The scales are compared exactly, so 1 / n must have been computed in double precision. For n
    // = 4, scales 1/4 and 1 give 1, 1 and 1/4 give 2, and 1/2 twice gives 4.
    const double forward = node->forward_scale, backward = node->backward_scale;
    const double n = (unsigned)node->lengths[0].length;
    int answer = 0;
    if (forward == 1 && backward == 1) answer = 8;
    else if (forward == 1 / n && backward == 1) answer = 1;
    else if (forward == 1 && backward == 1 / n) answer = 2;
    else if (forward == 1 / sqrt(n) && backward == forward) answer = 4;
    // The flag may be null, and it is left unwritten when no combination fits.
    if (answer && flag) *flag = answer;
    return answer != 0;
}

ZQR_EXPORT int zqr_dft_r7v_c_fft_init(int a, int b) { return a || b; }

} // namespace zqr::dft
