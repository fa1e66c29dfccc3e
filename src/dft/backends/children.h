// Transforms that another one is made of.
#pragma once

#include "dft/dfti/node.h"

namespace zqr::dft {

// A line of the parent's precision, for as many threads, offered to all backends: the parent configures and commits it.
inline int create_child(DftNode** child, const DftNode* parent, int domain, int length)
{
    const bool wide = parent->precision == DFTI_DOUBLE;
    const auto create = domain == DFTI_REAL ? (wide ? zqr_dft_r7v_dfti_create_dr1d : zqr_dft_r7v_dfti_create_sr1d)
                                            : (wide ? zqr_dft_r7v_dfti_create_dc1d : zqr_dft_r7v_dfti_create_sc1d);
    if (const int status = create(child, length)) return status;
    (*child)->thread_limit = parent->thread_limit;
    (*child)->number_of_user_threads = parent->number_of_user_threads;
    return 0;
}

template <bool backward>
int run(DftNode* child, void* a1, void* a2 = nullptr, void* a3 = nullptr, void* a4 = nullptr)
{
    return (backward ? child->compute_backward : child->compute_forward)(child, a1, a2, a3, a4);
}

// Has the main backend plan a transform for one thread. The parent may call its kernels on lines of its own.
inline int commit_alone(DftNode* child)
{
    child->flags |= main_backend_only;
    child->thread_limit = 1;
    return child->methods->commit_child(child);
}

// The same transform, planned alone.
inline int create_twin(DftNode** twin, DftNode* node)
{
    const int status = node->methods->copy(node, twin);
    return status ? status : commit_alone(*twin);
}

} // namespace zqr::dft
