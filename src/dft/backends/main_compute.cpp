// The compute entries of the main backend: they find the data and the work memory, and choose who runs the transform.
#include "dft/backends/lines.h"
#include "dft/backends/main_backend.h"

extern "C" {
#define ZQR_DRIVERS(t, direction)                                                                                 \
    int zqr_dft_r7v_x##t##direction(zqr::dft::DftNode*, void* data, int count, void* work);                            \
    int zqr_dft_r7v_x##t##direction##_out(zqr::dft::DftNode*, const void* in, void* out, int count, void* work);       \
    int zqr_dft_compute_##direction##_##t##_par(zqr::dft::DftNode**, void* data, void* work);                          \
    int zqr_dft_compute_##direction##_##t##_out_par(zqr::dft::DftNode**, const void* in, void* out, void* work);
ZQR_DRIVERS(c, forward) ZQR_DRIVERS(c, backward) ZQR_DRIVERS(z, forward) ZQR_DRIVERS(z, backward)
ZQR_DRIVERS(s, forward) ZQR_DRIVERS(s, backward) ZQR_DRIVERS(d, forward) ZQR_DRIVERS(d, backward)
#define ZQR_COMPLEX_SPECTRUM(t, direction)                                                                        \
    int zqr_dft_r7v_x##t##direction(zqr::dft::DftNode*, const void* in, void* out, int count, void* work);             \
    int zqr_dft_r7v_x##t##direction##_out(zqr::dft::DftNode*, const void* in, void* out, int count, void* work);       \
    int zqr_dft_compute_##direction##_##t##_par(zqr::dft::DftNode**, const void* in, void* out, void* work);           \
    int zqr_dft_compute_##direction##_##t##_out_par(zqr::dft::DftNode**, const void* in, void* out, void* work);
ZQR_COMPLEX_SPECTRUM(sc, forward) ZQR_COMPLEX_SPECTRUM(cs, backward) ZQR_COMPLEX_SPECTRUM(dz, forward) ZQR_COMPLEX_SPECTRUM(zd, backward)
#define ZQR_PLANES(t)                                                                                              \
    int zqr_dft_r7v_x##t##dft2d(void* data, const int*, const int*, zqr::dft::DimensionKernel, zqr::dft::DimensionKernel, zqr::dft::DftNode*, void*); \
    int zqr_dft_r7v_x##t##dft2d_out(const void* in, void* out, const int*, const int*, const int*, const int*,     \
                                    zqr::dft::DimensionKernel, zqr::dft::DimensionKernel, zqr::dft::DftNode*, void*);
ZQR_PLANES(c) ZQR_PLANES(z)
}

namespace zqr::dft {
namespace {

// A whole batch, on this thread or by the thread layer.
struct Drivers {
    decltype(&zqr_dft_r7v_xzforward) here;
    decltype(&zqr_dft_r7v_xzforward_out) here_out;
    decltype(&zqr_dft_compute_forward_z_par) threaded;
    decltype(&zqr_dft_compute_forward_z_out_par) threaded_out;
};
#define DRIVERS(t, direction)                                                  \
    {zqr_dft_r7v_x##t##direction, zqr_dft_r7v_x##t##direction##_out,           \
     zqr_dft_compute_##direction##_##t##_par, zqr_dft_compute_##direction##_##t##_out_par}
constexpr Drivers drivers[2][2] = {{DRIVERS(c, forward), DRIVERS(c, backward)},
                                   {DRIVERS(z, forward), DRIVERS(z, backward)}};

template <class T, bool backward, bool md, bool out_of_place>
int compute_complex(DftNode* node, void* a1, void* a2, void* a3, void* a4)
{
    constexpr bool wide = sizeof(T) == 8;
    constexpr Drivers run = drivers[wide][backward];
    const Scratch<char> work(node->work_size);
    if (!work) return DFTI_MEMORY_ERROR;

    // Split data are passed on as the address of {real parts, imaginary parts}.
    const bool split = node->complex_storage == DFTI_REAL_REAL;
    const int from = node->input_offset, to = node->output_offset;
    T *split_in[2] = {(T*)a1 + from, (T*)a2 + from}, *split_out[2] = {(T*)a3 + to, (T*)a4 + to};
    void* in = split ? (void*)split_in : (Cx<T>*)a1 + from;
    void* out = !out_of_place ? in : split ? (void*)split_out : (Cx<T>*)a2 + to;

    const auto kernel = [](const DftNode* d) { return d->kernels[complex_kind<T>][backward]; };
    if (node->flags & direct_call) return kernel(node)(in, out, node, work);

    DftNode* second = node->next_dimension;
    if (node->flags & single_plane) {
        if constexpr (out_of_place) {
            const auto plane = (decltype(&zqr_dft_r7v_xzdft2d_out))node->plane_pass;
            return plane(in, out, &node->in_stride, &second->in_stride, &node->out_stride, &second->out_stride,
                         kernel(node), kernel(second), node, work);
        } else {
            const auto plane = (decltype(&zqr_dft_r7v_xzdft2d))node->plane_pass;
            return plane(in, &node->in_stride, &second->in_stride, kernel(node), kernel(second), node, work);
        }
    }

    const int count = node->number_of_transforms;
    if (node->thread_count == 1 || split) {
        return out_of_place ? run.here_out(node, in, out, count, work) : run.here(node, in, count, work);
    }
    if (const auto parallel = (DimensionKernel)node->parallel_entries[wide][backward]; !md && count == 1 && parallel) {
        return node->four_step_plan ? parallel(in, out, node, work) : DFTI_ZQR_INTERNAL_ERROR;
    }
    return out_of_place ? run.threaded_out(&node, in, out, work) : run.threaded(&node, in, work);
}

// ---- Real transforms

struct ComplexSpectrumDrivers {
    decltype(&zqr_dft_r7v_xdzforward) here, here_out;
    decltype(&zqr_dft_compute_forward_dz_par) threaded, threaded_out;
};
#define COMPLEX_SPECTRUM(t, direction)                                         \
    {zqr_dft_r7v_x##t##direction, zqr_dft_r7v_x##t##direction##_out,           \
     zqr_dft_compute_##direction##_##t##_par, zqr_dft_compute_##direction##_##t##_out_par}
constexpr ComplexSpectrumDrivers complex_spectrum_drivers[2][2] = {
    {COMPLEX_SPECTRUM(sc, forward), COMPLEX_SPECTRUM(cs, backward)},
    {COMPLEX_SPECTRUM(dz, forward), COMPLEX_SPECTRUM(zd, backward)}};
constexpr Drivers packed_drivers[2][2] = {{DRIVERS(s, forward), DRIVERS(s, backward)},
                                          {DRIVERS(d, forward), DRIVERS(d, backward)}};

template <class T, bool backward, bool out_of_place> int compute_real(DftNode* node, void* a1, void* a2, void*, void*)
{
    constexpr bool wide = sizeof(T) == 8;
    const Scratch<char> work(node->work_size);
    if (!work) return DFTI_MEMORY_ERROR;

    // Offsets count complex numbers on the complex side, if there is one.
    const bool packed = node->conjugate_even_storage == DFTI_COMPLEX_REAL;
    void* in = (T*)a1 + node->input_offset * (backward && !packed ? 2 : 1);
    void* out = packed && !out_of_place
                    ? in
                    : (T*)(out_of_place ? a2 : a1) + node->output_offset * (backward || packed ? 1 : 2);

    if (node->flags & direct_call && (out_of_place || in == out)) {
        return node->kernels[real_kind<T>][backward](in, out, node, work);
    }
    const int count = node->number_of_transforms;
    const bool threaded = node->thread_count != 1;
    if (packed) {
        constexpr Drivers run = packed_drivers[wide][backward];
        if (threaded) return out_of_place ? run.threaded_out(&node, in, out, work) : run.threaded(&node, in, work);
        return out_of_place ? run.here_out(node, in, out, count, work) : run.here(node, in, count, work);
    }
    constexpr ComplexSpectrumDrivers run = complex_spectrum_drivers[wide][backward];
    if (threaded) return (out_of_place ? run.threaded_out : run.threaded)(&node, in, out, work);
    return (out_of_place ? run.here_out : run.here)(node, in, out, count, work);
}

// ---- Choice

template <class T, bool md, bool backward> ComputeEntry entry(const DftNode* node)
{
    const bool out_of_place = node->placement == DFTI_NOT_INPLACE;
    if (node->forward_domain == DFTI_REAL)
        return out_of_place ? compute_real<T, backward, true> : compute_real<T, backward, false>;
    return out_of_place ? compute_complex<T, backward, md, true> : compute_complex<T, backward, md, false>;
}

template <class T> void install(DftNode* node, bool md)
{
    node->compute_forward = md ? entry<T, true, false>(node) : entry<T, false, false>(node);
    node->compute_backward = md ? entry<T, true, true>(node) : entry<T, false, true>(node);
}

} // namespace

void install_compute_entries(DftNode* node, bool md)
{
    node->precision == DFTI_DOUBLE ? install<double>(node, md) : install<float>(node, md);
}

void install_plane_pass(DftNode* node)
{
    if (node->work_rank != 2 || node->forward_domain == DFTI_REAL) return;
    const bool wide = node->precision == DFTI_DOUBLE;
    if (node->placement == DFTI_NOT_INPLACE)
        node->plane_pass = wide ? (void*)zqr_dft_r7v_xzdft2d_out : (void*)zqr_dft_r7v_xcdft2d_out;
    else node->plane_pass = wide ? (void*)zqr_dft_r7v_xzdft2d : (void*)zqr_dft_r7v_xcdft2d;
}

#define REAL_ENTRIES(p, T, rank)                                                                      \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_r2c_##rank##_i, compute_real<T, false, false>)        \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_r2c_##rank##_i, compute_real<T, true, false>)         \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_r2c_##rank##_o, compute_real<T, false, true>)         \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_r2c_##rank##_o, compute_real<T, true, true>)
REAL_ENTRIES(s, float, 1d) REAL_ENTRIES(s, float, md) REAL_ENTRIES(d, double, 1d) REAL_ENTRIES(d, double, md)

#define ENTRIES(p, T, rank, md)                                                                       \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_c2c_##rank##_i, compute_complex<T, false, md, false>) \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_c2c_##rank##_i, compute_complex<T, true, md, false>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_fwd_##p##_c2c_##rank##_o, compute_complex<T, false, md, true>)  \
    ZQR_EXPORT_AS(zqr_dft_r7v_compute_bwd_##p##_c2c_##rank##_o, compute_complex<T, true, md, true>)
ENTRIES(s, float, 1d, false) ENTRIES(s, float, md, true) ENTRIES(d, double, 1d, false) ENTRIES(d, double, md, true)

} // namespace zqr::dft
