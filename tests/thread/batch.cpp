/*
 * Checks batched matrix products and triangular solves against results worked out by hand. The
 * pointer arrays run on across groups, so the first entry belongs to group one and the next two to
 * group two.
 */
#include <gtest/gtest.h>
#include <vector>
#include <zqr/blas.h>

namespace {

// Two groups with options, sizes and factors of their own; the second has two members.
TEST(Batch, TakesAnEntryPerGroupAndPerMatrix)
{
    const int groups = 2, sizes[] = {1, 2}, m[] = {1, 2}, n[] = {2, 1}, k[] = {1, 2}, ld[] = {2, 2};
    double triangle[] = {2, 1, 0, 4};
    const double two[] = {1, 2}, beta[] = {0, 1};
    double* a[] = {triangle, triangle, triangle};

    std::vector<double> x{3, 9, 5, 9}, y{1, 2}, z{4, 8};
    double* b[] = {x.data(), y.data(), z.data()};
    std::vector<double> p(4, 7), q(2, 10), r(2, 20);
    double* c[] = {p.data(), q.data(), r.data()};
    zqr_blas_dgemm_batch("NT", "TN", m, n, k, two, a, ld, b, ld, beta, c, ld, &groups, sizes);
    EXPECT_EQ(p, (std::vector<double>{6, 7, 18, 7}));
    EXPECT_EQ(q, (std::vector<double>{10 + 2 * (2 + 2), 10 + 2 * 8}));
    EXPECT_EQ(r, (std::vector<double>{20 + 2 * (8 + 8), 20 + 2 * 32}));

    double* s[] = {x.data(), y.data(), z.data()};
    const int order[] = {1, 2};
    // All members share one triangle, but group two takes its diagonal as ones: {1, 2} doubled is
    // {2, 4}, which gives 2 and 4 - 1 * 2.
    zqr_blas_dtrsm_batch("LL", "LL", "NN", "NU", order, n, two, a, ld, s, ld, &groups, sizes);
    EXPECT_EQ(x, (std::vector<double>{1.5, 9, 2.5, 9}));
    EXPECT_EQ(y, (std::vector<double>{2, 2}));
    EXPECT_EQ(z, (std::vector<double>{8, 8}));
}
} // namespace
