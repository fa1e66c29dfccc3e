// Products and sums of floating-point vectors, with a second vector or a constant.
#include "signal/vector/float.h"

namespace zqr::signal::vectors {
namespace {

// Normalisation by 1 costs nothing and leaves NaNs as they are; 0 erases even them.
template <class T> int normalise(const T* x, T factor, T* dst, int len)
{
    const int bad = fault(len, x, dst);
    if (bad) return bad;
    if (factor == 0) memset(dst, 0, len * sizeof(T));
    else if (factor != 1) multiply<T, T>(x, factor, dst, len);
    else if (x != dst) memmove(dst, x, len * sizeof(T));
    return primitive_ok;
}

} // namespace

#define PRODUCTS(suffix, T)                                \
    EXPORT_BOTH(ownsMulC_##suffix, , multiply<T, T>)       \
    EXPORT_BOTH(ownsMul_##suffix, , multiply<T, const T*>) \
    EXPORT_BOTH(rvosMul_##suffix, , Form<multiply<T, const T*>>::checked)
PRODUCTS(32f, float) PRODUCTS(64f, double) PRODUCTS(32fc, Cx<float>) PRODUCTS(64fc, Cx<double>)
EXPORT_BOTH(rvosMulC_32f, , normalise<float>)
EXPORT_BOTH(rvosMulC_64f, , normalise<double>)
EXPORT_BOTH(rvosMulC_32fc, , Form<multiply<Cx<float>, Cx<float>>>::checked)
EXPORT_BOTH(rvosMulC_64fc, , Form<multiply<Cx<double>, Cx<double>>>::checked)

EXPORT_BOTH(ownsAddC_32f, , add<float, float>)
EXPORT_BOTH(ownsAddC_64f, , add<double, double>)
EXPORT_BOTH(ownsAddC_32fc, , add<Cx<float>, Cx<float>>)
EXPORT_BOTH(ownsAddC_64fc, , add<Cx<double>, Cx<double>>)
EXPORT_BOTH(ownsAdd_32f, , add<float, const float*>)
EXPORT_BOTH(ownsAdd_64f, , add<double, const double*>)

} // namespace zqr::signal::vectors
