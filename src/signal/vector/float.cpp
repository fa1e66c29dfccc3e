// Products and sums of floating-point vectors, with a second vector or a constant.
#include "signal/vector/forms.h"
#include <algorithm>
#include <functional>

namespace zqr {
namespace {

template <class T> ZQR_INLINE auto operand(const T* p)
{
    return [p](auto at) { return at.load(p); };
}
template <class T> ZQR_INLINE auto operand(T constant)
{
    return [all_lanes = all(constant)](auto) { return all_lanes; };
}

template <class Op, class T, class Y> void elementwise(const T* x, Y y, T* dst, int len)
{
    const auto second = operand(y);
    sweep<T>(len, std::max(peel(dst), 0), [&](auto at) { at.store(dst, Op{}(at.load(x), second(at))); });
}

template <class T, class Y> constexpr auto multiply = elementwise<std::multiplies<>, T, Y>;
template <class T, class Y> constexpr auto add = elementwise<std::plus<>, T, Y>;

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

#define PRODUCTS(suffix, T)                                              \
    EXPORT_BOTH(owns, MulC_##suffix, multiply<T, T>)                     \
    EXPORT_BOTH(owns, Mul_##suffix, multiply<T, const T*>)               \
    EXPORT_BOTH(rvos, Mul_##suffix, Calling<multiply<T, const T*>>::checked)
PRODUCTS(32f, float) PRODUCTS(64f, double) PRODUCTS(32fc, Cx<float>) PRODUCTS(64fc, Cx<double>)
EXPORT_BOTH(rvos, MulC_32f, normalise<float>)
EXPORT_BOTH(rvos, MulC_64f, normalise<double>)
EXPORT_BOTH(rvos, MulC_32fc, Calling<multiply<Cx<float>, Cx<float>>>::checked)
EXPORT_BOTH(rvos, MulC_64fc, Calling<multiply<Cx<double>, Cx<double>>>::checked)

EXPORT_BOTH(owns, AddC_32f, add<float, float>)
EXPORT_BOTH(owns, AddC_64f, add<double, double>)
EXPORT_BOTH(owns, AddC_32fc, add<Cx<float>, Cx<float>>)
EXPORT_BOTH(owns, AddC_64fc, add<Cx<double>, Cx<double>>)
EXPORT_BOTH(owns, Add_32f, add<float, const float*>)
EXPORT_BOTH(owns, Add_64f, add<double, const double*>)

} // namespace zqr
