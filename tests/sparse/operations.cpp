/*
 * Checks sparse products, triangular solves and symmetric Gauss-Seidel steps against plain dense
 * arithmetic. A Sample couples a handle with its dense counterpart `a.a`; `meant` derives from
 * that the matrix which a descriptor selects, `each_meaning` goes through operations and
 * descriptors, and the expect_ functions compare the answers. Tests that change a stored value
 * change `a.a` with it wherever they compare against it later. Many run the same checks before and
 * after hints and zqr_sparse_optimize, since preparations may change the way to a result but not
 * the result. Where memory::held is compared with 0, the samples must have left their scope first.
 */
#include "../memory.h"
#include "handles.h"
#include <array>
#include <cmath>
#include <limits>
#include <tuple>

using namespace zqr;

namespace zqr {
// The asm labels tie the overloads to the exported names, so that templates can call them by the
// type of T alone. A label carries no parameter types: a prototype that differs from the library's
// would still compile and link.
#define OVERLOADS(l, T)                                                                                                \
    int mv(int, T, sparse_handle*, int, int, int, const T*, T, T*) asm("zqr_sparse_" #l "_mv");                        \
    int dotmv(int, T, sparse_handle*, int, int, int, const T*, T, T*, Real<T>*) asm("zqr_sparse_" #l "_dotmv");        \
    int mm(int, T, sparse_handle*, int, int, int, int, const T*, int, int, T, T*, int) asm("zqr_sparse_" #l "_mm");    \
    int trsv(int, T, sparse_handle*, int, int, int, const T*, T*) asm("zqr_sparse_" #l "_trsv");                       \
    int trsm(int, T, sparse_handle*, int, int, int, int, const T*, int, int, T*, int) asm("zqr_sparse_" #l "_trsm");   \
    int symgs(int, T, sparse_handle*, int, int, int, const T*, T*) asm("zqr_sparse_" #l "_symgs");                     \
    int symgs_mv(int, T, sparse_handle*, int, int, int, const T*, T*, T*) asm("zqr_sparse_" #l "_symgs_mv");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

template <class T> class Operations : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Operations, Types);

// For SPARSE_GENERAL, fill and diagonal are passed as 0 and `meant` does not read them.
struct Descriptor { int kind, fill, diagonal; };

// The matrix that a descriptor makes of A, which consists of blocks
template <class T> Dense<T> meant(const Dense<T>& a, Descriptor d, int size)
{
    if (d.kind == SPARSE_GENERAL) return a;
    Dense<T> b(a.rows, a.columns);
    for (int i = 0; i < a.rows; i++)
        for (int j = 0; j < a.columns; j++) {
            // Relies on the kinds of blocks having the highest numbers. For them whole blocks are
            // kept or dropped, and d.diagonal is not read.
            if (d.kind >= SPARSE_BLOCK_TRIANGULAR) {
                const int row = i / size, column = j / size;
                // With size 2, entry (0, 1) belongs to block (0, 0) and therefore stays even in a
                // lower triangle, while (0, 2) in block (0, 1) stays only in an upper one.
                const bool beside = d.kind == SPARSE_BLOCK_TRIANGULAR && (column < row) == (d.fill == SPARSE_LOWER);
                if (row == column || beside) b(i, j) = a(i, j);
                continue;
            }
            // The side that is not stored is mirrored for symmetric and Hermitian kinds: with
            // SPARSE_LOWER, b(0, 2) comes from a(2, 0). For SPARSE_TRIANGULAR no branch takes it,
            // and it remains zero.
            const bool stored = d.fill == SPARSE_LOWER ? j <= i : j >= i;
            if (i == j) b(i, j) = d.diagonal == SPARSE_UNIT ? T(1) : a(i, j);
            else if (d.kind == SPARSE_DIAGONAL) b(i, j) = T(0);
            else if (stored) b(i, j) = a(i, j);
            else if (d.kind == SPARSE_SYMMETRIC) b(i, j) = a(j, i);
            else if (d.kind == SPARSE_HERMITIAN) b(i, j) = conj(a(j, i));
        }
    return b;
}

// f(operation, descriptor, the matrix that the operation and the descriptor make of the sample)
template <class T, class F> void each_meaning(const Sample<T>& a, F f)
{
    for (int operation : operations) {
        // Only the general kind makes sense for rectangular matrices, so it comes before the test
        // for squares.
        f(operation, Descriptor{SPARSE_GENERAL, 0, 0}, applied(operation, a.a));
        if (a.a.rows != a.a.columns) continue;
        // Counts through the kinds, whose numbers have to be consecutive from SPARSE_SYMMETRIC to
        // SPARSE_BLOCK_DIAGONAL.
        for (int kind = SPARSE_SYMMETRIC; kind <= SPARSE_BLOCK_DIAGONAL; kind++)
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
                for (int diagonal : {SPARSE_NON_UNIT, SPARSE_UNIT}) {
                    // `meant` has no unit diagonal for kinds of blocks, so there would be no right
                    // answer to compare with.
                    if (kind >= SPARSE_BLOCK_TRIANGULAR && diagonal == SPARSE_UNIT) continue;
                    // The diagonal of a Hermitian matrix is real.
                    if (is_complex<T> && kind == SPARSE_HERMITIAN && diagonal == SPARSE_NON_UNIT) continue;
                    SCOPED_TRACE(testing::Message() << "operation " << operation << " kind " << kind << " fill " << fill
                                                    << " diagonal " << diagonal);
                    const Descriptor d = {kind, fill, diagonal};
                    // The descriptor applies first and the operation second: fill names a triangle
                    // of the stored matrix. A lower triangle that is transposed thus arrives in f
                    // as an upper one.
                    f(operation, d,
                      applied(operation, meant(a.a, d, a.size())));
                    // A failed ASSERT inside f leaves only f, so the loops have to stop by
                    // themselves.
                    if (testing::Test::HasFatalFailure()) return;
                }
    }
}

// Announces all solves. Formats without preparations refuse the hints.
void prepare_solves(sparse_handle* a)
{
    for (int operation : operations)
        for (int kind : {SPARSE_TRIANGULAR, SPARSE_BLOCK_TRIANGULAR, SPARSE_BLOCK_DIAGONAL})
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER}) {
                zqr_sparse_set_sv_hint_i4_r7v(a, operation, kind, fill, SPARSE_NON_UNIT, 10);
                zqr_sparse_set_sm_hint_i4_r7v(a, operation, kind, fill, SPARSE_NON_UNIT, SPARSE_ROW_MAJOR, 3, 10);
            }
    // The answers to the hints are ignored, but optimizing must succeed with whichever of them
    // were taken.
    ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
}

// Computes alpha * b * x + beta * y densely and demands equality to the last bit, which works
// because all numbers are small and whole. Three columns go through mm; their first column then
// serves mv and, for square matrices, dotmv.
template <class T> void expect_products(const Sample<T>& a)
{
    const T alpha = T(2), beta = T(3);
    each_meaning(a, [&](int operation, Descriptor d, const Dense<T>& b) {
        const int n = 3;
        for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
            const bool by_rows = layout == SPARSE_ROW_MAJOR;
            const auto x = random_matrix<T>(b.columns, n, 100), y = random_matrix<T>(b.rows, n, 100);
            // As it lies in memory
            auto from = by_rows ? x : transposed(x), to = by_rows ? y : transposed(y);
            // The number of columns of `from` and `to` is also the distance between their lines.
            // For a 3 x 5 matrix these are 3 and 3 by rows, but 5 and 3 by columns.
            ASSERT_EQ(mm(operation, alpha, a, d.kind, d.fill, d.diagonal, layout, from.values.data(), n,
                         from.columns, beta, to.values.data(), to.columns),
                      SPARSE_SUCCESS);
            auto expected = b * x;
            for (size_t i = 0; i < y.values.size(); i++)
                expected.values[i] = alpha * expected.values[i] + beta * y.values[i];
            ASSERT_TRUE(to == (by_rows ? expected : transposed(expected)));
            // Only by columns does the first column of x lie in one piece at the start of `from`,
            // as the functions for vectors need it.
            if (by_rows) continue;
            // The call before has overwritten `to`, and beta needs the old y again.
            to = transposed(y);
            ASSERT_EQ(
                mv(operation, alpha, a, d.kind, d.fill, d.diagonal, from.values.data(), beta, to.values.data()),
                SPARSE_SUCCESS);
            for (int i = 0; i < b.rows; i++) ASSERT_TRUE(to(0, i) == expected(i, 0));
            // The dot product pairs x with the result, so both need the same length.
            if (b.rows != b.columns) continue;
            const auto product = transposed(x) * expected;  // of the first columns, and others
            Real<T> dot;
            to = transposed(y);
            ASSERT_EQ(dotmv(operation, alpha, a, d.kind, d.fill, d.diagonal, from.values.data(), beta,
                            to.values.data(), &dot),
                      SPARSE_SUCCESS);
            // Nothing is conjugated in `product`. For complex types the cast picks its real part,
            // the only part that dotmv returns here.
            ASSERT_EQ(dot, *(const Real<T>*)&product(0, 0));
        }
    });
}

TYPED_TEST(Operations, Products)
{
    using T = TypeParam;
    // Takes each seventh of the 312 combinations of format, base, shape and so on, which makes 45
    // samples.
    each_sample<T>([](Sample<T>& a) {
        expect_products(a);
        for (int operation : operations) zqr_sparse_set_mv_hint_i4_r7v(a, operation, SPARSE_GENERAL, 0, 0, 100);
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        expect_products(a);
    }, 7);
    // Rows of equal length, which the transpose serves
    for (int base : {0, 1}) {
        // A share of 100 gives all nine rows seven entries. `base` doubles as `scattered`, so the
        // second round also has gaps between the rows.
        Sample<T> a(SPARSE_CSR, base, 9, 7, 1, 100, base);
        zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_TRANSPOSED, SPARSE_GENERAL, 0, 0, 100);
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // Without this, the products below could pass although nothing was prepared.
        ASSERT_TRUE(a->mv_list);
        expect_products(a);
    }
    // Rows whose lengths keep changing are left to the other side.
    for (auto [m, n] : {std::pair(300, 5), {5, 300}}) {
        Sample<T> a(SPARSE_CSR, 0, m, n, 1, 50, false);
        zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_TRANSPOSED, SPARSE_GENERAL, 0, 0, 100);
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // Of the two shapes, only 300 x 5 is to get a list for the transposed product; for 5 x 300
        // the hint must leave none.
        EXPECT_EQ(a->mv_list != nullptr, m > n);
    }
    EXPECT_EQ(memory::held, 0);
}

// Diagonals of powers of 2 keep the results exact.
template <class T> void expect_solves(const Sample<T>& a)
{
    // Starts from a known x and multiplies it to get the right side, so that the solution has to
    // be alpha * x exactly. This needs a diagonal of powers of 2.
    const T alpha = T(2);
    each_meaning(a, [&](int operation, Descriptor d, const Dense<T>& b) {
        if (d.kind != SPARSE_TRIANGULAR && d.kind != SPARSE_DIAGONAL) return;
        // A zero on the diagonal means that there is no solution. Unit diagonals get past this
        // even if the matrix stores none, because `meant` has put ones there.
        for (int i = 0; i < b.rows; i++)
            if (b(i, i) == 0) return;
        const int n = 3;
        const auto x = random_matrix<T>(b.columns, n, 100), right = b * x;
        for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
            const bool by_rows = layout == SPARSE_ROW_MAJOR;
            const auto from = by_rows ? right : transposed(right);
            auto expected = by_rows ? x : transposed(x), to = expected;
            for (T& value : expected.values) value = value * alpha;
            // `to` was copied only for its shape. Filling it with 55 exposes elements that a solve
            // fails to write.
            std::fill(to.values.begin(), to.values.end(), T(55));
            ASSERT_EQ(trsm(operation, alpha, a, d.kind, d.fill, d.diagonal, layout, from.values.data(), n,
                           from.columns, to.values.data(), to.columns),
                      SPARSE_SUCCESS);
            ASSERT_TRUE(to == expected);
            if (by_rows) continue;
            std::fill(to.values.begin(), to.values.end(), T(55));
            ASSERT_EQ(trsv(operation, alpha, a, d.kind, d.fill, d.diagonal, from.values.data(), to.values.data()),
                      SPARSE_SUCCESS);
            // trsv solves for one vector, which is the first row of the transposed arrays.
            for (int i = 0; i < b.rows; i++) ASSERT_TRUE(to(0, i) == expected(0, i));
        }
    });
}

TYPED_TEST(Operations, Solves)
{
    using T = TypeParam;
    each_sample<T>([](Sample<T>& a) {
        if (a.a.rows != a.a.columns) return;
        // set_value can fail where the matrix has no such entry, and `a.a` follows only where it
        // succeeds. The diagonal becomes 1, 2, 1, 2 and so on; where entries are missing,
        // expect_solves skips the descriptors that read them.
        for (int i = 0; i < a.a.rows; i++)
            if (set_value(a, i + a->index_base, i + a->index_base, T(i % 2 ? 2 : 1)) == SPARSE_SUCCESS)
                a.a(i, i) = T(i % 2 ? 2 : 1);
        expect_solves(a);
        prepare_solves(a);
        expect_solves(a);
    });
    EXPECT_EQ(memory::held, 0);
}

// Looks at a number as one or two reals. is_complex<T> is the index of the last: 1 for the
// imaginary part, or 0, which tests the same real part again. Not-a-number is never near.
template <class T> bool near(T a, T b)
{
    const T rest = a - b;
    const Real<T>* const parts = (const Real<T>*)&rest;
    return std::abs(parts[0]) < 1e-3 && std::abs(parts[is_complex<T>]) < 1e-3;
}

// With triangles and diagonals of blocks
template <class T> void expect_block_solves(const Sample<T>& a)
{
    // The matrix must be square with invertible diagonal blocks, since nothing here skips singular
    // ones. Callers see to that with a large Storage::diagonal.
    const T alpha = T(2);
    const int order = a.a.rows;
    const auto solve = [&](int operation, int kind, int fill, int layout, int n) {
        // Transposed solves with several columns get two spare elements per line, so that a
        // distance between lines that exceeds their length is covered too. With order 8 and three
        // columns, by columns, `from` is 3 x 10.
        const int gap = n > 1 && operation == SPARSE_TRANSPOSED ? 2 : 0;
        const bool by_rows = layout == SPARSE_ROW_MAJOR;
        const auto x = random_matrix<T>(order, n, 100),
                   right = applied(operation, meant(a.a, {kind, fill, SPARSE_NON_UNIT}, a.size())) * x;
        const int lines = by_rows ? order : n, length = by_rows ? n : order;
        Dense<T> from(lines, length + gap), to(lines, length + gap);
        for (int i = 0; i < order; i++)
            for (int j = 0; j < n; j++) (by_rows ? from(i, j) : from(j, i)) = right(i, j);
        ASSERT_EQ(trsm(operation, alpha, a, kind, fill, SPARSE_NON_UNIT, layout, from.values.data(), n, from.columns,
                       to.values.data(), to.columns),
                  SPARSE_SUCCESS);
        // Solving with whole blocks may round, hence near instead of equality. The spare elements
        // are not compared.
        for (int i = 0; i < order; i++)
            for (int j = 0; j < n; j++) ASSERT_TRUE(near(by_rows ? to(i, j) : to(j, i), alpha * x(i, j)));
    };
    for (int kind : {SPARSE_BLOCK_TRIANGULAR, SPARSE_BLOCK_DIAGONAL})
        for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
            for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR})
                for (int operation : operations)
                    for (int n : {1, 3}) solve(operation, kind, fill, layout, n);
}

TYPED_TEST(Operations, SolvesWithBlocks)
{
    using T = TypeParam;
    for (int base : {0, 1})
        for (int size : {2, 3, 5}) {
            // In the largest blocks, a diagonal entry of 100 faces four others with parts of at
            // most 4, which add up to less than 23 even for complex numbers. So each diagonal
            // block can be inverted.
            Sample<T> a(SPARSE_BSR, base, 4, 4, size, 100, false, {.diagonal = 100});
            expect_block_solves(a);
            prepare_solves(a);
            // Both directions must have factors by now, or the second round would only repeat the
            // first.
            ASSERT_TRUE(a->prepared->factors && a->prepared_transpose->factors);
            expect_block_solves(a);
        }
    EXPECT_EQ(memory::held, 0);
}

// Thin matrices are prepared in rows, full ones in slices. x is not a number where it is not solved yet.
TYPED_TEST(Operations, SolvesInRowsAndSlices)
{
    using T = TypeParam;
    for (auto [n, share] : {std::pair(43, 20), {107, 100}})
        for (int each = 0; each < 4; each++) {
            // Bit 0 of `each` is the base, and bit 1 scatters the rows and shuffles their entries.
            const int base = each & 1;
            const bool scattered = each & 2, in_slices = share == 100;
            Sample<T> a(SPARSE_CSR, base, n, n, 1, share, scattered, {.shuffled = scattered, .diagonal = 2});
            // Runs on whatever state the handle is in, with a new random x for each triangle. The
            // diagonal of 2 and alpha of 1 let the result equal x exactly.
            const auto solve = [&, n = n] {
                each_meaning(a, [&](int operation, Descriptor d, const Dense<T>& b) {
                    if (d.kind != SPARSE_TRIANGULAR) return;
                    for (int i = 0; i < n; i++)
                        if (b(i, i) == 0) return;
                    const auto x = random_matrix<T>(n, 1, 100), right = b * x;
                    std::vector<T> to(n, T(std::nan("")));
                    ASSERT_EQ(trsv(operation, T(1), a, d.kind, d.fill, d.diagonal, right.values.data(), to.data()),
                              SPARSE_SUCCESS);
                    ASSERT_EQ(to, x.values);
                });
            };
            solve();
            prepare_solves(a);
            for (auto* prepared : {a->prepared, a->prepared_transpose}) {
                ASSERT_TRUE(prepared->solves && prepared->solves->lower_inner_ptr && prepared->solves->upper_inner_ptr);
                // Both shares have the inner pointers, but only the full matrix may have the
                // pointers for slices in both triangles.
                EXPECT_EQ(prepared->solves->lower_ptr && prepared->solves->upper_solve_ptr, in_slices);
            }
            solve();
            int i = 0, j = 1;
            while (a.a(i, j) == 0) j++;
            // Replaces the first entry to the right of the diagonal in row 0 after the solves were
            // prepared. The handle has to answer with the new value at once, and again after it is
            // prepared anew.
            ASSERT_EQ(set_value(a, i + base, j + base, T(9)), SPARSE_SUCCESS);
            a.a(i, j) = T(9);
            solve();
            prepare_solves(a);
            solve();
        }
    EXPECT_EQ(memory::held, 0);
}

// Their reciprocals are infinite.
TYPED_TEST(Operations, SolvesWithTinyDiagonals)
{
    using T = TypeParam;
    const int n = 9, columns = 2;
    // For float this is about 1.4e-45, whose reciprocal of about 7e44 exceeds the largest float.
    // Dividing tiny by tiny gives exactly 1, while multiplying by the reciprocal would give
    // infinity.
    const T tiny = T(std::numeric_limits<Real<T>>::denorm_min());
    // A share of 0 with a diagonal leaves the diagonal alone, nine entries in all.
    Sample<T> a(SPARSE_CSR, 0, n, n, 1, 0, false, {.diagonal = 1});
    // Writes into the arrays that the handle was created over. `a.a` keeps its ones, so the checks
    // here compare with constants and not with it.
    std::fill(a.values.begin(), a.values.end(), tiny);
    const std::vector<T> b(n * columns, tiny), ones(n * columns, T(1));
    const auto check = [&](int operation, int kind, int fill) {
        std::vector<T> x(n);
        ASSERT_EQ(trsv(operation, T(1), a, kind, fill, SPARSE_NON_UNIT, b.data(), x.data()), SPARSE_SUCCESS);
        ASSERT_EQ(x, std::vector<T>(n, T(1)));
        for (int layout : {SPARSE_ROW_MAJOR, SPARSE_COLUMN_MAJOR}) {
            x.assign(n * columns, T(0));
            // The same b serves both layouts because all its elements are equal; only the distance
            // between lines differs, 2 by rows and 9 by columns.
            const int ld = layout == SPARSE_ROW_MAJOR ? columns : n;
            ASSERT_EQ(trsm(operation, T(1), a, kind, fill, SPARSE_NON_UNIT, layout, b.data(), columns, ld, x.data(),
                           ld),
                      SPARSE_SUCCESS);
            ASSERT_EQ(x, ones);
        }
    };
    for (bool optimized : {false, true}) {
        if (optimized) prepare_solves(a);
        for (int operation : operations)
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
                for (int kind : {SPARSE_TRIANGULAR, SPARSE_DIAGONAL}) check(operation, kind, fill);
    }
}

TYPED_TEST(Operations, WorkWithoutPreparations)
{
    using T = TypeParam;
    const auto check = [](int format, std::atomic<int>& limit) {
        // `requests` starts at 1 only to let the first round run; after that it is what the last
        // round counted. If optimizing always asks four times, `granted` goes from 0 to 3, and
        // each request is once the first to be refused.
        for (int granted = 0, requests = 1; granted < requests; granted++) {
            // The same seed gives each round the same matrix, so that the counts of requests are
            // comparable.
            srand(3);
            Sample<T> a(format, 0, 5, 5, format == SPARSE_BSR ? 2 : 1, 100, false);
            const int n = a.a.rows;
            // The assignment in the last argument changes `a.a` along with the stored entry.
            for (int i = 0; i < n; i++) set_value(a, i, i, a.a(i, i) = T(64));
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER})
                zqr_sparse_set_sv_hint_i4_r7v(a, SPARSE_TRANSPOSED, SPARSE_BLOCK_TRIANGULAR, fill, SPARSE_NON_UNIT, 9);
            zqr_sparse_set_symgs_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, 9);
            memory::requests = 0;
            // The limit holds for optimizing alone. The sample and its hints are made before it,
            // and it is lifted before the solves, which may need memory themselves.
            limit = granted;
            // Preparations are optional: a refusal must not turn into an error.
            ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
            limit = INT_MAX;
            requests = memory::requests;
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER}) {
                const Descriptor d = {SPARSE_BLOCK_TRIANGULAR, fill, SPARSE_NON_UNIT};
                // The right side uses the transposed matrix because the solve below asks for
                // SPARSE_TRANSPOSED.
                const auto x = random_matrix<T>(n, 1, 100),
                           b = transposed(meant(a.a, d, format == SPARSE_BSR ? 2 : 1)) * x;
                std::vector<T> to(n);
                ASSERT_EQ(trsv(SPARSE_TRANSPOSED, T(1), a, d.kind, fill, d.diagonal, b.values.data(), to.data()),
                          SPARSE_SUCCESS);
                for (int i = 0; i < n; i++) ASSERT_TRUE(near(to[i], x(i, 0)));
            }
        }
    };
    for (int format : {SPARSE_CSR, SPARSE_BSR}) check(format, memory::left), check(format, memory::before_gap);
    EXPECT_EQ(memory::held, 0);
}

// With 128 on the diagonal, or without a part of it
template <class T> void expect_steps(const Sample<T>& a, int fill, bool has_diagonal)
{
    const int n = a.a.rows;
    // Both sweeps work on the full symmetric matrix that the chosen triangle stands for. The block
    // size does not matter for this kind, so 1 will do.
    const auto whole = meant(a.a, {SPARSE_SYMMETRIC, fill, SPARSE_NON_UNIT}, 1);
    const auto start = random_matrix<T>(n, 1, 100), b = random_matrix<T>(n, 1, 100);
    // A single missing diagonal entry makes the whole step fail.
    const int status = has_diagonal ? SPARSE_SUCCESS : SPARSE_INVALID_VALUE;
    for (const T alpha : {T(2), T(0)}) {
        auto x = start, y = start, expected = start;
        if (alpha == 0) x.values.assign(n, T(std::nan("")));  // does not count
        auto again = x;
        ASSERT_EQ(symgs(SPARSE_PLAIN, alpha, a, SPARSE_SYMMETRIC, fill, SPARSE_NON_UNIT, b.values.data(),
                        x.values.data()),
                  status);
        // Unlike the call above, this asks for the transposed matrix. As the matrix is symmetric,
        // x must come out the same, which is tested below.
        ASSERT_EQ(symgs_mv(SPARSE_TRANSPOSED, alpha, a, SPARSE_SYMMETRIC, fill, SPARSE_NON_UNIT, b.values.data(),
                           again.values.data(), y.values.data()),
                  status);
        if (status) {
            // After a refusal the product must be untouched; x is not examined. The other alpha is
            // not tried then.
            ASSERT_TRUE(y == start);
            return;
        }
        // alpha scales the initial guess, not b. With alpha 0 the sweeps start from zeros whatever
        // x held.
        for (T& value : expected.values) value = value * alpha;
        for (int step = 0; step < 2 * n; step++) {
            // One sweep forward, then one back: for n = 3 the rows are 0 1 2 2 1 0.
            const int i = step < n ? step : 2 * n - 1 - step;
            T t = b(i, 0);
            // Uses the newest values of all other unknowns, so the order of the rows matters. The
            // factor 1 / 128 stands for the diagonal, which has to be 128 throughout.
            for (int j = 0; j < n; j++)
                if (i != j) t -= whole(i, j) * expected(j, 0);
            expected(i, 0) = t * T(1 / 128.);
        }
        const auto product = whole * expected;
        ASSERT_TRUE(x == again);
        for (int i = 0; i < n; i++) {
            // The quotients gain binary digits from row to row and will not stay exact, so these
            // results only have to be near.
            ASSERT_TRUE(near(x(i, 0), expected(i, 0)));
            ASSERT_TRUE(near(y(i, 0), product(i, 0)));
        }
    }
}

TYPED_TEST(Operations, GaussSeidelSteps)
{
    using T = TypeParam;
    const auto check = [=](Sample<T>& a) {
        const int n = a.a.rows, base = a->index_base;
        if (n != a.a.columns) return;
        bool has_diagonal = true;
        for (int i = 0; i < n; i++) {
            const bool stored = set_value(a, i + base, i + base, T(128)) == SPARSE_SUCCESS;
            // expect_steps needs to know only whether the diagonal is complete, but `a.a` still
            // has to match what is stored.
            a.a(i, i) = stored ? T(128) : T(0);
            has_diagonal &= stored;
        }
        // The round without preparations has to come first, as the hints and optimizing change the
        // handle for good.
        for (bool optimized : {false, true})
            for (int fill : {SPARSE_LOWER, SPARSE_UPPER}) {
                if (optimized) {
                    // Only the first triangle that is announced is prepared.
                    zqr_sparse_set_symgs_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_SYMMETRIC, fill, SPARSE_NON_UNIT, 9);
                    ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
                    // Only CSR keeps prepared steps; other formats must still pass the same check
                    // below without them.
                    ASSERT_EQ(a->format == SPARSE_CSR, a->prepared->steps != nullptr);
                }
                expect_steps(a, fill, has_diagonal);
            }
    };
    each_sample<T>(check, 3);
    for (int base : {0, 1}) {
        Sample<T> a(SPARSE_CSR, base, 21, 21, 1, 100, base == 1);
        check(a);
    }
    EXPECT_EQ(memory::held, 0);
}

template <class T> void expect_all(const Sample<T>& a)
{
    // Copies the caller's arrays to show afterwards that no call has written to them, not even to
    // sort rows or merge repeated entries.
    const auto given = std::tuple(a.starts, a.ends, a.indices, a.rows, a.values);
    expect_products(a);
    expect_solves(a);
    expect_block_solves(a);
    // Passing true requires a square matrix with 128 in all diagonal entries.
    for (int fill : {SPARSE_LOWER, SPARSE_UPPER}) expect_steps(a, fill, true);
    ASSERT_TRUE(given == std::tuple(a.starts, a.ends, a.indices, a.rows, a.values));
}

// Doubles one of the entries beside the diagonal, behind the handle's back.
template <class T> void change_value(Sample<T>& a)
{
    // Gaps are passed over as well, since Sample fills them with equal rows and indices.
    size_t p = 0;
    while (a.rows[p] == a.indices[p]) ASSERT_LT(++p, a.rows.size());
    // `rows` holds the line of an entry, which is a column for CSC; therefore the two change
    // places below.
    const int size = a.size(), line = (a.rows[p] - a->index_base) * size, other = (a.indices[p] - a->index_base) * size;
    T& whole = a->format == SPARSE_CSC ? a.a(other, line) : a.a(line, other);
    // Adds the whole value rather than doubling the stored one, which may be just a part. If 3 is
    // stored as 1 and 2, the first becomes 4, and 4 + 2 is the 6 that `a.a` gets. This has to come
    // before `whole` itself changes.
    a.values[p * size * size] += whole;
    whole += whole;
}

TYPED_TEST(Operations, ReadWhatCallersHave)
{
    using T = TypeParam;
    srand(8);
    for (int format : {SPARSE_COO, SPARSE_CSR, SPARSE_CSC, SPARSE_BSR})
        for (int bits = 0; bits < 32; bits++) {
            // Five bits, five choices: 13 is 1 + 4 + 8, that is base 1 with entries shuffled and
            // repeated.
            const bool base = bits & 1, scattered = bits & 2;
            const Storage storage = {.shuffled = bool(bits & 4), .repeated = bool(bits & 8), .part = bool(bits & 16),
                                     .diagonal = 128};
            // COO has no pointers to rows, so the fillers in gaps or at the start would count as
            // entries.
            if (format == SPARSE_COO && (scattered || storage.part)) continue;
            SCOPED_TRACE(testing::Message() << "format " << format << " bits " << bits);
            Sample<T> a(format, base, 4, 4, format == SPARSE_BSR ? 2 : 1, 60, scattered, storage);
            expect_all(a);
            // Nothing is prepared yet, so the calls have to read the arrays as they are now and
            // not as they were.
            change_value(a);
            expect_all(a);
            for (int operation : operations) zqr_sparse_set_mv_hint_i4_r7v(a, operation, SPARSE_GENERAL, 0, 0, 100);
            zqr_sparse_set_symgs_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, 9);
            prepare_solves(a);
            expect_all(a);
            // Converting may give the handle arrays of its own.
            for (bool converts : {false, true}) {
                // Preparations may hold copies of the old values. The call of optimize below has
                // to bring them up to date before anything is compared.
                change_value(a);
                sparse_handle* b = nullptr;
                if (converts) zqr_sparse_convert_csr_i4_r7v(a, SPARSE_TRANSPOSED, &b);
                // Without a conversion b is null, and a unique_ptr does not call its deleter for
                // null.
                const Handle converted(b);
                ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
                expect_all(a);
            }
            if (testing::Test::HasFatalFailure()) return;
        }
    EXPECT_EQ(memory::held, 0);
}

// Whichever request for memory is refused, alone or with all later ones, they say so or answer as ever.
TYPED_TEST(Operations, NoticeThatMemoryIsRefused)
{
    using T = TypeParam;
    srand(9);
    for (int format : {SPARSE_COO, SPARSE_CSR, SPARSE_CSC, SPARSE_BSR})
        for (bool optimized : {false, true}) {
            // All complications at once, because each may need memory of its own. Only COO cannot
            // be scattered.
            Sample<T> a(format, 1, 5, 5, format == SPARSE_BSR ? 2 : 1, 60, format != SPARSE_COO,
                        {.shuffled = true, .repeated = true, .diagonal = 128});
            if (optimized) prepare_solves(a);
            const auto b = random_matrix<T>(a.a.rows, 3, 100);
            const T* const from = b.values.data();
            // Taken once the handle is complete, because it holds memory too. Each call has to
            // come back to exactly this amount.
            const int held = memory::held;
            // Runs the call once without limits to learn its status, its result and its number of
            // requests, then again for each smaller number and both limits. Three requests make
            // six limited runs.
            const auto check = [&](auto run) {
                auto expected = b;
                memory::requests = 0;
                const int status = run(expected.values.data()), requests = memory::requests;
                for (auto* limit : {&memory::left, &memory::before_gap})
                    for (int granted = 0; granted < requests; granted++) {
                        auto to = b;
                        *limit = granted;
                        const int answer = run(to.values.data());
                        *limit = INT_MAX;
                        // An answer other than SPARSE_NO_MEMORY must match the first run in status
                        // and in all elements. What a call leaves in `to` when it reports the lack
                        // of memory is not examined.
                        ASSERT_TRUE(answer == SPARSE_NO_MEMORY || (answer == status && to == expected));
                        ASSERT_EQ(memory::held, held);
                    }
            };
            // The dense matrix is not needed: descriptors that a function refuses are tried too,
            // and their status has to stay the same.
            each_meaning(a, [&](int operation, Descriptor d, const Dense<T>&) {
                const auto [kind, fill, diagonal] = d;
                const int rows = SPARSE_ROW_MAJOR;
                check([&](T* y) { return mv(operation, T(2), a, kind, fill, diagonal, from, T(3), y); });
                check([&](T* c) { return mm(operation, T(2), a, kind, fill, diagonal, rows, from, 3, 3, T(3), c, 3); });
                check([&](T* x) { return trsv(operation, T(2), a, kind, fill, diagonal, from, x); });
                check([&](T* x) { return trsm(operation, T(2), a, kind, fill, diagonal, rows, from, 3, 3, x, 3); });
                check([&](T* x) { return symgs(operation, T(2), a, kind, fill, diagonal, from, x); });
            });
            if (testing::Test::HasFatalFailure()) return;
        }
    EXPECT_EQ(memory::held, 0);
}

TEST(Operation, MayShareAHandle)
{
    for (int round = 0; round < 40; round++) {
        // Ten rounds for each of the format numbers 0 to 3.
        const int n = 200, format = round % 4;
        // A new handle in each round, without hints, so that four threads at once make the first
        // calls on it.
        const Sample<double> a(format, 0, n, n, 1, 30, format != SPARSE_COO, {.shuffled = true, .diagonal = 128});
        const auto b = random_matrix<double>(n, 1, 100);
        // Each thread writes to its own four results. They begin as copies of b because symgs
        // reads its vector as the initial guess; the products have a beta of 0.
        std::array<Dense<double>, 4> results[] = {{b, b, b, b}, {b, b, b, b}, {b, b, b, b}, {b, b, b, b}};
        together(4, [&](int thread) {
            auto& y = results[thread];
            const double* const from = b.values.data();
            mv(SPARSE_TRANSPOSED, 1., a, SPARSE_GENERAL, 0, 0, from, 0., y[0].values.data());
            mm(SPARSE_PLAIN, 1., a, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, SPARSE_ROW_MAJOR, from, 1, 1, 0.,
               y[1].values.data(), 1);
            trsv(SPARSE_PLAIN, 1., a, SPARSE_TRIANGULAR, SPARSE_UPPER, SPARSE_NON_UNIT, from, y[2].values.data());
            symgs(SPARSE_PLAIN, 1., a, SPARSE_SYMMETRIC, SPARSE_LOWER, SPARSE_NON_UNIT, from, y[3].values.data());
        });
        // Only the transposed product is compared with dense arithmetic. The other three results
        // have to be equal in all threads.
        ASSERT_TRUE(results[0][0] == transposed(a.a) * b);
        for (const auto& result : results) ASSERT_TRUE(result == results[0]) << "format " << format;
    }
    EXPECT_EQ(memory::held, 0);
}

TEST(Operation, AnswersMisuse)
{
    Sample<double> a(SPARSE_CSR, 0, 3, 4, 1, 60, false), square(SPARSE_CSR, 0, 3, 3, 1, 60, false);
    Sample<float> single(SPARSE_CSR, 0, 3, 3, 1, 60, false);
    double x[9] = {}, y[9];
    // The calls run in order while this array is initialized. Cases that pass a null pointer
    // expect 1, and a double function on a handle of floats expects 3.
    const struct { int expected, status; } cases[] = {
        {1, mv(10, 1., nullptr, 20, 0, 0, x, 0., y)},
        {1, mv(10, 1., a, 20, 0, 0, nullptr, 0., y)},
        {1, dotmv(10, 1., square, 20, 0, 0, x, 0., y, nullptr)},
        {3, dotmv(10, 1., a, 20, 0, 0, x, 0., y, y)},
        {3, mv(13, 1., a, 20, 0, 0, x, 0., y)},
        {3, mv(10, 1., single, 20, 0, 0, x, 0., y)},
        {3, mv(10, 1., a, 23, 40, 50, x, 0., y)},
        {3, mv(10, 1., square, 23, 43, 50, x, 0., y)},
        {3, mm(10, 1., square, 20, 0, 0, 100, x, 3, 3, 0., y, 3)},
        {3, mm(10, 1., square, 20, 0, 0, 101, x, 0, 3, 0., y, 3)},
        {6, trsv(10, 1., square, 20, 0, 0, x, y)},
        {6, symgs(10, 1., square, 20, 0, 0, x, y)},
        {1, symgs_mv(10, 1., square, 21, 40, 50, x, y, nullptr)},
    };
    // The difference of the addresses is the position in the list, counted from 0: case 5 is the
    // one with the handle of floats.
    for (const auto& one : cases) EXPECT_EQ(one.status, one.expected) << "case " << &one - cases;
}

} // namespace
