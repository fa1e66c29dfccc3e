// Complex transforms of any rank over a batch.
#include "dft/backends/drivers.h"
#include "dft/backends/sides.h"

namespace zqr::dft {
namespace {

// Split data come as the address of {real parts, imaginary parts}.
template <class T>
int split_lines(DftNode* node, Lines<T> from, T* from_im, Lines<T> to, T* to_im, int count, DimensionKernel kernel,
                void* work)
{
    if (count < 1) return 0;
    // With both strides 1 the kernel works on the caller's arrays and nothing is copied, so the
    // scratch request below is for zero elements.
    const bool direct = from.stride == 1 && to.stride == 1;
    // Only interleaved lines go through the buffer in groups, as many as there are numbers in two
    // cache lines: 32 floats or 16 doubles. Neighbours then share the cache lines they are read
    // from.
    const int n = from.n,
              block = direct || !(from.interleaved() || to.interleaved()) ? 1 : std::min<int>(count, 128 / sizeof(T));
    // In numbers, not bytes: 100 doubles are 800 bytes, line_pitch makes that 960, and rows start
    // 120 numbers apart.
    const int pitch = line_pitch(from.bytes()) / sizeof(T);
    // All real rows come first, then as many imaginary ones, which begin at `im`.
    const Scratch<T> re(direct ? 0 : uint64_t(2) * block * pitch);
    if (!re) return DFTI_MEMORY_ERROR;
    T* im = re + block * pitch;

    for (int v = 0; v < count; v += block) {
        const int m = std::min(block, count - v), in = v * from.dist, out = v * to.dist;
        if (direct) {
            T *source[2] = {from.data + in, from_im + in}, *target[2] = {to.data + out, to_im + out};
            if (const int status = kernel(source, target, node, work)) return status;
            continue;
        }
        // Both parts of the whole block are read before any result is stored, so lines of a block
        // may overlap their own output.
        gather_lines(n, m, +re, pitch, from.data + in, from.stride, from.dist);
        gather_lines(n, m, im, pitch, from_im + in, from.stride, from.dist);
        for (int r = 0; r < m; r++) {
            T* row[2] = {re + r * pitch, im + r * pitch};
            if (const int status = kernel(row, row, node, work)) return status;
        }
        scatter_lines(n, m, +re, pitch, to.data + out, to.stride, to.dist);
        scatter_lines(n, m, im, pitch, to_im + out, to.stride, to.dist);
    }
    return 0;
}

} // namespace

template <class T, bool backward, bool in_place>
int transform_complex(DftNode* node, const void* in, void* out, int count, void* work)
{
    const auto kernel = [](const DftNode* d) { return d->kernels[complex_kind<T>][backward]; };
    // In place, the input's strides and distance describe the result too, and the node's output
    // side is ignored.
    const Side from = Side::of(node, true), to = in_place ? from : Side::of(node, false);
    const int n = node->length;
    // Here `in` and `out` are addresses of pointer pairs, not of numbers, so this case must be
    // settled before the casts below. More than one dimension is refused even for an empty batch.
    if (node->complex_storage == DFTI_REAL_REAL) {
        if (node->work_rank != 1) return DFTI_UNIMPLEMENTED;
        T *const *x = (T* const*)in, *const *y = (T* const*)out;
        return split_lines<T>(node, {x[0], n, from.stride[0], from.dist}, x[1], {y[0], n, to.stride[0], to.dist}, y[1],
                              count, kernel(node), work);
    }
    if (count < 1) return 0;
    return pass(node, node->work_rank, (const Cx<T>*)in, n, from, (Cx<T>*)out, n, to, count, kernel(node), kernel,
                work);
}

template <class T>
int transform_plane(const Cx<T>* in, Cx<T>* out, const int* in_stride0, const int* in_stride1, const int* out_stride0,
                    const int* out_stride1, DimensionKernel kernel0, DimensionKernel kernel1, DftNode* node, void* work)
{
    const int n0 = node->length, n1 = node->next_dimension->length;
    Levels<Cx<T>, Cx<T>> levels(work);
    // Innermost first, as Levels expects: kernel0 reads `in` and writes `out`, then kernel1 works
    // within `out` along the second dimension. Strides count complex elements.
    levels.add({{n0, *in_stride0}, {n0, *out_stride0}, kernel0, node});
    levels.add({{n1, *in_stride1}, {n1, *out_stride1}, kernel1, node->next_dimension});
    return levels.run(in, out);
}

template <class T>
int transform_plane_in_place(Cx<T>* data, const int* stride0, const int* stride1, DimensionKernel kernel0,
                             DimensionKernel kernel1, DftNode* node, void* work)
{
    return transform_plane<T>(data, data, stride0, stride1, stride0, stride1, kernel0, kernel1, node, work);
}

template <class T, bool backward> static int transform_in_place(DftNode* node, void* data, int count, void* work)
{
    return transform_complex<T, backward, true>(node, data, data, count, work);
}

// The explicit instantiation lets other sources link to the in-place driver, which drivers.h only
// declares. Its exported form is the wrapper with a single data pointer.
#define DIRECTION(t, T, name, backward)                                                          \
    template int transform_complex<T, backward, true>(DftNode*, const void*, void*, int, void*); \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##name, transform_in_place<T, backward>)                       \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##name##_out, transform_complex<T, backward, false>)
// The plane functions have no direction in their names, because the kernels passed to them decide
// it.
#define PRECISION(t, T)                                                 \
    DIRECTION(t, T, forward, false) DIRECTION(t, T, backward, true)     \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##dft2d, transform_plane_in_place<T>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_x##t##dft2d_out, transform_plane<T>)
PRECISION(c, float) PRECISION(z, double)

} // namespace zqr::dft
