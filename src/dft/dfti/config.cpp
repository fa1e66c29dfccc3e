// Configuration values by number: DftiSetValue, DftiGetValue and their forms by address, one per type of value.
#include "dft/dfti/node.h"
#include "services/core.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>

extern "C" int zqr_dft_dfti_get_version_string(char* text, int n);

namespace zqr::dft {
namespace {

constexpr int version_size = 198;

int handle_error(DftNode** handle)
{
    if (!handle) return DFTI_INCONSISTENT_CONFIGURATION;
    return *handle && (*handle)->magic == DFT_MAGIC ? DFTI_NO_ERROR : DFTI_BAD_DESCRIPTOR;
}

// ---- Integers

constexpr uint64_t any = ~0ull;
template <class... Value> constexpr uint64_t values(Value... v) { return ((1ull << v) | ...); }

// A parameter that is a field of the node. Nothing allowed: it can only be read.
struct Field {
    int parameter;
    int DftNode::*field;
    uint64_t allowed = 0, unimplemented = 0;
    bool every_dimension = true;  // the records of the dimensions keep copies
};

constexpr Field fields[] = {
    {DFTI_FORWARD_DOMAIN, &DftNode::forward_domain},
    {DFTI_DIMENSION, &DftNode::rank},
    {DFTI_PRECISION, &DftNode::precision},
    {DFTI_COMPLEX_STORAGE, &DftNode::complex_storage, values(DFTI_COMPLEX_COMPLEX, DFTI_REAL_REAL),
     values(DFTI_COMPLEX_REAL, DFTI_REAL_COMPLEX)},
    {DFTI_REAL_STORAGE, &DftNode::real_storage, values(DFTI_REAL_REAL), values(DFTI_REAL_COMPLEX)},
    {DFTI_CONJUGATE_EVEN_STORAGE, &DftNode::conjugate_even_storage, values(DFTI_COMPLEX_COMPLEX, DFTI_COMPLEX_REAL),
     values(DFTI_REAL_COMPLEX, DFTI_REAL_REAL)},
    {DFTI_PLACEMENT, &DftNode::placement, values(DFTI_INPLACE, DFTI_NOT_INPLACE)},
    {DFTI_WORKSPACE, &DftNode::workspace, values(DFTI_ALLOW, DFTI_AVOID), 0, false},
    {DFTI_ORDERING, &DftNode::ordering, values(DFTI_ORDERED, DFTI_BACKWARD_SCRAMBLED), values(DFTI_FORWARD_SCRAMBLED)},
    {DFTI_TRANSPOSE, &DftNode::transpose},
    {DFTI_PACKED_FORMAT, &DftNode::packed_format,
     values(DFTI_CCS_FORMAT, DFTI_PACK_FORMAT, DFTI_PERM_FORMAT, DFTI_CCE_FORMAT)},
    {DFTI_COMMIT_STATUS, &DftNode::commit_status},
    {DFTI_NUMBER_OF_USER_THREADS, &DftNode::number_of_user_threads, any},
};

// A parameter that the node's methods set and get.
struct Method {
    int parameter;
    int (*NodeMethods::*set)(DftNode*, int);
    int (*NodeMethods::*get)(DftNode*, int*);
};

constexpr Method methods[] = {
    {DFTI_NUMBER_OF_TRANSFORMS, &NodeMethods::set_number_of_transforms, &NodeMethods::get_number_of_transforms},
    {DFTI_INPUT_DISTANCE, &NodeMethods::set_input_distance, &NodeMethods::get_input_distance},
    {DFTI_OUTPUT_DISTANCE, &NodeMethods::set_output_distance, &NodeMethods::get_output_distance},
    {DFTI_THREAD_LIMIT, &NodeMethods::set_thread_limit, &NodeMethods::get_thread_limit},
};

template <class Entry, size_t n> const Entry* find(const Entry (&table)[n], int parameter)
{
    const Entry* e = std::find_if(table, table + n, [=](const Entry& e) { return e.parameter == parameter; });
    return e == table + n ? nullptr : e;
}

int set_field(DftNode* node, const Field& f, int value)
{
    const auto in = [=](uint64_t set) { return set == any || (value >= 0 && value < 64 && set >> value & 1); };
    if (in(f.unimplemented)) return DFTI_UNIMPLEMENTED;
    if (!in(f.allowed)) return DFTI_INCONSISTENT_CONFIGURATION;
    if (f.parameter == DFTI_ORDERING && value != DFTI_ORDERED && node->forward_domain == DFTI_REAL)
        return DFTI_UNIMPLEMENTED;
    const bool cce = f.parameter == DFTI_CONJUGATE_EVEN_STORAGE && value == DFTI_COMPLEX_COMPLEX;
    for (DftNode* d = node; d; d = f.every_dimension ? d->next_dimension : nullptr) {
        d->*f.field = value;
        if (cce) d->packed_format = DFTI_CCE_FORMAT;
    }
    return DFTI_NO_ERROR;
}

// Uncommits whatever comes of it. The plans stay until the next commit.
int set_int(DftNode** handle, const int* parameter, const int* value)
{
    if (const int error = handle_error(handle)) return error;
    DftNode* node = *handle;
    node->flags &= ~direct_call;
    node->commit_status = DFTI_UNCOMMITTED;
    node->compute_forward = node->compute_backward = nullptr;

    if (const Field* f = find(fields, *parameter)) return set_field(node, *f, *value);
    if (const Method* m = find(methods, *parameter)) return (node->methods->*m->set)(node, *value);
    if (*parameter != DFTI_DESTROY_INPUT || (*value != DFTI_ALLOW && *value != DFTI_AVOID))
        return DFTI_INCONSISTENT_CONFIGURATION;
    if (*value == DFTI_ALLOW) node->destroy_input_flags |= destroy_input_allowed;
    else node->destroy_input_flags &= ~destroy_input_allowed;
    return DFTI_NO_ERROR;
}

int get_int(DftNode** handle, const int* parameter, int* value)
{
    if (const int error = handle_error(handle)) return error;
    DftNode* node = *handle;
    if (const Method* m = find(methods, *parameter)) return (node->methods->*m->get)(node, value);
    if (const Field* f = find(fields, *parameter)) *value = node->*f->field;
    else if (*parameter == DFTI_DESTROY_INPUT)
        *value = node->destroy_input_flags & destroy_input_allowed ? DFTI_ALLOW : DFTI_AVOID;
    else if (*parameter == DFTI_LENGTHS && node->rank == 1) return node->methods->get_lengths(node, value);
    else return DFTI_INCONSISTENT_CONFIGURATION;
    return DFTI_NO_ERROR;
}

// ---- Vectors, with the fastest dimension first

// The creators of single kinds accept any rank, but no caller has room for more than this.
constexpr int max_rank = 7;

int set_vector(DftNode** handle, const int* parameter, const int* vector)
{
    if (const int error = handle_error(handle)) return error;
    DftNode* node = *handle;
    if (!vector || node->rank > max_rank) return DFTI_INCONSISTENT_CONFIGURATION;
    if (*parameter == DFTI_INPUT_STRIDES) return node->methods->set_input_strides(node, vector);
    if (*parameter == DFTI_OUTPUT_STRIDES) return node->methods->set_output_strides(node, vector);
    return DFTI_INCONSISTENT_CONFIGURATION;
}

int get_vector(DftNode** handle, const int* parameter, int* vector)
{
    if (const int error = handle_error(handle)) return error;
    DftNode* node = *handle;
    if (!vector || node->rank > max_rank) return DFTI_INCONSISTENT_CONFIGURATION;
    if (*parameter == DFTI_LENGTHS) return node->methods->get_lengths(node, vector);
    if (*parameter == DFTI_INPUT_STRIDES) return node->methods->get_input_strides(node, vector);
    if (*parameter == DFTI_OUTPUT_STRIDES) return node->methods->get_output_strides(node, vector);
    return DFTI_INCONSISTENT_CONFIGURATION;
}

// ---- Scales

template <class T> int set_real(DftNode** handle, const int* parameter, const T* value)
{
    if (const int error = handle_error(handle)) return error;
    return (*handle)->methods->set_scale(*handle, *value, *parameter);
}

template <class T> int get_real(DftNode** handle, const int* parameter, T* value)
{
    if (const int error = handle_error(handle)) return error;
    double scale;
    const int status = (*handle)->methods->get_scale(*handle, &scale, *parameter);
    if (!status) *value = scale;
    return status;
}

// ---- Texts, filled with blanks

int set_text(DftNode** handle, const int* parameter, const char* text, int n)
{
    if (const int error = handle_error(handle)) return error;
    if (*parameter != DFTI_DESCRIPTOR_NAME) return DFTI_INCONSISTENT_CONFIGURATION;
    return (*handle)->methods->set_name(*handle, text, n, ' ');
}

int get_text(DftNode** handle, const int* parameter, char* text, int n)
{
    n = std::max(n, 0);
    if (*parameter == DFTI_VERSION) {
        memset(text, ' ', n);
        return zqr_dft_dfti_get_version_string(text, n);
    }
    if (const int error = handle_error(handle)) return error;
    if (*parameter != DFTI_DESCRIPTOR_NAME) return DFTI_INCONSISTENT_CONFIGURATION;
    memset(text, ' ', n);
    return (*handle)->methods->get_name(*handle, text, n);
}

// ---- By value: any type, vectors with the slowest dimension first

bool is_strides(int parameter) { return parameter == DFTI_INPUT_STRIDES || parameter == DFTI_OUTPUT_STRIDES; }

int set_value(DftNode* node, int parameter, ...)
{
    if (handle_error(&node)) return DFTI_BAD_DESCRIPTOR;
    va_list rest;
    va_start(rest, parameter);
    int status = DFTI_INCONSISTENT_CONFIGURATION;
    switch (parameter) {
    case DFTI_FORWARD_SCALE:
    case DFTI_BACKWARD_SCALE: {
        const double scale = va_arg(rest, double);
        status = set_real(&node, &parameter, &scale);
        break;
    }
    case DFTI_INPUT_STRIDES:
    case DFTI_OUTPUT_STRIDES:
        if (const int* strides = va_arg(rest, const int*); strides && node->rank <= max_rank) {
            int own[1 + max_rank] = {*strides};
            std::reverse_copy(strides + 1, strides + 1 + node->rank, own + 1);
            status = set_vector(&node, &parameter, own);
        }
        break;
    case DFTI_DESCRIPTOR_NAME:
        if (const char* name = va_arg(rest, const char*)) {
            status = node->methods->set_name(node, name, zqr_serv_strnlen_s(name, 4096), 0);
        }
        break;
    case DFTI_DIMENSION:
        break;
    default:
        if (find(fields, parameter) || find(methods, parameter) || parameter == DFTI_DESTROY_INPUT) {
            const int value = va_arg(rest, int);
            status = set_int(&node, &parameter, &value);
        }
    }
    va_end(rest);
    return status;
}

int get_value(DftNode* node, int parameter, void* value)
{
    if (parameter == DFTI_VERSION) {
        if (!value) return DFTI_INCONSISTENT_CONFIGURATION;
        auto* text = (char*)value;
        memset(text, 0, version_size);
        zqr_dft_dfti_get_version_string(text, version_size);
        text[version_size - 1] = 0;
        return DFTI_NO_ERROR;
    }
    if (handle_error(&node)) return DFTI_BAD_DESCRIPTOR;
    if (!value) return DFTI_INCONSISTENT_CONFIGURATION;

    if (parameter == DFTI_FORWARD_SCALE || parameter == DFTI_BACKWARD_SCALE) {
        return node->precision == DFTI_SINGLE ? get_real(&node, &parameter, (float*)value)
                                              : get_real(&node, &parameter, (double*)value);
    }
    if (parameter == DFTI_LENGTHS || is_strides(parameter)) {
        int own[1 + max_rank];
        const int status = get_vector(&node, &parameter, own), offsets = is_strides(parameter);
        if (status) return status;
        std::copy(own, own + offsets, (int*)value);
        std::reverse_copy(own + offsets, own + offsets + node->rank, (int*)value + offsets);
        return DFTI_NO_ERROR;
    }
    if (parameter == DFTI_DESCRIPTOR_NAME) {
        auto* text = (char*)value;
        node->methods->get_name(node, text, sizeof node->name);
        text[sizeof node->name - 1] = 0;
        return DFTI_NO_ERROR;
    }
    return get_int(&node, &parameter, (int*)value);
}

} // namespace

ZQR_EXPORT_AS(DftiSetValue, set_value)
ZQR_EXPORT_AS(DftiGetValue, get_value)
ZQR_EXPORT_AS(zqr_dft_dftisetvalue, set_value)
ZQR_EXPORT_AS(zqr_dft_dftigetvalue, get_value)

#define AT(type, ...)                                        \
    ZQR_EXPORT_AS(zqr_dft_dfti_set_value_##type, set_##__VA_ARGS__) \
    ZQR_EXPORT_AS(zqr_dft_dfti_get_value_##type, get_##__VA_ARGS__)
AT(intval, int)
AT(intvec, vector)
AT(dblval, real<double>)
AT(sglval, real<float>)
AT(chars, text)

} // namespace zqr::dft
