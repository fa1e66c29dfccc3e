// Solvers on the sphere against functions whose Laplacian is known: errors fall with the square of the step.
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>
#include <zqr/pde.h>

namespace {

using Handle = DFTI_DESCRIPTOR_HANDLE;
constexpr double pi = std::numbers::pi;

// On the sphere -u'' = times * u for these.
struct Harmonic {
    // Takes phi, the angle around the axis, and theta, measured from the pole.
    double (*u)(double phi, double theta);
    // With a coefficient q the right-hand side is (times + q) · u, so the exact solution is known
    // without further work. For q = 1 and times = 2 it is three times u.
    double times;
};
// The factors are l(l + 1): 2 for the first two functions with l = 1, and 6 for the others with l
// = 2.
const Harmonic harmonics[] = {
    {[](double, double t) { return std::cos(t); }, 2},
    {[](double p, double t) { return std::sin(t) * std::cos(p); }, 2},
    {[](double p, double t) { return std::sin(t) * std::sin(t) * std::cos(2 * p); }, 6},
    {[](double p, double t) { return 3 * std::cos(t) * std::cos(t) - 1 + std::sin(t) * std::cos(t) * std::sin(p); }, 6},
};

// The status is the solver's own, from the last pass, since commit is checked on the spot. The
// error is the largest over all nodes, edges included.
struct Result {
    int stat;
    double error;
};

// Defines both helpers for one precision; they differ by argument type, so callers choose with
// literals such as 1.f. Each follows the order init, commit, solve, free. The solution replaces
// the right-hand side in f, so f is filled again before every pass, and from the second pass on
// ipar[0] = 9 tells commit to keep the transforms. Zeros in ipar[1] and ipar[2] silence the
// reports. Twice as many columns as rows give equal steps in both angles when theta runs to pi.
#define SPHERE(T, s)                                                                                                  \
    Result around(Harmonic w, int nt, T to, T q, int again)                                                           \
    {                                                                                                                 \
        const int np = 2 * nt;                                                                                        \
        const T zero = 0, all = 2 * pi;                                                                               \
        std::vector<T> f, par(5 * np / 2 + nt + 15);                                                                  \
        int ipar[125] = {}, stat;                                                                                     \
        Handle sines, cosines;                                                                                        \
        zqr_pdepl_r7v_##s##_init_sph_p(&zero, &all, &zero, &to, &np, &nt, &q, ipar, par.data(), &stat);               \
        ipar[1] = ipar[2] = 0;                                                                                        \
        Result r = {};                                                                                                \
        for (int pass = 0; pass <= again; pass++) {                                                                   \
            f = samples<T>(w, np, nt, 0, 2 * pi, to, w.times + q);                                                    \
            if (pass) ipar[0] = 9;                                                                                    \
            zqr_pdepl_r7v_##s##_commit_sph_p(f.data(), &sines, &cosines, ipar, par.data(), &stat);                    \
            EXPECT_EQ(stat, 0);                                                                                       \
            zqr_pdepl_r7v_##s##_sph_p(f.data(), &sines, &cosines, ipar, par.data(), &r.stat);                         \
        }                                                                                                             \
        r.error = distance(f, samples<T>(w, np, nt, 0, 2 * pi, to, 1));                                               \
        zqr_pdepl_r7v_free_sph_p(&sines, &cosines, ipar, &stat);                                                      \
        EXPECT_EQ(stat, 0);                                                                                           \
        return r;                                                                                                     \
    }                                                                                                                 \
    Result slice(Harmonic w, int n, T from, T to, T q, int again)                                                     \
    {                                                                                                                 \
        const T right = pi / 2, left = -pi / 2;                                                                       \
        std::vector<T> f, par(5 * n / 2 + n + 15);                                                                    \
        int ipar[125] = {}, stat;                                                                                     \
        Handle sines;                                                                                                 \
        zqr_pdepl_r7v_##s##_init_sph_np(&left, &right, &from, &to, &n, &n, &q, ipar, par.data(), &stat);              \
        ipar[1] = ipar[2] = 0;                                                                                        \
        Result r = {};                                                                                                \
        for (int pass = 0; pass <= again; pass++) {                                                                   \
            f = samples<T>(w, n, n, left, right, to, w.times + q);                                                    \
            for (int j = 0; j <= n; j++) f[j * (n + 1)] = f[j * (n + 1) + n] = NAN;  /* nobody reads the sides */     \
            if (pass) ipar[0] = 9;                                                                                    \
            zqr_pdepl_r7v_##s##_commit_sph_np(f.data(), &sines, ipar, par.data(), &stat);                             \
            EXPECT_EQ(stat, 0);                                                                                       \
            zqr_pdepl_r7v_##s##_sph_np(f.data(), &sines, ipar, par.data(), &r.stat);                                  \
        }                                                                                                             \
        r.error = distance(f, samples<T>(w, n, n, left, right, to, 1));                                               \
        zqr_pdepl_r7v_free_sph_np(&sines, ipar, &stat);                                                               \
        EXPECT_EQ(stat, 0);                                                                                           \
        return r;                                                                                                     \
    }

// Fills (nt + 1) rows of np + 1 values with phi running fastest, the layout the solvers use. A
// factor of times + q gives the right-hand side and 1 gives the solution. Theta starts at 0 here,
// so slice must be called with from equal to 0.
template <class T>
std::vector<T> samples(Harmonic w, int np, int nt, double from, double to, double last_theta, double factor)
{
    std::vector<T> f;
    for (int j = 0; j <= nt; j++)
        for (int i = 0; i <= np; i++) f.push_back(factor * w.u(from + (to - from) * i / np, last_theta * j / nt));
    return f;
}
// Both grids must have the same size. A NaN in the first one differs from itself and makes the
// result infinite, and it stays so. The NaNs that slice puts on its sides therefore pass only if
// the solver overwrites them.
template <class T> double distance(const std::vector<T>& a, const std::vector<T>& b)
{
    double worst = 0;
    for (size_t i = 0; i < a.size(); i++)
        worst = a[i] == a[i] ? std::max(worst, std::fabs(double(a[i]) - b[i])) : INFINITY;
    return worst;
}
// The macro is expanded here, below the two templates, because the bodies it produces call samples
// and distance with explicit template arguments.
SPHERE(double, d)
SPHERE(float, s)

} // namespace

TEST(Spheres, AreSolvedAllAround)
{
    for (const Harmonic& w : harmonics) {
        // Halving the step should divide the error by about four. Asking for three leaves room for
        // terms of higher order.
        const Result coarse = around(w, 16, pi, 1., 0), fine = around(w, 32, pi, 1., 0);
        EXPECT_EQ(fine.stat, 0);
        EXPECT_LT(fine.error, 0.015);
        EXPECT_LT(fine.error, coarse.error / 3);
        // Float arguments select the other precision, which has to meet the same bound on the
        // finer grid.
        EXPECT_LT(around(w, 32, float(pi), 1.f, 0).error, 0.015);
    }
}

TEST(Spheres, HaveAMeanOfZeroWithoutACoefficient)
{
    // With q = 0 any constant may be added to a solution on the whole sphere. The solver signals
    // this with status 1 and returns the solution of mean zero. The cosine of theta has that mean,
    // so it can be compared directly.
    const Result r = around(harmonics[0], 32, pi, 0., 0);
    EXPECT_EQ(r.stat, 1);
    EXPECT_LT(r.error, 0.01);
}

TEST(Spheres, KeepTheirDigits)
{
    // A constant has no curvature, so with q = 1 the right-hand side is 1 and so is the solution.
    // Differences reproduce it exactly, which leaves rounding as the whole error.
    const Harmonic one = {[](double, double) { return 1.; }, 0};
    // At 320 rows the step is about 0.0098, and dividing by its square magnifies rounding some ten
    // thousand times. That makes this a hard case for single precision.
    const Result fine = around(one, 320, pi, 1., 0), single = around(one, 320, float(pi), 1.f, 0);
    EXPECT_EQ(fine.stat, 0);
    EXPECT_LT(fine.error, 1e-12);
    EXPECT_EQ(single.stat, 0);
    EXPECT_LT(single.error, 1e-5);
}

TEST(Spheres, MayEndBetweenThePoles)
{
    // cos(theta) is 0 on the equator; nothing is degenerate there.
    const Result r = around(harmonics[0], 32, pi / 2, 0., 0);
    // The edge on the equator fixes the solution, so q = 0 gives 0 here and not the 1 of the whole
    // sphere.
    EXPECT_EQ(r.stat, 0);
    EXPECT_LT(r.error, 0.001);
}

TEST(Spheres, AreSolvedOnSlices)
{
    // A slice needs a solution that vanishes on its sides, and sin(theta) · cos(phi) does so at
    // phi = -pi/2 and pi/2.
    const Result whole = slice(harmonics[1], 32, 0., pi, 1., 0);
    EXPECT_EQ(whole.stat, 0);
    EXPECT_LT(whole.error, 0.005);
    // An odd number of intervals is accepted on a slice, while going all around needs an even one.
    EXPECT_LT(slice(harmonics[1], 31, 0.f, float(pi), 1.f, 0).error, 0.005);
    // From 31 to 100 intervals the square of the step shrinks about tenfold, so the tighter bound
    // is within reach.
    EXPECT_LT(slice(harmonics[1], 100, 0.f, float(pi), 1.f, 0).error, 0.001);
}

TEST(Spheres, TakeNewRightHandSides)
{
    // Two repeats make three passes, the last two on kept transforms. The bounds are those of a
    // single solve, so reuse may not cost accuracy.
    EXPECT_LT(around(harmonics[3], 32, pi, 1., 2).error, 0.015);
    EXPECT_LT(slice(harmonics[1], 32, 0., pi, 1., 2).error, 0.005);
}

TEST(Spheres, RefuseWhatTheyCannotDo)
{
    const double zero = 0, all = 2 * pi, q = 1, negative = -1;
    // Large enough for the biggest grid here, 8 by 4: f takes 9 · 5 = 45 values, and par takes 5 ·
    // 8 / 2 + 4 + 15 = 39 by the formula used in around.
    double f[100] = {}, par[100];
    Handle sines, cosines;
    int ipar[125] = {}, stat;
    // Runs init and commit on one set of arguments. Init has to come first, because it fills ipar
    // and would overwrite the state meant for commit.
    const auto commit = [&](int np, int nt, double to, const double& q, int state = 0) {
        zqr_pdepl_r7v_d_init_sph_p(&zero, &all, &zero, &to, &np, &nt, &q, ipar, par, &stat);
        ipar[1] = ipar[2] = 0;
        ipar[0] = state;
        zqr_pdepl_r7v_d_commit_sph_p(f, &sines, &cosines, ipar, par, &stat);
        // Commit leaves its status in ipar[0] too, the same cell from which it read the state.
        EXPECT_EQ(ipar[0], stat);
        return stat;
    };
    // Five columns are refused for being odd. All around the sphere, a node needs a partner half a
    // turn away, across the pole.
    EXPECT_EQ(commit(5, 4, pi, q), -100);
    EXPECT_EQ(commit(0, 4, pi, q), -100);
    EXPECT_EQ(commit(8, 0, pi, q), -100);
    EXPECT_EQ(commit(8, 4, 0, q), -100);
    zqr_pdepl_r7v_free_sph_p(&sines, &cosines, ipar, &stat);  // a refused angle comes after the transforms
    EXPECT_EQ(stat, 0);
    // Two columns are even and positive, yet commit fails with -1000, the code a second free also
    // gives, and not with the -100 of a bad argument.
    EXPECT_EQ(commit(2, 4, pi, q), -1000);
    // A state of 5 is neither a fresh start nor a request to keep the transforms, and has a code
    // of its own.
    EXPECT_EQ(commit(8, 4, pi, q, 5), -10000);
    EXPECT_EQ(commit(8, 4, pi, q, 9), -100) << "nothing to keep";
    // A negative coefficient draws a warning, not a refusal, so the transforms exist afterwards
    // and the steps below can use them.
    EXPECT_EQ(commit(8, 4, pi, negative), 1);
    // Between commit and solve ipar belongs to the library. Changing one cell must give status 1,
    // not a negative code.
    ipar[16]++;
    zqr_pdepl_r7v_d_sph_p(f, &sines, &cosines, ipar, par, &stat);
    EXPECT_EQ(stat, 1) << "altered";
    zqr_pdepl_r7v_free_sph_p(&sines, &cosines, ipar, &stat);
    EXPECT_EQ(stat, 0);
    // The handles are already released, so a second free has to report failure.
    zqr_pdepl_r7v_free_sph_p(&sines, &cosines, ipar, &stat);
    EXPECT_EQ(stat, -1000);
}
