// Batches of lines that fill the cache each: one after the other, with all threads on each.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include <algorithm>

namespace zqr::dft {
namespace {

// build makes one child for a single line, and compute calls it for each line in turn. The child
// inherits the parent's thread limit and is committed without commit_alone, so the threads go to
// the line, not to the batch.
template <class T> struct LargeBatch {
    Dimension batch;
    DftNode* child;

    // build passes on only length, precision, placement and thread counts, so scales, offsets and
    // strides must be plain. The cache size is tested before least_length, which would be 0
    // without a cache and let every length in.
    static bool accepts(const DftNode* node)
    {
        const Iotensor& n = node->work_lengths;
        return node->precision == precision_of<T> && node->forward_domain == DFTI_COMPLEX &&
               node->complex_storage == DFTI_COMPLEX_COMPLEX && node->ordering == DFTI_ORDERED &&
               node->number_of_transforms > 2 && node->work_batch.rank == 1 && node->forward_scale == 1 &&
               node->backward_scale == 1 && node->input_offset == 0 && node->output_offset == 0 && n.rank == 1 &&
               n[0].in_stride == 1 && n[0].out_stride == 1 && node->thread_services->cache_size() > 0 &&
               n[0].length >= least_length(node);
    }

    // Of a line that fills a thread's share of the cache.
    static int64_t least_length(const DftNode* node)
    {
        const ThreadServices& s = *node->thread_services;
        // With 16 threads, 2 to a group and 4 groups to a team, `group` is 8 and `groups` is 2. A
        // cache of 1 MiB is divided by 2 and by 2 again, which leaves 262144 bytes: 32768 float
        // points in place, 16384 out of place.
        const int threads = std::max(node->thread_count, 1), close = std::max(ask(s.group_threads), 1),
                  group = close * std::max(ask(s.team_threads), 1), groups = (threads + group - 1) / group;
        const int copies = node->placement == DFTI_INPLACE ? 1 : 2;
        return s.cache_size() / std::min(threads, close) / groups / int(copies * sizeof(Cx<T>));
    }

    int build(DftNode* node)
    {
        batch = node->work_batch[0];
        if (const int status = create_child(&child, node, DFTI_COMPLEX, node->work_lengths[0].length)) return status;
        child->placement = node->placement;
        return child->methods->commit(child);
    }

    void release() { if (child) child->destroy(child); }

    template <bool backward, bool out_of_place> int compute(DftNode*, void* a1, void* a2, void*, void*)
    {
        int status = 0;
        for (int i = 0; i < batch.length && !status; i++) {
            status = run<backward>(child, (Cx<T>*)a1 + i * batch.in_stride,
                                   out_of_place ? (Cx<T>*)a2 + i * batch.out_stride : nullptr);
        }
        return status;
    }
};

} // namespace
} // namespace zqr::dft

ZQR_BACKEND(bkd1m_c2c_1d, zqr::dft::LargeBatch<float>)
ZQR_BACKEND(bkd1m_z2z_1d, zqr::dft::LargeBatch<double>)
