// Parts of a transform that a thread layer gives to its threads: lines of one dimension, and planes or lines of an
// array of any rank. Scalars come by address; a pass reports through a status word.
#include "dft/backends/drivers.h"
#include "dft/backends/lines.h"
#include "dft/backends/plan_kernels.h"

namespace zqr::dft {
namespace {

// ---- Lines of one dimension

int all(const DftNode* d) { return d->length; }

using Extent = int(const DftNode*);

// What a kernel reads and writes of a line, and of how many elements.
template <class From, Extent from_length, class To, Extent to_length> struct Kind {
    using In = From;
    using Out = To;

    // A kind fixes at compile time the types of both sides and how many elements of a line each
    // side has. The extents are worked out from the node here, so the entry points below pass only
    // geometry, count and kernel. Strides and distances count elements of their own side's type.
    static int run(DftNode* d, const In* in, int in_stride, int in_dist, Out* out, int out_stride, int out_dist,
                   int count, DimensionKernel kernel, void* work)
    {
        return run_lines<In, Out>({in, from_length(d), in_stride, in_dist}, {out, to_length(d), out_stride, out_dist},
                                  count, kernel, d, work);
    }
    // Gives batch_out the length of a result line, from which it sizes its buffer.
    static int written(const DftNode* d) { return to_length(d); }
};
template <class T> using Same = Kind<T, all, T, all>;
// For length 8 the packed side has 10 reals in CCS order and 8 in the other orders.
template <class T> using ToPacked = Kind<T, all, T, spectrum_length>;
template <class T> using FromPacked = Kind<T, spectrum_length, T, all>;
// The spectrum is counted in complex numbers here: 5 for length 8, and 4 for length 7.
template <class T> using ToComplex = Kind<T, all, Cx<T>, half_length>;
template <class T> using FromComplex = Kind<Cx<T>, half_length, T, all>;

// The status goes out twice, through the word and as the result, so status has to point to an int
// even if the caller uses only the result.
template <class K>
int lines_out(const typename K::In* in, typename K::Out* out, const int* in_stride, const int* in_dist,
              const int* out_stride, const int* out_dist, const int* count, DimensionKernel kernel, DftNode* d,
              int* status, void* work)
{
    return *status = K::run(d, in, *in_stride, *in_dist, out, *out_stride, *out_dist, *count, kernel, work);
}

// One pointer, stride and dist serve both sides, so this fits only kinds whose In and Out are the
// same type. With ToPacked and CCS order a line of 8 reals becomes 10, so the spacing of the lines
// must leave room for the longer side.
template <class K>
int lines(typename K::In* data, const int* stride, const int* dist, const int* count, DimensionKernel kernel,
          DftNode* d, int* status, void* work)
{
    return *status = K::run(d, data, *stride, *dist, data, *stride, *dist, *count, kernel, work);
}

// Here dist comes before stride, the reverse of lines(), and the call puts them back in order. The
// node passed in is that of the first dimension; the kernel runs with the node after it, which
// must exist.
template <class T>
int second_lines(T* data, const int* dist, const int* stride, const int* count, DimensionKernel kernel, DftNode* first,
                 int* status, void* work)
{
    return lines<Same<T>>(data, stride, dist, count, kernel, first->next_dimension, status, work);
}

// The second dimension of real rows whose spectra are packed: complex lines in pairs of reals.
template <class T>
int second_pairs(T* data, const int* dist, const int* stride, const int* count, DimensionKernel kernel, DftNode* first,
                 int* status, void* work)
{
    // Input and output are one array with the same strides. dist stands where second_pairs_out
    // passes the stride of the first dimension, and stride where it passes that of the second.
    return *status = transform_pairs_at<T, false>(data, data, dist, stride, dist, stride, first, kernel, nullptr, work,
                                                  0, 0, *count);
}
template <class In, class T>
int second_pairs_out(const In* in, T* out, const int* count, DimensionKernel kernel, DftNode* first, int* status,
                     void* work)
{
    // The strides of both dimensions come from their nodes here, not from the caller as in
    // second_pairs. A complex input is handed on as reals, so the flag is_complex<In> has to carry
    // its type to the driver.
    const DftNode* next = first->next_dimension;
    return *status = transform_pairs_at<T, is_complex<In>>((const T*)in, out, &first->in_stride, &next->in_stride,
                                                           &first->out_stride, &next->out_stride, first, kernel,
                                                           nullptr, work, 0, 0, *count);
}

// ---- Blocks of lines. Callers also pass a buffer and the exponent of a block's size, which are not needed.

template <class K>
int block_out(const typename K::In* in, int in_stride, typename K::Out* out, int out_stride, DimensionKernel kernel,
              DftNode* d, int count, int in_dist, int out_dist, void*, int, void* work)
{
    // Blocks take their scalars by value and return the status directly, without a status word.
    return K::run(d, in, in_stride, in_dist, out, out_stride, out_dist, count, kernel, work);
}

template <class T>
int block(T* data, int stride, DimensionKernel kernel, DftNode* d, int count, int dist, void*, int, void* work)
{
    return Same<T>::run(d, data, stride, dist, data, stride, dist, count, kernel, work);
}

template <class T>
int block_side_by_side(const T* in, T* out, int in_stride, int out_stride, DimensionKernel kernel, DftNode* d,
                       int count, int in_dist, void*, int, void* work)
{
    // The results have distance 1: element i of line v goes to out[v + i * out_stride]. For lines
    // of more than one element a positive out_stride must therefore be at least count, or results
    // would overlap.
    return Same<T>::run(d, in, in_stride, in_dist, out, out_stride, 1, count, kernel, work);
}

template <class T> int batch(DftNode* d, T* data, DimensionKernel kernel, int count, void* work)
{
    // Results go back to where the input was, so the output stride and distance of the node play
    // no part.
    const int stride = d->in_stride, dist = d->input_distance;
    return Same<T>::run(d, data, stride, dist, data, stride, dist, count, kernel, work);
}

// A whole batch. In place both sides have the strides of the input, each in its own unit, and a result may lie on a
// later line: all are computed before any is written.
template <class K>
int batch_out(DftNode* d, const typename K::In* in, typename K::Out* out, DimensionKernel kernel, int count, void* work)
{
    const int stride = d->in_stride, dist = d->input_distance, n = K::written(d);
    // Out of place the two sides have their own geometry, and the results can be written directly.
    if (d->placement == DFTI_NOT_INPLACE)
        return K::run(d, in, stride, dist, out, d->out_stride, d->output_distance, count, kernel, work);
    const Scratch<typename K::Out> rows(uint64_t(n) * std::max(count, 0));
    if (!rows) return DFTI_MEMORY_ERROR;
    // In the buffer the results are contiguous, n elements to a line, which is the layout that
    // scatter_lines expects with pitch n.
    const int status = K::run(d, in, stride, dist, rows, 1, n, count, kernel, work);
    // Nothing is written to out until every line has succeeded, so a failing kernel leaves the
    // data as they were. The unary plus makes a plain pointer of the buffer, since the element
    // type can't be deduced through a conversion.
    if (!status) scatter_lines(n, count, +rows, n, out, stride, dist);
    return status;
}

// Packed spectra: forward in direction 0, backward in direction 1.
template <class T>
int packed_block(const T* in, int in_stride, T* out, int out_stride, DimensionKernel kernel, DftNode* d, int count,
                 int in_dist, int out_dist, int direction, void*, int, void* work)
{
    // Both kinds have T on both sides, so the two functions share one pointer type and can be
    // chosen at run time. Any direction other than 0 is backward.
    const auto run = direction ? FromPacked<T>::run : ToPacked<T>::run;
    return run(d, in, in_stride, in_dist, out, out_stride, out_dist, count, kernel, work);
}
template <class T>
int packed_batch(DftNode* d, const T* in, T* out, DimensionKernel kernel, int direction, int count, void* work)
{
    // The choice is made between whole batch functions, so in-place batches of either direction go
    // through the buffer of batch_out.
    const auto run = direction ? batch_out<FromPacked<T>> : batch_out<ToPacked<T>>;
    return run(d, in, out, kernel, count, work);
}

// ---- Arrays

// The positions of one thread, in the order in which the innermost of the dimensions that they number runs fastest.
struct Share {
    // The share covers positions first to first + count - 1.
    int first, count;
};

// Calls step(input offset, output offset) for each position over all dimensions but two.
template <class Step> int for_each_position(const Share& share, DftNode* head, int but1, int but2, Step step)
{
    // An empty share returns this 0 without calling step.
    int status = 0;
    for (int p = share.first; p < share.first + share.count && !status; p++) {
        // The position is split into one index per numbered dimension, like the digits of a number
        // with mixed bases. If the two numbered dimensions have lengths 3 and 2, position 4 gives
        // index 4 % 3 = 1 in the first and then 4 / 3 = 1 in the second.
        int in = 0, out = 0, rest = p, k = 0;
        for (const DftNode* d = head; d; d = d->next_dimension, k++) {
            // The dimensions that step handles itself take no digit, so rest must not be divided
            // by their lengths.
            if (k == but1 || k == but2) continue;
            in += rest % d->length * d->in_stride;
            // The same index counts on both sides, each with its own stride, so the two offsets
            // name the same position.
            out += rest % d->length * d->out_stride;
            rest /= d->length;
        }
        // A status other than 0 ends the loop, and the remaining positions of the share are not
        // visited.
        status = step(in, out);
    }
    return status;
}

template <class T>
int planes_out(const T* in, T* out, const Share* share, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* head,
               void* work)
{
    const DftNode* next = head->next_dimension;
    // The first two dimensions form the plane, and each position of the others gives one plane
    // with its own start in both arrays.
    return for_each_position(*share, head, 0, 1, [=](int from, int to) {
        return transform_plane(in + from, out + to, &head->in_stride, &next->in_stride, &head->out_stride,
                               &next->out_stride, kernel0, kernel1, head, work);
    });
}

template <class T>
int planes(T* data, const Share* share, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* head, void* work)
{
    const DftNode* next = head->next_dimension;
    // Only the input offset is used, as the plane is written back with the input strides.
    return for_each_position(*share, head, 0, 1, [=](int from, int) {
        return transform_plane_in_place(data + from, &head->in_stride, &next->in_stride, kernel0, kernel1, head, work);
    });
}

// Real planes take their kernels from the node.
template <class In, class Out, auto plane>
int real_planes(const In* in, Out* out, const Share* share, DimensionKernel, DimensionKernel, DftNode* head, void* work)
{
    // The two kernel parameters are there to match the signature of planes_out and are ignored.
    // The direction is fixed by the plane function given as a template argument.
    const DftNode* next = head->next_dimension;
    return for_each_position(*share, head, 0, 1, [=](int from, int to) {
        return plane(in + from, out + to, &head->in_stride, &next->in_stride, &head->out_stride, &next->out_stride,
                     head, work);
    });
}

// A position has all lines along dimension k that lie side by side.
template <class T, int DftNode::*from, int DftNode::*to, Extent first_length>
int array_lines_out(const T* in, T* out, const Share* share, const int* k, DftNode* head, DimensionKernel kernel,
                    DftNode* d, void* work)
{
    // Lines along the first dimension lie side by side along the second; lines along another
    // dimension lie side by side along the first.
    const bool first = *k == 0;
    const DftNode* side = first ? head->next_dimension : head;
    // After a real transform the first dimension holds only half_length complex numbers, so for
    // length 8 there are 5 lines to transform, not 8. Its full length would reach past the
    // spectrum.
    const int count = first ? side->length : first_length(side);
    // The bool serves as a dimension number: 1 when *k is 0, otherwise 0. It is the side
    // dimension, which run_lines covers as its count and which must not be numbered as well. d has
    // to be the node of dimension *k, since that one is skipped too.
    return for_each_position(*share, head, *k, first, [=](int in_offset, int out_offset) {
        // An offset must be built from the same strides as the lines it leads to, so each side
        // takes the offset that belongs to its member pointer.
        const int at = from == &DftNode::in_stride ? in_offset : out_offset,
                  result = to == &DftNode::in_stride ? in_offset : out_offset;
        return run_lines<T, T>({in + at, d->length, d->*from, side->*from},
                               {out + result, d->length, d->*to, side->*to}, count, kernel, d, work);
    });
}
// Reads and writes the same places. With out_stride this works on an array already laid out as the
// output, such as the one that planes_out writes.
template <class T, int DftNode::*stride, Extent first_length>
int array_lines(T* data, const Share* share, const int* k, DftNode* head, DimensionKernel kernel, DftNode* d,
                void* work)
{
    return array_lines_out<T, stride, stride, first_length>(data, data, share, k, head, kernel, d, work);
}

} // namespace

#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_##name, __VA_ARGS__)

// The out-of-place entry t1_nd_out_par is itself in place, but with the output strides. Among the
// real exports below, the last one reads one array and writes another, using the input strides for
// both.
#define COMPLEX(t, T)                                                  \
    EXPORT(t##2_c_dft, lines<Same<T>>)                                 \
    EXPORT(t##2_r_dft, second_lines<T>)                                \
    EXPORT(t##2_c_out_dft, lines_out<Same<T>>)                         \
    EXPORT(t##2_nd_par, planes<T>)                                     \
    EXPORT(t##2_nd_out_par, planes_out<T>)                             \
    EXPORT(t##1_nd_par, array_lines<T, &DftNode::in_stride, all>)      \
    EXPORT(t##1_nd_out_par, array_lines<T, &DftNode::out_stride, all>) \
    EXPORT(x##t##dft1d_copy, block<T>)                                 \
    EXPORT(x##t##dft1d_out_copy, block_out<Same<T>>)                   \
    EXPORT(x##t##dft_mult, batch<T>)                                   \
    EXPORT(x##t##dft_out_mult, batch_out<Same<T>>)
COMPLEX(c, Cx<float>) COMPLEX(z, Cx<double>)

// Real lines: r and c are the letters of the real and the complex type.
#define REAL(r, c, T)                                                                    \
    EXPORT(r##c##2_c_dft, lines<ToPacked<T>>)                                            \
    EXPORT(c##r##2_c_dft, lines<FromPacked<T>>)                                          \
    EXPORT(c##c##r##2_c_dft, lines<Same<T>>)                                             \
    EXPORT(r##r##c##2_c_out_dft, lines_out<ToComplex<T>>)                                \
    EXPORT(r##c##2_r_dft, second_pairs<T>)                                               \
    EXPORT(c##r##2_r_dft, second_pairs<T>)                                               \
    EXPORT(c##r##2_r_out_dft, second_pairs_out<T, T>)                                    \
    EXPORT(c##c##r##2_r_out_dft, second_pairs_out<Cx<T>, T>)                             \
    EXPORT(x##r##c##dft_out_mult, batch_out<ToComplex<T>>)                               \
    EXPORT(x##c##r##dft_out_mult, batch_out<FromComplex<T>>)                             \
    EXPORT(x##r##c##dft1d_out_copy, block_out<ToComplex<T>>)                             \
    EXPORT(x##c##r##dft1d_out_copy, block_out<FromComplex<T>>)                           \
    EXPORT(x##c##r##dft1d_copy, block_side_by_side<Cx<T>>)                               \
    EXPORT(x##r##dft_out_mult, packed_batch<T>)                                          \
    EXPORT(x##r##dft1d_out_copy, packed_block<T>)                                        \
    EXPORT(r##r##c##2_nd_out_par, real_planes<T, Cx<T>, transform_real_plane<T>>)        \
    EXPORT(c##c##r##2_nd_out_par, real_planes<Cx<T>, T, transform_real_plane_back<T>>)   \
    EXPORT(r##r##c##1_nd_out_par, array_lines<Cx<T>, &DftNode::out_stride, half_length>) \
    EXPORT(c##c##r##1_nd_out_par, array_lines_out<Cx<T>, &DftNode::in_stride, &DftNode::in_stride, half_length>)
REAL(s, c, float) REAL(d, z, double)

} // namespace zqr::dft
