// Descriptor nodes: construction, copy, release and the methods that every node shares.
#include "dft/backends/plans.h"
#include "services/core.h"
#include <algorithm>
#include <cstring>
#include <utility>

namespace zqr::dft {
namespace {

// Builds transform descriptors and keeps the user's settings apart from what a commit adds. A new
// node is a zeroed record with defaults and pointers to one shared method table, through which the
// getters, setters and copy are reached. Changing strides, or a scale to a new value, first runs
// uncommit, which drops backend, plans and buffers but keeps the settings. Destroy is uncommit
// plus the release of tensors and record. The descriptor chain made at the end stands outside this
// scheme.
extern const NodeMethods static_methods;
// Shared by the nodes made here and zero at first, so a service is null until it is filled in;
// creating a node supplies cache_size if nothing else has.
ThreadServices static_zqrapi_entries;

int64_t getCacheSize0() { return zqr_serv_get_cache_size(0); }

// ---- Release

int static_uncommit(DftNode* node)
{
    // destroy runs the next record's own uncommit, which destroys the one after it, so the chain
    // goes to its end. Each record is freed by itself, which does not suit a chain laid out in one
    // block.
    if (node->next_dimension) node->next_dimension->destroy(node->next_dimension);
    node->next_dimension = nullptr;
    // Comes before the plans and buffers are released, so that detach still finds them in the
    // node.
    if (node->backend && node->backend->detach) node->backend->detach(node->backend, node);
    node->backend = nullptr;
    if (node->four_step_plan && node->four_step_release) node->four_step_release(node);
    node->four_step_plan = nullptr;
    node->four_step_release = nullptr;
    node->dimension_work_size = node->work_size = node->short_reads_perm = 0;
    node->codelet = nullptr;

    // The table pairs a plan slot with the function that releases it. Clearing the slot lets
    // uncommit run twice, as when a setter is followed by destroy.
    for (const auto& form : plan_kinds) {
        for (const PlanKind& kind : form) {
            if (node->*kind.slot) kind.release(node->*kind.slot);
            node->*kind.slot = nullptr;
        }
    }
    for (void** buffer : {&node->column_roots, &node->work_buffer_b}) zqr_serv_free(std::exchange(*buffer, nullptr));

    node->commit_status = DFTI_UNCOMMITTED;
    node->compute_forward = node->compute_backward = nullptr;
    node->flags &= ~direct_call;
    return 0;
}

int static_destroy(DftNode* node)
{
    if (node->uncommit) node->uncommit(node);
    for (Iotensor* t : {&node->lengths, &node->batch, &node->work_lengths, &node->work_batch})
        zqr_dft_r7v_Iotensor_destroy(t);
    zqr_serv_free(node);
    return 0;
}

// The record must start zeroed: uncommit, which setters and destroy call, tells by null what was
// never set up.
DftNode* new_node()
{
    auto* node = (DftNode*)zqr_serv_calloc(1, sizeof(DftNode), 16);
    if (!node) return nullptr;
    node->uncommit = static_uncommit;
    node->destroy = static_destroy;
    node->methods = &static_methods;
    node->thread_services = &static_zqrapi_entries;
    node->magic = DFT_MAGIC;
    node->commit_status = DFTI_UNCOMMITTED;
    return node;
}

void set_defaults(DftNode* node, int precision, int domain, int rank)
{
    node->precision = precision;
    node->forward_domain = domain;
    node->rank = rank;
    node->forward_scale = node->backward_scale = 1;
    node->number_of_transforms = node->number_of_user_threads = 1;
    node->complex_storage = DFTI_COMPLEX_COMPLEX;
    node->real_storage = DFTI_REAL_REAL;
    node->conjugate_even_storage = DFTI_COMPLEX_REAL;
    node->placement = DFTI_INPLACE;
    node->packed_format = DFTI_CCS_FORMAT;
    node->workspace = DFTI_ALLOW;
    node->ordering = DFTI_ORDERED;
    node->transpose = DFTI_NONE;
}

int copy_node(DftNode* from, DftNode** copy)
{
    DftNode* to = new_node();
    if (!to) return DFTI_MEMORY_ERROR;
    // Tensors come first, as copying them can fail. Until then the node has the destroy of
    // new_node, so a half-made copy is released by that. The copy stays uncommitted, without
    // backend or plans.
    for (Iotensor DftNode::*t : {&DftNode::lengths, &DftNode::batch, &DftNode::work_lengths, &DftNode::work_batch}) {
        if (zqr_dft_r7v_Iotensor_copy(&(to->*t), &(from->*t), 0)) {
            to->destroy(to);
            return DFTI_MEMORY_ERROR;
        }
    }
    to->uncommit = from->uncommit;
    to->destroy = from->destroy;
    to->methods = from->methods;
    to->thread_services = from->thread_services;
    to->backend_list = from->backend_list;
    to->nioargs = from->nioargs;
    // One loop covers these because all are int; settings of other types follow singly. A setting
    // missing here is lost in copies.
    for (auto field : {&DftNode::forward_domain, &DftNode::precision, &DftNode::rank, &DftNode::work_rank,
                       &DftNode::number_of_transforms, &DftNode::complex_storage, &DftNode::real_storage,
                       &DftNode::conjugate_even_storage, &DftNode::placement, &DftNode::packed_format,
                       &DftNode::workspace, &DftNode::ordering, &DftNode::transpose, &DftNode::input_offset,
                       &DftNode::output_offset, &DftNode::input_distance, &DftNode::output_distance,
                       &DftNode::thread_limit, &DftNode::number_of_user_threads}) {
        to->*field = from->*field;
    }
    to->destroy_input_flags = from->destroy_input_flags;
    to->forward_scale = from->forward_scale;
    to->backward_scale = from->backward_scale;
    *copy = to;
    return DFTI_NO_ERROR;
}

// ---- Methods. Strides, lengths and distances are the user's, never the working copies.

template <int Dimension::*stride, int DftNode::*offset> int get_strides(DftNode* node, int* strides)
{
    *strides++ = node->*offset;
    // Fills rank + 1 numbers, the offset and then the strides: packed lengths 4 and 3 give 0, 1,
    // 4.
    for (const Dimension& d : node->lengths) *strides++ = d.*stride;
    return 0;
}

template <int Dimension::*stride, int DftNode::*offset> int set_strides(DftNode* node, const int* strides)
{
    // A commit was made for the old strides, so it is dropped before they change.
    node->uncommit(node);
    node->*offset = *strides++;
    for (Dimension& d : node->lengths) d.*stride = *strides++;
    return 0;
}

int get_lengths(DftNode* node, int* lengths)
{
    for (const Dimension& d : node->lengths) *lengths++ = d.length;
    return 0;
}

template <int Dimension::*field> int get_batch(DftNode* node, int* value)
{
    *value = node->batch[0].*field;
    return 0;
}

// The value lives twice, in the batch tensor and in a plain field of the node; both are set to
// keep them equal.
template <int Dimension::*field, int DftNode::*working> int set_batch(DftNode* node, int value)
{
    node->batch[0].*field = node->*working = value;
    return 0;
}

int get_name(DftNode* node, char* text, int n)
{
    memcpy(text, node->name, std::clamp<int>(n, 0, sizeof node->name));
    return 0;
}

// The fill covers the whole field first, so a short name leaves no rest of the old one. Ten
// characters leave no room for a terminating 0, so readers must bound the length.
int set_name(DftNode* node, const char* text, int n, int fill)
{
    n = std::clamp<int>(n, 0, sizeof node->name);
    memset(node->name, fill, sizeof node->name);
    memcpy(node->name, text, n);
    return 0;
}

double* scale_of(DftNode* node, int which)
{
    return which == DFTI_FORWARD_SCALE    ? &node->forward_scale
           : which == DFTI_BACKWARD_SCALE ? &node->backward_scale
                                          : nullptr;
}

int get_scale(DftNode* node, double* value, int which)
{
    const double* scale = scale_of(node, which);
    if (!scale) return DFTI_INCONSISTENT_CONFIGURATION;
    *value = *scale;
    return 0;
}

int set_scale(DftNode* node, double value, int which)
{
    double* scale = scale_of(node, which);
    if (!scale) return DFTI_INCONSISTENT_CONFIGURATION;
    // Setting the scale that is already there keeps the commit.
    if (value != *scale) node->uncommit(node);
    *scale = value;
    return 0;
}

bool threads_forbidden(DftNode* node)
{
    const auto* services = node->thread_services;
    return services->threads_forbidden && services->threads_forbidden();
}

int get_thread_limit(DftNode* node, int* limit)
{
    // Before a commit this is the limit asked for, or 1 where threads are forbidden. Afterwards it
    // is the commit's thread count, cut to what the thread layer allows now: 8 committed with 4
    // available gives 4.
    if (node->commit_status != DFTI_COMMITTED) *limit = threads_forbidden(node) ? 1 : node->thread_limit;
    else *limit = std::min(node->thread_count, ask(node->thread_services->max_threads));
    return 0;
}

int set_thread_limit(DftNode* node, int limit)
{
    if (limit < 0) return DFTI_INCONSISTENT_CONFIGURATION;
    node->thread_limit = threads_forbidden(node) ? 1 : limit;
    return 0;
}

// Filled by position, so the order must be that of NodeMethods. Input and output variants have the
// same type, and the compiler would accept them swapped.
constexpr NodeMethods static_methods = {
    static_dfti_commit,
    static_dt_commit,
    get_strides<&Dimension::in_stride, &DftNode::input_offset>,
    get_strides<&Dimension::out_stride, &DftNode::output_offset>,
    set_strides<&Dimension::in_stride, &DftNode::input_offset>,
    set_strides<&Dimension::out_stride, &DftNode::output_offset>,
    get_lengths,
    get_name,
    set_name,
    get_scale,
    set_scale,
    copy_node,
    get_batch<&Dimension::in_stride>,
    get_batch<&Dimension::out_stride>,
    get_batch<&Dimension::length>,
    set_batch<&Dimension::in_stride, &DftNode::input_distance>,
    set_batch<&Dimension::out_stride, &DftNode::output_distance>,
    set_batch<&Dimension::length, &DftNode::number_of_transforms>,
    get_thread_limit,
    set_thread_limit,
};

} // namespace

ZQR_EXPORT int zqr_dft_r7v_dfti_create_node(DftNode** handle, int precision, int domain, int rank, const int* lengths)
{
    if (std::any_of(lengths, lengths + rank, [](int n) { return n < 1; })) return DFTI_INVALID_CONFIGURATION;
    DftNode* node = new_node();
    if (!node) return DFTI_MEMORY_ERROR;

    set_defaults(node, precision, domain, rank);
    // Nine letters and the terminating 0 are exactly the ten bytes copied; a shorter text would be
    // read past its end.
    memcpy(node->name, "MAIN_DESC", sizeof node->name);
    bool memory = !zqr_dft_r7v_Iotensor_create(&node->lengths, rank) && !zqr_dft_r7v_Iotensor_create(&node->batch, 1);
    if (memory) {
        node->batch[0] = {1, 0, 0};
        unsigned stride = 1;
        for (int i = 0; i < rank; i++) {
            // Strides of packed data, alike for input and output: lengths 4, 3, 2 get 1, 4, 12.
            node->lengths[i] = {lengths[i], (int)stride, (int)stride};
            stride *= lengths[i];
        }
        memory = !zqr_dft_r7v_Iotensor_copy(&node->work_lengths, &node->lengths, 0) &&
                 !zqr_dft_r7v_Iotensor_copy(&node->work_batch, &node->batch, 0);
    }
    if (!memory) {
        node->destroy(node);
        return DFTI_MEMORY_ERROR;
    }
    if (!node->thread_services->cache_size) node->thread_services->cache_size = getCacheSize0;
    *handle = node;
    return DFTI_NO_ERROR;
}

// Only the records of the dimensions, in one block: no tensors and no methods. The caller frees it.
ZQR_EXPORT int zqr_dft_r7v_create_descriptor_md(DftNode** handle, int precision, int domain, int rank,
                                                const int* lengths)
{
    if (domain == DFTI_REAL && rank > 3) return DFTI_UNIMPLEMENTED;
    const int records = std::max(rank, 1);  // the first also has the configuration
    // One block whose records point at each other: free the first and all are gone. Their destroy
    // pointers stay null.
    auto* chain = (DftNode*)zqr_serv_calloc(records, sizeof(DftNode), 16);
    if (!chain) return DFTI_MEMORY_ERROR;
    unsigned points = 1, kept = 1;
    for (int k = 0; k < records; k++) {
        DftNode& d = chain[k];
        set_defaults(&d, precision, domain, rank);
        d.magic = DFT_MAGIC;
        d.commit_status = DFTI_UNCOMMITTED;
        d.commit_forward_scale = d.commit_backward_scale = 1;
        d.commit_forward_scale_f = d.commit_backward_scale_f = 1;
        d.dimension_index = k;
        // With rank 0 there is one record and no length to read.
        if (k >= rank) break;
        d.length = lengths[k];
        // The spectrum of real data is symmetric, so n / 2 + 1 numbers of the first dimension are
        // enough: 8 keeps 5.
        d.kept_length = k ? d.length : d.length / 2 + 1;
        // points does not have this length in it yet: lengths 8 and 4 give strides 1 and 8, then
        // totals 8 and 32, kept products 5 and 20.
        d.in_stride = d.out_stride = points;
        d.total_length = points *= d.length;
        d.kept_product = kept *= d.kept_length;
        d.previous_dimension = k ? &d - 1 : nullptr;
        d.next_dimension = k + 1 < rank ? &d + 1 : nullptr;
    }
    // The first record speaks for the whole transform, so in that example its 8 and 5 become 32
    // and 20.
    chain->total_length = points;
    chain->kept_product = kept;
    *handle = chain;
    return DFTI_NO_ERROR;
}

} // namespace zqr::dft
