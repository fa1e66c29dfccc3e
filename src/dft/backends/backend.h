// The life of a backend that keeps a plan of its own in a node.
#pragma once

#include "dft/dfti/node.h"
#include "services/core.h"
#include <utility>

namespace zqr::dft {

// A Plan starts as zeros and offers
//     static bool accepts(const DftNode*);
//     int build(DftNode*);    // a DFTI status; release() follows a failure too
//     void release();
//     template <bool backward, bool out_of_place> int compute(DftNode*, void* a1, void* a2, void* a3, void* a4);
template <class Plan> struct Backend {
    static int commit(const BackendRecord* record, DftNode* node)
    {
        if (!Plan::accepts(node)) return backend_declines;
        node->uncommit(node);
        auto* plan = (Plan*)zqr_serv_calloc(1, sizeof(Plan), 16);
        if (!plan) return DFTI_MEMORY_ERROR;
        node->backend = record;
        node->backend_private = plan;
        if (const int status = plan->build(node)) {
            node->uncommit(node);
            return status;
        }
        const bool out = node->placement == DFTI_NOT_INPLACE;
        node->compute_forward = out ? compute<false, true> : compute<false, false>;
        node->compute_backward = out ? compute<true, true> : compute<true, false>;
        node->nioargs = zqr_dft_r7v_determine_nioargs(node);
        node->commit_status = DFTI_COMMITTED;
        return DFTI_NO_ERROR;
    }

    static int detach(const BackendRecord* record, DftNode* node)
    {
        if (node->backend != record) return DFTI_ZQR_INTERNAL_ERROR;
        node->compute_forward = node->compute_backward = nullptr;
        node->commit_status = DFTI_UNCOMMITTED;
        if (auto* plan = (Plan*)std::exchange(node->backend_private, nullptr)) {
            plan->release();
            zqr_serv_free(plan);
        }
        return 0;
    }

private:
    template <bool backward, bool out_of_place>
    static int compute(DftNode* node, void* a1, void* a2, void* a3, void* a4)
    {
        return ((Plan*)node->backend_private)->template compute<backward, out_of_place>(node, a1, a2, a3, a4);
    }
};

} // namespace zqr::dft

#define ZQR_RECORD(name, ...)                                                                           \
    extern "C" __attribute__((visibility("default"))) const zqr::dft::BackendRecord zqr_dft_r7v_##name; \
    const zqr::dft::BackendRecord zqr_dft_r7v_##name = {__VA_ARGS__};
#define ZQR_BACKEND(name, ...)                                                                     \
    ZQR_RECORD(name, zqr::dft::Backend<__VA_ARGS__>::commit, zqr::dft::Backend<__VA_ARGS__>::detach)
