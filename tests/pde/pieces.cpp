// Steps of the preparation that callers may use by themselves.
#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace {

constexpr double pi = std::numbers::pi;

extern "C" {
using Spectrum = void(const int* n, const double* h, const double* unit, const double* q, double*, const double* c,
                      int*);
// One function type declares all three, so their addresses fit in the table of cases and one loop
// checks them with the same arguments.
Spectrum zqr_pdepl_r7v_d_spectr_2d, zqr_pdepl_r7v_d_spectr_2d_mixed, zqr_pdepl_r7v_d_spectr_2d_pp;
void zqr_pdepl_r7v_d_spectr_3d_mixed_1(const int* nx, const int* ny, const double* hx, const double* hy,
                                       const double* hz, const double* q, double*, double*, const void*, int*);
void zqr_pdepl_r7v_s_spectr_nonuniform_2d(const int* n, const float* h, float*, const int* first, int*);
void zqr_pdepl_r7v_d_sph_spectr_2d(const int* n, const double* h, const double* c, double*, int*);
void zqr_pdepl_r7v_d_sphere_s(const int* n, const double* a, const double* b, double*);
void zqr_pdepl_r7v_d_sph_right_2d(const int* np, const int* nt, const double* hp, const double* ht, double* q,
                                  const double* sines, double* f, int*);
float zqr_pdepl_r7v_pl_ssin(const float*);
int zqr_pdepl_r7v_chr_cpm(const char*, const char*, const int*);
}

} // namespace

// Every expected value is (2/h · sin(angle))² plus a constant. With h = 0.5 the factor is 4, and
// the constant 5 is q = 3 plus 2 for the unit step. At i = 3 the first angle is pi/2 and gives 16
// + 5 = 21, while the periodic angle is pi and gives 5 again, as at i = 0.
TEST(Pieces, EigenvaluesOfTheSecondDifference)
{
    const double h = 0.5, unit = 1, q = 3, c = 1, zero = 0;
    const int n = 3, none = 0, one = 1;
    const struct { Spectrum* spectrum; double (*angle)(int); } cases[] = {
        {zqr_pdepl_r7v_d_spectr_2d, [](int i) { return i * pi / 6; }},
        {zqr_pdepl_r7v_d_spectr_2d_mixed, [](int i) { return (2 * i + 1) * pi / 12; }},
        {zqr_pdepl_r7v_d_spectr_2d_pp, [](int i) { return i * pi / 3; }},
    };
    double lambda[4], other[4];
    int stat;
    for (auto [spectrum, angle] : cases) {
        spectrum(&n, &h, &unit, &q, lambda, &c, &stat);
        EXPECT_EQ(stat, 0);
        for (int i = 0; i <= n; i++) EXPECT_NEAR(lambda[i], std::pow(4 * std::sin(angle(i)), 2) + 5, 1e-14);
        // A step of zero would be divided by, so it has to come back as status -2.
        spectrum(&n, &zero, &unit, &q, lambda, &c, &stat);
        EXPECT_EQ(stat, -2);
    }
    zqr_pdepl_r7v_d_spectr_3d_mixed_1(&n, &n, &h, &h, &unit, &q, lambda, other, nullptr, &stat);
    // The angles are pi/2 here and pi/4 in the second array, so the sines squared are 1 and 1/2.
    // The added 4 and 1 together make the 5 of the plane cases.
    EXPECT_NEAR(lambda[3], 16 + 4, 1e-14);
    EXPECT_NEAR(other[1], 8 + 1, 1e-14);
    zqr_pdepl_r7v_d_spectr_3d_mixed_1(&n, &none, &h, &h, &unit, &q, lambda, other, nullptr, &stat);
    EXPECT_EQ(stat, -2);

    const float step = 0.5;
    float singles[4];
    // Counting starts at one here, so singles[0] belongs to i = 1: 16 · sin²(pi/6) = 4. No
    // constant is added.
    zqr_pdepl_r7v_s_spectr_nonuniform_2d(&n, &step, singles, &one, &stat);
    EXPECT_FLOAT_EQ(singles[0], 4);
    EXPECT_FLOAT_EQ(singles[2], 16);
}

TEST(Pieces, OfSpheres)
{
    const int four = 4, two = 2, one = 1;
    const double unit = 1, zero = 0, end = pi;
    double lambda[5], sines[3], q = 1, f[] = {1, 1, 1, 1};
    int stat;
    zqr_pdepl_r7v_d_sph_spectr_2d(&four, &unit, &unit, lambda, &stat);
    // The shortcut 2 · min(i, 4 - i) equals 4 · sin²(i · pi/4) for four intervals only: 0, 2, 4,
    // 2, 0.
    for (int i = 0; i <= 4; i++) EXPECT_NEAR(lambda[i], 2 * std::min(i, 4 - i), 1e-14);
    zqr_pdepl_r7v_d_sphere_s(&two, &zero, &end, sines);
    EXPECT_EQ(sines[1], 1);
    const double factors[] = {2, 3}, h = 0.5;
    // The coefficient q is scaled in place, so a refused step must leave it as it was.
    zqr_pdepl_r7v_d_sph_right_2d(&one, &one, &zero, &h, &q, factors, f, &stat);
    EXPECT_EQ(stat, -2);
    EXPECT_EQ(q, 1);
    zqr_pdepl_r7v_d_sph_right_2d(&one, &one, &h, &h, &q, factors, f, &stat);
    EXPECT_EQ(q, 0.25);
    // Rows hold np + 1 = 2 values, so f[1] ends the first row and f[2] begins the second. Each row
    // has its own factor: 0.25 · 2 = 0.5 and 0.25 · 3 = 0.75.
    EXPECT_EQ(f[1], 0.5);
    EXPECT_EQ(f[2], 0.75);
}

TEST(Pieces, SinesAndLetters)
{
    const float x = 0.5f;
    const int third = 3;
    EXPECT_EQ(zqr_pdepl_r7v_pl_ssin(&x), float(std::sin(0.5)));
    // The position counts from one, so 3 picks the final P. Case matters, as the next check shows.
    EXPECT_EQ(zqr_pdepl_r7v_chr_cpm("DDP", "P", &third), 1);
    EXPECT_EQ(zqr_pdepl_r7v_chr_cpm("DDP", "p", &third), 0);
}
