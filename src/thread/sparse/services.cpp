// What the sparse matrix handles leave to others: conversions of their arrays, and the preparations for products.
#include "sparse/arrange.h"
#include "sparse/services.h"
#include "thread/route.h"
#include <algorithm>
#include <utility>

namespace zqr {
namespace {

extern "C" {
// The conversions take scalars by address and report through their last argument, so callers pass
// a local `info` and read it afterwards.
#define CONVERSIONS(l, T)                                                                                              \
    void zqr_spblas_r7v_zqr_##l##csrcsc(const int*, const int*, T*, int*, int*, const T*, const int*, const int*,      \
                                        int*);                                                                         \
    void zqr_spblas_r7v_zqr_##l##csrcoo(const int*, const int*, T*, int*, int*, const int*, T*, int*, int*, int*);
ZQR_SDCZ(CONVERSIONS)
}

// Exchanges compressed columns for rows through `convert`, then conjugates the result in place if
// asked. `order` also locates the last element of `to_start`.
template <class T, auto convert>
int columns_to_rows(const int* job, const int* order, T* to_values, int* to_indices, int* to_start, const T* values,
                    const int* indices, const int* start, int conjugated)
{
    int info;
    convert(job, order, to_values, to_indices, to_start, values, indices, start, &info);
    // Values are touched only if job[5] is nonzero. The number of entries is a difference of two
    // starts, so the index base cancels out: starts from 1 to 8 mean 7 entries.
    if (is_complex<T> && conjugated && job[5])
        for (int p = 0; p < to_start[*order] - to_start[0]; p++) to_values[p] = conj(to_values[p]);
    return info;
}

// Builds three new arrays and hands them to the caller, who owns them from then on, even if the
// returned info is not 0. If an allocation fails, the outputs stay as they were and what was
// allocated is freed on return.
template <class T, auto convert> int coordinates_to_rows(sparse_handle* h, int** start, int** indices, T** values)
{
    const sparse_coo_data& data = *h->coo_data;
    // The sum is formed in 64 bits, since rows + 1 could overflow an int.
    auto to_start = sparse::allocate<int>(h->rows + int64_t(1)), to_indices = sparse::allocate<int>(h->nnz);
    auto to_values = sparse::allocate<T>(h->nnz);
    if (!to_start || !to_indices || !to_values) return SPARSE_NO_MEMORY;
    const int job[] = {1, h->index_base, h->index_base, 0, 0, 3};
    int info;
    convert(job, &h->rows, to_values.get(), to_indices.get(), to_start.get(), &h->nnz, (T*)data.values, data.row_indx,
            data.col_indx, &info);
    *start = to_start.release();
    *indices = to_indices.release();
    *values = to_values.release();
    return info;
}

// Passes its arguments on in the same order and turns every nonzero info into SPARSE_NO_MEMORY, so
// callers can't tell one failure from another.
template <auto convert>
int rows_to_blocks(const int* job, const int* rows, const int* block_size, const int* stride, void* values,
                   int* indices, int* start, void* blocks, int* block_indices, int* block_start)
{
    int info;
    convert(job, rows, block_size, stride, values, indices, start, blocks, block_indices, block_start, &info);
    return info ? SPARSE_NO_MEMORY : SPARSE_SUCCESS;
}

// Not by itself: the caller goes through CSR.
int resize_blocks(sparse_handle*, int, int, int, sparse_handle**) { return -1; }

// Works in two steps through a temporary CSR handle. The operation belongs to the first step only;
// the way back to blocks is plain, or it would be applied twice.
int transpose_blocks(sparse_handle* h, int block_size, int layout, int operation, sparse_handle** out)
{
    sparse_handle* rows;
    int status = zqr_sparse_convert_csr_i4_r7v(h, operation, &rows);
    if (status) return status;
    status = zqr_sparse_convert_bsr_i4_r7v(rows, block_size, layout, SPARSE_PLAIN, out);
    // Reached whether or not the second conversion succeeded, so the temporary handle is released
    // either way.
    zqr_sparse_destroy_i4_r7v(rows);
    return status;
}

// Slices keep registers full where rows are short. Rows that are shorter than others of their slice repeat a column
// with the value 0.
template <class T> void slice_rows(sparse_handle& h)
{
    constexpr int height = 8;
    const sparse_format_data& data = sparse::arrays(h);
    // Rounds up: 20 rows give 19 / 8 + 1 = 3 slices, and 24 rows give 3 as well.
    const int slices = (h.rows - 1) / height + 1, base = h.index_base;
    // Rows past the end, which fill up the last slice, count as empty, and so does a row whose end
    // lies before its start.
    const auto length = [&](int i) { return i < h.rows ? std::max(data.end[i] - data.start[i], 0) : 0; };
    auto starts = sparse::allocate<int>(slices + int64_t(1));
    if (!starts) return;
    int64_t total = 0, entries = 0;
    // Each slice takes 8 times its longest row, and starts[s] is where it begins in the arrays to
    // come.
    for (int s = 0; s < slices; s++) {
        int longest = 0;
        for (int i = s * height; i < (s + 1) * height; i++) {
            longest = std::max(longest, length(i));
            entries += length(i);
        }
        starts[s] = total;
        total += longest * int64_t(height);
    }
    starts[slices] = total;
    // Padding may add a quarter. Seven rows of 4 entries and one of 3 take 32 places for 31
    // entries, below the limit of 38. One row of 8 among seven of 1 takes 64 for 15, so nothing is
    // built.
    if (total > entries + entries / 4) return;  // would cost more than it gains
    auto columns = sparse::allocate<int>(total);
    auto values = sparse::allocate<T>(total);
    auto record = sparse::allocate<sparse_esb_data>(1);
    // A failure here is no error: `esb` stays unset, and prepare_products reports success all the
    // same.
    if (!columns || !values || !record) return;
    for (int i = 0; i < slices * height; i++) {
        // The check of the length also keeps rows past the end from reading `start` out of bounds.
        const int first = length(i) ? data.start[i] - base : 0;
        int column = 0, k = 0;
        // Entries of one row lie 8 apart, so that a slice holds the first entries of all its rows,
        // then the second ones. Row 10 is in slice 1 at position 2 and uses starts[1] + 2,
        // starts[1] + 10 and so on.
        for (int to = starts[i / height] + i % height; to < starts[i / height + 1]; to += height, k++) {
            const bool stored = k < length(i);
            // `column` keeps its last value once the row has ended, so padding names a column the
            // row already uses, or column 0 for an empty row. Stored columns count from 0 whatever
            // the base of the handle.
            if (stored) column = data.indices[first + k] - base;
            columns[to] = column;
            values[to] = stored ? ((const T*)data.values)[first + k] : T(0);
        }
    }
    // Ownership moves to the record and then to the handle, only after everything is filled in.
    record[0] = {height, slices, starts.release(), columns.release(), values.release()};
    h.esb = record.release();
}

// Whether products gain by the rows of the transpose. They lose where the lengths of rows keep changing, which the
// processor can't foresee, unless those of the matrix itself do so twice as often; and mostly where rows are long.
template <class T> bool gains_by_transpose(const sparse_handle& h)
{
    constexpr bool gains_most = is_complex<T> && sizeof(T) == 8;
    // Counts the neighbouring rows that differ in length: lengths 3, 3, 5, 5, 2 make 2 changes.
    const auto changes = [](const sparse_format_data& a, int rows) {
        int64_t count = 0;
        for (int i = 1; i < rows; i++) count += a.end[i] - a.start[i] != a.end[i - 1] - a.start[i - 1];
        return count;
    };
    const sparse_format_data& transpose = *h.transposed_data;
    // The transpose has a line for each column of the matrix, hence h.cols. With 10 changes there
    // and 4 in the matrix itself, `more` is 2 * 10 - 4 = 16.
    const int64_t more = 2 * changes(transpose, h.cols) - changes(sparse::arrays(h), h.rows),
                  entries = transpose.start[h.cols] - transpose.start[0];
    if (entries < h.cols) return false;  // most of them are empty
    if (gains_most) return more * 16 <= entries;
    // From 64 entries per line on, the sign turns and the matrix itself must be clearly the less
    // regular one. For 100 columns, 3200 entries allow `more` up to 100, but 6400 entries demand
    // -200 or less.
    return more * 32 <= (entries < int64_t(64) * h.cols ? entries : -entries);
}

// Prepares for general matrices only. Transposed products get a decision in the hint, plain ones
// get slices in the handle. Both are optional, so the status is always success.
int prepare_products(sparse_handle* h, sparse_hint* hint, sparse_optimize_workspace*)
{
    if (hint->kind != SPARSE_GENERAL) return SPARSE_SUCCESS;
    sparse::with_type(h->data_type, [=](auto zero) {
        using T = decltype(zero);
        // gains_by_transpose reads `transposed_data` without a check, so the test for null has to
        // come first.
        if (hint->operation != SPARSE_PLAIN)
            hint->link_on_success = h->transposed_data && gains_by_transpose<T>(*h);
        // Not for numbers that fill a register alone
        else if constexpr (sizeof(T) < 16)
            if (sparse::has_own_values(*h) && !h->esb) slice_rows<T>(*h);
    });
    return SPARSE_SUCCESS;
}

int nothing_to_prepare(sparse_handle*, sparse_hint*, sparse_optimize_workspace*) { return SPARSE_SUCCESS; }

} // namespace

// The caller's arrays stay in the handle: the next optimize looks at them again.
ZQR_EXPORT int zqr_sparse_copy_sparse_matrix_i4(sparse_handle* h)
{
    using namespace sparse;
    // Lines that don't ascend are arranged into new data, which does the copying too. Ascending
    // ones only need the plain copy below.
    if (!ascends(*h->format_data, lines(*h), h->index_base)) {
        const int operation = h->format == SPARSE_CSC ? SPARSE_TRANSPOSED : SPARSE_PLAIN;
        h->sorted_data = with_type(
            h->data_type, [=](auto zero) { return arrange<decltype(zero)>(*h, operation, true).release(); });
        return h->sorted_data ? SPARSE_SUCCESS : SPARSE_NO_MEMORY;
    }
    sparse_handle* copy;
    const int status = zqr_sparse_copy_i4_r7v(h, SPARSE_GENERAL, 0, 0, &copy);
    if (status) return status;
    // The arrays are taken out of the copy before it is destroyed. Otherwise they would go with
    // it, and `sorted_data` would point to freed memory.
    h->sorted_data = std::exchange(copy->format_data, nullptr);
    return zqr_sparse_destroy_i4_r7v(copy);
}

// The block conversion goes through the routed name, while the other two bind their kernels
// directly. The last two exports don't depend on T, so one function serves all four types.
#define SERVICES(l, T)                                                                                                 \
    ZQR_ROUTE(zqr_spblas_zqr_##l##csrbsr, zqr_spblas_r7v_zqr_##l##csrbsr)                                              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_csc_to_csr_omp_i4, columns_to_rows<T, zqr_spblas_r7v_zqr_##l##csrcsc>)      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_coo_to_csr_i4, coordinates_to_rows<T, zqr_spblas_r7v_zqr_##l##csrcoo>)      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_csrbsr_i4, rows_to_blocks<zqr_spblas_zqr_##l##csrbsr>)                              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_bsrbsr_i4, resize_blocks)                                                           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_bsr_transpose_i4, transpose_blocks)
ZQR_SDCZ(SERVICES)

ZQR_EXPORT_AS(zqr_sparse_optimize_csr_mv_i4, prepare_products)
ZQR_EXPORT_AS(zqr_sparse_optimize_bsr_mv_i4, nothing_to_prepare)
ZQR_EXPORT_AS(zqr_sparse_optimize_csr_dotmv_i4, prepare_products)
ZQR_EXPORT_AS(zqr_sparse_optimize_csr_mm_i4, nothing_to_prepare)
ZQR_EXPORT_AS(zqr_sparse_optimize_bsr_mm_i4, nothing_to_prepare)

} // namespace zqr
