// Handles are created over the caller's arrays, hand them back, are copied and destroyed.
#include "sparse/handle/handle.h"
#include <algorithm>
#include <cstring>

namespace zqr::sparse {
namespace {

// A handle with an empty record of its format, or null
template <class Data>
sparse_handle* new_handle(int type, int format, int base, int rows, int cols, Data* sparse_handle::*data)
{
    // The pointer to member decides which record the handle gets, and Data follows from it, so COO
    // and the compressed formats share this function.
    auto* h = new_record<sparse_handle>();
    if (!h) return nullptr;
    if (!(h->*data = new_record<Data>())) {
        // Without its record the handle is of no use, and the caller sees one null for both
        // failures.
        zqr_serv_free(h);
        return nullptr;
    }
    h->data_type = type;
    h->format = format;
    h->index_base = base;
    h->memory_hint = SPARSE_OWN_ARRAYS;
    h->rows = rows;
    h->cols = cols;
    // Stands for a count that isn't known; create_coo and copy put in theirs afterwards.
    h->nnz = -1;
    h->field_19 = 1;
    return h;
}

// The handle points to the caller's arrays without copying them, so they have to outlive it.
int create_coo(sparse_handle** out, int type, int base, int rows, int cols, int nnz, int* row, int* col, void* values)
{
    // Unlike CSR, COO must come with values.
    if (!out || !row || !col || !values) return SPARSE_NULL_POINTER;
    if ((base != 0 && base != 1) || rows < 1 || cols < 1 || nnz < 1) return SPARSE_INVALID_VALUE;
    sparse_handle* h = new_handle(type, SPARSE_COO, base, rows, cols, &sparse_handle::coo_data);
    if (!h) return SPARSE_NO_MEMORY;
    h->nnz = nnz;
    *h->coo_data = {0, rows, row, col, values};
    *out = h;
    return SPARSE_SUCCESS;
}

// `arrays` has bit n for each field n, counted from 1, that holds one.
void release_part(void* part, uint64_t arrays)
{
    // Reads the record as a row of pointer-sized places: bit 2 stands for the second of them, at
    // index 1. A null part is skipped, as there is nothing to read. The limit fits the highest
    // field used below, 49.
    for (int field = 1; part && field < 50; field++)
        if (arrays >> field & 1) zqr_serv_free(((void**)part)[field - 1]);
    zqr_serv_free(part);
}

// Sets bits `first` to `last`, both included: bits(2, 3) is 16 - 4 = 12, binary 1100.
constexpr uint64_t bits(int first, int last) { return (2ull << last) - (1ull << first); }

// The body of `copy`; the caller owns all that it made, also when it fails.
bool copy_arrays(const sparse_handle& from, sparse_handle& to)
{
    // Gives a copy, or null if there is no array or no memory; callers that allow a missing array
    // have to tell the two apart. The product starts with sizeof, so it is computed as size_t and
    // not as int.
    const auto copied = [](const auto* array, auto... counts) {
        using T = std::remove_const_t<std::remove_pointer_t<decltype(array)>>;
        auto room = array ? allocate<T>(counts...) : nullptr;
        if (room) memcpy(room.get(), array, (sizeof(T) * ... * counts));
        return room.release();
    };
    const int size = value_size[from.data_type];
    if (from.format == SPARSE_COO) {
        const sparse_coo_data& data = *from.coo_data;
        const int nnz = from.nnz;
        *to.coo_data = {0, from.rows, copied(data.row_indx, nnz), copied(data.col_indx, nnz),
                        copied((const char*)data.values, nnz, size)};
        // False even if one copy alone is missing. The others hang on `to`, and destroying it
        // frees them.
        return to.coo_data->row_indx && to.coo_data->col_indx && to.coo_data->values;
    }
    const sparse_format_data& data = *from.format_data;
    const int n = lines(from);
    // Rows with an array of ends need not be stored in order.
    const int entries = std::max(*std::max_element(data.end, data.end + n) - from.index_base, 0);
    // This first takes over the source's pointers. The four below must all be replaced before
    // anything returns, or destroying a failed copy would free arrays of the source.
    auto& copy = *to.format_data = data;
    copy.transposed = 0;
    // three_array adds one for the closing position: 4 rows have 5 positions in one array, but 4
    // starts if the ends are apart.
    copy.start = copied(data.start, n + data.three_array);
    // Keeps the rule that `end` lies inside `start` when three_array is set.
    copy.end = data.three_array ? copy.start + 1 : copied(data.end, n);
    // Copies up to the furthest end, gaps included, so that the copied positions hold without
    // change.
    copy.indices = copied(data.indices, entries);
    // Counted in bytes: 10 blocks of size 2 with 8-byte values take 10 * 2 * 2 * 8 = 320.
    copy.values = copied((const char*)data.values, entries, data.block_size, data.block_size, size);
    // Null values are an error only if the source has some; a CSR pattern has none.
    return copy.start && copy.end && copy.indices && (copy.values || !data.values);
}

// Entry points of one type
template <class T>
int create_coo_of(sparse_handle** out, int base, int rows, int cols, int nnz, int* row, int* col, T* values)
{
    return create_coo(out, type_of<T>, base, rows, cols, nnz, row, col, values);
}
template <class T, int format>
int create_of(sparse_handle** out, int base, int rows, int cols, int* start, int* end, int* indices, T* values)
{
    // Formats without blocks pass layout 0 and block size 1, so that sizes computed with
    // block_size hold for them too.
    return create(out, type_of<T>, format, base, rows, cols, 0, 1, start, end, indices, values);
}
template <class T>
int create_bsr_of(sparse_handle** out, int base, int layout, int rows, int cols, int block_size, int* start, int* end,
                  int* indices, T* values)
{
    return create(out, type_of<T>, SPARSE_BSR, base, rows, cols, layout, block_size, start, end, indices, values);
}

int export_arrays(int format, const sparse_handle* h, int* base, int* rows, int* cols, int** start, int** end,
                  int** indices, void** values)
{
    // What is checked is the places to write to; the values stored there may be null for a
    // pattern.
    if (!h || !base || !rows || !cols || !start || !end || !indices || !values) return SPARSE_NULL_POINTER;
    // Must come before format_data is read, as COO handles fill another record.
    if (h->format != format) return SPARSE_INVALID_VALUE;
    const sparse_format_data& data = *h->format_data;
    *base = h->index_base;
    *rows = h->rows;
    *cols = h->cols;
    *start = data.start;
    *end = data.end;
    *indices = data.indices;
    *values = data.values;
    return SPARSE_SUCCESS;
}
int export_csr(const sparse_handle* h, int* base, int* rows, int* cols, int** start, int** end, int** indices,
               void** values)
{
    return export_arrays(SPARSE_CSR, h, base, rows, cols, start, end, indices, values);
}
int export_bsr(const sparse_handle* h, int* base, int* layout, int* rows, int* cols, int* block_size, int** start,
               int** end, int** indices, void** values)
{
    // Checked first, so that nothing has been written when this fails.
    if (!layout || !block_size) return SPARSE_NULL_POINTER;
    const int status = export_arrays(SPARSE_BSR, h, base, rows, cols, start, end, indices, values);
    if (status) return status;
    *layout = h->format_data->block_layout ? SPARSE_COLUMN_MAJOR : SPARSE_ROW_MAJOR;
    *block_size = h->format_data->block_size;
    return SPARSE_SUCCESS;
}

int destroy_known(sparse_handle* h)
{
    if (!h) return SPARSE_NULL_POINTER;
    // The conversion to unsigned turns a negative type into a large number, so one comparison
    // covers both ends.
    return unsigned(h->data_type) > 3 ? SPARSE_INTERNAL_ERROR : destroy(h);
}

// The type of the record picks the overload of release(). Two of them also take whether the arrays
// are owned; the one for ESB takes nothing more and frees its arrays in any case.
template <class Data, class... Owns> int release_record(Data* data, Owns... owns)
{
    if (!data) return SPARSE_NULL_POINTER;
    release(data, owns...);
    return SPARSE_SUCCESS;
}

} // namespace

// Doesn't take over the arrays. A caller that wants the handle to free them sets owns_arrays after
// success; until then they remain the caller's, also on failure.
int create(sparse_handle** out, int type, int format, int base, int rows, int cols, int layout, int block_size,
           int* start, int* end, int* indices, void* values)
{
    // A CSR matrix may be no more than a pattern.
    if (!out || !start || !end || !indices || (!values && format != SPARSE_CSR)) return SPARSE_NULL_POINTER;
    if ((base != 0 && base != 1) || rows < 1 || cols < 1 || block_size < 1) return SPARSE_INVALID_VALUE;
    // Blocks go by rows with base 0 and by columns with base 1; the other two pairs are refused.
    if (format == SPARSE_BSR && layout == (base ? SPARSE_ROW_MAJOR : SPARSE_COLUMN_MAJOR)) return SPARSE_NOT_SUPPORTED;
    sparse_handle* h = new_handle(type, format, base, rows, cols, &sparse_handle::format_data);
    if (!h) return SPARSE_NO_MEMORY;
    // The layout matters for BSR alone; other formats record 0 whatever is passed.
    const int by_columns = format == SPARSE_BSR && layout != SPARSE_ROW_MAJOR;
    *h->format_data = {0, rows, base, block_size, by_columns, start, end, indices, values, end == start + 1};
    *out = h;
    return SPARSE_SUCCESS;
}

void release(sparse_format_data* data, bool owns_arrays)
{
    if (data && owns_arrays) {
        for (void* array : {(void*)data->start, (void*)data->indices, data->values}) zqr_serv_free(array);
        // With one array of positions, `end` is start + 1 and no allocation of its own, so freeing
        // it would be an error.
        if (!data->three_array) zqr_serv_free(data->end);
    }
    // The record itself belongs to the handle even if the arrays are the caller's.
    zqr_serv_free(data);
}

void release(sparse_coo_data* data, bool owns_arrays)
{
    if (data && owns_arrays)
        for (void* array : {(void*)data->row_indx, (void*)data->col_indx, data->values}) zqr_serv_free(array);
    zqr_serv_free(data);
}

void release(sparse_esb_data* data)
{
    if (data)
        for (void* array : {(void*)data->slice_ptr, (void*)data->col_indx, data->values}) zqr_serv_free(array);
    zqr_serv_free(data);
}

void release(sparse_optimized_data<void>* data)
{
    if (!data) return;
    // The masks number the fields of records from 1, so they have to follow whenever a field of
    // these records is added, removed or moved.
    constexpr uint64_t in_part = bits(2, 3) | bits(7, 7) | bits(9, 10);
    constexpr uint64_t in_sliced_data =
        bits(7, 8) | bits(16, 17) | bits(19, 19) | bits(22, 28) | bits(31, 39) | bits(48, 49);
    // The parts have to go before `data`, through which they are reached.
    release_part(data->part_1, in_part);
    release_part(data->part_2, in_part);
    release_part(data->factors, bits(1, 2));
    release_part(data->solves, in_sliced_data);
    release_part(data->steps, in_sliced_data);
    for (void* array : {data->order, data->diagonals, data->array_8, data->array_9, data->array_10})
        zqr_serv_free(array);
    zqr_serv_free(data);
}

int destroy(sparse_handle* h)
{
    if (!h) return SPARSE_NULL_POINTER;
    // `format` tells which record the handle was made with. owns_arrays protects the caller's
    // arrays, while the record goes in either case.
    if (h->format == SPARSE_COO) release(h->coo_data, h->owns_arrays);
    else release(h->format_data, h->owns_arrays);
    // Unlike the main arrays, these are freed whatever owns_arrays says.
    for (auto* data : {h->transposed_data, h->sorted_data, h->extra_data}) release(data, true);
    release(h->esb);
    zqr_serv_free(h->buffer);
    release(h->prepared);
    release(h->prepared_transpose);
    for (sparse_hint *hint = h->hints, *next; hint; hint = next) {
        // Read before the hint is freed, as its memory can't be used afterwards.
        next = hint->next;
        zqr_serv_free(hint);
    }
    zqr_serv_free(h);
    return SPARSE_SUCCESS;
}

int copy(const sparse_handle* h, int kind, int fill, int diag, sparse_handle** out)
{
    if (!h || !out) return SPARSE_NULL_POINTER;
    // The three values are only checked; the copy doesn't depend on them.
    if (!is_descriptor(kind, fill, diag)) return SPARSE_INVALID_VALUE;
    if (unsigned(h->data_type) > 3 || unsigned(h->format) > SPARSE_BSR) return SPARSE_INTERNAL_ERROR;
    if (!h->format_data) return SPARSE_NULL_POINTER;
    // The two pointers to members differ in type and couldn't be the branches of one conditional;
    // the handles made from them can.
    const auto made = [=](auto data) {
        return new_handle(h->data_type, h->format, h->index_base, h->rows, h->cols, data);
    };
    sparse_handle* to = h->format == SPARSE_COO ? made(&sparse_handle::coo_data) : made(&sparse_handle::format_data);
    if (!to) return SPARSE_NO_MEMORY;
    to->memory_hint = h->memory_hint;
    // Set before the copying, so that destroy() frees the arrays made so far if memory runs out.
    to->owns_arrays = 1;
    to->nnz = h->nnz;
    if (!copy_arrays(*h, *to)) {
        destroy(to);
        return SPARSE_NO_MEMORY;
    }
    *out = to;
    // The copy has the main arrays alone: hints and the data prepared for operations stay with
    // `h`.
    return SPARSE_SUCCESS;
}

#define HANDLES(l, T)                                                              \
    ZQR_EXPORT_AS(zqr_sparse_##l##_create_coo_i4_r7v, create_coo_of<T>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_create_csr_i4_r7v, create_of<T, SPARSE_CSR>)    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_create_csc_i4_r7v, create_of<T, SPARSE_CSC>)    \
    ZQR_EXPORT_AS(zqr_sparse_##l##_create_bsr_i4_r7v, create_bsr_of<T>)            \
    ZQR_EXPORT_AS(zqr_sparse_##l##_export_csr_i4_r7v, export_csr)                  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_export_bsr_i4_r7v, export_bsr)                  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_destroy_i4_r7v, destroy)                     \
    ZQR_EXPORT_AS(zqr_sparse_##l##_do_copy_i4_r7v, copy)
ZQR_SDCZ(HANDLES)
ZQR_EXPORT_AS(zqr_sparse_destroy_i4_r7v, destroy_known)
ZQR_EXPORT_AS(zqr_sparse_copy_i4_r7v, copy)
ZQR_EXPORT_AS(zqr_sparse_destroy_bsr_matrix_i4_r7v, release_record<sparse_format_data, int>)
ZQR_EXPORT_AS(zqr_sparse_destroy_coo_matrix_i4_r7v, release_record<sparse_coo_data, int>)
ZQR_EXPORT_AS(zqr_sparse_destroy_esb_matrix_i4_r7v, release_record<sparse_esb_data>)

} // namespace zqr::sparse
