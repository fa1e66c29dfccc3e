/*
 * Tests the building blocks of the double solver for triangles on the left. Two routines copy a
 * block of A into a panel, one from the matrix and one from its transpose; the updates subtract
 * the product of such a panel and solved rows from further rows; the remaining entries solve whole
 * triangles and are compared with zqr_blas_r7v_xdtrsm. Sizes of zero and sizes that an entry does
 * not serve must leave the right-hand sides untouched.
 */
#include "../level2/operands.h"

#define PANELS(name)                                                                                          \
    DECLARE(zqr_blas_r7v_dtrsm_##name##_r) DECLARE(zqr_blas_r7v_dtrsm_##name##_rec)                           \
    DECLARE(zqr_blas_r7v_dtrsm_##name##_by_4_a) DECLARE(zqr_blas_r7v_dtrsm_##name##_by_4_u)                   \
    DECLARE(zqr_blas_r7v_dtrsm_##name##_4)
PANELS(lln) PANELS(llt) PANELS(lun) PANELS(lut)
DECLARE(zqr_blas_r7v_dgtran_dtrsm) DECLARE(zqr_blas_r7v_dgtrat_dtrsm)
DECLARE(zqr_blas_r7v_xdtrsm)

namespace {

const int one = 1;

std::vector<double> numbers(int count)
{
    std::vector<double> x(count);
    for (double& t : x) t = number<double>();
    return x;
}

// One list of sizes makes both the declarations and the table, so a size added here is declared
// and tested at once, in both its variants.
#define UPDATES(X) X(4, 4) X(4, 8) X(4, 16) X(4, 32) X(8, 8) X(8, 16) X(16, 16) X(16, 32)
#define DECLARE_UPDATE(rows, steps) \
    DECLARE(zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_a) DECLARE(zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_u)
UPDATES(DECLARE_UPDATE)

struct { int rows, steps; void (*run)(const void*, ...); } const updates[] = {
#define UPDATE(rows, steps)                                       \
    {rows, steps, zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_a}, \
    {rows, steps, zqr_blas_r7v_dgemm_nn_##rows##x##steps##_m1_1_u},
    UPDATES(UPDATE)
};

// Even and odd steps add up by themselves, from 0 on, before their sums are joined.
TEST(TrsmPanel, UpdatesInTheOrderOfThePanel)
{
    for (const auto& u : updates) {
        // ldc is three times the rows updated, so two thirds of each column of C must come back
        // unchanged.
        const int n = 3, lda = u.steps + 1, ldx = 2 * u.steps, ldc = 3 * u.rows;
        const auto a = numbers(lda * u.rows), x = numbers(ldx * n), c = numbers(ldc * n);
        // Sixteen rows of 32 steps, the largest update in the list, fill the 512 numbers exactly;
        // a larger one needs a larger panel.
        alignas(16) double panel[512];
        // The source is the transpose: row i of the panel comes from column i of a, which is why
        // the sum below reads a[k + i * lda].
        zqr_blas_r7v_dgtrat_dtrsm(a.data(), &lda, &u.rows, &u.steps, panel);
        auto got = c;
        u.run(&n, panel, &lda, x.data(), &ldx, got.data(), &ldc);
        for (int j = 0; j < n; j++)
            for (int i = 0; i < ldc; i++) {
                double sum[2] = {};
                // For rows beyond the update the loop does not start, the sums stay 0 and the old
                // value of C is expected. For four steps the result is c - ((t0 + t2) + (t1 +
                // t3)).
                for (int k = 0; k < u.steps && i < u.rows; k++) sum[k % 2] += a[k + i * lda] * x[k + j * ldx];
                EXPECT_EQ(got[i + j * ldc], c[i + j * ldc] - (sum[1] + sum[0])) << u.rows << 'x' << u.steps;
            }
    }
}

TEST(TrsmPanel, HoldsPairsOfColumnsByRows)
{
    const int rows = 8, columns = 4, lda = 9;
    const auto a = numbers(lda * columns);
    std::vector<double> transposed(lda * rows), panel(rows * columns), same(rows * columns);
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < columns; j++) transposed[j + i * lda] = a[i + j * lda];
    zqr_blas_r7v_dgtran_dtrsm(a.data(), &lda, &rows, &columns, panel.data());
    zqr_blas_r7v_dgtrat_dtrsm(transposed.data(), &lda, &rows, &columns, same.data());
    EXPECT_EQ(panel, same);
    // Rows go in groups of four, and in a group each pair of columns takes 8 places, two
    // neighbours from each row. Row 5, column 3 lies at 16 + 8 + 2 + 1 = 27.
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < columns; j++)
            EXPECT_EQ(panel[i / 4 * 4 * columns + j / 2 * 8 + i % 4 * 2 + j % 2], a[i + j * lda]);
}

// The entries for one triangle and transposition. Those in any share one argument list, while four
// takes no order because it solves for exactly four unknowns.
struct Solvers {
    const char *uplo, *trans;
    void (*four)(const void*, ...);
    std::vector<void (*)(const void*, ...)> any;
};
// The order of the last four matters: a test below picks the by_4_a entry as any[2].
#define SOLVERS(name, uplo, trans)                                                                                    \
    {uplo, trans, zqr_blas_r7v_dtrsm_##name##_4, {zqr_blas_r7v_dtrsm_##name##_r, zqr_blas_r7v_dtrsm_##name##_rec,      \
     zqr_blas_r7v_dtrsm_##name##_by_4_a, zqr_blas_r7v_dtrsm_##name##_by_4_u}}
const Solvers solvers[] = {SOLVERS(lln, "L", "N"), SOLVERS(llt, "L", "T"), SOLVERS(lun, "U", "N"),
                           SOLVERS(lut, "U", "T")};

TEST(TrsmPanel, EveryEntrySolves)
{
    const int n = 3, ldb = 101;
    for (const Solvers& s : solvers)
        for (int m : {4, 8, 28, 56, 100})
            for (const char* diag : {"N", "U"}) {
                auto a = numbers(m * m);
                // Places divisible by m + 1 are the diagonal. With a unit diagonal they hold NaN,
                // which would spoil the result if read; otherwise they lie around 2, and the small
                // entries beside them keep the solutions tame.
                for (int i = 0; i < m * m; i++) a[i] = i % (m + 1) ? a[i] / m : *diag == 'U' ? NAN : 2 + a[i] / 4;
                const auto b = numbers(ldb * n);
                auto want = b;
                const double alpha = 1;
                zqr_blas_r7v_xdtrsm("L", s.uplo, s.trans, diag, &m, &n, &alpha, a.data(), &m, want.data(), &ldb);
                for (const auto solve : s.any) {
                    auto got = b;
                    solve(diag, &m, &n, a.data(), &m, got.data(), &ldb);
                    // This runs over the rows below the triangle too, so writes there are noticed.
                    // The entries may differ slightly from the driver, but the one for four
                    // unknowns must agree exactly.
                    for (int i = 0; i < ldb * n; i++) ASSERT_NEAR(got[i], want[i], 1e-14) << s.uplo << s.trans << m;
                }
                auto got = b;
                if (m != 4) continue;
                s.four(diag, &n, a.data(), &m, got.data(), &ldb);
                EXPECT_EQ(got, want);
            }
}

TEST(TrsmPanel, FoursLeaveOtherRowsAlone)
{
    const int n = 2, none = 0, ldb = 8;
    const auto a = numbers(64), b = numbers(ldb * n);
    for (const Solvers& s : solvers) {
        auto got = b;
        // The orders here are zero or no multiple of four, and this entry must then write nothing
        // at all.
        for (int m : {0, 3, 5, 7}) s.any[2]("N", &m, &n, a.data(), &ldb, got.data(), &ldb);
        // With no columns, every entry has to return without touching B, even for an order of 8
        // that it does serve.
        for (const auto solve : s.any) solve("N", &ldb, &none, a.data(), &ldb, got.data(), &ldb);
        s.four("N", &none, a.data(), &ldb, got.data(), &ldb);
        EXPECT_EQ(got, b);
    }
    auto got = b;
    updates[0].run(&none, a.data(), &one, a.data(), &ldb, got.data(), &ldb);
    EXPECT_EQ(got, b);
}
} // namespace
