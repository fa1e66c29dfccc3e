// Matrices of square blocks times a vector, for some rows of blocks. Blocks of order 2 and 3 are summed in registers
// and multiplied by alpha at the end; others add each product, alpha included, to y where it is.
#include "sparse/bsr_mv/block.h"
#include "zqr/sparse.h"

namespace zqr::sparse {
namespace {

// Computes y = beta y + alpha A x for the block rows first to end - 1, or adds the products with a
// stored triangle, its transpose or its adjoint to y. The exported templates pack their arguments
// into a Call and pick a loop by form, layout and order; the loop visits the blocks of a row
// through each_block, and has() drops those outside the triangle. Forms that write y_j from row i
// reach rows outside the range and leave beta aside. Parts that run at once therefore need a y
// each, which add_parts then sums together with beta y.
template <class T> struct Call {
    int first, end, size, base;
    T beta, alpha;
    T* y;
    const T *x, *values;
    const int *starts, *columns;
    int kind, fill;

    bool lower() const { return fill == SPARSE_LOWER; }
    bool diagonal_only() const { return kind == SPARSE_BLOCK_DIAGONAL; }
    // Whether block (i, j) is in the triangle or on the diagonal
    bool has(int i, int j) const { return i == j || (!diagonal_only() && (j < i) == lower()); }
    // Hands f the column counted from 0 and the first number of each block in row i. With base 1,
    // starts[i] = 5 and n = 2, the first block is k = 4 and begins at values + 16. A row without
    // blocks makes no call.
    template <class F> ZQR_INLINE void each_block(int i, int n, F f) const
    {
        for (int k = starts[i] - base; k < starts[i + 1] - base; k++) f(columns[k] - base, values + k * n * n);
    }
};

// What a stored block does
enum class Form {
    general,     // y_i += A_ij x_j
    triangular,  // the same, with one triangle of the blocks on the diagonal
    symmetric,   // y_j += A_ij^T x_i as well
    blocks,      // as general, for whole blocks of a triangle or of the diagonal
    transposed   // y_j += A_ij^T x_i alone, for these blocks
};

// A nonzero `order` fixes n at compile time, 0 takes it from the call. Products go straight to y,
// so y_i must be cleared or scaled before the first block of row i is read.
template <Form form, bool by_rows, int order, class T> void add_large(const Call<T>& a)
{
    const int n = order ? order : a.size;
    // In the symmetric and transposed forms, row i of a lower triangle adds to y_j for j <= i, so
    // y_i gets its first product in row i and can be cleared there. With an upper triangle,
    // earlier rows have already added to y_i and clearing would lose their share, so y has to come
    // in prepared.
    const bool clears = form == Form::symmetric || form == Form::transposed
                            ? a.lower() || (form == Form::transposed && a.diagonal_only())
                            : a.beta == 0;
    const auto by_alpha = [alpha = all(a.alpha)](Pack<T> x) ZQR_LAMBDA { return x * alpha; };
    for (int i = a.first; i < a.end; i++) {
        T* const y = a.y + i * n;
        const T* const x = a.x + i * n;
        if (clears)
            for (int r = 0; r < n; r++) y[r] = T(0);
        else if (form != Form::symmetric && form != Form::transposed)
            for (int r = 0; r < n; r++) y[r] = y[r] * a.beta;
        a.each_block(i, n, [&](int j, const T* values) ZQR_LAMBDA {
            const Block<by_rows, T> block = {values, n};
            if (form != Form::general && !a.has(i, j)) return;
            if (form == Form::transposed) return add_block<!by_rows>(n, values, x, a.y + j * n, by_alpha);
            if (i != j || form == Form::general || form == Form::blocks) {
                add_block<by_rows>(n, values, a.x + j * n, y, by_alpha);
                // The stored block also stands for its mirror image A_ji: x is x_i here, and
                // nothing is conjugated.
                if (form == Form::symmetric) add_block<!by_rows>(n, values, x, a.y + j * n, by_alpha);
                return;
            }
            // Diagonal blocks of the triangular and symmetric forms come here. For n = 3 and l =
            // 1, a lower triangle adds column 1 to y[1] and y[2], an upper one to y[0] and y[1].
            for (int l = 0; l < n; l++) {
                const T t = x[l] * a.alpha;
                if (form == Form::triangular)
                    for (int r = a.lower() ? l : 0; r < (a.lower() ? n : l + 1); r++) y[r] += block(r, l) * t;
                else {
                    // Each number off the diagonal serves twice: in a lower triangle with l = 1,
                    // block(1, 0) goes to y[1] with x[0] and to y[0] with x[1]. The diagonal stays
                    // out of this loop, or it would count double.
                    for (int c = a.lower() ? 0 : l + 1; c < (a.lower() ? l : n); c++) {
                        y[l] += a.alpha * block(l, c) * x[c];
                        y[c] += block(l, c) * t;
                    }
                    y[l] += block(l, l) * a.alpha * x[l];
                }
            }
        });
    }
}

// Products for row i wait in `sum` until all its blocks are through and meet y once; those for y_j
// are added at once, as j changes with the block. The symmetric and transposed forms add to what y
// holds on entry.
template <Form form, bool by_rows, int n, class T> void add_small(const Call<T>& a)
{
    // Where beta applies and is 0, y is only written, so NaN or unset numbers in it don't reach
    // the result.
    const bool keeps = !(a.beta == 0);
    for (int i = a.first; i < a.end; i++) {
        const T* const x = a.x + i * n;
        T sum[n] = {};
        a.each_block(i, n, [&](int j, const T* values) ZQR_LAMBDA {
            const Block<by_rows, T> block = {values, n};
            if (form != Form::general && !a.has(i, j)) return;
            // f(k) x_k from one column to another
            const auto row = [](const T* x, int from, int to, auto f) ZQR_LAMBDA {
                // The first term starts the sum, so from <= to must hold.
                T s = f(from) * x[from];
                for (int k = from + 1; k <= to; k++) s += f(k) * x[k];
                return s;
            };
            const bool half = i == j && (form == Form::triangular || form == Form::symmetric);
            if (form != Form::transposed)
                for (int r = 0; r < n; r++) {
                    // A cut row stops or starts at the diagonal: for n = 3 and r = 1, columns 0 to
                    // 1 of a lower triangle and 1 to 2 of an upper one.
                    const bool cut = half && form == Form::triangular;
                    // The other triangle of a symmetric block is not read.
                    sum[r] += row(
                        a.x + j * n, cut && !a.lower() ? r : 0, cut && a.lower() ? r : n - 1, [&](int c) ZQR_LAMBDA {
                            return half && form == Form::symmetric && (c < r) != a.lower() ? block(c, r) : block(r, c);
                        });
                }
            // A symmetric diagonal block has had both halves in the loop above; its transpose
            // would count it twice.
            if (form == Form::transposed || (form == Form::symmetric && !half))
                for (int c = 0; c < n; c++)
                    a.y[j * n + c] += a.alpha * row(x, 0, n - 1, [&](int r) ZQR_LAMBDA { return block(r, c); });
        });
        if (form == Form::transposed) continue;
        for (int r = 0; r < n; r++) {
            T& y = a.y[i * n + r];
            const T product = a.alpha * sum[r];
            // Other rows may have added mirrored products to y_i by now, and beta would scale
            // those too, so the symmetric form only adds.
            y = form == Form::symmetric ? product + y : keeps ? a.beta * y + product : product;
        }
    }
}

// A kind that doesn't fit the form returns with y untouched: `triangular` wants SPARSE_TRIANGULAR,
// `blocks` and `transposed` want one of the two block kinds. Orders without a case, such as 1 or
// 7, run with n read from the call.
template <Form form, bool by_rows, class T> void multiply(const Call<T>& a)
{
    const bool known = form == Form::triangular ? a.kind == SPARSE_TRIANGULAR
                                                : a.kind == SPARSE_BLOCK_TRIANGULAR || a.kind == SPARSE_BLOCK_DIAGONAL;
    if (form != Form::general && form != Form::symmetric && !known) return;
    switch (a.size) {
    case 2: return add_small<form, by_rows, 2>(a);
    case 3: return add_small<form, by_rows, 3>(a);
    }
    if constexpr (form == Form::general) {
        switch (a.size) {
        case 4: return add_large<form, by_rows, 4>(a);
        case 5: return add_large<form, by_rows, 5>(a);
        case 6: return add_large<form, by_rows, 6>(a);
        case 8: return add_large<form, by_rows, 8>(a);
        }
    }
    add_large<form, by_rows, 0>(a);
}

// Real blocks by columns: whole rows are summed before alpha and beta come in. Up to order 6 each product joins the sum
// at once, in larger blocks each block has a sum of its own first.
template <int order, class T> void sum_columns(const Call<T>& a)
{
    const int n = order ? order : a.size;
    // Order 1 goes the way of the large blocks. The two ways round differently, so moving these
    // limits can change the last digits.
    const bool at_once = n >= 2 && n <= 6;
    const Pack<T> alpha = all(a.alpha), beta = all(a.beta);
    // One pack of rows is carried through all blocks of row i before y is loaded and stored, once
    // per pack. A row without blocks still gets beta.
    for (int i = a.first; i < a.end; i++)
        sweep<T>(n, 0, [&](auto at) ZQR_LAMBDA {
            Pack<T> sum = {};
            a.each_block(i, n, [&](int j, const T* block) ZQR_LAMBDA {
                Pack<T> part = at_once ? sum : Pack<T>{};
                for (int c = 0; c < n; c++) part += at.load(block + c * n) * all(a.x[j * n + c]);
                sum = at_once ? part : sum + part;
            });
            T* const y = a.y + i * n;
            at.store(y, at.load(y) * beta + sum * alpha);
        });
}

// y_j += alpha A_ij^H x_i. Products are formed in double precision, also of single numbers.
template <bool by_rows, class T> void multiply_adjoint(const Call<T>& a)
{
    using Wide = Cx<double>;
    const auto wide = [](T v) { return Wide{v.re, v.im}; };
    const auto narrow = [](Wide v) { return T{Real<T>(v.re), Real<T>(v.im)}; };
    const int n = a.size;
    const bool small = n == 2 || n == 3;
    if (a.kind != SPARSE_BLOCK_TRIANGULAR && !a.diagonal_only()) return;
    for (int i = a.first; i < a.end; i++) {
        const T* const x = a.x + i * n;
        if (!small && (a.lower() || a.diagonal_only()))
            for (int r = 0; r < n; r++) a.y[i * n + r] = T(0);
        a.each_block(i, n, [&](int j, const T* values) {
            if (!a.has(i, j)) return;
            const Block<by_rows, T> block = {values, n};
            for (int c = 0; c < n; c++) {
                T& y = a.y[j * n + c];
                // Orders 2 and 3 keep the whole sum in double and round it to T before alpha comes
                // in. Others multiply x by alpha first and round y after each product, so merging
                // the two would change results.
                Wide sum = conj(wide(block(0, c))) * wide(x[0]);
                for (int r = 0; r < n; r++) {
                    if (!small) y = narrow(wide(y) + conj(wide(block(r, c))) * (wide(x[r]) * wide(a.alpha)));
                    else if (r > 0) sum += conj(wide(block(r, c))) * wide(x[r]);
                }
                if (small) y += a.alpha * narrow(sum);
            }
        });
    }
}

// ---- As callers pass them

#define ARGUMENTS(T)                                                                                                   \
    int first, int end, int size, int base, T beta, T alpha, T *y, const T *x, const T *values, const int *starts,     \
        const int *columns
// Fills Call by position. beta and alpha, x and values, starts and columns are pairs of one type,
// so a swap here or among the members of Call would still compile.
#define CALL first, end, size, base, beta, alpha, y, x, values, starts, columns

template <class T, bool by_rows> void general(ARGUMENTS(T))
{
    const Call<T> a = {CALL, 0, 0};
    if constexpr (by_rows || is_complex<T>) return multiply<Form::general, by_rows>(a);
    else {
        switch (size) {
        case 2: return sum_columns<2>(a);
        case 3: return sum_columns<3>(a);
        case 4: return sum_columns<4>(a);
        case 5: return sum_columns<5>(a);
        case 6: return sum_columns<6>(a);
        case 8: return sum_columns<8>(a);
        }
        sum_columns<0>(a);
    }
}
template <class T, bool by_rows, Form form> void partial(ARGUMENTS(T), int kind, int fill)
{
    multiply<form, by_rows>(Call<T>{CALL, form == Form::symmetric ? 0 : kind, fill});
}
// Of real numbers nobody asks for the adjoint.
template <class T, bool by_rows> void adjoint(ARGUMENTS(T), int kind, int fill)
{
    const Call<T> a = {CALL, kind, fill};
    if constexpr (is_complex<T>) multiply_adjoint<by_rows>(a);
}

// The sum of products that were split, and beta y
template <class T> void add_parts(int, int count, int first, int end, const T* const* parts, T* y, T beta)
{
    const Pack<T> by = all(beta);
    // Parts and y share their row numbers: with first = 100 and end = 200, numbers 100 to 199 of
    // each part go to the same places in y.
    y += first;
    sweep<T>(end - first, 0, [&](auto at) {
        // At least one part is needed, as parts[0] is read whatever count says. With beta 0, y is
        // not read.
        Pack<T> sum = at.load(parts[0] + first);
        if (!(beta == 0)) sum = at.load(y) * by + sum;
        for (int p = 1; p < count; p++) sum += at.load(parts[p] + first);
        at.store(y, sum);
    });
}

// Rows without blocks, counted from 1, of matrices with this order of blocks: y is double whatever the name says.
template <int order>
void scale_empty_rows(const int* first, const int* end, const int* size, const void*, const void*, const void*,
                      const int* starts, const void*, const void*, const double* beta, double* y)
{
    // Only the instance of the matrix's own order acts.
    if (*size != order) return;
    // starts are only compared with each other, so their base doesn't matter. For order 3 and i =
    // 2, equal starts[1] and starts[2] scale y[3] to y[5].
    for (int i = *first; i < *end; i++)
        for (int r = 0; starts[i - 1] == starts[i] && r < order; r++) y[(i - 1) * order + r] *= *beta;
}

} // namespace

// The digit `layout` must agree with by_rows: 0 goes with blocks by rows, 1 with blocks by
// columns.
#define PRODUCTS_OF(l, T, layout, by_rows)                                                                             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##ng_n_mv_ker_i4_r7v, general<T, by_rows>)                               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##nt_n_mv_ker_i4_r7v, partial<T, by_rows, Form::triangular>)             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##nsym_n_mv_ker_i4_r7v, partial<T, by_rows, Form::symmetric>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##nblt_n_mv_ker_i4_r7v, partial<T, by_rows, Form::blocks>)               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##tblt_n_mv_ker_i4_r7v, partial<T, by_rows, Form::transposed>)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsr##layout##cblt_n_mv_ker_i4_r7v, adjoint<T, by_rows>)
#define EMPTY_ROWS(l, order) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_dbsrng__c__gemvout_lb##order##_i4_r7v, scale_empty_rows<order>)
#define PRODUCTS(l, T)                                                                                                 \
    PRODUCTS_OF(l, T, 0, true) PRODUCTS_OF(l, T, 1, false)                                                             \
    ZQR_EXPORT_AS(zqr_sparse_##l##_gather_sym_part_i4_r7v, add_parts<T>)                                               \
    EMPTY_ROWS(l, 3) EMPTY_ROWS(l, 4) EMPTY_ROWS(l, 5) EMPTY_ROWS(l, 6) EMPTY_ROWS(l, 7) EMPTY_ROWS(l, 8)              \
    EMPTY_ROWS(l, 10) EMPTY_ROWS(l, 14) EMPTY_ROWS(l, 18)
ZQR_SDCZ(PRODUCTS)

} // namespace zqr::sparse
