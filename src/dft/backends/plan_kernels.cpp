/*
 * Runs one line of a dimension through a plan or a short formula and applies the scale that the
 * node holds for that direction. Complex, split and real kernels take their plan from the slot
 * that plan_kinds names for the form and precision, so that plan has to exist before the kernel is
 * called, and work is handed on to it. Complex plans get the scale as an argument, while split and
 * real results are scaled afterwards. The kernels that run a plan translate its status before
 * returning it.
 */
#include "dft/backends/plan_kernels.h"
#include "dft/backends/moves.h"
#include "dft/backends/plans.h"
#include "signal/dft/plan.h"
#include "signal/gen/lanes.h"
#include "signal/half_spectrum.h"

namespace zqr::dft {

// ---- Complex data

template <class T, bool backward, PlanForm form> int complex_kernel(void* in, void* out, DftNode* d, void* work)
{
    // The kind given to run_plan has to agree with the form that selects the slot, because the
    // plan is read through an untyped pointer.
    constexpr DftKind kind = form == ordered_plan ? DftKind::interleaved : DftKind::out_of_order;
    const auto* plan = (const DftPlan<T>*)(d->*plan_kinds[form][sizeof(T) == 8].slot);
    const T scale = commit_scale<T, backward>(d);
    return zqr_dft_r7v_transfer_rvo_zqr_error(
        run_plan<T, kind, backward ? inverse : forward>((const Cx<T>*)in, (Cx<T>*)out, plan, work, &scale));
}

template <class T, bool backward> int split_kernel(void* in, void* out, DftNode* d, void* work)
{
    // For split data in and out each point to a pair of pointers, the real part first and the
    // imaginary part second.
    T **from = (T**)in, **to = (T**)out;
    const int status = split_primitive<T, backward>(from[0], from[1], to[0], to[1],
                                                    d->*plan_kinds[split_plan][sizeof(T) == 8].slot, work);
    const T scale = commit_scale<T, backward>(d);
    // The transform itself is unscaled, so both parts are multiplied here; a scale of 1 skips the
    // loop.
    for (int part = 0; part < 2 && scale != 1; part++) signal::scale(to[part], d->length, scale);
    return zqr_dft_r7v_transfer_rvo_zqr_error(status);
}

// Lengths 2 and 4 without a plan.
template <int n, bool backward> int short_kernel(void* in, void* out, DftNode* d, void*)
{
    const float scale = commit_scale<float, backward>(d);
    Cx<float> x[n], *y = (Cx<float>*)out;
    for (int i = 0; i < n; i++) {
        // All inputs are copied before the first result is written, so in and out may be the same
        // line.
        x[i] = ((Cx<float>*)in)[i];
        if (scale != 1) x[i] = {scale * x[i].re, scale * x[i].im};
    }
    if constexpr (n == 2) {
        y[0] = x[0] + x[1];
        y[1] = x[0] - x[1];
    } else {
        const auto even = x[0] + x[2], odd = x[1] + x[3], a = x[0] - x[2], b = x[1] - x[3];
        // This multiplies b by i backward and by -i forward. For the forward input 0, 1, 0, 0, a
        // is 0 and b is 1, so turned is -i and the results are 1, -i, -1, i.
        const Cx<float> turned = backward ? Cx<float>(-b.im, b.re) : Cx<float>(b.im, -b.re);
        y[0] = even + odd;
        y[1] = a + turned;
        y[2] = even - odd;
        y[3] = a - turned;
    }
    return 0;
}

// ---- Real data

template <class T, bool backward> int real_kernel(void* in, void* out, DftNode* d, void* work)
{
    constexpr bool wide = sizeof(T) == 8;
    const bool perm = backward && reads_perm(d);
    // When the spectrum comes in Perm order, the primitive stored in the node doesn't fit and the
    // Perm one takes its place. The plan is the same for all orders.
    const RealPrimitive primitive =
        perm ? real_primitives[wide][perm_order][backward] : d->real_primitives[wide][backward];
    const int status = primitive(in, out, d->*plan_kinds[real_plan][wide].slot, work);
    T* x = (T*)out;
    if (backward) clear_rest(d, in, x);
    // A forward CCS line has one more value to scale than its length. Length 8 gives 10 reals, of
    // which the first 9 are scaled; length 7 gives 8, and all are scaled.
    const T scale = commit_scale<T, backward>(d);
    // The imaginary part of the last value of an even length is 0.
    if (scale != 1) signal::scale(x, d->length + (!backward && is_ccs(d)), scale);
    return zqr_dft_r7v_transfer_rvo_zqr_error(status);
}

// The backward kernel of a dimension for a line in CCS order.
template <class T> int backward_from_ccs(void* in, void* out, DftNode* d, void* work)
{
    const DimensionKernel kernel = d->kernels[real_kind<T>][1];
    if (!reads_perm(d)) return kernel(in, out, d, work);
    // The line is reordered into out and transformed there, so the input stays unchanged. Although
    // the kernel then sees equal pointers, clear_rest does nothing, because reads_perm holds only
    // for nodes that are not in place.
    restore<Order::ccs>((const T*)in, (T*)out, d->length);
    return kernel(out, out, d, work);
}

// The header only declares the template, so other sources can link to it only through these
// instantiations.
template int backward_from_ccs<float>(void*, void*, DftNode*, void*);
template int backward_from_ccs<double>(void*, void*, DftNode*, void*);

#define KERNEL(name, ...) ZQR_EXPORT_AS(zqr_dft_r7v_x##name, __VA_ARGS__)
#define PAIR(suffix, T, form)                                                                    \
    KERNEL(rvos_fwd_##suffix, complex_kernel<T, false, form>)                                    \
    KERNEL(rvos_inv_##suffix, complex_kernel<T, true, form>)
PAIR(64fc, double, ordered_plan) PAIR(32fc, float, ordered_plan)
PAIR(rev_64fc, double, out_of_order_plan) PAIR(rev_32fc, float, out_of_order_plan)
KERNEL(rvos_fwd_64f, split_kernel<double, false>) KERNEL(rvos_inv_64f, split_kernel<double, true>)
KERNEL(rvos_fwd_32f, split_kernel<float, false>) KERNEL(rvos_inv_32f, split_kernel<float, true>)
KERNEL(c_f2_1df, short_kernel<2, false>) KERNEL(c_f2_1db, short_kernel<2, true>)
KERNEL(c_f4_1df, short_kernel<4, false>) KERNEL(c_f4_1db, short_kernel<4, true>)
KERNEL(rvos_fwd_rtocomplex_64f, real_kernel<double, false>) KERNEL(rvos_inv_complextor_64f, real_kernel<double, true>)
KERNEL(rvos_fwd_rtocomplex_32f, real_kernel<float, false>) KERNEL(rvos_inv_complextor_32f, real_kernel<float, true>)

// Plans take one line at a time: drivers lead batches to them. These names can be linked, but only fail.
static int no_batch() { return DFTI_ZQR_INTERNAL_ERROR; }
KERNEL(batchfft_fwd_64fc, no_batch) KERNEL(batchfft_inv_64fc, no_batch)
KERNEL(batchfft_fwd_32fc, no_batch) KERNEL(batchfft_inv_32fc, no_batch)
ZQR_EXPORT_AS(zqr_dft_r7v_batchfft_free_c, no_batch)
ZQR_EXPORT_AS(zqr_dft_r7v_batchfft_free_z, no_batch)

} // namespace zqr::dft
