// The temperature of a plate that a spot heats. Its left side is kept at 20 degrees; through the lower one heat comes
// in, the others let none pass.
#include <cstdio>
#include <cstdlib>
#include <vector>
#include <zqr/pde.h>

static void check(int status, const char* what)
{
    if (status >= 0) return;  // 1 is a warning; what went wrong was reported already
    std::printf("Failed to %s the problem.\n", what);
    std::exit(1);
}

int main()
{
    // Temperatures u with -u'' = f, on a mesh of nx by ny squares.
    const int nx = 128, ny = 64;
    const double left = 0, right = 2, bottom = 0, top = 1, q = 0, h = (right - left) / nx;
    std::vector<double> u((nx + 1) * (ny + 1));  // f at first
    double made = 0;
    for (int j = 0; j <= ny; j++)
        for (int i = 0; i <= nx; i++) {
            const double x = i * h - 1.5, y = j * h - 0.5;
            if (x * x + y * y > 0.04) continue;
            u[i + j * (nx + 1)] = 500;
            made += 500 * h * h;
        }

    // What is known of each side: the temperature, or how fast it rises outwards.
    const std::vector<double> on_left(ny + 1, 20), on_right(ny + 1, 0), on_bottom(nx + 1, 10), on_top(nx + 1, 0);
    const double let_in = 10 * (right - left);

    int ipar[125] = {}, status;
    std::vector<double> par(5 * nx / 2 + ny + 15);
    DFTI_DESCRIPTOR_HANDLE transform;
    zqr_pdepl_r7v_d_init_helmholtz_2d(&left, &right, &bottom, &top, &nx, &ny, "DNNN", &q, ipar, par.data(), &status);
    check(status, "describe");
    zqr_pdepl_r7v_d_commit_helmholtz_2d(u.data(), on_left.data(), on_right.data(), on_bottom.data(), on_top.data(),
                                        &transform, ipar, par.data(), &status);
    check(status, "prepare");
    zqr_pdepl_r7v_d_helmholtz_2d(u.data(), on_left.data(), on_right.data(), on_bottom.data(), on_top.data(), &transform,
                                 ipar, par.data(), &status);
    check(status, "solve");
    zqr_pdepl_r7v_free_helmholtz_2d(&transform, ipar, &status);

    std::puts("Degrees, every quarter of the plate's height:");
    for (int j = ny; j >= 0; j -= ny / 4) {
        for (int i = 0; i <= nx; i += nx / 8) std::printf("%7.1f", u[i + j * (nx + 1)]);
        std::puts("");
    }

    // All heat leaves on the left, where the temperature rises inwards.
    double lost = 0;
    for (int j = 0; j <= ny; j++) {
        const double* row = &u[j * (nx + 1)];
        const double rise = (4 * row[1] - row[2] - 3 * row[0]) / (2 * h);
        lost += rise * h * (j == 0 || j == ny ? 0.5 : 1);
    }
    std::printf("Heat made by the spot %.1f, let in below %.1f, lost on the left %.1f\n", made, let_in, lost);
}
