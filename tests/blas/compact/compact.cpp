/*
 * Compares the routines for interleaved batches with plain loops over single matrices. Names picks
 * the routines for a number type, and the typed tests run for real and complex numbers in both
 * precisions. A test fills its batches, keeps what it expects in another Batch or a copy, and
 * calls the routine. Packing and products have to match exactly, padding included, so a write
 * beside the matrices shows up as a lost NaN. Solutions are instead multiplied back by the
 * triangle and compared with the right side within a tolerance.
 */
#include "batch.h"
#include <string>

#define ROUTINES(l, T)                                                           \
    KERNEL(x##l##gepack_compact) KERNEL(x##l##geunpack_compact)                  \
    KERNEL(x##l##gemm_compact) KERNEL(x##l##trsm_compact)                        \
    DECLARE(zqr_blas_##l##gemm_compact) DECLARE(zqr_blas_##l##trsm_compact)
ZQR_SDCZ(ROUTINES)

namespace {

template <class T> struct Names;
#define NAMES(l, T)                                                       \
    template <> struct Names<T> {                                         \
        static constexpr Routine *pack = zqr_blas_r7v_x##l##gepack_compact, \
                                 *unpack = zqr_blas_r7v_x##l##geunpack_compact, \
                                 *gemm = zqr_blas_r7v_x##l##gemm_compact, \
                                 *trsm = zqr_blas_r7v_x##l##trsm_compact, \
                                 *public_gemm = zqr_blas_##l##gemm_compact, \
                                 *public_trsm = zqr_blas_##l##trsm_compact; \
    };
ZQR_SDCZ(NAMES)

template <class T> class Compact : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Compact, Types);

// One capital and one small letter, so that both cases of the options get tested. The tests derive
// by_rows from the 'r'.
const char* layouts[] = {"C", "r"};

TYPED_TEST(Compact, PacksAndUnpacks)
{
    using T = TypeParam;
    for (const char* layout : layouts)
        for (int width = 0; width < 3; width++)
            for (auto [m, n] : {std::pair(3, 2), {7, 9}, {1, 1}, {0, 3}, {4, 8}}) {
                // Two whole groups and a single matrix, so that the last group is incomplete: with
                // 4 lanes, 9 matrices in room for 12.
                const int count = 2 * lanes_of<T>(width) + 1;
                Batch<T> want{m, n, lanes_of<T>(width), count, *layout == 'r'};
                // Packing has to fill the free lanes of the last group with unit matrices, so the
                // matrices from count on are expected to be those.
                want.fill([&](int q, int i, int j) { return q < count ? number<T>() : T(i == j); });
                // Differs from the packed ld, so that a routine mixing up the two strides fails.
                const int ld = want.ld + 1;
                std::vector<std::vector<T>> plain(count, std::vector<T>(ld * want.lines, T(7)));
                std::vector<T*> pointers;
                for (int q = 0; q < count; q++) {
                    for (int j = 0; j < n; j++)
                        for (int i = 0; i < m; i++)
                            plain[q][want.by_rows ? i * ld + j : i + j * ld] = want.get(q, i, j);
                    pointers.push_back(plain[q].data());
                }
                // Starts as NaN throughout, and the comparison takes in the padding, so pack must
                // write the elements and nothing else.
                Batch<T> got{m, n, want.lanes, count, want.by_rows};
                Names<T>::pack(layout, &m, &n, pointers.data(), &ld, got.data(), &got.ld, &width, &count);
                EXPECT_TRUE(got == want) << layout << width << ' ' << m << ' ' << n;

                const auto before = plain;
                // Wipes the elements but leaves the 7s around them, so that unpack has to bring
                // back each element without touching the padding. An element that happens to be 7
                // stays as it is, which does no harm to the comparison.
                for (auto& a : plain)
                    for (T& t : a) if (!(t == T(7))) t = 8;
                Names<T>::unpack(layout, &m, &n, pointers.data(), &ld, got.data(), &got.ld, &width, &count);
                EXPECT_TRUE(plain == before) << layout << width << ' ' << m << ' ' << n;
            }
    const int two = 2, unknown = 3;
    T a[4] = {}, *pointers[] = {a, a};
    Real<T> packed[8] = {5};
    // Width 3 is none of the known ones, and pack must then leave its target alone.
    Names<T>::pack("C", &two, &two, pointers, &two, packed, &two, &unknown, &two);
    EXPECT_EQ(packed[0], 5);
}

// A width that is none puts one matrix after the other.
TYPED_TEST(Compact, MultipliesTermByTerm)
{
    using T = TypeParam;
    const T some = number<T>();
    const int m = 5, n = 3, k = 6;
    for (const char* layout : layouts)
        for (std::string trans : {"NN", "Tn", "NC", "CT", "cc", "XX"})
            for (int width : {0, 1, 2, 5})
                for (auto [alpha, beta] : {std::pair(T(1), T(0)), {some, T(1)}, {some, some}}) {
                    // The last matrix, where there is one beyond two groups, must stay untouched.
                    // The loop below stops at 2 * lanes, so want keeps the old contents of c
                    // there.
                    const int lanes = lanes_of<T>(width), count = 2 * lanes + (lanes > 1);
                    const bool by_rows = *layout == 'r';
                    const char* letters[2];
                    // Letters that are neither T nor C, such as the X here, are expected to mean
                    // N.
                    for (int i : {0, 1}) letters[i] = is(&trans[i], 'T') ? "T" : is(&trans[i], 'C') ? "C" : "N";
                    Batch<T> a{*letters[0] == 'N' ? m : k, *letters[0] == 'N' ? k : m, lanes, count, by_rows};
                    Batch<T> b{*letters[1] == 'N' ? k : n, *letters[1] == 'N' ? n : k, lanes, count, by_rows};
                    Batch<T> c{m, n, lanes, count, by_rows};
                    a.fill(), b.fill();
                    // With beta 0, c stays NaN, so a kernel that multiplied it by beta instead of
                    // dropping it would spoil the result.
                    if (!(beta == 0)) c.fill();
                    Batch<T> want = c;
                    for (int q = 0; q < 2 * lanes; q++)
                        for (int j = 0; j < n; j++)
                            for (int i = 0; i < m; i++) {
                                T sum = beta == 0 ? T(0) : beta == 1 ? c.get(q, i, j) : beta * c.get(q, i, j);
                                for (int l = 0; l < k; l++) {
                                    const T x = op(a, letters[0], q, i, l), y = op(b, letters[1], q, l, j);
                                    // The comparison is exact, so this repeats the order of the
                                    // roundings: for real numbers alpha goes to the element of a
                                    // first if the matrices lie by columns, and to that of b if
                                    // they lie by rows.
                                    sum += is_complex<T> ? alpha * (x * y) : by_rows ? y * alpha * x : x * alpha * y;
                                }
                                want.set(q, i, j, sum);
                            }
                    Names<T>::gemm(layout, &trans[0], &trans[1], &m, &n, &k, &alpha, a.data(), &a.ld, b.data(), &b.ld,
                                   &beta, c.data(), &c.ld, &width, &count);
                    EXPECT_TRUE(c == want) << layout << trans << width;
                }
}

// Behind the thread layer no matrix of the last group is left out.
TYPED_TEST(Compact, PublicRoutinesTakeAnyNumberOfMatrices)
{
    using T = TypeParam;
    const int n = 2;
    const T one = 1, two = 2, zero = 0;
    for (int width : {0, 2})
        for (int count : {1, lanes_of<T>(width), lanes_of<T>(width) + 1}) {
            Batch<T> a{n, n, lanes_of<T>(width), count, false}, x = a;
            a.fill([](int, int i, int j) { return T(i == j ? 4 : 0); });
            x.fill();
            Names<T>::public_gemm("C", "N", "N", &n, &n, &n, &one, a.data(), &a.ld, a.data(), &a.ld, &zero, x.data(),
                                  &x.ld, &width, &count);
            // A is 4 times the unit matrix, so A A has 4 * 4 = 16 on its diagonal.
            EXPECT_TRUE(x.get(count - 1, 1, 1) == 16);
            // With a unit diagonal the stored 4 must be ignored: 2 * 16 gives 32, where dividing
            // by it would give 8.
            Names<T>::public_trsm("C", "L", "L", "N", "U", &n, &n, &two, a.data(), &a.ld, x.data(), &x.ld, &width,
                                  &count);
            EXPECT_TRUE(x.get(count - 1, 1, 1) == 32);
        }
}

// Options are layout, side, uplo, transa and diag.
template <class T> void check_solve(const std::string& options, int width)
{
    const char* o = options.data();
    const bool by_rows = is(o, 'R'), left = is(o + 1, 'L'), lower = is(o + 2, 'L');
    const bool plain = is(o + 3, 'N'), unit = is(o + 4, 'U');
    const int order = 7, others = 5, m = left ? order : others, n = left ? others : order;
    const int lanes = lanes_of<T>(width), count = 2 * lanes + (lanes > 1);
    const T alpha = number<T>() + T(2);
    Batch<T> a{order, order, lanes, count, by_rows}, b{m, n, lanes, count, by_rows};
    // What the solver has no business reading is NaN: the other triangle, and the diagonal if it
    // is unit. The elements beside the diagonal are scaled down so that errors don't grow much on
    // the way through the 7 unknowns.
    a.fill([&](int, int i, int j) {
        if (i == j) return unit ? T(NAN) : T(2) + number<T>();
        return (lower ? i > j : i < j) ? number<T>() * T(0.2) : T(NAN);
    });
    const Batch<T> before = b.fill();
    Names<T>::trsm(o, o + 1, o + 2, o + 3, o + 4, &m, &n, &alpha, a.data(), &a.ld, b.data(), &b.ld, &width, &count);
    for (int q = 0; q < count; q++)
        for (int j = 0; j < n; j++)
            for (int i = 0; i < m; i++) {
                if (q >= 2 * lanes) {
                    ASSERT_TRUE(b.get(q, i, j) == before.get(q, i, j)) << "only whole groups are solved";
                    continue;
                }
                Wide sum = 0;
                for (int k = 0; k < order; k++) {
                    const int row = left ? i : k, column = left ? k : j;
                    // Transposing swaps the triangles, so op(A) is lower if A is lower and plain
                    // or neither. For a lower A with 'T' the elements below the diagonal are
                    // skipped, which are the NaNs of A.
                    if (lower == plain ? row < column : row > column) continue;
                    const Wide f = row == column && unit ? Wide(1) : wide(op(a, o + 3, q, row, column));
                    sum += left ? f * wide(b.get(q, k, j)) : wide(b.get(q, i, k)) * f;
                }
                ASSERT_TRUE(near(alpha * before.get(q, i, j), sum, 8 * order)) << options << width << i << j;
            }
}

TYPED_TEST(Compact, SolvesEveryTriangle)
{
    for (char layout : {'C', 'r'})
        for (char side : {'L', 'R'})
            for (char uplo : {'L', 'U'})
                for (char trans : {'N', 'T', 'c'})
                    for (char diag : {'n', 'U'})
                        for (int width : {0, 2, 5}) check_solve<TypeParam>({layout, side, uplo, trans, diag}, width);
}

// Whose squares are no numbers any more, or whose reciprocals are subnormal
TYPED_TEST(Compact, DividesByLargeAndSmallNumbers)
{
    using T = TypeParam;
    const int n = 1;
    const T factor = 1;
    // Half the smallest normal number is itself subnormal, and the reciprocal of half the largest
    // one is too.
    const Real<T> large = std::numeric_limits<Real<T>>::max() / 2, small = std::numeric_limits<Real<T>>::min() / 2;
    for (int width : {0, 5})
        for (const char* side : {"L", "R"})
            for (Real<T> size : {large, std::sqrt(large) * 8, std::sqrt(small) / 8, small})
                for (Wide direction : {Wide(1), Wide(0.75, 1), Wide(-1, 0.5)}) {
                    const int lanes = lanes_of<T>(width);
                    const T d = narrow<T>(direction) * T(size);
                    Batch<T> a{n, n, lanes, lanes, false}, b = a;
                    // B is half of the divisor, so the solution is 0.5 for any size and direction,
                    // and a detour over a square or a reciprocal that leaves the range shows.
                    a.fill([=](int, int, int) { return d; }), b.fill([=](int, int, int) { return d * T(0.5); });
                    Names<T>::trsm("C", side, "L", "N", "N", &n, &n, &factor, a.data(), &a.ld, b.data(), &b.ld, &width,
                                   &lanes);
                    EXPECT_TRUE(near(b.get(0, 0, 0), Wide(0.5), 1)) << side << width << ' ' << size;
                }
}

TYPED_TEST(Compact, SolveWithoutSystem)
{
    using T = TypeParam;
    const int one = 1, width = 0, count = lanes_of<T>(0);
    const T two = 2, zero = -0.0;
    // A is never filled and stays NaN, so reading it would spoil b.
    Batch<T> a{1, 1, count, count, false}, b = a;
    b.fill([](int, int, int) { return T(3); });
    const auto solve = [&](const char* trans, const char* diag, const T& alpha) {
        Names<T>::trsm("C", "L", "L", trans, diag, &one, &one, &alpha, a.data(), &a.ld, b.data(), &b.ld, &width,
                       &count);
    };
    // The calls build on one another: 3 becomes 6, then 12, and at last 0. Alpha is a negative
    // zero there, which has to count as 0 as well.
    solve("X", "N", two);
    EXPECT_TRUE(b.get(1, 0, 0) == 6) << "unknown letters leave alpha B";
    solve("N", "X", two);
    EXPECT_TRUE(b.get(1, 0, 0) == 12);
    solve("N", "N", zero);
    EXPECT_TRUE(b.get(1, 0, 0) == 0) << "A is not read";
}
} // namespace
