// Complex transforms of any rank over a batch.
#include "dft/backends/lines.h"

namespace zqr {
namespace {

template <class T> constexpr KernelKind complex_kind = sizeof(T) == 8 ? double_complex : single_complex;

// ---- Whole transforms

// Split data come as the address of {real parts, imaginary parts}.
template <class T> int split_lines(DftNode* node, T* const* in, int in_stride, T* const* out, int out_stride,
                                   int in_dist, int out_dist, int count, DimensionKernel kernel, void* work)
{
    const bool direct = in_stride == 1 && out_stride == 1;
    const int n = node->length;
    Scratch memory;
    T* rows = direct ? nullptr : (T*)memory.get(2 * sizeof(T) * uint64_t(n));
    if (!direct && !rows) return DFTI_MEMORY_ERROR;
    T* row[2] = {rows, rows + n};
    int status = 0;
    for (int t = 0; t < count && !status; t++) {
        T* from[2] = {in[0] + t * in_dist, in[1] + t * in_dist};
        T* to[2] = {out[0] + t * out_dist, out[1] + t * out_dist};
        if (direct) {
            status = kernel(from, to, node, work);
            continue;
        }
        for (int part = 0; part < 2; part++) gather_lines(n, 1, row[part], 0, from[part], in_stride, 0);
        status = kernel(row, row, node, work);
        for (int part = 0; part < 2 && !status; part++) scatter_lines(n, 1, row[part], 0, to[part], out_stride, 0);
    }
    return status;
}

template <class T, bool backward, bool in_place> int transform(DftNode* node, const void* in, void* out, int count, void* work)
{
    const auto kernel = [](DftNode* record) { return record->kernels[complex_kind<T>][backward]; };
    const int out_dist = in_place ? node->input_distance : node->output_distance;
    if (node->complex_storage == DFTI_REAL_REAL) {
        if (node->work_rank != 1) return DFTI_UNIMPLEMENTED;
        return split_lines(node, (T* const*)in, node->in_stride, (T* const*)out, in_place ? node->in_stride : node->out_stride,
                           node->input_distance, out_dist, count, kernel(node), work);
    }
    if (count < 1) return 0;
    Levels<Cx<T>, Cx<T>> levels(work);
    DftNode* record = node;
    for (int d = 0; d < node->work_rank; d++, record = record->next_dimension) {
        const int n = record->length, stride = record->in_stride;
        levels.add({{n, stride}, {n, in_place ? stride : record->out_stride}, kernel(record), record});
    }
    if (count > 1) levels.add_batch({{count, node->input_distance}, {count, out_dist}});
    return levels.run((const Cx<T>*)in, (Cx<T>*)out);
}

template <class T, bool backward> int transform_in_place(DftNode* node, void* data, int count, void* work)
{
    return transform<T, backward, true>(node, data, data, count, work);
}

// ---- Planes

template <class T> int plane_out(const Cx<T>* in, Cx<T>* out, const int* in_stride0, const int* in_stride1, const int* out_stride0,
                                 const int* out_stride1, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* node, void* work)
{
    const int n0 = node->length, n1 = node->next_dimension->length;
    Levels<Cx<T>, Cx<T>> levels(work);
    levels.add({{n0, *in_stride0}, {n0, *out_stride0}, kernel0, node});
    levels.add({{n1, *in_stride1}, {n1, *out_stride1}, kernel1, node->next_dimension});
    return levels.run(in, out);
}

template <class T>
int plane(Cx<T>* data, const int* stride0, const int* stride1, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* node, void* work)
{
    return plane_out<T>(data, data, stride0, stride1, stride0, stride1, kernel0, kernel1, node, work);
}

} // namespace

#define DIRECTION(t, T, name, backward)                                          \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##name, transform_in_place<T, backward>)       \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##name##_out, transform<T, backward, false>)
#define PRECISION(t, T)                                                          \
    DIRECTION(t, T, forward, false) DIRECTION(t, T, backward, true)              \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##dft2d, plane<T>)                             \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##dft2d_out, plane_out<T>)
PRECISION(c, float) PRECISION(z, double)

} // namespace zqr
