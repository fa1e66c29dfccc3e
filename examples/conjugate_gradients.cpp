// How far a square drum skin gives way under a load: finite elements, whose matrix is assembled entry by entry, and
// conjugate gradients with Gauss-Seidel steps as preconditioner.
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>
#include <zqr/sparse.h>

static void check(int status)
{
    if (status) std::printf("Status %d\n", status), std::exit(1);
}

int main()
{
    const int n = 63, unknowns = n * n;  // points inside of the square, the rim does not move
    const double pi = std::acos(-1), h = 1.0 / (n + 1);
    const auto number = [=](int x, int y) { return x < 1 || y < 1 || x > n || y > n ? -1 : (y - 1) * n + x - 1; };

    // Each cell consists of two triangles; the first corner of each has the right angle.
    std::vector<int> rows, columns;
    std::vector<double> values;
    const double stiffness[3][3] = {{1, -0.5, -0.5}, {-0.5, 0.5, 0}, {-0.5, 0, 0.5}};
    const auto add_triangle = [&](const int (&corners)[3]) {
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++) {
                if (corners[i] < 0 || corners[j] < 0) continue;
                rows.push_back(corners[i]), columns.push_back(corners[j]), values.push_back(stiffness[i][j]);
            }
    };
    for (int y = 0; y <= n; y++)
        for (int x = 0; x <= n; x++) {
            add_triangle({number(x, y), number(x + 1, y), number(x, y + 1)});
            add_triangle({number(x + 1, y + 1), number(x, y + 1), number(x + 1, y)});
        }

    // Entries in the same place add up. Only compressed rows can be prepared.
    sparse_handle *entries, *a;
    check(zqr_sparse_d_create_coo_i4_r7v(&entries, SPARSE_ZERO_BASED, unknowns, unknowns, values.size(), rows.data(),
                                         columns.data(), values.data()));
    check(zqr_sparse_convert_csr_i4_r7v(entries, SPARSE_PLAIN, &a));
    check(zqr_sparse_destroy_i4_r7v(entries));
    check(zqr_sparse_set_dotmv_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 100));
    check(zqr_sparse_set_symgs_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, 100));
    check(zqr_sparse_optimize_i4_r7v(a));

    // The load is chosen so that u = sin(pi x) sin(pi y).
    std::vector<double> u(unknowns), r(unknowns), z(unknowns), p(unknowns), ap(unknowns);
    for (int k = 0; k < unknowns; k++)
        r[k] = 2 * pi * pi * h * h * std::sin(pi * h * (k % n + 1)) * std::sin(pi * h * (k / n + 1));
    int step = 0;
    for (double rz = 0, old; step < 100; step++) {
        // z = about A^-1 r: a step from 0, whatever z holds
        check(zqr_sparse_d_symgs(SPARSE_PLAIN, 0, a, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, r.data(),
                                 z.data()));
        old = rz, rz = 0;
        for (int k = 0; k < unknowns; k++) rz += r[k] * z[k];
        if (rz < 1e-16) break;
        for (int k = 0; k < unknowns; k++) p[k] = z[k] + (step ? rz / old : 0) * p[k];
        double pap;
        check(zqr_sparse_d_dotmv(SPARSE_PLAIN, 1, a, SPARSE_GENERAL, 0, 0, p.data(), 0, ap.data(), &pap));
        for (int k = 0; k < unknowns; k++) u[k] += rz / pap * p[k], r[k] -= rz / pap * ap[k];
    }
    std::printf("%d unknowns after %d steps: in the middle it gives way by %.3f, and should by 1\n", unknowns, step,
                u[unknowns / 2]);
    check(zqr_sparse_destroy_i4_r7v(a));
}
