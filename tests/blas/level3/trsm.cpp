/*
 * Checks solvers of triangular systems by working backwards: it picks a solution X, computes the
 * right-hand side that belongs to it, lets the solver overwrite that side and compares the outcome
 * with X. The typed tests get their routines for each number type from Names, while the kernel
 * test passes them directly with a pattern of the options they serve. Both go through for_options
 * and expect_solution. Subnormal divisors, the search for subnormal numbers and alpha equal to
 * zero have small hand-made cases.
 */
#include "../level2/operands.h"
#include <string>

#define SOLVERS(l, T) \
    DECLARE(zqr_blas_r7v_x##l##trsm) DECLARE(zqr_blas_r7v_##l##trsm_pst) \
    extern "C" int zqr_blas_r7v_##l##trsm_has_denormal(const int*, const T*, const int*);
ZQR_SDCZ(SOLVERS)
DECLARE(zqr_blas_r7v_dtrsm_l1) DECLARE(zqr_blas_r7v_dtrsm_l2) DECLARE(zqr_blas_r7v_dtrsm_i)
DECLARE(zqr_blas_r7v_strsm_l1) DECLARE(zqr_blas_r7v_strsm_l2) DECLARE(zqr_blas_r7v_strsm_i)
DECLARE(zqr_blas_r7v_strsmlln) DECLARE(zqr_blas_r7v_strsmlun) DECLARE(zqr_blas_r7v_strsmlt)
DECLARE(zqr_blas_r7v_ctrsm_l1) DECLARE(zqr_blas_r7v_ctrsm_l2)
DECLARE(zqr_blas_r7v_ctrsmlln) DECLARE(zqr_blas_r7v_ctrsmlun) DECLARE(zqr_blas_r7v_ctrsmlt)
DECLARE(zqr_blas_r7v_ctrsmrn) DECLARE(zqr_blas_r7v_ctrsmrt)
DECLARE(zqr_blas_r7v_ztrsmlln) DECLARE(zqr_blas_r7v_ztrsmlun) DECLARE(zqr_blas_r7v_ztrsmlt)
DECLARE(zqr_blas_r7v_ztrsmrn) DECLARE(zqr_blas_r7v_ztrsmrt)

namespace {

using Solver = void(const void*, ...);

// The routines carry a letter for the number type in their names. A specialisation for each type
// lets a typed test reach the right ones through T alone.
template <class T> struct Names;
#define NAMES(l, T)                                                                                 \
    template <> struct Names<T> {                                                                   \
        static constexpr Solver *solve = zqr_blas_r7v_x##l##trsm, *unblocked = zqr_blas_r7v_##l##trsm_pst; \
        static constexpr auto has_subnormal = zqr_blas_r7v_##l##trsm_has_denormal;                  \
    };
ZQR_SDCZ(NAMES)

// A triangle, in the rest NaN, and right-hand sides made from a known X.
template <class T> void expect_solution(Solver* solve, std::string options, int m, int n, T alpha, int shift = 0)
{
    const bool left = options[0] == 'L', upper = options[1] == 'U', unit = options[3] == 'U';
    // Both leading dimensions exceed the rows in use, so a solver that confuses them with the
    // order goes wrong, and the two spare rows of B can reveal stray writes.
    const int order = left ? m : n, lda = order + 1, ldb = m + 2;
    Array<T> a(lda * order, shift), b(ldb * n, shift);
    for (int k = 0; k < order; k++)
        for (int i = 0; i < order; i++) {
            // A diagonal around 2 and other entries divided by the order keep the sums in a row
            // from growing with the order, so that X can be recovered closely even with 259
            // unknowns. A unit diagonal is not filled in, since the solver must not use it.
            if (i == k && !unit) a.data()[i + k * lda] = T(2) + number<T>() * T(0.25);
            if (upper ? i < k : i > k) a.data()[i + k * lda] = number<T>() * T(1.0 / order);
        }
    // op holds op(A) row by row, with the places outside the triangle left as they were created; x
    // is stored by columns.
    std::vector<Wide> op(order * order), x(m * n);
    for (int i = 0; i < order; i++)
        for (int k = 0; k < order; k++) {
            const int row = options[2] == 'N' ? i : k, column = options[2] == 'N' ? k : i;
            if (upper ? row > column : row < column) continue;
            const Wide t = i == k && unit ? Wide(1) : wide(a.data()[row + column * lda]);
            op[i * order + k] = options[2] == 'C' ? conj(t) : t;
        }
    for (Wide& t : x) t = wide(number<T>());
    // The solver finds X from op(A) * X = alpha * B, so B has to be the product divided by alpha.
    // For alpha = 2i the inverse is -2i / 4 = -0.5i.
    const Wide al = wide(alpha), inverse = conj(al) * Wide(1 / (al.re * al.re + al.im * al.im));
    for (int j = 0; j < n; j++)
        for (int i = 0; i < m; i++) {
            Wide sum = 0;
            for (int k = 0; k < order; k++)
                sum += left ? op[i * order + k] * x[k + j * m] : x[i + k * m] * op[k * order + j];
            b.data()[i + j * ldb] = narrow<T>(sum * inverse);
        }
    // Taken before the call, to compare the spare rows below each column afterwards.
    const auto before = b.copy();
    const char* o = options.data();
    solve(o, o + 1, o + 2, o + 3, &m, &n, &alpha, a.data(), &lda, b.data(), &ldb);
    SCOPED_TRACE(options + " " + std::to_string(m) + " " + std::to_string(n));
    for (int j = 0; j < n; j++)
        for (int i = 0; i < ldb; i++) {
            const T t = b.data()[i + j * ldb];
            if (i < m) ASSERT_TRUE(near(t, x[i + j * m], order)) << i << ' ' << j;
            else ASSERT_FALSE(memcmp(&t, &before[i + j * ldb], sizeof t)) << "row " << i << " was written";
        }
    EXPECT_TRUE(a.surroundings_kept() && b.surroundings_kept());
}

template <class T> class Trsm : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Trsm, Types);

// The complex factor is purely imaginary, so a solver that drops or conjugates the imaginary part
// of alpha gives a wrong X.
template <class T> T factor()
{
    if constexpr (is_complex<T>) return {0, 2};
    else return -2;
}

// Calls check with all 24 combinations in capital letters; a check that does not want one returns
// early.
template <class T, class Check> void for_options(Check check)
{
    for (const char* side : {"L", "R"})
        for (const char* uplo : {"U", "L"})
            for (const char* trans : {"N", "T", "C"})
                for (const char* diag : {"N", "U"}) check(std::string(side) + uplo + trans + diag);
}

TYPED_TEST(Trsm, SolvesEverySizeAndOption)
{
    using T = TypeParam;
    for_options<T>([](std::string o) {
        for (auto [order, others] : {std::pair(1, 1), {2, 3}, {3, 17}, {5, 2}, {7, 9}, {12, 33}, {30, 1}, {67, 5},
                                     {130, 3}, {259, 2}, {3, 1030}}) {
            // The first number is the order of the triangle, which is n on the right: {3, 17}
            // becomes 17 x 3. The shift below then follows m, 4 when it is odd and 0 when it is
            // even.
            if (o[0] == 'R') std::swap(order, others);
            expect_solution<T>(Names<T>::solve, o, order, others, factor<T>(), order % 2 * 4);
        }
        expect_solution<T>(Names<T>::unblocked, o, 9, 10, factor<T>());
        expect_solution<T>(Names<T>::unblocked, o, 12, 11, T(1), 8);
    });
}

TYPED_TEST(Trsm, DividesBySubnormalNumbers)
{
    using T = TypeParam;
    // The reciprocal of five times the smallest subnormal number overflows, so a solver that
    // multiplies by it instead of dividing cannot get 1.
    const Real<T> tiny = std::numeric_limits<Real<T>>::denorm_min() * 5;
    for_options<T>([&](std::string o) {
        if (o[3] == 'U') return;
        const int n = 3;
        std::vector<T> a(n * n, T(0)), b(n * n, T(tiny));
        // A is diagonal with 1, tiny, 1 and B is tiny throughout. The middle unknown is tiny /
        // tiny = 1, the others stay tiny; it is a row of B on the left and a column on the right.
        for (int i = 0; i < n; i++) a[i * (n + 1)] = i == 1 ? T(tiny) : T(1);
        const T one = 1;
        Names<T>::solve(&o[0], &o[1], &o[2], &o[3], &n, &n, &one, a.data(), &n, b.data(), &n);
        for (int i = 0; i < n * n; i++)
            EXPECT_TRUE(b[i] == T((o[0] == 'L' ? i % n : i / n) == 1 ? 1 : tiny)) << o << i;
    });
}

TYPED_TEST(Trsm, FindsSubnormalNumbers)
{
    using T = TypeParam;
    using Number = Real<T>;
    constexpr Number least = std::numeric_limits<Number>::min(), tiny = std::numeric_limits<Number>::denorm_min();
    // Five numbers at a distance of 2 are x[0] to x[8], hence nine elements, and the one changed
    // below is the last that the search has to visit.
    const int count = 5, inc = 2;
    // Zeros of either sign, the smallest normal number, infinity and NaN do not count; least -
    // tiny is the largest subnormal number.
    for (auto [t, subnormal] : {std::pair<Number, int>(0, 0), {-0.0, 0}, {least, 0}, {-least, 0}, {INFINITY, 0},
                                {NAN, 0}, {least / 2, 1}, {least - tiny, 1}, {-tiny, 1}}) {
        std::vector<T> x(9, T(1));
        ((Number*)&x[9])[-1] = t;  // the last one, its imaginary part
        EXPECT_EQ(Names<T>::has_subnormal(&count, x.data(), &inc), subnormal) << t;
    }
}

TYPED_TEST(Trsm, AlphaZeroClearsWithoutReading)
{
    using T = TypeParam;
    const int m = 3, n = 2;
    // NaN would survive arithmetic with A or B, so zeros in the end show that B was set and not
    // multiplied.
    const T nan = T(NAN), zero = T(-0.0);
    std::vector<T> a(9, nan), b(m * n, nan);
    Names<T>::solve("L", "U", "N", "N", &m, &n, &zero, a.data(), &m, b.data(), &m);
    for (const T& t : b) EXPECT_TRUE(t == T(0));
}

TEST(TrsmKernels, SolveWhatTheirNamesSay)
{
    // '.' stands for every letter; the kernels read neither alpha nor the options that their name settles.
    const auto check = [](auto type, Solver* solve, const std::string& pattern) {
        using T = decltype(type);
        for_options<T>([&](std::string o) {
            // A small t in the pattern accepts both T and C: "L.t" takes LUTN and LLCU but passes
            // over LUNN.
            for (int i = 0; i < 3; i++)
                if (pattern[i] != '.' && (pattern[i] == 't' ? o[i] == 'N' : pattern[i] != o[i])) return;
            // Alpha is 1 because the kernels do not apply it; with another value the expected X
            // would be wrong for them.
            for (int order : {6, 35, 133}) {
                const bool left = o[0] == 'L';
                expect_solution<T>(solve, o, left ? order : 5, left ? 5 : order, T(1));
            }
        });
    };
    check(double(), zqr_blas_r7v_dtrsm_l1, "R..");
    check(double(), zqr_blas_r7v_dtrsm_l2, "R..");
    check(double(), zqr_blas_r7v_dtrsm_i, "...");
    check(float(), zqr_blas_r7v_strsm_l1, "...");
    check(float(), zqr_blas_r7v_strsm_l2, "...");
    check(float(), zqr_blas_r7v_strsm_i, "...");
    check(float(), zqr_blas_r7v_strsmlln, "LLN");
    check(float(), zqr_blas_r7v_strsmlun, "LUN");
    check(float(), zqr_blas_r7v_strsmlt, "L.t");
    check(Cx<float>(), zqr_blas_r7v_ctrsm_l1, "...");
    check(Cx<float>(), zqr_blas_r7v_ctrsm_l2, "...");
    check(Cx<float>(), zqr_blas_r7v_ctrsmlln, "LLN");
    check(Cx<float>(), zqr_blas_r7v_ctrsmlun, "LUN");
    check(Cx<float>(), zqr_blas_r7v_ctrsmlt, "L.t");
    check(Cx<float>(), zqr_blas_r7v_ctrsmrn, "R.N");
    check(Cx<float>(), zqr_blas_r7v_ctrsmrt, "R.t");
    check(Cx<double>(), zqr_blas_r7v_ztrsmlln, "LLN");
    check(Cx<double>(), zqr_blas_r7v_ztrsmlun, "LUN");
    check(Cx<double>(), zqr_blas_r7v_ztrsmlt, "L.t");
    check(Cx<double>(), zqr_blas_r7v_ztrsmrn, "R.N");
    check(Cx<double>(), zqr_blas_r7v_ztrsmrt, "R.t");
}
} // namespace
