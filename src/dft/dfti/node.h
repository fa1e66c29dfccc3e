// The descriptor node: the record behind a DFTI handle, and what backends and the thread layer share with it.
#pragma once

#include "common/zqr.h"
#include <zqr/dfti.h>
#include <cstddef>
#include <cstdint>
#include <cstdio>

namespace zqr::dft {

struct DftNode;

struct Dimension {
    int length, in_stride, out_stride;
};

// Dimensions of a transform, the fastest first, or its batch: {number of transforms, distances}.
struct Iotensor {
    int rank;
    Dimension* triples;

    Dimension* begin() const { return triples; }
    Dimension* end() const { return triples + rank; }
    Dimension& operator[](int i) const { return triples[i]; }
};

// Backends decline a node with one of these; every other result is a DFTI status.
enum { backend_declines = 100, backend_declines_too = 101 };

struct BackendRecord {
    // On success sets backend, both compute entries, nioargs and commit_status.
    int (*commit)(const BackendRecord*, DftNode*);
    int (*detach)(const BackendRecord*, DftNode*);  // may be null
};

// Runs the whole transform. The caller passes as many data pointers as nioargs says, the rest are null.
using ComputeEntry = int (*)(DftNode*, void*, void*, void*, void*);

// Transforms one contiguous line of a dimension; in and out may be the same. For split complex data both are
// the address of {real parts, imaginary parts}.
using DimensionKernel = int (*)(void* in, void* out, DftNode* dimension, void* work);

// Real transforms of the signal-processing layer: source, destination, plan, work.
using RealPrimitive = int (*)(const void*, void*, const void*, void*);

using NodeOperation = int (*)(DftNode*);

struct NodeMethods {
    NodeOperation commit, commit_child;
    int (*get_input_strides)(DftNode*, int* strides);
    int (*get_output_strides)(DftNode*, int* strides);
    int (*set_input_strides)(DftNode*, const int* strides);
    int (*set_output_strides)(DftNode*, const int* strides);
    int (*get_lengths)(DftNode*, int* lengths);
    int (*get_name)(DftNode*, char* text, int n);
    int (*set_name)(DftNode*, const char* text, int n, int fill);
    int (*get_scale)(DftNode*, double*, int which);
    int (*set_scale)(DftNode*, double, int which);
    int (*copy)(DftNode*, DftNode** copy);
    int (*get_input_distance)(DftNode*, int*);
    int (*get_output_distance)(DftNode*, int*);
    int (*get_number_of_transforms)(DftNode*, int*);
    int (*set_input_distance)(DftNode*, int);
    int (*set_output_distance)(DftNode*, int);
    int (*set_number_of_transforms)(DftNode*, int);
    int (*get_thread_limit)(DftNode*, int*);
    int (*set_thread_limit)(DftNode*, int);
};

// Filled by the thread layer when it first sees a node.
struct ThreadServices {
    // Both return a DFTI status.
    using Task = int (*)(int thread, int threads, void* argument);
    using MeetingTask = int (*)(void* barrier, int thread, int threads, void* argument);

    int (*commit_token)();  // 0: no rules limit the threads of a commit
    void* unused1;
    int (*max_threads)();
    int (*group_threads)();
    int (*team_threads)();
    int64_t (*cache_size)();
    int (*run)(int threads, Task, void* argument);
    void* unused7;
    int (*run_together)(int threads, MeetingTask, void* argument);  // all threads at once, with a barrier
    int (*run_together_too)(int threads, MeetingTask, void* argument);
    void* unused10[2];
    int (*threads_forbidden)();
    void* unused13[3];
};

enum { DFT_MAGIC = 0x544644 };  // "DFT"

enum NodeFlags : unsigned {
    direct_call = 1,       // one transform, unit strides, one thread: the kernel alone will do
    single_plane = 2,      // one two-dimensional transform on one thread
    four_step_single = 4,  // one transform by the four-step method
    main_backend_only = 8, // part of another transform, which runs the kernels itself
};

// In place, the reals of a transform with complex spectra may be described as its input or as its output: theirs are
// twice the offset, strides and distance. Where these are the same, the direction tells.
enum RealSide : unsigned { either_side, input_side, output_side };

template <class T> constexpr int precision_of = sizeof(T) == 8 ? DFTI_DOUBLE : DFTI_SINGLE;

// Which of a dimension's kernels; also the order of the kernel slots.
enum KernelKind { single_complex, double_complex, single_real, double_real };
template <class T> constexpr KernelKind complex_kind = sizeof(T) == 8 ? double_complex : single_complex;
template <class T> constexpr KernelKind real_kind = sizeof(T) == 8 ? double_real : single_real;

// The main backend keeps one such record per dimension: the node itself for the first, a chain of
// next_dimension for the others. The thread layer reads and writes it too: keep the order of the fields.
struct DftNode {
    ComputeEntry compute_forward, compute_backward;
    const BackendRecord* backend;
    void* backend_private;
    const BackendRecord* const* backend_list;
    int nioargs;
    unsigned flags;
    unsigned magic;
    int commit_status;
    Iotensor lengths, batch;
    int rank;

    // What backends see: the above without needless dimensions.
    int work_rank;
    Iotensor work_lengths, work_batch;

    NodeOperation uncommit, destroy;
    const NodeMethods* methods;
    ThreadServices* thread_services;

    char name[10];
    unsigned passed_on_a;  // nothing here sets this and passed_on_b, but each dimension gets a copy
    int forward_domain, precision;
    int number_of_transforms;
    int complex_storage, real_storage, conjugate_even_storage;
    int placement, packed_format;
    int in_stride, out_stride;
    unsigned passed_on_b;
    int workspace, ordering, transpose;

    int dimension_index;
    int length;
    unsigned reserved_b;
    void *column_roots, *work_buffer_b;  // roots of unity, for dimensions whose lines lie side by side
    DftNode* previous_dimension;         // this and the next two in chains without a descriptor only
    unsigned kept_length, kept_product;  // of the spectrum, and of those up to this one
    double commit_forward_scale, commit_backward_scale;  // of this dimension: 1 for all but the first
    float commit_forward_scale_f, commit_backward_scale_f;
    double forward_scale, backward_scale;
    unsigned four_step_word;  // log2 of the length; 32 is added where the four-step method pays
    int input_offset, output_offset;
    int input_distance, output_distance;
    unsigned kernel_kind;  // 1 when the kernels run through a plan and the work buffer

    unsigned total_length;  // the product of all lengths
    unsigned work_length;   // the longest of them
    unsigned main_area_b;
    DftNode* next_dimension;

    DimensionKernel kernels[4][2];        // [KernelKind][backward]
    RealPrimitive real_primitives[2][2];  // [double][backward]
    void* parallel_entries[2][2];
    void* plane_pass;  // of complex transforms
    void* codelet;     // of complex lines in natural order; takes several of them at once, with any strides
    unsigned dimension_area[10];

    void *plan_c_32fc, *plan_c_64fc, *plan_split_32f, *plan_split_64f, *plan_r_32f, *plan_r_64f;
    void *plan_outord_32fc, *plan_outord_64fc;
    unsigned dimension_work_size, work_size;
    unsigned main_area_c[2];

    int number_of_user_threads, thread_count, thread_limit;
    unsigned destroy_input_flags;
    unsigned reserved_a;
    unsigned short_reads_perm;  // 1 when the short backward real kernel reads Perm order
    RealSide real_side;
    void* four_step_plan;
    void (*four_step_release)(DftNode*);
    int commit_token;
    unsigned reserved_c[2];
};

enum { destroy_input_allowed = 16 };  // in destroy_input_flags

// Whether real and imaginary parts are arrays of their own.
inline bool is_split(const DftNode* node)
{
    return node->forward_domain == DFTI_COMPLEX && node->complex_storage == DFTI_REAL_REAL;
}

// An answer of the thread layer; one thread without it.
inline int ask(int (*service)()) { return service ? service() : 1; }

// The first two methods of every node.
int static_dfti_commit(DftNode*);
int static_dt_commit(DftNode*);

static_assert(sizeof(Iotensor) == 8 && sizeof(Dimension) == 12 && sizeof(BackendRecord) == 8);
static_assert(sizeof(NodeMethods) == 80 && sizeof(ThreadServices) == 64);
static_assert(offsetof(DftNode, commit_forward_scale) == 196 && offsetof(DftNode, forward_scale) == 220);
static_assert(offsetof(DftNode, next_dimension) == 272 && offsetof(DftNode, plan_c_32fc) == 388);
static_assert(offsetof(DftNode, thread_count) == 440 && offsetof(DftNode, four_step_plan) == 464);
static_assert(sizeof(DftNode) == 484);

} // namespace zqr::dft

extern "C" {
int zqr_dft_r7v_Iotensor_create(zqr::dft::Iotensor*, int rank);
void zqr_dft_r7v_Iotensor_destroy(zqr::dft::Iotensor*);
int zqr_dft_r7v_Iotensor_copy(zqr::dft::Iotensor* to, const zqr::dft::Iotensor* from, int strides);
int zqr_dft_r7v_Iotensor_is_inplace(const zqr::dft::Iotensor*);
void zqr_dft_r7v_Iotensor_sort(zqr::dft::Iotensor*);
int zqr_dft_r7v_Iotensor_remove1(zqr::dft::Iotensor*);
void zqr_dft_r7v_Iotensor_compress(zqr::dft::Iotensor*);
int zqr_dft_r7v_Iotensor_join(zqr::dft::Iotensor* to, const zqr::dft::Iotensor*, const zqr::dft::Iotensor*);
void zqr_dft_r7v_Iotensor_print(const zqr::dft::Iotensor*, FILE*);

// Lengths in the node's order, the fastest dimension first.
int zqr_dft_r7v_dfti_create_node(zqr::dft::DftNode**, int precision, int domain, int rank, const int* lengths);
int zqr_dft_r7v_dfti_create_sc1d(zqr::dft::DftNode**, int length);
int zqr_dft_r7v_dfti_create_dc1d(zqr::dft::DftNode**, int length);
int zqr_dft_r7v_dfti_create_sr1d(zqr::dft::DftNode**, int length);
int zqr_dft_r7v_dfti_create_dr1d(zqr::dft::DftNode**, int length);
int zqr_dft_r7v_dfti_create_scmd(zqr::dft::DftNode**, int rank, const int* lengths);
int zqr_dft_r7v_dfti_create_dcmd(zqr::dft::DftNode**, int rank, const int* lengths);
int zqr_dft_r7v_dfti_create_srmd(zqr::dft::DftNode**, int rank, const int* lengths);
int zqr_dft_r7v_dfti_create_drmd(zqr::dft::DftNode**, int rank, const int* lengths);

int zqr_dft_r7v_free_allocated_buffers(zqr::dft::DftNode*);
int zqr_dft_r7v_determine_nioargs(const zqr::dft::DftNode*);  // data pointers of a compute call
int zqr_dft_r7v_transfer_rvo_zqr_error(int status);  // of the signal-processing layer, into a DFTI status
}
