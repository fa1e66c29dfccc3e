// Complex data in two arrays: transforms of several dimensions as lines along each, and lines in a batch of several levels
// as a loop over the outermost one. The children are offered the same backends again.
#include "dft/backends/backend.h"

namespace zqr::dft {
namespace {

bool is_split(const DftNode* node)
{
    return node->forward_domain == DFTI_COMPLEX && node->complex_storage == DFTI_REAL_REAL &&
           !(node->flags & four_step_child);
}

// A one-dimensional transform that a parent configures and commits.
int create_child(DftNode** child, const DftNode* parent, int length, int placement)
{
    if (const int status = zqr_dft_r7v_dfti_create_node(child, parent->precision, parent->forward_domain, 1, &length))
        return status;
    (*child)->backend_list = parent->backend_list;
    (*child)->complex_storage = DFTI_REAL_REAL;
    (*child)->placement = placement;
    (*child)->thread_limit = parent->thread_limit;
    (*child)->number_of_user_threads = parent->number_of_user_threads;
    return 0;
}

void* moved(const DftNode* node, void* data, int elements)
{
    return (char*)data + elements * (node->precision == DFTI_DOUBLE ? 8 : 4);
}

template <bool backward> int run(DftNode* child, void* a1, void* a2, void* a3, void* a4)
{
    return (backward ? child->compute_backward : child->compute_forward)(child, a1, a2, a3, a4);
}

struct SplitLines {
    Dimension outermost;
    DftNode* child;

    static bool accepts(const DftNode* node)
    {
        return is_split(node) && node->work_lengths.rank == 1 && node->work_batch.rank > 1;
    }

    int build(DftNode* node)
    {
        if (const int status = create_child(&child, node, node->work_lengths[0].length, node->placement)) return status;
        child->forward_scale = node->forward_scale;
        child->backward_scale = node->backward_scale;
        if (zqr_dft_r7v_Iotensor_copy(&child->work_lengths, &node->work_lengths, 0)) return DFTI_MEMORY_ERROR;
        if (zqr_dft_r7v_Iotensor_copy(&child->work_batch, &node->work_batch, 0)) return DFTI_MEMORY_ERROR;
        outermost = child->work_batch[--child->work_batch.rank];
        return child->methods->commit_child(child);
    }

    void release() { if (child) child->destroy(child); }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void* a3, void* a4)
    {
        int status = 0;
        for (int i = 0; i < outermost.length && !status; i++) {
            const int from = node->input_offset + i * outermost.in_stride,
                      to = node->output_offset + i * outermost.out_stride;
            status = run<backward>(child, moved(node, a1, from), moved(node, a2, from),
                                   out_of_place ? moved(node, a3, to) : nullptr,
                                   out_of_place ? moved(node, a4, to) : nullptr);
        }
        return status;
    }
};

struct SplitDimensions {
    static constexpr int max_rank = 7;
    int rank;
    DftNode* child[max_rank];

    static bool accepts(const DftNode* node)
    {
        return is_split(node) && node->work_lengths.rank > 1 && node->work_lengths.rank <= max_rank;
    }

    int build(DftNode* node)
    {
        rank = node->work_lengths.rank;
        for (int i = 0; i < rank; i++) {
            // The first goes to the output and applies the scales; the others work there.
            const bool moves = i == 0 && node->placement == DFTI_NOT_INPLACE;
            const int length = node->work_lengths[i].length;
            if (const int status = create_child(&child[i], node, length, moves ? DFTI_NOT_INPLACE : DFTI_INPLACE))
                return status;
            DftNode* c = child[i];
            if (i == 0) {
                c->forward_scale = node->forward_scale;
                c->backward_scale = node->backward_scale;
            }
            // All other dimensions are its batch.
            Iotensor& batch = c->work_batch;
            if (zqr_dft_r7v_Iotensor_join(&batch, &node->work_lengths, &node->work_batch)) return DFTI_MEMORY_ERROR;
            if (node->placement == DFTI_NOT_INPLACE && !moves) {
                for (Dimension& d : batch) d.in_stride = d.out_stride;
            }
            c->work_lengths[0] = batch[i];
            batch[i].length = 1;
            zqr_dft_r7v_Iotensor_remove1(&batch);
            zqr_dft_r7v_Iotensor_sort(&batch);
            zqr_dft_r7v_Iotensor_compress(&batch);
            if (const int status = c->methods->commit_child(c)) return status;
        }
        return 0;
    }

    void release()
    {
        for (DftNode* c : child) if (c) c->destroy(c);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void* a3, void* a4)
    {
        a1 = moved(node, a1, node->input_offset);
        a2 = moved(node, a2, node->input_offset);
        void *re = out_of_place ? moved(node, a3, node->output_offset) : a1,
             *im = out_of_place ? moved(node, a4, node->output_offset) : a2;
        int status =
            out_of_place ? run<backward>(child[0], a1, a2, re, im) : run<backward>(child[0], re, im, nullptr, nullptr);
        for (int i = 1; i < rank && !status; i++) status = run<backward>(child[i], re, im, nullptr, nullptr);
        return status;
    }
};

} // namespace
} // namespace zqr::dft

ZQR_BACKEND(bkd_as2s_1_m, zqr::dft::SplitLines)
ZQR_BACKEND(bkd_as2s_n_m, zqr::dft::SplitDimensions)
