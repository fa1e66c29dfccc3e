// Lines of any length as convolutions with a chirp c(k) = exp(-i pi k^2 / n), whose own length has small factors:
// y(k) = c(k) sum over j of x(j) c(j) conj(c(k - j)). The way back has the conjugate chirp.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/chirp.h"
#include "dft/backends/lines.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/team.h"
#include <cmath>

namespace zqr::dft {
namespace {

// The least square of a number with small factors that is not below `least`: a long line is transformed as a matrix,
// which needs no second one if it is square.
int64_t smooth_square(int64_t least)
{
    // Tries side after side from the rounded-up root. For 169, the sides 13 and 14 keep a factor
    // 13 or 7, so 15 is taken and the result is 225.
    for (int64_t side = ceil(sqrt(least));; side++) {
        int rest = side;
        for (int p : {2, 3, 5}) while (rest % p == 0) rest /= p;
        if (rest == 1) return side * side;
    }
}

// build makes the child plan, the chirp and the filter once; compute only reads these fields. Its
// data go through a work line: times chirp, forward by the child, times filter, back by the child,
// times chirp again.
template <class T, int domain> struct Bluestein {
    static constexpr bool real = domain == DFTI_REAL;

    int n, length;  // length is that of the convolution
    DftNode* child;
    Cx<T>* chirp;   // n numbers
    Cx<T>* filter;  // the spectrum of the conjugate chirp: the half that the other mirrors

    // The test of length & (length - 1) turns away powers of two: 8 & 7 is 0, while 12 & 11 is 8.
    static bool accepts(const DftNode* node)
    {
        const Iotensor& d = node->work_lengths;
        return node->precision == precision_of<T> && node->forward_domain == domain &&
               node->complex_storage == DFTI_COMPLEX_COMPLEX && node->ordering == DFTI_ORDERED &&
               node->number_of_transforms == 1 && d.rank == 1 && d[0].in_stride == 1 && d[0].out_stride == 1 &&
               (d[0].length & (d[0].length - 1)) && !(real && is_short_order(spectrum_format(node)));
    }
    static bool is_short_order(int format) { return format == DFTI_PACK_FORMAT || format == DFTI_PERM_FORMAT; }

    int build(DftNode* node)
    {
        n = node->length;
        // The differences k - j run from -(n - 1) to n - 1, which are 2n - 1 values; in a shorter
        // cyclic convolution some of them would fall on the same place.
        const int64_t smooth = smooth_square(2ll * n - 1);
        // Keeps the size in bytes of the whole work line within an int, so length fits one too.
        if (smooth > int64_t(INT32_MAX / sizeof(Cx<T>))) return DFTI_1D_LENGTH_EXCEEDS_INT32;
        length = smooth;
        if (const int status = create_child(&child, node, DFTI_COMPLEX, length)) return status;
        child->workspace = DFTI_AVOID;
        // Makes the child's way there and back neutral, so the caller's scale can be applied
        // separately. It has to be set before the commit.
        child->backward_scale = 1. / length;
        if (const int status = child->methods->commit(child)) return status;

        const Work<Cx<T>> work(length);
        if (!work || !(chirp = chirp_table<T>(2ll * n, 0, n))) return DFTI_MEMORY_ERROR;
        // The zeros must come first, because the loop below puts the mirrored chirp at the end of
        // this range.
        std::fill(work + n, work + length, Cx<T>(0));
        // The chirp is even, so negative indices wrap to the end. For n = 3 the length is 9:
        // places 0, 1, 2 and 8, 7 are filled, 3 to 6 stay 0.
        for (int k = 0; k < n; k++) work[k] = work[k ? length - k : 0] = conj(chirp[k]);
        if (const int status = run<false>(child, work)) return status;
        if (!(filter = (Cx<T>*)zqr_serv_malloc((length / 2 + 1) * sizeof(Cx<T>), 64))) return DFTI_MEMORY_ERROR;
        // The spectrum of an even sequence is even as well, so length / 2 + 1 numbers describe it
        // all.
        std::copy_n(+work, length / 2 + 1, filter);
        return 0;
    }

    void release()
    {
        // After a build that failed early the child may still be null.
        if (child) child->destroy(child);
        zqr_serv_free(chirp);
        zqr_serv_free(filter);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void*, void*)
    {
        const auto turned = [](Cx<T> z) { return backward ? conj(z) : z; };
        // Runs step for the indices 0 to count - 1, divided among the threads. A step may write
        // only to its own index, as the others run at the same time.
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
        const T scale = commit_scale<T, backward>(node);
        // The last multiplication by the chirp, together with the caller's scale; only the first n
        // places of work are results.
        const auto result = [=, this](int k) {
            const Cx<T> z = turned(chirp[k]) * work[k];
            return Cx<T>(scale * z.re, scale * z.im);
        };

        const auto convolve = [&] {
            int status = run<false>(child, work);
            if (!status) status = each(length, [=, this](int k) {
                // Reads the missing half of the filter from its mirror: with length 9, k = 7 takes
                // filter[2]. As the filter is even, its conjugate is the spectrum of the chirp
                // that the way back needs.
                work[k] = work[k] * turned(filter[std::min(k, length - k)]);
            });
            return status ? status : run<true>(child, work);
        };
        int status;
        if constexpr (real) {
            const auto [x, y] = real_data<T, backward, out_of_place>(node, a1, a2);
            status = each(length, [=, this, x = x, y = y](int k) {
                // On the way back only n / 2 + 1 numbers are given, and the others are conjugates
                // of their mirrors: for n = 5, place 3 is conj(y[2]). Places from n on are zeros,
                // which keep the convolution from wrapping.
                const Cx<T> z = k >= n ? Cx<T>(0) : !backward ? Cx<T>(x[k]) : 2 * k <= n ? y[k] : conj(y[n - k]);
                work[k] = k < n ? turned(chirp[k]) * z : z;
            });
            if (!status) status = convolve();
            // Forward, the half spectrum is enough. Its first number, and for even n the middle
            // one, are real by symmetry, so rounding errors in their imaginary parts are replaced
            // by 0: for n = 6 at k = 0 and 3.
            if (!status) status = each(backward ? n : n / 2 + 1, [=, this, x = x, y = y](int k) {
                const Cx<T> z = result(k);
                if (backward) x[k] = z.re;
                else y[k] = {z.re, k && 2 * k < n ? z.im : 0};
            });
            if (backward && !status) clear_rest(node, y, x);
        } else {
            const auto* x = (const Cx<T>*)a1 + node->input_offset;
            // In place y is x, which works because all input has gone into work before the first
            // result is written.
            auto* y = out_of_place ? (Cx<T>*)a2 + node->output_offset : (Cx<T>*)x;
            status = each(length, [=, this](int k) { work[k] = k < n ? turned(chirp[k]) * x[k] : Cx<T>(0); });
            if (!status) status = convolve();
            if (!status) status = each(n, [=, this](int k) { y[k] = result(k); });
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
