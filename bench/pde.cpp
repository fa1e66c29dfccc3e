// Poisson solvers and their steps, counted in points. A share above 0.33 of the Fourier transforms in them is good.
#include "bench.h"
#include "pde/task.h"
#include <algorithm>
#include <vector>
#include <zqr/pde.h>

namespace {

using Handle = DFTI_DESCRIPTOR_HANDLE;

// As many zeros: other numbers would grow with every solution.
template <class T> std::shared_ptr<T> zeros(size_t count)
{
    auto x = bench::numbers<T>(count);
    std::fill_n(x.get(), count, T(0));
    return x;
}

// The base for the planes: real transforms of n numbers, forward and back in place, one pair for
// each line. Lines lie n + 1 apart, as in the grid of plane_row. Work is in points while the copy
// limit counts bytes, so that share means points in the time of one byte.
void fourier_row(const char* name, int n, int lines)
{
    Handle h;
    DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 1, n);
    // This format packs the complex results into n reals, so a line needs no extra room.
    DftiSetValue(h, DFTI_PACKED_FORMAT, DFTI_PERM_FORMAT);
    DftiCommitDescriptor(h);
    const auto x = zeros<double>(size_t(n + 1) * lines);
    bench::row(name, double(n) * lines, "copy", [=] {
        for (int i = 0; i < lines; i++) {
            DftiComputeForward(h, x.get() + i * (n + 1));
            DftiComputeBackward(h, x.get() + i * (n + 1));
        }
    });
}

void transform_row(const char* name, int type, int n)
{
    Handle h;
    const auto x = zeros<double>(n + 1), par = zeros<double>(5 * n / 2 + 2);
    const auto ipar = std::make_shared<std::vector<int>>(11);
    int stat;
    zqr_pdett_r7v_d_init_trig_transform(&n, &type, ipar->data(), par.get(), &stat);
    // Commit needs what init put into ipar and par, and yields the handle that the closure uses.
    zqr_pdett_r7v_d_commit_trig_transform(x.get(), &h, ipar->data(), par.get(), &stat);
    bench::row(name, n, "copy", [=] {
        int s;
        // The routine takes the handle by address, and the closure's own h is constant, so it gets
        // a copy.
        Handle plan = h;
        zqr_pdett_r7v_d_forward_trig_transform(x.get(), &plan, ipar->data(), par.get(), &s);
    });
}

// Adds two rows, the whole solver and its linear systems alone. One array of zeros serves as all
// four borders.
void plane_row(const char* name, int n, const char* sides, const char* against)
{
    const double zero = 0, one = 1;
    const auto f = zeros<double>(size_t(n + 1) * (n + 1)), g = zeros<double>(n + 1), par = zeros<double>(4 * n + 15);
    const auto ipar = std::make_shared<std::vector<int>>(125);
    Handle h;
    int stat;
    double *const p = par.get(), *const side = g.get();
    zqr_pdepl_r7v_d_init_helmholtz_2d(&zero, &one, &zero, &one, &n, &n, sides, &one, ipar->data(), p, &stat);
    zqr_pdepl_r7v_d_commit_helmholtz_2d(f.get(), side, side, side, side, &h, ipar->data(), p, &stat);
    // The Fourier row counts as many points, so the share is a ratio of times: 0.5 means that the
    // solver takes twice as long as the transforms.
    bench::row(name, double(n) * n, against, [=] {
        int s;
        Handle plan = h;
        zqr_pdepl_r7v_d_helmholtz_2d(f.get(), g.get(), g.get(), g.get(), g.get(), &plan, ipar->data(), par.get(), &s);
    });
    // The systems alone
    const auto task = std::make_shared<zqr::pde::Task>();
    task->grid.d = f.get();
    task->par.d = p;
    task->modes.d = p + 5;
    task->ipar = ipar->data();
    task->n[0] = task->n[1] = n;
    // The third letter decides: "PPPP" takes the first routine, while "DDDD", "NNNN" and "DNDN"
    // take the second.
    const auto systems = sides[2] == 'P' ? zqr_pdepl_d_lu_2d_pp : zqr_pdepl_d_lu_2d_dd;
    // The task holds bare pointers. Here keep owns par, while f and ipar are owned by the closure
    // of the row above, which must stay in the table as long as this one.
    bench::row(std::string("  systems of ") + name, double(n) * n, "copy", [=, keep = par] { systems(task.get()); });
}

void box_row(const char* name, int n, const char* sides)
{
    const double zero = 0, one = 1;
    // One face of zeros stands for all six.
    const auto f = zeros<double>(size_t(n + 1) * (n + 1) * (n + 1)), g = zeros<double>((n + 1) * (n + 1));
    const auto par = zeros<double>(5 * n + 15);
    const auto ipar = std::make_shared<std::vector<int>>(125);
    Handle x, y;
    int stat;
    double* const s = g.get();
    zqr_pdepl_r7v_d_init_helmholtz_3d(&zero, &one, &zero, &one, &zero, &one, &n, &n, &n, sides, &one, ipar->data(),
                                      par.get(), &stat);
    zqr_pdepl_r7v_d_commit_helmholtz_3d(f.get(), s, s, s, s, s, s, &x, &y, ipar->data(), par.get(), &stat);
    // The closure uses the bare pointer s, so keep must own g for it.
    bench::row(name, double(n) * n * n, "copy", [=, keep = g] {
        int status;
        Handle plan_x = x, plan_y = y;
        zqr_pdepl_r7v_d_helmholtz_3d(f.get(), s, s, s, s, s, s, &plan_x, &plan_y, ipar->data(), par.get(), &status);
    });
}

} // namespace

BENCH(pde)
{
    // This name must match the last argument of plane_row letter for letter, or the planes find no
    // base.
    fourier_row("fft 1000 and back, 1000 lines", 1000, 1000);
    plane_row("plane 1000 x 1000", 1000, "DDDD", "fft 1000 and back, 1000 lines");
    plane_row("periodic 1000 x 1000", 1000, "PPPP", "fft 1000 and back, 1000 lines");
    plane_row("derivatives 1000 x 1000", 1000, "NNNN", "fft 1000 and back, 1000 lines");
    plane_row("mixed 1000 x 1000", 1000, "DNDN", "fft 1000 and back, 1000 lines");
    fourier_row("fft 1024 and back, 1024 lines", 1024, 1024);
    plane_row("plane 1024 x 1024", 1024, "DDDD", "fft 1024 and back, 1024 lines");
    box_row("box 128^3", 128, "DDDDDD");
    box_row("periodic 128^3", 128, "PPPPPP");
    transform_row("sine 1000", 0, 1000);
    transform_row("cosine 1000", 1, 1000);
    transform_row("staggered cosine 1000", 2, 1000);
    transform_row("twice staggered cosine 1000", 4, 1000);
    transform_row("sine 1024", 0, 1024);
}
