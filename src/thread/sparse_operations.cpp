// Products and solves with matrices behind handles, whatever their form and descriptor.
#include "common/simd.h"
#include "sparse/common.h"
#include "sparse/record.h"
#include "zqr/spblas.h"

namespace zqr::sparse {
namespace {

// What an operation and a descriptor make of a stored matrix
struct Meaning {
    // These are the plain values of the caller. misuse() checks them before a product or solve
    // relies on them.
    int operation, kind, fill, diagonal;

    bool transposes() const { return operation != SPARSE_PLAIN; }
    bool conjugates() const { return operation == SPARSE_CONJUGATE_TRANSPOSED; }
    bool lower() const { return fill == SPARSE_LOWER; }
    // A general matrix has no say about its diagonal, so the field is ignored there.
    bool unit() const { return kind != SPARSE_GENERAL && diagonal == SPARSE_UNIT; }
    bool diagonal_only() const { return kind == SPARSE_DIAGONAL || kind == SPARSE_BLOCK_DIAGONAL; }
    // Whether an entry counts, or a block if that is what the kind is about.
    bool has(int i, int j) const
    {
        // With a unit diagonal, stored diagonal entries are skipped, and the ones are supplied by
        // whoever asks. Beside the diagonal, a lower fill accepts (3, 1) but not (1, 3).
        if (i == j) return !unit();
        return kind == SPARSE_GENERAL || (!diagonal_only() && (j < i) == lower());
    }
    // Elements that are on the diagonal together
    int group(const sparse_handle& h) const
    {
        // Relies on the block kinds coming last in the enumeration. They only differ from the
        // others if the matrix is stored in blocks.
        return kind >= SPARSE_BLOCK_TRIANGULAR && h.format == SPARSE_BSR ? h.format_data->block_size : 1;
    }
};

// Row i of one or more dense columns is at `at + i * row`, its numbers are `column` apart.
template <class T> struct Columns {
    T* at;
    int row, column, count;

    // Row i += a times row j of `from`
    ZQR_INLINE void add(int i, T a, const Columns& from, int j) const
    {
        T* const to = at + i * row;
        const T* const other = from.at + j * from.row;
        // A single column, the usual vector product, is done directly without setting up a sweep.
        if (count == 1) *to += a * *other;
        else
            sweep<T>(count, 0, [=, step = column, other_step = from.column](auto at) ZQR_LAMBDA {
                at.store(to, step, at.load(to, step) + at.load(other, other_step) * all(a));
            });
    }
    template <class F> void change(int i, F f) const
    {
        for (int k = 0; k < count; k++) at[i * row + k * column] = f(at[i * row + k * column]);
    }
};
// Row i, column k is at i * ld + k in row-major order and at i + k * ld otherwise: with ld 10, row
// 2 and column 3 are at 23 or 32. The cast drops const so that inputs and outputs share a type;
// nothing may write through the columns made from an input.
template <class T> Columns<T> columns(const T* at, int layout, int ld, int count)
{
    return layout == SPARSE_ROW_MAJOR ? Columns<T>{(T*)at, ld, 1, count} : Columns<T>{(T*)at, 1, ld, count};
}

// f(i, j, a) for all stored entries
template <class T, class F> ZQR_INLINE void each_entry(const sparse_handle& h, F f)
{
    // `f` gets indices from 0, whatever the base of the handle.
    const int base = h.index_base;
    if (h.format == SPARSE_COO) {
        const sparse_coo_data& data = *h.coo_data;
        for (int k = 0; k < h.nnz; k++) f(data.row_indx[k] - base, data.col_indx[k] - base, ((const T*)data.values)[k]);
        return;
    }
    const sparse_format_data& data = *h.format_data;
    // Steps between the rows and the columns within a block. For size 2, block 3 starts at value
    // 12; its element in row 1, column 0 is at 14 if stored by rows and at 13 if stored by
    // columns. Formats without blocks need a block_size of 1 here, as it also scales the offset of
    // the values.
    const int size = data.block_size, row_step = data.block_layout ? 1 : size,
              column_step = data.block_layout ? size : 1;
    const bool by_columns = h.format == SPARSE_CSC;
    for (int i = 0; i < (by_columns ? h.cols : h.rows); i++)
        for (int p = data.start[i] - base; p < data.end[i] - base; p++) {
            const int j = data.indices[p] - base;
            const T* const values = (const T*)data.values + p * size * size;
            // Of compressed columns the line is the column and the stored index the row, so the
            // two change places.
            if (by_columns) f(j, i, *values);
            else if (size == 1) f(i, j, *values);
            else
                for (int r = 0; r < size; r++)
                    for (int c = 0; c < size; c++)
                        f(i * size + r, j * size + c, values[r * row_step + c * column_step]);
        }
}

// y += alpha op(A) x
template <class T>
void add_product(const sparse_handle& h, const Meaning& m, T alpha, const Columns<T>& x, const Columns<T>& y)
{
    const int group = m.group(h);
    const bool mirrors = m.kind == SPARSE_SYMMETRIC || m.kind == SPARSE_HERMITIAN;
    // A transposed product scatters instead of gathering: entry (i, j) adds a times row i of x to
    // row j of y. So no transpose has to be built.
    const auto use = [&](int i, int j, T a) ZQR_LAMBDA {
        if (m.conjugates()) a = conj(a);
        m.transposes() ? y.add(j, alpha * a, x, i) : y.add(i, alpha * a, x, j);
    };
    each_entry<T>(h, [&](int i, int j, T a) ZQR_LAMBDA {
        // Block kinds judge whole blocks: with groups of 3, entry (4, 3) is in block (1, 1) and
        // belongs to the diagonal.
        if (m.kind != SPARSE_GENERAL && !(group == 1 ? m.has(i, j) : m.has(i / group, j / group))) return;
        use(i, j, a);
        // Only one triangle is read, and each entry beside the diagonal also stands for its mirror
        // image. A symmetric entry 5 at (2, 0) adds 5 x0 to y2 and 5 x2 to y0. Diagonal entries
        // must count once only.
        if (mirrors && i != j) use(j, i, m.kind == SPARSE_HERMITIAN ? conj(a) : a);
    });
    // Adds the ones of a unit diagonal, whose stored entries were skipped above. The rows of a
    // blocked matrix are counted in blocks, hence the factor; COO has its data elsewhere, so
    // format_data is not read for it.
    for (int i = 0; m.unit() && i < h.rows * (h.format == SPARSE_COO ? 1 : h.format_data->block_size); i++)
        y.add(i, alpha, x, i);
}

template <class T> T quotient_of(T x, T q)
{
    if constexpr (!is_complex<T>) return x / q;
    else {
        using W = Wider<Real<T>>;
        const W re = q.re, im = q.im, square = re * re + im * im;
        return {Real<T>((x.re * re + x.im * im) / square), Real<T>((x.im * re - x.re * im) / square)};
    }
}

// op(A) x = x in place, for a triangle or the diagonal of compressed rows or columns
template <class T> void solve_lines(const sparse_handle& h, const Meaning& m, const Columns<T>& x)
{
    const sparse_format_data& data = *h.format_data;
    const int n = h.rows, base = h.index_base;
    // Of compressed columns the rows are those of the transpose.
    const bool by_columns = h.format == SPARSE_CSC, scatters = m.transposes() != by_columns;
    // `lower` is about the stored lines, so it flips for compressed columns. The order must reach
    // each unknown after those it depends on: a lower triangle in plain rows goes upwards from 0,
    // its transpose downwards from n - 1.
    const bool lower = m.lower() != by_columns, ascends = lower != scatters;
    const T* const values = (const T*)data.values;
    for (int step = 0; step < n; step++) {
        const int i = ascends ? step : n - 1 - step;
        T pivot = T(0);
        const auto update = [&](bool others) {
            for (int p = data.start[i] - base; p < data.end[i] - base; p++) {
                const int j = data.indices[p] - base;
                const T a = m.conjugates() ? conj(values[p]) : values[p];
                // Summed, not assigned, so that a diagonal entry stored in several parts counts in
                // full.
                if (i == j) pivot += a;
                else if (others && !m.diagonal_only() && (j < i) == lower)
                    scatters ? x.add(j, -a, x, i) : x.add(i, -a, x, j);
            }
        };
        // When scattering, this pass only collects the pivot, since x_i isn't final before the
        // division. With rows (2, 0) and (1, 4) and right side (2, 9), gathering gives x0 = 1,
        // then (9 - 1) / 4 = 2.
        update(!scatters);
        if (!m.unit()) x.change(i, [=](T value) { return quotient_of(value, pivot); });
        // Collects the pivot once more, but it is no longer used.
        if (scatters) update(true);
    }
}

// What is wrong with a call, if anything
int misuse(int type, const sparse_handle* a, const Meaning& m, const void* x, const void* y, int layout, int count)
{
    // Has to come first, as the checks below read the handle.
    if (!a || !x || !y) return SPARSE_NULL_POINTER;
    const bool square = a->rows == a->cols || m.kind == SPARSE_GENERAL;
    if (a->data_type != type || !is_operation(m.operation) || !is_descriptor(m.kind, m.fill, m.diagonal) || !square ||
        !is_layout(layout) || count < 1)
        return SPARSE_INVALID_VALUE;
    // COO handles are let through before format_data is looked at. Other handles may have a
    // structure without values, which can't be multiplied or solved.
    return a->format != SPARSE_COO && !a->format_data->values ? SPARSE_NOT_SUPPORTED : SPARSE_SUCCESS;
}

template <class T>
int multiply(int operation, T alpha, sparse_handle* h, int kind, int fill, int diagonal, int layout, const T* b,
             int count, int ldb, T beta, T* c, int ldc)
{
    const Meaning m = {operation, kind, fill, diagonal};
    if (int status = misuse(type_of<T>, h, m, b, c, layout, count)) return status;
    const int size = h->format == SPARSE_BSR ? h->format_data->block_size : 1;
    const Columns<T> from = columns(b, layout, ldb, count), to = columns(c, layout, ldc, count);
    // Scales all rows of the result before anything is added, also those no entry reaches. With
    // beta 0 the old numbers are not read into the result, so a NaN in c doesn't survive.
    for (int i = 0; i < (m.transposes() ? h->cols : h->rows) * size; i++)
        to.change(i, [=](T old) { return beta == 0 ? T(0) : old * beta; });
    add_product(*h, m, alpha, from, to);
    return SPARSE_SUCCESS;
}

template <class T> using VectorKernel = void ZQR_SPBLAS_csr_mvout_par(T);

// `Number` is the type the kernels are declared with, which is void for complex T. Only plain
// products with general CSR matrices reach them; everything else goes through multiply() as a
// single column.
template <class T, class Number, VectorKernel<Number>& zero_based, VectorKernel<Number>& one_based>
int multiply_vector(int operation, T alpha, sparse_handle* h, int kind, int fill, int diagonal, const T* x, T beta,
                    T* y)
{
    const Meaning m = {operation, kind, fill, diagonal};
    if (int status = misuse(type_of<T>, h, m, x, y, SPARSE_ROW_MAJOR, 1)) return status;
    if (h->format != SPARSE_CSR || kind != SPARSE_GENERAL || operation != SPARSE_PLAIN)
        return multiply(operation, alpha, h, kind, fill, diagonal, SPARSE_ROW_MAJOR, x, 1, 1, beta, y, 1);
    const sparse_format_data& data = *h->format_data;
    // Starts need not begin at the base. If start[0] is 5 and the base 1, the arrays are advanced
    // by 4, so that the kernel gets the first entry of the first row.
    const int first = 1, before = data.start[0] - h->index_base;
    (h->index_base ? one_based : zero_based)(&first, &h->rows, &h->rows, &h->cols, &alpha,
                                             (const T*)data.values + before, data.indices + before, data.start,
                                             data.end, x, y, &beta);
    return SPARSE_SUCCESS;
}

// Puts alpha b into x, then solves there in place. b and x must not overlap, since each row of x
// is cleared before that row of b is read.
template <class T>
int solve(int operation, T alpha, sparse_handle* h, int kind, int fill, int diagonal, int layout, const T* b, int count,
          int ldb, T* x, int ldx)
{
    const Meaning m = {operation, kind, fill, diagonal};
    if (int status = misuse(type_of<T>, h, m, b, x, layout, count)) return status;
    // Symmetric, Hermitian and general matrices would need a factorization first. Block kinds pass
    // only if their blocks have size 1.
    if ((kind != SPARSE_TRIANGULAR && !m.diagonal_only() && kind != SPARSE_BLOCK_TRIANGULAR) || m.group(*h) > 1)
        return SPARSE_NOT_SUPPORTED;
    sparse_handle* rows = nullptr;
    // solve_lines walks compressed lines of single entries, so other forms get a temporary CSR
    // copy. The conversion is plain because the operation is still applied during the solve.
    if (h->format == SPARSE_COO || h->format == SPARSE_BSR) {
        if (int status = zqr_sparse_convert_csr_i4_r7v(h, SPARSE_PLAIN, &rows)) return status;
        h = rows;
    }
    const Columns<T> from = columns(b, layout, ldb, count), to = columns(x, layout, ldx, count);
    for (int i = 0; i < h->rows; i++) {
        to.change(i, [](T) { return T(0); });
        to.add(i, alpha, from, i);
    }
    solve_lines(*h, m, to);
    if (rows) zqr_sparse_destroy_i4_r7v(rows);
    return SPARSE_SUCCESS;
}

template <class T>
int solve_vector(int operation, T alpha, sparse_handle* h, int kind, int fill, int diagonal, const T* b, T* x)
{
    return solve(operation, alpha, h, kind, fill, diagonal, SPARSE_ROW_MAJOR, b, 1, 1, x, 1);
}

} // namespace

// Zero-based kernels come first, as in the template parameters. Both have the same type, so
// exchanging them would still compile.
#define OPERATIONS(l, T)                                                                                               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv, multiply_vector<T, std::conditional_t<is_complex<T>, void, T>,                  \
                                                       zqr_spblas_r7v_##l##csr0ng__c__mvout_par,                       \
                                                       zqr_spblas_r7v_##l##csr1ng__f__mvout_par>)                      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mm, multiply<T>)                                                                    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_trsv, solve_vector<T>)                                                              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_trsm, solve<T>)
ZQR_SDCZ(OPERATIONS)

} // namespace zqr::sparse
