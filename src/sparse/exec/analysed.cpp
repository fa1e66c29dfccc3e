// Products and triangular solves with matrices that an analysis has cut into slices
#include "sparse/exec/kernels.h"

namespace zqr::sparse {
namespace {

// ---- Products

// y = A x for a range of slices, or y += A x; `diagonal` may be null. The result is x y, unconjugated.
template <bool keeps, class T, class... Sections>
ZQR_INLINE Real<T> multiply(int height, int slices, int rest, const T* all_x, T* y, const T* x, const T* diagonal,
                            bool needs_dot, Sections&... sections)
{
    Pack<T> dot = {};
    for (int s = 0; s < slices; s++, y += height) {
        // Only the last slice can be short: 100 rows at height 8 make 13 slices with a rest of 4.
        // Its entries are still stored at full height, which is why the sections below move on by
        // `height` and not by m.
        const int m = rest > 0 && s == slices - 1 ? rest : height;
        walk<false, true>(
            m, height, all_x, [=](auto at) ZQR_LAMBDA { return keeps ? at.load(y) : Pack<T>{}; },
            [=](auto at, Pack<T> sum) ZQR_LAMBDA {
                // The diagonal is not among the entries of the slices, so its product joins here,
                // when the sum of a row is complete.
                at.store(y, diagonal ? sum + at.load(diagonal) * at.load(x) : sum);
            },
            sections.next(height)...);
        // This has to follow the walk, since it reads the finished y. It covers m rows, so nothing
        // past the end of a short slice is touched.
        if (needs_dot) sweep<T>(m, 0, [&](auto at) ZQR_LAMBDA { dot += at.load(y) * at.load(x); }, dot);
        // Without a diagonal x stays where it is, so callers that need neither may pass null for
        // both.
        if (diagonal) x += height, diagonal += height;
    }
    const T result = dot.first();
    // Takes the first real number of the result, which is the real part where T is complex.
    return *(const Real<T>*)&result;
}

// Both sections and the diagonal in one pass, with y overwritten. The sections are copies, so
// moving them on does not reach the caller.
template <class T>
void whole(int height, int slices, int rest, Section<T> a, Section<T> b, const T* all_x, T* y, const T* x,
         const T* diagonal)
{
    multiply<false>(height, slices, rest, all_x, y, x, diagonal, false, a, b);
}
// Adds to *dot, so the caller must set it before the first range and may then gather several
// ranges in it.
template <class T>
void whole_dot(int height, int slices, int rest, Section<T> a, Section<T> b, const T* all_x, T* y, const T* x,
             const T* diagonal, Real<T>* dot)
{
    *dot += multiply<false>(height, slices, rest, all_x, y, x, diagonal, true, a, b);
}
// Overwrites y and leaves out the diagonal, which `second` brings in. It has to run before
// `second` on the same rows, because that one adds to what it finds in y.
template <class T> void first(int height, int slices, int rest, Section<T> a, const T* all_x, T* y)
{
    multiply<false>(height, slices, rest, all_x, y, (const T*)nullptr, (const T*)nullptr, false, a);
}
template <class T>
void second(int height, int slices, int rest, Section<T> a, const T* all_x, T* y, const T* x, const T* diagonal)
{
    multiply<true>(height, slices, rest, all_x, y, x, diagonal, false, a);
}

// The groups of rows that belong to a thread. Of triangular matrices the upper part comes first, then the rest is
// added.
template <class T>
void groups_dot(const sparse_sliced_data<T>* a, int kind, int fill, int, const T* x, T* y, int thread, Real<T>* dot)
{
    const int first = a->thread_group_start[thread], end = a->thread_group_start[thread + 1];
    // In these cases y and *dot stay as they were.
    if (first >= end || (kind == SPARSE_TRIANGULAR && fill != SPARSE_LOWER && fill != SPARSE_UPPER)) return;
    const int h = a->h, slice = a->thread_first_slice[thread];
    // Positions count the entries of one row, so they are multiplied by the height to find
    // numbers: with h = 8 and starts[slice] = 5, the part begins at number 40. The pointer to
    // starts itself moves by slices.
    const auto part = [=](const int* starts, const int* columns, const T* values) {
        const int at = starts[slice] * h;
        return Section<T>{columns + at, values + at, starts + slice};
    };
    Section<T> lower = part(a->lower_ptr, a->lower_col, a->lower_val),
               upper = part(a->upper_ptr, a->upper_col, a->upper_val);
    // The sections are not set anew for each group: multiply takes them by reference and leaves
    // them after the slices it used. The slices of a thread's groups must therefore be stored in
    // the order of group_list, beginning with the thread's first slice.
    for (int k = first; k < end; k++) {
        // Each group begins a slice of its own: rows 20 to 45 at h = 8 are 26 rows, which make 4
        // slices with a rest of 2.
        const int *const group = a->group_start + a->group_list[k], row = group[0], rows = group[1] - row,
                  rest = rows % h, slices = rows / h + (rest > 0);
        // Only this case adds to *dot. For triangular matrices the diagonal comes with the lower
        // part, so a call for the upper part must go first: it overwrites y.
        if (kind != SPARSE_TRIANGULAR) {
            const Real<T> sum = multiply<false>(h, slices, rest, x, y + row, x + row, a->diag + row, dot != nullptr,
                                                upper, lower);
            if (dot) *dot += sum;
        } else if (fill == SPARSE_UPPER)
            multiply<false>(h, slices, rest, x, y + row, x + row, (const T*)nullptr, false, upper);
        else multiply<true>(h, slices, rest, x, y + row, x + row, a->diag + row, false, lower);
    }
}
template <class T>
void groups(const sparse_sliced_data<T>* a, int kind, int fill, int unused, const T* x, T* y, int thread)
{
    groups_dot<T>(a, kind, fill, unused, x, y, thread, nullptr);
}

// ---- Solves

// finish(row, sum) for single rows, where sum has all products of the row: first those with rows of other slices, then
// those with rows of its own, which are solved on the way.
template <bool down, class T, class Begin, class Finish>
ZQR_INLINE void solve_slice(int rows, int height, const Slice<T>& slice, const Inner<T>& a, const T* x, Begin begin,
                            Finish finish)
{
    // Finishes one row with the entries whose columns lie in its own slice. They are read from x,
    // so finish must have stored the rows they refer to before the next row is solved.
    const auto solve = [=](int row, Pack<T> sum) ZQR_LAMBDA {
        const int p = a.starts[row], count = a.starts[row + 1] - p;
        const T* const values = a.values + p;
        const int* const columns = a.columns + p;
        sweep<T>(
            count, sizeof(T) == 8 ? peel(values) : -1,
            [&](auto at) ZQR_LAMBDA {
                const Pack<T> product = at.load(values) * at.load(x, columns);
                // Going forward the sum began as b and ends as b - L x. Going backward it began as
                // zero and ends as U x, which finish subtracts from its right side.
                sum = down ? sum + product : sum - product;
            },
            sum);
        finish(row, sum);
    };
    walk<down, down>(
        rows, height, x, begin,
        [=](auto at, Pack<T> sum) ZQR_LAMBDA {
            // Rows of one register may depend on each other, so a whole register is taken apart
            // and its rows solved singly.
            if constexpr (!at.whole || sum.size == 1) solve(at.i, sum);
            else {
                T t[sum.size];
                store(t, sum);
                for (int k = 0; k < sum.size; k++) {
                    // Upward for forward solves, downward for backward ones: with 4 numbers in a
                    // register the latter take rows at.i + 3, 2, 1, 0.
                    const int r = down ? sum.size - 1 - k : k;
                    solve(at.i + r, load1(t + r));
                }
            }
        },
        slice);
}

// finish(row, t) with t = b - L x
template <class T, class Finish>
ZQR_INLINE void solve_forward(int height, int slices, int rest, Section<T> a, const int* applied, Inner<T> inner,
                              const T* b, const T* x, Finish finish)
{
    for (int s = 0; s < slices; s++) {
        // The section moves by the full width of the slice before, although only applied[s]
        // entries of each row are used. With a width of 7, 5 applied and height 8, the walk covers
        // 40 numbers and the section moves by 56.
        if (s) a.next(height);
        const int row = s * height;
        solve_slice<false>(
            rest > 0 && s == slices - 1 ? rest : height, height, Slice<T>{a.values, a.columns, applied[s] * height},
            Inner<T>{inner.starts + row, inner.columns, inner.values}, x,
            [b = b + row](auto at) ZQR_LAMBDA { return at.load(b); },
            [=](int r, Pack<T> t) ZQR_LAMBDA { finish(row + r, t); });
    }
}
// finish(row, t) with t = U x
template <class T, class Finish>
ZQR_INLINE void solve_backward(int height, int slices, int rest, Section<T> a, Inner<T> inner, const T* x,
                               Finish finish)
{
    for (int s = 0; s < slices; s++) {
        // Vectors begin with the first row of the last slice, so rows of later steps are negative.
        // For 20 rows at height 8, s = 0 solves the 4 rows from 16 on, s = 1 those from 8 and s =
        // 2 those from 0. The section is read forward all the same, so it must hold the slices
        // from last to first.
        const int row = -s * height;
        solve_slice<true>(
            rest > 0 && !s ? rest : height, height, a.next(height),
            Inner<T>{inner.starts + row, inner.columns, inner.values}, x,
            [](auto) ZQR_LAMBDA { return Pack<T>{}; }, [=](int r, Pack<T> t) ZQR_LAMBDA { finish(row + r, t); });
    }
}

template <class T>
void forward_u(int height, int slices, int rest, Section<T> a, const int* applied, int, Inner<T> inner, const T* b,
               const T* all_x, T* x)
{
    // The solution is stored through x but read through all_x, so both must point into the same
    // vector; this holds for all solves here.
    solve_forward(height, slices, rest, a, applied, inner, b, all_x,
                  [=](int r, Pack<T> t) ZQR_LAMBDA { store1(x + r, t); });
}
template <class T>
void forward_n(int height, int slices, int rest, Section<T> a, const int* applied, int, Inner<T> inner, const T* b,
               const T* all_x, T* x, const T* reciprocal)
{
    solve_forward(height, slices, rest, a, applied, inner, b, all_x,
                  [=](int r, Pack<T> t) ZQR_LAMBDA { store1(x + r, t * load1(reciprocal + r)); });
}
template <class T>
void forward_0(int height, int slices, int rest, Section<T> a, const int* applied, int, Inner<T> inner, const T* b,
               const T* all_x, T* x, T* right, const T* reciprocal)
{
    solve_forward(height, slices, rest, a, applied, inner, b, all_x, [=](int r, Pack<T> t) ZQR_LAMBDA {
        store1(x + r, t * load1(reciprocal + r));
        // Keeps b - L x from before the division by the diagonal. Given as b to a backward solve,
        // it spares a second product with L.
        store1(right + r, t);
    });
}
template <class T>
void forward_1(int height, int slices, int rest, Section<T> a, const int* applied, int, Inner<T> inner, const T* b,
               const T* all_x, T* x, T* right, T* less, const T* reciprocal)
{
    solve_forward(height, slices, rest, a, applied, inner, b, all_x, [=](int r, Pack<T> t) ZQR_LAMBDA {
        // Subtracts a further sum per row from t, such as the U x that backward_1 stores. With t =
        // 8, less = 3 and a reciprocal of 0.5, x becomes 2.5 while `right` still gets 8.
        store1(x + r, (t - load1(less + r)) * load1(reciprocal + r));
        // Cleared once used, so that new sums can be added to it from zero.
        store1(less + r, Pack<T>{});
        store1(right + r, t);
    });
}

template <class T>
void backward_u(int height, int slices, int rest, Section<T> a, int, Inner<T> inner, const T* b, const T* all_x, T* x)
{
    solve_backward(height, slices, rest, a, inner, all_x,
                   [=](int r, Pack<T> t) ZQR_LAMBDA { store1(x + r, load1(b + r) - t); });
}
template <class T>
void backward_0(int height, int slices, int rest, Section<T> a, int, Inner<T> inner, const T* b, const T* all_x, T* x,
                const T* reciprocal)
{
    solve_backward(height, slices, rest, a, inner, all_x, [=](int r, Pack<T> t) ZQR_LAMBDA {
        store1(x + r, (load1(b + r) - t) * load1(reciprocal + r));
    });
}
template <class T>
void backward_1(int height, int slices, int rest, Section<T> a, int, Inner<T> inner, const T* b, const T* all_x, T* x,
                T* sums, const T* reciprocal)
{
    solve_backward(height, slices, rest, a, inner, all_x, [=](int r, Pack<T> t) ZQR_LAMBDA {
        store1(x + r, (load1(b + r) - t) * load1(reciprocal + r));
        // Keeps U x of the new solution, so that a later step need not multiply by U again.
        store1(sums + r, t);
    });
}

// For processors with wider registers than these
void nothing() {}

} // namespace

// The declarations in kernels.h meet these functions by symbol name alone, so a changed argument
// list has to be changed in both places; the linker does not compare them.
#define ANALYSED(l, T)                                                            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv_all_ker_i4_r7v, whole<T>)                   \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv_fwd_ker_i4_r7v, first<T>)                   \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv_bwd_ker_i4_r7v, second<T>)                  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_dotmv_all_ker_i4_r7v, whole_dot<T>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv_symgs_ker_i4_r7v, groups<T>)                \
    ZQR_EXPORT_AS(zqr_sparse_##l##_dotmv_symgs_ker_i4_r7v, groups_dot<T>)         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker_u_i4_r7v, forward_u<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker_n_i4_r7v, forward_n<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker0_i4_r7v, forward_0<T>)              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker1_i4_r7v, forward_1<T>)              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_bwd_ker0_u_i4_r7v, backward_u<T>)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_bwd_ker0_i4_r7v, backward_0<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_bwd_ker1_i4_r7v, backward_1<T>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker_n_high_opt_i4_r7v, nothing)         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker0_high_opt_i4_r7v, nothing)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_fwd_ker1_high_opt_i4_r7v, nothing)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_bwd_ker0_high_opt_i4_r7v, nothing)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_sv_bwd_ker1_high_opt_i4_r7v, nothing)
ZQR_SDCZ(ANALYSED)

} // namespace zqr::sparse
