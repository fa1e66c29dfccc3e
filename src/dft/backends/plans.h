// The one-dimensional transforms of any length of the signal-processing layer, as the main backend uses them.
#pragma once

#include "dft/dfti/node.h"
#include <bit>

extern "C" {
// Each use declares the three functions that manage one sort of plan: create, ask for the size of
// the work buffer, and free. An empty form is allowed and simply adds nothing to the name.
#define ZQR_PLAN(form, kind)                                                                          \
    int zqr_dft_r7v_rvosDFT##form##InitAlloc_##kind(void** plan, int length, int scaling, int hint);  \
    int zqr_dft_r7v_rvosDFT##form##GetBufSize_##kind(const void* plan, int* bytes);                   \
    int zqr_dft_r7v_rvosDFT##form##Free_##kind(void* plan);
// These are the eight sorts that plan_kinds lists: four forms, each in two precisions.
ZQR_PLAN(, C_64fc) ZQR_PLAN(, C_32fc) ZQR_PLAN(OutOrd, C_64fc) ZQR_PLAN(OutOrd, C_32fc)
ZQR_PLAN(, C_64f) ZQR_PLAN(, C_32f) ZQR_PLAN(, R_64f) ZQR_PLAN(, R_32f)
#undef ZQR_PLAN

#define ZQR_TRANSFORM(name) int zqr_dft_r7v_rvosDFT##name(const void* from, void* to, const void* plan, void* work);
ZQR_TRANSFORM(Fwd_RToCCS_64f) ZQR_TRANSFORM(Fwd_RToPack_64f) ZQR_TRANSFORM(Fwd_RToPerm_64f)
ZQR_TRANSFORM(Fwd_RToCCS_32f) ZQR_TRANSFORM(Fwd_RToPack_32f) ZQR_TRANSFORM(Fwd_RToPerm_32f)
ZQR_TRANSFORM(Inv_CCSToR_64f) ZQR_TRANSFORM(Inv_PackToR_64f) ZQR_TRANSFORM(Inv_PermToR_64f)
ZQR_TRANSFORM(Inv_CCSToR_32f) ZQR_TRANSFORM(Inv_PackToR_32f) ZQR_TRANSFORM(Inv_PermToR_32f)
#undef ZQR_TRANSFORM

#define ZQR_TRANSFORM(name, T)                                                                             \
    int zqr_dft_r7v_rvosDFT##name(const T* re, const T* im, T* to_re, T* to_im, const void* plan, void* work);
ZQR_TRANSFORM(Fwd_CToC_64f, double) ZQR_TRANSFORM(Inv_CToC_64f, double)
ZQR_TRANSFORM(Fwd_CToC_32f, float) ZQR_TRANSFORM(Inv_CToC_32f, float)
#undef ZQR_TRANSFORM
}

namespace zqr::dft {

// The longest lines with a plan.
inline unsigned longest_planned(unsigned n, bool wide) { return 1u << ((std::has_single_bit(n) ? 27 : 25) - wide); }

// The values are the row numbers of plan_kinds, so a change of order here needs the same change
// there.
enum PlanForm { ordered_plan, out_of_order_plan, split_plan, real_plan };

// Of real lines, by the order of their packed spectra.
enum PackedFormat { ccs_order, pack_order, perm_order };
// The forward function comes first and the backward one second, so that a bool backward can serve
// as the index.
#define ZQR_PAIR(order, precision)                                                                \
    {zqr_dft_r7v_rvosDFTFwd_RTo##order##_##precision, zqr_dft_r7v_rvosDFTInv_##order##ToR_##precision}
// The middle index follows PackedFormat. For example, [1][perm_order][1] is the backward transform
// from Perm order in double precision.
constexpr RealPrimitive real_primitives[2][3][2] = {  // [double][order][backward]
    {ZQR_PAIR(CCS, 32f), ZQR_PAIR(Pack, 32f), ZQR_PAIR(Perm, 32f)},
    {ZQR_PAIR(CCS, 64f), ZQR_PAIR(Pack, 64f), ZQR_PAIR(Perm, 64f)},
};
#undef ZQR_PAIR

// The general case is only a placeholder that can't be called; the four specializations below
// supply the functions for float and double.
template <class T, bool backward> constexpr auto split_primitive = nullptr;
template <> inline constexpr auto split_primitive<double, false> = zqr_dft_r7v_rvosDFTFwd_CToC_64f;
template <> inline constexpr auto split_primitive<double, true> = zqr_dft_r7v_rvosDFTInv_CToC_64f;
template <> inline constexpr auto split_primitive<float, false> = zqr_dft_r7v_rvosDFTFwd_CToC_32f;
template <> inline constexpr auto split_primitive<float, true> = zqr_dft_r7v_rvosDFTInv_CToC_32f;

// What a dimension does with its plans of one form and precision, and where it keeps them.
struct PlanKind {
    // The new plan is handed back through the first argument.
    int (*create)(void** plan, int length, int scaling, int hint);
    // The size is handed back in bytes through the second argument.
    int (*work_size)(const void* plan, int* bytes);
    int (*release)(void* plan);
    // A pointer to a member, not to a plan: d->*slot is the field of one particular node, so this
    // constant table can serve all nodes.
    void* DftNode::*slot;
};

// The macro of the same name above was undefined after the declarations. This one collects the
// three functions and the field of a node into one entry, in the order of the members of PlanKind.
#define ZQR_PLAN(form, kind, slot)                                                                \
    {zqr_dft_r7v_rvosDFT##form##InitAlloc_##kind, zqr_dft_r7v_rvosDFT##form##GetBufSize_##kind,   \
     zqr_dft_r7v_rvosDFT##form##Free_##kind, &DftNode::slot}
// The column is 0 for float and 1 for double, which lets templates write sizeof(T) == 8 as the
// index. A wrong pairing of functions and slot would still compile, since plans are void pointers
// throughout.
constexpr PlanKind plan_kinds[4][2] = {  // [PlanForm][double]
    {ZQR_PLAN(, C_32fc, plan_c_32fc), ZQR_PLAN(, C_64fc, plan_c_64fc)},
    {ZQR_PLAN(OutOrd, C_32fc, plan_outord_32fc), ZQR_PLAN(OutOrd, C_64fc, plan_outord_64fc)},
    {ZQR_PLAN(, C_32f, plan_split_32f), ZQR_PLAN(, C_64f, plan_split_64f)},
    {ZQR_PLAN(, R_32f, plan_r_32f), ZQR_PLAN(, R_64f, plan_r_64f)},
};
#undef ZQR_PLAN

} // namespace zqr::dft
