// Weighted sums of tensors that share a layout; a single one is scaled.
#include "blas/level1/level1.h"
#include "dnn/layout.h"

namespace zqr::dnn {
namespace {

// Both kinds of primitive end in one loop that multiplies each input by its factor and gathers the
// terms in the output. Creation checks the layout and the count, copies the factors and plans a
// walk that serves all tensors, since they share one layout. At run time the kind decides where
// the inputs are found: in consecutive slots for a sum, in the source slot for scaling.
constexpr unsigned most_inputs = 7;

template <class T> struct Sum : DnnPrimitive {
    DnnLayout data;
    unsigned inputs;
    T factor[most_inputs];
    Walk walk;

    int run(void** resources);
    DnnLayout layout(unsigned) const { return data; }
};

template <class T> int add_up(const Sum<T>* s, T* const* x, T* y)
{
    s->walk.template each_shared<T>([=](unsigned begin, unsigned, unsigned n, int step, int) {
        // The piece of y stays in the nearest cache until all inputs are in it.
        constexpr unsigned piece = 16384 / sizeof(T);
        // In single precision a piece has 4096 elements, so a row of 10000 is done as 4096, 4096
        // and 1808.
        for (unsigned k = 0; k < n; k += piece) {
            T* const to = y + begin + k * step;
            for (unsigned i = 0; i < s->inputs; i++) {
                const Pack<T> factor = all(s->factor[i]);
                const T* const from = x[i] + begin + k * step;
                // The first input overwrites y, whose old contents therefore never count; later
                // ones add to it. So y may be the first input itself, but not a later one, which
                // would be overwritten before it is read. Passing the choice as a type settles it
                // outside the inner loop.
                const auto add = [&](auto first) {
                    blas::each<T>(std::min(piece, n - k), step, to, step, [=](auto at, auto) {
                        const Pack<T> term = at.load(from) * factor;
                        at.store(to, first ? term : at.load(to) + term);
                    });
                };
                if (i) add(std::false_type{});
                else add(std::true_type{});
            }
        }
    });
    return DNN_SUCCESS;
}

template <class T> int scale(const Sum<T>* s, void** resources)
{
    T *const x = (T*)resources[DNN_SRC], *const y = (T*)resources[DNN_DST];
    // Scaling in place by 1 changes nothing and is skipped. Otherwise the address of x serves as
    // an array of one input.
    return x == y && s->factor[0] == 1 ? DNN_SUCCESS : add_up(s, &x, y);
}

template <class T> int Sum<T>::run(void** resources)
{
    if (kind == scale_kind) return scale(this, resources);
    return add_up(this, (T**)resources + DNN_MULTIPLE_SRC, (T*)resources[DNN_DST]);
}

template <class T>
int create(DnnPrimitive** out, unsigned kind, unsigned slots, unsigned inputs, const DnnLayout* layout,
           const T* factors)
{
    if (!out || !layout || !factors) return DNN_BAD_ARGUMENT;
    // This comes before the other layout tests, so that a layout with flags gets this status
    // whatever else is wrong with it.
    if (layout->flags) return DNN_NOT_IMPLEMENTED;
    Shape shape;
    if (layout->format > DNN_NBX_DATA || (layout->format == DNN_NBX_DATA && layout->dimension != 5) ||
        !inputs || inputs > most_inputs || !usable<T>(*layout, shape)) return DNN_BAD_ARGUMENT;
    auto s = make<Sum<T>>(kind, bit(DNN_DST) | slots);
    if (!s) return DNN_ALLOCATION_FAILED;
    s->data = *layout, s->inputs = inputs;
    // The count was limited above, so the factors fit; the caller's array is not needed
    // afterwards.
    std::copy_n(factors, inputs, s->factor);
    s->walk.plan(shape, shape);
    *out = s;
    return DNN_SUCCESS;
}

template <class T>
int create_sum(DnnPrimitive** out, void*, unsigned inputs, const DnnLayout* layout, const T* factors)
{
    // Padding is refused for sums only. A null layout or one with flags is left to create, which
    // has its own status for each.
    const bool padded = layout && !layout->flags && layout->format == DNN_NBX_DATA &&
                        (layout->tail.nbx.padW || layout->tail.nbx.padH);
    // Three inputs give 7, three neighbouring bits, moved up to the first input slot. The
    // remainder keeps the shift in range until create refuses large counts.
    const unsigned slots = (bit(inputs % 32) - 1) << DNN_MULTIPLE_SRC;
    return padded ? DNN_BAD_ARGUMENT : create(out, sum_kind, slots, inputs, layout, factors);
}

template <class T> int create_scale(DnnPrimitive** out, void*, const DnnLayout* layout, T factor)
{
    return create(out, scale_kind, bit(DNN_SRC), 1, layout, &factor);
}

} // namespace

// The two sum entries take the array of inputs and y directly, the scale entries the resources.
ZQR_DNN_EXPORT(SumCreate, create_sum)
ZQR_DNN_EXPORT(DenseSumExecute, add_up)
ZQR_DNN_EXPORT(RefSumExecute, add_up)
ZQR_DNN_EXPORT(ScaleCreate, create_scale)
ZQR_DNN_EXPORT(scaleSimpleExecute, scale)
ZQR_DNN_EXPORT(scaleNBXExecute, scale)

} // namespace zqr::dnn
