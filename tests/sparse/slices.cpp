/*
 * Tests the product of a matrix stored in slices with a vector. The first test builds the slices
 * by hand, runs the general kernel and those for heights 4 and 8 over two ranges of slices, and
 * compares with a dense product. The second goes through a handle: optimizing it creates the
 * sliced copy, changing a value drops it, and optimizing again must bring the new value into the
 * results.
 */
#include "../memory.h"
#include "handles.h"
#include <algorithm>
#include <cmath>

using namespace zqr;

namespace zqr {
#define OVERLOADS(l, T)                                                                                                \
    void multiply_4(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T, T)         \
        asm("zqr_sparse_" #l "_xESB_SpMV_4_i4_r7v");                                                                   \
    void multiply_8(int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T, T)         \
        asm("zqr_sparse_" #l "_xESB_SpMV_8_i4_r7v");                                                                   \
    void multiply(int, int, int, int, int, const T*, const int*, const int*, const int*, const T*, T*, int, T, T)      \
        asm("zqr_sparse_" #l "_xESB_SpMV_i4_r7v");                                                                     \
    int mv(int, T, sparse_handle*, int, int, int, const T*, T, T*) asm("zqr_sparse_" #l "_mv");
ZQR_SDCZ(OVERLOADS)
} // namespace zqr

namespace {

template <class T> class Slices : public testing::Test {};
using Types = testing::Types<float, double, Cx<float>, Cx<double>>;
TYPED_TEST_SUITE(Slices, Types);

TYPED_TEST(Slices, OfAnyHeight)
{
    using T = TypeParam;
    srand(8);
    const T alpha = T(2), beta = T(3);
    for (int height : {1, 2, 3, 4, 5, 8, 13, 32})
        for (int rows : {1, 4, 12, 33}) {
            SCOPED_TRACE(testing::Message() << rows << " rows in slices of " << height);
            // Rounded up, so the last slice may be partly empty: 33 rows in slices of 8 make 5
            // slices, the last with one row and 7 missing ones.
            const int columns = 6, slices = (rows + height - 1) / height;
            const auto a = random_matrix<T>(rows, columns, 50), x = random_matrix<T>(columns, 1, 100);
            const auto product = a * x;
            std::vector<int> start{1}, index;
            std::vector<T> values;
            // A slice is stored column by column, height values at a time, with zero-based columns
            // but one-based starts. At height 4, slice 0 has 6 columns and 24 values, so slice 1
            // starts at 25; odd slices leave out column 0 and have 20, so the next starts at 45.
            for (int s = 0; s < slices; s++) {
                // A column that no row has is a column of zeros; the rows that are missing must not be read.
                for (int j = s % 2; j < columns; j++)
                    for (int r = 0, i = s * height; r < height; r++, i++) {
                        // Missing rows get column -1 and NaN, so using them would spoil the result
                        // or read outside x.
                        index.push_back(i < rows ? j : -1);
                        values.push_back(i < rows ? a(i, j) : T(std::nan("")));
                    }
                start.push_back(index.size() + 1);
            }
            for (T scale : {beta, T(-0.)})
                for (int fixed : {0, 1}) {
                    if (fixed && height != 4 && height != 8) continue;
                    // A zero scale, here even a negative one, must overwrite y without reading it:
                    // NaN times zero would stay NaN.
                    std::vector<T> y(rows, scale == 0 ? T(std::nan("")) : T(5));
                    // The two calls share y, and each must touch the rows of its own slices only.
                    // With a single slice the first range is empty and is skipped.
                    for (auto [first, end] : {std::pair(0, slices / 2), {slices / 2, slices}}) {
                        if (first == end) continue;
                        const int *from = start.data(), *to = from + 1;
                        // The general kernel takes the height as its first argument and the fixed
                        // ones take none, hence the pack, which is either one value or empty.
                        const auto run = [&](auto kernel, auto... height) {
                            kernel(height..., first, end, rows, slices, values.data(), index.data(), from, to,
                                   x.values.data(), y.data(), 1, alpha, scale);
                        };
                        using Fixed = void(int, int, int, int, const T*, const int*, const int*, const int*, const T*,
                                           T*, int, T, T);
                        // An overloaded name cannot be passed as a value by itself, so it is
                        // wrapped in a lambda here and cast to the signature for T below.
                        if (!fixed) run([](auto... all) { multiply(all...); }, height);
                        else run(height == 4 ? (Fixed*)multiply_4 : (Fixed*)multiply_8);
                    }
                    for (int i = 0; i < rows; i++) {
                        T expected = alpha * product(i, 0);
                        // Odd slices were stored without column 0, so its share is taken out of
                        // the dense product.
                        if (i / height % 2) expected = expected - alpha * (a(i, 0) * x(0, 0));
                        if (!(scale == 0)) expected += scale * T(5);
                        ASSERT_TRUE(y[i] == expected);
                    }
                }
        }
}

TYPED_TEST(Slices, FollowTheHandle)
{
    using T = TypeParam;
    Sample<T> a(SPARSE_CSR, 1, 27, 9, 1, 97, true);
    const auto x = random_matrix<T>(9, 1, 100);
    // The first round uses the matrix as sampled, the second after one element has been changed to
    // 77.
    for (T value : {a.a(5, 3), T(77)}) {
        if (value == T(77)) {
            // The handle is one-based, so its element (6, 4) is (5, 3) in the dense copy, which
            // has to be changed along with it. The sliced copy must be gone at once, or a later
            // product would use the old value.
            ASSERT_EQ(set_value(a, 6, 4, value), SPARSE_SUCCESS);
            ASSERT_EQ(a->esb, nullptr);
            a.a(5, 3) = value;
        }
        zqr_sparse_set_mv_hint_i4_r7v(a, SPARSE_PLAIN, SPARSE_GENERAL, 0, 0, 10);
        ASSERT_EQ(zqr_sparse_optimize_i4_r7v(a), SPARSE_SUCCESS);
        // The sliced copy is made for elements of fewer than 16 bytes, so for every type here
        // except Cx<double>, whose product must be right without it.
        ASSERT_EQ(a->esb != nullptr, sizeof(T) < 16);
        std::vector<T> y(27);
        ASSERT_EQ(mv(SPARSE_PLAIN, T(1), a, SPARSE_GENERAL, 0, 0, x.values.data(), T(0), y.data()), SPARSE_SUCCESS);
        ASSERT_EQ(y, (a.a * x).values);
    }
    // The handle owns library memory and would otherwise live until the end of the test, after the
    // count is checked.
    a.handle.reset();
    EXPECT_EQ(memory::held, 0);
}

} // namespace
