// LAPACK auxiliaries of the core library
#include "common/zqr.h"
#include <cmath>
#include <limits>

namespace zqr {
namespace {

// The relative precision of one rounding for 'E', twice that for 'P', the smallest number with a finite reciprocal for
// 'S'. Words count by their first letter.
template <class T> T machine_parameter(const char* which)
{
    using Limits = std::numeric_limits<T>;
    if (is(which, 'E')) return Limits::epsilon() / 2;
    if (is(which, 'P')) return Limits::epsilon();
    return is(which, 'S') ? Limits::min() : 0;
}

// scale^2 sum grows by the squares of n magnitudes. Their own sum needs no scaling: a wider format holds every square.
template <class T> void add_squares(const int* n, const T* x, const int* incx, Real<T>* scale, Real<T>* sum)
{
    using R = Real<T>;
    using Wide = std::conditional_t<sizeof(R) == 4, double, long double>;
    Wide squares = 0;
    for (int i = 0; i < *n; i++) {
        const R* part = (const R*)(x + i * *incx);
        for (unsigned k = 0; k < sizeof(T) / sizeof(R); k++) squares += Wide(part[k]) * part[k];
    }
    const R norm = std::sqrt(squares);
    if (norm == 0) return;
    // Equal ones have ratio 1 even when they are infinite.
    const auto ratio = [](R small, R large) { return small == large ? 1 : small / large; };
    if (norm > *scale) {
        const R r = ratio(*scale, norm);
        *sum = *sum * r * r + 1;
        *scale = norm;
    } else {
        const R r = ratio(norm, *scale);
        *sum += r * r;
    }
}

} // namespace

ZQR_EXPORT float zqr_lapack_slamch(const char* which) { return machine_parameter<float>(which); }
ZQR_EXPORT double zqr_lapack_dlamch(const char* which) { return machine_parameter<double>(which); }

#define SQUARES(l, T) ZQR_EXPORT_AS(zqr_lapack_##l##lassq, add_squares<T>)
ZQR_SDCZ(SQUARES)

} // namespace zqr
