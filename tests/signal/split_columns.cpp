// Columns with real and imaginary parts in two arrays.
#include "signal/kernels/split_columns.h"
#include <complex>
#include <gtest/gtest.h>
#include <numbers>

namespace {

using namespace zqr;
using namespace zqr::signal;

// Transforms random columns into both output layouts and compares them with the defining sum, then
// repeats the transform in place.
template <class T, int N, int sign> void check()
{
    SCOPED_TRACE(testing::Message() << N << (sign == forward ? " forward " : " inverse ") << sizeof(T));
    // One vector of 16 bytes: 2 columns of double with stride 3, or 4 of float with stride 5.
    constexpr int columns = 16 / sizeof(T), stride = columns + 1;  // with a gap
    T re[N * stride], im[N * stride], out_re[N * stride], out_im[N * stride];
    Cx<T> out[N * stride];
    for (int i = 0; i < N * stride; i++) {
        re[i] = rand() % 2000 / T(1024) - 1;
        im[i] = rand() % 2000 / T(1024) - 1;
        // The 77 marks the outputs, so a write into the gap column shows up below.
        out[i] = {out_re[i] = out_im[i] = 77, 77};
    }
    transform_split_columns<N, sign>(TwoArrays<const T>{re, im}, stride, TwoArrays<T>{out_re, out_im}, stride);
    transform_split_columns<N, sign>(TwoArrays<const T>{re, im}, stride, Interleaved<Cx<T>>{out}, stride);
    for (int k = 0; k < N; k++) {
        for (int c = 0; c < stride; c++) {
            const int at = k * stride + c;
            EXPECT_TRUE(out[at].re == out_re[at] && out[at].im == out_im[at]);  // the layout changes no bit
            std::complex<double> sum = {77, 77};
            if (c < columns) sum = 0;
            // Reducing j * k modulo N keeps the angle within one turn, which keeps the reference
            // precise.
            for (int j = 0; j < N && c < columns; j++) {
                sum += std::complex<double>(re[j * stride + c], im[j * stride + c]) *
                       std::polar(1.0, sign * 2 * std::numbers::pi * (j * k % N) / N);
            }
            const double error = std::abs(sum - std::complex<double>(out_re[at], out_im[at]));
            EXPECT_LE(error, (sizeof(T) == 8 ? 4e-15 : 2e-6) * N);
        }
    }
    // This overwrites the input, so it has to come after the sums that read re and im.
    transform_split_columns<N, sign>(TwoArrays<const T>{re, im}, stride, TwoArrays<T>{re, im}, stride);
    for (int k = 0; k < N * stride; k += stride) EXPECT_TRUE(std::equal(re + k, re + k + columns, out_re + k));
}

// Takes the lengths as template arguments, because the kernel is instantiated for each N and sign.
template <int... N> void check_all(std::integer_sequence<int, N...>)
{
    ((check<double, N, forward>(), check<double, N, inverse>()), ...);
    ((check<float, N, forward>(), check<float, N, inverse>()), ...);
}

TEST(SplitColumns, AllLengths)
{
    check_all(std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32>{});
}

// Sums are grouped in one way only: 1e8 swallows what is added to it alone.
TEST(SplitColumns, OrderOfSums)
{
    float re[11][4] = {}, im[11][4] = {}, out[11][4], rest[11][4];
    re[0][0] = 3;
    for (int j = 1; j < 6; j++) re[j][0] = j == 4 ? 1e8f : 3;
    transform_split_columns<11, forward>(TwoArrays<const float>{re[0], im[0]}, 4, TwoArrays<float>{out[0], rest[0]}, 4);
    // Floats near 1e8 are 8 apart. Here 3 + 1e8 gives 1e8, adding 6 gives 1e8 + 8, and adding 6
    // again gives 1e8 + 16. Adding the threes to 1e8 one at a time would leave it at 1e8.
    EXPECT_EQ(out[0][0], ((3.f + 3.f) + (3.f + 1e8f)) + (3.f + 3.f));
}

} // namespace
