// What is refused, in which order, and how it is reported.
#include "tests/memory.h"
#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <string>
#include <zqr/xblas.h>

// The handler below appends to this and EXPECT_REPORT clears it before a call, so a second report
// from the same call would show as a longer text, and an empty text means that nothing was
// reported.
static std::string reports;

// As a program writes it, without a word on visibility.
void zqr_xblas_r7v_BLAS_error(const char* routine, int position, int value, const char* form)
{
    // The form follows the value without a space, which is why the text expected for refused
    // memory reads "0 0malloc failed.".
    reports += std::string(routine) + ' ' + std::to_string(position) + ' ' + std::to_string(value) + (form ? form : "");
}

namespace {

// One array for all that a refused call must leave alone; an accepted one that does nothing leaves it too.
double a[64], x[64], y[64];
// Only y is watched. It takes the place of the output, or of the vector that a triangular routine
// overwrites, so a call that goes on after its report changes a 7 and fails here when the test
// ends.
struct Untouched : testing::Test {
    Untouched() { std::fill(y, y + 64, 7); }
    ~Untouched() { for (double v : y) EXPECT_EQ(v, 7); }
};

// The call is variadic because its own commas would split it. The prefix is pasted to the first
// token, the routine's name, so the tests can write names without it.
#define EXPECT_REPORT(expected, ...)                  \
    do {                                              \
        reports.clear();                              \
        zqr_xblas_r7v_##__VA_ARGS__;                  \
        EXPECT_EQ(reports, expected) << #__VA_ARGS__; \
    } while (0)

// Two bandwidths of huge and the diagonal add up to 2^31 + 1, more than an int holds.
constexpr int columns = blas_colmajor, rows = blas_rowmajor, huge = 1 << 30;
// The imaginary part of z0 is -0.0, so a zero factor has to be recognised by value and not by its
// bits.
const double z0[] = {0, -0.0}, z1[] = {1, 0}, z2[] = {2, 0};

TEST_F(Untouched, Vectors)
{
    // A report gives the negated position of the argument and then its value. Here n and both
    // increments are wrong, and the first of them alone is reported.
    EXPECT_REPORT("BLAS_ddot_x -2 -1", BLAS_ddot_x(191, -1, 2, x, 0, 2, x, 0, y, 211));
    // An n of 0 does not end the call before the increments are checked.
    EXPECT_REPORT("BLAS_ddot_x -5 0", BLAS_ddot_x(191, 0, 2, x, 0, 2, x, 0, y, 211));
    EXPECT_REPORT("BLAS_zdot_c_z -8 0", BLAS_zdot_c_z(191, 0, z2, x, 1, z2, x, 0, y));
    // The arguments are as wrong as in the first call, but the precision 215 makes the routine
    // return without a word.
    EXPECT_REPORT("", BLAS_ddot_x(191, -1, 2, x, 0, 2, x, 0, y, 215));
    EXPECT_REPORT("BLAS_dsum_x -1 -1", BLAS_dsum_x(-1, x, 0, y, 211));
    EXPECT_REPORT("BLAS_dsum_x -3 0", BLAS_dsum_x(0, x, 0, y, 214));
    EXPECT_REPORT("", BLAS_dsum_x(-1, x, 0, y, 210));
    // A negative n is not reported in this family, yet the increments still are. With good
    // increments, as two calls below, the same n passes silently.
    EXPECT_REPORT("BLAS_daxpby_x -4 0", BLAS_daxpby_x(-3, 2, x, 0, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_daxpby_s -7 0", BLAS_daxpby_s(1, 2, (float*)x, 1, 2, y, 0));
    EXPECT_REPORT("", BLAS_daxpby_x(-3, 2, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dwaxpby_x -9 0", BLAS_dwaxpby_x(0, 2, x, 1, 2, x, 1, y, 0, 212));
    EXPECT_REPORT("", BLAS_dwaxpby_x(-2, 2, x, 1, 2, x, 1, y, 1, 212));
}

TEST_F(Untouched, GeneralMatrices)
{
    EXPECT_REPORT("BLAS_dgemv_x -3 -1", BLAS_dgemv_x(columns, 111, -1, 0, 2, a, 1, x, 1, 2, y, 1, 214));
    EXPECT_REPORT("BLAS_dgemv_x -4 0", BLAS_dgemv_x(columns, 111, 0, 0, 2, a, 1, x, 0, 2, y, 1, 211));
    // The increments come before the leading dimension: lda = 2 is too short for 3 rows by
    // columns, but it is reported only once both increments are right, as in the call with 112
    // below.
    EXPECT_REPORT("BLAS_dgemv_x -9 0", BLAS_dgemv_x(columns, 111, 3, 2, 2, a, 2, x, 0, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_dgemv_x -12 0", BLAS_dgemv_x(columns, 111, 3, 2, 2, a, 2, x, 1, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_dgemv_x -7 2", BLAS_dgemv_x(columns, 112, 3, 2, 2, a, 2, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_zgemv_d_d -7 4", BLAS_zgemv_d_d(rows, 111, 3, 5, z2, a, 4, x, 1, z2, y, 1));
    // An order of 0 is not reported by this family, and the checks after it still run.
    EXPECT_REPORT("BLAS_dgemv_x -7 -9", BLAS_dgemv_x(0, 111, 3, 2, 2, a, -9, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("", BLAS_dgemv_x(columns, 111, -1, 0, 2, a, 1, x, 1, 2, y, 1, 215));
    EXPECT_REPORT("", BLAS_dgemv_x(columns, 111, 3, 2, 2, a, 3, x, 1, 2, y, 1, 215));
    // An m of 0 is accepted, even with an lda of 0, while an n of 0 was refused above.
    EXPECT_REPORT("", BLAS_dgemv_x(columns, 111, 0, 3, 2, a, 0, x, 1, 2, y, 1, 211));
    // The second x moves the later positions up by one: incx is 10 and incy 13, against 9 and 12
    // for one vector.
    EXPECT_REPORT("BLAS_dgemv2_x -10 0", BLAS_dgemv2_x(columns, 111, 3, 2, 2, a, 2, x, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dgemv2_x -13 0", BLAS_dgemv2_x(columns, 111, 3, 2, 2, a, 2, x, x, 1, 2, y, 0, 211));

    // Unlike gemv, the band routines do check order and trans, and before the sizes.
    EXPECT_REPORT("BLAS_dgbmv_x -1 0", BLAS_dgbmv_x(0, 0, -1, 2, 0, 0, 2, a, 1, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dgbmv_x -2 114", BLAS_dgbmv_x(columns, 114, -1, 2, 0, 0, 2, a, 1, x, 1, 2, y, 1, 211));
    // A bandwidth must be less than its dimension, so m = 0 shows up as a wrong kl, and n = 0 in
    // the next call as a wrong ku.
    EXPECT_REPORT("BLAS_dgbmv_x -5 0", BLAS_dgbmv_x(columns, 111, 0, 0, 0, 0, 2, a, 1, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dgbmv_x -6 0", BLAS_dgbmv_x(columns, 111, 3, 0, 2, 0, 2, a, 1, x, 1, 2, y, 1, 211));
    // Two lower diagonals, one upper and the main one need an lda of 4.
    EXPECT_REPORT("BLAS_dgbmv_x -9 3", BLAS_dgbmv_x(columns, 111, 3, 3, 2, 1, 2, a, 3, x, 1, 2, y, 1, 211));
    // The least lda overflows an int here. It must still come out as more than 3 and not wrap to a
    // negative number that any lda would satisfy.
    EXPECT_REPORT("BLAS_dgbmv_x -9 3",
                  BLAS_dgbmv_x(columns, 111, huge + 1, huge + 1, huge, huge, 2, a, 3, x, 1, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dgbmv_x -11 0", BLAS_dgbmv_x(columns, 111, 3, 3, 0, 0, 2, a, 3, x, 0, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_dgbmv2_x -12 0", BLAS_dgbmv2_x(columns, 111, 3, 3, 0, 0, 2, a, 3, x, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dgbmv2_x -15 0", BLAS_dgbmv2_x(columns, 111, 3, 3, 0, 0, 2, a, 3, x, x, 1, 2, y, 0, 211));
    // With alpha zero, even as -0.0, and beta one there is nothing to do, so y keeps its 7s.
    EXPECT_REPORT("", BLAS_dgbmv_x(columns, 111, 3, 3, 0, 0, -0.0, a, 3, x, 1, 1, y, 1, 211));

    // Here the precision comes first, ahead of a wrong order and even of an m of 0. The name is
    // reported without its _x.
    EXPECT_REPORT("BLAS_dge_sum_mv -14 215", BLAS_dge_sum_mv_x(7, 0, 2, 2, a, 3, x, 1, 2, a, 3, y, 1, 215));
    EXPECT_REPORT("BLAS_dge_sum_mv -14 215", BLAS_dge_sum_mv_x(columns, 3, 2, 2, a, 3, x, 1, 2, a, 3, y, 1, 215));
    // Once the precision is known to be good, m = 0 ends the call before the order or n is looked
    // at.
    EXPECT_REPORT("", BLAS_dge_sum_mv_x(7, 0, -5, 2, a, 0, x, 1, 2, a, 0, y, 1, 211));
    EXPECT_REPORT("BLAS_dge_sum_mv_s_d -1 7",
                  BLAS_dge_sum_mv_s_d_x(7, -1, 2, 2, (float*)a, 3, x, 1, 2, (float*)a, 3, y, 1, 211));
    EXPECT_REPORT("BLAS_dge_sum_mv -2 -1", BLAS_dge_sum_mv_x(columns, -1, -1, 2, a, 3, x, 1, 2, a, 3, y, 1, 211));
    // Both leading dimensions are too short and lda is named. The next two calls show that ldb
    // follows, then incx, then incy.
    EXPECT_REPORT("BLAS_dge_sum_mv -6 2", BLAS_dge_sum_mv_x(columns, 3, 2, 2, a, 2, x, 1, 2, a, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dge_sum_mv -11 1", BLAS_dge_sum_mv_x(rows, 3, 2, 2, a, 2, x, 0, 2, a, 1, y, 1, 211));
    EXPECT_REPORT("BLAS_dge_sum_mv -8 0", BLAS_dge_sum_mv_x(rows, 3, 2, 2, a, 2, x, 0, 2, a, 2, y, 0, 211));

    EXPECT_REPORT("BLAS_dgemm_x -4 -1", BLAS_dgemm_x(columns, 111, 111, -1, -1, 1, 2, a, 9, x, 9, 2, y, 9, 211));
    // Both lda and ldc are too short for 3 rows by columns, and ldc, the last of the three, is
    // reported first.
    EXPECT_REPORT("BLAS_dgemm_x -14 2", BLAS_dgemm_x(columns, 111, 111, 3, 1, 1, 2, a, 2, x, 9, 2, y, 2, 211));
    EXPECT_REPORT("BLAS_dgemm_x -9 2", BLAS_dgemm_x(columns, 111, 111, 3, 1, 1, 2, a, 2, x, 9, 2, y, 3, 211));
    EXPECT_REPORT("BLAS_dgemm_x -11 3", BLAS_dgemm_x(rows, 111, 111, 3, 4, 1, 2, a, 1, x, 3, 2, y, 4, 211));
    // By columns b has k = 5 rows, so an ldb of 4 is refused although n is 0 and b has no columns.
    EXPECT_REPORT("BLAS_dgemm_x -11 4", BLAS_dgemm_x(columns, 111, 111, 2, 0, 5, 2, a, 2, x, 4, 2, y, 2, 211));
    // With k = 0 the result is not even scaled: y keeps its 7s although beta is 2.
    EXPECT_REPORT("", BLAS_dgemm_x(columns, 111, 111, 2, 2, 0, 2, a, 2, x, 4, 2, y, 2, 211));
    EXPECT_REPORT("", BLAS_dgemm_x(columns, 111, 111, -1, 2, 0, 2, a, 2, x, 4, 2, y, 2, 215));
}

TEST_F(Untouched, SymmetricMatrices)
{
    // A short lda is reported at the position and with the value of n. The two-vector form below
    // names the position of lda, 6, but still gives the value of n.
    EXPECT_REPORT("BLAS_dsymv_x -3 3", BLAS_dsymv_x(0, 0, 3, 2, a, 2, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dsymv_x -8 0", BLAS_dsymv_x(0, 0, 3, 2, a, 3, x, 0, 2, y, 0, 211));
    // Alpha 0 with beta 1 returns before the checks, so neither the short lda nor the zero
    // increment is reported.
    EXPECT_REPORT("", BLAS_dsymv_x(0, 0, 3, 0, a, 2, x, 0, 1, y, 1, 211));
    EXPECT_REPORT("", BLAS_dsymv_x(0, 0, 3, 2, a, 2, x, 0, 2, y, 1, 210));
    EXPECT_REPORT("BLAS_dsymv2_x -6 3", BLAS_dsymv2_x(0, 0, 3, 2, a, 2, x, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dsymv2_x -12 0", BLAS_dsymv2_x(0, 0, 3, 2, a, 3, x, x, 1, 2, y, 0, 211));
    // The Hermitian routine checks the precision before anything else, where dsymv_x above is
    // silent about 210 and hemv2 below about 215.
    EXPECT_REPORT("BLAS_zhemv -12 215", BLAS_zhemv_x(0, 0, 0, z2, a, 2, x, 0, z2, y, 1, 215));
    EXPECT_REPORT("BLAS_zhemv -12 215", BLAS_zhemv_x(columns, 121, 3, z2, a, 3, x, 1, z2, y, 1, 215));
    EXPECT_REPORT("BLAS_zhemv_z_d -2 3", BLAS_zhemv_z_d_x(columns, 3, 3, z2, a, 2, x, 0, z2, y, 1, 211));
    EXPECT_REPORT("BLAS_zhemv -3 3", BLAS_zhemv_x(columns, 121, 3, z2, a, 2, x, 0, z2, y, 1, 211));
    EXPECT_REPORT("", BLAS_zhemv_x(0, 0, 3, z0, a, 2, x, 0, z1, y, 1, 211));
    EXPECT_REPORT("BLAS_zhemv2_x -6 3", BLAS_zhemv2_x(0, 0, 3, z2, a, 2, x, x, 0, z2, y, 1, 211));
    EXPECT_REPORT("", BLAS_zhemv2_x(0, 0, 3, z2, a, 2, x, x, 0, z2, y, 1, 215));

    EXPECT_REPORT("BLAS_dspmv_x -1 103", BLAS_dspmv_x(103, 0, 3, 2, a, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dspmv_x -2 120", BLAS_dspmv_x(rows, 120, 3, 2, a, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_zhpmv_x -7 0", BLAS_zhpmv_x(rows, 121, 3, z2, a, x, 0, z2, y, 0, 211));
    EXPECT_REPORT("BLAS_zhpmv_z_c_x -10 0", BLAS_zhpmv_z_c_x(rows, 121, 3, z2, a, x, 1, z2, y, 0, 211));
    // A negative n returns before the order is checked, so 103, refused above, passes here.
    EXPECT_REPORT("", BLAS_dspmv_x(103, 0, -3, 2, a, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("", BLAS_dspmv_x(103, 0, 3, 2, a, x, 0, 2, y, 1, 215));

    EXPECT_REPORT("BLAS_dsbmv_x -13 215", BLAS_dsbmv_x(0, 0, 0, 1, 2, a, 1, x, 0, 2, y, 1, 215));
    // k must be less than n, and lda must then be at least k + 1: with k = 2, an lda of 2 is
    // refused in the next call.
    EXPECT_REPORT("BLAS_dsbmv_x -4 4", BLAS_dsbmv_x(rows, 121, 3, 4, 2, a, 1, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dsbmv_x -7 2", BLAS_dsbmv_x(rows, 121, 3, 2, 2, a, 2, x, 0, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dsbmv_x -9 0", BLAS_dsbmv_x(rows, 121, 3, 2, 2, a, 3, x, 0, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_zhbmv -12 0", BLAS_zhbmv_x(rows, 121, 3, 2, z2, a, 3, x, 1, z2, y, 0, 211));
    EXPECT_REPORT("BLAS_zhbmv_z_c -13 210", BLAS_zhbmv_z_c_x(rows, 121, 0, 2, z2, a, 3, x, 1, z2, y, 0, 210));

    // These say nothing, whatever is wrong.
    const int good[] = {columns, 141, 121, 3, 2, 3, 3, 3, 211}, bad[] = {0, 0, 0, 0, 0, 2, 2, 2, 215};
    // One argument is wrong at a time, so an earlier check cannot hide a later one. By columns, 3
    // rows need leading dimensions of 3, which makes 2 the bad value for all three.
    for (int wrong = 0; wrong < 9; wrong++) {
        int p[9];
        for (int i = 0; i < 9; i++) p[i] = i == wrong ? bad[i] : good[i];
        EXPECT_REPORT("", BLAS_dsymm_x(p[0], p[1], p[2], p[3], p[4], 2, a, p[5], x, p[6], 2, y, p[7], p[8]));
    }
}

TEST_F(Untouched, Triangles)
{
    // A short leading dimension is reported as 0 0 in this family, and so is an unknown trans. The
    // latter is found even when n is 0.
    EXPECT_REPORT("BLAS_dtrmv_x 0 0", BLAS_dtrmv_x(columns, 121, 111, 131, 3, 2, a, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dtrmv_x 0 0", BLAS_dtrmv_x(columns, 121, 114, 131, 0, 2, a, 3, y, 1, 211));
    // The number does not follow the position here: n is the fifth argument and is reported as -4.
    EXPECT_REPORT("BLAS_dtrmv_x -4 0", BLAS_dtrmv_x(columns, 121, 111, 131, 0, 2, a, 0, y, 1, 211));
    EXPECT_REPORT("", BLAS_dtrmv_x(columns, 121, 111, 131, 0, 2, a, 0, y, 1, 215));
    EXPECT_REPORT("BLAS_dtpmv_x -1 0", BLAS_dtpmv_x(0, 0, 111, 131, 3, 2, a, y, 0, 211));
    // The packed product takes a trans and a diag of 0 without a report, so the first complaint is
    // about the increment.
    EXPECT_REPORT("BLAS_dtpmv_x -9 0", BLAS_dtpmv_x(rows, 121, 0, 0, 3, 2, a, y, 0, 211));
    EXPECT_REPORT("", BLAS_dtpmv_x(0, 0, 111, 131, 0, 2, a, y, 0, 211));

    EXPECT_REPORT("BLAS_dtrsv 0 0", BLAS_dtrsv_x(columns, 121, 111, 131, 0, 2, a, -1, y, 1, 211));
    EXPECT_REPORT("BLAS_dtrsv_s 0 0", BLAS_dtrsv_s_x(columns, 121, 111, 130, 3, 2, (float*)a, 3, y, 1, 211));
    // With n = 0 an ldt of 0 is enough, while the -1 two calls above is refused.
    EXPECT_REPORT("", BLAS_dtrsv_x(columns, 121, 111, 131, 0, 2, a, 0, y, 1, 211));
    EXPECT_REPORT("", BLAS_dtrsv_x(columns, 121, 111, 131, 3, 1, a, 3, y, 1, 215));

    EXPECT_REPORT("BLAS_dtbsv_x -3 190", BLAS_dtbsv_x(columns, 121, 190, 0, 3, 1, 2, a, 2, y, 1, 211));
    // 191 is accepted as trans and 190 is not, so the check moves on to diag.
    EXPECT_REPORT("BLAS_dtbsv_x -4 0", BLAS_dtbsv_x(columns, 121, 191, 0, 3, 1, 2, a, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dtbsv_x -5 -1", BLAS_dtbsv_x(columns, 121, 191, 131, -1, 1, 2, a, 2, y, 1, 211));
    // k = 0 is not less than n = 0 and is refused. A k of -1 passes with the same n two calls
    // below.
    EXPECT_REPORT("BLAS_dtbsv_x -6 0", BLAS_dtbsv_x(columns, 121, 111, 131, 0, 0, 2, a, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dtbsv_x -6 -2", BLAS_dtbsv_x(columns, 121, 111, 131, 3, -2, 2, a, 2, y, 1, 214));
    EXPECT_REPORT("", BLAS_dtbsv_x(columns, 121, 111, 131, 0, -1, 2, a, 2, y, 1, 211));
    EXPECT_REPORT("BLAS_dtbsv_x -9 1", BLAS_dtbsv_x(columns, 121, 111, 131, 3, 1, 2, a, 1, y, 1, 211));
    EXPECT_REPORT("BLAS_dtbsv_x -11 0", BLAS_dtbsv_x(columns, 121, 111, 131, 3, 1, 2, a, 2, y, 0, 211));
    EXPECT_REPORT("BLAS_dtbsv_x -12 215", BLAS_dtbsv_x(columns, 121, 111, 131, 3, 1, 2, a, 2, y, 1, 215));
    // With k = 0, a unit diagonal and alpha 1, x would not change, so the call returns before it
    // looks at the precision.
    EXPECT_REPORT("", BLAS_dtbsv_x(columns, 121, 111, 132, 3, 0, 1, a, 2, y, 1, 215));
}

TEST_F(Untouched, RefusedMemoryIsReportedOnceAndTheRestReturned)
{
    const char* refused = "blas_malloc 0 0malloc failed.\n";
    // The number put in memory::left is how many requests succeed before one is refused. With 1,
    // the first block is granted and has to be given back when the second is refused, which the
    // count at the end confirms.
    for (int request = 0; request < 2; request++) {
        memory::left = request;
        EXPECT_REPORT(refused, BLAS_dtrsv_x(columns, 121, 111, 131, 3, 2, a, 3, y, 1, 214));
        memory::left = request;
        EXPECT_REPORT(refused, BLAS_ztbsv_x(columns, 121, 111, 131, 3, 2, z2, a, 3, y, 1, 214));
    }
    memory::left = 0;
    EXPECT_REPORT(refused, BLAS_strsv_x(columns, 121, 111, 131, 3, 2, (float*)a, 3, (float*)y, 1, 212));
    memory::left = INT_MAX;
    // More than a request can ask for: it would have wrapped to a short block.
    EXPECT_REPORT(refused, BLAS_ztrsv_x(columns, 121, 111, 131, 1 << 28, z2, a, 1 << 28, y, 1, 214));
    EXPECT_EQ(zqr_xblas_r7v_blas_malloc(-1), nullptr);
    EXPECT_EQ(memory::held, 0);
}

TEST(Xblas, ZeroAlphaClearsWithoutReading)
{
    double nan[9], v[3];
    // NaN in the matrix or the old vector would survive any arithmetic, so zeros prove that
    // neither was used. The precision 999 shows that a zero alpha is dealt with before the
    // precision is.
    for (const int prec : {211, 214, 999}) {
        std::fill(nan, nan + 9, NAN), std::fill(v, v + 3, NAN);
        EXPECT_REPORT("", BLAS_dtrsv_x(columns, 121, 111, 131, 3, -0.0, nan, 3, v, 1, prec));
        EXPECT_TRUE(v[0] == 0 && v[1] == 0 && v[2] == 0);
        std::fill(v, v + 3, NAN);
        EXPECT_REPORT("", BLAS_dtbsv_x(columns, 121, 111, 131, 3, 1, 0, nan, 2, v, 1, prec));
        EXPECT_TRUE(v[0] == 0 && v[1] == 0 && v[2] == 0);
    }
}

TEST_F(Untouched, NothingIsReadForAnEmptyVector)
{
    // Complex factors are passed by address and are null as well, so the size must be looked at
    // before alpha and beta are read.
    EXPECT_REPORT("", BLAS_zaxpby_x(0, nullptr, nullptr, 1, nullptr, nullptr, 1, 214));
    EXPECT_REPORT("", BLAS_zsymv_x(columns, 121, 0, nullptr, nullptr, 1, nullptr, 1, nullptr, nullptr, 1, 214));
    EXPECT_REPORT("",
                  BLAS_zhemv2_x(columns, 121, 0, nullptr, nullptr, 1, nullptr, nullptr, 1, nullptr, nullptr, 1, 212));
    EXPECT_REPORT("", BLAS_zhpmv_x(columns, 121, 0, nullptr, nullptr, nullptr, 1, nullptr, nullptr, 1, 214));
    EXPECT_REPORT("", BLAS_zhbmv_x(columns, 121, 0, 0, nullptr, nullptr, 1, nullptr, 1, nullptr, nullptr, 1, 214));
    EXPECT_REPORT("",
                  BLAS_zgemm_x(columns, 111, 111, 0, 1, 1, nullptr, nullptr, 1, nullptr, 1, nullptr, nullptr, 1, 214));
}

// Codes that are not checked stand for others.
TEST(Xblas, UnknownCodesStandForKnownOnes)
{
    using Result = std::array<double, 9>;
    // The matrix is not symmetric, so a wrong reading shows: its first row gives 1 + 20 + 300 =
    // 321, its first column 1 + 40 + 700 = 741.
    const double a[] = {1, 2, 3, 4, 5, 6, 7, 8, 9}, x[] = {1, 10, 100};
    const auto gemv = [&](int order, int trans) {
        Result r{};
        zqr_xblas_r7v_BLAS_dgemv_x(order, trans, 3, 3, 1, a, 3, x, 1, 0, r.data(), 1, 214);
        return r;
    };
    // Transposing by columns is the same as reading by rows, so the order 103 with 111 must act as
    // rows. An unknown trans acts as transposed.
    EXPECT_EQ(gemv(103, 111), gemv(columns, 112));
    EXPECT_EQ(gemv(rows, 0), gemv(rows, 112));

    const auto gemm = [&](int order, int transa, int transb) {
        Result r{};
        zqr_xblas_r7v_BLAS_dgemm_x(order, transa, transb, 3, 3, 3, 1, a, 3, a, 3, 0, r.data(), 3, 211);
        return r;
    };
    EXPECT_EQ(gemm(0, 111, 0), gemm(rows, 111, 112));
    EXPECT_EQ(gemm(columns, 0, 111), gemm(columns, 112, 111));

    const auto symv = [&](int order, int uplo) {
        Result r{};
        zqr_xblas_r7v_BLAS_dsymv_x(order, uplo, 3, 1, a, 3, x, 1, 0, r.data(), 1, 211);
        return r;
    };
    // With an unknown order uplo does not matter: the lower triangle by columns is read, which is
    // the same memory as the upper one by rows.
    for (const int uplo : {121, 122, 0}) EXPECT_EQ(symv(0, uplo), symv(columns, 122));
    EXPECT_EQ(symv(rows, 0), symv(rows, 121));

    const auto tpmv = [&](int trans, int diag) {
        // The product overwrites its vector, so the result starts out as x.
        Result r = {1, 10, 100};
        zqr_xblas_r7v_BLAS_dtpmv_x(columns, 121, trans, diag, 3, 1, a, r.data(), 1, 211);
        return r;
    };
    EXPECT_EQ(tpmv(0, 0), tpmv(112, 131));

    // Here the elements are those of the lower triangle, and the conjugated ones those of an upper one.
    const double h[] = {1, 0, 2, 3, 0, 0, 4, 0};
    const auto hemv2 = [&](int uplo) {
        Result r{};
        zqr_xblas_r7v_BLAS_zhemv2_z_d_x(columns, uplo, 2, z1, h, 2, x, a, 1, z0, r.data(), 1, 212);
        return r;
    };
    const Result lower = hemv2(122), other = hemv2(0);
    // Vectors and factors are real, so conjugating the matrix conjugates the result, and the odd
    // places, the imaginary parts, change sign. The first element is 2 + 12 * (2 - 3i) = 26 - 36i
    // in one case and 26 + 36i in the other.
    for (int i = 0; i < 4; i++) EXPECT_EQ(other[i], i % 2 ? -lower[i] : lower[i]);
    // If this were 0, the change of sign above would prove nothing.
    EXPECT_NE(lower[1], 0);
}

TEST(Xblas, ArithmeticIsDescribed)
{
    const int expected[][4] = {{151, 2, 2, 2}, {152, 24, 53, 105}, {153, 1, 1, 0}, {154, 1, 1, 0},
                               {155, -126, -1022, -1022}, {156, 127, 1023, 1023}, {157, 0, 0, 0}, {150, 0, 0, 0}};
    for (const auto& [code, single, other, extra] : expected) {
        // The second column of the table belongs to 211, the third to both 212 and 213, the last
        // to 214. Code 152 gives 24, 53, 53 and 105, and the precisions at either end give 0.
        const int precs[] = {210, 211, 212, 213, 214, 215}, values[] = {0, single, other, other, extra, 0};
        for (int i = 0; i < 6; i++)
            EXPECT_EQ(zqr_xblas_r7v_blas_fpinfo_x(&code, &precs[i]), values[i]) << code << ' ' << precs[i];
    }
}

} // namespace
