// Products and solves with matrices behind handles, by the kernels for compressed rows.
#include "common/division.h"
#include "common/memory.h"
#include "common/simd.h"
#include "sparse/arrange.h"
#include "sparse/exec/kernels.h"
#include "spblas/common/letters.h"
#include "thread/sparse/blocks.h"
#include "thread/sparse/prepared.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace zqr::sparse {

// Kernels under one name for all types of numbers
#define OVERLOADS(l, T)                                                                                                \
    void multiply_slices(int height, int first, int end, int rows, int slices, const T* values, const int* columns,    \
                         const int* starts, const int* ends, const T* x, T* y, int base, T alpha,                      \
                         T beta) asm("zqr_sparse_" #l "_xESB_SpMV_i4_r7v");                                            \
    void form_dot(int n, const T* x, const T* y, Real<T>* dot) asm("zqr_sparse_" #l "_dot_ker_i4_r7v");                \
    void multiply_blocks_by_rows ZQR_SPBLAS_bsr_gemvout_par(T) asm("zqr_spblas_r7v_" #l "bsr0ng__c__gemvout_par");     \
    void multiply_blocks_by_columns ZQR_SPBLAS_bsr_gemvout_par(T) asm("zqr_spblas_r7v_" #l "bsr1ng__f__gemvout_par");  \
    int solve_with_blocks(int rows, int count, int size, int by_columns, T alpha, const T* values, const int* columns, \
                          const int* starts, const int* ends, const T* b, T* x, int layout, int diagonal, int base,    \
                          char uplo) asm("zqr_sparse_" #l "_bsr_nt_sm_noopt_i4_r7v");
ZQR_SDCZ(OVERLOADS)

namespace {

// ---- The kernels, by what their names say

using spblas::Letters;

// All arguments are addresses, so that the type of the numbers does not matter here.
using MultiplyVector = void ZQR_SPBLAS_csr_mvout_par(void);
using MultiplyVectorWhole = void ZQR_SPBLAS_csr_mvout_seq(void);
using MultiplyMatrix = void ZQR_SPBLAS_csr_mmout_par(void);
using MultiplyMatrixWhole = void ZQR_SPBLAS_csr_mmout_seq(void);
using SolveVectorWhole = void ZQR_SPBLAS_csr_svout_seq(void);
using SolveMatrix = void ZQR_SPBLAS_csr_smout_par(void);

// The letters in which names differ
constexpr uint64_t key(const char* task, Letters l)
{
    uint64_t k = 0;
    for (char letter : {task[0], task[1], task[6], l.base, l.layout, l.op, l.structure, l.triangle, l.diagonal})
        k = k << 7 | letter;
    return k;
}

struct Kernel {
    uint64_t key;
    void (*call)();
};
#define KERNEL(type, form, task, base, layout, op, structure, triangle, diagonal)           \
    {key(#task, {#base[0], #layout[0], #op[0], #structure[0], #triangle[0], #diagonal[0]}), \
     (void (*)())ZQR_SPBLAS_NAME(type, form, task, base, layout, op, structure, triangle, diagonal)},
#define KERNELS(type) ZQR_SPBLAS_CSR_PRODUCTS(KERNEL, type) ZQR_SPBLAS_CSR_SOLVES(KERNEL, type)
#define COMPLEX_KERNELS(type) \
    KERNELS(type) ZQR_SPBLAS_CSR_COMPLEX_PRODUCTS(KERNEL, type) ZQR_SPBLAS_CSR_COMPLEX_SOLVES(KERNEL, type)
template <class T> const Kernel kernels[] = {};
template <> const Kernel kernels<float>[] = {KERNELS(s)};
template <> const Kernel kernels<double>[] = {KERNELS(d)};
template <> const Kernel kernels<Cx<float>>[] = {COMPLEX_KERNELS(c)};
template <> const Kernel kernels<Cx<double>>[] = {COMPLEX_KERNELS(z)};

template <class Call, class T> Call* find(const char* task, Letters l)
{
    const uint64_t wanted = key(task, l);
    for (const Kernel& k : kernels<T>)
        if (k.key == wanted) return (Call*)k.call;
    return nullptr;
}

// ---- A matrix and what is to count of it, as those kernels see them

// What the entries of an operand are
enum Entries { numbers, blocks };

// The rows of A, of its transpose or of op(A), and what is still to be done with them: arrays of the handle if they
// serve a kernel, else new ones.
template <class T> struct Operand {
    OwnRows own;
    const sparse_format_data* data = nullptr;
    int base, rows, columns, kind;
    bool transposes, conjugates, lower, unit;
    // From the first row on: that is where kernels count positions from.
    const int* indices;
    const T* values;

    // serves(*this) tells whether the kernel can do with these rows. The prepared transpose is taken if it is wanted.
    template <class Serves>
    Operand(const sparse_handle& h, int operation, const Descriptor& d, Entries entries, Serves serves,
            bool wants_transpose = true)
        : base(h.index_base), unit(d.diagonal == SPARSE_UNIT)
    {
        const bool turns = operation != SPARSE_PLAIN, prepared = turns && h.transposed_data && wants_transpose;
        // False if others are to be tried. `turned` rows are those of the transpose, `applied` ones those of op(A).
        const auto use = [&](const sparse_format_data* a, bool turned, bool applied) {
            data = a;
            rows = turned ? h.cols : h.rows;
            columns = turned ? h.rows : h.cols;
            kind = d.kind;
            lower = (d.fill == SPARSE_LOWER) != turned;
            transposes = turns != turned;
            conjugates = is_complex<T> && operation == SPARSE_CONJUGATE_TRANSPOSED && !applied;
            if (data && entries == numbers && data->block_size > 1) take_blocks_apart();
            if (!data) return true;
            const int first = data->start[0] - base;
            indices = data->indices + first;
            values = (const T*)data->values + first * data->block_size * data->block_size;
            return serves(*this);
        };
        if (h.format != SPARSE_COO &&
            use(prepared ? h.transposed_data : &arrays(h), prepared || h.format == SPARSE_CSC, false))
            return;
        for (bool sorted : {false, true}) {
            own = arrange<T>(h, operation, sorted);
            if (use(own.get(), turns, true)) return;
        }
    }
    // False without memory for new arrays
    explicit operator bool() const { return data; }

    // Afterwards only blocks that count are left, so that their kind is no longer of interest.
    void take_blocks_apart()
    {
        const int size = data->block_size;
        const bool selects = kind >= SPARSE_BLOCK_TRIANGULAR;
        own = take_apart<T>(*data, rows, [=, kind = kind, lower = lower](int i, int j) {
            return !selects || i == j || (kind == SPARSE_BLOCK_TRIANGULAR && (j < i) == lower);
        });
        data = own.get();
        if (!data) return;
        rows *= size, columns *= size;
        if (selects) kind = SPARSE_GENERAL;
    }

    bool is_applied() const { return !transposes && !conjugates; }
    bool ascends() const { return sparse::ascends(*data, rows, base); }
    bool has_one_diagonal() const
    {
        if (ascends()) return true;  // by far the fastest way to find out
        for (int i = 0; i < rows; i++) {
            int count = 0;
            for (int p = data->start[i] - base; p < data->end[i] - base; p++) count += data->indices[p] == i + base;
            if (count > 1) return false;
        }
        return true;
    }

    Letters letters(bool by_rows) const
    {
        const char first = '0' + base, layout = by_rows ? 'c' : 'f', ones = unit ? 'u' : 'n',
                   op = transposes ? conjugates ? 'c' : 't' : conjugates ? 's' : 'n', triangle = lower ? 'l' : 'u';
        switch (kind) {
        case SPARSE_GENERAL: return {first, layout, op, 'g', '_', '_'};
        case SPARSE_HERMITIAN:
            // The adjoint is the matrix itself, the transpose its conjugate.
            if (is_complex<T>) return {first, layout, transposes != conjugates ? 't' : 'n', 'h', triangle, ones};
            [[fallthrough]];
        case SPARSE_SYMMETRIC: return {first, layout, conjugates ? 'c' : 'n', 's', triangle, ones};
        case SPARSE_DIAGONAL:
        case SPARSE_BLOCK_DIAGONAL: return {first, layout, conjugates && !unit ? 'c' : 'n', 'd', '_', ones};
        }
        return {first, layout, op, 't', triangle, ones};
    }
};

// What is wrong with a call, if anything
int misuse(int type, int operation, const sparse_handle* a, const Descriptor& d, const void* x, const void* y,
           int layout, int columns)
{
    if (!a || !x || !y) return SPARSE_NULL_POINTER;
    if (a->data_type != type || !is_operation(operation) || !is_descriptor(d.kind, d.fill, d.diagonal) ||
        (d.kind != SPARSE_GENERAL && a->rows != a->cols) || !is_layout(layout) || columns < 1)
        return SPARSE_INVALID_VALUE;
    if (a->format == SPARSE_COO) return SPARSE_SUCCESS;
    const bool of_blocks = d.kind >= SPARSE_BLOCK_TRIANGULAR && block_size(*a) > 1;
    return !a->format_data->values || (of_blocks && d.diagonal == SPARSE_UNIT) ? SPARSE_NOT_SUPPORTED : SPARSE_SUCCESS;
}

constexpr auto any_rows = [](const auto&) { return true; };

// ---- Operations

// y = alpha op(A) x + beta y for rows of blocks
template <class T>
int multiply_blocks(int operation, T alpha, const sparse_handle& h, const Descriptor& d, const T* x, T beta, T* y)
{
    const Operand<T> a(h, operation, d, blocks, [](const Operand<T>& a) { return a.is_applied(); });
    if (!a) return SPARSE_NO_MEMORY;
    using Multiply = void ZQR_SPBLAS_bsr_gemvout_par(T);
    Multiply* const multiply[] = {multiply_blocks_by_rows, multiply_blocks_by_columns};
    const int first = 1;
    multiply[a.base](&first, &a.rows, 0, &a.data->block_size, &alpha, a.values, a.indices, a.data->start, a.data->end,
                     x, &beta, y);
    return SPARSE_SUCCESS;
}

// The same for single entries in any order. Neighbours in one row are summed first.
template <class T, bool conjugates>
void multiply_entries(T alpha, const int* rows, const int* columns, const T* values, int count, const T* x, T* y)
{
    const Pack<T> factor = all(alpha);
    for (int p = 0; p < count;) {
        const int i = rows[p];
        Pack<T> sum = {};
        do sum += load1(x + columns[p]) * conjugate(load1(values + p), conjugates);
        while (++p < count && rows[p] == i);
        store1(y + i, load1(y + i) + sum * factor);
    }
}
template <class T> void multiply_entries(int operation, T alpha, const sparse_handle& h, const T* x, T beta, T* y)
{
    const sparse_coo_data& a = *h.coo_data;
    const int *rows = a.row_indx, *columns = a.col_indx;
    if (operation != SPARSE_PLAIN) std::swap(rows, columns);
    sweep<T>(operation == SPARSE_PLAIN ? h.rows : h.cols, 0,
             [=](auto at) { at.store(y, beta == 0 ? Pack<T>{} : at.load(y) * all(beta)); });
    const bool conjugates = is_complex<T> && operation == SPARSE_CONJUGATE_TRANSPOSED;
    (conjugates ? multiply_entries<T, true> : multiply_entries<T, false>)(
        alpha, rows, columns, (const T*)a.values, h.nnz, x - h.index_base, y - h.index_base);
}

template <class T>
int multiply_vector(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* x,
                    T beta, T* y)
{
    const Descriptor d = {kind, fill, diagonal};
    if (int status = misuse(type_of<T>, operation, h, d, x, y, SPARSE_ROW_MAJOR, 1)) return status;
    if (h->esb && kind == SPARSE_GENERAL && operation == SPARSE_PLAIN) {
        const sparse_esb_data& a = *h->esb;
        multiply_slices(a.slice_height, 0, a.slice_count, h->rows, a.slice_count, (const T*)a.values, a.col_indx,
                        a.slice_ptr, a.slice_ptr + 1, x, y, 0, alpha, beta);
        return SPARSE_SUCCESS;
    }
    if (h->format == SPARSE_COO && kind == SPARSE_GENERAL) {
        multiply_entries(operation, alpha, *h, x, beta, y);
        return SPARSE_SUCCESS;
    }
    if (block_size(*h) > 1) {
        if (kind == SPARSE_GENERAL) return multiply_blocks(operation, alpha, *h, d, x, beta, y);
        if (multiply_part(operation, alpha, *h, d, x, beta, y)) return SPARSE_SUCCESS;
    }
    const Operand<T> a(*h, operation, d, numbers, any_rows, kind != SPARSE_GENERAL || h->mv_list || h->dotmv_list);
    if (!a) return SPARSE_NO_MEMORY;
    const Letters l = a.letters(!a.base);
    const int first = 1;
    if (auto* run = find<MultiplyVector, T>("mvout_par", l))
        run(&first, &a.rows, &a.rows, &a.columns, &alpha, a.values, a.indices, a.data->start, a.data->end, x, y,
            &beta);
    else
        find<MultiplyVectorWhole, T>("mvout_seq", l)(&a.rows, &a.columns, &alpha, a.values, a.indices, a.data->start,
                                                     a.data->end, x, y, &beta);
    return SPARSE_SUCCESS;
}

template <class T>
int multiply_dot(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* x, T beta,
                 T* y, Real<T>* dot)
{
    if (!h || !dot) return SPARSE_NULL_POINTER;
    if (h->rows != h->cols) return SPARSE_INVALID_VALUE;
    const int status = multiply_vector(operation, alpha, h, kind, fill, diagonal, x, beta, y);
    if (!status) form_dot(h->rows * block_size(*h), x, y, dot);
    return status;
}

template <class T>
int multiply_matrix(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, int layout,
                    const T* b, int columns, int ldb, T beta, T* c, int ldc)
{
    const Descriptor d = {kind, fill, diagonal};
    if (int status = misuse(type_of<T>, operation, h, d, b, c, layout, columns)) return status;
    const bool by_rows = layout == SPARSE_ROW_MAJOR;
    // The transpose of a flat matrix has many short rows. Lines of complex numbers are as quickly added to, unless they
    // are few.
    const bool gains_by_transpose = h->cols <= h->rows / (by_rows && is_complex<T> ? 16 : 1);
    const Operand<T> a(*h, operation, d, numbers, any_rows, kind != SPARSE_GENERAL || gains_by_transpose);
    if (!a) return SPARSE_NO_MEMORY;
    const Letters l = a.letters(by_rows);
    // These share their work by rows, all others by columns.
    const int first = 1, last = by_rows && l.structure == 'g' && (l.op == 'n' || l.op == 's') ? a.rows : columns;
    if (auto* run = find<MultiplyMatrix, T>("mmout_par", l))
        run(&first, &last, &a.rows, &columns, &a.columns, &alpha, a.values, a.indices, a.data->start, a.data->end, b,
            &ldb, c, &ldc, &beta);
    else
        find<MultiplyMatrixWhole, T>("mmout_seq", l)(&a.rows, &columns, &a.columns, &alpha, a.values, a.indices,
                                                     a.data->start, a.data->end, b, &ldb, c, &ldc, &beta);
    return SPARSE_SUCCESS;
}

// X = alpha op(A)^-1 B for the blocks of one triangle or of the diagonal
template <class T>
int solve_blocks(int operation, T alpha, const sparse_handle& h, const Descriptor& d, int layout, const T* b,
                 int columns, int ldb, T* x, int ldx)
{
    const Operand<T> a(h, operation, d, blocks,
                       [](const Operand<T>& a) { return a.is_applied() && a.has_one_diagonal(); });
    if (!a) return SPARSE_NO_MEMORY;
    const sparse_format_data& rows = *a.data;
    const char uplo = d.kind == SPARSE_BLOCK_DIAGONAL ? 'D' : a.lower ? 'L' : 'U';
    const int n = a.rows * rows.block_size, by_rows = layout == SPARSE_ROW_MAJOR, ld = by_rows ? columns : n,
              lines = by_rows ? n : columns;
    const auto run = [&](const T* from, T* to) {
        const bool whole = d.kind == SPARSE_BLOCK_DIAGONAL && operation == SPARSE_PLAIN;
        if (whole && divide_prepared(alpha, h, layout, columns, from, to)) return 0;
        return solve_with_blocks(a.rows, columns, rows.block_size, rows.block_layout, alpha, (const T*)rows.values,
                                 rows.indices, rows.start, rows.end, from, to, layout, d.diagonal, a.base, uplo);
    };
    if (ldb == ld && ldx == ld) return run(b, x);
    const Work<T> packed(uint64_t(lines) * ld);
    if (!packed) return SPARSE_NO_MEMORY;
    for (int i = 0; i < lines; i++) std::copy_n(b + size_t(i) * ldb, ld, packed + size_t(i) * ld);
    const int status = run(packed, packed);
    for (int i = 0; i < lines && !status; i++) std::copy_n(packed + size_t(i) * ld, ld, x + size_t(i) * ldx);
    return status;
}

template <class T> __attribute__((noinline, cold)) void divide(T& x, T divisor) { x = fast_quotient(x, divisor); }

// x = alpha A^-1 b for one triangle of A. Rows that ascend are walked up to their diagonal, and what lies behind it is
// only looked at to see that they do; others are walked to their end.
template <bool lower, class T>
__attribute__((noinline))  // beside each other in one function, either of the two may take half as long again
void solve_stored_rows(const Operand<T>& a, T alpha, const T* b, T* x)
{
    const int *const starts = a.data->start, *const ends = a.data->end, n = a.rows, base = a.base,
              step = lower ? 1 : -1;
    const bool unit = a.unit;
    const int* const indices = a.data->indices - base;
    const T *const values = (const T*)a.data->values - base, *const solved = x - base;
    const auto before = [](int j, int i) ZQR_LAMBDA { return lower ? j < i : j > i; };
    for (int k = 0; k < n; k++) {
        const int i = lower ? k : n - 1 - k, index = i + base;
        const int last = lower ? ends[i] : starts[i] - 1;
        int p = lower ? starts[i] : ends[i] - 1, strays = 0;
        Pack<T> rest = load1(b + i) * all(alpha);
        T divisor = T(0);
        for (; before(p, last) && before(indices[p], index); p += step)
            rest -= load1(values + p) * load1(solved + indices[p]);
        if (before(p, last) && indices[p] == index) divisor = values[p], p += step;
        for (int q = lower ? p : last + 1, end = lower ? last : p + 1; q < end; q++)
            strays += !before(index, indices[q]);
        for (; strays && before(p, last); p += step)
            if (before(indices[p], index)) rest -= load1(values + p) * load1(solved + indices[p]);
            else if (indices[p] == index) divisor += values[p];
        if (unit) {
            store1(x + i, rest);
            continue;
        }
        // Other rows wait for this one: its reciprocal is there before them. That of a tiny divisor is infinite.
        const T reciprocal = fast_quotient(T(1), divisor);
        store1(x + i, rest * in_register(reciprocal));
        if (!std::isfinite(magnitude(reciprocal))) store1(x + i, rest), divide(x[i], divisor);
    }
}

// X = alpha op(A)^-1 B for the triangle or diagonal of rows that ascend: the kernels solve in place.
template <class T>
void solve_in_place(const Operand<T>& a, T alpha, int layout, const T* b, int columns, int ldb, T* x, int ldx)
{
    const bool by_rows = layout == SPARSE_ROW_MAJOR;
    Letters l = a.letters(by_rows);
    // Only the kernels for diagonal matrices scale, and there are none for a diagonal of ones.
    const bool diagonal_only = l.structure == 'd', scales = diagonal_only && !l.unit();
    const Pack<T> factor = all(scales ? T(1) : alpha);
    for (int i = 0; i < (by_rows ? a.rows : columns); i++)
        sweep<T>(by_rows ? columns : a.rows, 0, [from = b + i * ldb, to = x + i * ldx, factor](auto at) {
            at.store(to, at.load(from) * factor);
        });
    if (diagonal_only && !scales) return;
    // By rows the columns of A count from 0, by columns from 1; the shift makes them do so.
    const int first = 1, shift = by_rows ? a.base : 1 - a.base;
    l.base = by_rows ? '0' : '1';
    find<SolveMatrix, T>("smout_par", l)(&first, &columns, &a.rows, &columns, &alpha, a.values, a.indices,
                                         a.data->start, a.data->end, x, &ldx, &shift);
}

// The same for one triangle and one vector
template <class T> void solve_in_place(const Operand<T>& a, T alpha, const T* b, T* x)
{
    sweep<T>(a.rows, 0, [=, factor = all(alpha)](auto at) { at.store(x, at.load(b) * factor); });
    find<SolveVectorWhole, T>("svout_seq", a.letters(!a.base))(&a.rows, &alpha, a.values, a.indices, a.data->start,
                                                               a.data->end, x);
}

template <class T>
int solve_matrix(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, int layout,
                 const T* b, int columns, int ldb, T* x, int ldx)
{
    const Descriptor d = {kind, fill, diagonal};
    if (int status = misuse(type_of<T>, operation, h, d, b, x, layout, columns)) return status;
    if (kind < SPARSE_TRIANGULAR) return SPARSE_NOT_SUPPORTED;
    // Column by column is worth it for triangles of blocks, whose rows would have to be expanded.
    const bool has_columns = layout == SPARSE_COLUMN_MAJOR || (ldb == 1 && ldx == 1),
               expands = h->format == SPARSE_BSR && kind == SPARSE_TRIANGULAR;
    if (has_columns && (columns == 1 || expands) && solve_prepared(operation, alpha, *h, d, b, x)) {
        for (int k = 1; k < columns; k++) solve_prepared(operation, alpha, *h, d, b + k * ldb, x + k * ldx);
        return SPARSE_SUCCESS;
    }
    if (kind >= SPARSE_BLOCK_TRIANGULAR && block_size(*h) > 1)
        return solve_blocks(operation, alpha, *h, d, layout, b, columns, ldb, x, ldx);
    const bool is_vector = has_columns && columns == 1 && kind != SPARSE_DIAGONAL && kind != SPARSE_BLOCK_DIAGONAL;
    const Operand<T> a(*h, operation, d, numbers,
                       [=](const Operand<T>& a) { return (is_vector && a.is_applied()) || a.ascends(); });
    if (!a) return SPARSE_NO_MEMORY;
    if (!is_vector) solve_in_place(a, alpha, layout, b, columns, ldb, x, ldx);
    else if (!a.is_applied()) solve_in_place(a, alpha, b, x);
    else if (a.lower) solve_stored_rows<true>(a, alpha, b, x);
    else solve_stored_rows<false>(a, alpha, b, x);
    return SPARSE_SUCCESS;
}

template <class T>
int solve_vector(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* b, T* x)
{
    return solve_matrix(operation, alpha, h, kind, fill, diagonal, SPARSE_ROW_MAJOR, b, 1, 1, x, 1);
}

// From alpha x, a symmetric Gauss-Seidel step for A x = b; then y = A x, unless it is null. A is its own transpose.
template <class T>
int relax(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* b, T* x, T* y)
{
    const Descriptor d = {kind, fill, diagonal};
    if (int status = misuse(type_of<T>, operation, h, d, b, x, SPARSE_ROW_MAJOR, 1)) return status;
    const bool conjugates = is_complex<T> && operation == SPARSE_CONJUGATE_TRANSPOSED;
    if (kind != SPARSE_SYMMETRIC || diagonal != SPARSE_NON_UNIT || conjugates) return SPARSE_NOT_SUPPORTED;
    if (alpha == 0) std::fill_n(x, h->rows * block_size(*h), T(0));  // whatever was there
    if (sweep_prepared(alpha, *h, fill, b, x, y)) return SPARSE_SUCCESS;
    // The kernels take the position of the first row for the base, and the last entry on the diagonal for all.
    const Operand<T> a(*h, SPARSE_PLAIN, d, numbers, [](const Operand<T>& a) {
        return a.data->start[0] == a.base && a.has_one_diagonal();
    });
    if (!a) return SPARSE_NO_MEMORY;
    const int triangle = a.lower ? SPARSE_LOWER : SPARSE_UPPER;
    return y ? sweep_rows_multiply(a.rows, a.values, a.data->start, a.data->end, a.indices, alpha, b, x, y, 0, triangle)
             : sweep_rows(a.rows, a.values, a.data->start, a.data->end, a.indices, alpha, b, x, 0, triangle);
}
template <class T>
int relax_only(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* b, T* x)
{
    return relax<T>(operation, alpha, h, kind, fill, diagonal, b, x, nullptr);
}
template <class T>
int relax_multiply(int operation, T alpha, const sparse_handle* h, int kind, int fill, int diagonal, const T* b, T* x,
                   T* y)
{
    return y ? relax<T>(operation, alpha, h, kind, fill, diagonal, b, x, y) : SPARSE_NULL_POINTER;
}

} // namespace

#define OPERATIONS(l, T)                                   \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mv, multiply_vector<T>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_dotmv, multiply_dot<T>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_mm, multiply_matrix<T>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_trsv, solve_vector<T>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_trsm, solve_matrix<T>)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_symgs, relax_only<T>)   \
    ZQR_EXPORT_AS(zqr_sparse_##l##_symgs_mv, relax_multiply<T>)
ZQR_SDCZ(OPERATIONS)

} // namespace zqr::sparse
