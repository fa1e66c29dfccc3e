/*
 * Checks copies, strided copies and sums of matrices, with transposition and scaling, against
 * loops that compute one element at a time. Each check starts from a target full of numbers,
 * duplicates it as the expected result and changes there only what the routine should write, so
 * padding and gaps are compared as well. Where an unknown letter is passed, the target must stay
 * as it was. The last test covers a byte copy with limited room.
 */
#include "matrices.h"

using namespace zqr;

extern "C" {
#define DECLARE(l, T)                                                                                            \
    void zqr_trans_r7v_zqr_##l##omatcopy(char, char, unsigned, unsigned, T, const T*, unsigned, T*, unsigned);   \
    void zqr_trans_r7v_zqr_##l##omatcopy2(char, char, unsigned, unsigned, T, const T*, unsigned, unsigned, T*,   \
                                          unsigned, unsigned);                                                   \
    void zqr_trans_r7v_zqr_##l##omatadd(char, char, char, unsigned, unsigned, T, const T*, unsigned, T, const T*, \
                                        unsigned, T*, unsigned);
ZQR_SDCZ(DECLARE)
void zqr_trans_r7v_zqr_unrollcopy(void*, unsigned, const void*, unsigned);
}

namespace {

struct Shape { unsigned rows, columns; };
constexpr Shape shapes[] = {{1, 1}, {1, 9}, {3, 2}, {4, 4}, {5, 3}, {8, 16}, {16, 8}, {17, 31}, {40, 7}, {70, 130}};
constexpr Shape thin_shapes[] = {{3, 600}, {600, 2}};

template <class T, class Copy, class StridedCopy, size_t count>
void check_copies(Copy copy, StridedCopy copy_strided, const Shape (&shapes)[count])
{
    for (auto [rows, columns] : shapes)
        for (char op : {'N', 'T', 'R', 'C', 'n', 'c', 'X'})
            for (char ordering : {'R', 'c', 'X'})
                for (T alpha : {T(1), factor<T>()})
                    for (int layout = 0; layout < 3; layout++) {
                        SCOPED_TRACE(testing::Message() << rows << 'x' << columns << op << ordering << layout);
                        const bool by_rows = ordering == 'R', strided = layout == 2;
                        // From here on a matrix is m lines of n elements. Storage by columns is
                        // the same memory as the transpose stored by rows, so rows and columns
                        // just trade places.
                        const unsigned m = by_rows ? rows : columns, n = by_rows ? columns : rows;
                        const unsigned to_m = transposes(op) ? n : m, to_n = transposes(op) ? m : n;
                        const unsigned stride_a = strided ? 2 : 1, stride_b = strided ? 3 : 1;
                        // Layout 0 has no gaps, 1 pads the lines, and 2 also spreads the elements.
                        // A 3 x 2 matrix by rows then has lda 2 * 2 + 1 = 5 and, if not
                        // transposed, ldb 2 * 3 + 2 = 8.
                        const unsigned lda = n * stride_a + (layout > 0), ldb = to_n * stride_b + 2 * (layout > 0);
                        const auto a = numbers<T>(m * lda);
                        auto b = numbers<T>(to_m * ldb), expected = b;
                        if (op != 'X' && ordering != 'X')
                            for (unsigned i = 0; i < to_m; i++)
                                for (unsigned j = 0; j < to_n; j++)
                                    expected[i * ldb + j * stride_b] = alpha * element(a, op, i, j, lda, stride_a);
                        if (strided)
                            copy_strided(ordering, op, rows, columns, alpha, a.data(), lda, stride_a, b.data(), ldb,
                                         stride_b);
                        else copy(ordering, op, rows, columns, alpha, a.data(), lda, b.data(), ldb);
                        ASSERT_TRUE(b == expected);
                    }
    // With no rows or no columns there is nothing to copy, and the null pointers must not be
    // followed.
    copy('R', 'T', 0, 5, T(1), nullptr, 5, nullptr, 1);
    copy('C', 'N', 5, 0, T(1), nullptr, 5, nullptr, 5);
}

TEST(Copy, EveryOperationAndLayout)
{
// The thin shapes need a call of their own because the length of the array is part of the
// parameter's type.
#define CHECK(l, T)                                                                                   \
    check_copies<T>(zqr_trans_r7v_zqr_##l##omatcopy, zqr_trans_r7v_zqr_##l##omatcopy2, shapes);       \
    check_copies<T>(zqr_trans_r7v_zqr_##l##omatcopy, zqr_trans_r7v_zqr_##l##omatcopy2, thin_shapes);
    ZQR_SDCZ(CHECK)
}

// As in a larger matrix whose width is a power of two
TEST(Copy, LinesFarApart)
{
    const auto check = [](auto copy, auto one) {
        for (unsigned m : {5, 50}) {
            // Each of the m source lines becomes a column whose elements lie 1024 apart in b. The
            // argument one gives both the element type and alpha.
            const unsigned n = 70, ldb = 1024;
            const auto a = numbers<decltype(one)>(m * n);
            auto b = numbers<decltype(one)>(n * ldb), expected = b;
            for (unsigned i = 0; i < m; i++)
                for (unsigned j = 0; j < n; j++) expected[j * ldb + i] = a[i * n + j];
            copy('R', 'T', m, n, one, a.data(), n, b.data(), ldb);
            EXPECT_TRUE(b == expected);
        }
    };
#define CHECK_FAR(l, T) check(zqr_trans_r7v_zqr_##l##omatcopy, T(1));
    ZQR_SDCZ(CHECK_FAR)
}

template <class T, class Add> void check_sums(Add add)
{
    for (auto [rows, columns] : shapes)
        for (char x : {'N', 'T', 'R', 'C', 'X'})
            for (char y : {'n', 't', 'r', 'c', 'x'})
                for (char ordering : {'R', 'C'})
                    for (bool onto_operand : {false, true}) {
                        // The result may take the place of the operand that is not transposed.
                        if (onto_operand && transposes(x)) continue;
                        SCOPED_TRACE(testing::Message() << rows << 'x' << columns << x << y << ordering);
                        const unsigned m = ordering == 'R' ? rows : columns, n = ordering == 'R' ? columns : rows;
                        // A transposed operand has n lines of m elements, so m sets its leading
                        // dimension. When c takes the place of the operand it must keep that
                        // operand's lda.
                        const unsigned lda = (transposes(x) ? m : n) + 1, ldb = (transposes(y) ? m : n) + 2;
                        const unsigned ldc = onto_operand ? lda : n + 3;
                        const T alpha = factor<T>(), beta = T(-1);
                        const auto a = numbers<T>(std::max(m, n) * lda), b = numbers<T>(std::max(m, n) * ldb + 1);
                        // In place, the routine gets c as operand and target, while a keeps the
                        // original numbers from which the expected sums are computed.
                        auto c = onto_operand ? a : numbers<T>(m * ldc), expected = c;
                        if (x != 'X' && y != 'x')
                            for (unsigned i = 0; i < m; i++)
                                for (unsigned j = 0; j < n; j++)
                                    expected[i * ldc + j] =
                                        alpha * element(a, x, i, j, lda) + beta * element(b, y, i, j, ldb);
                        add(ordering, x, y, rows, columns, alpha, onto_operand ? c.data() : a.data(), lda, beta,
                            b.data(), ldb, c.data(), ldc);
                        ASSERT_TRUE(c == expected);
                    }
}

TEST(Add, EveryPairOfOperations)
{
#define CHECK_SUM(l, T) check_sums<T>(zqr_trans_r7v_zqr_##l##omatadd);
    ZQR_SDCZ(CHECK_SUM)
}

TEST(CopyBytes, StaysInsideItsRoom)
{
    char to[5] = "1234";
    const auto copy = zqr_trans_r7v_zqr_unrollcopy;
    // Five bytes do not fit into a room of four, so nothing is copied, not even the first four. A
    // null source or target also leaves everything as it was.
    copy(to, 4, "abcdef", 5);
    copy(to, 4, nullptr, 2);
    copy(nullptr, 4, "ab", 2);
    EXPECT_STREQ(to, "1234");
    // Three bytes go over and no terminator is added, so the 4 stays.
    copy(to, 4, "abcdef", 3);
    EXPECT_STREQ(to, "abc4");
}

} // namespace
