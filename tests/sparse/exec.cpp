/*
 * Runs the matrix-vector kernels through their raw symbols and compares the results exactly with
 * products of small dense matrices. The sliced kernels get slices laid out by hand in several
 * heights, the row kernels get a compressed matrix, and one test goes through a handle that is
 * optimized, changed and optimized again. Expected values are alpha times the dense product plus,
 * unless its factor is zero, a multiple of the old y. Two further tests pin the order of the
 * additions, with inputs whose rounding gives another grouping away.
 */
#include "../memory.h"
#include "handles.h"
#include <algorithm>
#include <cmath>

using namespace zqr;

namespace zqr {
// The asm labels bind each overload to a library symbol with l in its name, so argument types
// choose the kernel and the typed tests need no names per type. Nothing checks these parameter
// lists against the kernels, so they must match by hand. Mind the scalars: the slice kernels take
// alpha and then the factor of y, while multiply_rows and its kin take the factor of y first.
#define OVERLOADS(l, T)                                                                                                \
    void multiply_4(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T,            \
                    T) asm("zqr_sparse_" #l "_xESB_SpMV_4_i4_r7v");                                                    \
    void multiply_8(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T,            \
                    T) asm("zqr_sparse_" #l "_xESB_SpMV_8_i4_r7v");                                                    \
    void multiply(int, int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T,         \
                  T) asm("zqr_sparse_" #l "_xESB_SpMV_i4_r7v");                                                        \
    void multiply_dot_4(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, Real<T>*, int, \
                        T, T) asm("zqr_sparse_" #l "_ESB_SpDOTMV_4_i4_r7v");                                           \
    void multiply_dot_8(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, Real<T>*, int, \
                        T, T) asm("zqr_sparse_" #l "_ESB_SpDOTMV_8_i4_r7v");                                           \
    void multiply_dot(int, int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, Real<T>*,   \
                      int, T, T) asm("zqr_sparse_" #l "_ESB_SpDOTMV_i4_r7v");                                          \
    void multiply_rows(int, int, int, T, T, T*, const T*, const T*, const int*,                                        \
                       const int*) asm("zqr_sparse_" #l "_csr_ng_n_mv_ker_i4_r7v");                                    \
    void multiply_pattern(int, int, int, T, T, T*, const T*, const int*,                                               \
                          const int*) asm("zqr_sparse_" #l "_csr_ng_n_mv_ker_b_i4_r7v");                               \
    void multiply_rows_dot(int, int, int, T, T, T*, Real<T>*, const T*, const T*, const int*,                          \
                           const int*) asm("zqr_sparse_" #l "_csr_ng_n_dotmv_ker_i4_r7v");                             \
    void dot(int, const T*, const T*, Real<T>*) asm("zqr_sparse_" #l "_dot_ker_i4_r7v");                               \
    int mv(int, T, sparse_handle*, int, int, int, const T*, T, T*) asm("zqr_sparse_" #l "_mv");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

template <class T> class Slices : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Slices, Types);

// Runs the two halves of the slices in separate calls. A kernel that wrote rows outside its slices
// would scale or add to them twice, and the check of all rows at the end would show it.
TYPED_TEST(Slices, OfAnyHeight)
{
    using T = TypeParam;
    srand(8);
    const T alpha = T(2), beta = T(3);
    for (int height : {1, 2, 3, 4, 5, 8, 13, 32})
        for (int rows : {1, 4, 12, 33}) {
            SCOPED_TRACE(testing::Message() << rows << " rows in slices of " << height);
            // Rounds up: 33 rows in slices of 32 make two slices, the second with one row present
            // and 31 missing.
            const int columns = 6, slices = (rows + height - 1) / height;
            const auto a = random_matrix<T>(rows, columns, 50), x = random_matrix<T>(columns, 1, 100);
            const auto product = a * x;
            // The offsets count from 1 but the columns from 0. The 1 passed after y is the base of
            // the offsets alone.
            std::vector<int> start{1}, index;
            std::vector<T> values;
            // A slice is stored column by column, height entries at a time. Odd slices leave out
            // column 0, so widths differ: at height 4, slice 0 has 24 entries and slice 1 has 20,
            // which gives the offsets 1, 25, 45.
            for (int s = 0; s < slices; s++) {
                // A column that no row has is a column of zeros; the rows that are missing must not be read.
                for (int j = s % 2; j < columns; j++)
                    for (int r = 0, i = s * height; r < height; r++, i++) {
                        index.push_back(i < rows ? j : -1);
                        values.push_back(i < rows ? a(i, j) : T(std::nan("")));
                    }
                start.push_back(index.size() + 1);
            }
            // With a zero factor y starts as NaN, which no multiplication removes, so the kernel
            // has to overwrite y without reading it. Negative zero must count as zero as well.
            for (T scale : {beta, T(-0.)})
                for (int fixed : {0, 1}) {
                    if (fixed && height != 4 && height != 8) continue;
                    std::vector<T> y(rows, scale == 0 ? T(std::nan("")) : T(5));
                    // A single slice splits into 0 to 0 and 0 to 1; the empty half is skipped.
                    for (auto [first, end] : {std::pair(0, slices / 2), {slices / 2, slices}}) {
                        if (first == end) continue;
                        const int *from = start.data(), *to = from + 1;
                        // Only the general kernel takes the height, as its first argument; for the
                        // fixed ones the pack is empty.
                        const auto run = [&](auto kernel, auto... height) {
                            kernel(height..., first, end, rows, slices, values.data(), index.data(), from, to,
                                   x.values.data(), y.data(), 1, alpha, scale);
                        };
                        using Fixed = void(int, int, int, int, const T*, const int*, const int*, const int*, const T*,
                                           T*, int, T, T);
                        // An overloaded name cannot be passed to a generic parameter. The lambda
                        // delays the choice until the argument types are known, and the casts
                        // below make it at once.
                        if (!fixed) run([](auto... all) { multiply(all...); }, height);
                        else run(height == 4 ? (Fixed*)multiply_4 : (Fixed*)multiply_8);
                    }
                    for (int i = 0; i < rows; i++) {
                        T expected = alpha * product(i, 0);
                        // Takes off the share of column 0 where the slice lacks it: at height 4
                        // that is rows 4 to 7, 12 to 15 and so on.
                        if (i / height % 2) expected = expected - alpha * (a(i, 0) * x(0, 0));
                        if (!(scale == 0)) expected += scale * T(5);
                        ASSERT_TRUE(y[i] == expected);
                    }
                }
        }
}

// The sliced form holds values of its own, so changing an entry has to drop it and the next
// optimize has to build it again. A stale one would show in the second round as a wrong product.
TYPED_TEST(Slices, FollowTheHandle)
{
    using T = TypeParam;
    Sample<T> a(SPARSE_CSR, 1, 27, 9, 1, 97, true);
    const auto x = random_matrix<T>(9, 1, 100);
    for (T value : {a.a(5, 3), T(77)}) {
        if (value == T(77)) {
            // The handle counts from 1, so its row 6 and column 4 are a.a(5, 3).
            ASSERT_EQ(set_value(a, 6, 4, value), SPARSE_SUCCESS);
            ASSERT_EQ(a->esb, nullptr);
            a.a(5, 3) = value;
        }
        zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 10);
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // Elements of 16 bytes, here Cx<double>, get no slices, and mv must give the same product
        // without them.
        ASSERT_EQ(a->esb != nullptr, sizeof(T) < 16);
        std::vector<T> y(27);
        ASSERT_EQ(mv(SPARSE_PLAIN, T(1), a, SPARSE_GENERAL, 0, 0, x.values.data(), T(0), y.data()), SPARSE_SUCCESS);
        ASSERT_EQ(y, (a.a * x).values);
    }
    a.handle.reset();
    EXPECT_EQ(memory::held, 0);
}

// Rows of one entry p[i], times ones: the dot product is the sum of p, in an order that tells.
template <class T> T sum_of(const std::vector<T>& p, int height, bool fixed)
{
    const std::vector<T> ones(p.size(), T(1));
    std::vector<int> columns(p.size()), start;
    // The size of p must be a multiple of height, or the last rows fall out: 16 entries in slices
    // of 8 give 0, 8, 16.
    for (size_t i = 0; i <= p.size(); i += height) start.push_back(i);
    std::vector<T> y(p.size());
    // Passed as a Real<T>*, so T has to be a real type.
    T result;
    const int slices = start.size() - 1, rows = p.size();
    if (!fixed)
        multiply_dot(height, 0, slices, rows, slices, p.data(), columns.data(), start.data(), start.data() + 1,
                     ones.data(), y.data(), &result, 0, T(1), T(0));
    else if (height == 4)
        multiply_dot_4(0, slices, rows, slices, p.data(), columns.data(), start.data(), start.data() + 1, ones.data(),
                       y.data(), &result, 0, T(1), T(0));
    else
        multiply_dot_8(0, slices, rows, slices, p.data(), columns.data(), start.data(), start.data() + 1, ones.data(),
                       y.data(), &result, 0, T(1), T(0));
    return result;
}

// Slices before the last are summed on their own and then added to the total. The last slice
// instead adds its first two or more even entries to the total one at a time, and the remaining
// pairs after that.
TEST(DotProduct, HasItsOrder)
{
    srand(9);
    for (int times = 0; times < 20; times++) {
        std::vector<double> p(8);
        std::vector<float> q(16);
        for (double& v : p) v = rand() / 3.;
        for (float& v : q) v = rand() / 3.f;
        const double first = (p[0] + p[2]) + (p[1] + p[3]);
        EXPECT_EQ(sum_of(p, 4, false), ((first + p[4]) + p[6]) + (p[5] + p[7]));
        std::vector<double> more = p;
        more.insert(more.end(), p.begin(), p.end());
        // The second half of more repeats p, so slice 2 has the sum first again and slice 3 is the
        // last one.
        const double second = first + ((p[4] + p[6]) + (p[5] + p[7])), third = second + first;
        EXPECT_EQ(sum_of(more, 4, true), ((third + p[4]) + p[6]) + (p[5] + p[7]));
        const float t = ((q[0] + q[4]) + (q[2] + q[6])) + ((q[1] + q[5]) + (q[3] + q[7]));
        EXPECT_EQ(sum_of(q, 8, false), (((t + q[8]) + q[12]) + (q[10] + q[14])) + ((q[9] + q[13]) + (q[11] + q[15])));
    }
}

TYPED_TEST(Slices, AndRowsAgree)
{
    using T = TypeParam;
    srand(10);
    const T alpha = T(2), beta = T(3);
    for (int share : {0, 20, 100}) {
        const int n = 13, first = 2, end = 11;
        const Csr<T> a(random_matrix<T>(n, n, share), 0);
        const auto x = random_matrix<T>(n, 1, 100), product = a.dense() * x;
        // The row kernels index start by the absolute row but expect values and columns to begin
        // at the first row's entries. If start[2] is 26, the entry at offset 30 is read from
        // element 4.
        const int before = a.start[first];
        // Starts at -1 so that a kernel adding to sum instead of setting it fails.
        Real<T> sum = -1, expected_sum = 0;
        std::vector<T> y(n, T(5)), with_dot = y, pattern(n, T(std::nan("")));
        multiply_rows(first, end, 0, beta, alpha, y.data(), x.values.data(), a.values.data() + before, a.start.data(),
                      a.index.data() + before);
        multiply_rows_dot(first, end, 0, beta, alpha, with_dot.data(), &sum, x.values.data(), a.values.data() + before,
                          a.start.data(), a.index.data() + before);
        multiply_pattern(first, end, 0, T(0), alpha, pattern.data(), x.values.data(), a.start.data(),
                         a.index.data() + before);
        for (int i = 0; i < n; i++) {
            if (i < first || i >= end) {
                // Rows outside the range stay untouched; NaN shows it by being unequal to itself.
                ASSERT_TRUE(y[i] == T(5) && !(pattern[i] == pattern[i]));
                continue;
            }
            ASSERT_TRUE(y[i] == alpha * product(i, 0) + beta * T(5) && with_dot[i] == y[i]);
            const T term = x(i, 0) * y[i];
            // A complex number begins with its real part, and that is all the dot kernels report.
            expected_sum += *(const Real<T>*)&term;
            T ones = T(0);
            for (int p = a.start[i]; p < a.start[i + 1]; p++) ones += x(a.index[p], 0);
            ASSERT_TRUE(pattern[i] == alpha * ones);
        }
        ASSERT_EQ(sum, expected_sum);
        dot(end - first, x.values.data() + first, y.data() + first, &sum);
        ASSERT_EQ(sum, expected_sum);
        // An empty range must still set sum, which holds the previous result until then.
        multiply_rows_dot(3, 3, 0, beta, alpha, y.data(), &sum, x.values.data(), a.values.data(), a.start.data(),
                          a.index.data());
        ASSERT_EQ(sum, 0);
    }
}

// Long rows are summed in groups of four, leftovers singly.
TEST(LongRows, HaveTheirOrder)
{
    srand(11);
    const int start[] = {0, 7}, start_s[] = {0, 9}, columns[] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
    const std::vector<double> ones(9, 1);
    const std::vector<float> ones_s(9, 1);
    for (int times = 0; times < 20; times++) {
        double p[7], y = 0;
        float q[9], y_s = 0;
        for (double& v : p) v = rand() / 3.;
        for (float& v : q) v = rand() / 3.f;
        multiply_rows(0, 1, 0, 0., 1., &y, ones.data(), p, start, columns);
        EXPECT_EQ(y, ((((p[0] + p[2]) + (p[1] + p[3])) + p[4]) + p[5]) + p[6]);
        // Floats add entries 4 to 7 onto 0 to 3 first and then join neighbours, 0 with 1 and 2
        // with 3, whereas doubles join 0 with 2.
        multiply_rows(0, 1, 0, 0.f, 1.f, &y_s, ones_s.data(), q, start_s, columns);
        EXPECT_EQ(y_s, (((q[0] + q[4]) + (q[1] + q[5])) + ((q[2] + q[6]) + (q[3] + q[7]))) + q[8]);
    }
}

} // namespace
