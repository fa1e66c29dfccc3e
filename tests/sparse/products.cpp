/*
 * Checks sparse matrix products against plain dense arithmetic. A random sample is held both as a
 * sparse handle and as a dense copy; the library multiplies the handles, the tests multiply the
 * copies, and the results must agree exactly, without a tolerance. The public calls are tried over
 * formats, index bases, shapes and operations, then with memory refused and with bad arguments,
 * while several kernels are called directly on arrays laid out by hand. The limits and counters in
 * memory are shared by the whole program, so a test that sets a limit must lift it again before
 * going on.
 */
#include "../memory.h"
#include "handles.h"
#include "sparse/products/rows.h"
#include <cmath>

using namespace zqr;
using sparse::Rows;

namespace zqr {
// The asm labels tie each overload to the symbol that carries the letter of its type, so a
// templated test calls one name and the type of its arguments picks the kernel. Such a symbol says
// nothing of the parameters: a declaration that differs from the kernel still links, so both must
// be changed together.
#define OVERLOADS(l, T)                                                                                                \
    int spmmd(int, sparse_handle*, const sparse_handle*, int, T*, int) asm("zqr_sparse_" #l "_spmmd_i4_r7v");          \
    void merge(int, int, int, int, const int*, const int*, const int*, const T*, const int*, const int*, const int*,   \
               const T*, int, int*, T*, T) asm("zqr_sparse_" #l "_add_ker1_i4_r7v");                                   \
    void gather(int, int, int, int, int*, const int*, const int*, const int*, const T*, const int*, const int*,        \
                const int*, const T*, const int*, int*, T*, T) asm("zqr_sparse_" #l "_add_ker2_i4_r7v");               \
    void multiply_block(int, int, const T*, int, const T*, T*) asm("zqr_sparse_" #l "_block_mult_set_i4_r7v");         \
    void product_c(int, int, int, Rows<T>, Rows<T>, int*, T, T*,                                                       \
                   int) asm("zqr_sparse_" #l "_csr__g_n_syrkd_c_ker_i4_r7v");                                          \
    void product_f(int, int, int, Rows<T>, Rows<T>, int*, T, T*,                                                       \
                   int) asm("zqr_sparse_" #l "_csr__g_n_syrkd_f_ker_i4_r7v");                                          \
    void product_alf_c(int, int, int, Rows<T>, Rows<T>, int*, T, T, T*,                                                \
                       int) asm("zqr_sparse_" #l "_csr__g_n_syrkd_alf_c_ker_i4_r7v");                                  \
    void product_alf_f(int, int, int, Rows<T>, Rows<T>, int*, T, T, T*,                                                \
                       int) asm("zqr_sparse_" #l "_csr__g_n_syrkd_alf_f_ker_i4_r7v");                                  \
    void square_c(int, int, int, Rows<T>, T, T*, int) asm("zqr_sparse_" #l "_csr__g_t_syrkd_c_ker_i4_r7v");            \
    void square_f(int, int, int, Rows<T>, T, T*, int) asm("zqr_sparse_" #l "_csr__g_t_syrkd_f_ker_i4_r7v");            \
    void square_alf_c(int, int, int, Rows<T>, T, T, T*, int) asm("zqr_sparse_" #l "_csr__g_t_syrkd_alf_c_ker_i4_r7v"); \
    void square_alf_f(int, int, int, Rows<T>, T, T, T*, int) asm("zqr_sparse_" #l "_csr__g_t_syrkd_alf_f_ker_i4_r7v");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

// The fixture holds no state; it only lets each typed test run once for every element type, which
// the body sees as TypeParam.
template <class T> class Products : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Products, Types);

// Works on its own copy, so the caller's matrix stays whole. It is meant for square matrices: with
// many more rows than columns, j would run past the last column.
template <class T> Dense<T> upper(Dense<T> a)
{
    for (int i = 0; i < a.rows; i++)
        for (int j = 0; j < i; j++) a(i, j) = T(0);
    return a;
}

// Calls f with samples of op(A) m x k and B k x n, both CSR or both BSR, of any base.
template <class T, class F> void each_pair(F f)
{
    // A fixed seed makes the samples repeat from run to run. The callbacks may draw from rand()
    // too, so a change in one of them also changes the samples that follow it.
    srand(6);
    for (int operation : operations)
        for (int size = 0; size <= 5; size++)
            for (int bases = 0; bases < 4; bases++)
                for (auto [m, k, n] : {std::array{1, 1, 1}, {4, 6, 3}, {7, 2, 5}, {5, 5, 5}})
                    for (int share : {0, 30, 80}) {
                        // For each operation there are 6 sizes, 4 pairs of bases, 4 shapes and 3
                        // shares, 288 pairs in all, so a failure has to say which one it was.
                        SCOPED_TRACE(testing::Message() << "operation " << operation << " blocks " << size << " bases "
                                                        << bases << ' ' << m << 'x' << k << 'x' << n << ' ' << share);
                        const bool plain = operation == SPARSE_PLAIN;
                        // Size 0 selects CSR, sampled with blocks of 1; sizes 1 to 5 select BSR
                        // with blocks of that size.
                        const int format = size ? SPARSE_BSR : SPARSE_CSR, lb = size ? size : 1;
                        // A is stored so that op(A) is m x k. For 4, 6, 3 and a transposing
                        // operation it is stored as 6 x 4, and B is 6 x 3 either way. The low bit
                        // of bases is the base of A and the high bit that of B, so bases = 2 pairs
                        // a zero-based A with a one-based B.
                        Sample<T> a(format, bases & 1, plain ? m : k, plain ? k : m, lb, share, rand() % 2);
                        Sample<T> b(format, bases >> 1, k, n, lb, 50, rand() % 2);
                        f(operation, a, b);
                        // A failed ASSERT inside f returns from f alone; without this check the
                        // loops would go on with the next pair.
                        if (testing::Test::HasFatalFailure()) return;
                    }
}

TYPED_TEST(Products, OfTwoMatrices)
{
    using T = TypeParam;
    each_pair<T>([](int operation, Sample<T>& a, Sample<T>& b) {
        const auto expected = applied(operation, a.a) * b.a;
        sparse_handle* h = nullptr;
        ASSERT_EQ(zqr_sparse_spmm_i4_r7v(operation, a, b, &h), SPARSE_SUCCESS);
        // The owner is made before the next ASSERT, so that a failure there still releases the
        // product.
        const Handle c(h);
        // The product keeps the format of A but is zero-based whatever the bases of the operands,
        // and its nnz is left at -1.
        ASSERT_TRUE(h->format == a->format && h->index_base == 0 && h->nnz == -1 && dense<T>(*h) == expected);
        for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
            const bool by_rows = layout == SPARSE_ROW_MAJOR;
            // A line is a row or a column, whichever is contiguous in this layout. A 4 x 3 product
            // has 4 lines of 3 by rows and 3 lines of 4 by columns.
            const int lines = by_rows ? expected.rows : expected.columns,
                      length = by_rows ? expected.columns : expected.rows;
            // The leading dimension is one more than a line needs, so each line ends in a spare
            // element. 77 there must survive, while the 77 in the other places must be overwritten
            // even where the product is zero.
            std::vector<T> values(lines * (length + 1), T(77));
            ASSERT_EQ(spmmd(operation, a, b, layout, values.data(), length + 1), SPARSE_SUCCESS);
            for (int i = 0; i < lines; i++) {
                for (int j = 0; j < length; j++)
                    ASSERT_TRUE(values[i * (length + 1) + j] == (by_rows ? expected(i, j) : expected(j, i)));
                ASSERT_TRUE(values[i * (length + 1) + length] == T(77));
            }
        }
    });
    // By now the samples and products of all pairs are gone, so anything still held was leaked by
    // a call.
    EXPECT_EQ(memory::held, 0);
}

TYPED_TEST(Products, WithTheTranspose)
{
    using T = TypeParam;
    // The second sample is not used. What is computed is A A^T for the plain operation and op(A) A
    // for the others, of which only the upper triangle is stored.
    each_pair<T>([](int operation, Sample<T>& a, Sample<T>&) {
        sparse_handle* h = nullptr;
        if (a->format == SPARSE_BSR) {
            ASSERT_EQ(zqr_sparse_syrk_i4_r7v(operation, a, &h), SPARSE_NOT_SUPPORTED);
            return;
        }
        const auto left = applied(operation, a.a);
        // The right factor is the plain transpose even for complex types, so for the plain
        // operation nothing is conjugated.
        const auto right = operation == SPARSE_PLAIN ? transposed(a.a) : a.a;
        ASSERT_EQ(zqr_sparse_syrk_i4_r7v(operation, a, &h), SPARSE_SUCCESS);
        const Handle square(h);
        ASSERT_TRUE(dense<T>(*h) == upper(left * right));

        // Only one triangle of the matrix in the middle is read.
        for (int fill : {SPARSE_LOWER, SPARSE_UPPER}) {
            // The middle matrix is square, of the order of the columns of op(A). The sample b
            // itself stays unsymmetric: only its dense copy is mirrored below, so a call that read
            // the wrong triangle of b would give another result.
            Sample<T> b(SPARSE_CSR, rand() % 2, left.columns, left.columns, 1, 40, rand() % 2);
            auto middle = b.a;
            for (int i = 0; i < middle.rows; i++)
                for (int j = 0; j < i; j++)
                    (fill == SPARSE_LOWER ? middle(j, i) = middle(i, j) : middle(i, j) = middle(j, i));
            // h is overwritten here; the earlier result stays with its owner square.
            ASSERT_EQ(zqr_sparse_syrk_2s_i4_r7v(operation, a, b, SPARSE_SYMMETRIC, fill, SPARSE_NON_UNIT, &h),
                      SPARSE_SUCCESS);
            const Handle triple(h);
            ASSERT_TRUE(dense<T>(*h) == upper(left * middle * right));
        }
    });
    EXPECT_EQ(memory::held, 0);
}

TEST(Square, CountsPlacesStoredTwice)
{
    // One row holds column 0 twice with value 1, so the element is 2 and its square 4. Pairing
    // each stored entry only with itself would give 2, and dropping the duplicate would give 1.
    int start[] = {0, 2}, columns[] = {0, 0};
    double values[] = {1, 1};
    sparse_handle *a, *c;
    ASSERT_EQ(create_csr(&a, 0, 1, 1, start, start + 1, columns, values), SPARSE_SUCCESS);
    ASSERT_EQ(zqr_sparse_syrk_i4_r7v(SPARSE_PLAIN, a, &c), SPARSE_SUCCESS);
    EXPECT_EQ(dense<double>(*c)(0, 0), 4);
    zqr_sparse_destroy_i4_r7v(c), zqr_sparse_destroy_i4_r7v(a);
}

// All requests are refused from some on, or a single one, after which another way may be found.
TEST(Product, WithoutMemoryLeavesNothing)
{
    for (int format : {SPARSE_CSR, SPARSE_BSR}) {
        Sample<double> a(format, 0, 5, 5, 1, 80, true), b(SPARSE_CSR, 0, 5, 5, 1, 50, false);
        // The two forms of syrk are tried for CSR only, as they do not support BSR.
        for (int which = 0; which < (format == SPARSE_CSR ? 3 : 1); which++) {
            const auto multiply = [&](sparse_handle** c) {
                return which == 0   ? zqr_sparse_spmm_i4_r7v(SPARSE_TRANSPOSED, a, a, c)
                       : which == 1 ? zqr_sparse_syrk_i4_r7v(SPARSE_TRANSPOSED, a, c)
                                    : zqr_sparse_syrk_2s_i4_r7v(SPARSE_TRANSPOSED, a, b, SPARSE_SYMMETRIC, SPARSE_LOWER,
                                                                SPARSE_NON_UNIT, c);
            };
            sparse_handle* c = nullptr;
            // An undisturbed run counts the requests of the call and gives the result to compare
            // with. Every later run refuses at least one of these requests, starting with the very
            // first at granted = 0.
            memory::requests = 0;
            ASSERT_EQ(multiply(&c), SPARSE_SUCCESS);
            const int requests = memory::requests;
            const auto expected = dense<double>(*c);
            zqr_sparse_destroy_i4_r7v(c);
            // Through left, all requests after the granted ones fail; through before_gap only the
            // next one does, so the call can go on and may still succeed.
            for (auto* limit : {&memory::left, &memory::before_gap})
                for (int granted = 0; granted < requests; granted++) {
                    const int held = memory::held;
                    *limit = granted;
                    // The limit is lifted straight after the call, before dense() and the checks
                    // need memory of their own.
                    const int status = multiply(&c);
                    *limit = INT_MAX;
                    // Both outcomes are allowed, but success must come with the full result and
                    // failure with no other status than this one.
                    ASSERT_TRUE(status == SPARSE_SUCCESS ? dense<double>(*c) == expected : status == SPARSE_NO_MEMORY);
                    if (!status) zqr_sparse_destroy_i4_r7v(c);
                    // Compared with the count before the call, not with zero, because the samples
                    // are still alive.
                    ASSERT_EQ(memory::held, held);
                }
        }
    }
}

TEST(Product, AnswersMisuse)
{
    const auto sample = [](int format, int m, int n, int size) {
        return Sample<double>(format, 0, m, n, size, 50, false);
    };
    auto a = sample(SPARSE_CSR, 5, 7, 1), b5 = sample(SPARSE_CSR, 5, 3, 1), b7 = sample(SPARSE_CSR, 7, 3, 1);
    auto coo = sample(SPARSE_COO, 5, 5, 1), csc = sample(SPARSE_CSC, 5, 5, 1), square = sample(SPARSE_CSR, 7, 7, 1);
    auto blocks2 = sample(SPARSE_BSR, 5, 5, 2), blocks3 = sample(SPARSE_BSR, 5, 5, 3);
    Sample<float> single(SPARSE_CSR, 0, 7, 7, 1, 50, false);
    sparse_handle* c = nullptr;
    double dense[100];
    // The calls run while the array is being filled, and several show which check comes first. A
    // null operand with operation 9 gives 1, yet the same operation with good operands gives 3;
    // for csc, a bad operation gives 3 where a good one gives 6. Shapes follow op(A): A is 5 x 7,
    // so plain A fits b7 and not b5, and with operation 11 it is the other way round.
    const struct { int expected, status; } cases[] = {
        {1, zqr_sparse_spmm_i4_r7v(9, nullptr, b5, &c)},
        {1, zqr_sparse_spmm_i4_r7v(10, a, b7, nullptr)},
        {3, zqr_sparse_spmm_i4_r7v(9, a, b7, &c)},
        {3, zqr_sparse_spmm_i4_r7v(10, a, b5, &c)},
        {3, zqr_sparse_spmm_i4_r7v(11, a, b7, &c)},
        {3, zqr_sparse_spmm_i4_r7v(10, a, single, &c)},
        {6, zqr_sparse_spmm_i4_r7v(10, coo, coo, &c)},
        {6, zqr_sparse_spmm_i4_r7v(10, csc, csc, &c)},
        {6, zqr_sparse_spmm_i4_r7v(10, a, blocks2, &c)},
        {6, zqr_sparse_spmm_i4_r7v(10, blocks2, blocks3, &c)},
        {3, spmmd(10, csc, b5, 103, dense, 5)},
        {3, spmmd(10, csc, b5, 101, dense, -1)},
        {6, spmmd(10, csc, b5, 101, dense, 5)},
        {6, spmmd(10, a, blocks2, 101, dense, 5)},
        {3, spmmd(10, a, b5, 101, dense, 5)},
        {1, spmmd(10, a, b7, 101, (double*)nullptr, 5)},
        {6, zqr_sparse_syrk_i4_r7v(10, csc, &c)},
        {3, zqr_sparse_syrk_i4_r7v(13, csc, &c)},
        {6, zqr_sparse_syrk_2s_i4_r7v(10, a, blocks2, 21, 40, 50, &c)},
        {3, zqr_sparse_syrk_2s_i4_r7v(10, a, b7, 21, 40, 50, &c)},
        {3, zqr_sparse_syrk_2s_i4_r7v(11, a, square, 21, 40, 50, &c)},
        {3, zqr_sparse_syrk_2s_i4_r7v(10, a, single, 21, 40, 50, &c)},
    };
    // The name of a case is its index in the array, which works because one is a reference into
    // it.
    for (const auto& one : cases) EXPECT_EQ(one.status, one.expected) << "case " << &one - cases;
    // None of the refused calls may have written to the output.
    EXPECT_EQ(c, nullptr);
    // A type that the library does not know is an internal error, even though the types of the two
    // operands now differ as well, which alone gave 3 above. The field is put back before the
    // sample is destroyed.
    a->data_type = 9;
    EXPECT_EQ(zqr_sparse_spmm_i4_r7v(10, a, b7, &c), SPARSE_INTERNAL_ERROR);
    a->data_type = SPARSE_DOUBLE;
}

// beta C + alpha A A^T in several ranges of rows, and beta C + alpha A^T A
TYPED_TEST(Products, DenseSquares)
{
    using T = TypeParam;
    srand(7);
    const int m = 6, n = 9, ld = 11;
    const auto a = random_matrix<T>(m, n, 40);
    // The same matrix is given twice, by rows with base 1 and by columns with base 0, so the
    // kernels have to honour the base of each operand separately.
    const Csr<T> rows(a, 1, false), columns(transposed(a), 0);
    // The end of a row is the start of the next, so the ends are the same array shifted by one.
    // The view points into the Csr, which must outlive it.
    const auto view = [](const Csr<T>& c) {
        return Rows<T>{c.base, c.values.data(), c.index.data(), c.start.data(), c.start.data() + 1};
    };
    const T alpha = whole_number<T>(), beta = T(3), old = T(5);
    // Indexed by by_rows: the column-major kernel comes first, the row-major one second.
    void (*const products[])(int, int, int, Rows<T>, Rows<T>, int*, T, T*, int) = {product_f, product_c};
    void (*const scaled_products[])(int, int, int, Rows<T>, Rows<T>, int*, T, T, T*, int) = {product_alf_f,
                                                                                             product_alf_c};
    void (*const squares[])(int, int, int, Rows<T>, T, T*, int) = {square_f, square_c};
    void (*const scaled_squares[])(int, int, int, Rows<T>, T, T, T*, int) = {square_alf_f, square_alf_c};
    for (int by_rows : {0, 1})
        for (int scaled : {0, 1}) {
            const T factor = scaled ? alpha : T(1);
            std::vector<T> c(ld * ld, old);
            // One counter for each of the n rows of A^T. It starts at zero and is handed on from
            // range to range without a reset, so the ranges have to come in ascending order.
            std::vector<int> skip(n);
            // The rows are split as 0 to 1, none, and 2 to 5; the empty range must change nothing.
            for (auto [first, end] : {std::pair(0, 2), {2, 2}, {2, m}}) {
                const auto x = view(rows), y = view(columns);
                if (scaled) scaled_products[by_rows](first, end, m, x, y, skip.data(), alpha, beta, c.data(), ld);
                else products[by_rows](first, end, m, x, y, skip.data(), beta, c.data(), ld);
            }
            const auto expected = a * transposed(a);
            const auto at = [&](int i, int j) { return c[by_rows ? i * ld + j : i + j * ld]; };
            // On and above the diagonal an unscaled result is 3 * 5 plus the product; below it the
            // old 5 must remain.
            for (int i = 0; i < m; i++)
                for (int j = 0; j < m; j++)
                    ASSERT_TRUE(at(i, j) == (j < i ? old : beta * old + factor * expected(i, j)));

            // Products reach the other triangle as well, but beta does not.
            const auto square = transposed(a) * a;
            // With zero the old values on and above the diagonal must vanish, while those below
            // still count as 5.
            for (T by : {beta, T(0)}) {
                std::fill(c.begin(), c.end(), old);
                if (scaled) scaled_squares[by_rows](0, m, n, view(rows), alpha, by, c.data(), ld);
                else squares[by_rows](0, m, n, view(rows), by, c.data(), ld);
                for (int i = 0; i < n; i++)
                    for (int j = 0; j < n; j++)
                        ASSERT_TRUE(at(i, j) == (j < i ? old : by * old) + factor * square(i, j));
            }
        }
}

// Rows of alpha A + B, block by block
TYPED_TEST(Products, SumsOfRows)
{
    using T = TypeParam;
    const T alpha = whole_number<T>();
    for (int size : {1, 2, 5})
        for (int bases = 0; bases < 4; bases++) {
            const int columns = 6, base_a = bases & 1, base_b = bases >> 1, length = size * size;
            Sample<T> a(SPARSE_BSR, base_a, 1, columns, size, 50, false),
                b(SPARSE_BSR, base_b, 1, columns, size, 50, false);
            const sparse_format_data &p = *a->format_data, &q = *b->format_data;
            auto expected = b.a;
            for (size_t i = 0; i < expected.values.size(); i++) expected.values[i] += alpha * a.a.values[i];
            for (bool ordered : {true, false}) {
                // With no column in common the sum has as many blocks as both rows together, at
                // most 2 * 6. The -1 after the last block found marks the end of the result.
                std::vector<int> found(2 * columns, -1), marker(columns);
                std::vector<T> values(2 * columns * length);
                const int first = 0;
                if (ordered)
                    merge(size, columns, base_a, base_b, p.start, p.end, p.indices, (T*)p.values, q.start, q.end,
                          q.indices, (T*)q.values, 0, found.data(), values.data(), alpha);
                else
                    gather(size, 0, base_a, base_b, marker.data(), p.start, p.end, p.indices, (T*)p.values, q.start,
                           q.end, q.indices, (T*)q.values, &first, found.data(), values.data(), alpha);
                // Only gather is given the marker, and it must leave it all zero again, ready for
                // another row.
                EXPECT_EQ(marker, std::vector<int>(columns));
                Dense<T> sum(size, size * columns);
                for (int k = 0; k < 2 * columns && found[k] >= 0; k++)
                    for (int e = 0; e < length; e++)
                        sum(e / size, found[k] * size + e % size) += values[k * length + e];
                // Adding with += above makes a column that was wrongly listed twice with split
                // values look right here; the order check below covers ordering, not repeats.
                ASSERT_TRUE(sum == expected);
                if (ordered) ASSERT_TRUE(std::is_sorted(found.begin(), std::find(found.begin(), found.end(), -1)));
            }
        }
}

TYPED_TEST(Products, BlocksReplaceWhatWasThere)
{
    using T = TypeParam;
    // 0 * -1 is -0, which tells a plain assignment of the product from a sum that starts at +0.
    const T a[] = {T(0)}, b[] = {T(-1)};
    T c = T(std::nan(""));
    // With size 0 nothing may be written, so c is still NaN, the one value that differs from
    // itself.
    multiply_block(0, 0, a, 0, b, &c);
    EXPECT_FALSE(c == c);
    // NaN must be replaced and not added to, and the result must be +0, as 0 + -0 gives.
    multiply_block(1, 0, a, 1, b, &c);
    EXPECT_TRUE(c == 0 && !std::signbit(*(Real<T>*)&c));
}

} // namespace
