// Single planes and cubes on several threads: each transforms some of the planes, or all of them one plane after the
// other; then they share the lines across the planes. The backends behind this one are as fast on one thread.
#include "dft/backends/backend.h"
#include "dft/backends/children.h"
#include "dft/backends/lines.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/team.h"

namespace zqr::dft {
namespace {

// From row to row and from plane to plane; the elements of a row are neighbours.
struct Steps {
    int row, plane;

    Steps(const Iotensor& n, int Dimension::*stride) : row(n[1].*stride), plane(n.rank > 2 ? n[2].*stride : 0) {}
    Steps(int row, int plane) : row(row), plane(plane) {}
    Steps halved() const { return {row / 2, plane / 2}; }
};

// Transforms `count` neighbours along one dimension, from each end of their elements to the same end.
template <class T>
int run_columns(DftNode* d, bool backward, const Cx<T>* from, int step, Cx<T>* to, int to_step, int count, void* work)
{
    return run_lines<Cx<T>, Cx<T>>({from, d->length, step, 1}, {to, d->length, to_step, 1}, count,
                                   d->kernels[complex_kind<T>][backward], d, work);
}

template <class T, int domain, int rank> struct SharedArray {
    static constexpr bool real = domain == DFTI_REAL;
    static constexpr int together = 64 / sizeof(Cx<T>);  // neighbours in a cache line

    DftNode* alone;  // the same transform on one thread; its dimensions have the kernels
    DftNode* rows;   // from spectra in Perm order, which fit where the reals will be
    int threads;
    bool fits[2];    // in this direction; the other way is left to one thread

    static bool accepts(const DftNode* node)
    {
        const Iotensor& n = node->work_lengths;
        if (node->thread_count == 1 || node->precision != precision_of<T> || node->forward_domain != domain ||
            n.rank != rank || (real ? node->conjugate_even_storage : node->complex_storage) != DFTI_COMPLEX_COMPLEX ||
            node->forward_scale != 1 || node->backward_scale != 1 || node->work_batch[0].length != 1 ||
            n[0].in_stride != 1 || n[0].out_stride != 1 || (real && n[0].length % 2)) return false;
        if (rank == 2) return n[0].length >= 16 && n[1].length >= 17 && (fit(node, false) || fit(node, true));

        return std::all_of(n.begin(), n.end(), [](Dimension d) { return d.length > 8; }) &&
               n[1].in_stride < n[2].in_stride && n[1].out_stride < n[2].out_stride &&
               (!real || fit(node, false) || fit(node, true));
    }

    // Whether neither rows nor planes overlap. On the way back, complex numbers lie where the reals will be.
    static bool fit(const DftNode* node, bool backward)
    {
        const Iotensor& n = node->work_lengths;
        const bool input = reals_are_input(node, backward);
        const Steps reals(n, input ? &Dimension::in_stride : &Dimension::out_stride),
            spectrum(n, input ? &Dimension::out_stride : &Dimension::in_stride);
        const auto apart = [&](const Steps& s, int length) {
            return s.row >= length && (rank == 2 || s.plane >= int64_t(length) * n[1].length);
        };
        return apart(reals, n[0].length) && apart(spectrum, n[0].length / 2 + 1) &&
               !(backward && (reals.row % 2 || reals.plane % 2));
    }

    int build(DftNode* node)
    {
        const Iotensor& n = node->work_lengths;
        threads = std::min(node->thread_count, std::max(n[1].length, n[rank - 1].length));
        if (rank == 2) {
            // Little data are left to one thread, or to those that are close to each other.
            constexpr int64_t share = 16384;
            const int64_t copies = node->placement == DFTI_INPLACE ? 1 : 2,
                          bytes = copies * sizeof(T) * n[0].length * n[1].length;
            const int close = ask(node->thread_services->group_threads);
            if (bytes <= close * share) threads = std::min(threads, bytes <= share ? 1 : close);
        }
        for (bool backward : {false, true}) fits[backward] = !real || fit(node, backward);
        if (real) {
            if (const int status = create_child(&rows, node, DFTI_REAL, n[0].length)) return status;
            rows->packed_format = DFTI_PERM_FORMAT;
            if (const int status = commit_alone(rows)) return status;
        }
        return create_twin(&alone, node);
    }

    void release()
    {
        for (DftNode* child : {alone, rows}) if (child) child->destroy(child);
    }

    template <bool backward, bool out_of_place> int compute(DftNode* node, void* a1, void* a2, void* a3, void* a4)
    {
        if (threads <= 1 || !fits[backward]) return run<backward>(alone, a1, a2, a3, a4);
        const Iotensor& n = node->work_lengths;
        const Steps in(n, &Dimension::in_stride), out(n, &Dimension::out_stride);
        const auto share = [&](auto transform) {
            return run_team(node, threads, [&](const Team& team) {
                // Without it the kernels have to find some: nobody may leave while others wait.
                const Scratch<char> work(alone->work_size);
                return transform(team, +work);
            });
        };
        if constexpr (!real) {
            const auto* from = (const Cx<T>*)a1 + node->input_offset;
            auto* to = out_of_place ? (Cx<T>*)a2 + node->output_offset : (Cx<T>*)from;
            return share([&](const Team& team, void* work) {
                return from_rows<backward>(team, from, in, to, out_of_place ? out : in, work);
            });
        } else {
            const auto [reals, spectrum] = real_data<T, backward, out_of_place>(node, a1, a2);
            const bool input = reals_are_input(node, backward);
            const Steps &real_steps = input ? in : out, &complex_steps = input ? out : in;
            if constexpr (!backward) {
                return share([&](const Team& team, void* work) {
                    return from_rows<false>(team, (const T*)reals, real_steps, spectrum, complex_steps, work);
                });
            } else {
                const Scratch<Cx<T>> middle(uint64_t(n[1].length) * (rank == 3 ? n[2].length : 1));
                if (!middle) return DFTI_MEMORY_ERROR;
                return share([&](const Team& team, void* work) {
                    return to_rows(team, (const Cx<T>*)spectrum, complex_steps, reals, real_steps, +middle, work);
                });
            }
        }
    }

private:
    template <bool backward, class From>
    int from_rows(const Team& team, const From* in, const Steps& from, Cx<T>* out, const Steps& to, void* work) const
    {
        DftNode *d0 = alone, *d1 = d0->next_dimension, *d2 = d1->next_dimension;
        const int n1 = d1->length, kept = real ? d0->length / 2 + 1 : d0->length;
        const DimensionKernel kernel = d0->kernels[real ? real_kind<T> : complex_kind<T>][backward];
        Status status;
        status |= team.each(rank == 2 ? 1 : d2->length, [&](int k, const Team& team) {
            Cx<T>* plane = out + k * to.plane;
            const auto [j, rows] = team.part(n1);
            Status status;
            status |= run_lines<From, Cx<T>>({in + k * from.plane + j * from.row, d0->length, 1, from.row},
                                             {plane + j * to.row, kept, 1, to.row}, rows, kernel, d0, work);
            team.meet();
            const auto [i, columns] = team.part(kept, together);
            status |= run_columns<T>(d1, backward, plane + i, to.row, plane + i, to.row, columns, work);
            return status;
        });
        if (rank == 2) return status;
        team.meet();
        const bool dense = to.row == kept;  // all rows are one
        status |= team.each(dense ? 1 : n1, [&](int j, const Team& team) {
            const auto [i, lines] = team.part(dense ? n1 * kept : kept, together);
            Cx<T>* row = out + j * to.row + i;
            return run_columns<T>(d2, backward, row, to.plane, row, to.plane, lines, work);
        });
        return status;
    }

    // The reals of a row have room for all complex numbers but the last: those wait in `middle`, which has one for
    // every row, those of plane k from k * n1 on.
    int to_rows(const Team& team, const Cx<T>* in, Steps from, T* out, const Steps& to, Cx<T>* middle, void* work) const
    {
        DftNode *d0 = alone, *d1 = d0->next_dimension, *d2 = d1->next_dimension;
        const int half = d0->length / 2, n1 = d1->length;
        auto* spectra = (Cx<T>*)out;
        const Steps inside = to.halved();
        Status status;
        if (rank == 3) {
            status |= team.each(n1, [&](int j, const Team& team) {
                const auto [i, lines] = team.part(half, together);
                const Cx<T>* row = in + j * from.row;
                Cx<T>* result = spectra + j * inside.row;
                Status status;
                status |= run_columns<T>(d2, true, row + i, from.plane, result + i, inside.plane, lines, work);
                status |= run_columns<T>(d2, true, row + half, from.plane, middle + j, n1, team.leads(), work);
                return status;
            });
            team.meet();
            in = spectra;
            from = inside;
        }
        const auto transform_last_column = [&](Cx<T>* last) {
            return rank == 2 ? run_columns<T>(d1, true, in + half, from.row, last, 1, 1, work)
                             : run_columns<T>(d1, true, last, 1, last, 1, 1, work);
        };
        status |= team.each(rank == 2 ? 1 : d2->length, [&](int k, const Team& team) {
            const Cx<T>* plane = in + k * from.plane;
            Cx<T> *result = spectra + k * inside.plane, *last = middle + k * n1;
            const auto [i, columns] = team.part(half, together);
            Status status;
            status |= run_columns<T>(d1, true, plane + i, from.row, result + i, inside.row, columns, work);
            if (team.leads()) status |= transform_last_column(last);
            team.meet();
            const auto [j, count] = team.part(n1);
            const Lines<T> lines = {out + k * to.plane + j * to.row, d0->length, 1, to.row};
            for (int v = 0; v < count; v++) lines[v][1] = last[j + v].re;
            status |= run_lines<T, T>({lines.data, lines.n, 1, to.row}, lines, count, rows->kernels[real_kind<T>][true],
                                      rows, work);
            return status;
        });
        return status;
    }
};

} // namespace
} // namespace zqr::dft

#define RECORD(name, ...) ZQR_BACKEND(name, zqr::dft::SharedArray<__VA_ARGS__>)
RECORD(bkd_dc2c_3d, double, DFTI_COMPLEX, 3)
RECORD(bkd_sc2c_3d, float, DFTI_COMPLEX, 3)
RECORD(bkd_dr2c_2d, double, DFTI_REAL, 2)
RECORD(bkd_sr2c_2d, float, DFTI_REAL, 2)
RECORD(bkd_dr2c_3d, double, DFTI_REAL, 3)
RECORD(bkd_sr2c_3d, float, DFTI_REAL, 3)
