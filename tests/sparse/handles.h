// Handles over random matrices in every form, and what a handle holds.
#pragma once

#include "matrices.h"
#include "sparse/record.h"
#include <memory>

namespace zqr {

// Functions of one type, overloaded. The complex scalars of their true prototypes travel as two numbers, which 32-bit
// callers cannot tell from a structure.
#define ZQR_SPARSE_OVERLOADS(l, T)                                                                                     \
    int create_coo(sparse_handle**, int, int, int, int, int*, int*, T*) asm("zqr_sparse_" #l "_create_coo_i4_r7v");    \
    int create_csr(sparse_handle**, int, int, int, int*, int*, int*, T*) asm("zqr_sparse_" #l "_create_csr_i4_r7v");   \
    int create_csc(sparse_handle**, int, int, int, int*, int*, int*, T*) asm("zqr_sparse_" #l "_create_csc_i4_r7v");   \
    int create_bsr(sparse_handle**, int, int, int, int, int, int*, int*, int*,                                         \
                   T*) asm("zqr_sparse_" #l "_create_bsr_i4_r7v");                                                     \
    int set_value(sparse_handle*, int, int, T) asm("zqr_sparse_" #l "_set_value_i4_r7v");
ZQR_SDCZ(ZQR_SPARSE_OVERLOADS)

struct Destroy {
    void operator()(sparse_handle* h) const { zqr_sparse_destroy_i4_r7v(h); }
};
using Handle = std::unique_ptr<sparse_handle, Destroy>;

// The matrix that a record of a handle describes; `lines` is the number of its rows or, for CSC, columns.
template <class T> Dense<T> dense(const sparse_handle& h, const sparse_format_data& data, int rows, int columns)
{
    const int size = data.block_size, base = h.index_base;
    Dense<T> a(rows * size, columns * size);
    for (int i = 0; i < (h.format == SPARSE_CSC ? columns : rows); i++)
        for (int p = data.start[i] - base; p < data.end[i] - base; p++)
            for (int k = 0; k < size * size; k++) {
                const int r = data.block_layout ? k % size : k / size, c = data.block_layout ? k / size : k % size;
                const int line = i * size + r, other = (data.indices[p] - base) * size + c;
                (h.format == SPARSE_CSC ? a(other, line) : a(line, other)) +=
                    ((const T*)data.values)[p * size * size + k];
            }
    return a;
}
template <class T> Dense<T> dense(const sparse_handle& h)
{
    if (h.format != SPARSE_COO) return dense<T>(h, *h.format_data, h.rows, h.cols);
    Dense<T> a(h.rows, h.cols);
    const sparse_coo_data& data = *h.coo_data;
    for (int k = 0; k < h.nnz; k++)
        a(data.row_indx[k] - h.index_base, data.col_indx[k] - h.index_base) += ((T*)data.values)[k];
    return a;
}

// How a matrix lies in its arrays
struct Storage {
    bool shuffled = false;  // within the rows, single entries throughout
    bool repeated = false;  // some entries are sums of two that are stored
    bool part = false;      // the arrays begin with other rows
    int diagonal = 0;       // if not 0, this is all of it
};

// A matrix and a handle over arrays that stay here. With `scattered` the rows lie in any order with gaps between them,
// and some that are empty end before they start.
template <class T> struct Sample {
    Dense<T> a;
    std::vector<int> starts, ends, indices, rows;
    std::vector<T> values;
    Handle handle;

    // The whole matrix has m x n blocks, of which `share` percent are not zero.
    Sample(int format, int base, int m, int n, int size, int share, bool scattered, Storage storage = {})
        : a(m * size, n * size)
    {
        auto pattern = random_matrix<float>(m, n, share);
        for (int i = 0; i < std::min(m, n) && storage.diagonal; i++) pattern(i, i) = 1;
        for (int i = 0; i < a.rows; i++)
            for (int j = 0; j < a.columns; j++)
                if (pattern(i / size, j / size))
                    a(i, j) = i == j && storage.diagonal ? T(storage.diagonal) : whole_number<T>();
        const bool by_columns = format == SPARSE_CSC;
        const int lines = by_columns ? n : m;
        starts.resize(lines + 1), ends.resize(lines + 1);
        const auto skip = [&] {
            indices.push_back(base), rows.push_back(base), values.insert(values.end(), size * size, T(99));
        };
        if (storage.part) skip(), skip();
        for (int k = 0; k < lines; k++) {
            const int i = scattered ? (k + lines / 2) % lines : k;
            starts[i] = indices.size() + base;
            for (int j = 0; j < (by_columns ? m : n); j++) {
                if (!(by_columns ? pattern(j, i) : pattern(i, j))) continue;
                indices.push_back(j + base), rows.push_back(i + base);
                for (int e = 0; e < size * size; e++) {
                    const int r = base ? e % size : e / size, c = base ? e / size : e % size;
                    values.push_back(by_columns ? a(j, i) : a(i * size + r, j * size + c));
                }
                if (!storage.repeated || rand() % 2) continue;
                indices.push_back(j + base), rows.push_back(i + base);
                for (int e = 0; e < size * size; e++) {
                    const T part = whole_number<T>();
                    values[values.size() - size * size] -= part, values.push_back(part);
                }
            }
            ends[i] = indices.size() + base;
            const int first = format == SPARSE_COO ? 0 : starts[i] - base;
            for (int p = first; p < ends[i] - base && storage.shuffled; p++) {
                const int other = rand() % (p + 1 - first) + first;
                std::swap(indices[p], indices[other]), std::swap(rows[p], rows[other]);
                for (int e = 0; e < size * size; e++)
                    std::swap(values[p * size * size + e], values[other * size * size + e]);
            }
            if (!scattered) continue;
            if (starts[i] == ends[i] && ends[i] > base) ends[i]--;
            skip();
        }
        starts[lines] = indices.size() + base;
        int *const start = starts.data(), *const end = scattered ? ends.data() : start + 1;
        sparse_handle* h = nullptr;
        if (format == SPARSE_BSR) indices.push_back(-1);  // solves look there if the last row has no diagonal
        indices.reserve(1), values.reserve(1);
        int status = SPARSE_SUCCESS;
        if (format == SPARSE_COO) {
            // An empty matrix has no such form.
            if (indices.empty()) indices.push_back(base), rows.push_back(base), values.push_back(T(0));
            status = create_coo(&h, base, m, n, indices.size(), rows.data(), indices.data(), values.data());
        } else if (format == SPARSE_CSR) status = create_csr(&h, base, m, n, start, end, indices.data(), values.data());
        else if (format == SPARSE_CSC) status = create_csc(&h, base, m, n, start, end, indices.data(), values.data());
        else
            status = create_bsr(&h, base, base ? SPARSE_COLUMN_MAJOR : SPARSE_ROW_MAJOR, m, n, size, start, end,
                                indices.data(), values.data());
        EXPECT_EQ(status, SPARSE_SUCCESS);
        handle.reset(h);
    }
    int size() const { return handle->format == SPARSE_BSR ? handle->format_data->block_size : 1; }
    operator sparse_handle*() const { return handle.get(); }
    sparse_handle* operator->() const { return handle.get(); }
};

template <class T> Dense<T> applied(int operation, const Dense<T>& a)
{
    return operation == SPARSE_PLAIN ? a : transposed(a, operation == SPARSE_CONJUGATE_TRANSPOSED);
}
constexpr int operations[] = {SPARSE_PLAIN, SPARSE_TRANSPOSED, SPARSE_CONJUGATE_TRANSPOSED};

// f(sample) for all forms, bases and shapes, or for every so-manieth of them
template <class T, class F> void each_sample(F f, int every = 1)
{
    int count = 0;
    srand(5);
    for (int format : {SPARSE_COO, SPARSE_CSR, SPARSE_CSC, SPARSE_BSR})
        for (int base : {0, 1})
            for (bool scattered : {false, true})
                for (int share : {0, 20, 60})
                    for (auto [m, n] : {std::pair(1, 1), {3, 5}, {6, 4}, {5, 5}}) {
                        if (scattered && format == SPARSE_COO) continue;
                        for (int size = 1; size <= (format == SPARSE_BSR ? 4 : 1); size++) {
                            if (count++ % every) continue;
                            SCOPED_TRACE(testing::Message() << "format " << format << " base " << base << " scattered "
                                                            << scattered << ' ' << m << 'x' << n << " blocks " << size);
                            Sample<T> sample(format, base, m, n, size, share, scattered);
                            f(sample);
                            if (testing::Test::HasFatalFailure()) return;
                        }
                    }
}

} // namespace zqr
