/*
 * Checks LU without pivoting, the inverse made from it, Cholesky and QR on batches of small
 * matrices held in groups of lanes. for_batches runs a check for the layouts and formats; the
 * check fills a batch, calls the routine for its type through Names and multiplies the factors
 * back together in Wide to compare with the input. The routines overwrite their batch, so the
 * tests work on a copy. The last tests cover tiny elements, singular matrices, work sizes and
 * unknown formats.
 */
#include "../../blas/compact/batch.h"
#include "common/division.h"
#include <string>

#define ROUTINES(l, T)                                                                                      \
    DECLARE(zqr_lapack_ps_r7v_##l##getrfnp_compact_ps) DECLARE(zqr_lapack_ps_r7v_##l##getrinp_compact_ps)   \
    DECLARE(zqr_lapack_ps_r7v_##l##potrf_compact_ps) DECLARE(zqr_lapack_ps_r7v_##l##geqrf_compact_ps)
ZQR_SDCZ(ROUTINES)

namespace {

// Finds the four routines by scalar type, so that a typed test need not know their letter.
template <class T> struct Names;
#define NAMES(l, T)                                                                  \
    template <> struct Names<T> {                                                    \
        static constexpr Routine *lu = zqr_lapack_ps_r7v_##l##getrfnp_compact_ps,    \
                                 *inverse = zqr_lapack_ps_r7v_##l##getrinp_compact_ps, \
                                 *cholesky = zqr_lapack_ps_r7v_##l##potrf_compact_ps, \
                                 *qr = zqr_lapack_ps_r7v_##l##geqrf_compact_ps;      \
    };
ZQR_SDCZ(NAMES)

template <class T> class CompactLapack : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(CompactLapack, Types);

// As the length of the work array, -1 asks for the size alone, while with 0 the routines still do
// their work.
const int minus_one = -1, zero = 0;

// A batch for each layout and format, its last group not full
template <class T, class Check> void for_batches(int m, int n, Check check)
{
    for (int layout : {101, 102})
        for (int format : {181, 182, 183}) {
            // One matrix more than a group has lanes makes a second group with a single matrix in
            // it. The check gets the batch by value and may change it.
            const int lanes = lanes_of<T>(format - 181);
            SCOPED_TRACE(testing::Message() << layout << ' ' << format << ": " << m << " x " << n);
            check(layout, format, Batch<T>{m, n, lanes, lanes + 1, layout != 102});
        }
}

template <class T> Batch<T>& with_strong_diagonal(Batch<T>& a)
{
    // The 4 on the diagonal is there for pivots well away from zero: without row exchanges, the
    // factoring divides by whatever stands there.
    return a.fill([](int, int i, int j) { return number<T>() * T(0.5) + T(i == j ? 4 : 0); });
}

// Every element of a is the sum of the terms, where term(q, i, k, j) is for one matrix q.
template <class T, class Term> void expect_product(const Batch<T>& a, int k, Term term)
{
    for (int q = 0; q < a.all(); q++)
        for (int j = 0; j < a.columns; j++)
            for (int i = 0; i < a.rows; i++) {
                Wide sum = 0;
                for (int l = 0; l < k; l++) sum += term(q, i, l, j);
                ASSERT_TRUE(near(a.get(q, i, j), sum, 10 * k)) << q << ' ' << i << ' ' << j;
            }
}

TYPED_TEST(CompactLapack, FactorsWithoutPivoting)
{
    using T = TypeParam;
    for (auto [m, n] : {std::pair(1, 1), {5, 3}, {3, 6}, {7, 7}})
        for_batches<T>(m, n, [&, m = m, n = n](int layout, int format, Batch<T> a) {
            with_strong_diagonal(a);
            Batch<T> lu = a;
            // Starts at something other than 0 to show that the routine writes info.
            int info = 9;
            Names<T>::lu(&layout, &m, &n, lu.data(), &lu.ld, &info, &format, &a.count);
            EXPECT_EQ(info, 0);
            expect_product(a, std::min(m, n), [&](int q, int i, int k, int j) {
                // The ones on the diagonal of L are not stored, as the diagonal of U takes their
                // place. Terms outside either triangle are 0.
                return k > i || k > j ? Wide(0) : (k == i ? Wide(1) : wide(lu.get(q, i, k))) * wide(lu.get(q, k, j));
            });
            // Repeats the elimination one matrix at a time and asks for equality, not nearness. So
            // the column is multiplied by a reciprocal rather than divided, and scaled before the
            // update that reads it. This overwrites a, hence it comes after the product.
            for (int q = 0; q < a.all(); q++)
                for (int k = 0; k < m && k < n; k++) {
                    const T r = zqr::scaled_reciprocal(a.get(q, k, k));
                    for (int i = k + 1; i < m; i++) {
                        a.set(q, i, k, a.get(q, i, k) * r);
                        for (int j = k + 1; j < n; j++)
                            a.set(q, i, j, a.get(q, i, j) - a.get(q, i, k) * a.get(q, k, j));
                    }
                }
            EXPECT_TRUE(lu == a);
        });
}

TYPED_TEST(CompactLapack, InvertsFromFactors)
{
    using T = TypeParam;
    for (int n : {1, 2, 6})
        for_batches<T>(n, n, [&](int layout, int format, Batch<T> a) {
            with_strong_diagonal(a);
            Batch<T> x = a, unit = a;
            // The 7 right after the n * lanes * parts elements of work must survive; for complex
            // types that is the last element of the vector.
            std::vector<Real<T>> work(2 * n * a.lanes + 1, 7);
            int info = 9;
            Names<T>::lu(&layout, &n, &n, x.data(), &x.ld, &info, &format, &a.count);
            Names<T>::inverse(&layout, &n, x.data(), &x.ld, work.data(), &zero, &info, &format, &a.count);
            EXPECT_EQ(info, 0);
            EXPECT_EQ(work[0], n * a.lanes * a.parts) << "the size outlives the work";
            EXPECT_EQ(work[n * a.lanes * a.parts], 7);
            unit.fill([](int, int i, int j) { return T(i == j); });
            expect_product(unit, n, [&](int q, int i, int k, int j) {
                return wide(a.get(q, i, k)) * wide(x.get(q, k, j));
            });
        });
}

TYPED_TEST(CompactLapack, FactorsEitherTriangle)
{
    using T = TypeParam;
    for (int n : {1, 2, 7})
        for (int uplo : {121, 122})
            for_batches<T>(n, n, [&](int layout, int format, Batch<T> a) {
                a.fill([&](int, int i, int j) {
                    // The diagonal is real and at least 4. NaN in the other triangle would spread
                    // into the factor if the routine read it there.
                    if (i == j) return T(4) + T(zqr::magnitude(number<T>()));
                    return (uplo == 121 ? i < j : i > j) ? number<T>() * T(0.5) : T(NAN);
                });
                Batch<T> f = a;
                int info = 9;
                Names<T>::cholesky(&layout, &uplo, &n, f.data(), &f.ld, &info, &format, &a.count);
                EXPECT_EQ(info, 0);
                // From here on both are lower triangles.
                const auto lower = [&](const Batch<T>& x, int q, int i, int j) {
                    return uplo == 121 ? x.get(q, j, i) : x.get(q, i, j);
                };
                for (int q = 0; q < a.all(); q++)
                    for (int j = 0; j < n; j++)
                        for (int i = j; i < n; i++) {
                            Wide sum = 0;
                            for (int k = 0; k <= j; k++) sum += wide(lower(f, q, i, k)) * conj(wide(lower(f, q, j, k)));
                            ASSERT_TRUE(near(lower(a, q, i, j), sum, 10 * n)) << i << ' ' << j;
                            if (i == j) continue;
                            EXPECT_TRUE(std::isnan(zqr::real(lower(f, q, j, i)))) << "the other triangle is left alone";
                        }
            });
}

TYPED_TEST(CompactLapack, FactorsByReflectors)
{
    using T = TypeParam;
    for (auto [m, n] : {std::pair(1, 1), {1, 3}, {6, 3}, {3, 5}, {6, 6}})
        for_batches<T>(m, n, [&, m = m, n = n](int layout, int format, Batch<T> a) {
            const int steps = std::min(m, n);
            a.fill([&](int q, int i, int j) { return q ? number<T>() : T(i == j); });  // one has nothing to do
            Batch<T> qr = a, tau{steps, 1, a.lanes, a.count, false};
            tau.ld = steps;
            std::vector<Real<T>> work(a.parts * n * a.lanes);
            int info = 9;
            Names<T>::qr(&layout, &m, &n, qr.data(), &qr.ld, tau.data(), work.data(), &zero, &info, &format, &a.count);
            EXPECT_EQ(info, 0);
            for (int q = 0; q < a.all(); q++) {
                // Starts from R, the upper triangle, and applies the reflectors from last to
                // first, which forms Q R and so must give the input again.
                std::vector<Wide> x(m * n, Wide(0));
                for (int j = 0; j < n; j++)
                    for (int i = 0; i <= j && i < m; i++) x[i + j * m] = wide(qr.get(q, i, j));
                for (int k = steps - 1; k >= 0; k--) {
                    if (!q) EXPECT_TRUE(tau.get(q, k, 0) == 0);
                    // The 1 at the head of a reflector is not stored, as its place holds the
                    // diagonal of R. Elements above it are 0, so the loops below start at k.
                    const auto v = [&](int i) { return i == k ? Wide(1) : wide(qr.get(q, i, k)); };
                    for (int j = 0; j < n; j++) {
                        Wide sum = 0;
                        for (int i = k; i < m; i++) sum += conj(v(i)) * x[i + j * m];
                        for (int i = k; i < m; i++) x[i + j * m] -= wide(tau.get(q, k, 0)) * v(i) * sum;
                    }
                }
                for (int j = 0; j < n; j++)
                    for (int i = 0; i < m; i++)
                        ASSERT_TRUE(near(a.get(q, i, j), x[i + j * m], 10 * m)) << q << ' ' << i << ' ' << j;
            }
        });
}

// An estimate takes the root of subnormal numbers for zero. Groups wider than a register are not estimated.
TEST(CompactRealQr, TinyElementsCountInWideGroups)
{
    // 1e-20 squared is 1e-40, subnormal in float. With format 181 it counts as zero, so there is
    // nothing to reflect and tau is 0. With 182 the reflector turns 1 into -1: tau is (-1 - 1) /
    // -1 = 2, and the tiny element is divided by 1 + 1.
    const int m = 2, n = 1, layout = 102, count = 1;
    for (int format : {181, 182}) {
        Batch<float> a{m, n, lanes_of<float>(format - 181), count, false};
        a.fill([](int, int i, int) { return i ? 1e-20f : 1; });
        std::vector<float> tau(a.lanes), work(a.lanes);
        int info;
        zqr_lapack_ps_r7v_sgeqrf_compact_ps(&layout, &m, &n, a.data(), &a.ld, tau.data(), work.data(), &zero, &info,
                                            &format, &count);
        EXPECT_NEAR(tau[0], format == 181 ? 0 : 2, 1e-6);
        EXPECT_NEAR(a.get(0, 1, 0) * 1e20f, format == 181 ? 1 : 0.5, 1e-6);
    }
}

TYPED_TEST(CompactLapack, SingularMatricesKeepToTheirLane)
{
    using T = TypeParam;
    const int n = 3, layout = 102, format = 181, uplo = 122;
    Batch<T> a{n, n, lanes_of<T>(0), 2, false};
    a.fill([](int, int i, int j) { return T(i == j ? 4 : 1); });
    int info;
    for (const bool lu : {true, false}) {
        Batch<T> x = a, y = a;
        // Dividing by this zero pivot makes values that are not finite and reach the last element,
        // while info stays 0.
        y.set(1, 0, 0, T(0));
        for (Batch<T>* b : {&x, &y}) {
            if (lu) Names<T>::lu(&layout, &n, &n, b->data(), &b->ld, &info, &format, &b->count);
            else Names<T>::cholesky(&layout, &uplo, &n, b->data(), &b->ld, &info, &format, &b->count);
            EXPECT_EQ(info, 0);
        }
        EXPECT_FALSE(std::isfinite(zqr::magnitude(y.get(1, 2, 2))));
        // Matrix 0 must come out the same with and without a singular one in its batch.
        for (int i = 0; i < n * n; i++) EXPECT_TRUE(x.get(0, i / n, i % n) == y.get(0, i / n, i % n));
    }
}

TYPED_TEST(CompactLapack, TellsSizesAndRefusesFormats)
{
    using T = TypeParam;
    const int n = 3, huge = 0x7fffffff, layout = 101;
    Real<T> work = 0, a = 5;
    int info = 9;
    const auto ask = [&](const int& n, int format, const int* lwork, int count) {
        info = 9;
        Names<T>::inverse(&layout, &n, &a, &n, &work, lwork, &info, &format, &count);
        const double size = work;
        work = 0;
        Names<T>::qr(&layout, &n, &n, &a, &n, &a, &work, lwork, &info, &format, &count);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(work, size);
        EXPECT_EQ(a, 5) << "untouched";
        return size;
    };
    const int parts = is_complex<T> ? 2 : 1;
    EXPECT_EQ(ask(n, 182, &minus_one, 1), n * parts * lanes_of<T>(1));
    // For unknown formats the size comes out negative, as if a group had -1 lanes, and the matrix
    // is left alone although the length does not ask for a size.
    EXPECT_EQ(ask(n, 180, &zero, 1), -n * parts);
    EXPECT_EQ(ask(n, 184, &zero, -huge + 1), -n * parts);
    const double most = ask(huge, 183, &minus_one, 1);
    // With n at the top of int, the answer must stay below 2^31. In float, 2^31 - 1 would round up
    // to 2^31 and fail, so the size has to be rounded down.
    EXPECT_TRUE(most > 2e9 && most < 0x1p31);
}
} // namespace
