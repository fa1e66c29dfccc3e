// Rectifiers: positive numbers pass, others are multiplied by a slope.
#include "blas/level1/level1.h"
#include "dnn/layout.h"

namespace zqr::dnn {
namespace {

// Creation checks the layouts, plans one walk over data and gradients together and notes whether
// both are alike and dense; run then picks the direction and one of two forms of arithmetic. Rows
// of the walk go through a register loop that turns comparisons into factors, so no element causes
// a branch. A forward primitive is given its one layout twice, which lets input and output share
// offsets and steps. Create must have filled the record before run, as nothing tests it later.
template <class T> struct Relu : DnnPrimitive {
    DnnLayout data, gradients;  // the same for a forward primitive
    bool forward, dense;
    T slope;
    Walk walk;  // data beside gradients

    int run(void** resources);
    DnnLayout layout(unsigned slot) const { return slot == DNN_SRC ? data : gradients; }
};

// Dense tensors keep NaNs and signs of zero, others do not; both forms may have users.

template <class T, bool dense> int forward(Relu<T>* r, const T* x, T* y)
{
    const Pack<T> zero = {}, one = all(T(1)), slope = all(r->slope);
    r->walk.template each_shared<T>([=](unsigned i, unsigned, unsigned n, int step, int) {
        blas::each<T>(n, step, y + i, step, [=](auto at, auto) {
            const auto a = at.load(x + i).v;
            // With a slope of 0.5, -2 becomes -1 in both forms. A NaN fails both comparisons: the
            // dense product keeps it, while the sum takes zero from either side and, for a finite
            // slope, gives 0.
            at.store(y + i, Pack<T>{dense ? a * (a > zero.v ? one.v : slope.v)
                                          : (a > zero.v ? a : zero.v) + slope.v * (a < zero.v ? a : zero.v)});
        });
    });
    return DNN_SUCCESS;
}

template <class T, bool dense> int backward(Relu<T>* r, T* dx, const T* dy, const T* x)
{
    const Pack<T> zero = {}, one = all(T(1)), slope = all(r->slope);
    // dy lies like dx, so j and step_dx serve both; x alone has its own offset and step.
    r->walk.template each_shared<T>([=](unsigned i, unsigned j, unsigned n, int step_x, int step_dx) {
        blas::each<T>(n, step_x, dx + j, step_dx, [=](auto at_x, auto at) {
            // At exactly zero both forms take the slope. For a NaN in x the dense one takes it
            // too, the other takes zero.
            const auto a = at_x.load(x + i).v, negative = dense ? slope.v : a <= zero.v ? slope.v : zero.v;
            at.store(dx + j, Pack<T>{at.load(dy + j).v * (a > zero.v ? one.v : negative)});
        });
    });
    return DNN_SUCCESS;
}

template <class T> int Relu<T>::run(void** resources)
{
    const auto at = [=](unsigned slot) { return (T*)resources[slot]; };
    // Inside the class, forward is the flag and hides the function, hence the namespace before it.
    if (this->forward) return (dense ? dnn::forward<T, true> : dnn::forward<T, false>)(this, at(DNN_SRC), at(DNN_DST));
    return (dense ? backward<T, true> : backward<T, false>)(this, at(DNN_DIFF_SRC), at(DNN_DIFF_DST), at(DNN_SRC));
}

template <class T>
int create(DnnPrimitive** out, const DnnLayout* gradients, const DnnLayout* data, T slope, bool forward)
{
    if (const int status = check_layouts(out, gradients, data)) return status;
    if (data->format > DNN_NBX_DATA) return DNN_BAD_ARGUMENT;
    if (data->format == DNN_NBX_DATA && (data->tail.nbx.padW || data->tail.nbx.padH)) return DNN_BAD_ARGUMENT;
    // Backward needs the source as well, because the sign of each element chooses the factor of
    // its gradient.
    const unsigned slots = forward ? bit(DNN_SRC) | bit(DNN_DST) : bit(DNN_SRC) | bit(DNN_DIFF_SRC) | bit(DNN_DIFF_DST);
    auto r = make<Relu<T>>(relu_kind, slots);
    if (!r) return DNN_ALLOCATION_FAILED;
    Shape x, d;
    // The walk lives in the record, so these tests come after make, and a failure has to free it
    // again.
    if (!usable<T>(*data, x) || !usable<T>(*gradients, d) || !r->walk.plan(x, d)) {
        zqr_serv_free(r);
        return DNN_BAD_ARGUMENT;
    }
    r->data = *data, r->gradients = *gradients, r->forward = forward, r->slope = slope;
    r->dense = same(*data, *gradients) && is_dense(*data);
    *out = r;
    return DNN_SUCCESS;
}

template <class T> int create_forward(DnnPrimitive** out, void*, const DnnLayout* layout, T slope)
{
    return out ? create(out, layout, layout, slope, true) : DNN_BAD_ARGUMENT;
}
template <class T>
int create_backward(DnnPrimitive** out, void*, const DnnLayout* gradients, const DnnLayout* data, T slope)
{
    return create(out, gradients, data, slope, false);
}

} // namespace

// The dense and Ref entries below fix their form by the template argument and ignore the record's
// own flag.
ZQR_DNN_EXPORT(ReLUCreateForward, create_forward)
ZQR_DNN_EXPORT(ReLUCreateBackward, create_backward)
ZQR_DNN_EXPORT(denseReLU_Fwd, forward, true)
ZQR_DNN_EXPORT(denseReLU_Bwd, backward, true)
ZQR_DNN_EXPORT(RefReLU_Fwd, forward, false)
ZQR_DNN_EXPORT(RefReLU_Bwd, backward, false)

} // namespace zqr::dnn
