// What optimizing prepares for solves, and the solves that use it.
#include "thread/sparse/prepared.h"
#include "common/division.h"
#include "common/memory.h"
#include "sparse/arrange.h"
#include "sparse/bsr_solve/factors.h"
#include "sparse/exec/kernels.h"
#include <algorithm>

namespace zqr::sparse {

// The asm labels bind plain overloaded names to the kernels' symbols, so the argument types pick
// the kernel. A label carries no types: neither compiler nor linker notices if a parameter list
// here stops matching its kernel. The two overloads of divide are told apart by their parameters,
// the second taking a layout and a number of columns.
#define BLOCK_KERNELS(l, T)                                                                                            \
    int solve_lower(int unit, int step, int size, int by_columns, T alpha, const T* values, const int* columns,        \
                    const int* starts, const int* order, const int* diagonals, const T* b, T* x, int base,             \
                    const sparse_block_lu_data<T>*, int kind,                                                          \
                    int factors_transposed) asm("zqr_sparse_" #l "_bsr_ntl_sv_ker_i4_r7v");                            \
    int solve_upper(int unit, int step, int size, int by_columns, T alpha, const T* values, const int* columns,        \
                    const int* ends, const int* order, const int* diagonals, const T* b, T* x, int base,               \
                    const sparse_block_lu_data<T>*, int kind,                                                          \
                    int factors_transposed) asm("zqr_sparse_" #l "_bsr_ntu_sv_ker_i4_r7v");                            \
    int divide(int trans, int row, int size, T alpha, int, const T* b, T* x,                                           \
               const sparse_block_lu_data<T>*) asm("zqr_sparse_" #l "_bsr_ntd_sv_ker_i4_r7v");                         \
    int divide(int row, int rows, int size, int layout, int count, T alpha, const T* b, T* x,                          \
               const sparse_block_lu_data<T>*) asm("zqr_sparse_" #l "_bsr_ntd_sm_ker_i4_r7v");
ZQR_SDCZ(BLOCK_KERNELS)

namespace {

// ---- Triangles of compressed rows

constexpr int height = 8;

// A view that owns nothing: the arrays behind a must outlive it.
template <class T> struct Triangle {
    const sparse_format_data& a;
    int n, base;
    bool lower;

    // f(column, value) for the entries of a row, without its diagonal
    template <class F> void each(int i, F f) const
    {
        // Positions and columns are both counted from base, so it comes off each. With base 1, a
        // start of 1 means place 0. Rows end where end says, not where the next one starts, so
        // gaps between rows do no harm.
        for (int p = a.start[i] - base; p < a.end[i] - base; p++) {
            const int j = a.indices[p] - base;
            // The strict comparison drops the diagonal and whatever lies in the other triangle.
            // For row 5 of a lower triangle, columns 0 to 4 pass. A column stored twice is passed
            // twice.
            if (lower ? j < i : j > i) f(j, ((const T*)a.values)[p]);
        }
    }
};

// Owns the arrays while they are built, so an early return frees them.
template <class T> struct Arrays {
    Array<int> starts, columns, applied;
    Array<T> values;

    // applied is left out of the test because inner_rows doesn't allocate it; cut checks it by
    // itself.
    explicit operator bool() const { return starts && columns && values; }
    // Leaves applied behind: a caller that wants it takes it separately, otherwise it is freed
    // with this object.
    void release(int*& to_starts, int*& to_columns, T*& to_values)
    {
        to_starts = starts.release();
        to_columns = columns.release();
        to_values = values.release();
    }
};

// With a height of 8, rows 8 to 15 share slice 1, so rows 7 and 8 are in different slices although
// they are neighbours.
bool same_slice(int i, int j) { return i / height == j / height; }

// In slices, with the entries that name rows of other slices before those that do not, or alone
template <class T> Arrays<T> cut(const Triangle<T>& a, bool backward, bool alone)
{
    // Rounds up: 20 rows make 19 / 8 + 1 = 3 slices, the last with 4 rows. No rows at all still
    // make one slice, which stays empty.
    const int slices = (a.n - 1) / height + 1;
    Arrays<T> to;
    to.starts = allocate<int>(slices + int64_t(1));
    to.applied = allocate<int>(slices);
    if (!to.starts || !to.applied) return {};
    // Backward, slice 0 is the one with the last rows: for 20 rows the slices begin at rows 16, 8
    // and 0. Only the order of the slices turns round; within a slice the rows still ascend.
    const auto first_row = [=](int s) { return (backward ? slices - 1 - s : s) * height; };
    int64_t steps = 0;
    for (int s = 0; s < slices; s++) {
        int longest_outer = 0, longest_inner = 0;
        for (int first = first_row(s), i = first; i < std::min(first + height, a.n); i++) {
            int outer = 0, inner = 0;
            // Outer entries name rows of other slices, inner ones rows of this slice. The longest
            // count of each kind sets the width for all rows of the slice.
            a.each(i, [&](int j, T) { same_slice(i, j) ? inner++ : outer++; });
            longest_outer = std::max(longest_outer, outer);
            longest_inner = std::max(longest_inner, inner);
        }
        // starts counts steps, each of which is one entry for each of the 8 rows, so a place in
        // columns or values is a start times height.
        to.starts[s] = steps;
        to.applied[s] = longest_outer;
        // When alone, the inner entries get no room here; the caller keeps them as compressed rows
        // from inner_rows.
        steps += longest_outer + (alone ? 0 : int64_t(longest_inner));
    }
    to.starts[slices] = steps;
    to.columns = allocate<int>(steps, height);
    to.values = allocate<T>(steps, height);
    if (!to) return {};
    for (int s = 0; s < slices; s++)
        for (int r = 0; r < height; r++) {
            // Entries of one row lie height places apart. If a slice starts at step 3 and has 2
            // outer steps, its row 1 puts outer entries at 25 and 33, and inner ones from 41.
            const int i = first_row(s) + r, end = to.starts[s + 1] * height;
            int outer = to.starts[s] * height + r, inner = outer + to.applied[s] * height;
            // Short rows end in zeros. Their column must be solved before the slice is: one that the row has, or the
            // first of all.
            int filler = a.lower ? 0 : a.n - 1;
            // Ends with the last outer column that the row has, which belongs to a slice solved
            // earlier. Rows past the end of the matrix keep the default and become nothing but
            // zeros.
            if (i < a.n) a.each(i, [&](int j, T) { if (!same_slice(i, j)) filler = j; });
            // The whole row is filled first and real entries then overwrite the front of each
            // part, so the gap between outer and inner entries is covered as well.
            for (int p = outer; p < end; p += height) to.columns[p] = filler, to.values[p] = T(0);
            if (i < a.n)
                a.each(i, [&](int j, T v) {
                    if (alone && same_slice(i, j)) return;
                    int& p = same_slice(i, j) ? inner : outer;
                    to.columns[p] = j, to.values[p] = v;
                    p += height;
                });
        }
    return to;
}

// Whether a solve takes less time by slices than by rows, in measured units of an entry of a row. Slices fill rows up
// and take longer to begin, but don't care where lengths change. Rows do, once there are more branches than the
// processor remembers.
template <class T> bool gains_by_slices(const Triangle<T>& a)
{
    // begin is charged for each full slice, step for each of its steps, and change for a row whose
    // length differs from that of the row before. Eight rows of 20 doubles cost 25 + 6 * 20 = 145
    // by slices against 160 by rows, so slices win; with 10 entries each it is 85 against 80, and
    // rows win.
    constexpr int begin = 25, step = sizeof(T) == 16 ? 7 : sizeof(T) == 4 ? 4 : is_complex<T> ? 2 : 6, change = 8;
    int64_t entries = 0, changes = 0, by_slices = 0;
    for (int i = 0, before = 0, longest = 0; i < a.n; i++) {
        int count = 0;
        a.each(i, [&](int, T) { count++; });
        entries += count;
        changes += count != before;
        // Starts afresh at the first row of each slice, where i % height is 0.
        longest = std::max(i % height ? longest : 0, count);
        if (i % height == height - 1) by_slices += begin + step * longest;
        before = count;
    }
    // In small triangles changes of length cost nothing. The comparison is strict, so a triangle
    // without entries goes by rows.
    return by_slices < entries + (entries + a.n < 15000 ? 0 : change * changes);
}

// The entries that name rows of their own slice, or all, as compressed rows
template <class T> Arrays<T> inner_rows(const Triangle<T>& a, bool all = false)
{
    // Two passes over the same entries, one to count and one to fill, so both must apply the same
    // condition. Without all, row 10 of a lower triangle keeps just columns 8 and 9. The result
    // counts from 0 whatever the base of the input.
    Arrays<T> to;
    to.starts = allocate<int>(a.n + int64_t(1));
    if (!to.starts) return {};
    int count = 0;
    for (int i = 0; i < a.n; i++) {
        to.starts[i] = count;
        a.each(i, [&](int j, T) { count += all || same_slice(i, j); });
    }
    to.starts[a.n] = count;
    to.columns = allocate<int>(count);
    to.values = allocate<T>(count);
    if (!to) return {};
    // From here on count is the next free place; it runs through the same values as the starts
    // did.
    count = 0;
    for (int i = 0; i < a.n; i++)
        a.each(i, [&](int j, T v) {
            if (all || same_slice(i, j)) to.columns[count] = j, to.values[count++] = v;
        });
    return to;
}

// The record at this place, which begins with the diagonal
template <class T>
sparse_sliced_data<T>* find_or_begin(sparse_sliced_data<T>*& place, const sparse_format_data& a, int n, int base)
{
    // A lower and an upper hint share one record, so the second call must keep what the first has
    // put there.
    if (place) return place;
    auto record = allocate<sparse_sliced_data<T>>(1);
    auto diagonal = allocate<T>(n), reciprocal = allocate<T>(n);
    // place is still null here, so a later hint can try again.
    if (!record || !diagonal || !reciprocal) return nullptr;
    bool finite = true;
    for (int i = 0; i < n; i++) {
        // Diagonal entries stored more than once are added up, and a row without one gets zero.
        diagonal[i] = T(0);
        for (int p = a.start[i] - base; p < a.end[i] - base; p++)
            if (a.indices[p] - base == i) diagonal[i] += ((const T*)a.values)[p];
        reciprocal[i] = fast_quotient(T(1), diagonal[i]);
        // For a finite number the difference is zero; for an infinity or a NaN it is NaN, which
        // equals nothing. One such row is enough to clear the flag.
        finite &= reciprocal[i] - reciprocal[i] == T(0);
    }
    // Makes the pointers null. prepare_triangle and the solves read a null pointer as "not
    // prepared", so this must come before any of them is set.
    record[0] = {};
    record[0].h = height;
    record[0].diag = diagonal.release();
    // Left null when some reciprocal isn't finite. Solves with a unit diagonal still work then,
    // while those that divide decline.
    if (finite) record[0].reciprocal = reciprocal.release();
    return place = record.release();
}

// Both parts are built before either is released, so a failure leaves the record as it was. With
// alone false the slices hold the whole strict triangle, and lower_applied tells how many steps of
// each slice are outer ones; products with the triangle need the inner ones there too.
template <class T> bool prepare_lower(sparse_sliced_data<T>& to, const Triangle<T>& a, bool alone)
{
    auto outer = cut(a, false, alone), inner = inner_rows(a);
    if (!outer || !inner) return false;
    outer.release(to.lower_ptr, to.lower_col, to.lower_val);
    inner.release(to.lower_inner_ptr, to.lower_inner_col, to.lower_inner_val);
    to.lower_applied = outer.applied.release();
    return true;
}
// The slices are stored last rows first, the order in which a backward solve goes through them.
// They have no inner part, so the number of outer steps follows from the starts and applied is
// dropped.
template <class T> bool prepare_upper(sparse_sliced_data<T>& to, const Triangle<T>& a)
{
    auto outer = cut(a, true, true), inner = inner_rows(a);
    if (!outer || !inner) return false;
    outer.release(to.upper_solve_ptr, to.upper_solve_col, to.upper_solve_val);
    inner.release(to.upper_inner_ptr, to.upper_inner_col, to.upper_inner_val);
    return true;
}

// The handle keeps its record without a type. T must be the type of the handle's values, or the
// pointers inside are misread.
template <class T> sparse_optimized_data<T>* prepared_for(sparse_optimized_data<void>* data)
{
    return (sparse_optimized_data<T>*)data;
}

// op(A) is A or its transpose: nothing here is conjugated.
template <class T> struct Applied {
    const sparse_format_data* data;
    sparse_optimized_data<T>* prepared;
    bool lower;

    // A transposed operation uses the arrays and the record of the stored transpose. data is null
    // if the handle has none, and the functions that prepare check for that.
    Applied(const sparse_handle& h, int operation, int fill)
    {
        const bool plain = operation == SPARSE_PLAIN;
        data = plain ? &arrays(h) : h.transposed_data;
        prepared = prepared_for<T>(plain ? h.prepared : h.prepared_transpose);
        // Transposing swaps the triangles: a lower fill with a transposed operation gives true ==
        // false, so the upper triangle of the transpose is solved.
        lower = (fill == SPARSE_LOWER) == plain;
    }
};

template <class T> void prepare_triangle(sparse_handle& h, const sparse_hint& hint)
{
    const Applied<T> a(h, hint.operation, hint.fill_mode);
    if ((hint.kind != SPARSE_TRIANGULAR && hint.kind != SPARSE_BLOCK_TRIANGULAR) || !a.data || !a.prepared) return;
    auto* const to = find_or_begin(a.prepared->solves, *a.data, h.rows, h.index_base);
    // Both ways of preparing set the inner pointer, so it marks a side as done. The other side may
    // still be missing.
    if (!to || (a.lower ? to->lower_inner_ptr : to->upper_inner_ptr)) return;
    const Triangle<T> triangle = {*a.data, h.rows, h.index_base, a.lower};
    // If memory runs out, the pointers stay null and solve_prepared declines. When rows are
    // chosen, they hold the whole triangle and the slice pointer stays null, by which
    // solve_triangle tells the two apart.
    if (gains_by_slices(triangle)) a.lower ? prepare_lower(*to, triangle, true) : prepare_upper(*to, triangle);
    else if (auto rows = inner_rows(triangle, true))
        a.lower ? rows.release(to->lower_inner_ptr, to->lower_inner_col, to->lower_inner_val)
                : rows.release(to->upper_inner_ptr, to->upper_inner_col, to->upper_inner_val);
}

// ---- Symmetric Gauss-Seidel steps: both triangles are made of the one that counts.

template <class T> void prepare_symmetric(sparse_handle& h, const sparse_hint& hint)
{
    auto* const prepared = prepared_for<T>(h.prepared);
    // There is one record for steps, so the first hint that gets this far decides its triangle.
    if (hint.kind != SPARSE_SYMMETRIC || h.rows != h.cols || !prepared || prepared->steps) return;
    // Without a stored transpose one is made for the time of this call. cut and inner_rows copy
    // what they need, so nothing points into it afterwards.
    const OwnRows made = h.transposed_data ? nullptr : arrange<T>(h, SPARSE_TRANSPOSED, true);
    if (!h.transposed_data && !made) return;
    const int n = h.rows, base = h.index_base;
    const sparse_format_data &a = arrays(h), &t = made ? *made : *h.transposed_data;
    const bool is_lower = hint.fill_mode == SPARSE_LOWER;
    // The triangle that counts comes from A and the other one from the transpose. With a lower
    // fill, an entry at (5, 2) of A also appears at (2, 5) of upper.
    const Triangle<T> lower = {is_lower ? a : t, n, base, true}, upper = {is_lower ? t : a, n, base, false};
    auto groups = allocate<int>(6);
    // The upper triangle a second time, with slices in forward order and inner entries included:
    // it serves the product U x, while prepare_upper makes the form for solving.
    auto product = cut(upper, false, false);
    auto* const to = groups && product ? find_or_begin(prepared->steps, a, n, base) : nullptr;
    // groups is set after both triangles are there. sweep_prepared tests it, and so declines a
    // record that was left half done.
    if (to && prepare_lower(*to, lower, false) && prepare_upper(*to, upper)) {
        to->fill = is_lower ? SPARSE_LOWER : SPARSE_UPPER;
        product.release(to->upper_ptr, to->upper_col, to->upper_val);
        // One group with all rows, for one thread
        to->groups = groups.release();
        // Four small arrays in one allocation: {0, n}, {0, 1}, {0} and {0}. The pointers below
        // lead into it, so just groups may be freed.
        const int all[] = {0, n, 0, 1, 0, 0};
        std::copy_n(all, 6, to->groups);
        to->group_start = to->groups;
        to->thread_group_start = to->groups + 2;
        to->thread_first_slice = to->groups + 4;
        to->group_list = to->groups + 5;
    }
}

// ---- Blocks

template <class T> void prepare_blocks(sparse_handle& h, const sparse_hint& hint)
{
    const Applied<T> a(h, hint.operation, hint.fill_mode);
    // The first comparison relies on the order of the kind constants.
    if (hint.kind < SPARSE_TRIANGULAR || hint.kind == SPARSE_DIAGONAL || !a.data || !a.prepared) return;
    const sparse_format_data& data = *a.data;
    // The kernels get the place of the diagonal block along with either the starts or the ends of
    // the rows, which separates the triangles only if columns ascend.
    if (!ascends(data, h.rows, h.index_base)) return;
    const int n = data.block_size, elements = n * n, base = h.index_base;
    // Shared by the hints for this matrix, so found once. Both arrays are handed over after the
    // loop, since a missing diagonal block must leave the record without them.
    if (!a.prepared->diagonals) {
        auto order = allocate<int>(h.rows), places = allocate<int>(h.rows);
        if (!order || !places) return;
        for (int i = 0; i < h.rows; i++) {
            const int *const row = data.indices + data.start[i] - base, *const end = data.indices + data.end[i] - base;
            const int* const place = std::find(row, end, i + base);
            if (place == end) return;  // solves want every diagonal block
            order[i] = i;
            // Counted from base like the starts: with base 1, a diagonal block at index 4 gets
            // place 5.
            places[i] = place - data.indices + base;
        }
        a.prepared->order = order.release();
        a.prepared->diagonals = places.release();
    }
    // A plain triangular solve doesn't need factors, and solve_prepared doesn't ask for them
    // there.
    if (hint.kind == SPARSE_TRIANGULAR || a.prepared->factors) return;
    auto factors = allocate<T>(h.rows, elements);
    auto pivots = allocate<int>(h.rows, n);
    auto record = allocate<sparse_block_lu_data<T>>(1);
    if (!factors || !pivots || !record) return;
    for (int i = 0; i < h.rows; i++) {
        const T* const block = (const T*)data.values + (a.prepared->diagonals[i] - base) * elements;
        T* const to = factors.get() + i * elements;
        // The copy is by columns whatever the layout of the block. For blocks of 2 by rows, the
        // element in row 0 and column 1 moves from place 1 to place 2.
        for (int r = 0; r < n; r++)
            for (int c = 0; c < n; c++) to[c * n + r] = block[data.block_layout ? c * n + r : r * n + c];
        factor(n, to, pivots.get() + i * n);
    }
    record[0] = {factors.release(), pivots.release()};
    a.prepared->factors = record.release();
}

// with_type calls the lambda with a zero of the handle's value type, from which T is taken.
// Success is returned even if nothing was prepared, since the solves then answer false.
#define PREPARE(name, prepare)                                                                                   \
    int name(sparse_handle* h, sparse_hint* hint, sparse_optimize_workspace*)                                    \
    {                                                                                                            \
        if (has_own_values(*h)) with_type(h->data_type, [=](auto zero) { prepare<decltype(zero)>(*h, *hint); }); \
        return SPARSE_SUCCESS;                                                                                   \
    }
PREPARE(prepare_solves, prepare_triangle)
PREPARE(prepare_steps, prepare_symmetric)
PREPARE(prepare_block_rows, prepare_blocks)

// ---- Use of all this

// Row after row. What stands next to the diagonal waits for the row before, so it comes last.
template <bool lower, class T> void solve_prepared_rows(int n, const Inner<T>& a, const T* reciprocal, T* x)
{
    for (int k = 0; k < n; k++) {
        const int i = lower ? k : n - 1 - k, count = a.starts[i + 1] - a.starts[i], step = lower ? 1 : -1;
        // x holds the right side on entry. Row i is read before it is overwritten, and the rows it
        // refers to are already solved.
        Pack<T> rest = load1(x + i);
        // Upper rows are read from their end: columns 4, 6 and 9 of row 3 are taken as 9, 6, 4,
        // which puts the neighbour last.
        for (int p = lower ? a.starts[i] : a.starts[i + 1] - 1, end = p + step * count; p != end; p += step)
            rest -= load1(x + a.columns[p]) * load1(a.values + p);
        store1(x + i, reciprocal ? rest * load1(reciprocal + i) : rest);
    }
}

template <class T> void solve_triangle(const sparse_sliced_data<T>& a, int n, bool lower, bool unit, T* x)
{
    // For 20 rows: 3 slices, rest 4, last 16. For 16 rows: 2 slices, rest 0, which stands for a
    // full last slice, and last 8.
    const int slices = (n - 1) / height + 1, rest = n % height, last = (slices - 1) * height;
    const T* const reciprocal = unit ? nullptr : a.reciprocal;
    if (lower) {
        const Section<T> outer = {a.lower_col, a.lower_val, a.lower_ptr};
        const Inner<T> inner = {a.lower_inner_ptr, a.lower_inner_col, a.lower_inner_val};
        // No slices means that the inner rows hold the whole triangle.
        if (!a.lower_ptr) return solve_prepared_rows<true>(n, inner, reciprocal, x);
        unit ? forward_unit(height, slices, rest, outer, a.lower_applied, 0, inner, x, x, x)
             : forward(height, slices, rest, outer, a.lower_applied, 0, inner, x, x, x, reciprocal);
        return;
    }
    const Section<T> outer = {a.upper_solve_col, a.upper_solve_val, a.upper_solve_ptr};
    Inner<T> inner = {a.upper_inner_ptr, a.upper_inner_col, a.upper_inner_val};
    if (!a.upper_solve_ptr) return solve_prepared_rows<false>(n, inner, reciprocal, x);
    // The backward kernels begin at the last slice, so the starts, the right side, the result and
    // the reciprocals are all moved to its first row. Columns and values stay, because the starts
    // are absolute places.
    inner.starts += last;
    unit ? backward_unit(height, slices, rest, outer, 0, inner, x + last, x, x + last)
         : backward(height, slices, rest, outer, 0, inner, x + last, x, x + last, reciprocal + last);
}

// One call for each block row, upper ones from the last row up, so that a row finds the blocks of
// x that it needs already solved. order is the identity, so a step is a row.
template <class T> void solve_block_rows(const Applied<T>& a, const sparse_handle& h, const Descriptor& d, T* x)
{
    const sparse_format_data& data = *a.data;
    const auto* const factors = a.prepared->factors;
    const int *const order = a.prepared->order, *const places = a.prepared->diagonals,
              n = data.block_size, unit = d.diagonal == SPARSE_UNIT;
    // The factors are those of the blocks themselves, however these are stored.
    for (int step = 0; step < h.rows; step++)
        if (d.kind == SPARSE_BLOCK_DIAGONAL) divide('N', step, n, T(1), 0, x, x, factors);
        else if (a.lower)
            solve_lower(unit, step, n, data.block_layout, T(1), (const T*)data.values, data.indices, data.start, order,
                        places, x, x, h.index_base, factors, d.kind, !data.block_layout);
        else
            solve_upper(unit, h.rows - 1 - step, n, data.block_layout, T(1), (const T*)data.values, data.indices,
                        data.end, order, places, x, x, h.index_base, factors, d.kind, !data.block_layout);
}

} // namespace

// Every reason to decline is tested before x is written, so the caller can still solve in another
// way after false.
template <class T>
bool solve_prepared(int operation, T alpha, const sparse_handle& h, const Descriptor& d, const T* b, T* x)
{
    if (h.format != SPARSE_CSR && h.format != SPARSE_BSR) return false;
    const Applied<T> a(h, operation, d.fill);
    const bool by_blocks = h.format == SPARSE_BSR, unit = d.diagonal == SPARSE_UNIT;
    if (!a.prepared || d.kind == SPARSE_DIAGONAL || (d.kind == SPARSE_BLOCK_DIAGONAL && unit)) return false;
    const auto* const rows = a.prepared->solves;
    // Blocks need the diagonal places, and factors unless the solve is plainly triangular. Rows
    // need the side in question, and reciprocals unless the diagonal is unit.
    if (by_blocks ? !a.prepared->diagonals || (d.kind != SPARSE_TRIANGULAR && !a.prepared->factors)
                  : !rows || d.kind == SPARSE_BLOCK_DIAGONAL || (!unit && !rows->reciprocal) ||
                        !(a.lower ? rows->lower_inner_ptr : rows->upper_inner_ptr))
        return false;
    // With conj(A): A conj(x) = conj(alpha b)
    const bool conjugates = operation == SPARSE_CONJUGATE_TRANSPOSED;
    const int n = h.rows * a.data->block_size;
    // b isn't read after this; the solves work within x. For complex types the conjugation is
    // undone below, because the stored transpose is not conjugated.
    sweep<T>(n, 0, [=, factor = all(alpha)](auto at) { at.store(x, conjugate(at.load(b) * factor, conjugates)); });
    by_blocks ? solve_block_rows(a, h, d, x) : solve_triangle(*rows, n, a.lower, unit, x);
    if (is_complex<T> && conjugates) sweep<T>(n, 0, [=](auto at) { at.store(x, conjugate(at.load(x))); });
    return true;
}

template <class T> bool divide_prepared(T alpha, const sparse_handle& h, int layout, int columns, const T* b, T* x)
{
    const auto* const prepared = prepared_for<T>(h.prepared);
    if (!prepared || !prepared->factors) return false;
    // The diagonal blocks don't depend on each other, so the order of the rows doesn't matter.
    for (int i = 0; i < h.rows; i++)
        divide(i, h.rows, h.format_data->block_size, layout, columns, alpha, b, x, prepared->factors);
    return true;
}

template <class T> bool sweep_prepared(T alpha, const sparse_handle& h, int fill, const T* b, T* x, T* y)
{
    const auto* const prepared = prepared_for<T>(h.prepared);
    const auto* const a = prepared ? prepared->steps : nullptr;
    // The record serves just the fill it was made for, and a null reciprocal means that the
    // diagonal can't be divided by.
    if (!a || !a->groups || !a->reciprocal || (fill == SPARSE_LOWER) != (a->fill == SPARSE_LOWER)) return false;
    const int n = h.rows, slices = (n - 1) / height + 1, rest = n % height, last = (slices - 1) * height;
    const Work<T, 1024> right(n), upper_x(n);
    // Both buffers are checked before x is scaled, as false promises an unchanged x.
    if (!right || !upper_x) return false;
    sweep<T>(n, 0, [=, factor = all(alpha)](auto at) { at.store(x, at.load(x) * factor); });
    // (D + L) x = b - U x, of which b - L x remains; then (D + U) x = that.
    multiply_rows(a, SPARSE_TRIANGULAR, SPARSE_UPPER, 0, x, (T*)upper_x, 0);
    // Keeping b - L x saves another product before the way back. With A = [2 1; 1 2], b = (3, 3)
    // and x = 0, the way forward gives x = (1.5, 0.75) and leaves (3, 1.5); the way back then
    // gives x = (1.125, 0.75).
    forward_less(height, slices, rest, Section<T>{a->lower_col, a->lower_val, a->lower_ptr}, a->lower_applied, 0,
                 Inner<T>{a->lower_inner_ptr, a->lower_inner_col, a->lower_inner_val}, b, x, x, (T*)right, (T*)upper_x,
                 a->reciprocal);
    const Section<T> outer = {a->upper_solve_col, a->upper_solve_val, a->upper_solve_ptr};
    const Inner<T> inner = {a->upper_inner_ptr + last, a->upper_inner_col, a->upper_inner_val};
    const T *const from = right + last, *const reciprocal = a->reciprocal + last;
    if (!y) backward(height, slices, rest, outer, 0, inner, from, x, x + last, reciprocal);
    else {
        // A x is (D + U) x plus L x. The first part comes out of the backward solve, so one
        // product with the lower triangle completes y.
        backward_keep(height, slices, rest, outer, 0, inner, from, x, x + last, y + last, reciprocal);
        multiply_rows(a, SPARSE_TRIANGULAR, SPARSE_LOWER, 0, x, y, 0);
    }
    return true;
}

// The templates are defined in this file, so other files can link to just the types instantiated
// here.
#define PREPARED(l, T)                                                                                         \
    template bool solve_prepared<T>(int, T, const sparse_handle&, const Descriptor&, const T*, T*);            \
    template bool divide_prepared<T>(T, const sparse_handle&, int, int, const T*, T*);                         \
    template bool sweep_prepared<T>(T, const sparse_handle&, int, const T*, T*, T*);
ZQR_SDCZ(PREPARED)

ZQR_EXPORT_AS(zqr_sparse_optimize_csr_trsv_i4, prepare_solves)
ZQR_EXPORT_AS(zqr_sparse_optimize_bsr_trsv_i4, prepare_block_rows)
ZQR_EXPORT_AS(zqr_sparse_optimize_bsr_trsm_i4, prepare_block_rows)
ZQR_EXPORT_AS(zqr_sparse_optimize_csr_symgs_i4, prepare_steps)

} // namespace zqr::sparse
