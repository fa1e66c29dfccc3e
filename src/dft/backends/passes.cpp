// Parts of a transform that a thread layer gives to its threads: lines of one dimension, and planes or lines of an array
// of any rank. Scalars come by address; a pass reports through a status word.
#include "dft/backends/lines.h"

extern "C" {
#define ZQR_PLANE(t, T)                                                                                             \
    int zqr_dft_r7v_x##t##dft2d_out(const T* in, T* out, const int*, const int*, const int*, const int*,            \
                                    zqr::DimensionKernel, zqr::DimensionKernel, zqr::DftNode*, void* work);
ZQR_PLANE(c, zqr::Cx<float>) ZQR_PLANE(z, zqr::Cx<double>)
}

namespace zqr {
namespace {

// ---- Lines of one dimension

int all(const DftNode* d) { return d->length; }
int half(const DftNode* d) { return d->length / 2 + 1; }
int packed(const DftNode* d) { return d->packed_format == DFTI_CCS_FORMAT ? 2 * half(d) : d->length; }

using Extent = int(const DftNode*);

template <class In, Extent read, class Out, Extent written>
int lines_out(const In* in, Out* out, const int* in_stride, const int* in_dist, const int* out_stride, const int* out_dist,
              const int* count, DimensionKernel kernel, DftNode* d, int* status, void* work)
{
    return *status = run_lines<In, Out>({in, read(d), *in_stride, *in_dist}, {out, written(d), *out_stride, *out_dist}, *count,
                                        kernel, d, work);
}

template <class T, Extent read, Extent written>
int lines(T* data, const int* stride, const int* dist, const int* count, DimensionKernel kernel, DftNode* d, int* status, void* work)
{
    return lines_out<T, read, T, written>(data, data, stride, dist, stride, dist, count, kernel, d, status, work);
}

template <class T> int second_lines(T* data, const int* dist, const int* stride, const int* count, DimensionKernel kernel, DftNode* first,
                                    int* status, void* work)
{
    return lines<T, all, all>(data, stride, dist, count, kernel, first->next_dimension, status, work);
}

// ---- Arrays

// The positions of one thread, in the order in which the innermost of the dimensions that they number runs fastest.
struct Share {
    int first, count;
};

// Calls step(input offset, output offset) for each position over all dimensions but two.
template <class Step> int for_each_position(const Share& share, DftNode* head, int but1, int but2, Step step)
{
    int status = 0;
    for (int p = share.first; p < share.first + share.count && !status; p++) {
        int in = 0, out = 0, rest = p, k = 0;
        for (const DftNode* d = head; d; d = d->next_dimension, k++) {
            if (k == but1 || k == but2) continue;
            in += rest % d->length * d->in_stride;
            out += rest % d->length * d->out_stride;
            rest /= d->length;
        }
        status = step(in, out);
    }
    return status;
}

template <class T, auto plane> int planes_out(const T* in, T* out, const Share* share, DimensionKernel kernel0, DimensionKernel kernel1,
                                              DftNode* head, void* work)
{
    const DftNode* next = head->next_dimension;
    return for_each_position(*share, head, 0, 1, [=](int from, int to) {
        return plane(in + from, out + to, &head->in_stride, &next->in_stride, &head->out_stride, &next->out_stride, kernel0, kernel1,
                     head, work);
    });
}

template <class T, auto plane>
int planes(T* data, const Share* share, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* head, void* work)
{
    const DftNode* next = head->next_dimension;
    return for_each_position(*share, head, 0, 1, [=](int from, int) {
        return plane(data + from, data + from, &head->in_stride, &next->in_stride, &head->in_stride, &next->in_stride, kernel0, kernel1,
                     head, work);
    });
}

// A position has all lines along dimension k that lie side by side.
template <class T, int DftNode::*stride>
int lines_of_array(T* data, const Share* share, const int* k, DftNode* head, DimensionKernel kernel, DftNode* d, void* work)
{
    const bool first = *k == 0;
    const DftNode* side = first ? head->next_dimension : head;
    return for_each_position(*share, head, *k, first, [=](int in, int out) {
        T* at = data + (stride == &DftNode::in_stride ? in : out);
        return run_lines<T, T>({at, d->length, d->*stride, side->*stride}, {at, d->length, d->*stride, side->*stride}, side->length,
                               kernel, d, work);
    });
}

} // namespace

#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_##name, __VA_ARGS__)

#define COMPLEX(t, T)                                                                                              \
    EXPORT(t##2_c_dft, lines<T, all, all>)                                                               \
    EXPORT(t##2_r_dft, second_lines<T>)                                                                  \
    EXPORT(t##2_c_out_dft, lines_out<T, all, T, all>)                                          \
    EXPORT(t##2_nd_par, planes<T, zqr_dft_r7v_x##t##dft2d_out>)                                          \
    EXPORT(t##2_nd_out_par, planes_out<T, zqr_dft_r7v_x##t##dft2d_out>)                                  \
    EXPORT(t##1_nd_par, lines_of_array<T, &DftNode::in_stride>)                                          \
    EXPORT(t##1_nd_out_par, lines_of_array<T, &DftNode::out_stride>)
COMPLEX(c, Cx<float>) COMPLEX(z, Cx<double>)

// Real lines: packed spectra in the real array, forward and backward; complex storage.
#define REAL(r, c, T)                                               \
    EXPORT(r##c##2_c_dft, lines<T, all, packed>)                    \
    EXPORT(c##r##2_c_dft, lines<T, packed, all>)                    \
    EXPORT(c##c##r##2_c_dft, lines<T, all, all>)                    \
    EXPORT(r##r##c##2_c_out_dft, lines_out<T, all, Cx<T>, half>)
REAL(s, c, float) REAL(d, z, double)

} // namespace zqr
