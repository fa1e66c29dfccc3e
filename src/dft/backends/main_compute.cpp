// The compute entries of the main backend: they find the data and the work memory, and choose who runs the transform.
#include "dft/backends/drivers.h"
#include "dft/backends/lines.h"
#include "dft/backends/main_backend.h"
#include "dft/backends/real_sides.h"

// What the thread layer does with a whole batch.
extern "C" {
// The direction and type letters are pasted into the name: forward and c give
// zqr_dft_compute_forward_c_par. The form for separate data takes c_out and a second pointer.
#define ZQR_IN_PLACE(direction, t) \
    int zqr_dft_compute_##direction##_##t##_par(zqr::dft::DftNode**, void* data, void* work);
#define ZQR_FROM_TO(direction, t) \
    int zqr_dft_compute_##direction##_##t##_par(zqr::dft::DftNode**, const void* in, void* out, void* work);
#define ZQR_BOTH(t)                                                  \
    ZQR_IN_PLACE(forward, t) ZQR_FROM_TO(forward, t##_out)           \
    ZQR_IN_PLACE(backward, t) ZQR_FROM_TO(backward, t##_out)
ZQR_BOTH(c) ZQR_BOTH(z) ZQR_BOTH(s) ZQR_BOTH(d)
ZQR_FROM_TO(forward, sc) ZQR_FROM_TO(forward, sc_out) ZQR_FROM_TO(backward, cs) ZQR_FROM_TO(backward, cs_out)
ZQR_FROM_TO(forward, dz) ZQR_FROM_TO(forward, dz_out) ZQR_FROM_TO(backward, zd) ZQR_FROM_TO(backward, zd_out)
}

namespace zqr::dft {
namespace {

// The pair of thread-layer functions for one precision and direction; run picks between them by
// placement.
struct Threaded {
    int (*in_place)(DftNode**, void* data, void* work);
    int (*from_to)(DftNode**, const void* in, void* out, void* work);
};
// Forward comes before backward, so the pair can be indexed by a bool.
#define THREADED(t)                                                              \
    {{zqr_dft_compute_forward_##t##_par, zqr_dft_compute_forward_##t##_out_par}, \
     {zqr_dft_compute_backward_##t##_par, zqr_dft_compute_backward_##t##_out_par}}
constexpr Threaded threaded_complex[2][2] = {THREADED(c), THREADED(z)},  // [double][backward]
    threaded_packed[2][2] = {THREADED(s), THREADED(d)};
// Even the in-place functions take two pointers here, because the real side and the spectrum
// differ in type. One signature then covers the table.
constexpr decltype(Threaded::from_to) threaded_real[2][2][2] = {  // [double][backward][out of place]
    {{zqr_dft_compute_forward_sc_par, zqr_dft_compute_forward_sc_out_par},
     {zqr_dft_compute_backward_cs_par, zqr_dft_compute_backward_cs_out_par}},
    {{zqr_dft_compute_forward_dz_par, zqr_dft_compute_forward_dz_out_par},
     {zqr_dft_compute_backward_zd_par, zqr_dft_compute_backward_zd_out_par}}};

// In place, out is dropped. The callee receives the address of this function's own copy of the
// node pointer, so the caller's pointer cannot be changed through it.
template <bool out_of_place> int run(const Threaded& batch, DftNode* node, void* in, void* out, void* work)
{
    return out_of_place ? batch.from_to(&node, in, out, work) : batch.in_place(&node, in, work);
}

// Interleaved data use a1 as input and a2 as output. Split data use a1 and a2 as the input parts
// and a3 and a4 as the output parts. After the pointers are settled, the cheapest route that
// applies is taken.
template <class T, bool backward, bool md, bool out_of_place>
int compute_complex(DftNode* node, void* a1, void* a2, void* a3, void* a4)
{
    constexpr bool wide = sizeof(T) == 8;
    const Scratch<char> work(node->work_size);
    if (!work) return DFTI_MEMORY_ERROR;

    // Split data are passed on as the address of {real parts, imaginary parts}.
    const bool split = node->complex_storage == DFTI_REAL_REAL;
    // Offsets count elements, not bytes: complex numbers for interleaved data, and single reals
    // within each part for split data.
    const int from = node->input_offset, to = node->output_offset, count = node->number_of_transforms;
    T *split_in[2] = {(T*)a1 + from, (T*)a2 + from}, *split_out[2] = {(T*)a3 + to, (T*)a4 + to};
    void* in = split ? (void*)split_in : (Cx<T>*)a1 + from;
    // In place, out is the same pointer as in, so the output offset plays no role.
    void* out = !out_of_place ? in : split ? (void*)split_out : (Cx<T>*)a2 + to;

    // Tested first, as the flag already guarantees one contiguous line on one thread. Split data
    // may take this way too, since their kernels accept the pair of addresses.
    if (node->flags & direct_call) return node->kernels[complex_kind<T>][backward](in, out, node, work);
    // Split data stay on the calling thread whatever the thread count says.
    if (node->thread_count == 1 || split)
        return transform_complex<T, backward, !out_of_place>(node, in, out, count, work);
    if (const auto parallel = (DimensionKernel)node->parallel_entries[wide][backward]; !md && count == 1 && parallel) {
        // A parallel entry needs the matrix plan; without one the call ends in an error instead of
        // running.
        return node->four_step_plan ? parallel(in, out, node, work) : DFTI_ZQR_INTERNAL_ERROR;
    }
    return run<out_of_place>(threaded_complex[wide][backward], node, in, out, work);
}

// Single contiguous lines whose kernel wants no work memory. Offsets would cost short ones a twentieth of their time.
template <class T, bool backward, bool shifted> int call_kernel(DftNode* node, void* a1, void* a2, void*, void*)
{
    Cx<T>* const in = (Cx<T>*)a1 + (shifted ? node->input_offset : 0);
    // A null a2 means in place. Out then equals in with its input offset, and the output offset is
    // ignored: with an input offset of 4, both start at element 4.
    Cx<T>* const out = a2 ? (Cx<T>*)a2 + (shifted ? node->output_offset : 0) : in;
    // No work memory is passed, which is why entry demands a node without a work size or with a
    // codelet.
    return node->kernels[complex_kind<T>][backward](in, out, node, nullptr);
}
template <class T, bool backward, bool out_of_place>
int call_real_kernel(DftNode* node, void* a1, void* a2, void*, void*)
{
    // The sides are named by content, not by role, so the direction decides below which one is the
    // input.
    const auto [reals, spectrum] = real_data<T, backward, out_of_place>(node, a1, a2);
    return node->kernels[real_kind<T>][backward](backward ? (void*)spectrum : reals,
                                                 backward ? (void*)reals : spectrum, node, nullptr);
}

// Prefers the kernel, then separates packed from complex spectra, and within each chooses between
// this thread and the thread layer.
template <class T, bool backward, bool out_of_place> int compute_real(DftNode* node, void* a1, void* a2, void*, void*)
{
    constexpr bool wide = sizeof(T) == 8;
    const Scratch<char> work(node->work_size);
    if (!work) return DFTI_MEMORY_ERROR;

    const auto [reals, spectrum] = real_data<T, backward, out_of_place>(node, a1, a2);
    void *in = backward ? (void*)spectrum : reals, *out = backward ? (void*)reals : spectrum;
    // In place the kernel is called directly only if both sides start at the same address;
    // otherwise the drivers below take over.
    if (node->flags & direct_call && (out_of_place || in == out)) {
        return node->kernels[real_kind<T>][backward](in, out, node, work);
    }
    const int count = node->number_of_transforms;
    const bool here = node->thread_count == 1;
    // A packed spectrum is stored as real numbers, so both sides are passed as T pointers.
    if (node->conjugate_even_storage == DFTI_COMPLEX_REAL) {
        return here ? transform_packed<T, backward>(node, (T*)in, (T*)out, count, work)
                    : run<out_of_place>(threaded_packed[wide][backward], node, in, out, work);
    }
    if (!here) return threaded_real[wide][backward][out_of_place](&node, in, out, work);
    // The two drivers take their sides in opposite order and with different types, so the branch
    // is settled at compile time.
    if constexpr (backward) return transform_real_back<T>(node, spectrum, reals, count, work);
    else return transform_real<T>(node, reals, spectrum, count, work);
}

// ---- Choice

template <class T, bool md, bool backward> ComputeEntry entry(const DftNode* node)
{
    // Runs at commit, so placement, flags and work size are read once and compute calls need not
    // test them to find their function.
    const bool out_of_place = node->placement == DFTI_NOT_INPLACE;
    // The bare kernel entries pass null as work memory, so a direct call alone is not enough.
    const bool kernel_alone = node->flags & direct_call && (!node->work_size || node->codelet);
    if (node->forward_domain == DFTI_REAL) {
        if (kernel_alone)
            return out_of_place ? call_real_kernel<T, backward, true> : call_real_kernel<T, backward, false>;
        return out_of_place ? compute_real<T, backward, true> : compute_real<T, backward, false>;
    }
    // Split data need their pair of addresses built first, so they go through compute_complex even
    // when the kernel could run alone. Placement does not matter to line_entry, since call_kernel
    // recognises a null output.
    if (kernel_alone && !is_split(node)) return line_entry<T, backward>(node);
    return out_of_place ? compute_complex<T, backward, md, true> : compute_complex<T, backward, md, false>;
}

template <class T> void install(DftNode* node, bool md)
{
    node->compute_forward = md ? entry<T, true, false>(node) : entry<T, false, false>(node);
    node->compute_backward = md ? entry<T, true, true>(node) : entry<T, false, true>(node);
}

} // namespace

template <class T, bool backward> ComputeEntry line_entry(const DftNode* node)
{
    // The offsets are examined at installation. If both are 0, the installed function never reads
    // them, so offsets set later have no effect until entries are installed again.
    const bool shifted = node->input_offset || node->output_offset;
    return shifted ? call_kernel<T, backward, true> : call_kernel<T, backward, false>;
}
// The template is declared in the header but defined here, so every precision and direction is
// instantiated for users elsewhere.
template ComputeEntry line_entry<float, false>(const DftNode*);
template ComputeEntry line_entry<float, true>(const DftNode*);
template ComputeEntry line_entry<double, false>(const DftNode*);
template ComputeEntry line_entry<double, true>(const DftNode*);

void install_compute_entries(DftNode* node, bool md)
{
    node->precision == DFTI_DOUBLE ? install<double>(node, md) : install<float>(node, md);
}

// For the thread layer.
void install_plane_pass(DftNode* node)
{
    // Other ranks and real transforms leave plane_pass as it was.
    if (node->work_rank != 2 || node->forward_domain == DFTI_REAL) return;
    const bool wide = node->precision == DFTI_DOUBLE;
    // The pointer is stored without its type, so whoever calls it must derive precision and
    // placement from the same node fields.
    if (node->placement == DFTI_NOT_INPLACE)
        node->plane_pass = wide ? (void*)transform_plane<double> : (void*)transform_plane<float>;
    else node->plane_pass = wide ? (void*)transform_plane_in_place<double> : (void*)transform_plane_in_place<float>;
}

// The rank appears in the exported name alone: for real data the 1d and md names lead to the same
// functions, while the complex ones differ by md.
#define REAL_ENTRIES(p, T, rank)                                                                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_r2c_##rank##_i, compute_real<T, false, false>)        \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_r2c_##rank##_i, compute_real<T, true, false>)         \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_r2c_##rank##_o, compute_real<T, false, true>)         \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_r2c_##rank##_o, compute_real<T, true, true>)
REAL_ENTRIES(s, float, 1d) REAL_ENTRIES(s, float, md) REAL_ENTRIES(d, double, 1d) REAL_ENTRIES(d, double, md)

#define ENTRIES(p, T, rank, md)                                                                       \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_c2c_##rank##_i, compute_complex<T, false, md, false>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_c2c_##rank##_i, compute_complex<T, true, md, false>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_c2c_##rank##_o, compute_complex<T, false, md, true>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_c2c_##rank##_o, compute_complex<T, true, md, true>)
ENTRIES(s, float, 1d, false) ENTRIES(s, float, md, true) ENTRIES(d, double, 1d, false) ENTRIES(d, double, md, true)

} // namespace zqr::dft
