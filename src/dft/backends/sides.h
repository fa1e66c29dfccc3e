// Arrays of any rank: where their elements lie, and transforms along their dimensions.
#pragma once

#include "dft/backends/lines.h"

namespace zqr::dft {

// How one side of a transform lies in memory, in elements of its own.
struct Side {
    int stride[7], dist;

    static Side of(const DftNode* node, bool input)
    {
        Side s;
        s.dist = input ? node->input_distance : node->output_distance;
        int k = 0;
        for (const DftNode* d = node; d; d = d->next_dimension) s.stride[k++] = input ? d->in_stride : d->out_stride;
        return s;
    }

    // Without gaps, from a first dimension of this length on.
    static Side dense(const DftNode* node, int rank, int first)
    {
        Side s = {{1}, first};
        for (int k = 1; k < rank; k++) {
            node = node->next_dimension;
            s.stride[k] = s.dist;
            s.dist *= node->length;
        }
        return s;
    }
};

// Runs kernels along the first dimensions of a batch of arrays. `others` names those behind the first one.
template <class In, class Out>
int pass(DftNode* node, int rank, const In* in, int in_length, const Side& from, Out* out, int out_length,
         const Side& to, int count, DimensionKernel first, DimensionKernel others(const DftNode*), void* work)
{
    if (rank == 1)  // a tenth faster for short batches
        return run_lines<In, Out>({in, in_length, from.stride[0], from.dist}, {out, out_length, to.stride[0], to.dist},
                                  count, first, node, work);
    Levels<In, Out> levels(work);
    levels.add({{in_length, from.stride[0]}, {out_length, to.stride[0]}, first, node});
    DftNode* d = node;
    for (int k = 1; k < rank; k++) {
        d = d->next_dimension;
        if (d->length == 1 && first) continue;  // nothing is left to do
        levels.add({{d->length, from.stride[k]}, {d->length, to.stride[k]}, others(d), d});
    }
    if (count > 1) levels.add_batch({count, from.dist}, {count, to.dist});
    return levels.run(in, out);
}

} // namespace zqr::dft
