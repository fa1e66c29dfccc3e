/*
 * Checks the merge step of a divide and conquer singular value decomposition, in float and double.
 * problem makes poles d and a vector z; lasd4 finds single roots of the secular equation for them,
 * laed6 solves the three-pole equation, and lasd3 turns roots into merged values and vectors. The
 * results are put back into the equations or multiplied out in long double, with tolerances that
 * grow with the terms summed. Argument errors come back through zqr_serv_xerbla in the string
 * reported.
 */
#include "lapack/auxiliaries.h"
#include "small.h"
#include "zqr/lapack.h"
#include <numeric>

template <class R> struct Svd;
template <> struct Svd<float> {
    static constexpr auto lasd3 = zqr_lapack_ps_r7v_slasd3;
    static constexpr auto lasd4 = zqr_lapack_ps_r7v_slasd4;
    static constexpr auto laed6 = zqr::lapack::zqr_lapack_slaed6;
};
template <> struct Svd<double> {
    static constexpr auto lasd3 = zqr_lapack_ps_r7v_dlasd3;
    static constexpr auto lasd4 = zqr_lapack_ps_r7v_dlasd4;
    static constexpr auto laed6 = zqr::lapack::zqr_lapack_dlaed6;
};

template <class R> struct SvdMerge : testing::Test {};
using Reals = testing::Types<float, double>;
TYPED_TEST_SUITE(SvdMerge, Reals);

namespace {

constexpr int no_info = -99;

// Ascending poles from 0 on and a vector of norm 1 without zeros. Some poles lie close together, some numbers are
// small.
template <class R> void problem(int n, int kind, std::vector<R>& d, std::vector<R>& z)
{
    const R eps = std::numeric_limits<R>::epsilon();
    d.assign(n, 0);
    z.resize(n);
    long double norm = 0;
    for (int i = 0; i < n; i++) {
        // Kind 1 puts poles 1, 4, 7 and so on just 100 eps above their left neighbours. Kind 2 has
        // one narrow gap, after pole 0, and scales the entries of z with odd index down to the
        // order of sqrt(eps).
        const R gap = kind == 1 && i % 3 == 1 ? 100 * eps
                      : kind == 2 && i == 1 ? std::sqrt(eps) / 100 : 1 + number<R>() / 2;
        if (i) d[i] = d[i - 1] + gap;
        z[i] = kind == 2 && i % 2 ? std::sqrt(eps) * (number<R>() + 2) / 4 : 1 + number<R>() / 2;
        norm += (long double)z[i] * z[i];
    }
    for (R& t : z) t /= std::sqrt(norm);
}

} // namespace

// Root i is expected between pole i - 1 and pole i, counting poles from 0, and the last root has
// no pole above it. The check puts it into 1 / rho + sum of z[j]^2 / ((d[j] - sigma) (d[j] +
// sigma)), which should vanish up to rounding.
template <class R> void expect_roots(const std::vector<R>& d, const std::vector<R>& z, R rho)
{
    const R eps = std::numeric_limits<R>::epsilon();
    const int n = d.size();
    std::vector<R> delta(n), work(n);
    for (int i = 1; i <= n; i++) {
        SCOPED_TRACE(testing::Message() << "root " << i << " of " << n << ", rho " << rho);
        R sigma;
        int info = no_info;
        Svd<R>::lasd4(&n, &i, d.data(), z.data(), delta.data(), &rho, &sigma, work.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_GE(sigma, d[i - 1]);
        if (i < n) EXPECT_LE(sigma, d[i]);
        // With its one pole at 0 the equation is 1 / rho = z^2 / sigma^2, so rho = 4 and z = 1
        // give sigma = 2. Both difference arrays are then set to 1 and not to real differences.
        if (n == 1) {
            EXPECT_EQ(sigma, std::sqrt(rho * z[0] * z[0]));
            EXPECT_TRUE(delta[0] == 1 && work[0] == 1);
            continue;
        }
        long double f = 1 / (long double)rho, size = f;
        for (int j = 0; j < n; j++) {
            // The factors come from delta and work, as d[j] - sigma computed afresh would lose its
            // digits next to a pole.
            const long double t = (long double)z[j] * z[j] / delta[j] / work[j];
            f += t;
            size += std::abs(t);
            EXPECT_NEAR(delta[j], d[j] - sigma, 32 * eps * (d[j] + sigma));
            EXPECT_NEAR(work[j], d[j] + sigma, 32 * eps * (d[j] + sigma));
        }
        EXPECT_LE(std::abs(f), 16 * n * eps * size);
    }
}

TYPED_TEST(SvdMerge, RootsOfTheSecularEquation)
{
    using R = TypeParam;
    for (const int n : {1, 2, 3, 4, 10, 61})
        for (const int kind : {0, 1, 2})
            for (const R rho : {R(1), R(1e-3), R(400)}) {
                SCOPED_TRACE(testing::Message() << "kind " << kind);
                std::vector<R> d, z;
                problem(n, kind, d, z);
                expect_roots(d, z, rho);
            }
}

// Steps that leave the real numbers, that are too small to count, and that end at a pole
TYPED_TEST(SvdMerge, RootsThatTheModelsMiss)
{
    using R = TypeParam;
    expect_roots<R>({0, 8.12544563e-14, 9.00140664e-14, 1}, {-0.999951142, 4.45370883e-5, 3.72967051e-5, 0.00988480966},
                    2.78559e-18);
    expect_roots<R>({0, 1.24570798e-10, 2.7023464e-10, 3.1828859e-10},
                    {-0.00884589, 0.843213141, -2.1500023e-5, 0.53750658}, 8.53017521);
    expect_roots<R>({0, 1.14384459e-9, 0.892836331}, {0.998865319, 9.81437025e-10, 0.0476243009}, 4.7832958e-17);
}

TYPED_TEST(SvdMerge, ThreePoleRoots)
{
    using R = TypeParam;
    for (int trial = 0; trial < 200; trial++) {
        const int upper = trial % 2, two = 2;
        const R big = 2 + number<R>(), tiny = trial % 5 ? 1 : R(1e-6), far = 4 + number<R>();
        // The poles are placed so that 0 lies in the interval searched: between the first two, or
        // between the last two if upper is 1. In one of five trials the pole next to 0 is only
        // 1e-6 away, and its weight is as small.
        const R d[] = {upper ? -far - big : -tiny, upper ? -tiny : big, upper ? big : big + far};
        const R z[] = {1 + number<R>() / 2, tiny, 1 + number<R>() / 2};
        const R rho = 5 * number<R>();
        const R at_zero = rho + z[0] / d[0] + z[1] / d[1] + z[2] / d[2];
        R tau;
        int info = no_info;
        Svd<R>::laed6(&two, &upper, &rho, d, z, &at_zero, &tau, &info);
        EXPECT_EQ(info, 0);
        EXPECT_GT(tau, d[upper]);
        EXPECT_LT(tau, d[upper + 1]);
        long double f = at_zero, size = std::abs(at_zero), slope = 0;
        for (int j = 0; j < 3; j++) {
            const long double t = z[j] / ((long double)d[j] - tau);
            // Adds the change of each term since tau = 0, because z / (d - tau) - z / d = z tau /
            // (d (d - tau)). For z = 1, d = 2, tau = 1 that is 1 - 1/2 = 1/2.
            f += t * tau / d[j];
            size += std::abs(t);
            // The slope bounds how far f moves when tau is rounded, which near a pole can outweigh
            // the rounding of the sum itself.
            slope += std::abs(t / (d[j] - tau));
        }
        EXPECT_LE(std::abs(f), std::numeric_limits<R>::epsilon() * (size + slope * std::abs(tau))) << trial;
    }
}

TYPED_TEST(SvdMerge, MergedVectorsAndValuesMakeUpTheMatrix)
{
    using R = TypeParam;
    const R eps = std::numeric_limits<R>::epsilon();
    // k - 1 columns in three groups
    const struct { int nl, nr, sqre; std::vector<int> ctot; } cases[] = {
        {3, 4, 0, {3, 4, 0, 0}}, {3, 4, 1, {2, 2, 3, 0}}, {5, 2, 1, {0, 2, 4, 0}}, {4, 4, 0, {0, 3, 0, 0}},
        {4, 3, 0, {3, 0, 2, 0}}, {1, 1, 1, {1, 0, 0, 0}}, {20, 21, 1, {15, 14, 9, 0}},
    };
    for (const auto& c : cases)
        for (const int kind : {0, 1, 2}) {
            // n rows and m columns make up the merged problem, and k of its values take part. The
            // first has a column of its own, the others are counted by group in ctot.
            const int nl = c.nl, n = nl + c.nr + 1, m = n + c.sqre, k = 1 + c.ctot[0] + c.ctot[1] + c.ctot[2];
            SCOPED_TRACE(testing::Message() << nl << ' ' << c.nr << ' ' << k << " kind " << kind);
            std::vector<R> dsigma, z, d(k);
            problem(k, kind, dsigma, z);
            for (R& t : z) t *= -3;
            std::vector<int> idxc(n);
            std::iota(idxc.begin(), idxc.end(), 1);
            // Gives the columns another order than the poles, with the first fixed: k = 4 leads to
            // 1, 4, 3, 2. A routine that ignored idxc would then fail.
            std::reverse(idxc.begin() + 1, idxc.begin() + k);

            Small<R> q(k, k, 1), u(n, n), u2(n, n, 3), vt(m, m), vt2(m, m, 1);
            const auto group = [&](int j) { return j <= c.ctot[0] ? 0 : j <= c.ctot[0] + c.ctot[1] ? 1 : 2; };
            for (int j = 0; j < n; j++)
                for (int i = 0; i < n; i++) {
                    // Row nl and column 0 share just their common 1. Columns of group 0 live in
                    // the rows above nl, those of group 1 in the rows below, and those of group 2
                    // in both.
                    const bool used = i == nl ? j == 0 : j > 0 && (group(j) == 2 || (i < nl) == (group(j) == 0));
                    u2(i, j) = !used ? 0 : j ? number<R>() : 1;
                }
            for (int j = 0; j < m; j++)
                for (int i = 0; i < m; i++)
                    vt2(i, j) = i == 0 || group(i) == 2 || (j <= nl) == (group(i) == 0) ? number<R>() : 0;
            // The expected product is built from the inputs as they were passed, so it does not
            // depend on what the routine does to vt2, z and dsigma.
            Small<R> vt2_before = vt2;
            const auto z_before = z, dsigma_before = dsigma;
            int info = no_info;
            Svd<R>::lasd3(&c.nl, &c.nr, &c.sqre, &k, d.data(), q.data(), &q.lda, dsigma.data(), u.data(), &u.lda,
                          u2.data(), &u2.lda, vt.data(), &vt.lda, vt2.data(), &vt2.lda, idxc.data(), c.ctot.data(),
                          z.data(), &info);
            EXPECT_EQ(info, 0);
            EXPECT_TRUE(std::is_sorted(d.begin(), d.end()));
            EXPECT_TRUE(u.gaps_kept() && vt.gaps_kept() && q.gaps_kept());

            // The matrix whose first row is z and whose diagonal is dsigma, between the vectors of the halves
            for (int i = 0; i < n; i++)
                for (int j = 0; j < m; j++) {
                    // Element (i, j) of U diag(d) VT is compared with that of u2 M vt2. The first
                    // row of M spreads z over the rows of vt2 through column 0 of u2, and idxc
                    // finds the pole and the entry of z that belong to column s.
                    long double merged = 0, expected = 0, size = 0;
                    for (int s = 0; s < k; s++) {
                        const int from = idxc[s] - 1;
                        merged += (long double)u(i, s) * d[s] * vt(s, j);
                        const long double right = vt2_before(s, j);
                        const long double t = right * u2(i, 0) * z_before[from]
                                              + (s ? right * u2(i, s) * dsigma_before[from] : 0);
                        expected += t;
                        size += std::abs(t) + d[s];
                    }
                    EXPECT_NEAR(merged, expected, 8 * eps * (size + k)) << i << ' ' << j;
                }
            // q holds the right vectors of the secular problem by rows: they are orthogonal, however close the poles.
            if (c.ctot[0] == 0)
                for (int i = 0; i < k; i++)
                    for (int j = 0; j <= i; j++) {
                        long double dot = 0;
                        for (int s = 0; s < k; s++) dot += (long double)q(i, s) * q(j, s);
                        EXPECT_NEAR(dot, i == j, 8 * k * eps) << i << ' ' << j;
                    }
        }
}

TYPED_TEST(SvdMerge, SingleValue)
{
    using R = TypeParam;
    const int one = 1, none = 0, three = 3;
    for (const R value : {R(2), R(-2), R(0)}) {
        // For k = 1 the value is |z|, and the sign goes into the left vector: z = -2 gives d = 2
        // and u = -1, -2, -3. The right vector is the first row of vt2, here 4, 5, 6 with a stride
        // of 3, and is copied as it stands. A zero counts as negative.
        R d, q, dsigma = 7, u[3], u2[] = {1, 2, 3}, vt[9] = {}, vt2[] = {4, 0, 0, 5, 0, 0, 6, 0, 0}, z = value;
        int info = no_info;
        Svd<R>::lasd3(&one, &one, &none, &one, &d, &q, &one, &dsigma, u, &three, u2, &three, vt, &three, vt2, &three,
                      nullptr, nullptr, &z, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(d, std::abs(value));
        EXPECT_EQ(dsigma, 7);
        for (int i = 0; i < 3; i++) {
            EXPECT_EQ(u[i], value > 0 ? u2[i] : -u2[i]);
            EXPECT_EQ(vt[3 * i], vt2[3 * i]);
        }
    }
}

static std::string reported;
ZQR_EXPORT void zqr_serv_xerbla(const char* routine, const int* position, int length)
{
    reported = std::string(routine, length) + std::to_string(*position);
}

TYPED_TEST(SvdMerge, ReportsWrongArguments)
{
    using R = TypeParam;
    // With n = nl + nr + 1 and m = n + sqre, k must lie in 1 to n, ldq must reach k, ldu and ldu2
    // must reach n, and ldvt and ldvt2 must reach m. A wrong k takes precedence over a wrong nl:
    // nl = 0, nr = 2, k = 4 gives position 4 and not 1.
    const struct { int nl, nr, sqre, k, ldq, ldu, ldu2, ldvt, ldvt2, position; } cases[] = {
        {0, 2, 0, 1, 9, 9, 9, 9, 9, 1}, {2, 0, 0, 1, 9, 9, 9, 9, 9, 2}, {2, 2, 2, 1, 9, 9, 9, 9, 9, 3},
        {0, 2, 0, 4, 9, 9, 9, 9, 9, 4}, {2, 2, 0, 0, 9, 9, 9, 9, 9, 4}, {2, 2, 0, 5, 4, 9, 9, 9, 9, 7},
        {2, 2, 0, 5, 5, 4, 9, 9, 9, 10}, {2, 2, 0, 5, 5, 5, 4, 9, 9, 12}, {2, 2, 1, 5, 5, 5, 5, 5, 9, 14},
        {2, 2, 1, 5, 5, 5, 5, 6, 5, 16},
    };
    for (const auto& c : cases) {
        int info = no_info;
        R* const none = nullptr;
        Svd<R>::lasd3(&c.nl, &c.nr, &c.sqre, &c.k, none, none, &c.ldq, none, none, &c.ldu, none, &c.ldu2, none, &c.ldvt,
                      none, &c.ldvt2, nullptr, nullptr, none, &info);
        EXPECT_EQ(info, -c.position);
        EXPECT_EQ(reported, (sizeof(R) == 4 ? "SLASD3" : "DLASD3") + std::to_string(c.position));
    }
}

TYPED_TEST(SvdMerge, ReportsARootThatIsNotFound)
{
    using R = TypeParam;
    // The counts are 1, 1 and 0, so that k = 1 + 2 = 3. The NaN in z below makes the root search
    // fail, which is reported as a positive info, unlike the negative ones for arguments.
    const int one = 1, sqre = 0, k = 3, order[] = {1, 2, 3}, types[] = {1, 1, 0, 0};
    R d[3], q[9], poles[] = {0, 1, 2}, u[9], u2[9] = {}, vt[9], vt2[9] = {}, z[] = {1, NAN, 1};
    int info = no_info;
    Svd<R>::lasd3(&one, &one, &sqre, &k, d, q, &k, poles, u, &k, u2, &k, vt, &k, vt2, &k, order, types, z, &info);
    EXPECT_EQ(info, 1);
}
