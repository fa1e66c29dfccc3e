/*
 * Solves a prepared problem by handing one Task through a list of steps: forward transforms,
 * tridiagonal systems along the remaining axis, then the inverse transforms. The solvers fill the
 * Task from the parameter arrays, choose a version of the steps by the sides of the axis, and
 * leave the calling to run. The grid f is changed in place, so the order of the stages matters.
 * The eigenvalues, transform handles and scaled right-hand side must be ready before a solver is
 * called.
 */
#include "pde/driver.h"
#include "common/simd.h"
#include "pde/report.h"
#include "pde/spectrum.h"
#include "pde/task.h"
#include <algorithm>
#include <initializer_list>

namespace zqr::pde {
namespace {

using Step = void (*)(Task*);

// The versions of a step, by the pair of sides that it is for
#define VERSIONS(letter, step)                                                                                       \
    static constexpr Step step[] = {zqr_pdepl_##letter##_##step##_dd, zqr_pdepl_##letter##_##step##_dn,              \
                                    zqr_pdepl_##letter##_##step##_nd, zqr_pdepl_##letter##_##step##_nn, nullptr,     \
                                    nullptr, zqr_pdepl_##letter##_##step##_pp};
// The arrays are indexed by pair. The two systems for spheres are single functions instead,
// because the solver or ONE_POLE chooses between them, not the sides.
#define SHARED_STEPS(s)                                                                                              \
    VERSIONS(s, ft_2d) VERSIONS(s, lu_2d) VERSIONS(s, inv_ft_2d)                                                     \
    VERSIONS(s, ft_3d_x) VERSIONS(s, ft_3d_y) VERSIONS(s, lu_3d) VERSIONS(s, inv_ft_3d_y) VERSIONS(s, inv_ft_3d_x)   \
    static constexpr Step from_pole_to_pole = zqr_pdepl_##s##_lu_sph_2d_pp, between = zqr_pdepl_##s##_lu_sph_2d_dd;

template <class T> struct Steps;
template <> struct Steps<double> { SHARED_STEPS(d) };
template <> struct Steps<float> {
    SHARED_STEPS(s)
    VERSIONS(s, ft_3d_z) VERSIONS(s, lu_nonuniform_3d) VERSIONS(s, inv_ft_3d_z)
};

// A negative pair turns into a large unsigned number, so one comparison covers both ends of the
// range. Pairs 4 and 5 are inside it but hold null, as one periodic side alone means nothing.
Step version(const Step (&steps)[7], int pair) { return unsigned(pair) < 7 ? steps[pair] : nullptr; }

struct Stage {
    Step step;    // null if there is none for the sides
    int failure;  // the code to report
};

// Problems without ends on all axes are degenerate if their first mode is 0. The eigenvalues that the systems will take
// tell that, and not q, which may have changed since the commit.
bool without_ends(int pair) { return pair == nn || pair == pp; }

// What is not set here starts as zero. The default nz of 0 lets a plane count as a box with one
// layer of nodes, as nz + 1 is 1.
template <class T> Task task(T* f, T* par, int* ipar, int nx, int ny, int nz = 0)
{
    Task t = {};
    t.grid.as<T>() = f;
    t.par.as<T>() = par;
    t.ipar = ipar;
    t.n[0] = nx;
    t.n[1] = ny;
    t.n[2] = nz;
    return t;
}

// Needs a count above 0, since the sum is divided by it.
template <class T> void subtract_mean(T* f, int64_t count)
{
    // Sums of some thousands, since those of millions would lose digits
    constexpr int some = 4096;
    // Blocks are added up in T and their sums in double. A count of 10000 gives blocks of 4096,
    // 4096 and 1808 numbers.
    double sum = 0;
    for (int64_t i = 0; i < count; i += some) {
        Pack<T> part = {};
        sweep<T>(std::min<int64_t>(some, count - i), 0, [&](auto at) { part += at.load(f + i); }, part);
        sum += part.first();
    }
    const T mean = sum / count;
    for (int64_t i = 0; i < count; i++) f[i] -= mean;
}

// A missing step does not end the loop: the stages after it are still called, with the status left
// in the task.
template <class T> void run(Task& t, std::initializer_list<Stage> stages, int* stat)
{
    // Positive, so the test for negative results does not take it for a failed step. A bad pair
    // along x leaves both the transform and its inverse without a step, yet code 13 is reported
    // after the loop, once.
    constexpr int no_step = 7;
    int* const ipar = t.ipar;
    T* const par = t.par.as<T>();
    for (const Stage& stage : stages) {
        if (!stage.step) {
            t.status = no_step;
            continue;
        }
        stage.step(&t);
        if (t.status < 0) t.status = fail(stage.failure, BAD_PARAMETER, ipar, par);
    }
    if (t.status == no_step) t.status = fail(13, BAD_PARAMETER, ipar, par);
    // A degenerate problem has a solution only up to a constant. Taking away the mean picks one,
    // and this is done only after the steps have ended with status 0.
    if (t.degenerate && !t.status) {
        warn(900, ipar, par);
        // The first factor is widened so that the product is formed in 64 bits.
        subtract_mean(t.grid.as<T>(), int64_t(t.n[0] + 1) * (t.n[1] + 1) * (t.n[2] + 1));
        t.status = WARNED;
    }
    *stat = t.status;
}

// The counts come from the parameters here, not from arguments. The sines lie in the area after
// that of the eigenvalues, two words further on.
template <class T> Task sphere_task(T* f, T* par, int* ipar, Handle* handle)
{
    Task t = task(f, par, ipar, ipar[COUNTS], ipar[COUNTS + 1]);
    t.modes.as<T>() = area(par, ipar, MODES);
    t.sines.as<T>() = area(par, ipar, MODES + 2);
    t.q<T>() = par[Q];
    t.transform = *handle;
    return t;
}

} // namespace

template <class T>
void solve_plane(const int* nx, const int* ny, const int*, T* par, int* ipar, T* f, T* modes, Handle* handle, int* stat)
{
    using S = Steps<T>;
    const int x = pair(ipar, 0), y = pair(ipar, 1);
    alignas(64) Task t = task(f, par, ipar, *nx, *ny);
    t.modes.as<T>() = modes;
    t.transform = *handle;
    t.has_values = sizeof(T) == 4;
    const double h = par[1];
    // The term with q is formed in double from the step along y, the axis of the systems. A single
    // axis with a Dirichlet side is enough to make the problem regular.
    t.degenerate = without_ends(x) && without_ends(y) && restored(modes[0], 2, 0, par[Q] * (h * h)) == 0;
    run<T>(t, {{version(S::ft_2d, x), 25}, {version(S::lu_2d, y), 26}, {version(S::inv_ft_2d, x), 25}}, stat);
}

// Transforms x, then y, solves along z, and undoes the transforms in reverse order.
template <class T>
void solve_box(const int* nx, const int* ny, const int* nz, const int*, T* par, int* ipar, T* f, T* x_modes, T* y_modes,
               Handle* x_handle, Handle* y_handle, int* stat)
{
    using S = Steps<T>;
    const int x = pair(ipar, 0), y = pair(ipar, 1), z = pair(ipar, 2);
    alignas(64) Task t = task(f, par, ipar, *nx, *ny, *nz);
    t.box_modes[0].as<T>() = x_modes;
    t.box_modes[1].as<T>() = y_modes;
    t.box_transforms[0] = *x_handle;
    t.box_transforms[1] = *y_handle;
    t.compact = sizeof(T) == 4 && ipar[COMPACT];
    const double h = par[2];
    // The constants 1 and 1 and the term with q on x alone match what spectra puts into the two
    // sets of eigenvalues.
    t.degenerate = without_ends(x) && without_ends(y) && without_ends(z) &&
                   restored(x_modes[0], 1, 0, par[Q] * (h * h)) + restored(y_modes[0], 1, 0, 0) == 0;
    run<T>(t, {{version(S::ft_3d_x, x), 31}, {version(S::ft_3d_y, y), 31}, {version(S::lu_3d, z), 26},
               {version(S::inv_ft_3d_y, y), 31}, {version(S::inv_ft_3d_x, x), 31}}, stat);
}

// The systems run along x, the uneven axis, so z and y are transformed. The first slot of modes
// and handles therefore belongs to z here, where solve_box gives it to x.
void solve_uneven_box(const int* nx, const int* ny, const int* nz, const int*, float* par, int* ipar, float* f,
                      float* z_modes, float* y_modes, Handle* z_handle, Handle* y_handle, int* stat)
{
    using S = Steps<float>;
    const int x = pair(ipar, 0), y = pair(ipar, 1), z = pair(ipar, 2);
    alignas(64) Task t = task(f, par, ipar, *nx, *ny, *nz);
    t.box_modes[0].s = z_modes;
    t.box_modes[1].s = y_modes;
    t.box_transforms[0] = *z_handle;
    t.box_transforms[1] = *y_handle;
    t.compact = ipar[COMPACT] != 0;
    // These eigenvalues are neither shifted nor scaled by a squared step, so q is added as it is.
    t.degenerate = without_ends(x) && without_ends(y) && without_ends(z) && par[Q] + z_modes[0] + y_modes[0] == 0;
    run<float>(t, {{version(S::ft_3d_y, y), 31}, {version(S::ft_3d_z, z), 31}, {version(S::lu_nonuniform_3d, x), 26},
                   {version(S::inv_ft_3d_z, z), 31}, {version(S::inv_ft_3d_y, y), 31}}, stat);
}

template <class T> void solve_sphere(T* f, Handle*, Handle* handle, int* ipar, T* par, int* stat)
{
    using S = Steps<T>;
    const int between = ipar[ONE_POLE];
    alignas(64) Task t = sphere_task(f, par, ipar, handle);
    t.degenerate = !between && par[Q] == 0;
    // Values of ONE_POLE other than 0 and 1 give null, which run reports as code 13.
    const Step systems = between == 0 ? S::from_pole_to_pole : between == 1 ? S::between : nullptr;
    run<T>(t, {{S::ft_2d[pp], 25}, {systems, 26}, {S::inv_ft_2d[pp], 25}}, stat);
}

// Both axes have Dirichlet sides, so the task is left as not degenerate.
template <class T> void solve_slice(T* f, Handle* handle, int* ipar, T* par, int* stat)
{
    using S = Steps<T>;
    alignas(64) Task t = sphere_task(f, par, ipar, handle);
    run<T>(t, {{S::ft_2d[dd], 25}, {S::between, 26}, {S::inv_ft_2d[dd], 25}}, stat);
}

// The uneven box stands apart from this list because only Steps<float> has the steps it needs.
#define DRIVERS(s, T)                                                      \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_basic_2d_poisson, solve_plane<T>)    \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_basic_3d_poisson, solve_box<T>)      \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_basic_sphere, solve_sphere<T>)       \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_basic_sphere_dd, solve_slice<T>)
ZQR_SD(DRIVERS)
ZQR_EXPORT_AS(zqr_pdepl_r7v_s_basic_nonuniform_3d_poisson, solve_uneven_box)

} // namespace zqr::pde
