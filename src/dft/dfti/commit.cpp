// Offers a node to the backends of its kind, one after the other, and creates nodes with their list of backends.
#include "dft/dfti/node.h"
#include "services/core.h"
#include <algorithm>

// X(precision, domain, their codes)
#define KINDS(X)                                                              \
    X(d, c, DFTI_DOUBLE, DFTI_COMPLEX) X(d, r, DFTI_DOUBLE, DFTI_REAL)        \
    X(s, c, DFTI_SINGLE, DFTI_COMPLEX) X(s, r, DFTI_SINGLE, DFTI_REAL)

extern "C" {
#define COMMIT(p, d, ...)                                             \
    int zqr_dft_commit_node_##p##_##d##2c_1d_omp(zqr::dft::DftNode*); \
    int zqr_dft_commit_node_##p##_##d##2c_md_omp(zqr::dft::DftNode*);
KINDS(COMMIT)

#define BACKEND(name) extern const zqr::dft::BackendRecord zqr_dft_r7v_##name;
#include "dft/backends/records.inc"
#undef BACKEND
}

namespace zqr::dft {
namespace {

// ---- The main backend

// The thread layer builds one record per dimension and calls back the main backend's commit of the kind.
template <int (*commit)(DftNode*)> int commit_main(const BackendRecord* record, DftNode* node)
{
    const int max_rank = is_split(node) ? 1 : 7;
    if (node->work_batch.rank > 1 || node->work_rank > max_rank) return backend_declines;
    node->uncommit(node);  // an earlier commit left a dimension chain and plans
    const int status = commit(node);
    if (!status) node->backend = record;
    return status;
}

template <int (*commit)(DftNode*)> constexpr BackendRecord main_backend = {commit_main<commit>, nullptr};

// It alone has nothing to detach.
bool is_main(const BackendRecord* record) { return !record->detach; }

// ---- Backends in the order in which they are asked. Those behind the main one take lines that are too long for it.

template <const BackendRecord&... records>
constexpr const BackendRecord* static_bkdown_list[] = {&records..., nullptr};

#define B(name) zqr_dft_r7v_##name
#define MAIN(kind) main_backend<zqr_dft_commit_node_##kind##_omp>

constexpr auto& dc1d = static_bkdown_list<B(bkd_as2s_n_m), B(bkd_as2s_1_m), B(bkd_ds2s_1_1), B(bkd3_z), B(bkd2_z),
                                          B(bkd1_z), MAIN(d_c2c_1d), B(bluestein_z)>;
constexpr auto& sc1d = static_bkdown_list<B(bkd_as2s_n_m), B(bkd_as2s_1_m), B(bkd_ss2s_1_1), B(bkd3_c), B(bkd2_c),
                                          B(bkd1_c), MAIN(s_c2c_1d), B(bluestein_c)>;
constexpr auto& dr1d = static_bkdown_list<B(par_1d_r2c_d), MAIN(d_r2c_1d), B(bluestein_d)>;
constexpr auto& sr1d = static_bkdown_list<B(par_1d_r2c_s), MAIN(s_r2c_1d), B(bluestein_s)>;
constexpr auto& dcmd = static_bkdown_list<B(bkd_dc2c_3d), B(bkd_as2s_n_m), B(bkd_as2s_1_m), B(bkd_ds2s_1_1),
                                          B(tiny_3d_z2z), B(tiny_2d_z2z), MAIN(d_c2c_md), B(bluestein_z)>;
constexpr auto& scmd = static_bkdown_list<B(bkd_sc2c_3d), B(bkd_as2s_n_m), B(bkd_as2s_1_m), B(bkd_ss2s_1_1),
                                          B(tiny_3d_c2c), B(tiny_2d_c2c), MAIN(s_c2c_md), B(bluestein_c)>;
constexpr auto& drmd = static_bkdown_list<B(tiny_3d_z2d), B(tiny_2d_z2d), B(bkd_dr2c_3d), B(bkd_dr2c_2d),
                                          MAIN(d_r2c_md), B(par_1d_r2c_d), B(bluestein_d)>;
constexpr auto& srmd = static_bkdown_list<B(tiny_2d_c2s), B(tiny_3d_c2s), B(bkd_sr2c_3d), B(bkd_sr2c_2d),
                                          MAIN(s_r2c_md), B(par_1d_r2c_s), B(bluestein_s)>;

int create(DftNode** handle, int precision, int domain, int rank, const int* lengths, const BackendRecord* const* list)
{
    if (!handle) return DFTI_INCONSISTENT_CONFIGURATION;
    if (rank < 1) return DFTI_INVALID_CONFIGURATION;
    const int status = zqr_dft_r7v_dfti_create_node(handle, precision, domain, rank, lengths);
    if (!status) (*handle)->backend_list = list;
    return status;
}

// Whether the reals of an in-place transform are described on this side: as twice the steps of the complex numbers.
bool reals_fit(const DftNode* node, RealSide side, bool with_batch)
{
    const auto twice = [=](unsigned in, unsigned out) { return side == input_side ? in == 2 * out : out == 2 * in; };
    const auto fits = [=](const Dimension& d) { return twice(d.in_stride, d.out_stride); };
    const Iotensor& n = node->work_lengths;
    return twice(node->input_offset, node->output_offset) && std::all_of(n.begin() + 1, n.end(), fits) &&
           (!with_batch || node->number_of_transforms <= 1 || fits(node->work_batch[0]));
}

// Finds the reals of an in-place transform with complex spectra. False if these can't lie where the reals do.
bool settle_real_side(DftNode* node)
{
    for (const bool with_batch : {true, false}) {
        const bool input = reals_fit(node, input_side, with_batch), output = reals_fit(node, output_side, with_batch);
        node->real_side = input == output ? either_side : input ? input_side : output_side;
        if (input || output) return true;
        // Lines with gaps may interleave their transforms.
        if (node->in_stride == 1 && node->out_stride == 1) break;
    }
    return false;
}

} // namespace

// Commits a node whose working tensors are as the backends shall see them.
int static_dt_commit(DftNode* node)
{
    node->commit_forward_scale = node->forward_scale;
    node->commit_backward_scale = node->backward_scale;
    node->commit_forward_scale_f = node->forward_scale;
    node->commit_backward_scale_f = node->backward_scale;
    const Dimension batch = node->work_batch[0], first = node->work_lengths[0];
    node->number_of_transforms = batch.length;
    node->input_distance = batch.in_stride;
    node->output_distance = batch.out_stride;
    node->length = first.length;
    node->in_stride = first.in_stride;
    node->out_stride = first.out_stride;
    node->work_rank = node->work_lengths.rank;

    node->real_side = either_side;
    if (node->forward_domain == DFTI_REAL && node->placement == DFTI_INPLACE &&
        node->conjugate_even_storage == DFTI_COMPLEX_COMPLEX && !settle_real_side(node)) {
        return DFTI_INCONSISTENT_CONFIGURATION;
    }

    const ThreadServices& services = *node->thread_services;
    node->thread_count = node->thread_limit ? node->thread_limit : ask(services.max_threads);
    node->commit_token = services.commit_token ? services.commit_token() : 0;

    if (!node->backend_list || !*node->backend_list) return DFTI_NO_ERROR;
    int status = DFTI_INCONSISTENT_CONFIGURATION;
    bool behind_main = false;
    for (auto backend = node->backend_list; *backend; backend++) {
        if (node->flags & main_backend_only && !is_main(*backend)) continue;
        const int answer = (*backend)->commit(*backend, node);
        if (!answer) return DFTI_NO_ERROR;
        behind_main |= is_main(*backend);
        if (answer == backend_declines || answer == backend_declines_too) continue;
        if (status != DFTI_MEMORY_ERROR) status = answer;
        // The next ones are slow and need more memory still.
        if (behind_main && status != DFTI_1D_LENGTH_EXCEEDS_INT32) break;
    }
    return status;
}

// Several results in one place would leave the last, and complex spectra of reals have no arrays for their parts.
static bool is_inconsistent(const DftNode* node)
{
    const Dimension& batch = node->batch[0];
    const bool in_place = node->placement == DFTI_INPLACE,
               two_sides = node->forward_domain == DFTI_REAL && node->conjugate_even_storage == DFTI_COMPLEX_COMPLEX;
    const bool in_one_place = (in_place && !batch.in_stride) || ((!in_place || two_sides) && !batch.out_stride);
    return (batch.length > 1 && in_one_place) || (two_sides && node->complex_storage == DFTI_REAL_REAL);
}

int static_dfti_commit(DftNode* node)
{
    if (is_inconsistent(node)) return DFTI_INCONSISTENT_CONFIGURATION;
    const bool complex = node->forward_domain == DFTI_COMPLEX;
    const int strides = complex && node->placement == DFTI_INPLACE;  // the input's on both sides
    if (zqr_dft_r7v_Iotensor_copy(&node->work_lengths, &node->lengths, strides)) return DFTI_MEMORY_ERROR;
    if (zqr_dft_r7v_Iotensor_copy(&node->work_batch, &node->batch, strides)) return DFTI_MEMORY_ERROR;
    if (complex) {
        for (Iotensor* t : {&node->work_lengths, &node->work_batch}) {
            zqr_dft_r7v_Iotensor_sort(t);
            zqr_dft_r7v_Iotensor_remove1(t);
        }
        zqr_dft_r7v_Iotensor_compress(&node->work_batch);
    }
    return static_dt_commit(node);
}

#define CREATE(p, d, precision, domain)                                                               \
    ZQR_EXPORT int zqr_dft_r7v_dfti_create_##p##d##1d(DftNode** handle, int length)                   \
    {                                                                                                 \
        return create(handle, precision, domain, 1, &length, p##d##1d);                               \
    }                                                                                                 \
    ZQR_EXPORT int zqr_dft_r7v_dfti_create_##p##d##md(DftNode** handle, int rank, const int* lengths) \
    {                                                                                                 \
        return create(handle, precision, domain, rank, lengths, p##d##md);                            \
    }
KINDS(CREATE)

// ---- Shared by the backends

ZQR_EXPORT int zqr_dft_r7v_free_allocated_buffers(DftNode* node)
{
    if (auto* child = (DftNode*)node->backend_private) child->destroy(child);
    node->backend_private = nullptr;
    return 0;
}

ZQR_EXPORT int zqr_dft_r7v_transfer_rvo_zqr_error(int status)
{
    constexpr int no_memory = -9;
    return !status ? DFTI_NO_ERROR : status == no_memory ? DFTI_MEMORY_ERROR : DFTI_ZQR_INTERNAL_ERROR;
}

ZQR_EXPORT int zqr_dft_r7v_determine_nioargs(const DftNode* node)
{
    return (node->placement == DFTI_NOT_INPLACE ? 2 : 1) << is_split(node);
}

} // namespace zqr::dft
