// What a solver hands to the steps of the thread layer, and the list of these steps.
#pragma once

#include "common/zqr.h"
#include "pde/parameters.h"
#include <cstddef>

namespace zqr::pde {

// An array of the task's precision; the pointer of the other one is not set.
struct Reals {
    double* d;
    float* s;
    template <class T> ZQR_INLINE T*& as()
    {
        if constexpr (sizeof(T) == 8) return d;
        else return s;
    }
};

struct Task {
    Reals grid, par;       // the right-hand side, which becomes the solution; the real parameters
    Reals modes;           // eigenvalues: of planes and spheres
    Reals box_modes[2];    // of boxes, for each transformed axis
    int* ipar;
    Reals sines;           // spheres: of the angles from the pole
    double q_d;            // spheres: the coefficient
    float q_s;
    int n[3];              // intervals along each axis
    int degenerate;        // the first mode has no single solution
    int status;            // a step that fails leaves a negative number here
    int compact;
    Handle transform, box_transforms[2];
    int unused;
    Handle plans[2];       // of periodic axes, from the step to their modes to the step back
    int has_values;        // the sides of the grid hold what is given there
    int scratch[11];

    template <class T> ZQR_INLINE T& q()
    {
        if constexpr (sizeof(T) == 8) return q_d;
        else return q_s;
    }
};
static_assert(sizeof(Task) == 160 && offsetof(Task, q_d) == 52 && offsetof(Task, n) == 64);

} // namespace zqr::pde

// X(letter, step, pair) for each step: forward transforms, systems along the last axis, transforms back.
#define ZQR_PDE_PAIRS(X, letter, step) \
    X(letter, step, dd) X(letter, step, dn) X(letter, step, nd) X(letter, step, nn) X(letter, step, pp)
#define ZQR_PDE_STEPS_OF(X, letter)                                                                             \
    ZQR_PDE_PAIRS(X, letter, ft_2d) ZQR_PDE_PAIRS(X, letter, lu_2d) ZQR_PDE_PAIRS(X, letter, inv_ft_2d)         \
    ZQR_PDE_PAIRS(X, letter, ft_3d_x) ZQR_PDE_PAIRS(X, letter, ft_3d_y) ZQR_PDE_PAIRS(X, letter, lu_3d)         \
    ZQR_PDE_PAIRS(X, letter, inv_ft_3d_x) ZQR_PDE_PAIRS(X, letter, inv_ft_3d_y)                                 \
    X(letter, lu_sph_2d, dd) X(letter, lu_sph_2d, pp)
#define ZQR_PDE_STEPS(X)                                                                \
    ZQR_PDE_STEPS_OF(X, d) ZQR_PDE_STEPS_OF(X, s)                                       \
    ZQR_PDE_PAIRS(X, s, ft_3d_z) ZQR_PDE_PAIRS(X, s, inv_ft_3d_z) ZQR_PDE_PAIRS(X, s, lu_nonuniform_3d)

#define ZQR_PDE_DECLARE(letter, step, pair) extern "C" void zqr_pdepl_##letter##_##step##_##pair(zqr::pde::Task*);
ZQR_PDE_STEPS(ZQR_PDE_DECLARE)
extern "C" void zqr_pdepl_pl_get_max_thread(int* count, int* status);
