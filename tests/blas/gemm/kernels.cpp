// All kernel sets against plain scalar sums, bit for bit: the order of additions is part of what they promise.
#include <gtest/gtest.h>
#include "blas/gemm/desc.h"
#include "blas/kernels/tile.h"
#include "tests/numbers.h"
#include <cmath>
#include <vector>

namespace zqr {
using namespace blas;
namespace {

// Maps an element type and a choice of kernel set to the functions under test. Only the
// specialisations made by SET are defined, so no other pair can be used.
template <class T, bool second> struct Set;
// `main` is indexed as [store][direct]: row 1 holds the kernels that overwrite C, column 1 those
// that read B in place instead of from a panel. `tail` does the rows that don't fill a tile.
#define SET(l, T, set, is_second)                                                                     \
    extern "C" GemmKernel zqr_blas_r7v_##l##gemm##set##_ker0_0, zqr_blas_r7v_##l##gemm##set##_ker0_1, \
        zqr_blas_r7v_##l##gemm##set##_ker0_0_b0, zqr_blas_r7v_##l##gemm##set##_ker0_1_b0;             \
    extern "C" void zqr_blas_r7v_##l##gemm##set##_ker0_pst(ZQR_GEMM_ARGUMENTS(T), int mode);          \
    template <> struct Set<T, is_second> {                                                            \
        using Element = T;                                                                            \
        static constexpr bool second = is_second;                                                     \
        static constexpr GemmKernel* dispatcher = zqr_blas_r7v_##l##gemm_ker0##set;                   \
        static constexpr GemmKernel* main[2][2] = {                                                   \
            {zqr_blas_r7v_##l##gemm##set##_ker0_0, zqr_blas_r7v_##l##gemm##set##_ker0_1},             \
            {zqr_blas_r7v_##l##gemm##set##_ker0_0_b0, zqr_blas_r7v_##l##gemm##set##_ker0_1_b0}};      \
        static constexpr auto tail = zqr_blas_r7v_##l##gemm##set##_ker0_pst;                          \
        static const GemmKernelEntry& entry() { return zqr_hvq_##l##_all_gemm_ker[second]; }          \
    };
// The empty argument pastes nothing, so the names of the first set carry no suffix.
#define SETS(l, T) SET(l, T, , false) SET(l, T, _wqe, true)
ZQR_SDCZ(SETS)

template <class S> class GemmKernels : public testing::Test {};
using Sets = testing::Types<Set<float, false>, Set<float, true>, Set<double, false>, Set<double, true>,
                            Set<Cx<float>, false>, Set<Cx<float>, true>, Set<Cx<double>, false>, Set<Cx<double>, true>>;
TYPED_TEST_SUITE(GemmKernels, Sets);

// ---- The orders of additions

// One sum, or one for even and one for odd turns after `peel` turns, joined before the turns left over.
template <class T, class Turn> T sum(int turns, int peel, Turn turn)
{
    // Floating point sums depend on their order, so each split and join must match the kernels.
    // With 6 turns and peel 1, `first` takes turns 0, 1 and 3, `second` takes 2 and 4, then they
    // are joined and turn 5 comes last.
    T first = 0, second = 0;
    int i = 0;
    // A negative peel asks for one sum. It also stays at one sum when no full pair is left after
    // the peeled turns.
    if (peel >= 0 && turns - peel >= 2) {
        for (; i < peel; i++) turn(first, i);
        for (; i + 1 < turns; i += 2) turn(first, i), turn(second, i + 1);
        first += second;
    }
    for (; i < turns; i++) turn(first, i);
    return first;
}

template <class T> void add(T& s, T a, T b) { s += a * b; }
template <class T> void add(Cx<T>& s, Cx<T> a, Cx<T> b)
{
    // The products go in one by one. Forming the complex product first and then adding it would
    // round differently.
    s.re += a.re * b.re, s.re -= a.im * b.im;
    s.im += a.re * b.im, s.im += a.im * b.re;
}

// In a whole tile. a(l) and b(l) are zero from k on.
template <class S, class A, class B> auto tile_sum(int k, int j, A a, B b)
{
    using T = typename S::Element;
    // An odd k gets one more turn, on the zeros that pad the panels: k = 7 makes 8 turns, so none
    // is left over after the two sums of the first set are joined.
    if constexpr (!is_complex<T>)
        return sum<T>((k + 1) / 2 * 2, S::second ? -1 : 0, [&](T& s, int l) { add(s, a(l), b(l)); });
    else
        return sum<T>(k, -1, [&](T& s, int l) {
            const T x = a(l), y = b(l);
            // In odd columns of the first set the products with x.im go in before those with x.re,
            // which changes the rounding.
            if (S::second || j % 2 == 0) return add(s, x, y);
            s.re -= x.im * y.im, s.re += x.re * y.re;
            s.im += x.im * y.re, s.im += x.re * y.im;
        });
}

// In a row left over. `start` finds the first number of a column that lies in memory as one.
template <class S, class A, class B, class Start>
auto tail_sum(int k, int n, int j, bool packed, bool plain, A a, B b, Start start)
{
    using T = typename S::Element;
    // Only double precision splits into two sums. `last` marks a last column that has no partner.
    const bool last = n % 2 && j == n - 1, split = sizeof(Real<T>) == 8;
    if constexpr (is_complex<T>)
        return sum<T>(k, split && (!packed || last) ? 0 : -1, [&](T& s, int l) { add(s, a(l), b(l)); });
    else if (S::second) {
        int peel = split ? 0 : -1;
        if (split && !packed && plain) {
            // Pairs begin where a column is 16-byte aligned, so a start 8 bytes past that takes
            // one turn first. In a whole group of four columns the fourth decides for all: with n
            // = 6, column 3 decides for 0 to 3, while 4 and 5 go by their own start.
            const unsigned past = (uintptr_t)start(j < n / 4 * 4 ? j / 4 * 4 + 3 : j) % 16;
            peel = past == 0 ? 0 : past == 8 ? 1 : -1;
        }
        return sum<T>(k, peel, [&](T& s, int l) { add(s, a(l), b(l)); });
    } else {
        // A turn here covers two steps, 2q and 2q + 1. A column without a partner adds the two
        // products to each other first; the others add them to the sum one after the other.
        T s = sum<T>(packed ? (k + 1) / 2 : k / 2, split ? 0 : -1, [&](T& s, int q) {
            const T p0 = a(2 * q) * b(2 * q), p1 = a(2 * q + 1) * b(2 * q + 1);
            if (last) s += p0 + p1;
            else s += p0, s += p1;
        });
        // With B in place there is no padding, so an odd last step has no pair and is added after
        // the two sums are joined.
        if (!packed && k % 2) add(s, a(k - 1), b(k - 1));
        return s;
    }
}

// ----

TYPED_TEST(GemmKernels, FitTheirTable)
{
    using S = TypeParam;
    using Kernels = KernelSet<typename S::Element, S::second>;
    const GemmKernelEntry& entry = S::entry();
    EXPECT_EQ(entry.tile.m, Kernels::rows);
    EXPECT_EQ(entry.tile.n, Kernels::columns);
    EXPECT_EQ(entry.tile.k, Kernels::granule);
    const int stage = entry.tile.n * entry.stage_slices * sizeof(typename S::Element);  // bytes for a step
    // The table may provide more room than the kernels need for a step, but not less.
    EXPECT_LE(Kernels::staged * 16 / Kernels::steps, stage);
    // Ties the table to the dispatcher that the next test runs.
    EXPECT_EQ(entry.kernel, S::dispatcher);
}

TYPED_TEST(GemmKernels, FixedOrderOfAdditions)
{
    using S = TypeParam;
    using T = typename S::Element;
    using Tile = GemmTile<T, S::second>;
    constexpr int most = 19, most_k = 33, room = 40 * most_k;
    // Larger than the square, since B may start one element in.
    std::vector<T> matrix(most_k * most_k + 2), c(most * most + 1);
    alignas(16) static T panel_a[room * 4], panel_b[room * 4], work[room * 8];
    for (T& t : matrix) t = number<T>();

    for (int k : {1, 2, 3, 4, 7, 8, 17, 32})
        for (int n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 15})
            for (int m = 1; m <= 2 * Tile::rows + 1; m++)
                for (const char* transb : {"N", "t", "C"})
                    for (int variant = 0; variant < 8; variant++) {
                        // Bit 0 takes B from a panel, bit 1 overwrites C, bit 2 shortens ldb from
                        // 33 to 32.
                        const bool packed = variant & 1, store = variant & 2;
                        // For doubles an ldb of 33 shifts each next column by 8 bytes against
                        // 16-byte alignment, while 32 keeps it. Together with the shift of B by n
                        // % 2, this leads to different peels in tail_sum.
                        const int ldb = most_k - (variant >> 2), ldc = most - 1 - n % 2, lda = most_k;
                        const T *a = matrix.data(), *b = a + n % 2;
                        const Op op_b = op<T>(transb);
                        // Negative zero must count as zero. A beta of 2 only means that C is added
                        // to: the kernels must not scale it, so the expected value is s + to.
                        const T one = 1, beta = store ? T(-0.0) : T(2);
                        const int granule = Tile::granule, padded = (k + granule - 1) / granule * granule;
                        const int slice_a = Tile::rows * padded, slice_b = Tile::columns * padded;
                        pack_a<T, S::second, Op::plain>(m, k, a, lda, panel_a, slice_a, one);
                        (op_b == Op::plain        ? pack_b<T, S::second, Op::plain>
                         : op_b == Op::transposed ? pack_b<T, S::second, Op::transposed>
                                                  : pack_b<T, S::second, Op::adjoint>)(k, n, b, ldb, panel_b, slice_b);

                        // The NaNs show up in the result if a kernel that should only store reads
                        // C.
                        for (T& t : c) t = store ? T(NAN) : number<T>();
                        auto want = c;
                        const int whole = m / Tile::rows * Tile::rows;
                        for (int j = 0; j < n; j++)
                            for (int i = 0; i < m; i++) {
                                const auto x = [&](int l) { return l < k ? a[i + l * lda] : T(0); };
                                const auto y = [&](int l) {
                                    return l >= k ? T(0) : op_b == Op::plain ? b[l + j * ldb]
                                         : op_b == Op::transposed ? b[j + l * ldb] : conj(b[j + l * ldb]);
                                };
                                const auto start = [&](int column) { return b + column * ldb; };
                                // A panel is run over its padded length, B in place over k alone.
                                const T s = i < whole ? tile_sum<S>(k, j, x, y)
                                    : tail_sum<S>(packed ? padded : k, n, j, packed, op_b == Op::plain, x, y, start);
                                T& to = want[i + j * ldc];
                                to = store ? s : s + to;
                            }

                        // Copied before the dispatcher writes to c, so that the direct calls start
                        // from the same numbers.
                        auto direct = c;
                        // The mode says where B comes from: 2 for a panel, 3 for B in place.
                        const int mode = packed ? 2 : 3, steps = packed ? padded : k;
                        const T* from = packed ? panel_b : b;
                        const int* ld = packed ? &slice_b : &ldb;
                        S::dispatcher("N", transb, &m, &n, &steps, &one, panel_a, &slice_a, from, ld, &beta, c.data(),
                                      &ldc, work, mode);
                        // Compares bits, so a NaN matches itself and -0 differs from 0. The unused
                        // rows below m are included.
                        ASSERT_EQ(0, memcmp(c.data(), want.data(), c.size() * sizeof(T)))
                            << "m " << m << " n " << n << " k " << k << transb << " variant " << variant;

                        const int left = m - whole;
                        // Whole tiles first, then the rows left over, with panel_a and C moved on
                        // past the tiles. `whole` or `left` may be 0, and that call must then
                        // write nothing.
                        S::main[store][!packed]("N", transb, &whole, &n, &steps, &one, panel_a, &slice_a, from, ld,
                                                nullptr, direct.data(), &ldc, work, 0);
                        S::tail("N", transb, &left, &n, &steps, &one, panel_a + whole / Tile::rows * slice_a, &slice_a,
                                from, ld, &beta, direct.data() + whole, &ldc, mode);
                        ASSERT_EQ(0, memcmp(direct.data(), want.data(), c.size() * sizeof(T)))
                            << "called directly: m " << m << " n " << n << " k " << k << transb << " " << variant;
                    }
}
} // namespace
} // namespace zqr
