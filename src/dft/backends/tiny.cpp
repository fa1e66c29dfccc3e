// Batches of small squares and cubes without scaling: a codelet for each dimension, and no plan but where the data lie.
// Several of the smallest go through the main backend, which takes as many at once as stay in the cache.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/lines.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/team.h"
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

    Cube<Cx<T>> dense(Cx<T>* data) const { return {data, half, n * half}; }

    void run(Cube<Cx<T>> in, Cube<Cx<T>> out) const
    {
        // Rows that lie above each other in planes far apart go through both of their dimensions at once.
        const bool far = planes > 1 && !stays_cached(Lines<Cx<T>>{out.data, n, out.plane, 1});
        const Scratch<Cx<T>> rows(far ? n * n : 0);  // never refused: on the stack
        for (int j = 0; far && j < n; j++) {
            transform({in.data + j * in.row, n, 1, in.plane}, {rows, n, 1, n}, 0, n);
            transform({rows, n, n, 1}, {rows, n, n, 1}, 0, n);
            copy_rows<Cx<T>>(n, n, rows, n, out.data + j * out.row, out.plane);
        }
        for (int p = 0; p < planes; p++) {
            if (!far)
                transform({in.data + p * in.plane, n, 1, in.row}, {out.data + p * out.plane, n, 1, out.row}, 0, n);
            second_dimension(out, out, p, n);
        }
        if (!far) third_dimension(out, out, n);
    }
    void run(Cube<T> in, Cube<Cx<T>> out) const
    {
        for (int p = 0; p < planes; p++) {
            real(in.data + p * in.plane, in.row, (T*)(out.data + p * out.plane), 2 * out.row, n, 1);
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
            real((T*)(between.data + p * between.plane), 2 * between.row, out.data + p * out.plane, out.row, n, 1);
        }
    }
};

template <class T, int domain, int rank> class Tiny {
    // In numbers of its own kind.
    struct Strides {
        int row, plane, distance;

        template <class C> Cube<C> array(C* data, int t) const { return {data + t * distance, row, plane}; }
    } in, out;
    int n, count, threads;
    DftNode* several;  // or null

    // Each thread transforms a part of the batch.
    template <class Transform> int for_each_array(const DftNode* node, const Transform& transform) const
    {
        const auto task = [&](const Team& team) {
            const auto [first, own] = team.part(count);
            return transform(first, first + own);
        };
        return threads > 1 ? run_team(node, threads, task) : task(Team());
    }

public:
    static bool accepts(const DftNode* node)
    {
        if (node->forward_domain != domain || node->precision != precision_of<T>) return false;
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
        const Dimension *d = node->work_lengths.triples, batch = node->work_batch[0];
        const Dimension third = rank == 3 ? d[2] : Dimension{};
        in = {d[1].in_stride, third.in_stride, batch.in_stride};
        out = {d[1].out_stride, third.out_stride, batch.out_stride};
        n = d->length;
        count = batch.length;
        threads = std::min(count, node->thread_count);
        return threads == 1 && n < 10 && count > 3 ? create_twin(&several, node) : 0;
    }

    void release()
    {
        if (several) several->destroy(several);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* from, void* to, void*, void*)
    {
        if (several) return run<backward>(several, from, to);
        const Passes<T> passes(n, rank == 3 ? n : 1, backward);
        if constexpr (domain == DFTI_COMPLEX) {
            auto* const x = (Cx<T>*)from + node->input_offset;
            auto* const y = out_of_place ? (Cx<T>*)to + node->output_offset : x;
            return for_each_array(node, [&](int t, int end) {
                for (; t < end; t++) passes.run(in.array(x, t), (out_of_place ? out : in).array(y, t));
                return 0;
            });
        } else {
            const bool input = reals_are_input(node, backward);
            const Strides &real_side = input ? in : out, &complex_side = input ? out : in;
            const auto [reals, spectra] = real_data<T, backward, out_of_place>(node, from, to);
            return for_each_array(node, [&, reals = reals, spectra = spectra](int t, int end) -> int {
                if constexpr (!backward) {
                    for (; t < end; t++) passes.run(real_side.array(reals, t), complex_side.array(spectra, t));
                } else {
                    const bool apart = (void*)reals != spectra;
                    const Scratch<Cx<T>> memory(apart ? (rank == 3 ? n * n : n) * passes.half : 0);
                    if (apart && !memory) return DFTI_MEMORY_ERROR;
                    for (; t < end; t++) {
                        const auto spectrum = complex_side.array(spectra, t);
                        passes.run(spectrum, apart ? passes.dense(+memory) : spectrum, real_side.array(reals, t));
                    }
                }
                return 0;
            });
        }
    }
};

} // namespace
} // namespace zqr::dft

#define ZQR_TINY(T, complex, real)                                     \
    ZQR_BACKEND(tiny_2d_##complex, zqr::dft::Tiny<T, DFTI_COMPLEX, 2>) \
    ZQR_BACKEND(tiny_3d_##complex, zqr::dft::Tiny<T, DFTI_COMPLEX, 3>) \
    ZQR_BACKEND(tiny_2d_##real, zqr::dft::Tiny<T, DFTI_REAL, 2>)       \
    ZQR_BACKEND(tiny_3d_##real, zqr::dft::Tiny<T, DFTI_REAL, 3>)
ZQR_TINY(float, c2c, c2s)
ZQR_TINY(double, z2z, z2d)
