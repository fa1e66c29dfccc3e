// The DFTI functions, in two forms: by value, and with every argument by address.
#include "dft/dfti/node.h"
#include "services/core.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>

extern "C" {
#define CREATORS(kind)                                            \
    int zqr_dft_dfti_create_##kind##1d(zqr::dft::DftNode**, int); \
    int zqr_dft_dfti_create_##kind##md(zqr::dft::DftNode**, int, const int*);
CREATORS(sc) CREATORS(sr) CREATORS(dc) CREATORS(dr)
int zqr_dft_bless_node_omp(zqr::dft::DftNode*);
void zqr_dft_dfti_verbose(zqr::dft::DftNode*);
}

namespace zqr::dft {
namespace {

constexpr int max_rank = 7;

bool is_node(const DftNode* node) { return node && node->magic == DFT_MAGIC; }

// ---- Create

enum Order { fastest_first, slowest_first };

int create(DftNode** handle, int precision, int domain, int dimension, const int* lengths, Order order)
{
    if (!handle) return DFTI_INCONSISTENT_CONFIGURATION;
    *handle = nullptr;
    if (dimension < 1 || dimension > max_rank) return DFTI_INVALID_CONFIGURATION;
    if (!lengths) return DFTI_INCONSISTENT_CONFIGURATION;
    if (precision != DFTI_SINGLE && precision != DFTI_DOUBLE) return DFTI_INVALID_CONFIGURATION;
    if (domain != DFTI_COMPLEX && domain != DFTI_REAL) return DFTI_INVALID_CONFIGURATION;

    int n[max_rank];
    if (order == slowest_first) std::reverse_copy(lengths, lengths + dimension, n);
    else std::copy(lengths, lengths + dimension, n);
    const bool real = domain == DFTI_REAL;
    const auto creator = precision == DFTI_DOUBLE ? (real ? zqr_dft_dfti_create_drmd : zqr_dft_dfti_create_dcmd)
                                                  : (real ? zqr_dft_dfti_create_srmd : zqr_dft_dfti_create_scmd);
    const int status = creator(handle, dimension, n);
    if (!status) zqr_dft_bless_node_omp(*handle);
    return status;
}

// One-dimensional transforms created as such are offered to more backends.
int create_1d(DftNode** handle, int precision, int domain, int length)
{
    if (!handle) return DFTI_INCONSISTENT_CONFIGURATION;
    *handle = nullptr;
    if (length < 1) return DFTI_INVALID_CONFIGURATION;
    if (precision != DFTI_SINGLE && precision != DFTI_DOUBLE) return DFTI_INVALID_CONFIGURATION;
    if (domain != DFTI_COMPLEX && domain != DFTI_REAL) return DFTI_INVALID_CONFIGURATION;

    const bool real = domain == DFTI_REAL;
    const auto creator = precision == DFTI_DOUBLE ? (real ? zqr_dft_dfti_create_dr1d : zqr_dft_dfti_create_dc1d)
                                                  : (real ? zqr_dft_dfti_create_sr1d : zqr_dft_dfti_create_sc1d);
    const int status = creator(handle, length);
    if (!status) zqr_dft_bless_node_omp(*handle);
    return status;
}

int create_any(DftNode** handle, int precision, int domain, int dimension, ...)
{
    va_list rest;
    va_start(rest, dimension);
    int length;
    const int* lengths = &length;
    if (dimension == 1) length = va_arg(rest, int);
    else lengths = va_arg(rest, const int*);
    va_end(rest);
    return create(handle, precision, domain, dimension, lengths, slowest_first);
}

template <int precision> int create_1d_of(DftNode** handle, int domain, int length)
{
    return create_1d(handle, precision, domain, length);
}
template <int precision> int create_md_of(DftNode** handle, int domain, int dimension, const int* lengths)
{
    return create(handle, precision, domain, dimension, lengths, slowest_first);
}

// By address. The forms for one precision receive it as a number of that precision.
template <class Code> int code_of(Code precision)
{
    constexpr int own = sizeof(Code) == 8 ? DFTI_DOUBLE : DFTI_SINGLE;
    return precision == own ? own : 0;
}
template <> int code_of(int precision) { return precision; }

template <class Code>
int create_1d_at(DftNode** handle, const Code* precision, const int* domain, const int* dimension, const int* length)
{
    return create_1d(handle, code_of(*precision), *domain, *dimension == 1 ? *length : 0);
}
template <class Code>
int create_md_at(DftNode** handle, const Code* precision, const int* domain, const int* dimension, const int* lengths)
{
    return create(handle, code_of(*precision), *domain, *dimension, lengths, fastest_first);
}

// ---- Commit, copy, free

int commit(DftNode* node)
{
    if (!is_node(node)) return DFTI_BAD_DESCRIPTOR;
    if (!node->methods->commit) return DFTI_ZQR_INTERNAL_ERROR;
    const int status = node->methods->commit(node);
    zqr_dft_dfti_verbose(node);
    return status;
}
int commit_at(DftNode** handle) { return handle ? commit(*handle) : DFTI_BAD_DESCRIPTOR; }

int copy(DftNode* node, DftNode** out)
{
    if (!is_node(node)) return DFTI_BAD_DESCRIPTOR;
    if (!out) return DFTI_INCONSISTENT_CONFIGURATION;
    DftNode* twin;
    if (const int status = node->methods->copy(node, &twin)) return status;
    if (node->commit_status == DFTI_COMMITTED) {
        if (const int status = twin->methods->commit(twin)) {
            twin->destroy(twin);
            return status;
        }
    }
    *out = twin;
    return DFTI_NO_ERROR;
}
int copy_at(DftNode** handle, DftNode** out) { return handle ? copy(*handle, out) : DFTI_INCONSISTENT_CONFIGURATION; }

int free_at(DftNode** handle)
{
    if (!handle) return DFTI_INCONSISTENT_CONFIGURATION;
    DftNode* node = *handle;
    if (!is_node(node)) return DFTI_BAD_DESCRIPTOR;
    if (node->destroy) node->destroy(node);
    *handle = nullptr;
    return DFTI_NO_ERROR;
}

// ---- Compute

template <ComputeEntry DftNode::*entry> int compute(DftNode* node, void* first, ...)
{
    if (!is_node(node)) return DFTI_BAD_DESCRIPTOR;
    if (!first) return DFTI_INCONSISTENT_CONFIGURATION;
    void* data[4] = {first};
    va_list rest;
    va_start(rest, first);
    bool missing = false;
    for (int i = 1; i < node->nioargs && !missing; i++) missing = !(data[i] = va_arg(rest, void*));
    va_end(rest);
    if (missing) return DFTI_INCONSISTENT_CONFIGURATION;
    if (!(node->*entry)) return DFTI_INVALID_CONFIGURATION;
    return (node->*entry)(node, data[0], data[1], data[2], data[3]);
}

template <ComputeEntry DftNode::*entry, class... Data> int compute_at(DftNode** handle, Data... pointers)
{
    if (!handle || !is_node(*handle)) return DFTI_BAD_DESCRIPTOR;
    DftNode* node = *handle;
    if (node->nioargs != sizeof...(Data)) return DFTI_INCONSISTENT_CONFIGURATION;
    if (!(node->*entry)) return DFTI_INVALID_CONFIGURATION;
    void* const data[4] = {pointers...};
    return (node->*entry)(node, data[0], data[1], data[2], data[3]);
}

// ---- Errors

int same_class(int status, int error_class) { return status == error_class; }
int same_class_at(const int* status, const int* error_class) { return *status == *error_class; }

const char* message(int status)
{
    constexpr int first = 761, known = 10;
    return zqr_serv_get_msg(first + (status >= 0 && status < known ? status : known), 0);
}

// Fills n characters, without a terminator.
int message_at(char* text, int n, const int* status)
{
    if (n <= 0) return 0;
    memset(text, ' ', n);
    if (const char* m = message(*status)) memcpy(text, m, zqr_serv_strnlen_s(m, n));
    return 0;
}

} // namespace

#define BOTH_NAMES(name, lower, ...) ZQR_EXPORT_AS(name, __VA_ARGS__) ZQR_EXPORT_AS(zqr_dft_##lower, __VA_ARGS__)
BOTH_NAMES(DftiCreateDescriptor, dfticreatedescriptor, create_any)
BOTH_NAMES(DftiCreateDescriptor_d_1d, dfticreatedescriptor_d_1d, create_1d_of<DFTI_DOUBLE>)
BOTH_NAMES(DftiCreateDescriptor_s_1d, dfticreatedescriptor_s_1d, create_1d_of<DFTI_SINGLE>)
BOTH_NAMES(DftiCreateDescriptor_d_md, dfticreatedescriptor_d_md, create_md_of<DFTI_DOUBLE>)
BOTH_NAMES(DftiCreateDescriptor_s_md, dfticreatedescriptor_s_md, create_md_of<DFTI_SINGLE>)
BOTH_NAMES(DftiCommitDescriptor, dfticommitdescriptor, commit)
BOTH_NAMES(DftiComputeForward, dfticomputeforward, compute<&DftNode::compute_forward>)
BOTH_NAMES(DftiComputeBackward, dfticomputebackward, compute<&DftNode::compute_backward>)
BOTH_NAMES(DftiCopyDescriptor, dfticopydescriptor, copy)
BOTH_NAMES(DftiFreeDescriptor, dftifreedescriptor, free_at)
BOTH_NAMES(DftiErrorClass, dftierrorclass, same_class)
BOTH_NAMES(DftiErrorMessage, dftierrormessage, message)

#define AT(name, ...) ZQR_EXPORT_AS(zqr_dft_dfti_##name, __VA_ARGS__)
AT(create_descriptor_1d, create_1d_at<int>)
AT(create_descriptor_d_1d, create_1d_at<double>)
AT(create_descriptor_s_1d, create_1d_at<float>)
AT(create_descriptor_highd, create_md_at<int>)
AT(create_descriptor_d_md, create_md_at<double>)
AT(create_descriptor_s_md, create_md_at<float>)
AT(commit_descriptor_external, commit_at)
AT(copy_descriptor_external, copy_at)
AT(free_descriptor_external, free_at)
AT(error_class_external, same_class_at)
AT(error_message_external, message_at)

#define FORWARD(types, ...) AT(compute_forward_##types, compute_at<&DftNode::compute_forward, __VA_ARGS__>)
#define BACKWARD(types, ...) AT(compute_backward_##types, compute_at<&DftNode::compute_backward, __VA_ARGS__>)
#define IN_PLACE(types) FORWARD(types, void*) BACKWARD(types, void*)
#define SPLIT(types) FORWARD(types, void*, void*, void*, void*) BACKWARD(types, void*, void*, void*, void*)
IN_PLACE(c) IN_PLACE(d) IN_PLACE(s) IN_PLACE(z)
FORWARD(cc, void*, void*) FORWARD(dd, void*, void*) FORWARD(dz, void*, void*)
FORWARD(sc, void*, void*) FORWARD(ss, void*, void*) FORWARD(zz, void*, void*)
BACKWARD(cc, void*, void*) BACKWARD(cs, void*, void*) BACKWARD(dd, void*, void*)
BACKWARD(ss, void*, void*) BACKWARD(zd, void*, void*) BACKWARD(zz, void*, void*)
SPLIT(dddd) SPLIT(ssss)

} // namespace zqr::dft
