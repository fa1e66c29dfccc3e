// The records behind a sparse matrix handle. The core library reads and writes them too: every field is one word, and
// their order holds.
#pragma once

#include "common/zqr.h"
#include "zqr/sparse.h"
#include <cstddef>
#include <cstdint>

struct sparse_hint;

// Matrices in CSR, CSC and BSR form. The entries of row i lie from start[i] up to end[i], both in the matrix's base.
struct sparse_format_data {
    int transposed, rows, one_based;
    int block_size, block_layout;  // 1 when the elements of a block are stored by columns
    int *start, *end, *indices;
    void* values;     // null where only the pattern is known
    int three_array;  // end is start + 1: one array of rows + 1 positions
};

struct sparse_coo_data {
    int unused, rows;
    int *row_indx, *col_indx;
    void* values;
};

// Slices of slice_height rows, stored one entry of every row after the other. slice_ptr counts entries from 0; short
// rows end in zeros whose column exists.
struct sparse_esb_data {
    int slice_height, slice_count;
    int *slice_ptr, *col_indx;
    void* values;
};

struct sparse_optimize_workspace {
    void** arrays;  // three of them, freed by optimize
    int unused;
};

using sparse_analysis = int(sparse_handle*, sparse_hint*, sparse_optimize_workspace*);

// One announced operation. All hang on `next`; those with a successful analysis on `next_analysed` too.
struct sparse_hint {
    int operation, kind, fill_mode, diag, expected_calls, dense_layout, dense_size;
    sparse_analysis* analyse;
    int link_on_success, unused, done;
    sparse_hint *next, *next_analysed, **list_head;
    int unused_too[4];
};

// The rows of A = L + D + U in groups, each cut into slices of h rows. Solves take the lower part in that order, and
// only the first `lower_applied` steps of each slice: those name rows of other slices. What they want of the upper part
// comes from the last slice to the first. Entries that name rows of their own slice are compressed rows, and so are all
// others of a triangle that is solved faster without slices.
template <class T> struct sparse_sliced_data {
    intptr_t fill, field_2, h;
    void* field_4[3];
    T *diag, *reciprocal;  // no reciprocals if one is infinite
    void* field_9[4];
    int* group_start;
    void* field_14[2];
    int* groups;  // all arrays of and about groups
    void* field_17[5];
    int *lower_ptr, *lower_col;
    T* lower_val;
    int *upper_ptr, *upper_col;
    T* upper_val;
    int* lower_applied;
    void* field_29[2];
    int *lower_inner_ptr, *lower_inner_col;
    T* lower_inner_val;
    int *upper_solve_ptr, *upper_solve_col;
    T* upper_solve_val;
    int *upper_inner_ptr, *upper_inner_col;
    T* upper_inner_val;
    void* field_40[5];
    int *thread_group_start, *thread_first_slice, *group_list;
    void* field_48[2];
};

// Diagonal blocks as ?getrf leaves them, and their pivots, in the order of the block rows.
template <class T> struct sparse_block_lu_data {
    T* factors;
    int* pivots;
};

// What analyses leave behind: of void in a handle, whose numbers may be any. The fields that hold arrays are listed
// where they are freed.
template <class T> struct sparse_optimized_data {
    void **part_1, **part_2;
    sparse_block_lu_data<T>* factors;
    int* order;                             // in which solves take the rows of blocks
    sparse_sliced_data<T> *solves, *steps;  // for triangles, and for symmetric Gauss-Seidel steps
    int* diagonals;                         // places of the diagonal blocks, in the matrix's base
    int *array_8, *array_9, *array_10;
};

struct sparse_handle {
    int data_type, format, index_base, memory_hint, owns_arrays;
    int rows, cols, nnz;  // of BSR in blocks; nnz is -1 where it is not known
    int state;
    union {
        sparse_format_data* format_data;
        sparse_coo_data* coo_data;
        sparse_esb_data* esb_format_data;
    };
    // What optimizing makes: the transpose, then the matrix itself, in rows that ascend and hold each place once
    sparse_format_data *transposed_data, *sorted_data, *extra_data;
    sparse_esb_data* esb;
    void* buffer;
    sparse_optimized_data<void> *prepared, *prepared_transpose;
    int field_18, field_19;
    sparse_hint *hints, *sv_list, *sm_list, *mv_list, *dotmv_list, *mm_list, *symgs_list;
};

static_assert(offsetof(sparse_handle, format_data) == 36 && offsetof(sparse_handle, transposed_data) == 40);
static_assert(offsetof(sparse_handle, esb) == 52 && offsetof(sparse_handle, prepared) == 60);
static_assert(offsetof(sparse_handle, hints) == 76 && offsetof(sparse_handle, symgs_list) == 100);
static_assert(sizeof(sparse_handle) == 104 && sizeof(sparse_optimize_workspace) == 8);
static_assert(offsetof(sparse_format_data, start) == 20 && offsetof(sparse_format_data, values) == 32);
static_assert(sizeof(sparse_format_data) == 40 && sizeof(sparse_coo_data) == 20 && sizeof(sparse_esb_data) == 20);
static_assert(offsetof(sparse_format_data, rows) == offsetof(sparse_coo_data, rows));
static_assert(offsetof(sparse_hint, analyse) == 28 && offsetof(sparse_hint, done) == 40);
static_assert(offsetof(sparse_hint, next) == 44 && offsetof(sparse_hint, list_head) == 52);
static_assert(sizeof(sparse_hint) == 72 && sizeof(sparse_optimized_data<void>) == 40);
static_assert(offsetof(sparse_sliced_data<float>, h) == 8 && offsetof(sparse_sliced_data<float>, diag) == 24);
static_assert(offsetof(sparse_sliced_data<float>, group_start) == 48);
static_assert(offsetof(sparse_sliced_data<float>, lower_ptr) == 84);
static_assert(offsetof(sparse_sliced_data<float>, lower_inner_ptr) == 120);
static_assert(offsetof(sparse_sliced_data<float>, thread_group_start) == 176);
static_assert(sizeof(sparse_sliced_data<float>) == 196);
