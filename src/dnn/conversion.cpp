// From one layout to another.
#include "dnn/copy.h"

namespace zqr::dnn {
namespace {

template <class T> struct Conversion : DnnPrimitive {
    DnnLayout from, to;
    unsigned block;  // elements to copy as they lie, gaps included, where the layouts are the same; else 0
    unsigned clear;  // elements of the destination to clear first: padding and lanes without a channel
    Walk walk;

    int run(void** resources) { return convert(this, (const T*)resources[DNN_SRC], (T*)resources[DNN_DST]); }
    DnnLayout layout(unsigned slot) const { return slot == DNN_SRC ? from : to; }

    bool plan();
};

template <class T> int convert(Conversion<T>* c, const T* from, T* to)
{
    if (c->block) {
        memcpy(to, from, c->block * sizeof(T));
        return DNN_SUCCESS;
    }
    share<T>(c->clear, [=](unsigned begin, unsigned end, unsigned) { std::fill(to + begin, to + end, T(0)); });
    copy(c->walk, from, to);
    return DNN_SUCCESS;
}

struct FilterSizes { unsigned width, height, inputs, outputs; };

bool filter_sizes(const DnnLayout& l, FilterSizes& f)
{
    if (l.format == DNN_NBX_FILTER_FORWARD) {
        f = {l.sizes[1], l.sizes[2], l.sizes[3], l.sizes[0] * l.sizes[4]};
        return l.dimension == 5;
    }
    Shape s;
    if (!describe(l, s) || s.rank < 4 || s.rank > 5) return false;
    f = {s.dim[0].n, s.dim[1].n, s.dim[2].n, s.dim[3].n * (s.rank == 5 ? s.dim[4].n : 1)};
    return true;
}

// Where the NBX formats put a filter. Blocks hold the output channels of a register, backward ones as many input
// channels too; the order of the rest depends on whether the input channels fill their blocks.
template <class T> bool describe_filter(const DnnLayout& l, FilterSizes f, Shape& s)
{
    constexpr unsigned b = block_width<T>;
    const bool whole = f.inputs % b == 0;
    const unsigned plane = f.width * f.height;
    s = {};
    if (whole && l.format == DNN_NBX_FILTER_BACKWARD) {
        const unsigned groups = l.tail.nbx.groups, outputs = groups ? f.outputs / groups : 0;
        if (!groups || f.outputs % groups || outputs % b) return false;
        s.add(plain(f.width, b * b));
        s.add(plain(f.height, b * b * f.width));
        s.add({f.inputs, b, 1, b * outputs * plane});
        s.add({outputs, b, b, b * b * plane});
        s.add(plain(groups, f.inputs * outputs * plane));
    } else {
        s.add(plain(f.width, b));
        s.add(plain(f.height, b * f.width * (whole ? 1 : f.inputs)));
        s.add(plain(f.inputs, b * f.width * (whole ? f.height : 1)));
        s.add({f.outputs, b, 1, b * f.inputs * plane});
    }
    return s.elements() <= UINT32_MAX / sizeof(T) && s.extent() * sizeof(T) <= memory_size(l);
}

template <class T> bool Conversion<T>::plan()
{
    if (from.elementSize < sizeof(T) || to.elementSize < sizeof(T)) return false;
    if (from.format == to.format && from.dimension != to.dimension) return false;
    if (same(from, to) && (from.format == DNN_SIMPLE || is_filter(from))) {
        block = memory_size(from) / from.elementSize;
        if (block) return true;
    }
    // A filter has the sizes of its partner; of two filters the forward one tells them.
    const auto tells_less = [](const DnnLayout& l) { return is_filter(l) ? l.format : 0; };
    FilterSizes sizes;
    const bool sized = filter_sizes(tells_less(from) <= tells_less(to) ? from : to, sizes);
    const auto place = [&](const DnnLayout& l, Shape& s) {
        return is_filter(l) ? sized && describe_filter<T>(l, sizes, s) : usable<T>(l, s);
    };
    Shape a, b;
    if (!place(from, a) || !place(to, b) || !walk.plan(a, b, from.format == to.format)) return false;
    // Gaps of a simple destination may belong to a larger tensor; other formats promise zeros in theirs.
    if (to.format != DNN_SIMPLE) clear = std::max<unsigned>(memory_size(to) / to.elementSize, b.extent());
    if (clear == a.elements()) clear = 0;
    return true;
}

template <class T> int create(DnnPrimitive** out, const DnnLayout* from, const DnnLayout* to)
{
    if (!out || !from || !to) return DNN_BAD_ARGUMENT;
    if (from->flags || to->flags) return DNN_NOT_IMPLEMENTED;
    auto c = make<Conversion<T>>(conversion_kind, bit(DNN_SRC) | bit(DNN_DST));
    if (!c) return DNN_ALLOCATION_FAILED;
    c->from = *from, c->to = *to;
    if (!c->plan()) {
        zqr_serv_free(c);
        return DNN_BAD_ARGUMENT;
    }
    *out = c;
    return DNN_SUCCESS;
}

template <class T> int run(DnnPrimitive* conversion, void* source, void* destination)
{
    void* resources[] = {source, destination};
    return (sizeof(T) == 4 ? zqr_dnn_r7v_Execute_F32 : zqr_dnn_r7v_Execute_F64)(conversion, resources);
}

} // namespace

ZQR_DNN_EXPORT(ConversionCreate, create)
ZQR_DNN_EXPORT(ConversionExecute, run)

// One converter serves all pairs of formats; it was planned with the primitive.
#define CONVERTER(name) ZQR_DNN_EXPORT(doConversion##name, convert)
CONVERTER(Simplest)
CONVERTER(_Simple_To_Simple)
CONVERTER(_Simple_To_NBXData)
CONVERTER(_NBXData_To_Simple)
CONVERTER(_NBXData_To_NBXData)
CONVERTER(_Simple_To_NBXFilterFwd)
CONVERTER(_NBXFilterFwd_To_Simple)
CONVERTER(_Simple_To_NBXFilterBwd)
CONVERTER(_NBXFilterBwd_To_Simple)
CONVERTER(_NBXFilterFwd_To_NBXFilterBwd)
CONVERTER(_NBXFilterBwd_To_NBXFilterFwd)

} // namespace zqr::dnn
