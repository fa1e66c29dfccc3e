// Complex data in two arrays. Transforms of several dimensions are lines along each; lines in a batch of several levels
// are a loop over the outermost one. Both have children that are offered the same backends again, until lines in an
// ordinary batch are left: threads share those.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/drivers.h"
#include "dft/backends/lines.h"
#include "dft/backends/team.h"

namespace zqr::dft {
namespace {

// The child comes back uncommitted: the callers still fill in its scales, lengths and batch, and
// commit it last, when a backend is chosen for what it then describes.
int create_split_child(DftNode** child, const DftNode* parent, int length, int placement)
{
    if (const int status = create_child(child, parent, DFTI_COMPLEX, length)) return status;
    (*child)->complex_storage = DFTI_REAL_REAL;
    (*child)->placement = placement;
    return 0;
}

// Counts real numbers, as each array holds one part of the complex ones: 3 elements are 24 bytes
// in double precision and 12 in single.
void* moved(const DftNode* node, void* data, int elements)
{
    return (char*)data + elements * (node->precision == DFTI_DOUBLE ? 8 : 4);
}

struct SplitLines {
    Dimension outermost;
    DftNode* child;

    // Each such node takes one level off the batch, so the nesting ends: a batch of rank 3 needs
    // at most two of them before rank 1 is left, which this test declines.
    static bool accepts(const DftNode* node)
    {
        return is_split(node) && node->work_lengths.rank == 1 && node->work_batch.rank > 1;
    }

    int build(DftNode* node)
    {
        if (const int status = create_split_child(&child, node, node->work_lengths[0].length, node->placement))
            return status;
        child->forward_scale = node->forward_scale;
        child->backward_scale = node->backward_scale;
        if (zqr_dft_r7v_Iotensor_copy(&child->work_lengths, &node->work_lengths, 0)) return DFTI_MEMORY_ERROR;
        if (zqr_dft_r7v_Iotensor_copy(&child->work_batch, &node->work_batch, 0)) return DFTI_MEMORY_ERROR;
        // The last level leaves the child's batch and becomes the loop in compute. With levels of
        // 5 and 3 lines, the child transforms 5 and is run 3 times. The commit has to come after
        // this, or the child would be planned for the whole batch.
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
            if (const int status = create_split_child(&child[i], node, length, moves ? DFTI_NOT_INPLACE : DFTI_INPLACE))
                return status;
            DftNode* c = child[i];
            if (i == 0) {
                // One child alone gets the scales: every number passes through all of them, so the
                // scale would otherwise be applied once for each dimension.
                c->forward_scale = node->forward_scale;
                c->backward_scale = node->backward_scale;
            }
            // All other dimensions are its batch.
            Iotensor& batch = c->work_batch;
            // The lengths come first in the joined list, so batch[i] is dimension i. For 8 x 4 x 2
            // with a batch of 10 and i = 1, the child gets lines of 4 and a batch of 8, 2 and 10.
            if (zqr_dft_r7v_Iotensor_join(&batch, &node->work_lengths, &node->work_batch)) return DFTI_MEMORY_ERROR;
            if (node->placement == DFTI_NOT_INPLACE && !moves) {
                // Child 0 has put the data into the output by the time this one runs, so both
                // strides are the output's. This must precede the copy of batch[i] below, or the
                // line would keep its input stride.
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
        // Covers all seven entries, not just the first `rank`, so those without a child must be
        // null.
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
        // A failure ends the loop and leaves the output transformed along some of its dimensions
        // only.
        for (int i = 1; i < rank && !status; i++) status = run<backward>(child[i], re, im, nullptr, nullptr);
        return status;
    }
};

template <class T> struct SplitBatch {
    DftNode* alone;  // the same lines on one thread
    int threads;

    static bool accepts(const DftNode* node)
    {
        return node->thread_count != 1 && is_split(node) && node->precision == precision_of<T> &&
               node->work_lengths.rank == 1 && node->work_batch.rank == 1;
    }

    int build(DftNode* node)
    {
        // Short lines are too little work for a thread each.
        constexpr int least = 256 / sizeof(T);
        const int64_t n = node->work_lengths[0].length, count = node->work_batch[0].length;
        // In double precision `least` is 32: 16 lines of 8 numbers get at most 8 * 16 / 32 = 4
        // threads, and 4 lines of 4 get 0, which compute treats like one. Longer lines get at most
        // a thread each.
        threads = std::min<int64_t>(node->thread_count, n <= least ? n * count / least : count);
        return create_twin(&alone, node);
    }

    void release() { if (alone) alone->destroy(alone); }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void* a3, void* a4)
    {
        if (threads <= 1) return run<backward>(alone, a1, a2, a3, a4);
        return run_team(node, threads, [=, this](const Team& team) {
            const auto [first, count] = team.part(node->number_of_transforms);
            const int from = node->input_offset + first * node->input_distance,
                      to = out_of_place ? node->output_offset + first * node->output_distance : from;
            T *in[] = {(T*)a1 + from, (T*)a2 + from},
              *out[] = {(T*)(out_of_place ? a3 : a1) + to, (T*)(out_of_place ? a4 : a2) + to};
            // Each thread needs work memory of its own, since all of them use the one child at the
            // same time. If it is refused, that thread's lines stay undone and run_team returns a
            // failure.
            const Scratch<char> work(alone->work_size);
            const auto transform = transform_complex<T, backward, !out_of_place>;
            return work ? transform(alone, in, out, count, work) : DFTI_MEMORY_ERROR;
        });
    }
};

} // namespace
} // namespace zqr::dft

// The first two move their pointers by bytes and serve both precisions; SplitBatch computes with T
// pointers and needs a record for each.
ZQR_BACKEND(bkd_as2s_1_m, zqr::dft::SplitLines)
ZQR_BACKEND(bkd_as2s_n_m, zqr::dft::SplitDimensions)
ZQR_BACKEND(bkd_ds2s_1_1, zqr::dft::SplitBatch<double>)
ZQR_BACKEND(bkd_ss2s_1_1, zqr::dft::SplitBatch<float>)
