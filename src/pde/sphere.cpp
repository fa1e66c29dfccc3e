// Helmholtz problems on a sphere, where phi is the longitude and theta the angle from the pole: all around, or on a
// slice whose sides in phi have the value 0. Phi is transformed.
#include "common/zqr.h"
#include "pde/driver.h"
#include "pde/report.h"
#include "pde/setup.h"
#include "pde/task.h"
#include <algorithm>

namespace zqr::pde {
namespace {

// Stores the ranges of both angles as lengths, with the counts and q. The values are not checked
// here: commit does that, and turns the lengths into steps.
template <class T, int pair>
void open(const T* ap, const T* bp, const T* at, const T* bt, const int* np, const int* nt, const T* q, int* ipar,
          T* par, int* stat)
{
    constexpr T tolerance = sizeof(T) == 8 ? 1e-10 : 1e-4;
    *stat = ipar[STATE] = AT_WORK;
    par[0] = *bp - *ap;
    par[1] = *bt - *at;
    par[THETA] = *at;
    par[Q] = *q;
    par[TOLERANCE] = tolerance;
    const bool both_poles = std::fabs(*at) <= tolerance && std::fabs(std::numbers::pi_v<T> - *bt) <= tolerance;
    // A slice is marked here even if its theta range runs from pole to pole.
    ipar[ONE_POLE] = pair != pp || !both_poles;
    ipar[COUNTS] = *np;
    ipar[COUNTS + 1] = *nt;
    // Areas start at 6, so 0 means that there is no layout yet. Commit and solve test for it
    // before they use one.
    ipar[MODES] = 0;
    // With the copies cleared, the next commit takes positive par[0] and par[1] for lengths. An
    // old copy that happened to match would make it take a length for a step.
    std::fill_n(ipar + OWN, OWN_WORDS, 0);
    ipar[ERRORS] = ipar[WARNINGS] = ipar[C_NAMES] = 1;
    zqr_pdepl_pl_get_max_thread(ipar + THREADS, stat);
    *stat = ipar[STATE] = DONE;
}

template <class T, int pair> struct Sphere {
    T* const f;
    Handle *const sines, *const cosines;
    int* const ipar;
    T* const par;

    // Read once, when the object is made. Members are initialised in the order of their
    // declaration, so ipar has to stand above them.
    const int np = ipar[COUNTS], nt = ipar[COUNTS + 1];

    int fail(int code, int status, int names = C_NAMES) const { return pde::fail(code, status, ipar, par, names); }

    // The words of the layout are compared when the problem is solved.
    void lay_out(int* words) const
    {
        // With np = 8 and nt = 4 all around, the areas are 6 to 15 for eigenvalues, 16 to 21 for
        // sines, then 22 to 28 and 29 to 35 for the two tables. A slice has one table, 22 to 34.
        lay_out_plane(words, np, nt + 2, pair);
        if (pair != pp) words[TABLES + 2] = words[TABLES + 3] = 0;
    }

    int check_counts(int no_rows) const
    {
        return np < 1 ? fail(10000, BAD_PARAMETER) : nt < 1 ? fail(no_rows, BAD_PARAMETER) : int(DONE);
    }

    int set_up_transforms(bool& warned) const
    {
        // The layout comes first, because set_up_axis finds its tables and its zeros through these
        // words.
        lay_out(ipar);
        // A negative q is no failure: the work goes on, and commit returns 1 in the end.
        if ((warned = par[Q] < 0)) warn(10904, ipar, par);
        const int failed = set_up_axis(ipar, par, 0, np, pair, true, sines, cosines);
        return failed ? fail(failed == 2 ? 10030 : 10024, TRANSFORM_FAILED) : int(DONE);
    }

    int find_geometry() const
    {
        // After an earlier commit par[1] holds the step, so the end of the range is found from it:
        // a length of 3 with nt = 6 is stored as 0.5, and 0.5 * 6 gives 3 again. This has to
        // precede find_step, which replaces the length.
        const T to = par[THETA] + (is_own(ipar, par, 1) ? par[1] * nt : par[1]);
        find_sines(&nt, par + THETA, &to, area(par, ipar, MODES + 2));
        if (!find_step(ipar, par, 0, np)) return fail(10003, BAD_PARAMETER);
        if (!find_step(ipar, par, 1, nt)) return fail(10004, BAD_PARAMETER);
        // 0 gets this far only in state 999, for which commit skips the check of the counts.
        if (!np) return fail(10026, ZERO_STEP);
        // Needs the steps that find_step has just stored. With equal steps and np = 4 all around,
        // the factor is 2 and the values for i = 0 to 4 are 0, 2, 4, 2, 0. q is left out of them.
        eigenvalues(angles(pair), np, area(par, ipar, MODES), 2 * double(par[1]) / par[0], 0);
        return DONE;
    }

    int commit() const
    {
        // State 0 does everything, 9 keeps the transforms, 900 leaves out the scaling, and 5 is
        // refused, as a digit may only be 0 or 9.
        const Mode mode(ipar[STATE]);
        if (!mode.valid) return fail(10012, BAD_STATE, WARNINGS);
        bool warned = false;
        if (!mode.nothing()) {
            if (const int failed = check_counts(1)) return failed;
            // All around, the sines and the cosines each have a transform of np / 2, so np must be
            // even.
            if (pair == pp && np % 2) return fail(10202, BAD_PARAMETER);
        }
        if (!mode.keep) if (const int failed = set_up_transforms(warned)) return failed;
        const bool geometry = !mode.keep || pair == pp;  // all around, a caller may give the lengths anew
        // Unless the transforms are kept, set_up_transforms has written the layout by now. If they
        // are kept, an earlier commit must have done so.
        if ((geometry || !mode.no_scaling) && ipar[MODES] < 1) return fail(13, BAD_PARAMETER);  // nothing there to keep
        if (geometry) if (const int failed = find_geometry()) return failed;
        if (!mode.no_scaling) {
            // A slice that keeps its transforms has skipped find_geometry, so its step is tested
            // here.
            if (par[1] <= 0) return fail(10015, BAD_PARAMETER);
            // Scaling works on a copy of q. In a repeated commit par[Q] may already be the scaled
            // value, and the copy is then dropped, so that the factor is not applied twice.
            T q = par[Q];
            int status;
            scale_sphere(&np, &nt, par, par + 1, &q, area(par, ipar, MODES + 2), f, &status);
            if (status) return fail(10016, status);
            if (!is_own(ipar, par, Q)) replace(ipar, par, Q, q);
        }
        return warned;
    }

    void solve(int* stat) const
    {
        const auto end = [&](int status) { *stat = ipar[STATE] = status; };
        if (ipar[STATE] != DONE && ipar[STATE] != WARNED) return end(fail(10012, BAD_STATE));
        if (const int failed = check_counts(10001)) return end(failed);
        if (ipar[MODES] < 1) return end(fail(13, BAD_PARAMETER));  // never prepared

        end(AT_WORK);
        int words[OWN];
        // Starting from a copy of ipar, lay_out writes anew what follows from the counts. A
        // difference from MODES on means that a caller has changed the layout: that only brings a
        // warning, and the solver still gets ipar as it is.
        std::copy_n(ipar, OWN, words);
        lay_out(words);
        const bool altered = !std::equal(words + MODES, words + OWN, ipar + MODES);
        if (altered) warn(903, ipar, par);
        if constexpr (pair == pp) solve_sphere(f, sines, cosines, ipar, par, stat);
        else solve_slice(f, sines, ipar, par, stat);
        // The warning about the layout shows only if the solver ended with DONE; its failures keep
        // their own status.
        end(altered && *stat == DONE ? int(WARNED) : *stat);
    }
};

template <class T> void commit_sphere(T* f, Handle* sines, Handle* cosines, int* ipar, T* par, int* stat)
{
    *stat = ipar[STATE] = Sphere<T, pp>{f, sines, cosines, ipar, par}.commit();
}
template <class T> void sphere(T* f, Handle* sines, Handle* cosines, int* ipar, T* par, int* stat)
{
    Sphere<T, pp>{f, sines, cosines, ipar, par}.solve(stat);
}
template <class T> void commit_slice(T* f, Handle* sines, int* ipar, T* par, int* stat)
{
    *stat = ipar[STATE] = Sphere<T, dd>{f, sines, nullptr, ipar, par}.commit();
}
template <class T> void slice(T* f, Handle* sines, int* ipar, T* par, int* stat)
{
    Sphere<T, dd>{f, sines, nullptr, ipar, par}.solve(stat);
}

void close_slice(Handle* sines, int* ipar, int* stat)
{
    free_transform(sines, ipar + TRANSFORM, stat);
    closed(*stat, 10014, ipar, stat);
}
void close_sphere(Handle* sines, Handle* cosines, int* ipar, int* stat)
{
    close_slice(sines, ipar, stat);
    // Going on would let the second closed overwrite the status of this failure.
    if (*stat) return;
    free_transform(cosines, ipar + SECOND_TRANSFORM, stat);
    closed(*stat, 10032, ipar, stat);
}

} // namespace

// Names in _p are for the whole sphere, with the pair pp and two handles; those in _np are for
// slices, with dd and one handle.
#define EXPORTS(s, T)                                                  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_init_sph_p, open<T, pp>)         \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_commit_sph_p, commit_sphere<T>)  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sph_p, sphere<T>)                \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_init_sph_np, open<T, dd>)        \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_commit_sph_np, commit_slice<T>)  \
    ZQR_EXPORT_AS(zqr_pdepl_r7v_##s##_sph_np, slice<T>)
ZQR_SD(EXPORTS)
ZQR_EXPORT_AS(zqr_pdepl_r7v_free_sph_p, close_sphere)
ZQR_EXPORT_AS(zqr_pdepl_r7v_free_sph_np, close_slice)

} // namespace zqr::pde
