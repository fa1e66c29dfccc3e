// The rows of a matrix in new arrays, whatever form it has.
#pragma once

#include "common/simd.h"
#include "sparse/common.h"
#include "sparse/products/rows.h"
#include "sparse/record.h"
#include "spblas/convert/lines.h"
#include <climits>

extern "C" int zqr_sparse_destroy_bsr_matrix_i4_r7v(sparse_format_data*, int owns_arrays);

namespace zqr::sparse {

// ---- What a handle holds

// How many rows, columns or block rows the position arrays cover
inline int lines(const sparse_handle& h) { return h.format == SPARSE_CSC ? h.cols : h.rows; }

inline int block_size(const sparse_handle& h) { return h.format == SPARSE_BSR ? h.format_data->block_size : 1; }

// The compressed arrays to compute with: the copy that optimizing made, or those that were given
inline const sparse_format_data& arrays(const sparse_handle& h)
{
    return h.sorted_data ? *h.sorted_data : *h.format_data;
}

// Callers may change arrays of their own at any time: nothing is prepared from those.
inline bool has_own_values(const sparse_handle& h)
{
    return (h.owns_arrays || h.sorted_data) && arrays(h).values;
}

inline int64_t count_entries(const sparse_format_data& a, int lines)
{
    int64_t count = 0;
    for (int i = 0; i < lines; i++) count += std::max(a.end[i] - a.start[i], 0);
    return count;
}

// Whether the indices of each line ascend, so that no place is stored twice
inline bool ascends(const int* starts, const int* ends, const int* indices, int lines, int base)
{
    const auto falls = [=](int from, int to) {
        int count = 0;
        for (int p = from - base + 1; p < to - base; p++) count += indices[p - 1] >= indices[p];
        return count;
    };
    if (ends != starts + 1) {
        for (int i = 0; i < lines; i++)
            if (falls(starts[i], ends[i])) return false;
        return true;
    }
    // All at once is several times faster; between lines they may fall.
    int count = falls(starts[0], starts[lines]);
    for (int i = 1; i < lines && count > 0; i++) {
        const int p = starts[i], *const first = indices + (p - base);
        if (starts[i - 1] < p && p < starts[lines]) count -= first[-1] >= first[0];
    }
    return count == 0;
}
inline bool ascends(const sparse_format_data& a, int lines, int base)
{
    return ascends(a.start, a.end, a.indices, lines, base);
}

// f(row, column, place) for all entries as they are stored, or with rows for columns; those of BSR are blocks.
template <class F> ZQR_INLINE void each_entry(const sparse_handle& h, bool transposed, F f)
{
    const int base = h.index_base;
    if (h.format == SPARSE_COO) {
        const int *rows = h.coo_data->row_indx, *columns = h.coo_data->col_indx;
        if (transposed) std::swap(rows, columns);
        for (int p = 0, count = h.nnz; p < count; p++) f(rows[p] - base, columns[p] - base, p);
        return;
    }
    const sparse_format_data a = arrays(h);
    const auto walk = [=, count = lines(h)](auto f) ZQR_LAMBDA {
        for (int i = 0; i < count; i++)
            for (int p = a.start[i] - base, end = a.end[i] - base; p < end; p++) f(i, a.indices[p] - base, p);
    };
    if (transposed == (h.format == SPARSE_CSC)) walk(f);
    else walk([&](int i, int j, int place) ZQR_LAMBDA { f(j, i, place); });
}

// ---- New arrays

// Entries grouped by rows
template <class T> struct Matrix {
    Array<int> start, columns;
    Array<T> values;

    explicit operator bool() const { return start && columns && values; }
    operator Rows<T>() const { return {0, values.get(), columns.get(), start.get(), start.get() + 1}; }
};

// Stores the entries for which each(f) calls f(row, column, value); within a row they keep their order.
template <class T, class Each> Matrix<T> store(int rows, Each each)
{
    Matrix<T> m = {allocate<int>(rows + int64_t(1)), nullptr, nullptr};
    if (!m.start) return m;
    int* const start = m.start.get();
    spblas::count_lines(rows, start, each);
    m.columns = allocate<int>(start[rows]);
    m.values = allocate<T>(start[rows]);
    if (m)
        spblas::place_lines(rows, start, 0, each, [&](int at, int column, T value) {
            m.columns[at] = column;
            m.values[at] = value;
        });
    return m;
}

struct DestroyRows {
    void operator()(sparse_format_data* rows) const { zqr_sparse_destroy_bsr_matrix_i4_r7v(rows, true); }
};
using OwnRows = std::unique_ptr<sparse_format_data, DestroyRows>;

// Rows of blocks with room for so many; null without memory for it
template <class T> OwnRows new_rows(int64_t rows, int64_t entries, int base, int size, int by_columns, bool has_values)
{
    auto record = allocate<sparse_format_data>(1);
    auto start = allocate<int>(rows + 1), indices = allocate<int>(entries);
    auto values = has_values ? allocate<T>(entries, size, size) : nullptr;
    if (!record || !start || !indices || (has_values && !values) || rows >= INT_MAX) return nullptr;
    record[0] = {0, int(rows), base, size, by_columns, start.get(), start.get() + 1, indices.release(),
                 values.release(), true};
    start.release();
    return OwnRows(record.release());
}

// Adds up neighbours in the same place, each of so many numbers.
template <class T> void add_up(int rows, int base, int* start, int* indices, T* values, int numbers = 1)
{
    int to = -1;
    for (int i = 0, p = 0; i < rows; i++) {
        bool first = true;
        for (const int end = start[i + 1] - base; p < end; p++, first = false) {
            const bool again = !first && indices[to] == indices[p];
            if (!again) indices[++to] = indices[p];
            for (int k = 0; k < numbers && values; k++) {
                T& sum = values[to * numbers + k];
                const T value = values[p * numbers + k];
                sum = again ? sum + value : value;
            }
        }
        start[i + 1] = to + 1 + base;
    }
}

// The rows of op(A), or of its blocks. `sorted` rows hold each place once: what was stored there is added up.
template <class T> OwnRows arrange(const sparse_handle& h, int operation, bool sorted)
{
    const bool is_coo = h.format == SPARSE_COO, turns = operation != SPARSE_PLAIN,
               conjugates = is_complex<T> && operation == SPARSE_CONJUGATE_TRANSPOSED;
    const int rows = turns ? h.cols : h.rows, columns = turns ? h.rows : h.cols, base = h.index_base,
              size = block_size(h);
    // Rows ascend if their entries come column by column.
    const bool by_columns = !is_coo && (h.format == SPARSE_CSC) != turns;
    Matrix<int> from_columns;
    if (sorted && !by_columns) {
        from_columns = store<int>(columns, [&](auto f) ZQR_LAMBDA { each_entry(h, !turns, f); });
        if (!from_columns) return nullptr;
    }
    const auto in_order = [&](auto f) ZQR_LAMBDA {
        if (!from_columns) return each_entry(h, turns, f);
        for (int j = 0; j < columns; j++)
            for (int p = from_columns.start[j]; p < from_columns.start[j + 1]; p++)
                f(from_columns.columns[p], j, from_columns.values[p]);
    };

    const T* const values = (const T*)(is_coo ? h.coo_data->values : arrays(h).values);
    const int64_t entries = is_coo ? h.nnz : count_entries(arrays(h), lines(h));
    OwnRows to = new_rows<T>(rows, entries, base, size, !is_coo && h.format_data->block_layout, values);
    if (!to) return nullptr;
    const auto place = [&, indices = to->indices](auto put) ZQR_LAMBDA {
        spblas::group_lines(rows, to->start, base, in_order, [=](int at, int column, int from) ZQR_LAMBDA {
            indices[at] = column + base;
            put(at, from);
        });
    };
    const auto value = [=](int at) ZQR_LAMBDA { return conjugates ? conj(values[at]) : values[at]; };
    T* const out = (T*)to->values;
    if (!values) place([](int, int) {});
    else if (size == 1) place([=](int at, int from) ZQR_LAMBDA { out[at] = value(from); });
    else
        place([=](int at, int from) ZQR_LAMBDA {
            for (int r = 0; r < size; r++)
                for (int c = 0; c < size; c++)
                    out[(at * size + r) * size + c] = value((from * size + (turns ? c : r)) * size + (turns ? r : c));
        });
    to->transposed = turns;
    if (sorted && !ascends(*to, rows, base)) add_up(rows, base, to->start, to->indices, out, size * size);
    return to;
}

// The numbers of those blocks for whose row and column `counts` holds
template <class T, class Counts> OwnRows take_apart(const sparse_format_data& a, int rows, Counts counts)
{
    const int size = a.block_size, base = a.one_based, down = a.block_layout ? 1 : size, right = size + 1 - down;
    OwnRows to = new_rows<T>(int64_t(rows) * size, count_entries(a, rows) * size * size, base, 1, 0, true);
    if (!to) return nullptr;
    int *start = to->start, *const indices = to->indices, at = 0;
    T* const values = (T*)to->values;
    *start = base;
    for (int i = 0; i < rows; i++)
        for (int r = 0; r < size; r++) {
            for (int p = a.start[i] - base; p < a.end[i] - base; p++) {
                const int j = a.indices[p] - base;
                if (!counts(i, j)) continue;
                const T* const row = (const T*)a.values + p * size * size + r * down;
                for (int c = 0; c < size; c++, at++) {
                    indices[at] = j * size + c + base;
                    values[at] = row[c * right];
                }
            }
            *++start = at + base;
        }
    return to;
}

} // namespace zqr::sparse
