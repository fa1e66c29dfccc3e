// Transforms on the calling thread: the services that descriptors ask of a thread layer, the dimension chain of the
// main backend, and its drivers under the names of the parallel functions.
#include "dft/dfti/node.h"
#include "services/core.h"
#include "thread/route.h"
#include <algorithm>

// Lets descriptors commit and compute without starting threads. zqr_dft_bless_node_omp fills a
// node's service table with functions that report one thread and run a task directly as thread 0
// of 1. A commit first builds the chain of dimensions that hangs from the head node, then calls
// the core for its kind of transform. The compute functions only unpack the node and pass its
// number of transforms on to a serial driver.
#define KINDS(X) X(d_c2c_1d) X(d_c2c_md) X(d_r2c_1d) X(d_r2c_md) X(s_c2c_1d) X(s_c2c_md) X(s_r2c_1d) X(s_r2c_md)

extern "C" {
#define CORE(kind) int zqr_dft_r7v_commit_descriptor_core_##kind(zqr::dft::DftNode*);
KINDS(CORE)
}

namespace zqr::dft {
namespace {

int zero() { return 0; }
int one() { return 1; }

// The requested number of threads is ignored, and the task's own status becomes the answer.
int run(int, ThreadServices::Task task, void* argument) { return task(0, 1, argument); }

// One participant, so nobody waits at the barrier: its two counters, each in a cache line of its own.
int run_together(int, ThreadServices::MeetingTask task, void* argument)
{
    // The counters start at zero and live on this stack, so a task must not keep their address
    // after it returns.
    alignas(64) char barrier[128] = {};
    return task(barrier, 0, 1, argument);
}

// The head stands for the first dimension, and each further one gets a record of its own, linked
// through next_dimension. With a rank of 1 no record is added.
int build_chain(DftNode* head)
{
    // Without 32 more: on one thread the four-step method is at no length faster than a plan.
    const auto log2 = [](unsigned n) { return 31 - __builtin_clz(std::max(n, 1u)); };
    // The logarithm is rounded down, so a length of 1000 gives 9. A length of 0 is taken as 1,
    // because __builtin_clz is undefined for 0.
    head->four_step_word = log2(head->length);
    // In the loop, total_length becomes the product of all lengths and work_length the largest: 8,
    // 5 and 6 give 240 and 8.
    head->total_length = head->work_length = head->length;
    DftNode* last = head;
    for (int i = 1; i < head->work_rank; i++) {
        // The memory is zeroed, so fields not set below are 0 and the last record ends the chain
        // with a null link.
        auto* record = (DftNode*)zqr_serv_calloc(1, sizeof(DftNode), 16);
        if (!record) return DFTI_MEMORY_ERROR;
        // Linked before it is filled, so that if a later allocation fails, the records made so far
        // can still be reached from the head.
        last = last->next_dimension = record;
        record->uncommit = head->uncommit;
        record->destroy = head->destroy;
        record->magic = DFT_MAGIC;
        record->work_rank = head->work_rank;
        const Dimension d = head->work_lengths[i];
        record->length = d.length;
        record->in_stride = d.in_stride;
        record->out_stride = d.out_stride;
        record->four_step_word = log2(d.length);
        // The first dimension applies the scales.
        record->commit_forward_scale = record->commit_backward_scale = 1;
        // The scales exist a second time under names with _f, and both sets have to be neutral
        // here.
        record->commit_forward_scale_f = record->commit_backward_scale_f = 1;
        head->total_length *= d.length;
        head->work_length = std::max<unsigned>(head->work_length, d.length);
    }
    return 0;
}

// The core runs only on a complete chain. If building it fails, that status is answered instead.
template <int (*core)(DftNode*)> int commit(DftNode* head)
{
    const int status = build_chain(head);
    return status ? status : core(head);
}

// The node comes by address.
template <auto driver> int in_place(DftNode** node, void* data, void* work)
{
    // The number of transforms is read from the node at each call, as the driver takes it as an
    // argument of its own.
    return driver(*node, data, (*node)->number_of_transforms, work);
}
template <auto driver> int out_of_place(DftNode** node, const void* in, void* out, void* work)
{
    return driver(*node, in, out, (*node)->number_of_transforms, work);
}

} // namespace

ZQR_EXPORT int zqr_dft_bless_node_omp(DftNode* node)
{
    // The table belongs to the node and has to exist already, since only its entries are set here.
    ThreadServices& s = *node->thread_services;
    s.commit_token = zero;
    s.threads_forbidden = s.max_threads = s.group_threads = s.team_threads = one;
    s.run = run;
    s.run_together = s.run_together_too = run_together;
    return 0;
}

// Both exported names of a kind lead to the same commit.
#define COMMIT(kind)                                                                               \
    ZQR_EXPORT_AS(zqr_dft_commit_node_##kind##_omp, commit<zqr_dft_r7v_commit_descriptor_core_##kind>) \
    ZQR_EXPORT_AS(zqr_dft_commit_descriptor_##kind##_omp, commit<zqr_dft_r7v_commit_descriptor_core_##kind>)
KINDS(COMMIT)

#define IN_PLACE(direction, type)                                                          \
    extern "C" int zqr_dft_r7v_x##type##direction(DftNode*, void*, int, void*);            \
    ZQR_EXPORT_AS(zqr_dft_compute_##direction##_##type##_par, in_place<zqr_dft_r7v_x##type##direction>)
#define OUT_OF_PLACE(direction, type, suffix)                                                        \
    extern "C" int zqr_dft_r7v_x##type##direction##suffix(DftNode*, const void*, void*, int, void*); \
    ZQR_EXPORT_AS(zqr_dft_compute_##direction##_##type##suffix##_par,                                \
                  out_of_place<zqr_dft_r7v_x##type##direction##suffix>)

#define BOTH_WAYS(type)                                          \
    IN_PLACE(forward, type) OUT_OF_PLACE(forward, type, _out)    \
    IN_PLACE(backward, type) OUT_OF_PLACE(backward, type, _out)
BOTH_WAYS(c) BOTH_WAYS(z) BOTH_WAYS(s) BOTH_WAYS(d)
OUT_OF_PLACE(forward, sc, ) OUT_OF_PLACE(forward, sc, _out)
OUT_OF_PLACE(backward, cs, ) OUT_OF_PLACE(backward, cs, _out)
OUT_OF_PLACE(forward, dz, ) OUT_OF_PLACE(forward, dz, _out)
OUT_OF_PLACE(backward, zd, ) OUT_OF_PLACE(backward, zd, _out)

ZQR_ROUTE(zqr_dft_z1d_via_2d_f, zqr_dft_r7v_xz_1d_via_2d_f)
ZQR_ROUTE(zqr_dft_z1d_via_2d_b, zqr_dft_r7v_xz_1d_via_2d_b)
ZQR_ROUTE(zqr_dft_c1d_via_2d_f, zqr_dft_r7v_xc_1d_via_2d_f)
ZQR_ROUTE(zqr_dft_c1d_via_2d_b, zqr_dft_r7v_xc_1d_via_2d_b)

} // namespace zqr::dft
