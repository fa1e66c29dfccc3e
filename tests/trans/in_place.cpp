/*
 * Runs copies that transpose, conjugate or scale inside one array, then compares the whole array,
 * gaps included, with one worked out from a saved copy. The tests share memory::left: at 0 it
 * leaves the routines without memory, and it goes back to INT_MAX after the call. The block
 * routines are also called directly, with the shares of several threads run one after another.
 */
#include "tests/memory.h"
#include "matrices.h"

using namespace zqr;

extern "C" {
// C names carry no argument types, so a prototype here that no longer matches its routine would
// still link. Change both together.
#define DECLARE(l, T)                                                                                       \
    void zqr_trans_r7v_zqr_##l##imatcopy(char, char, unsigned, unsigned, T, T*, unsigned, unsigned);        \
    void zqr_trans_r7v_zqr_##l##imatcopy_square_t_team(unsigned n, T*, unsigned ld, int first, int step);   \
    void zqr_trans_r7v_zqr_##l##imatcopy_square_t_64x64n(T*, T*, unsigned ld, unsigned k);                  \
    int zqr_trans_r7v_##l##sqtrans(T*, unsigned n, unsigned ld);                                            \
    void zqr_trans_r7v_##l##sqtrans_team(void*, int, int, int, int, int* status);
ZQR_SDCZ(DECLARE)
void zqr_trans_r7v_zqr_simatcopy_mipt_t(unsigned m, unsigned n, float, float*, unsigned lda, unsigned ldb);
}

namespace {

template <class T, class Copy> void check_shapes(Copy copy)
{
    struct Shape { unsigned rows, columns, pad_before, pad_after; };
    for (auto [rows, columns, pad_a, pad_b] : std::vector<Shape>{
             {1, 1, 0, 0}, {2, 3, 0, 0}, {3, 3, 0, 0}, {3, 3, 1, 0}, {3, 3, 0, 1}, {5, 5, 2, 2}, {1, 7, 3, 1},
             {7, 1, 0, 5}, {12, 20, 0, 0}, {20, 12, 9, 4}, {33, 33, 0, 0}, {70, 70, 1, 1}, {40, 90, 0, 3},
             {90, 40, 60, 0}})
        for (char op : {'N', 'T', 'R', 'C', 't', 'X'})
            for (char ordering : {'R', 'C'})
                for (T alpha : {T(1), factor<T>()})
                    for (bool refused : {false, true}) {
                        SCOPED_TRACE(testing::Message() << rows << 'x' << columns << op << ordering << pad_a << pad_b);
                        // A matrix stored by columns is its transpose stored by rows, so m counts
                        // stored lines and n their length. A 2x3 matrix with ordering C and op T
                        // has m = 3, n = 2, to_m = 2, to_n = 3.
                        const unsigned m = ordering == 'R' ? rows : columns, n = ordering == 'R' ? columns : rows;
                        const unsigned to_m = transposes(op) ? n : m, to_n = transposes(op) ? m : n;
                        const unsigned lda = n + pad_a, ldb = to_n + pad_b;
                        // The array must hold the larger of source and result: 1x7 by rows with
                        // pads 3 and 1, transposed, takes 1 * 10 before and 7 * 2 = 14 after.
                        const auto before = numbers<T>(std::max(m * lda, to_m * ldb));
                        auto ab = before, expected = before;
                        // X is no operation, so the array must come back unchanged.
                        if (op != 'X')
                            for (unsigned i = 0; i < to_m; i++)
                                for (unsigned j = 0; j < to_n; j++)
                                    expected[i * ldb + j] = alpha * element(before, op, i, j, lda);
                        // Without memory the result must still be the same. The limit is lifted
                        // before the assertion, which leaves the function when it fails.
                        memory::left = refused ? 0 : INT_MAX;
                        copy(ordering, op, rows, columns, alpha, ab.data(), lda, ldb);
                        memory::left = INT_MAX;
                        ASSERT_TRUE(ab == expected);
                    }
    copy('R', 'T', 0, 5, T(1), nullptr, 5, 1);
}

TEST(InPlace, EveryOperationAndShape)
{
#define CHECK(l, T) check_shapes<T>(zqr_trans_r7v_zqr_##l##imatcopy);
    ZQR_SDCZ(CHECK)
}

// Such squares go in larger blocks.
TEST(InPlace, LinesNearlyWholePagesApart)
{
    // Lines of floats are 4100 bytes apart here, 4 more than a page of 4096. The argument one
    // brings both the element type and the factor.
    const auto check = [](auto copy, auto one) {
        const unsigned n = 150, ld = 1025;
        const auto before = numbers<decltype(one)>(n * ld);
        auto ab = before, expected = before;
        for (unsigned i = 0; i < n; i++)
            for (unsigned j = 0; j < n; j++) expected[i * ld + j] = before[j * ld + i];
        copy('R', 'T', n, n, one, ab.data(), ld, ld);
        EXPECT_TRUE(ab == expected);
    };
#define CHECK_PAGES(l, T) check(zqr_trans_r7v_zqr_##l##imatcopy, T(1));
    ZQR_SDCZ(CHECK_PAGES)
}

TEST(InPlace, DenseSquaresAreTheSameInEitherOrdering)
{
    // The ordering X is neither R nor C. Without transposing or gaps, both orderings multiply the
    // same four elements by 3.
    float ab[] = {1, 2, 3, 4};
    zqr_trans_r7v_zqr_simatcopy('X', 'N', 2, 2, 3, ab, 2, 2);
    EXPECT_EQ(std::vector(ab, ab + 4), (std::vector<float>{3, 6, 9, 12}));
}

// Walking through the gaps too would take hours here.
TEST(InPlace, WideGapsCostNothing)
{
    // Lines {1, 2} and {3, 4} become {1, 3} and {2, 4} times 2, the second now at 50000. The 3 at
    // 30000 lies between the new lines and stays.
    for (bool refused : {false, true}) {
        std::vector<float> ab(30000 + 50000 + 2);
        ab[0] = 1, ab[1] = 2, ab[30000] = 3, ab[30001] = 4;
        memory::left = refused ? 0 : INT_MAX;
        zqr_trans_r7v_zqr_simatcopy_mipt_t(2, 2, 2, ab.data(), 30000, 50000);
        memory::left = INT_MAX;
        EXPECT_EQ(std::vector({ab[0], ab[1], ab[30000], ab[50000], ab[50001]}), std::vector<float>({2, 6, 3, 4, 8}));
    }
}

template <class T, class Team, class Run, class Square, class Declining>
void check_blocks(Team team, Run run, Square square, Declining declining)
{
    constexpr unsigned block = 64 / sizeof(T);
    const auto transposed = [](std::vector<T> a, unsigned n, unsigned ld) {
        for (unsigned i = 0; i < n; i++)
            for (unsigned j = 0; j < i; j++) std::swap(a[i * ld + j], a[j * ld + i]);
        return a;
    };
    // Threads share the whole blocks; the strip beyond them stays.
    for (unsigned count : {0, 1, 2, 5, 6}) {
        // For floats a block is 16, so a count of 2 gives n = 35: 32 rows and columns are
        // exchanged, the last 3 are not.
        const unsigned n = count * block + 3, ld = n + 1;
        const auto before = numbers<T>(n * ld);
        auto ab = before;
        // The shares run out of order, so none may rely on another. A pair exchanged by two of
        // them would be back in its old place and show as a difference.
        for (int thread : {2, 0, 1}) team(n, ab.data(), ld, thread, 3);
        EXPECT_TRUE(ab == transposed(before, count * block, ld)) << count;
    }
    // The first line of blocks with the first column, diagonal block included.
    const unsigned n = 3 * block;
    const auto before = numbers<T>(n * n);
    auto ab = before, expected = transposed(before, n, n);
    run(ab.data(), ab.data(), n, 3);
    for (unsigned i = block; i < n; i++)
        for (unsigned j = block; j < n; j++) expected[i * n + j] = before[i * n + j];
    EXPECT_TRUE(ab == expected);

    // Status 6 goes with an array left as it was, 0 with a transposed one. For floats the first
    // case is n = 17 at a distance of 17.
    struct { unsigned n, ld; int status; } cases[] = {
        {block + 1, block + 1, 6}, {2 * block, 2 * block + 1, 0}, {block + 1, 2 * block, 0}, {block - 1, block, 0}};
    for (auto [n, ld, status] : cases) {
        const auto before = numbers<T>(n * ld);
        auto ab = before;
        EXPECT_EQ(square(ab.data(), n, ld), status);
        EXPECT_TRUE(ab == (status ? before : transposed(before, n, ld)));
    }
    int status = 0;
    declining(nullptr, 1, 2, 3, 4, &status);
    EXPECT_EQ(status, 6);
}

TEST(Blocks, SharedAmongThreads)
{
#define CHECK_BLOCKS(l, T)                                                                                     \
    check_blocks<T>(zqr_trans_r7v_zqr_##l##imatcopy_square_t_team, zqr_trans_r7v_zqr_##l##imatcopy_square_t_64x64n, \
                    zqr_trans_r7v_##l##sqtrans, zqr_trans_r7v_##l##sqtrans_team);
    ZQR_SDCZ(CHECK_BLOCKS)
}

} // namespace
