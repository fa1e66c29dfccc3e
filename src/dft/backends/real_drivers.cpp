// Real transforms over a batch: of any rank with complex spectra, of one or two dimensions with packed ones.
#include "dft/backends/drivers.h"
#include "dft/backends/plan_kernels.h"
#include "dft/backends/real_sides.h"
#include "dft/backends/sides.h"

namespace zqr::dft {
using namespace signal;
namespace {

// ---- Complex spectra: the first dimension keeps only n / 2 + 1 values

Side reals(const DftNode* node, bool backward) { return Side::of(node, reals_are_input(node, backward)); }
// Negating the flag that reals() uses gives the opposite side of the node, so a driver has to ask
// both functions with the same `backward`.
Side spectrum(const DftNode* node, bool backward) { return Side::of(node, !reals_are_input(node, backward)); }

// The kernels of all dimensions but the first.
DimensionKernel no_kernels(const DftNode*) { return nullptr; }
// Index 0 of a pair of kernels is the forward direction and index 1 the backward one, for the real
// kinds as well.
template <class T> DimensionKernel complex_forward(const DftNode* d) { return d->kernels[complex_kind<T>][0]; }
template <class T> DimensionKernel complex_backward(const DftNode* d) { return d->kernels[complex_kind<T>][1]; }

// It has the signature of a dimension kernel, so that pass() can copy rows of T into a dense array
// without transforming them.
template <class T> int copy_line(void* in, void* out, DftNode* d, void*)
{
    // memcpy must not be given overlapping ranges, so a line already in its place is left alone.
    if (in != out) memcpy(out, in, d->length * sizeof(T));
    return 0;
}

// Whether an in-place transform can go line by line: the reals of a line lie where its complex numbers do.
bool lines_coincide(const Side& reals, const Side& spectrum, int rank, int count)
{
    // Strides of reals count single numbers and those of the spectrum complex ones, hence the
    // factor 2: rows of 8 reals become 5 complex numbers, and with a complex row stride of 5 the
    // reals need a row stride of 10.
    bool all = reals.stride[0] == 1 && spectrum.stride[0] == 1;
    for (int k = 1; k < rank; k++) all &= reals.stride[k] == 2 * spectrum.stride[k];
    // With a single array the distances are not used and may be anything.
    return all && (count == 1 || reals.dist == 2 * spectrum.dist);
}

// A plane whose rows are single values is a line of reals, its column, but keeps all of the spectrum.
template <class T> DftNode* only_column(const DftNode* node, int rank)
{
    // The test of the rank comes first, so the column is not dereferenced for a line, which may
    // have no next dimension. The column also needs a real kernel of its own; otherwise the plane
    // takes the general way.
    DftNode* const column = node->next_dimension;
    return rank == 2 && node->length == 1 && column->kernels[real_kind<T>][0] ? column : nullptr;
}
// The row stride of the plane becomes the element stride of the line; the distance between arrays
// stays.
Side column_of(const Side& plane) { return {{plane.stride[1]}, plane.dist}; }

// Runs the real kernel along the first dimension and complex kernels along the others. The input
// must not be overwritten by results before it is read, which transform_real ensures by a copy
// where needed.
template <class T>
int forward_arrays(DftNode* node, int rank, const T* in, const Side& from, Cx<T>* out, const Side& to, int count,
                   void* work)
{
    // The recursive call has rank 1, for which only_column gives nullptr, so it goes straight to
    // pass().
    if (DftNode* const column = only_column<T>(node, rank)) {
        const int status = forward_arrays(column, 1, in, column_of(from), out, column_of(to), count, work);
        const int n = column->length, step = to.stride[1];
        // The column was transformed as a dimension of its own, so the scale that belongs to the
        // node is still to be applied.
        const T scale = commit_scale<T, false>(node);
        for (int t = 0; t < count && !status; t++, out += to.dist)
            for (int k = 0; 2 * k <= n; k++) {
                // Numbers 0 to n / 2 are scaled first and then mirrored, so the conjugated copies
                // carry the scale too. For n = 5, k = 1 fills number 4 and k = 2 fills number 3.
                Cx<T>& y = out[k * step];
                y = {y.re * scale, y.im * scale};
                // Number 0 and, for an even n, number n / 2 are their own mirror images and have
                // no second place to fill.
                if (k && 2 * k < n) out[(n - k) * step] = conj(y);
            }
        return status;
    }
    // The real kernel turns n reals into half_length(node) complex numbers; the remaining
    // dimensions then work on the output, over that many columns.
    return pass(node, rank, in, node->length, from, out, half_length(node), to, count, node->kernels[real_kind<T>][0],
                complex_forward<T>, work);
}

// The last step of the way back: the first dimension, from complex to real.
template <class T>
int backward_lines(DftNode* node, int rank, const Cx<T>* in, const Side& from, T* out, const Side& to, int count,
                   void* work)
{
    // The other dimensions get no kernels here: callers with more than one dimension must have
    // transformed them before.
    return pass(node, rank, in, half_length(node), from, out, node->length, to, count, backward_from_ccs<T>, no_kernels,
                work);
}

// How many arrays of this size go into a copy at once: all, or as many as stay in the cache. A few gain nothing.
template <class T> int copied_at_once(int size, int count, bool all)
{
    // For 8-byte elements 2048 fit. Arrays of 100 give 20 at once, or `count` if that is less;
    // arrays of 300 give 6, which is below 8, so they go one by one. Arrays larger than the limit
    // give 0 and also end up as 1.
    const int fitting = 16384 / sizeof(T) / size;
    return all ? count : fitting < 8 ? 1 : std::min(fitting, count);
}

// Of a spectrum that is not one of reals, the part that is.
template <class T>
int backward_column(DftNode* node, DftNode* column, const Cx<T>* in, const Side& from, T* out, const Side& to,
                    int count, bool all, void* work)
{
    // The source holds all n numbers of the column, the copy just the half that backward_lines
    // reads. `all` is set when writing one result could destroy the spectrum of a later array.
    const int n = column->length, half = half_length(column), step = from.stride[1],
              at_once = copied_at_once<Cx<T>>(half, count, all);
    const Scratch<Cx<T>> copy(uint64_t(half) * at_once);
    if (!copy) return DFTI_MEMORY_ERROR;
    // The halving belongs to the mean of a number and its conjugated mirror image, formed below.
    const T scale = commit_scale<T, true>(node) / 2;
    int status = 0;
    for (int t = 0; t < count && !status; t += at_once, out += at_once * to.dist) {
        const int arrays = std::min(at_once, count - t);
        // `in` moves on by one array for each line of the copy, while `out` moves by a whole group
        // in the outer loop.
        for (Cx<T>* y = copy; y < copy + half * arrays; y += half, in += from.dist)
            for (int k = 0; k < half; k++) {
                // Number 0 is paired with itself, since n - 0 would lie beyond the column. For n =
                // 4, number 1 meets number 3 and number 2 meets itself; the self-paired ones lose
                // their imaginary parts.
                const Cx<T> sum = in[k * step] + conj(in[(k ? n - k : 0) * step]);
                y[k] = {sum.re * scale, sum.im * scale};
            }
        // The copy is contiguous, with `half` numbers to a line, and the results go along the
        // plane's column.
        status = backward_lines(column, 1, +copy, {{1}, half}, out, column_of(to), arrays, work);
    }
    return status;
}

// The other dimensions go into a copy.
template <class T>
int backward_arrays(DftNode* node, int rank, const Cx<T>* in, const Side& from, T* out, const Side& to, int count,
                    bool all, void* work)
{
    // Only the first dimension is shortened, to m complex numbers; dense.dist is the size of one
    // whole array in the copy.
    const int m = half_length(node);
    const Side dense = Side::dense(node, rank, m);
    // With `all` the complete batch is read before the first result is written, as in-place
    // layouts that do not coincide require. Otherwise a group is read, finished and written before
    // the next one, reusing the same memory.
    const int at_once = copied_at_once<Cx<T>>(dense.dist, count, all);
    const Scratch<Cx<T>> copy(uint64_t(dense.dist) * at_once);
    if (!copy) return DFTI_MEMORY_ERROR;
    int status = 0;
    for (int t = 0; t < count && !status; t += at_once) {
        const int n = std::min(at_once, count - t);
        // A line has no other dimensions, so gathering it is enough. Otherwise pass() moves the
        // array into the copy while transforming all dimensions but the first, for which it gets a
        // null kernel. The input itself stays as it was.
        if (rank == 1) gather_lines(m, n, +copy, m, in + t * from.dist, from.stride[0], from.dist);
        else
            status = pass(node, rank, in + t * from.dist, m, from, +copy, m, dense, n, nullptr, complex_backward<T>,
                          work);
        // Once the copy holds the group, its results may be written even over the group's own
        // input.
        if (!status) status = backward_lines(node, rank, +copy, dense, out + t * to.dist, to, n, work);
    }
    return status;
}

// ---- Packed spectra, in a real array

// Complex columns c of a plane, each element in two places: in a row of reals, or in a complex one.
template <class T> struct Pairs {
    // The two factories describe both layouts in units of T, so at() needs no case distinction.
    T* data;
    int step, part, dist;  // between columns, between real and imaginary part, between rows

    static Pairs in_reals(T* row, int first, int stride, int dist)
    {
        // The parts are neighbours in the row, each `stride` away from the next. With first = 1
        // and stride = 1, column 1 has its parts at 3 and 4.
        return {row + first * stride, 2 * stride, stride, dist};
    }
    static Pairs in_complex(T* row, int first, int stride, int dist)
    {
        // Here strides and distances count complex numbers and are doubled. With first = 1 and
        // stride = 1, column 1 has its parts at 4 and 5.
        return {row + 2 * first * stride, 2 * stride, 1, 2 * dist};
    }
    T& at(int c, int row, int p) const { return data[c * step + row * dist + p * part]; }
};

// Transforms `count` columns along the dimension.
template <class T>
int transform_pairs(const Pairs<T>& from, const Pairs<T>& to, int count, DimensionKernel kernel, DftNode* d, void* work)
{
    // A block is 16 columns of floats or 8 of doubles. It is gathered completely before it is
    // scattered, so source and target may be the same places.
    constexpr int block = 64 / sizeof(T);
    const int n = d->length;
    // Room for at least one column is requested even if count is 0, so an empty call does not ask
    // for zero elements.
    const Scratch<Cx<T>> rows(uint64_t(n) * std::min(block, std::max(count, 1)));
    if (!rows) return DFTI_MEMORY_ERROR;
    for (int c = 0; c < count; c += block) {
        const int m = std::min(block, count - c);
        // Parts next to each other form ordinary complex numbers, which can be gathered as such;
        // otherwise each part is fetched separately. In `rows` a column becomes a contiguous line
        // of n numbers.
        if (from.part == 1) gather_lines(n, m, +rows, n, &from.at(c, 0, 0), from.dist, from.step);
        else
            for_each_element(n, m, from.dist, from.step, [&](int i, int v) {
                rows[v * n + i] = {from.at(c + v, i, 0), from.at(c + v, i, 1)};
            });
        for (int v = 0; v < m; v++) {
            // On failure nothing of this block is written, but earlier blocks are already in the
            // target.
            if (const int status = kernel(rows + v * n, rows + v * n, d, work)) return status;
        }
        if (to.part == 1) scatter_lines(n, m, +rows, n, &to.at(c, 0, 0), to.dist, to.step);
        else for_each_element(n, m, to.dist, to.step, [&](int i, int v) {
            to.at(c + v, i, 0) = rows[v * n + i].re;
            to.at(c + v, i, 1) = rows[v * n + i].im;
        });
    }
    return 0;
}

// Transforms lines between reals and their packed spectra.
template <class T, bool is_backward>
int packed_lines(DftNode* d, const T* in, int in_stride, int in_dist, T* out, int out_stride, int out_dist, int count,
                 void* work)
{
    // The length of a packed spectrum depends on the format and is the input length on the way
    // back, the output length on the way forward.
    const int spectrum = spectrum_length(d);
    return run_lines<T, T>({in, is_backward ? spectrum : d->length, in_stride, in_dist},
                           {out, is_backward ? d->length : spectrum, out_stride, out_dist}, count,
                           is_backward ? backward_from_ccs<T> : d->kernels[real_kind<T>][0], d, work);
}

// The columns of a plane whose rows are spectra: one or two real ones, the others complex.
template <class T, bool is_backward>
int transform_columns(const T* in, PackedOrder source, int in_stride, int in_dist, T* out, PackedOrder target,
                      int out_stride, int out_dist, DftNode* node, void* work)
{
    DftNode* d = node->next_dimension;
    const int n = node->length;
    // Steps between rows are the strides within a column, so in_dist and out_dist go where a line
    // expects its stride. The count is 1, which makes the distance of 1 irrelevant.
    const auto real = [=](int from, int to) {
        return packed_lines<T, is_backward>(d, in + from * in_stride, in_dist, 1, out + to * out_stride, out_dist, 1, 1,
                                            work);
    };
    int status = real(0, 0);
    // For n = 8, columns 0 and `middle` are real and 3 pairs remain; for n = 7 there is column 0
    // and again 3 pairs.
    if (!status && n % 2 == 0) status = real(source.middle, target.middle);
    if (status) return status;
    // The const is cast away because Pairs has one pointer type for both sides; the source is
    // read, not written, through it.
    return transform_pairs(Pairs<T>::in_reals((T*)in, source.pairs, in_stride, in_dist),
                           Pairs<T>::in_reals(out, target.pairs, out_stride, out_dist), (n - 1) / 2,
                           d->kernels[complex_kind<T>][is_backward], d, work);
}

template <class T, bool is_backward>
int packed_plane(const T* in, T* out, const int* in_stride, const int* in_dist, const int* out_stride,
                 const int* out_dist, DftNode* node, void* work)
{
    const int n = node->length, rows = node->next_dimension->length;
    // Where the two real columns and the pairs lie within a row follows from this order.
    const PackedOrder packed(node->packed_format, n);
    if (rows == 1) {  // and no columns
        return packed_lines<T, is_backward>(node, in, *in_stride, *in_dist, out, *out_stride, *out_dist, 1, work);
    }
    // Forward, the rows come first and the columns are then transformed in place in the output;
    // backward it is the other way round, as the rows can become real again only after the columns
    // are done.
    if (!is_backward) {
        const int status =
            packed_lines<T, false>(node, in, *in_stride, *in_dist, out, *out_stride, *out_dist, rows, work);
        return status ? status
                      : transform_columns<T, false>(out, packed, *out_stride, *out_dist, out, packed, *out_stride,
                                                    *out_dist, node, work);
    }
    // Out of place the rows have room for n reals only.
    const bool perm = reads_perm(node);
    // The columns must leave the rows in the order that the backward row kernel reads, and
    // reads_perm decides that for both. So the columns may change the order of the pairs while
    // moving them to the output.
    const PackedOrder between = perm ? PackedOrder(DFTI_PERM_FORMAT, n) : packed;
    const int status =
        transform_columns<T, true>(in, packed, *in_stride, *in_dist, out, between, *out_stride, *out_dist, node, work);
    if (status) return status;
    // The node's backward kernel is called directly, in place on the output, because the rows are
    // already in the order it expects.
    return run_lines<T, T>({out, perm ? n : spectrum_length(node), *out_stride, *out_dist},
                           {out, n, *out_stride, *out_dist}, rows, node->kernels[real_kind<T>][1], node, work);
}

} // namespace

// ---- Drivers

template <class T> int transform_real(DftNode* node, const T* in, Cx<T>* out, int count, void* work)
{
    if (count < 1) return 0;
    const int rank = node->work_rank, n = node->length;
    const Side from = reals(node, false), to = spectrum(node, false);
    // Out of place the input can be read directly. In place that takes equal pointers and
    // coinciding lines; an in-place node called with two different pointers goes through the copy.
    if (node->placement == DFTI_NOT_INPLACE || ((void*)in == out && lines_coincide(from, to, rank, count))) {
        return forward_arrays(node, rank, in, from, out, to, count, work);
    }
    // The batch is read as a whole before any result is written.
    const Side dense = Side::dense(node, rank, n);
    const Scratch<T> copy(uint64_t(dense.dist) * count);
    if (!copy) return DFTI_MEMORY_ERROR;
    int status = 0;
    // Rows of a larger array are copied by copy_line, as pass() handles the strides of all
    // dimensions; a plain line needs just a gather.
    if (rank == 1) gather_lines(n, count, +copy, n, in, from.stride[0], from.dist);
    else status = pass(node, rank, in, n, from, +copy, n, dense, count, copy_line<T>, no_kernels, nullptr);
    return status ? status : forward_arrays(node, rank, (const T*)copy, dense, out, to, count, work);
}

template <class T> int transform_real_back(DftNode* node, const Cx<T>* in, T* out, int count, void* work)
{
    if (count < 1) return 0;
    const int rank = node->work_rank, m = half_length(node);
    const Side from = spectrum(node, true), to = reals(node, true);
    const bool in_place = node->placement == DFTI_INPLACE;
    // Out of place, a single dimension can be read directly. More dimensions need a place for
    // intermediate results, which must not be the caller's input, and so go through a copy.
    const bool line_by_line = in_place ? (void*)in == out && lines_coincide(to, from, rank, count) : rank == 1;
    if (DftNode* const column = only_column<T>(node, rank))
        return backward_column(node, column, in, from, out, to, count, in_place && !line_by_line, work);
    if (!line_by_line) {
        // With a distance of 1 and a stride of 8, for example, the elements of neighbouring arrays
        // alternate; such a batch is copied as a whole.
        const bool arrays_interleave = abs(from.dist) < abs(from.stride[0]);
        return backward_arrays(node, rank, in, from, out, to, count, in_place || arrays_interleave, work);
    }
    int status = 0;
    // More than one dimension gets here just in place, so writing the intermediate results over
    // `in` touches no array but the one that receives the output.
    if (rank > 1)
        status = pass(node, rank, in, m, from, (Cx<T>*)in, m, from, count, nullptr, complex_backward<T>, work);
    return status ? status : backward_lines(node, rank, in, from, out, to, count, work);
}

template <class T>
int transform_real_plane(const T* in, Cx<T>* out, const int* in_stride, const int* in_dist, const int* out_stride,
                         const int* out_dist, DftNode* node, void* work)
{
    // Within a row the step is *in_stride, between rows *in_dist. There is one array, so its
    // distance is 0.
    return forward_arrays<T>(node, 2, in, {{*in_stride, *in_dist}, 0}, out, {{*out_stride, *out_dist}, 0}, 1, work);
}
// The rows go to the caller's array of dense complex rows, the columns from there to the output.
template <class T>
static int transform_real_plane_through(const T* in, Cx<T>* out, const int* in_stride, const int* in_dist,
                                        const int* out_stride, int, Cx<T>* between, DftNode* node, void* work)
{
    const int m = half_length(node);
    const Side dense = Side::dense(node, 2, m);
    // This first pass transforms rows alone; the columns wait until all rows are in `between`.
    const int status = pass(node, 2, in, node->length, {{*in_stride, *in_dist}, 0}, between, m, dense, 1,
                            node->kernels[real_kind<T>][0], no_kernels, work);
    if (status) return status;
    // The row distance of the output comes from the node's second dimension, as the corresponding
    // argument is not used.
    return pass<Cx<T>>(node, 2, between, m, dense, out, m, {{*out_stride, node->next_dimension->out_stride}, 0}, 1,
                       nullptr, complex_forward<T>, work);
}
template <class T>
int transform_real_plane_back(const Cx<T>* in, T* out, const int* in_stride, const int* in_dist, const int* out_stride,
                              const int* out_dist, DftNode* node, void* work)
{
    // For a single array both values of `all` lead to a copy of one array.
    return backward_arrays<T>(node, 2, in, {{*in_stride, *in_dist}, 0}, out, {{*out_stride, *out_dist}, 0}, 1, true,
                              work);
}

// The same for callers with a buffer of their own, which is not needed.
template <class T, bool complex_source>
int transform_pairs_at(const T* in, T* out, const int* in_stride, const int* in_dist, const int* out_stride,
                       const int* out_dist, DftNode* node, DimensionKernel kernel, void*, void* work, int in_first,
                       int out_first, int count)
{
    // The template argument chooses the layout of the source; the target is packed reals in both
    // cases. The caller says at which element the first column starts on each side.
    const auto from = complex_source ? Pairs<T>::in_complex((T*)in, in_first, *in_stride, *in_dist)
                                     : Pairs<T>::in_reals((T*)in, in_first, *in_stride, *in_dist);
    return transform_pairs(from, Pairs<T>::in_reals(out, out_first, *out_stride, *out_dist), count, kernel,
                           node->next_dimension, work);
}

template <class T, bool is_backward> int transform_packed(DftNode* node, const T* in, T* out, int count, void* work)
{
    const bool in_place = node->placement == DFTI_INPLACE;
    // In place the output settings of the node are ignored and the results take the input's
    // layout.
    const int to_stride = in_place ? node->in_stride : node->out_stride,
              to_dist = in_place ? node->input_distance : node->output_distance;
    if (node->work_rank == 1) {
        return packed_lines<T, is_backward>(node, in, node->in_stride, node->input_distance, out, to_stride, to_dist,
                                            count, work);
    }
    if (node->work_rank != 2) return DFTI_UNIMPLEMENTED;
    const DftNode* d = node->next_dimension;
    int status = 0;
    // Planes are transformed one after another, and the first failure ends the batch with the
    // later planes untouched.
    for (int t = 0; t < count && !status; t++) {
        status = packed_plane<T, is_backward>(in + t * node->input_distance, out + t * to_dist, &node->in_stride,
                                              &d->in_stride, &to_stride, in_place ? &d->in_stride : &d->out_stride,
                                              node, work);
    }
    return status;
}

// One pointer serves as input and output. The layout still follows the node's placement, not the
// equality of the pointers.
template <class T, bool is_backward> static int packed(DftNode* node, T* data, int count, void* work)
{
    return transform_packed<T, is_backward>(node, data, data, count, work);
}

#define EXPORT(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_x##name, __VA_ARGS__)
// In-place and out-of-place names of the complex-spectrum drivers share one function, which looks
// at the node's placement itself. The packed ones differ, as the in-place form takes one data
// pointer.
#define PRECISION(r, c, T)                                                                                 \
    EXPORT(r##c##forward, transform_real<T>) EXPORT(r##c##forward_out, transform_real<T>)                  \
    EXPORT(c##r##backward, transform_real_back<T>) EXPORT(c##r##backward_out, transform_real_back<T>)      \
    EXPORT(r##forward, packed<T, false>) EXPORT(r##forward_out, transform_packed<T, false>)                \
    EXPORT(r##backward, packed<T, true>) EXPORT(r##backward_out, transform_packed<T, true>)                \
    EXPORT(r##c##c##dft2d, transform_real_plane<T>) EXPORT(c##c##r##dft2d, transform_real_plane_back<T>)   \
    EXPORT(r##c##c##dft2d_tmp, transform_real_plane_through<T>)                                            \
    EXPORT(r##c##dft2d, packed_plane<T, false>) EXPORT(c##r##dft2d, packed_plane<T, true>)                 \
    ZQR_EXPORT_AS(zqr_dft_r7v_##c##r##_complex_for_real_by_row, transform_pairs_at<T, true>)
// With s and c the first entry becomes zqr_dft_r7v_xscforward, bound to transform_real<float>.
PRECISION(s, c, float) PRECISION(d, z, double)
ZQR_EXPORT_AS(zqr_dft_r7v_c_complex_for_real_by_row, transform_pairs_at<float, false>)
ZQR_EXPORT_AS(zqr_dft_r7v_d_complex_for_real_by_row, transform_pairs_at<double, false>)

} // namespace zqr::dft
