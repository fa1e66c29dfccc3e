// Batches of small squares and cubes without scaling: a codelet for each dimension, and no plan but where the data lie.
#include "dft/backends/backend.h"
#include "dft/backends/lines.h"
#include "dft/backends/real_sides.h"
#include <algorithm>
#include <climits>

namespace zqr::dft {
namespace {

// Lines whose numbers are neighbours, in planes. A square is one plane.
template <class C> struct Cube {
    C* data;
    int row, plane;
};

template <class T> class Passes {
    int n, planes;
    LineKernel<Cx<T>, Cx<T>> transform;
    RealCodelet<T> real;

    // Lines side by side. These are too short for work memory that could be missing.
    void across(Cx<T>* from, int stride, Cx<T>* to, int to_stride, int count) const
    {
        run_lines<Cx<T>, Cx<T>>({from, n, stride, 1}, {to, n, to_stride, 1}, count, transform);
    }
    void second_dimension(Cube<Cx<T>> from, Cube<Cx<T>> to, int p, int width) const
    {
        across(from.data + p * from.plane, from.row, to.data + p * to.plane, to.row, width);
    }
    void third_dimension(Cube<Cx<T>> from, Cube<Cx<T>> to, int width) const
    {
        if (planes == 1) return;
        const bool dense = from.row == width && to.row == width;
        for (int i = 0; i < (dense ? 1 : n); i++)
            across(from.data + i * from.row, from.plane, to.data + i * to.row, to.plane, dense ? n * width : width);
    }

public:
    const int half;  // of the spectrum of a real line

    Passes(int n, int planes, bool backward)
        : n(n), planes(planes), transform(codelet<T>(n), backward), real(real_codelet<T>(n, backward)), half(n / 2 + 1)
    {
    }

    void run(Cube<Cx<T>> in, Cube<Cx<T>> out) const
    {
        for (int p = 0; p < planes; p++) {
            transform({in.data + p * in.plane, n, 1, in.row}, {out.data + p * out.plane, n, 1, out.row}, 0, n);
            second_dimension(out, out, p, n);
        }
        third_dimension(out, out, n);
    }
    void run(Cube<T> in, Cube<Cx<T>> out) const
    {
        for (int p = 0; p < planes; p++) {
            real(in.data + p * in.plane, in.row, (T*)(out.data + p * out.plane), 2 * out.row, n);
            second_dimension(out, out, p, half);
        }
        third_dimension(out, out, half);
    }
    // On the way back the complex dimensions come first, in a place that has room for them.
    void run(Cube<Cx<T>> in, Cube<Cx<T>> between, Cube<T> out) const
    {
        third_dimension(in, between, half);
        for (int p = 0; p < planes; p++) {
            second_dimension(planes > 1 ? between : in, between, p, half);
            real((T*)(between.data + p * between.plane), 2 * between.row, out.data + p * out.plane, out.row, n);
        }
    }
};

// Calls step(thread, first, end) for the share of each thread.
template <class Step> int share_out(const DftNode* node, int threads, int count, const Step& step)
{
    if (threads <= 1) {
        step(0, 0, count);
        return 0;
    }
    struct Batch {
        const Step& step;
        int count;
    } batch = {step, count};
    const auto task = [](int thread, int threads, void* argument) {
        const auto& [step, count] = *(const Batch*)argument;
        const int each = count / threads, more = count % threads, first = thread * each + std::min(thread, more);
        step(thread, first, first + each + (thread < more));
        return 0;
    };
    return node->thread_services->run(threads, task, &batch);
}

template <class T, int domain, int rank> class Tiny {
    // In numbers of its own kind.
    struct Side {
        int offset, row, plane, distance;

        template <class C> Cube<C> array(void* data, int t) const
        {
            return {(C*)data + offset + t * distance, row, plane};
        }
    } in, out;
    int n, count, threads;

public:
    static bool accepts(const DftNode* node)
    {
        if (node->forward_domain != domain || node->precision != (sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE)) return false;
        const int storage = domain == DFTI_REAL ? node->conjugate_even_storage : node->complex_storage;
        if (storage != DFTI_COMPLEX_COMPLEX || node->forward_scale != 1 || node->backward_scale != 1) return false;
        const Iotensor& lengths = node->work_lengths;
        if (lengths.rank != rank || node->work_batch.rank > 1) return false;
        const int n = lengths[0].length;
        if (lengths[0].in_stride != 1 || lengths[0].out_stride != 1 || !(n <= 16 || n == 32)) return false;
        if (std::any_of(lengths.begin(), lengths.end(), [=](Dimension d) { return d.length != n; })) return false;
        // One large array is left to backends that let several threads work on it.
        const int many = rank == 2 ? (n > 8 ? 2 : INT_MAX) : n == 32 ? 2 : n == 16 ? 4 : INT_MAX;
        return node->number_of_transforms != 1 || node->thread_count < many;
    }

    int build(DftNode* node)
    {
        const Dimension *d = node->work_lengths.triples, third = rank == 3 ? d[2] : Dimension{}, batch = node->work_batch[0];
        in = {node->input_offset, d[1].in_stride, third.in_stride, batch.in_stride};
        out = {node->output_offset, d[1].out_stride, third.out_stride, batch.out_stride};
        n = d->length;
        count = batch.length;
        threads = node->thread_services->run ? std::min(count, node->thread_count) : 1;
        return 0;
    }

    void release() {}

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* from, void* to, void*, void*)
    {
        const Passes<T> passes(n, rank == 3 ? n : 1, backward);
        if (!out_of_place) to = from;
        if constexpr (domain == DFTI_COMPLEX) {
            return share_out(node, threads, count, [=, this](int, int first, int end) {
                for (int t = first; t < end; t++)
                    passes.run(in.template array<Cx<T>>(from, t), (out_of_place ? out : in).template array<Cx<T>>(to, t));
            });
        } else {
            const bool reals_first = reals_are_input(node, backward);
            const Side reals = reals_first ? in : out, spectra = reals_first ? out : in;
            if constexpr (!backward) {
                return share_out(node, threads, count, [=](int, int first, int end) {
                    for (int t = first; t < end; t++)
                        passes.run(reals.template array<T>(from, t), spectra.template array<Cx<T>>(to, t));
                });
            } else {
                const int half = passes.half, size = (rank == 3 ? n * n : n) * half;
                const Scratch<Cx<T>> memory(from == to ? 0 : uint64_t(size) * std::max(threads, 1));
                if (!memory) return DFTI_MEMORY_ERROR;
                Cx<T>* const room = from == to ? nullptr : +memory;
                return share_out(node, threads, count, [=, this](int thread, int first, int end) {
                    const Cube<Cx<T>> own = {room + thread * size, half, n * half};
                    for (int t = first; t < end; t++) {
                        const auto spectrum = spectra.template array<Cx<T>>(from, t);
                        passes.run(spectrum, room ? own : spectrum, reals.template array<T>(to, t));
                    }
                });
            }
        }
    }
};

} // namespace
} // namespace zqr::dft

#define ZQR_TINY(T, complex, real)                                   \
    ZQR_BACKEND(tiny_2d_##complex, zqr::dft::Tiny<T, DFTI_COMPLEX, 2>)    \
    ZQR_BACKEND(tiny_3d_##complex, zqr::dft::Tiny<T, DFTI_COMPLEX, 3>)    \
    ZQR_BACKEND(tiny_2d_##real, zqr::dft::Tiny<T, DFTI_REAL, 2>)          \
    ZQR_BACKEND(tiny_3d_##real, zqr::dft::Tiny<T, DFTI_REAL, 3>)
ZQR_TINY(float, c2c, c2s)
ZQR_TINY(double, z2z, z2d)
