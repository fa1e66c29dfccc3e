/*
 * Checks small QR factorizations by multiplying the reflectors back onto R and comparing the
 * product with the original matrix. The local geqrf picks the routine for the element type, calls
 * it and expects info 0, so the tests look at the matrix, tau and work. Further tests cover size
 * queries, empty matrices, signs, NaN, subnormal numbers under changed processor modes, and a very
 * tall matrix.
 */
#include "small.h"
#include <xmmintrin.h>

DECLARE(zqr_lapack_ps_r7v_sgeqrf_small)
DECLARE(zqr_lapack_ps_r7v_dgeqrf_small)
DECLARE(zqr_lapack_ps_r7v_cgeqrf_small)
DECLARE(zqr_lapack_ps_r7v_zgeqrf_small)

EACH_PRECISION(SmallQr)

namespace {

// The two complex types are told apart by size, 8 bytes being single precision. The default lwork
// of 0 must be enough for a factorization, and -1 asks for the work size.
template <class T> void geqrf(Small<T>& a, T* tau, T* work, int lwork = 0)
{
    const auto routine = std::is_same_v<T, float> ? zqr_lapack_ps_r7v_sgeqrf_small
                         : std::is_same_v<T, double> ? zqr_lapack_ps_r7v_dgeqrf_small
                         : sizeof(T) == 8 ? zqr_lapack_ps_r7v_cgeqrf_small : zqr_lapack_ps_r7v_zgeqrf_small;
    int info = -99;
    routine(&a.m, &a.n, a.data(), &a.lda, tau, work, &lwork, &info);
    EXPECT_EQ(info, 0);
}

} // namespace

TYPED_TEST(SmallQr, ReflectorsTurnRIntoTheMatrix)
{
    using T = TypeParam;
    using R = Real<T>;
    const R least = std::numeric_limits<R>::min(), most = std::numeric_limits<R>::max();
    const int shapes[][2] = {{1, 1}, {2, 2}, {3, 3}, {4, 4}, {5, 5}, {6, 6}, {9, 3}, {3, 9}, {1, 4}, {4, 1}, {12, 12}};
    // With the two extreme scales the squares of typical elements underflow or overflow, so a norm
    // taken from a plain sum of squares would fail.
    for (const auto& [m, n] : shapes)
        for (const R scale : {R(1), least * 64, most / 64}) {
            SCOPED_TRACE(testing::Message() << m << " by " << n << " times " << scale);
            Small<T> a(m, n);
            a.fill();
            if (m > 4)
                for (int i = 0; i < m; i++) a(i, 1) = T(R(i == 0));  // nothing to reflect
            for (int j = 0; j < n; j++)
                for (int i = 0; i < m; i++) a(i, j) = a(i, j) * T(scale);
            Small<T> qr = a;
            T tau[12], work[12];
            geqrf(qr, tau, work);
            EXPECT_TRUE(work[0] == T(R(n)));
            EXPECT_TRUE(qr.gaps_kept());

            std::vector<Wide> product(m * n);
            for (int j = 0; j < n; j++)
                for (int i = 0; i <= j && i < m; i++)
                    product[i + j * m] = wide(qr(i, j)) * Wide(1 / (long double)scale);
            // A is H(0) H(1) ... R, so the last reflector is applied to R first. Its vector has an
            // unstored 1 in row r and the rest below the diagonal.
            for (int r = std::min(m, n) - 1; r >= 0; r--) {
                const auto v = [&](int i) { return i == r ? Wide(1) : wide(qr(i, r)); };
                Wide square = 0;
                for (int i = r; i < m; i++) square += conj(v(i)) * v(i);
                // A unitary reflector
                const Wide t = wide(tau[r]);
                // I - t v v^H is unitary exactly if |t|^2 v^H v = 2 Re t. For a column 3, 4 the
                // vector is 1, 0.5 and t is 1.6: 2.56 * 1.25 = 3.2 = 2 * 1.6.
                EXPECT_NEAR((square * t * conj(t)).re, 2 * t.re, 64 * std::numeric_limits<R>::epsilon());
                EXPECT_EQ(wide(qr(r, r)).im, 0);
                for (int j = 0; j < n; j++) {
                    Wide dot = 0;
                    for (int i = r; i < m; i++) dot += conj(v(i)) * product[i + j * m];
                    for (int i = r; i < m; i++) product[i + j * m] -= t * v(i) * dot;
                }
            }
            for (int j = 0; j < n; j++)
                for (int i = 0; i < m; i++)
                    EXPECT_TRUE(near(a(i, j) * T(1 / scale), product[i + j * m], 8 * (m + n))) << i << ' ' << j;
        }
}

TYPED_TEST(SmallQr, OddCases)
{
    using T = TypeParam;
    T tau[4] = {7}, work[4] = {7};
    Small<T> a(3, 3);
    a.fill();
    Small<T> before = a;
    geqrf(a, tau, work, -1);  // a question
    EXPECT_TRUE(work[0] == T(3) && tau[0] == T(7));
    a.expect_bits(before);

    // What work[0] holds after an empty matrix depends on its shape: 0 by 0 leaves it alone, 0 by
    // 3 stores the 3 columns, and 3 by 0 stores 1.
    work[0] = 7;
    Small<T> none(0, 0), no_rows(0, 3), no_columns(3, 0);
    geqrf(none, tau, work);
    EXPECT_TRUE(work[0] == T(7));
    geqrf(no_rows, tau, work);
    EXPECT_TRUE(work[0] == T(3));
    geqrf(no_columns, tau, work);
    EXPECT_TRUE(work[0] == T(1) && tau[0] == T(7));

    // The diagonal changes its sign only with a reflector, and -0 counts as positive.
    Small<T> column(2, 1);
    for (const auto& [top, below, expected] : {std::tuple(-3, 0, -3.0), {3, 4, -5.0}, {-3, 4, 5.0}, {0, 2, -2.0}}) {
        // An integer 0 has no sign, so it stands for -0.0 here. With 2 below it the result has to
        // be -2, as for a positive top.
        column(0, 0) = top ? T(top) : T(-0.0);
        column(1, 0) = T(below);
        geqrf(column, tau, work);
        EXPECT_TRUE(column(0, 0) == T(expected)) << top;
        EXPECT_EQ(tau[0] == T(0), below == 0);
    }
    column(0, 0) = 1;
    column(1, 0) = Real<T>(NAN);
    geqrf(column, tau, work);
    EXPECT_TRUE(std::isnan(zqr::real(column(0, 0))));

    // The norm of subnormal numbers keeps all its digits, also in programs that flush subnormal results to zero. Where
    // operands are flushed too, there is nothing to reflect.
    using Limits = std::numeric_limits<Real<T>>;
    const Real<T> least = Limits::denorm_min(), root = std::sqrt(0.5);
    // Bit 0x8000 of the control register flushes subnormal results, and 0x40 reads subnormal
    // operands as zero. For two equal elements x the norm is sqrt(2) x, which rounds to x at the
    // smallest subnormal, while v = sqrt(2) - 1 and tau = 1 + sqrt(0.5) are ordinary numbers.
    const struct { unsigned flush; Real<T> r, v, tau; } modes[] = {
        {0, -least, 2 * root - 1, 1 + root}, {0x8000, 0, 2 * root - 1, 1 + root}, {0x8040, least, least, 0}};
    const unsigned usual = _mm_getcsr();
    for (const auto& [flush, r, v, factor] : modes) {
        column(0, 0) = column(1, 0) = least;
        _mm_setcsr(usual | flush);
        geqrf(column, tau, work);
        // The usual mode has to be back before the checks, since with operands flushed a subnormal
        // number would compare equal to 0.
        _mm_setcsr(usual);
        EXPECT_EQ(zqr::real(column(0, 0)), r) << flush;
        EXPECT_NEAR(zqr::real(column(1, 0)), v, 4 * Limits::epsilon()) << flush;
        EXPECT_NEAR(zqr::real(tau[0]), factor, 4 * Limits::epsilon()) << flush;
    }
}

TYPED_TEST(SmallQr, TallMatricesKeepTheirDigits)
{
    using T = TypeParam;
    const int m = 100000;
    Small<T> a(m, 2);
    double squares = 0, sum = 0;
    for (int i = 0; i < m; i++) {
        const int x = i % 9 + 1;
        a(i, 0) = x, a(i, 1) = 1;
        squares += x * x, sum += x;
    }
    T tau[2], work[2];
    geqrf(a, tau, work);
    // R starts with -|a0| and -(a0 . a1) / |a0|, here about -1779.5 and -281. Summing 100000
    // squares one by one in float could drift further than the tolerance.
    EXPECT_NEAR(zqr::real(a(0, 0)) / -std::sqrt(squares), 1, 2e-6);
    EXPECT_NEAR(zqr::real(a(0, 1)) / -sum * std::sqrt(squares), 1, 2e-6);
}

// The diagonal of R is real, so even a single complex element needs a reflector: (1 - tau) * -5 =
// (-0.6 - 0.8i) * -5 = 3 + 4i.
TEST(SmallQrComplex, SingleElementBecomesReal)
{
    Small<Cx<double>> a(1, 1);
    a(0, 0) = {3, 4};
    Cx<double> tau, work;
    geqrf(a, &tau, &work);
    EXPECT_TRUE((a(0, 0) == Cx<double>{-5, 0}));
    EXPECT_DOUBLE_EQ(tau.re, 1.6);
    EXPECT_DOUBLE_EQ(tau.im, 0.8);
}
