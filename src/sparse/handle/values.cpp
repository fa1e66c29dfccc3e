// Single values of a handle's matrix: changed, or reported one after the other.
#include "sparse/handle/handle.h"
#include <algorithm>
#include <utility>

namespace zqr::sparse {
namespace {

// The first entry in this row and column, counted from 0, or null. Columns of CSC take the place of rows.
template <class T> T* find(const sparse_handle& h, int line, int other)
{
    const sparse_format_data& data = *h.format_data;
    const int base = h.index_base, size = data.block_size, i = line / size;
    if (i >= lines(h)) return nullptr;
    for (int p = data.start[i] - base; p < data.end[i] - base; p++) {
        if (data.indices[p] - base != other / size) continue;
        const int r = line % size, c = other % size;
        return (T*)data.values + p * size * size + (data.block_layout ? c * size + r : r * size + c);
    }
    return nullptr;
}

template <class T> int set_value(sparse_handle* h, int row, int column, T value)
{
    if (!h) return SPARSE_NULL_POINTER;
    if (row < 0 || column < 0) return SPARSE_INVALID_VALUE;
    if (!h->format_data || (h->format != SPARSE_COO && !h->format_data->values)) return SPARSE_INTERNAL_ERROR;
    const int base = h->index_base, i = row - base, j = column - base;
    T* place = nullptr;
    if (h->format == SPARSE_COO) {
        const sparse_coo_data& data = *h->coo_data;
        for (int k = 0; k < h->nnz && !place; k++)
            if (data.row_indx[k] == row && data.col_indx[k] == column) place = (T*)data.values + k;
    } else if (i >= 0 && j >= 0) {
        const bool by_columns = h->format == SPARSE_CSC;
        place = find<T>(*h, by_columns ? j : i, by_columns ? i : j);
    }
    if (!place) return SPARSE_INVALID_VALUE;
    *place = value;
    forget_preparations(h);
    return SPARSE_SUCCESS;
}

// ---- Walks over all places of the matrix as if it were dense

enum Event { event_begin, event_row_begin, event_value, event_zero, event_row_end, event_end };
template <class T> using Callback = int(void* context, int event, int index, int row, int column, T value);

// What a callback learns besides the entries: how the end of a row and of the walk are told.
struct Ends { int row_column, row, column; };

// entry(i, j) is the stored value at that place or null, asked for in the order of the walk. Events carry the number of
// values so far; with `first` only values do, and it is their position from there.
template <class T, class Entry>
int walk(void* context, Callback<T>* call, int rows, int width, Ends ends, Entry entry, const T* first = nullptr)
{
    int count = 0;
    const auto report = [=](int event, int index, int i, int j, T value = T(0)) {
        call(context, event, index, i, j, value);
    };
    report(event_begin, 0, 0, 0);
    for (int i = 0; i < rows; i++) {
        report(event_row_begin, count, i, 0);
        for (int j = 0; j < width; j++) {
            const T* value = entry(i, j);
            if (!value) report(event_zero, count, i, j);
            else report(event_value, first ? int(value - first) : count++, i, j, *value);
        }
        report(event_row_end, count, i, ends.row_column);
    }
    if (rows) report(event_end, count, ends.row, ends.column);
    else report(event_end, 0, 0, 0);
    return SPARSE_SUCCESS;
}

template <class T> int walk_coo(const sparse_handle* h, void* context, Callback<T>* call)
{
    const sparse_coo_data& data = *h->coo_data;
    const int base = h->index_base;
    int k = 0;
    return walk<T>(context, call, h->rows, h->cols, {h->cols, h->rows, h->cols}, [&](int i, int j) -> const T* {
        if (k >= h->nnz || data.row_indx[k] - base != i || data.col_indx[k] - base != j) return nullptr;
        return (const T*)data.values + k++;
    });
}

// CSR matrices have blocks of a single value. Only the first rows are shown.
template <class T> int walk_rows(const sparse_handle* h, void* context, Callback<T>* call)
{
    constexpr int last_row = 71;
    const sparse_format_data& data = *h->format_data;
    const int base = h->index_base, size = data.block_size, rows = std::min(h->rows, last_row / size + 1);
    int width = h->cols;
    for (int i = 0; i < h->rows; i++)
        for (int p = data.start[i] - base; p < data.end[i] - base; p++)
            width = std::max(width, data.indices[p] - base + 1);
    int p = 0;
    const T one = T(1);  // what entries of a pattern count as
    const auto entry = [&](int i, int j) -> const T* {
        const int r = i % size, c = j % size;
        if (j == 0) p = data.start[i / size] - base;
        if (p >= data.end[i / size] - base || data.indices[p] - base != j / size) return nullptr;
        const int at = p * size * size + (data.block_layout ? c * size + r : r * size + c);
        if (c == size - 1) p++;
        return data.values ? (const T*)data.values + at : &one;
    };
    return walk<T>(context, call, rows * size, width * size, {width, rows, width}, entry);
}

template <class T> int walk_columns(const sparse_handle* h, void* context, Callback<T>* call)
{
    const auto entry = [=](int i, int j) -> const T* { return find<T>(*h, j, i); };
    return walk<T>(context, call, h->rows, h->cols, {h->cols, h->rows, h->cols}, entry,
                   (const T*)h->format_data->values);
}

template <class T> int walk_esb(const sparse_handle* h, void* context, Callback<T>* call)
{
    const sparse_esb_data& data = *h->esb_format_data;
    const int height = data.slice_height;
    const int width = h->nnz > 0 ? *std::max_element(data.col_indx, data.col_indx + h->nnz) + 1 : 0;
    int p = 0;
    return walk<T>(context, call, data.slice_count ? h->rows : 0, width, {width, 0, 0}, [&](int i, int j) -> const T* {
        if (j == 0) p = data.slice_ptr[i / height] + i % height;
        if (p >= data.slice_ptr[i / height + 1] || data.col_indx[p] != j) return nullptr;
        p += height;
        return (const T*)data.values + p - height;
    });
}

template <class T> int walk_any(const sparse_handle* h, void* context, Callback<T>* call)
{
    switch (h->format) {
    case SPARSE_COO: return walk_coo(h, context, call);
    case SPARSE_CSR: case SPARSE_BSR: return walk_rows(h, context, call);
    case SPARSE_CSC: return walk_columns(h, context, call);
    }
    return SPARSE_NOT_SUPPORTED;
}

// The callbacks that would print say nothing, so that there is nothing to walk for.
template <class T> int print_nothing(void*, int, int, int, int, T) { return 0; }
int print(const sparse_handle* h) { return unsigned(h->format) > SPARSE_BSR ? SPARSE_NOT_SUPPORTED : SPARSE_SUCCESS; }

} // namespace

#define VALUES(l, T)                                                                      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_set_value_i4_r7v, set_value<T>)                        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_values_i4_r7v, walk_any<T>)               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_coo_values_i4_r7v, walk_coo<T>)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_csr_values_i4_r7v, walk_rows<T>)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_bsr_values_i4_r7v, walk_rows<T>)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_csc_values_i4_r7v, walk_columns<T>)       \
    ZQR_EXPORT_AS(zqr_sparse_##l##_iterate_over_esb_values_i4_r7v, walk_esb<T>)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_print_matrix_i4_r7v, print)                         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_print_callback_i4_r7v, print_nothing<T>)               \
    ZQR_EXPORT_AS(zqr_sparse_##l##_print_indexes_callback_i4_r7v, print_nothing<T>)
ZQR_SDCZ(VALUES)

} // namespace zqr::sparse
