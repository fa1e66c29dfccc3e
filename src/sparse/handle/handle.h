// What the parts of the handle layer share. The type of the values only matters for their size, so that most functions
// take it as a number instead of a template parameter.
#pragma once

#include "sparse/arrange.h"
#include <cstring>

namespace zqr::sparse {

constexpr int value_size[] = {8, 4, 16, 8};  // by type

template <class T> T* new_record()
{
    void* p = zqr_serv_malloc(sizeof(T), 128);
    return p ? (T*)memset(p, 0, sizeof(T)) : nullptr;
}

int create(sparse_handle** out, int type, int format, int base, int rows, int cols, int layout, int block_size,
           int* start, int* end, int* indices, void* values);
int destroy(sparse_handle* h);
void release(sparse_format_data* data, bool owns_arrays);
void release(sparse_coo_data* data, bool owns_arrays);
void release(sparse_esb_data* data);
void release(sparse_optimized_data<void>* data);
int copy(const sparse_handle* h, int kind, int fill, int diag, sparse_handle** out);
void forget_preparations(sparse_handle* h);

int to_three_arrays(sparse_handle* h);
int to_csr(sparse_handle* h, int operation, sparse_handle** out);
int to_bsr(sparse_handle* h, int block_size, int layout, int operation, sparse_handle** out);

} // namespace zqr::sparse
