// Convolutions of images: their sizes, and who computes them.
#include "dnn/convolution.h"

namespace zqr::dnn {
namespace {

// Without trailing offsets the last window ends at or behind the last input, by less than two windows. Callers rely on
// which sizes pass, also where a difference wraps around: hence the unsigned arithmetic.
bool trailing_offset(unsigned size, unsigned outputs, unsigned filter, unsigned step, int leading, int& trailing)
{
    trailing = leading;
    if ((size - filter - 2u * leading) / step + 1 == outputs) return true;
    const unsigned span = filter + (outputs - 1) * step;
    const int rest = span + leading - size;
    trailing = 0u - rest;
    return span >= size && rest >= 0 && unsigned(rest) < 2 * filter;
}

// Whether the windows make so many outputs, with places in the padding and distances that an int can tell.
bool fits(unsigned size, unsigned outputs, unsigned filter, unsigned step, int leading, int trailing)
{
    const int64_t from_first = int64_t(size) - leading, end = int64_t(size) - trailing, padded = end - leading;
    return (size - leading - trailing - filter) / step + 1 == outputs && padded >= int64_t(filter) - !outputs &&
           std::max({from_first, end, padded}) <= INT32_MAX;
}

// The new primitive of this direction, if its sizes are sound.
template <class T>
int create(DnnPrimitive** out, Direction direction, unsigned groups, const unsigned* source,
           const unsigned* destination, const unsigned* filter, Side width, Side height)
{
    auto c = make<Convolution<T>>(groups_convolution + direction, direction_slots[direction]);
    if (!c) return DNN_ALLOCATION_FAILED;
    c->source = simple_layout<T>(4, source);
    c->destination = simple_layout<T>(4, destination);
    c->filter = simple_layout<T>(groups > 1 ? 5 : 4, filter);
    c->bias = simple_layout<T>({destination[2]});
    if (!c->template usable_layouts<T>()) {
        zqr_serv_free(c);
        return DNN_BAD_ARGUMENT;
    }
    c->images = destination[3], c->groups = groups, c->inputs = filter[2], c->outputs = filter[3];
    c->width = width, c->height = height;
    // Where images are one pixel wide, their columns are rows, and long rows are quick.
    if (width.in == 1 && width.out == 1 && width.filter == 1 && !width.first) std::swap(c->width, c->height);
    for (const auto use : {use_batches<T>, use_planes<T>, use_products<T>, use_definition<T>}) {
        if (!use(c)) break;
    }
    *out = c;
    return DNN_SUCCESS;
}

template <class T, Direction direction>
int create_in_groups(DnnPrimitive** out, void*, unsigned algorithm, unsigned groups, unsigned dimension,
                     const unsigned* source, const unsigned* destination, const unsigned* filter, const unsigned* steps,
                     const int* offsets, unsigned border)
{
    if (dimension != 4) return DNN_UNSUPPORTED_DIMENSION;
    if (!out || !source || !destination || !filter || !steps || !offsets) return DNN_BAD_ARGUMENT;
    if (border != DNN_LEADING_OFFSETS && border != DNN_ALL_OFFSETS) return DNN_NOT_IMPLEMENTED;
    if (algorithm != DNN_CONVOLUTION) return DNN_NOT_IMPLEMENTED;
    if (!groups || (groups > 1 && groups != filter[4])) return DNN_BAD_ARGUMENT;
    Side side[2];
    int trailing[2];
    for (int k = 0; k < 2; k++) {
        side[k] = {int(source[k]), int(destination[k]), int(filter[k]), int(steps[k]), offsets[k]};
        if (side[k].step <= 0) return DNN_BAD_ARGUMENT;
        if (border == DNN_ALL_OFFSETS) trailing[k] = offsets[2 + k];
        else if (!trailing_offset(source[k], destination[k], filter[k], steps[k], offsets[k], trailing[k]))
            return DNN_NOT_IMPLEMENTED;
    }
    if (source[3] != destination[3]) return DNN_BAD_ARGUMENT;
    for (int k = 0; k < 2; k++) {
        if (uint64_t(groups) * filter[2 + k] != (k ? destination : source)[2]) return DNN_BAD_ARGUMENT;
        if (!fits(source[k], destination[k], filter[k], steps[k], offsets[k], trailing[k])) return DNN_BAD_ARGUMENT;
    }
    return create<T>(out, direction, groups, source, destination, filter, side[0], side[1]);
}

template <class T, Direction direction>
int create_plain(DnnPrimitive** out, void* attributes, unsigned algorithm, unsigned dimension, const unsigned* source,
                 const unsigned* destination, const unsigned* filter, const unsigned* steps, const int* offsets,
                 unsigned border)
{
    return create_in_groups<T, direction>(out, attributes, algorithm, 1, dimension, source, destination, filter, steps,
                                          offsets, border);
}

// Groups make no difference here.
template <class T>
int create_bias_in_groups(DnnPrimitive** out, void*, unsigned algorithm, unsigned, unsigned dimension,
                          const unsigned* destination)
{
    if (dimension != 4) return DNN_UNSUPPORTED_DIMENSION;
    if (!out || !destination) return DNN_BAD_ARGUMENT;
    if (algorithm != DNN_CONVOLUTION) return DNN_NOT_IMPLEMENTED;
    const unsigned none[4] = {};
    const Side width = {.out = int(destination[0])}, height = {.out = int(destination[1])};
    return create<T>(out, backward_bias, 1, none, destination, none, width, height);
}

template <class T>
int create_bias(DnnPrimitive** out, void* attributes, unsigned algorithm, unsigned dimension,
                const unsigned* destination)
{
    return create_bias_in_groups<T>(out, attributes, algorithm, 1, dimension, destination);
}

} // namespace

#define CREATE(name, direction)                                                         \
    ZQR_DNN_EXPORT(ConvolutionCreate##name, create_plain, direction)                    \
    ZQR_DNN_EXPORT(GroupsConvolutionCreate##name, create_in_groups, direction)
CREATE(Forward, forward)
CREATE(ForwardBias, forward_bias)
CREATE(BackwardData, backward_data)
CREATE(BackwardFilter, backward_filter)
ZQR_DNN_EXPORT(ConvolutionCreateBackwardBias, create_bias)
ZQR_DNN_EXPORT(GroupsConvolutionCreateBackwardBias, create_bias_in_groups)

} // namespace zqr::dnn
