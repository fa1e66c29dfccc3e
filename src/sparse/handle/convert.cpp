// The matrix of a handle in another form, itself or transposed. All roads lead through CSR arrays, for which sibling
// libraries have conversions, and may give the handle arrays of its own. Operations only read handles: what they need
// is made by sparse/arrange.h.
#include "sparse/handle/handle.h"
#include "sparse/services.h"
#include <algorithm>
#include <climits>
#include <utility>

namespace zqr::sparse {
namespace {

// CSR arrays with one array of positions. They are freed unless a handle has them.
struct CsrArrays {
    // The shape of the CSR arrays at this moment, not of the handle: expanding blocks and
    // transposing change it along with the arrays.
    int rows, cols, base;
    int *start = nullptr, *indices = nullptr;
    void* values = nullptr;
    // True while the arrays belong to someone else, or after release() has given them away. In
    // both cases the destructor must leave them.
    bool borrowed = false;

    explicit CsrArrays(const sparse_handle& h) : rows(h.rows), cols(h.cols), base(h.index_base) {}
    CsrArrays(const CsrArrays&) = delete;
    // Frees on early returns too, which is why the functions that fill these arrays can fail
    // halfway without cleaning up.
    ~CsrArrays()
    {
        if (!borrowed)
            for (void* array : {(void*)start, (void*)indices, values}) zqr_serv_free(array);
    }
    // Takes `start` but not `end`, so the handle must have one array of positions first; callers
    // go through to_three_arrays before this.
    void borrow(const sparse_format_data& data)
    {
        start = data.start;
        indices = data.indices;
        values = data.values;
        borrowed = true;
    }
    // The arrays stay. Whoever has them now is to free them, unless they were borrowed.
    bool release() { return !std::exchange(borrowed, true); }
    // Copies the pointers out without a change of owner. Exports call it once before the work, to
    // hand out nulls, and again when it has succeeded.
    void show(int** to_start, int** to_indices, void** to_values) const
    {
        *to_start = start;
        *to_indices = indices;
        *to_values = values;
    }
};

// Conversions work on square matrices: gives positions of `rows` rows some more, empty ones. That is the same array if
// there are enough.
int extend_rows(int rows, int new_rows, int fill, int* start, int** out, int always_copy)
{
    *out = start;
    // The caller has to compare *out with `start` to know whether there is a new array to free.
    if (!always_copy && new_rows <= rows) return SPARSE_SUCCESS;
    // With always_copy, new_rows may be the smaller number; the copy then still has all old rows.
    const int all = std::max(rows, new_rows);
    *out = allocate<int>(all + int64_t(1)).release();
    if (!*out) return SPARSE_NO_MEMORY;
    // Rows + 1 positions are copied, then `fill` is repeated. Going from 2 rows to 4 with {0, 3,
    // 5} and fill 5 gives {0, 3, 5, 5, 5}: rows 2 and 3 start and end at 5, so they are empty.
    std::copy_n(start, rows + 1, *out);
    std::fill(*out + rows + 1, *out + all + 1, fill);
    return SPARSE_SUCCESS;
}

// The same, released at the end of its block
struct SquareStart {
    // `start` equals `given` if there were enough rows. It is written while `status` is being
    // initialized, so `status` has to be checked before `start` is used.
    int *given, *start;
    int status;
    // The end of the last row, given[rows], is the fill that makes the added rows empty.
    SquareStart(int rows, int cols, int* given)
        : given(given), status(extend_rows(rows, cols, given[rows], given, &start, 0))
    {
    }
    ~SquareStart()
    {
        // An unextended `start` is the caller's own array and must survive this object.
        if (start != given) zqr_serv_free(start);
    }
};

// Reads the CSR arrays of A as the CSC arrays of its transpose and converts those to CSR. On
// success, pointers and shape are replaced; on failure, they and the input stay as they were. Null
// values mean a bare pattern, and the result is one too.
int transpose(int type, int* cols, int* rows, void** values, int** start, int** indices, int base, int keep_input,
              int conjugated)
{
    static constexpr decltype(&zqr_sparse_d_convert_csc_to_csr_omp_i4) columns_to_rows[] =
        ZQR_BY_TYPE(zqr_sparse_, _convert_csc_to_csr_omp_i4);
    // The conversion takes a single order, so the matrix is treated as square with the larger
    // dimension. The count is a difference of positions and so doesn't depend on the base.
    const int order = std::max(*rows, *cols), nnz = (*start)[*rows] - (*start)[0];
    // Room for order + 1 positions, even if the result has fewer rows. A 5 x 2 matrix gives six
    // positions, of which the 2 x 5 result uses the first three. The sum is taken in 64 bits so
    // that it can't overflow.
    auto to_start = allocate<int>(order + int64_t(1)), to_indices = allocate<int>(nnz);
    auto to_values = *values ? allocate(nnz, value_size[type]) : nullptr;
    // Pads the rows if there are more columns: a 2 x 5 matrix gets three empty rows.
    const SquareStart square(*rows, *cols, *start);
    if (!to_start || !to_indices || (*values && !to_values) || square.status) return SPARSE_NO_MEMORY;
    // The rows of A are the columns of what we want.
    const int job[] = {1, base, base, 0, 0, *values != nullptr};
    const int status = columns_to_rows[type](job, &order, to_values.get(), to_indices.get(), to_start.get(), *values,
                                             *indices, square.start, conjugated);
    // Nothing has been handed over yet, so the new arrays are freed on return and the caller keeps
    // its old ones.
    if (status) return status;
    // The old arrays can go only now, since the conversion has read them. Borrowed ones come with
    // keep_input set.
    if (!keep_input)
        for (void* array : {(void*)*start, (void*)*indices, *values}) zqr_serv_free(array);
    *start = to_start.release();
    *indices = to_indices.release();
    *values = to_values.release();
    std::swap(*rows, *cols);
    return SPARSE_SUCCESS;
}

// Transposes in place. Borrowed input is kept for its handle, own input is freed.
int transpose(int type, CsrArrays& a, int conjugated)
{
    const int status =
        transpose(type, &a.cols, &a.rows, &a.values, &a.start, &a.indices, a.base, a.borrowed, conjugated);
    // The new arrays belong to `a`, so its destructor has to free them. After a failure `a` still
    // holds the old ones, and the flag must stay to protect those of a handle.
    if (!status) a.borrowed = false;
    return status;
}

// Every stored block becomes size * size places: 3 blocks of size 2 need room for 12 entries, and
// 2 rows of blocks become 4 rows with 5 positions.
int expand_blocks(const sparse_handle& h, CsrArrays& a)
{
    static constexpr decltype(&zqr_spblas_zqr_dcsrbsr) convert[] = ZQR_BY_TYPE(zqr_spblas_zqr_, csrbsr);
    const sparse_format_data& data = *h.format_data;
    // Reading the count at start[h.rows] needs one array of positions, which gather() has seen to.
    const int size = data.block_size, base = h.index_base, blocks = data.start[h.rows] - base;
    // Computed in 64 bits, because the handle counts rows and columns in blocks and the products
    // may not fit an int.
    const int64_t rows = int64_t(h.rows) * size, cols = int64_t(h.cols) * size;
    a.start = allocate<int>(rows + 1).release();
    a.indices = allocate<int>(blocks, size, size).release();
    a.values = allocate(blocks, size, size, value_size[h.data_type]).release();
    // What was allocated before a failure already belongs to `a`, which frees it.
    if (cols > INT_MAX || !a.start || !a.indices || !a.values) return SPARSE_NO_MEMORY;
    a.rows = rows;
    a.cols = cols;
    const int job[] = {1, base, base, 0, 0, 1}, stride = int64_t(size) * size;
    int info;
    convert[h.data_type](job, &h.rows, &size, &stride, a.values, a.indices, a.start, data.values, data.indices,
                         data.start, &info);
    return info ? SPARSE_INVALID_VALUE : SPARSE_SUCCESS;
}

// Columns are the CSR form of the transpose.
int gather_columns(sparse_handle* h, CsrArrays& a, int conjugated)
{
    // This may replace the arrays of the handle, so they can be borrowed only afterwards.
    if (int status = to_three_arrays(h)) return status;
    a.borrow(*h->format_data);
    // Seen as CSR, the arrays of a 3 x 5 matrix by columns have 5 rows and 3 columns. The
    // transposition swaps the two back, so `a` ends as 3 x 5.
    std::swap(a.rows, a.cols);
    return transpose(h->data_type, a, conjugated);
}

// Fills `a` with the CSR form of the matrix or its transpose. A plain CSR handle lends its arrays;
// the other ways make new ones, which `a` owns.
int gather(sparse_handle* h, CsrArrays& a, int operation)
{
    static constexpr decltype(&zqr_sparse_d_convert_coo_to_csr_i4) from_coo[] =
        ZQR_BY_TYPE(zqr_sparse_, _convert_coo_to_csr_i4);
    const int type = h->data_type;
    // The type indexes tables of four functions. As unsigned, a negative type is out of range as
    // well.
    if (unsigned(type) > 3) return SPARSE_INTERNAL_ERROR;
    // COO handles keep their arrays in another record, which to_three_arrays doesn't read.
    int status = h->format == SPARSE_COO ? 0 : to_three_arrays(h);
    if (status) return status;
    switch (h->format) {
    case SPARSE_COO: status = from_coo[type](h, &a.start, &a.indices, &a.values); break;
    case SPARSE_CSR: a.borrow(*h->format_data); break;
    // No conjugation here: the operation is applied once, at the end, for all formats alike.
    case SPARSE_CSC: status = gather_columns(h, a, 0); break;
    case SPARSE_BSR: status = expand_blocks(*h, a); break;
    default: status = SPARSE_INTERNAL_ERROR;
    }
    if (status || operation == SPARSE_PLAIN) return status;
    // If the arrays were borrowed until here, the transposition leaves those of the handle alone
    // and gives `a` new ones.
    return transpose(type, a, operation == SPARSE_CONJUGATE_TRANSPOSED);
}

// The arrays themselves. What fails hands out null.
int export_csr(sparse_handle* h, int operation, int* rows, int* cols, int** start, int** indices, void** values,
               int* borrowed)
{
    CsrArrays a(*h);
    // Shows the nulls `a` starts with, so that a failure below leaves no stale pointers with the
    // caller.
    a.show(start, indices, values);
    const int status = gather(h, a, operation);
    *rows = a.rows;
    *cols = a.cols;
    *borrowed = 0;
    // The shape has been written even so; the arrays made so far are freed with `a`.
    if (status) return status;
    a.show(start, indices, values);
    *borrowed = !a.release();
    // With *borrowed set, the arrays are still those of the handle and the caller must not free
    // them; otherwise they are the caller's.
    return SPARSE_SUCCESS;
}

int export_bsr(sparse_handle* h, int** start, int** indices, void** values)
{
    int rows, cols, borrowed;
    // For a BSR handle, gather() makes new arrays, so `borrowed` comes back as 0 and needn't be
    // passed on.
    return export_csr(h, SPARSE_PLAIN, &rows, &cols, start, indices, values, &borrowed);
}

int export_csc(sparse_handle* h, int** start, int** indices, void** values, int conjugated)
{
    CsrArrays a(*h);
    a.show(start, indices, values);
    const int status = gather_columns(h, a, conjugated);
    if (status) return status;
    a.show(start, indices, values);
    // The result is of no interest: a successful transposition has left arrays of its own, so they
    // go to the caller.
    a.release();
    return SPARSE_SUCCESS;
}

// A row of a slice ends with its first filler entry: one whose column is not above the one before.
template <class T> int export_esb(const sparse_handle* h, int** start, int** indices, T** values)
{
    const sparse_esb_data& data = *h->esb_format_data;
    const int height = data.slice_height;
    // The loop below counts on h->nnz being no less than the number of entries it finds, filler
    // left out.
    auto to_start = allocate<int>(h->rows + int64_t(1)), to_indices = allocate<int>(h->nnz);
    auto to_values = allocate<T>(h->nnz);
    *start = *indices = nullptr;
    *values = nullptr;
    if (!to_start || !to_indices || !to_values) return SPARSE_NO_MEMORY;
    int k = 0;
    // The exported positions count from 0, and the columns are copied as they are.
    to_start[0] = 0;
    for (int row = 0; row < h->rows; row++) {
        const int slice = row / height, end = data.slice_ptr[slice + 1];
        // At height 4, row 6 is row 2 of slice 1: it starts at slice_ptr[1] + 2 and goes on in
        // steps of 4. Columns 1, 5, 5 give two entries, as the second 5 isn't above the first.
        // Starting from -1 lets column 0 through.
        for (int p = data.slice_ptr[slice] + row % height, last = -1; p < end && data.col_indx[p] > last; p += height) {
            last = to_indices[k] = data.col_indx[p];
            to_values[k++] = ((const T*)data.values)[p];
        }
        to_start[row + 1] = k;
    }
    *start = to_start.release();
    *indices = to_indices.release();
    *values = to_values.release();
    return SPARSE_SUCCESS;
}

int to_blocks(const sparse_handle& h, int size, int layout, sparse_handle** out)
{
    static constexpr decltype(&zqr_sparse_d_csrbsr_i4) convert[] = ZQR_BY_TYPE(zqr_sparse_, _csrbsr_i4);
    const sparse_format_data& a = arrays(h);
    // A bare pattern has no values to put into blocks.
    if (!a.values) return SPARSE_NOT_SUPPORTED;
    // The divisions must leave no remainder, which to_bsr_of_any_base checks before it comes here.
    const int type = h.data_type, rows = h.rows / size, cols = h.cols / size, order = std::max(h.rows, h.cols);
    // The base follows from the layout, not from `h`: blocks by columns count from 1, blocks by
    // rows from 0. Those are the pairs that create() accepts.
    const int base = layout == SPARSE_COLUMN_MAJOR, stride = int64_t(size) * size;
    auto start = allocate<int>(std::max(rows, cols) + int64_t(1));
    const SquareStart square(h.rows, h.cols, a.start);
    if (!start || square.status) return SPARSE_NO_MEMORY;
    int job[] = {0, h.index_base, base, 0, 0, -1};
    const auto run = [&](void* values, int* indices) {
        return convert[type](job, &order, &size, &stride, a.values, a.indices, square.start, values, indices,
                             start.get());
    };
    // A first run without arrays leaves the number of blocks in start[0]; the second, with job[5]
    // changed to 1, fills arrays of that size.
    if (int status = run(nullptr, nullptr)) return status;
    const int blocks = start[0];
    auto indices = allocate<int>(blocks);
    auto values = allocate(blocks, size, size, value_size[type]);
    if (!indices || !values) return SPARSE_NO_MEMORY;
    job[5] = 1;
    if (int status = run(values.get(), indices.get())) return status;
    const int status = create(out, type, SPARSE_BSR, base, rows, cols, layout, size, start.get(), start.get() + 1,
                              indices.get(), values.get());
    if (status) return status;
    (*out)->owns_arrays = 1;
    // The handle has the pointers since create(), so the local owners must let go, but not before
    // it has succeeded, or a failure would leak them.
    start.release(), indices.release(), values.release();
    return SPARSE_SUCCESS;
}

// Blocks of the right size are copied or transposed directly and others resized; what remains goes
// through CSR, with the operation applied on the way there.
int to_bsr_of_any_base(sparse_handle* h, int block_size, int layout, int operation, sparse_handle** out)
{
    static constexpr decltype(&zqr_sparse_d_bsrbsr_i4) resize[] = ZQR_BY_TYPE(zqr_sparse_, _bsrbsr_i4);
    static constexpr decltype(&zqr_sparse_d_bsrbsr_i4) transpose_blocks[] =
        ZQR_BY_TYPE(zqr_sparse_, _convert_bsr_transpose_i4);
    if (!h || !out) return SPARSE_NULL_POINTER;
    if (!is_operation(operation) || !is_layout(layout) || block_size < 1) return SPARSE_INVALID_VALUE;
    const int type = h->data_type;
    if (unsigned(type) > 3) return SPARSE_INTERNAL_ERROR;
    if (h->format == SPARSE_BSR) {
        if (int status = to_three_arrays(h)) return status;
        const bool plain = operation == SPARSE_PLAIN;
        if (h->format_data->block_size == block_size)
            return plain ? copy(h, SPARSE_GENERAL, SPARSE_UPPER, SPARSE_NON_UNIT, out)
                         : transpose_blocks[type](h, block_size, layout, operation, out);
        // A transposition after resizing needs a handle in between, which is destroyed below; a
        // plain resize writes to `out` directly.
        sparse_handle* resized = nullptr;
        int status = resize[type](h, block_size, layout, operation, plain ? out : &resized);
        // A status of -1 is no failure: it goes on to the way through CSR.
        if (status > 0 || status < -1) return SPARSE_INVALID_VALUE;
        if (!status) {
            if (plain) return SPARSE_SUCCESS;
            status = transpose_blocks[type](resized, block_size, layout, operation, out);
            destroy(resized);
            return status;
        }
    }
    // Both dimensions count in single entries: 3 rows of blocks of size 2 are 6 rows, which blocks
    // of 3 divide and blocks of 4 don't. The prefix is needed because the parameter hides the
    // function of that name.
    for (int64_t lines : {h->rows, h->cols})
        if (lines * sparse::block_size(*h) % block_size) return SPARSE_INVALID_VALUE;
    sparse_handle* rows;
    int status = to_csr(h, operation, &rows);
    if (status) return status;
    // Blocks would get only one of the entries in the same place; a copy has their sum.
    if (!ascends(*rows->format_data, rows->rows, rows->index_base)) status = zqr_sparse_copy_sparse_matrix_i4(rows);
    if (!status) status = to_blocks(*rows, block_size, layout, out);
    // If this handle shares the arrays of `h`, to_csr has marked it as no owner, so they stay.
    destroy(rows);
    return status;
}

template <class T>
int transpose_of(int* cols, int* rows, void** values, int** start, int** indices, int base, int keep_input,
                 int conjugated)
{
    return transpose(type_of<T>, cols, rows, values, start, indices, base, keep_input, conjugated);
}

} // namespace

// Rows with arrays of starts and ends may lie anywhere and leave gaps. Afterwards one array of positions does.
int to_three_arrays(sparse_handle* h)
{
    // Works on the handle itself: pointers taken from it before are out of date afterwards, unless
    // it had one array of positions already.
    sparse_format_data& data = *h->format_data;
    if (data.three_array) return SPARSE_SUCCESS;
    const int n = lines(*h), base = h->index_base;
    // The size of one entry, which is a whole block in BSR; 64 bits keep the offsets below from
    // overflowing.
    const size_t bytes = size_t(data.block_size) * data.block_size * value_size[h->data_type];
    const int64_t count = count_entries(data, n);
    auto start = allocate<int>(n + int64_t(1)), indices = allocate<int>(count);
    auto values = data.values ? allocate(count, data.block_size, data.block_size, value_size[h->data_type]) : nullptr;
    // Until here the handle is unchanged, so it stays usable if memory runs out.
    if (!start || !indices || (data.values && !values)) return SPARSE_NO_MEMORY;
    start[0] = base;
    // From base 1, starts {1, 6} and ends {3, 9} give lengths 2 and 3, read from places 0 and 5
    // and written to 0 and 2; the new positions are {1, 3, 6}. A row that ends before it starts
    // counts as empty.
    for (int i = 0, to = 0; i < n; i++) {
        const int from = data.start[i] - base, length = std::max(data.end[i] - data.start[i], 0);
        std::copy_n(data.indices + from, length, indices.get() + to);
        if (values) memcpy(values.get() + to * bytes, (char*)data.values + from * bytes, length * bytes);
        start[i + 1] = base + (to += length);
    }
    // Arrays of the caller are left alone; the handle merely stops pointing to them.
    if (h->owns_arrays)
        for (void* array : {(void*)data.start, (void*)data.end, (void*)data.indices, data.values}) zqr_serv_free(array);
    data.start = start.release();
    // From now on `end` points into `start` and must not be freed by itself, which three_array
    // tells release().
    data.end = data.start + 1;
    data.indices = indices.release();
    data.values = values.release();
    data.three_array = h->owns_arrays = 1;
    return SPARSE_SUCCESS;
}

int to_csr(sparse_handle* h, int operation, sparse_handle** out)
{
    if (!h || !out) return SPARSE_NULL_POINTER;
    if (!is_operation(operation)) return SPARSE_INVALID_VALUE;
    CsrArrays a(*h);
    if (int status = gather(h, a, operation)) return status;
    const int status =
        create(out, h->data_type, SPARSE_CSR, a.base, a.rows, a.cols, 0, 1, a.start, a.start + 1, a.indices, a.values);
    // A plain CSR handle lends its arrays, so release() gives false and the new handle doesn't own
    // them: `h` must then keep them for as long as it is used. If create() fails, arrays made here
    // are freed with `a`.
    if (!status) (*out)->owns_arrays = a.release();
    return status;
}

int to_bsr(sparse_handle* h, int block_size, int layout, int operation, sparse_handle** out)
{
    if (!h || !out) return SPARSE_NULL_POINTER;
    if (block_size < 1 || !is_layout(layout) || !is_operation(operation)) return SPARSE_INVALID_VALUE;
    // Lets through blocks by rows from base 0 and by columns from base 1. As to_blocks derives the
    // base from the layout, its result then has the base of `h`.
    if (layout == (h->index_base ? SPARSE_ROW_MAJOR : SPARSE_COLUMN_MAJOR)) return SPARSE_NOT_SUPPORTED;
    return to_bsr_of_any_base(h, block_size, layout, operation, out);
}

// Most entries ignore T, as the handle says its type at run time; export_esb and transpose_of need
// it.
#define CONVERSIONS(l, T)                                                           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_csr_i4_r7v, to_csr)                      \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_bsr_i4_r7v, to_bsr_of_any_base)          \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_csc_to_csr_i4_r7v, export_csc)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_bsr_to_csr_i4_r7v, export_bsr)           \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_esb_to_csr_i4_r7v, export_esb<T>)        \
    ZQR_EXPORT_AS(zqr_sparse_##l##_convert_4arrays_format_i4_r7v, to_three_arrays)  \
    ZQR_EXPORT_AS(zqr_sparse_##l##_transpose_csr3a_i4_r7v, transpose_of<T>)         \
    ZQR_EXPORT_AS(zqr_sparse_##l##_export_csr_data_i4_r7v, export_csr)
ZQR_SDCZ(CONVERSIONS)
ZQR_EXPORT_AS(zqr_sparse_convert_csr_i4_r7v, to_csr)
ZQR_EXPORT_AS(zqr_sparse_convert_bsr_i4_r7v, to_bsr)
ZQR_EXPORT_AS(zqr_sparse_extend_csr_rows_i4_r7v, extend_rows)

} // namespace zqr::sparse
