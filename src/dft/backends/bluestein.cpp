// Lines of any length as convolutions with a chirp c(k) = exp(-i pi k^2 / n), whose own length is a power of two:
// y(k) = c(k) sum over j of x(j) c(j) conj(c(k - j)). The way back has the conjugate chirp.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/chirp.h"
#include "dft/backends/lines.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/team.h"

namespace zqr::dft {
namespace {

template <class T, int domain> struct Bluestein {
    static constexpr bool real = domain == DFTI_REAL;

    int n, length;  // length is that of the convolution
    DftNode* child;
    Cx<T>* chirp;   // n numbers
    Cx<T>* filter;  // the spectrum of the conjugate chirp

    static bool accepts(const DftNode* node)
    {
        const Iotensor& d = node->work_lengths;
        return node->precision == precision_of<T> && node->forward_domain == domain &&
               node->complex_storage == DFTI_COMPLEX_COMPLEX && node->ordering == DFTI_ORDERED &&
               node->number_of_transforms == 1 && node->forward_scale == 1 && node->backward_scale == 1 &&
               d.rank == 1 && d[0].in_stride == 1 && d[0].out_stride == 1 && (d[0].length & (d[0].length - 1)) &&
               !(real && is_short_order(spectrum_format(node)));
    }
    static bool is_short_order(int format) { return format == DFTI_PACK_FORMAT || format == DFTI_PERM_FORMAT; }

    int build(DftNode* node)
    {
        n = node->length;
        const int64_t smooth = 2ll << (63 - __builtin_clzll(2ll * n - 1));
        const uint64_t bytes = smooth * sizeof(Cx<T>);
        if (bytes > INT32_MAX || !(chirp = chirp_table<T>(2ll * n, 0, n))) return DFTI_MEMORY_ERROR;
        if (!(filter = (Cx<T>*)zqr_serv_malloc(bytes, 4096))) return DFTI_MEMORY_ERROR;
        length = smooth;
        if (const int status = create_child(&child, node, DFTI_COMPLEX, length)) return status;
        child->backward_scale = 1. / length;
        if (const int status = child->methods->commit(child)) return status;
        std::fill(filter, filter + length, Cx<T>(0));
        for (int k = 0; k < n; k++) filter[k] = filter[k ? length - k : 0] = conj(chirp[k]);
        return run<false>(child, filter);
    }

    void release()
    {
        if (child) child->destroy(child);
        zqr_serv_free(chirp);
        zqr_serv_free(filter);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void*, void*)
    {
        const auto turned = [](Cx<T> z) { return backward ? conj(z) : z; };
        const auto each = [=](int count, auto step) {
            return run_team(node, node->thread_count, [=](const Team& team) {
                const auto [first, mine] = team.part(count, 64 / sizeof(Cx<T>));
                for (int k = first; k < first + mine; k++) step(k);
                return 0;
            });
        };
        const Work<Cx<T>> memory(length);
        Cx<T>* const work = memory;
        if (!work) return DFTI_MEMORY_ERROR;

        const auto convolve = [&] {
            int status = run<false>(child, work);
            if (!status) status = each(length, [=, this](int k) { work[k] = work[k] * turned(filter[k]); });
            return status ? status : run<true>(child, work);
        };
        int status;
        if constexpr (real) {
            const auto [x, y] = real_data<T, backward, out_of_place>(node, a1, a2);
            status = each(length, [=, this, x = x, y = y](int k) {
                const Cx<T> z = k >= n ? Cx<T>(0) : !backward ? Cx<T>(x[k]) : 2 * k <= n ? y[k] : conj(y[n - k]);
                work[k] = k < n ? turned(chirp[k]) * z : z;
            });
            if (!status) status = convolve();
            if (!status) status = each(backward ? n : n / 2 + 1, [=, this, x = x, y = y](int k) {
                const Cx<T> z = turned(chirp[k]) * work[k];
                if (backward) x[k] = z.re;
                else y[k] = {z.re, k && 2 * k < n ? z.im : 0};
            });
        } else {
            const auto* x = (const Cx<T>*)a1 + node->input_offset;
            auto* y = out_of_place ? (Cx<T>*)a2 + node->output_offset : (Cx<T>*)x;
            status = each(length, [=, this](int k) { work[k] = k < n ? turned(chirp[k]) * x[k] : Cx<T>(0); });
            if (!status) status = convolve();
            if (!status) status = each(n, [=, this](int k) { y[k] = turned(chirp[k]) * work[k]; });
        }
        return status;
    }
};

} // namespace
} // namespace zqr::dft

ZQR_BACKEND(bluestein_c, zqr::dft::Bluestein<float, DFTI_COMPLEX>)
ZQR_BACKEND(bluestein_z, zqr::dft::Bluestein<double, DFTI_COMPLEX>)
ZQR_BACKEND(bluestein_s, zqr::dft::Bluestein<float, DFTI_REAL>)
ZQR_BACKEND(bluestein_d, zqr::dft::Bluestein<double, DFTI_REAL>)
