/*
 * Checks solvers for tridiagonal systems: with factors from elimination with interchanges, with
 * positive definite factors, and with diagonally dominant matrices eliminated from both ends.
 * Diagonals holds a matrix and measures how well a solution fits it, and GeneralFactors derives
 * the factors that gtts2 expects. Several tests also replay the substitution in plain loops and
 * compare the results exactly, so whether a step divides or multiplies by a reciprocal matters.
 * The counters in memory show whether gtts2 asks for work space, and can refuse it.
 */
#include "tests/memory.h"
#include "small.h"

// The solve routine dttrsb has an x before the precision letter in its name, unlike the others;
// the members of Tridiagonal hide that difference.
#define ROUTINES(p, T)                                                    \
    DECLARE(zqr_lapack_ps_r7v_##p##gtts2)                                 \
    DECLARE(zqr_lapack_ps_r7v_##p##ptts2)                                 \
    DECLARE(zqr_lapack_ps_r7v_##p##dttrfb)                                \
    DECLARE(zqr_lapack_ps_r7v_x##p##dttrsb)                               \
    DECLARE(zqr_lapack_ps_r7v_##p##dtsvb)                                 \
    template <> struct Tridiagonal<T> {                                   \
        static constexpr auto gtts2 = zqr_lapack_ps_r7v_##p##gtts2;       \
        static constexpr auto ptts2 = zqr_lapack_ps_r7v_##p##ptts2;       \
        static constexpr auto dttrfb = zqr_lapack_ps_r7v_##p##dttrfb;     \
        static constexpr auto dttrsb = zqr_lapack_ps_r7v_x##p##dttrsb;    \
        static constexpr auto dtsvb = zqr_lapack_ps_r7v_##p##dtsvb;       \
    };
template <class T> struct Tridiagonal;
ZQR_SDCZ(ROUTINES)
DECLARE(zqr_lapack_ps_r7v_sgtsv_small)
DECLARE(zqr_lapack_ps_r7v_dgtsv_small)

EACH_PRECISION(TridiagonalSystems)

namespace {

constexpr int no_info = -99;
using zqr::quotient;

// Row i has l[i - 1] to the left of d[i] and u[i] to the right. The vectors all have n elements,
// so n must be at least 1, and the last elements of l and u lie outside the matrix.
template <class T> struct Diagonals {
    int n;
    std::vector<T> l, d, u;

    // `weight` 0 leaves the choice of pivots open, 4 makes the diagonal dominant.
    explicit Diagonals(int n, int weight) : n(n), l(n), d(n), u(n)
    {
        for (int i = 0; i < n; i++) l[i] = number<T>(), d[i] = number<T>() + T(weight), u[i] = number<T>();
        // A solver that reads past the n - 1 real elements carries this NaN into its results,
        // where the comparisons fail.
        l[n - 1] = u[n - 1] = Real<T>(NAN);
    }
    // Element i of op(A) x
    Wide row(char trans, int i, const T* x) const
    {
        const auto op = [&](T t) { return wide(trans == 'C' ? conj(t) : t); };
        Wide sum = op(d[i]) * wide(x[i]);
        // Transposing exchanges the roles of the two outer diagonals: the left neighbour in row i
        // of the transposed matrix is u[i - 1].
        if (i > 0) sum += op(trans == 'N' ? l[i - 1] : u[i - 1]) * wide(x[i - 1]);
        if (i < n - 1) sum += op(trans == 'N' ? u[i] : l[i]) * wide(x[i + 1]);
        return sum;
    }
    void expect_solution(char trans, Small<T>& x, Small<T>& b) const
    {
        for (int j = 0; j < b.n; j++)
            for (int i = 0; i < n; i++) {
                const Wide ax = row(trans, i, &x(0, j));
                // The solution of a random system may be large.
                Real<T> size = 1;
                for (int k = 0; k < n; k++) size = std::max(size, zqr::magnitude(x(k, j)));
                EXPECT_LE(hypotl(ax.re - wide(b(i, j)).re, ax.im - wide(b(i, j)).im),
                          100 * size * std::numeric_limits<Real<T>>::epsilon()) << trans << i << ' ' << j;
            }
        EXPECT_TRUE(x.gaps_kept());
    }
};

// The factorization with interchanges
template <class T> struct GeneralFactors : Diagonals<T> {
    std::vector<T> u2;
    std::vector<int> ipiv;

    explicit GeneralFactors(Diagonals<T> a) : Diagonals<T>(a), u2(a.n), ipiv(a.n)
    {
        auto &l = this->l, &d = this->d, &u = this->u;
        for (int i = 0; i < a.n - 1; i++) {
            ipiv[i] = i + 1;
            if (zqr::magnitude(l[i]) > zqr::magnitude(d[i])) {
                ipiv[i] = i + 2;
                // Rows i and i + 1 change places, and the element that now stands two to the right
                // of the diagonal goes to u2. For the rows 1 3 and 2 4 this gives d[i] = 2, u[i] =
                // 4 and l[i] = 1, then the multiplier 0.5 and the next pivot 3 - 0.5 * 4 = 1.
                std::swap(d[i], l[i]);
                std::swap(u[i], d[i + 1]);
                if (i < a.n - 2) std::swap(u2[i], u[i + 1]);
            }
            l[i] = quotient(l[i], d[i]);
            d[i + 1] -= l[i] * u[i];
            if (i < a.n - 2) u[i + 1] -= l[i] * u2[i];
        }
        // The last row has no row below to change with. A value far out of range shows up a
        // routine that uses it as an index.
        ipiv[a.n - 1] = 1 << 30;
    }
};

} // namespace

TYPED_TEST(TridiagonalSystems, GeneralFactors)
{
    using T = TypeParam;
    for (const int n : {1, 2, 3, 9, 40})
        for (const int nrhs : {1, 3, 4, 6, 9})
            for (const int itrans : {0, 1, 2})
                for (const bool refused : {false, true}) {
                    SCOPED_TRACE(testing::Message() << n << ' ' << nrhs << ' ' << itrans << ' ' << refused);
                    const Diagonals<T> a(n, 0);
                    const GeneralFactors<T> f(a);
                    Small<T> b(n, nrhs);
                    Small<T> x = b.fill(), plain = b;
                    memory::requests = memory::held = 0;
                    // The counters start at zero for every call. With nothing left a request must
                    // fail, and the routine then has to solve without the extra space, as the
                    // checks below still apply.
                    memory::left = refused ? 0 : INT_MAX;
                    Tridiagonal<T>::gtts2(&itrans, &n, &nrhs, f.l.data(), f.d.data(), f.u.data(), f.u2.data(),
                                          f.ipiv.data(), x.data(), &x.lda);
                    EXPECT_EQ(memory::requests, nrhs >= 4);
                    EXPECT_EQ(memory::held, 0);
                    // For real numbers the conjugate transpose is the plain transpose, so itrans 2
                    // is checked as T.
                    const char trans = itrans == 0 ? 'N' : itrans == 1 || !is_complex<T> ? 'T' : 'C';
                    a.expect_solution(trans, x, b);

                    const auto op = [&](T t) { return trans == 'C' ? conj(t) : t; };
                    for (int j = 0; j < nrhs; j++) {
                        T* const y = &plain(0, j);
                        const auto divide = [&](T t, int i) {
                            // From four right-hand sides on, the routine multiplies by
                            // reciprocals, and without work space it goes back to dividing. One
                            // exception remains in the complex untransposed solve: columns beyond
                            // the last full group of four divide in row n - 2. With 6 right-hand
                            // sides those are columns 4 and 5.
                            const bool alone = is_complex<T> && !itrans && j >= nrhs / 4 * 4 && i == n - 2;
                            const T d = op(f.d[i]);
                            return nrhs < 4 || refused || alone ? quotient(t, d) : t * quotient(T(1), d);
                        };
                        if (!itrans) {
                            for (int i = 0; i < n - 1; i++) {
                                if (f.ipiv[i] != i + 1) std::swap(y[i], y[i + 1]);
                                y[i + 1] -= f.l[i] * y[i];
                            }
                            for (int i = n - 1; i >= 0; i--) {
                                if (i < n - 1) y[i] -= f.u[i] * y[i + 1];
                                if (i < n - 2) y[i] -= f.u2[i] * y[i + 2];
                                y[i] = divide(y[i], i);
                            }
                        } else {
                            for (int i = 0; i < n; i++) {
                                if (i > 0) y[i] -= op(f.u[i - 1]) * y[i - 1];
                                if (i > 1) y[i] -= op(f.u2[i - 2]) * y[i - 2];
                                y[i] = divide(y[i], i);
                            }
                            // The interchange follows the elimination here and the rows run
                            // upwards, which undoes the steps of the factorization in reverse.
                            for (int i = n - 2; i >= 0; i--) {
                                y[i] -= op(f.l[i]) * y[i + 1];
                                if (f.ipiv[i] != i + 1) std::swap(y[i], y[i + 1]);
                            }
                        }
                    }
                    x.expect_bits(plain);
                }
    // The limit is global and would otherwise still refuse requests in later tests.
    memory::left = INT_MAX;
}

TYPED_TEST(TridiagonalSystems, PositiveDefiniteFactors)
{
    using T = TypeParam;
    using R = Real<T>;
    for (const int n : {1, 2, 3, 17})
        for (const int nrhs : {1, 3, 4, 6})
            for (const int iuplo : {0, 1}) {
                SCOPED_TRACE(testing::Message() << n << ' ' << nrhs << ' ' << iuplo);
                std::vector<R> d(n);
                std::vector<T> e(n);
                for (int i = 0; i < n; i++) d[i] = 2 + number<R>(), e[i] = number<T>();
                Small<T> b(n, nrhs);
                Small<T> x = b.fill(), plain = b;
                // The real routine has no iuplo argument, as conjugation makes no difference
                // there.
                if constexpr (is_complex<T>)
                    Tridiagonal<T>::ptts2(&iuplo, &n, &nrhs, d.data(), e.data(), x.data(), &x.lda);
                else Tridiagonal<T>::ptts2(&n, &nrhs, d.data(), e.data(), x.data(), &x.lda);

                // L D L^H, or U^H D U with e above the diagonal
                Diagonals<T> a(n, 0);
                // Multiplies the factors out to get the matrix that was solved. For d = 2, 3 and e
                // = 0.5 the diagonal is 2 and 3 + 0.25 * 2 = 3.5, with 0.5 * 2 = 1 beside it.
                for (int i = 0; i < n; i++) {
                    const T below = iuplo ? conj(e[i]) : e[i];
                    a.d[i] = T(d[i]);
                    if (i) a.d[i] += T(zqr::real(e[i - 1] * conj(e[i - 1]))) * T(d[i - 1]);
                    a.l[i] = below * T(d[i]);
                    a.u[i] = conj(below) * T(d[i]);
                }
                a.expect_solution('N', x, b);

                // A single row, or four right-hand sides and more, multiplies by 1 / d[i]; other
                // cases divide. Both can differ in the last bit.
                const bool multiply = n == 1 || nrhs >= 4;
                const auto divide = [&](T t, int i) { return multiply ? t * T(1 / d[i]) : quotient(t, d[i]); };
                for (int j = 0; j < nrhs; j++) {
                    T* const y = &plain(0, j);
                    for (int i = 1; i < n; i++) y[i] -= y[i - 1] * (iuplo ? conj(e[i - 1]) : e[i - 1]);
                    y[n - 1] = divide(y[n - 1], n - 1);
                    for (int i = n - 2; i >= 0; i--) y[i] = divide(y[i], i) - y[i + 1] * (iuplo ? e[i] : conj(e[i]));
                }
                for (int j = 0; j < nrhs; j++)
                    for (int i = 0; i < n; i++) EXPECT_TRUE(x(i, j) == plain(i, j));
            }
}

// Four right-hand sides must not lose what three keep.
TEST(TridiagonalReal, SubnormalDiagonalWithManyRightHandSides)
{
    const int n = 2, nrhs = 4, plain = 0, ipiv[] = {1, 2};
    // The reciprocal of 1e-310 overflows, so multiplying by it would give infinity where the
    // quotient is 3. Subnormal numbers are evenly spaced, so 3 * tiny is exact. With zeros beside
    // the diagonal the rows are independent, and only the second one of each column is at stake.
    const double tiny = 1e-310, d[] = {1, tiny}, zero[] = {0, 0};
    double b[8], c[8];
    for (int i = 0; i < 8; i++) b[i] = c[i] = i % 2 ? 3 * tiny : 1;
    zqr_lapack_ps_r7v_dgtts2(&plain, &n, &nrhs, zero, d, zero, zero, ipiv, b, &n);
    zqr_lapack_ps_r7v_dptts2(&n, &nrhs, d, zero, c, &n);
    for (int i = 1; i < 8; i += 2) {
        EXPECT_DOUBLE_EQ(b[i], 3);
        EXPECT_DOUBLE_EQ(c[i], 3);
    }
}

// The pointer arrives without its type and is cast to a signature in R, so the caller must pair
// each routine with its own precision.
template <class R> void check_general(const void* routine)
{
    const auto gtsv = (void (*)(const int*, const int*, R*, R*, R*, R*, const int*, int*))routine;
    for (const int n : {1, 2, 3, 7, 64, 65, 66, 150})
        for (const int nrhs : {0, 1, 4, 7}) {
            SCOPED_TRACE(testing::Message() << n << ' ' << nrhs);
            const Diagonals<R> a(n, 0);
            Diagonals<R> f = a;
            Small<R> b(n, nrhs);
            Small<R> x = b.fill();
            int info = no_info;
            gtsv(&n, &nrhs, f.l.data(), f.d.data(), f.u.data(), x.data(), &x.lda, &info);
            EXPECT_EQ(info, 0);
            a.expect_solution('N', x, b);
            // The last element of the lower diagonal has to come back unchanged.
            if (n > 1) EXPECT_EQ(f.l[n - 2], a.l[n - 2]);

            // A zero pivot in the last row but two: what precedes it is done, the rest untouched.
            if (n < 3) continue;
            // With l and d zero in this column, an interchange with the next row brings no pivot
            // either. The zero to the left keeps the step before from changing d. For n = 7 the
            // column is 4, so info is 5, and the last row of the right-hand side has to be as it
            // was.
            Diagonals<R> singular = a;
            const int zero = n - 3;
            singular.l[zero] = 0;
            singular.d[zero] = 0;
            if (zero) singular.l[zero - 1] = 0;
            x = Small<R>(b);
            gtsv(&n, &nrhs, singular.l.data(), singular.d.data(), singular.u.data(), x.data(), &x.lda, &info);
            EXPECT_EQ(info, zero + 1);
            for (int j = 0; j < nrhs; j++) EXPECT_EQ(x(n - 1, j), b(n - 1, j));
        }
    const int one = 1;
    R d = 0, b = 7;
    int info = no_info;
    // A single row has no outer diagonals, so null is passed for them. Its zero pivot is found
    // before b is changed.
    gtsv(&one, &one, nullptr, &d, nullptr, &b, &one, &info);
    EXPECT_EQ(info, 1);
    EXPECT_EQ(b, 7);
}

TEST(TridiagonalReal, SmallGeneralSystems)
{
    check_general<float>((const void*)zqr_lapack_ps_r7v_sgtsv_small);
    check_general<double>((const void*)zqr_lapack_ps_r7v_dgtsv_small);
}

TYPED_TEST(TridiagonalSystems, DiagonallyDominant)
{
    using T = TypeParam;
    for (int n = 1; n <= 10; n++) {
        const Diagonals<T> a(n, 4);
        Diagonals<T> f = a;
        int info = no_info;
        Tridiagonal<T>::dttrfb(&n, f.l.data(), f.d.data(), f.u.data(), &info);
        EXPECT_EQ(info, 0);
        for (const int nrhs : {1, 3, 8, 9})
            for (const char trans : {'n', 'T', 'C'}) {
                SCOPED_TRACE(testing::Message() << n << ' ' << nrhs << trans);
                Small<T> b(n, nrhs);
                Small<T> x = b.fill(), alone = b, driver = b;
                info = no_info;
                Tridiagonal<T>::dttrsb(&trans, &n, &nrhs, f.l.data(), f.d.data(), f.u.data(), x.data(), &x.lda, &info);
                EXPECT_EQ(info, 0);
                // Clearing bit 0x20 makes the letter upper case, since row compares with N and C.
                // The routine itself gets the lower-case n.
                a.expect_solution(trans & ~0x20, x, b);

                // Each column has the bits of a solution by itself, and of the driver.
                const int one = 1;
                for (int j = 0; j < nrhs; j++)
                    Tridiagonal<T>::dttrsb(&trans, &n, &one, f.l.data(), f.d.data(), f.u.data(), &alone(0, j), &one,
                                           &info);
                x.expect_bits(alone);
                if (trans != 'n') continue;
                Diagonals<T> g = a;
                Tridiagonal<T>::dtsvb(&n, &nrhs, g.l.data(), g.d.data(), g.u.data(), driver.data(), &driver.lda, &info);
                x.expect_bits(driver);
                // The driver leaves the same factors as dttrfb. The last element of l is left out
                // because it is NaN, which is unequal to itself.
                for (int i = 0; i < n; i++) EXPECT_TRUE(g.d[i] == f.d[i] && (i == n - 1 || g.l[i] == f.l[i]));
            }
    }
}

// Both sweeps in their order, with numbers whose results are exact
TEST(TridiagonalReal, DominantFactorLayout)
{
    const int n = 4;
    // Elimination runs from both ends and meets in row 2. From the top the multipliers are 1 / 2
    // and 2 / 4, from the bottom 4 / 8, so l becomes 0.5 throughout. In d the routine returns the
    // reciprocals of the pivots, so that 8.5 appears as 1 / 8.5.
    double l[] = {1, 2, 4}, d[] = {2, 4.5, 11, 8}, u[] = {1, 3, 2};
    int info;
    zqr_lapack_ps_r7v_ddttrfb(&n, l, d, u, &info);
    // Pivots 2, 4.5 - 0.5, 11 - 0.5 * 2 - 0.5 * 3 and 8
    EXPECT_EQ(std::vector(l, l + 3), (std::vector{0.5, 0.5, 0.5}));
    EXPECT_EQ(std::vector(d, d + 4), (std::vector{0.5, 0.25, 1 / 8.5, 0.125}));
}

TYPED_TEST(TridiagonalSystems, DominantPivotsThatFail)
{
    using T = TypeParam;
    // Pivots fail at the rows in zeros, counted from 0, while info counts from 1. If both ends
    // fail, the top one is reported: rows 0 and 2 give 1. top_steps is the last row that
    // elimination from above may have changed when the failure is found.
    const struct { int n; std::vector<int> zeros; int info, top_steps; } cases[] = {
        {1, {0}, 1, 0}, {3, {0, 2}, 1, 0}, {3, {2}, 3, 1}, {5, {1}, 2, 1},
        {5, {3}, 4, 2}, {4, {2}, 3, 2},    {5, {2}, 3, 2},
    };
    for (const auto& c : cases)
        for (const int nrhs : {1, 2})
            for (const bool nan : {false, true}) {
                Diagonals<T> a(c.n, 4);
                // Rows and columns of the failing pivots stand alone.
                for (int i : c.zeros) {
                    a.d[i] = nan ? T(Real<T>(NAN)) : T(0);
                    // Cutting the ties to the neighbours keeps elimination from filling in the
                    // zero, and keeps a NaN from spreading to other pivots.
                    if (i) a.l[i - 1] = a.u[i - 1] = 0;
                    if (i < c.n - 1) a.l[i] = a.u[i] = 0;
                }
                Small<T> b(c.n, nrhs);
                Small<T> x = b.fill();
                int info = no_info;
                Tridiagonal<T>::dtsvb(&c.n, &nrhs, a.l.data(), a.d.data(), a.u.data(), x.data(), &x.lda, &info);
                // With two right-hand sides a failure must leave b untouched. With one,
                // elimination from above may already have reached rows 1 to top_steps, so those
                // are not compared.
                EXPECT_EQ(info, c.info) << c.n;
                // One right-hand side has seen the steps from above.
                for (int i = 0; i < c.n; i++)
                    if (nrhs == 2 || i == 0 || i > c.top_steps) EXPECT_TRUE(x(i, 0) == b(i, 0)) << c.n << ' ' << i;
            }
    int info = no_info;
    const int none = 0, two = 2;
    Tridiagonal<T>::dttrfb(&none, nullptr, nullptr, nullptr, &info);
    EXPECT_EQ(info, 0);
    info = no_info;
    // An unknown letter is not reported: info is 0, and the null arrays must not be read although
    // n and nrhs are 2.
    Tridiagonal<T>::dttrsb("X", &two, &two, nullptr, nullptr, nullptr, nullptr, &two, &info);
    EXPECT_EQ(info, 0);
    info = no_info;
    // Without right-hand sides the driver returns before it factors anything, as the diagonals are
    // null too.
    Tridiagonal<T>::dtsvb(&two, &none, nullptr, nullptr, nullptr, nullptr, &two, &info);
    EXPECT_EQ(info, 0);
}
