/*
 * Turns layout records into shapes, pairs the elements of two shapes, and creates, compares,
 * measures and serializes the records themselves. describe is the link between the two halves: it
 * reduces simple, blocked and nbx data layouts to one Dim per dimension, after which offsets,
 * extents and walks no longer depend on the format. Walk::plan then cuts two shapes into common
 * axes, or falls back to looking elements up by number. Layouts made by create are given back
 * through remove, buffers from allocate through release.
 */
#include "dnn/layout.h"
#include <cstring>

namespace zqr::dnn {

// ---- Shapes

unsigned Shape::offset(unsigned index) const
{
    // Splits the number into coordinates, first dimension fastest: in a 4 by 3 shape with strides
    // 2 and 10, element 6 is (2, 1) and lies at 2 * 2 + 1 * 10 = 14. An empty dimension ends the
    // loop before it could divide by zero.
    unsigned place = start;
    for (unsigned k = 0; k < rank && dim[k].n; k++) place += dim[k].at(index % dim[k].n), index /= dim[k].n;
    return place;
}

// Totals are capped here, so that one more product with a 32-bit size still fits into 64 bits.
constexpr uint64_t too_large = 1ull << 32;

uint64_t Shape::elements() const
{
    uint64_t total = 1;
    for (unsigned k = 0; k < rank; k++) {
        // Tested even after the total has reached the cap, so a later empty dimension still gives
        // 0.
        if (!dim[k].n) return 0;
        total = std::min(total * dim[k].n, too_large);
    }
    return total;
}

uint64_t Shape::extent() const
{
    // Without elements no place is needed, and d.n - 1 below would wrap.
    if (!elements()) return 0;
    uint64_t last = start;
    for (unsigned k = 0; k < rank; k++) {
        const Dim d = dim[k];
        const uint64_t c = d.n - 1, blocks = c / d.block;
        uint64_t farthest = blocks * d.between + c % d.block * d.inside;
        // The last block may be partly filled, and the end of the block before it may then lie
        // farther out. With 9 elements in blocks of 8, inside 4 and between 1, the last element is
        // at 1 but element 7 is at 28.
        if (blocks) farthest = std::max(farthest, (blocks - 1) * d.between + uint64_t(d.block - 1) * d.inside);
        last += std::min(farthest, too_large);
    }
    return last + 1;
}

bool describe(const DnnLayout& l, Shape& s)
{
    s = {};
    // Dimension 0 wraps to a huge number, so this one test refuses both 0 and more than 32.
    if (l.dimension - 1 > 31) return false;
    if (l.format == DNN_SIMPLE) {
        for (unsigned k = 0; k < l.dimension; k++) s.add(plain(l.sizes[k], l.strides[k]));
        return true;
    }
    if (l.format == DNN_BLOCKED) {
        const auto& b = l.tail.blocked;
        s.start = b.baseOffset;
        for (unsigned k = 0; k < l.dimension; k++) {
            // Dim divides by the block size.
            if (!b.blockSizes[k]) return false;
            // The strides come in pairs, the one between blocks first and the one inside a block
            // second.
            s.add({l.sizes[k], b.blockSizes[k], b.blockStrides[2 * k + 1], b.blockStrides[2 * k]});
        }
        return true;
    }
    if (l.format != DNN_NBX_DATA || l.dimension < 4 || l.dimension > 5) return false;
    // The sizes of this format include the padding on both sides, while the shape covers only what
    // lies within: width 34 with padW 1 leaves 32 columns, the first of them one column stride in.
    const uint64_t w = l.tail.nbx.padW, h = l.tail.nbx.padH, start = w * l.strides[1] + h * l.strides[2];
    const uint64_t channels = uint64_t(l.sizes[0]) * (l.dimension == 5 ? l.sizes[3] : 1);
    if (2 * w > l.sizes[1] || 2 * h > l.sizes[2] || std::max(start, channels) >= too_large) return false;
    s.start = start;
    s.add(plain(l.sizes[1] - 2 * w, l.strides[1]));
    s.add(plain(l.sizes[2] - 2 * h, l.strides[2]));
    // Five dimensions become four, as blocks and the channels in them are joined: with 4 to a
    // block, channel 6 lies at 1 * strides[3] + 2 * strides[0]. With four dimensions there is a
    // single block, so strides[3], that of the images, is never applied. The maximum avoids a
    // block size of 0.
    s.add({unsigned(channels), std::max(l.sizes[0], 1u), l.strides[0], l.strides[3]});
    s.add(plain(l.sizes[l.dimension - 1], l.strides[l.dimension - 1]));
    return true;
}

// ---- Walks

namespace {

// The axes of one dimension, cut so that no block is split. False where blocks cross.
bool add_axes(Dim from, Dim to, Walk& w)
{
    const unsigned n = from.n;
    // The smaller block must divide the larger, and the larger the whole. 16 elements in blocks of
    // 4 and 8 give axes of 4, 2 and 2; 10 elements in blocks of 4 are refused because of the last,
    // partial block.
    const unsigned less = std::min({from.block, to.block, n}), more = std::min(std::max(from.block, to.block), n);
    if (more % less || n % more) return false;
    w.axis[w.axes++] = {less, from.inside, to.inside};
    if (more > less) w.axis[w.axes++] = {more / less, from.at(less), to.at(less)};
    if (n > more) w.axis[w.axes++] = {n / more, from.at(more), to.at(more)};
    return true;
}

} // namespace

bool Walk::plan(const Shape& a, const Shape& b, bool inside)
{
    shape[0] = a, shape[1] = b;
    from = a.start, to = b.start;
    by_number = false;
    bool fits = a.rank == b.rank;
    for (unsigned k = 0; fits && k < a.rank; k++) fits = inside ? a.dim[k].n <= b.dim[k].n : a.dim[k].n == b.dim[k].n;
    // Other ranks or sizes can still be paired by number if the counts agree, as for 4 by 6 and 6
    // by 4. A part of a larger tensor cannot, since its numbers would mean other coordinates
    // there.
    if (!fits) {
        by_number = true;
        return !inside && a.elements() == b.elements();
    }
    // An empty shape fits too, and leaves the first axis without elements.
    axis[0] = {};
    if (!a.elements()) return true;
    axes = 0;
    for (unsigned k = 0; k < a.rank; k++) {
        // Cut to the size of the first shape, so that a lookup by number finds the same
        // coordinates in both.
        shape[1].dim[k].n = a.dim[k].n;
        by_number |= !add_axes(a.dim[k], b.dim[k], *this);
    }
    // Sorted without those of one element, then merged.
    Axis* end = std::remove_if(axis, axis + axes, [](Axis x) { return x.n == 1; });
    // Merging compares neighbours only, so the axes must be in order of their steps. The smallest
    // step in `to` becomes the row.
    std::sort(axis, end, [](Axis x, Axis y) { return x.to != y.to ? x.to < y.to : x.from < y.from; });
    // A single element still needs one axis to make a row.
    if (end == axis) *end++ = {1, 1, 1};
    axes = 1;
    for (const Axis* next = axis + 1; next < end; next++) {
        Axis& last = axis[axes - 1];
        // An axis that starts where the last one ends, in both tensors, prolongs it: 4 elements
        // with steps 1 and 1, then 8 with steps 4 and 4, become one row of 32. A gap in either
        // tensor keeps them apart.
        if (last.n * last.to == next->to && last.n * last.from == next->from) last.n *= next->n;
        else axis[axes++] = *next;
    }
    return true;
}

// ---- Operations on layouts

namespace {

unsigned range(const DnnLayout* l)
{
    unsigned most = 0, product = 1;
    // A simple layout without dimensions still counts its first size and stride.
    for (unsigned k = 0; k < std::max(l->dimension, l->format == DNN_SIMPLE ? 1u : 0u); k++) {
        const auto& b = l->tail.blocked;
        const unsigned size = l->sizes[k];
        product *= size;
        // Full blocks and the rest are measured apart: size 10 in blocks of 4 with strides 4 and 1
        // gives the larger of 8 and 2, though 10 places are used. memory_size therefore asks
        // extent as well.
        if (l->format != DNN_BLOCKED) most = std::max(most, size * l->strides[k]);
        else most = std::max({most, size / b.blockSizes[k] * b.blockStrides[2 * k],
                              size % b.blockSizes[k] * b.blockStrides[2 * k + 1]});
    }
    return l->format == DNN_NBX_DATA ? product : most;
}

unsigned offset(const DnnLayout* l, unsigned index)
{
    Shape shape;
    // Layouts without a shape of their own, such as filters, give 0.
    return describe(*l, shape) ? shape.offset(index) : 0;
}

// Copies the record into memory that remove frees, and sets the two functions, which a
// deserialized record lacks.
int create(DnnLayout** out, const DnnLayout& layout)
{
    void* memory = zqr_serv_malloc(sizeof(DnnLayout), 64);
    if (!memory) return DNN_ALLOCATION_FAILED;
    *out = new (memory) DnnLayout(layout);
    (*out)->rangePhysical = range, (*out)->offsetLogical = offset;
    return DNN_SUCCESS;
}

template <class T>
int fill_simple(DnnLayout* l, unsigned flags, unsigned dimension, const unsigned* sizes, const unsigned* strides)
{
    if (!l || !sizes) return DNN_BAD_ARGUMENT;
    if (dimension > 32) return DNN_UNSUPPORTED_DIMENSION;
    l->format = DNN_SIMPLE, l->flags = flags, l->dimension = dimension, l->elementSize = sizeof(T);
    l->rangePhysical = range, l->offsetLogical = offset;
    std::copy_n(sizes, dimension, l->sizes);
    if (strides) std::copy_n(strides, dimension, l->strides);
    else {
        l->strides[0] = 1;
        // Sizes {4, 3, 2} give strides 1, 4 and 12.
        for (unsigned k = 1; k < dimension; k++) l->strides[k] = l->strides[k - 1] * sizes[k - 1];
    }
    return DNN_SUCCESS;
}

template <class T>
int fill_blocked(DnnLayout* l, unsigned flags, unsigned dimension, const unsigned* sizes, const unsigned* block_sizes,
                 const unsigned* block_strides, unsigned base_offset)
{
    // Block sizes and block strides must be given together or not at all.
    if (!l || !sizes || !block_sizes != !block_strides) return DNN_BAD_ARGUMENT;
    if (dimension > 32) return DNN_UNSUPPORTED_DIMENSION;
    if (block_sizes && std::count(block_sizes, block_sizes + dimension, 0u)) return DNN_BAD_ARGUMENT;
    // l->strides is not written: describe, range and same read the strides of a blocked layout
    // from its tail.
    l->format = DNN_BLOCKED, l->flags = flags, l->dimension = dimension, l->elementSize = sizeof(T);
    l->rangePhysical = range, l->offsetLogical = offset;
    std::copy_n(sizes, dimension, l->sizes);
    auto& b = l->tail.blocked;
    b.physicalDimension = dimension, b.baseOffset = base_offset;
    for (unsigned k = 0, dense = 1; k < dimension; dense *= sizes[k++]) {
        // Without block sizes each block is one element, so the dense strides go between blocks.
        b.blockSizes[k] = block_sizes ? block_sizes[k] : 1;
        b.blockStrides[2 * k] = block_sizes ? block_strides[2 * k] : dense;
        b.blockStrides[2 * k + 1] = block_sizes ? block_strides[2 * k + 1] : 1;
        // A dimension that is really cut into blocks counts twice: four dimensions, one of them in
        // blocks of 8, make five physical ones.
        b.physicalDimension += b.blockSizes[k] != 1;
    }
    return DNN_SUCCESS;
}

template <class T>
int create_simple(DnnLayout** out, unsigned dimension, const unsigned* sizes, const unsigned* strides)
{
    if (!out || !sizes || !strides) return DNN_BAD_ARGUMENT;
    if (!dimension || dimension > 32) return DNN_UNSUPPORTED_DIMENSION;
    DnnLayout layout = {};
    // The status can be dropped, as the checks above cover those of fill_simple.
    fill_simple<T>(&layout, 0, dimension, sizes, strides);
    return create(out, layout);
}

int create_from_primitive(DnnLayout** out, DnnPrimitive* p, unsigned slot)
{
    if (!out || !p || !p->getLayoutHarness || !known(p->kind)) return DNN_BAD_ARGUMENT;
    return p->getLayoutHarness(p, out, slot);
}

int remove(DnnLayout* layout)
{
    // A layout with flags is refused and stays alive; null counts as success.
    if (layout && layout->flags) return DNN_BAD_ARGUMENT;
    zqr_serv_free(layout);
    return DNN_SUCCESS;
}

// Null equals nothing, not even another null.
unsigned compare(const DnnLayout* a, const DnnLayout* b) { return a && b && same(*a, *b); }
unsigned bytes(const DnnLayout* layout) { return layout ? memory_size(*layout) : 0; }

// ---- The serialized form: its length, then the record with two words for its functions, which mean nothing there

constexpr unsigned record_length = 672, before_functions = 272, functions = 8;
// The serialized form is a copy of the record's bytes, so a change to the struct must fail here
// and not in stored data.
static_assert(sizeof(DnnLayout) == record_length && offsetof(DnnLayout, rangePhysical) == before_functions);
static_assert(offsetof(DnnLayout, tail) == before_functions + functions);

unsigned serialized_size() { return 4 + record_length; }

int serialize(const DnnLayout* layout, char* buffer)
{
    if (!layout || !buffer) return DNN_BAD_ARGUMENT;
    memcpy(buffer, &record_length, 4);
    memcpy(buffer + 4, layout, before_functions);
    // Addresses would differ from run to run, so zeros take their place.
    memset(buffer + 4 + before_functions, 0, functions);
    memcpy(buffer + 4 + before_functions + functions, &layout->tail, sizeof layout->tail);
    return DNN_SUCCESS;
}

// The buffer must hold serialized_size() bytes, since no length is passed; only the stored one is
// compared.
int deserialize(DnnLayout** out, const char* buffer)
{
    if (!out || !buffer || memcmp(buffer, &record_length, 4)) return DNN_BAD_ARGUMENT;
    DnnLayout l = {};
    memcpy(&l, buffer + 4, before_functions);
    memcpy(&l.tail, buffer + 4 + before_functions + functions, sizeof l.tail);
    Shape shape;
    // The bytes may be damaged: what nobody could have stored is refused.
    if (l.format > DNN_BLOCKED || l.dimension > 32 || !l.elementSize) return DNN_BAD_ARGUMENT;
    // describe refuses filters and records without dimensions, so these two are let through
    // without it.
    if (l.dimension && !is_filter(l) && !describe(l, shape)) return DNN_BAD_ARGUMENT;
    return create(out, l);
}

// ---- Buffers

int allocate(void** buffer, const DnnLayout* layout)
{
    const unsigned size = bytes(layout);
    // A null layout has size 0, so this order of tests never reads its flags.
    if (!buffer || !size || layout->flags) return DNN_BAD_ARGUMENT;
    void* memory = zqr_serv_malloc(size, 64);
    if (!memory) return DNN_ALLOCATION_FAILED;
    *buffer = memory;
    return DNN_SUCCESS;
}

int release(void* buffer)
{
    zqr_serv_free(buffer);
    return DNN_SUCCESS;
}

} // namespace

int check_layouts(DnnPrimitive** out, const DnnLayout* gradients, const DnnLayout* data)
{
    // The order decides the status: gradients with flags give DNN_NOT_IMPLEMENTED even if `out` or
    // `data` is null.
    if (!gradients) return DNN_BAD_ARGUMENT;
    if (gradients->flags) return DNN_NOT_IMPLEMENTED;
    if (!out || !data) return DNN_BAD_ARGUMENT;
    return data->flags ? DNN_NOT_IMPLEMENTED : DNN_SUCCESS;
}

bool is_dense(const DnnLayout& l)
{
    for (unsigned k = 0, dense = 1; k < l.dimension; dense *= l.sizes[k++]) {
        // The stride of a dimension with one element has to match too.
        if (l.strides[k] != dense) return false;
    }
    return true;
}

bool same(const DnnLayout& a, const DnnLayout& b)
{
    const unsigned n = a.dimension;
    const auto equal = [](const unsigned* x, const unsigned* y, unsigned n) { return std::equal(x, x + n, y); };
    // The limit on n keeps the comparisons below within the arrays.
    if (a.format != b.format || a.format > DNN_BLOCKED || n != b.dimension || n > 32) return false;
    if (!equal(a.sizes, b.sizes, n)) return false;
    if (a.format == DNN_BLOCKED) {
        const auto &x = a.tail.blocked, &y = b.tail.blocked;
        return a.flags == b.flags && a.elementSize == b.elementSize && x.baseOffset == y.baseOffset &&
               equal(x.blockSizes, y.blockSizes, n) && equal(x.blockStrides, y.blockStrides, 2 * n);
    }
    const auto &x = a.tail.nbx, &y = b.tail.nbx;
    // Padding counts only outside the simple format. Flags and element size are compared for
    // blocked layouts alone.
    return equal(a.strides, b.strides, n) && (a.format == DNN_SIMPLE || (x.padW == y.padW && x.padH == y.padH));
}

// Enough for every element, also where strides interleave or a last block is not full.
unsigned memory_size(const DnnLayout& l)
{
    if (!l.dimension || l.dimension > 32) return 0;
    Shape shape;
    if (!describe(l, shape) && !is_filter(l)) return 0;
    // For a filter the shape is still blank and gives 1, so its sizes and strides below decide.
    uint64_t most = shape.extent();
    if (l.format == DNN_BLOCKED) most = std::max<uint64_t>(most, range(&l));
    else for (unsigned k = 0; k < l.dimension; k++) most = std::max(most, uint64_t(l.sizes[k]) * l.strides[k]);
    // Capped before the product so that it fits into 64 bits. A size that 32 bits cannot hold
    // becomes 0, which allocate refuses.
    most = std::min(most, too_large) * l.elementSize;
    return most < too_large ? most : 0;
}

template <class T> DnnLayout simple_layout(unsigned dimension, const unsigned* sizes)
{
    DnnLayout l = {};
    // If the arguments are refused, the record stays zeroed, and describe rejects its dimension of
    // 0.
    fill_simple<T>(&l, 0, dimension, sizes, nullptr);
    return l;
}
// The template is defined in this file, so the types that others may link to are named here.
template DnnLayout simple_layout<float>(unsigned, const unsigned*);
template DnnLayout simple_layout<double>(unsigned, const unsigned*);

template <class T> DnnLayout nbx_layout(unsigned width, unsigned height, unsigned channels, unsigned images)
{
    constexpr unsigned block = block_width<T>;
    // With 4 floats to a block, 64 channels give sizes {4, width, height, 16, images}, while 6
    // channels stay whole as {6, width, height, images}.
    DnnLayout l = channels % block ? simple_layout<T>({channels, width, height, images})
                                   : simple_layout<T>({block, width, height, channels / block, images});
    // Only the format changes: the dense strides stay valid, and the padding is 0 from the zeroed
    // record.
    l.format = DNN_NBX_DATA;
    l.tail.nbx.groups = 1;
    return l;
}
template DnnLayout nbx_layout<float>(unsigned, unsigned, unsigned, unsigned);
template DnnLayout nbx_layout<double>(unsigned, unsigned, unsigned, unsigned);

// Simple and blocked names can share a function because range and offset look at the format
// themselves.
ZQR_DNN_EXPORT_SHARED(rangePhysicalSimple, range)
ZQR_DNN_EXPORT_SHARED(rangePhysicalBlk, range)
ZQR_DNN_EXPORT_SHARED(offsetSimple, offset)
ZQR_DNN_EXPORT_SHARED(offsetBlk, offset)
ZQR_DNN_EXPORT(LayoutFillSimple, fill_simple)
ZQR_DNN_EXPORT(LayoutFillBlk, fill_blocked)
ZQR_DNN_EXPORT(LayoutCreate, create_simple)
ZQR_DNN_EXPORT_SHARED(LayoutCreateFromPrimitive, create_from_primitive)
ZQR_DNN_EXPORT_SHARED(LayoutDelete, remove)
ZQR_DNN_EXPORT_SHARED(LayoutCompare, compare)
ZQR_DNN_EXPORT_SHARED(LayoutGetMemorySize, bytes)
ZQR_DNN_EXPORT_SHARED(LayoutSerializationBufferSize, serialized_size)
ZQR_DNN_EXPORT_SHARED(LayoutSerialize, serialize)
ZQR_DNN_EXPORT_SHARED(LayoutDeserialize, deserialize)
ZQR_DNN_EXPORT_SHARED(AllocateBuffer, allocate)
ZQR_DNN_EXPORT_SHARED(ReleaseBuffer, release)

} // namespace zqr::dnn
