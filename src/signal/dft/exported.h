// Direct transforms and the recombination of even real lengths, exported elsewhere in this library, for both
// precisions under one name.
#pragma once

#include "signal/gen/lanes.h"

namespace zqr::signal {

// Declares the C functions of one precision and gathers them as constants in Exported<T>, so that
// a template can write Exported<T>::direct and have the function chosen at compile time. The
// endings c and r are pasted onto the names: with double, 64fc and 64f, direct is
// zqr_dft_r7v_ownscDft_Dir_64fc and direct_split is zqr_dft_r7v_ownscDft_Dir_64f. The parameter
// lists must match the definitions exactly, because C linkage names carry no types and the linker
// would accept a mismatch.
#define ZQR_FOR_PRECISION(T, c, r)                                                                                   \
    extern "C" {                                                                                                     \
    void zqr_dft_r7v_ownscDft_Dir_##c(const Cx<T>*, Cx<T>*, int n, int direction, const T* table, Cx<T>* work);      \
    void zqr_dft_r7v_ownscDft_Dir_##r(const T*, const T*, T*, T*, int n, int direction, const T* table, Cx<T>* work); \
    void zqr_dft_r7v_ownsrDftFwd_Dir_##r(const T*, T*, int n, const T* table, Cx<T>* work);                          \
    void zqr_dft_r7v_ownsrDftInv_Dir_##r(const T*, T*, int n, const T* table, Cx<T>* work);                          \
    int zqr_dft_r7v_ownsGetSizeTabDftFwdRec_##r(int n);                                                              \
    char* zqr_dft_r7v_ownsInitTabDftFwdRec_##r(int n, const Cx<T>* roots, T* table);                                 \
    char* zqr_dft_r7v_ownsInitTabDftInvRec_##r(int n, const Cx<T>* roots, T* table);                                 \
    void zqr_dft_r7v_ownsrDftFwdRecombine_##r(Cx<T>* x, int m, const T* table);                                      \
    void zqr_dft_r7v_ownsrDftInvRecombine_##r(const Cx<T>* x, Cx<T>* y, int m, const T* table);                      \
    void zqr_dft_r7v_ownscDftReord_##c(Cx<T>* x, int n);                                                             \
    }                                                                                                                \
    template <> struct Exported<T> {                                                                                 \
        static constexpr auto direct = zqr_dft_r7v_ownscDft_Dir_##c;                                                 \
        static constexpr auto direct_split = zqr_dft_r7v_ownscDft_Dir_##r;                                           \
        static constexpr auto direct_real = zqr_dft_r7v_ownsrDftFwd_Dir_##r;                                         \
        static constexpr auto direct_real_inverse = zqr_dft_r7v_ownsrDftInv_Dir_##r;                                 \
        static constexpr auto recombination_bytes = zqr_dft_r7v_ownsGetSizeTabDftFwdRec_##r;                         \
        static constexpr auto fill_forward_recombination = zqr_dft_r7v_ownsInitTabDftFwdRec_##r;                     \
        static constexpr auto fill_inverse_recombination = zqr_dft_r7v_ownsInitTabDftInvRec_##r;                     \
        static constexpr auto recombine = zqr_dft_r7v_ownsrDftFwdRecombine_##r;                                      \
        static constexpr auto recombine_inverse = zqr_dft_r7v_ownsrDftInvRecombine_##r;                              \
        static constexpr auto unblock = zqr_dft_r7v_ownscDftReord_##c;                                               \
    };
// Declared without a body, so using a type other than the two below stops at compile time. The
// declaration has to come before the specialisations that the macro makes.
template <class T> struct Exported;
// Each use expands to declarations and a full specialisation, so it must stand at namespace scope
// and appear once per type. The functions keep their plain C names although they are declared
// inside a namespace.
ZQR_FOR_PRECISION(double, 64fc, 64f)
ZQR_FOR_PRECISION(float, 32fc, 32f)
#undef ZQR_FOR_PRECISION

} // namespace zqr::signal
