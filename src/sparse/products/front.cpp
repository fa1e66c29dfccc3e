// Products of matrices behind handles: what is asked for is checked here and computed by the library's siblings.
#include "sparse/handle/handle.h"
#include "sparse/services.h"
#include <initializer_list>

namespace zqr::sparse {
namespace {

// An array of functions indexed by the type of the values. The type of its elements is that of the
// variant for d, so the others must have the same signature, with values passed untyped.
#define TABLE(name) static constexpr decltype(&zqr_sparse_d_##name) name[] = ZQR_BY_TYPE(zqr_sparse_, _##name);
TABLE(csr__g_n_spmm_i4) TABLE(bsr__g_n_spmm_i4) TABLE(csr__g_n_syrk_i4) TABLE(csr__g_n_syrk_2s_i4)
TABLE(csr_ng_n_spmmd_i4) TABLE(bsr_ng_n_spmmd_i4)

// Rows and columns of op(A)
int rows(const sparse_handle& a, int operation) { return operation == SPARSE_PLAIN ? a.rows : a.cols; }
// For a matrix of 3 rows and 5 columns this is 5 with SPARSE_PLAIN and 3 with any other operation.
int columns(const sparse_handle& a, int operation) { return operation == SPARSE_PLAIN ? a.cols : a.rows; }

// What is wrong with an operation on matrices of this type, if anything
int misuse(int type, int operation, std::initializer_list<const sparse_handle*> matrices)
{
    if (!is_operation(operation)) return SPARSE_INVALID_VALUE;
    // As unsigned, a negative type becomes a large number and fails as well. The function tables
    // are indexed by type, so this has to come before their use.
    if (unsigned(type) > 3) return SPARSE_INTERNAL_ERROR;
    // The handles are read without a test for null, which callers must have done before.
    for (const sparse_handle* h : matrices) {
        if (h->data_type != type) return SPARSE_INVALID_VALUE;
        // A CSR matrix without values is a mere pattern and has nothing to multiply. Missing
        // format_data passes here and is left to the callers' own checks.
        if (h->format == SPARSE_CSR && h->format_data && !h->format_data->values) return SPARSE_NOT_SUPPORTED;
    }
    return SPARSE_SUCCESS;
}

// Why op(A) B does not exist, if so
int mismatch(int operation, const sparse_handle& a, const sparse_handle& b)
{
    if (a.format != b.format || (a.format != SPARSE_CSR && a.format != SPARSE_BSR)) return SPARSE_NOT_SUPPORTED;
    if (!a.format_data || !b.format_data) return SPARSE_INTERNAL_ERROR;
    // Rows and columns of BSR matrices count blocks, so the comparison below makes sense only for
    // blocks of equal size.
    if (a.format_data->block_size != b.format_data->block_size) return SPARSE_NOT_SUPPORTED;
    // If A has 3 rows and 5 columns, B needs 5 rows for the plain product and 3 for a transposed
    // one.
    return columns(a, operation) == b.rows ? SPARSE_SUCCESS : SPARSE_INVALID_VALUE;
}

// As kernels take them, those for single entries too
AnyBlockRows stored(const sparse_format_data* a)
{
    // Only pointers are passed on, so the matrix must outlive the result.
    return {a->one_based, a->block_layout, a->values, a->indices, a->start, a->end};
}

// A new handle over the arrays that multiply(values, indices, start) makes
template <class Multiply>
int wrap(sparse_handle** out, int type, int format, int rows, int cols, int block_size, Multiply multiply)
{
    // The placeholder gives create some addresses to work with; they are replaced below before the
    // handle leaves this function.
    void* values = nullptr;
    int *indices = nullptr, *start = nullptr, placeholder;
    sparse_handle* h;
    // The records come first: once there are results, nothing can fail any more.
    if (int status = create(&h, type, format, 0, rows, cols, SPARSE_ROW_MAJOR, block_size, &placeholder,
                            &placeholder + 1, &placeholder, &placeholder))
        return status;
    // On failure multiply must not leave arrays behind, since these pointers are simply dropped
    // here.
    if (int status = multiply(&values, &indices, &start)) {
        destroy(h);
        return status;
    }
    sparse_format_data& data = *h->format_data;
    data.start = start;
    // The rows follow each other without gaps, so the end of row i is the start of row i + 1, and
    // one array of offsets serves as both.
    data.end = start + 1;
    data.indices = indices;
    data.values = values;
    // Set only when the real arrays are in place, as from now on they go with the handle. The
    // caller's pointer is likewise written on success alone.
    h->owns_arrays = 1;
    *out = h;
    return SPARSE_SUCCESS;
}

int spmm(int type, int operation, const sparse_handle* a, const sparse_handle* b, sparse_handle** out)
{
    // The null checks have to come first, because misuse and mismatch read the handles.
    if (!a || !b || !out) return SPARSE_NULL_POINTER;
    if (int status = misuse(type, operation, {a, b})) return status;
    if (int status = mismatch(operation, *a, *b)) return status;
    const int size = a->format_data->block_size;
    // The result has the format and block size of the operands, the rows of op(A) and the columns
    // of B.
    return wrap(out, type, a->format, rows(*a, operation), b->cols, size,
                [=](void** values, int** indices, int** start) {
                    if (a->format == SPARSE_CSR)
                        return csr__g_n_spmm_i4[type](operation, a->rows, a->cols, b->cols, stored(a->format_data),
                                                      stored(b->format_data), 0, values, indices, start);
                    return bsr__g_n_spmm_i4[type](operation, a->rows, a->cols, b->cols, size, stored(a->format_data),
                                                  stored(b->format_data), 0, values, indices, start);
                });
}

int spmmd(int type, int operation, const sparse_handle* a, const sparse_handle* b, int layout, void* c, int ldc)
{
    if (!a || !b || !c) return SPARSE_NULL_POINTER;
    if (!is_layout(layout) || ldc < 0) return SPARSE_INVALID_VALUE;
    if (int status = misuse(type, operation, {a, b})) return status;
    if (int status = mismatch(operation, *a, *b)) return status;
    const int size = a->format_data->block_size;
    // Owns the rearranged A, if there is one, until the function returns. The view p below points
    // into it, so it must not go out of scope before the kernel is done.
    OwnRows applied;
    // The dense kernels are not told the operation, so op(A) is formed beforehand. A null result
    // means missing memory only in here; for a plain product it stays null by design.
    if (operation != SPARSE_PLAIN) {
        applied = with_type(type, [=](auto zero) { return arrange<decltype(zero)>(*a, operation, false); });
        if (!applied) return SPARSE_NO_MEMORY;
    }
    const AnyBlockRows p = stored(applied ? applied.get() : a->format_data);
    // Counted on op(A), to agree with the rows that p describes.
    const int m = rows(*a, operation);
    if (a->format == SPARSE_CSR) return csr_ng_n_spmmd_i4[type](m, p, b->cols, stored(b->format_data), c, layout, ldc);
    return bsr_ng_n_spmmd_i4[type](m, p.base, size, p.layout, p.values, p.columns, p.starts, p.ends, b->cols,
                                   stored(b->format_data), c, layout, ldc);
}

int syrk(int type, int operation, const sparse_handle* a, sparse_handle** out)
{
    if (!a || !out) return SPARSE_NULL_POINTER;
    if (int status = misuse(type, operation, {a})) return status;
    if (a->format != SPARSE_CSR) return SPARSE_NOT_SUPPORTED;
    if (!a->format_data) return SPARSE_INTERNAL_ERROR;
    // The result is square with the order of op(A)'s rows: a matrix of 3 rows and 5 columns gives
    // order 3 when plain and order 5 when transposed.
    const int n = rows(*a, operation);
    // Capturing by reference is enough, because wrap calls this before it returns and does not
    // keep it.
    return wrap(out, type, SPARSE_CSR, n, n, 1, [&](void** values, int** indices, int** start) {
        return csr__g_n_syrk_i4[type](operation, a->rows, a->cols, stored(a->format_data), 0, values, indices, start);
    });
}

int syrk_2s(int type, int operation, const sparse_handle* a, const sparse_handle* b, int, int fill, int,
            sparse_handle** out)
{
    if (!a || !b || !out) return SPARSE_NULL_POINTER;
    if (int status = misuse(type, operation, {a, b})) return status;
    if (a->format != SPARSE_CSR || b->format != SPARSE_CSR) return SPARSE_NOT_SUPPORTED;
    if (!a->format_data || !b->format_data) return SPARSE_INTERNAL_ERROR;
    // B stands between op(A) and its transpose, so it must be square and fit the columns of op(A).
    // With A of 3 rows and 5 columns and a plain operation, B has order 5 and the result order 3.
    if (b->rows != b->cols || columns(*a, operation) != b->rows) return SPARSE_INVALID_VALUE;
    const int n = rows(*a, operation);
    return wrap(out, type, SPARSE_CSR, n, n, 1, [&](void** values, int** indices, int** start) {
        // Any fill other than SPARSE_LOWER is passed on as the same flag; the two unnamed
        // arguments of syrk_2s have no effect.
        return csr__g_n_syrk_2s_i4[type](operation, a->rows, a->cols, stored(a->format_data), fill != SPARSE_LOWER,
                                         b->format_data, 0, values, indices, start);
    });
}

// Entry points for one type of values, and for that of A
template <class T, auto product, class... Arguments> int of_type(int operation, Arguments... arguments)
{
    // The type comes from the entry point, and misuse then rejects handles that hold another one.
    return product(type_of<T>, operation, arguments...);
}
template <auto product, class... Arguments>
int of_any_type(int operation, const sparse_handle* a, Arguments... arguments)
{
    // A null A must not be read for its type. The 0 is a mere filler, since the product reports
    // the null pointer before it looks at the type.
    return product(a ? a->data_type : 0, operation, a, arguments...);
}

using In = const sparse_handle*;
using Out = sparse_handle**;

} // namespace

// The argument types are spelled out because an exported function needs a fixed signature, from
// which nothing can be deduced. The dense product has entry points by type only, as its result has
// no handle.
#define PRODUCTS(l, T)                                                                       \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_spmm_i4_r7v, of_type<T, spmm, In, In, Out>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_spmmd_i4_r7v, of_type<T, spmmd, In, In, int, void*, int>) \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_syrk_i4_r7v, of_type<T, syrk, In, Out>)                \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_syrk_2s_i4_r7v, of_type<T, syrk_2s, In, In, int, int, int, Out>)
ZQR_SDCZ(PRODUCTS)
ZQR_EXPORT_AS(zqr_sparse_spmm_i4_r7v, of_any_type<spmm, In, Out>)
ZQR_EXPORT_AS(zqr_sparse_syrk_i4_r7v, of_any_type<syrk, Out>)
ZQR_EXPORT_AS(zqr_sparse_syrk_2s_i4_r7v, of_any_type<syrk_2s, In, int, int, int, Out>)

} // namespace zqr::sparse
