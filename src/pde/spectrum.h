// Eigenvalues of the second difference along an axis.
#pragma once

#include "pde/parameters.h"
#include <cmath>
#include <numbers>

namespace zqr::pde {

// Of the angles i pi / 2n, (2i + 1) pi / 4n and i pi / n, for i = 0 ... n
enum Angles { HALF, STAGGERED, WHOLE };
inline Angles angles(int pair) { return pair == pp ? WHOLE : mixed(pair) ? STAGGERED : HALF; }

// In double precision also for single problems: the eigenvalues of long axes are small.
inline double eigenvalue(Angles angles, int n, int i, double factor)
{
    constexpr double quarter = std::numbers::pi / 4;
    const double step = (angles == HALF ? 2 * quarter : angles == STAGGERED ? quarter : 4 * quarter) / n;
    const double s = factor * std::sin((angles == STAGGERED ? 2 * i + 1 : i) * step);
    return s * s;
}

// In the plane and in even boxes, eigenvalues are stored with `above` more and have lost digits. This gives them back,
// unless a caller has put others there: `exact`, counted in steps of the last axis, and q.
template <class T> double restored(T stored, double above, double exact, double q)
{
    return stored == T(exact + (above + q)) ? exact + q : stored - above;
}

} // namespace zqr::pde
