// Tensors joined to one by their channels, and one cut into several.
#include "dnn/copy.h"

namespace zqr::dnn {
namespace {

constexpr unsigned most_parts = 8;

template <class T> struct Channels : DnnPrimitive {
    DnnLayout whole, part[most_parts];
    unsigned parts;

    int run(void** resources);
    DnnLayout layout(unsigned slot) const { return slot < DNN_MULTIPLE_SRC ? whole : part[slot % 8]; }
};

// Some channels of a tensor. They do not begin inside a block unless they end there.
Shape channels(Shape s, unsigned first, unsigned n)
{
    Dim& d = s.dim[s.rank - 2];
    s.start += d.at(first), d.n = n;
    return s;
}

template <class T> int Channels<T>::run(void** resources)
{
    const bool join = kind == concat_kind;
    Shape all, some;
    Walk walk;
    describe(whole, all);
    unsigned first = 0;
    for (unsigned i = 0; i < parts; i++) {
        describe(part[i], some);
        const unsigned n = some.dim[some.rank - 2].n, block = all.dim[all.rank - 2].block;
        const unsigned at_once = first % block == 0 || n <= block - first % block ? n : 1;
        for (unsigned k = 0; k < n; k += at_once, first += at_once) {
            const Shape a = channels(all, first, at_once), b = channels(some, k, at_once);
            if (join) walk.plan(b, a), copy(walk, (T*)resources[DNN_MULTIPLE_SRC + i], (T*)resources[DNN_DST]);
            else walk.plan(a, b), copy(walk, (T*)resources[DNN_SRC], (T*)resources[DNN_MULTIPLE_DST + i]);
        }
    }
    return DNN_SUCCESS;
}

template <class T> int run(Channels<T>* p, void** resources) { return p->run(resources); }

template <class T> int create_concat(DnnPrimitive** out, void*, unsigned count, DnnLayout* const* layouts)
{
    if (!out || !layouts || !count || count > most_parts) return DNN_BAD_ARGUMENT;
    Shape first, next;
    uint64_t channels = 0;
    bool any_blocks = false, all_whole = true;
    for (unsigned i = 0; i < count; i++) {
        const DnnLayout* l = layouts[i];
        if (!l) return DNN_BAD_ARGUMENT;
        if (l->flags) return DNN_NOT_IMPLEMENTED;
        const bool blocks = l->format == DNN_NBX_DATA;
        if (l->format > DNN_NBX_DATA || l->dimension != (blocks ? 5 : 4)) return DNN_BAD_ARGUMENT;
        if (!usable<T>(*l, next)) return DNN_BAD_ARGUMENT;
        if (!i) first = next;
        for (int k : {0, 1, 3}) {
            if (next.dim[k].n != first.dim[k].n) return DNN_BAD_ARGUMENT;
        }
        channels += next.dim[2].n;
        any_blocks |= blocks, all_whole &= next.dim[2].n % block_width<T> == 0;
    }
    const unsigned width = first.dim[0].n, height = first.dim[1].n, images = first.dim[3].n, total = channels;
    const DnnLayout whole = any_blocks && all_whole ? nbx_layout<T>(width, height, total, images)
                                                    : simple_layout<T>({width, height, total, images});
    if (total != channels || !usable<T>(whole)) return DNN_BAD_ARGUMENT;
    auto p = make<Channels<T>>(concat_kind, bit(DNN_DST) | (bit(count) - 1) << DNN_MULTIPLE_SRC);
    if (!p) return DNN_ALLOCATION_FAILED;
    p->whole = whole, p->parts = count;
    for (unsigned i = 0; i < count; i++) p->part[i] = *layouts[i];
    *out = p;
    return DNN_SUCCESS;
}

template <class T>
int create_split(DnnPrimitive** out, void*, unsigned count, const DnnLayout* source, const unsigned* channels)
{
    if (!out || !source || !channels) return DNN_BAD_ARGUMENT;
    if (source->flags) return DNN_NOT_IMPLEMENTED;
    Shape s;
    if (!count || count >= most_parts || source->format > DNN_NBX_DATA || !usable<T>(*source, s) || s.rank < 2)
        return DNN_BAD_ARGUMENT;
    const bool blocks = source->format == DNN_NBX_DATA;
    if (blocks && (source->tail.nbx.padW || source->tail.nbx.padH)) return DNN_BAD_ARGUMENT;
    uint64_t total = 0;
    for (unsigned i = 0; i < count; i++) total += channels[i];
    if (total != s.dim[s.rank - 2].n) return DNN_BAD_ARGUMENT;
    auto p = make<Channels<T>>(split_kind, bit(DNN_SRC) | (bit(count) - 1) << DNN_MULTIPLE_DST);
    if (!p) return DNN_ALLOCATION_FAILED;
    p->whole = *source, p->parts = count;
    for (unsigned i = 0; i < count; i++) {
        unsigned sizes[32];
        for (unsigned k = 0; k < s.rank; k++) sizes[k] = s.dim[k].n;
        sizes[s.rank - 2] = channels[i];
        p->part[i] = blocks ? nbx_layout<T>(sizes[0], sizes[1], channels[i], sizes[3])
                            : simple_layout<T>(s.rank, sizes);
    }
    *out = p;
    return DNN_SUCCESS;
}

} // namespace

ZQR_DNN_EXPORT(ConcatCreate, create_concat)
ZQR_DNN_EXPORT(concatExec, run)
ZQR_DNN_EXPORT(SplitCreate, create_split)
ZQR_DNN_EXPORT(splitSimpleExecute, run)
ZQR_DNN_EXPORT(splitNBXExecute, run)

} // namespace zqr::dnn
