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
template <class T, bool backward, bool out_of_place>
std::pair<T*, Cx<T>*> real_data(const DftNode* node, void* from, void* to)
{
    if (node->conjugate_even_storage == DFTI_COMPLEX_REAL) {
        T *in = (T*)from + node->input_offset, *out = out_of_place ? (T*)to + node->output_offset : in;
        return {backward ? out : in, (Cx<T>*)(backward ? in : out)};
    }
    const bool input = reals_are_input(node, backward);
    const int reals = input ? node->input_offset : node->output_offset,
              spectrum = input ? node->output_offset : node->input_offset;
    if (!out_of_place) to = from;
    return {(T*)(backward ? to : from) + reals, (Cx<T>*)(backward ? from : to) + spectrum};
}

} // namespace zqr::dft
