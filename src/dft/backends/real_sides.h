// Real transforms with complex spectra: which side of the description is which.
#pragma once

#include "dft/dfti/node.h"
#include <utility>

namespace zqr::dft {

inline bool reals_are_input(const DftNode* node, bool backward)
{
    return node->real_side == either_side ? !backward : node->real_side == input_side;
}

// The first elements of both. Offsets count elements of their side; packed spectra are reals too.
template <class T> std::pair<T*, Cx<T>*> real_data(const DftNode* node, bool backward, void* from, void* to)
{
    const bool in_place = node->placement == DFTI_INPLACE;
    if (node->conjugate_even_storage == DFTI_COMPLEX_REAL) {
        T *in = (T*)from + node->input_offset, *out = in_place ? in : (T*)to + node->output_offset;
        return {backward ? out : in, (Cx<T>*)(backward ? in : out)};
    }
    if (in_place) to = from;
    if (backward) std::swap(from, to);
    const bool input = reals_are_input(node, backward);
    return {(T*)from + (input ? node->input_offset : node->output_offset),
            (Cx<T>*)to + (input ? node->output_offset : node->input_offset)};
}

} // namespace zqr::dft
