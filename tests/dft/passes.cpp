// What a thread layer and other backends call: passes over lines, planes and arrays, and copies of strided lines.
#include "common/zqr.h"
#include "dft/dfti/node.h"
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

namespace {

using zqr::Cx, zqr::dft::DftNode, zqr::dft::DimensionKernel;
using Z = Cx<double>;
using C = Cx<float>;

// A contiguous range of positions for one thread: {3, 7} stands for 3 to 9. The tests choose
// shares that meet without a gap or an overlap.
struct Share {
    int first, count;
};

} // namespace

extern "C" {
// These take their integers by address. The tests pass the step within a line, then the step
// between lines, then the number of lines; the variants with a separate output take both steps for
// the input and then both for the output.
int zqr_dft_r7v_z2_c_dft(Z*, const int*, const int*, const int*, DimensionKernel, DftNode*, int*, void*);
int zqr_dft_r7v_z2_c_out_dft(const Z*, Z*, const int*, const int*, const int*, const int*, const int*, DimensionKernel,
                             DftNode*, int*, void*);
int zqr_dft_r7v_z2_r_dft(Z*, const int*, const int*, const int*, DimensionKernel, DftNode*, int*, void*);
int zqr_dft_r7v_ddz2_c_out_dft(const double*, Z*, const int*, const int*, const int*, const int*, const int*,
                               DimensionKernel, DftNode*, int*, void*);
int zqr_dft_r7v_dz2_c_dft(double*, const int*, const int*, const int*, DimensionKernel, DftNode*, int*, void*);
int zqr_dft_r7v_dz2_r_dft(double*, const int*, const int*, const int*, DimensionKernel, DftNode*, int*, void*);
int zqr_dft_r7v_xdzdft_out_mult(DftNode*, const double*, Z*, DimensionKernel, int, void*);
int zqr_dft_r7v_xdzzdft2d_tmp(const double*, Z*, const int*, const int*, const int*, int, Z*, DftNode*, void*);
int zqr_dft_r7v_ddz2_nd_out_par(const double*, Z*, const Share*, DimensionKernel, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_ddz1_nd_out_par(Z*, const Share*, const int*, DftNode*, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_zzd2_nd_out_par(const Z*, double*, const Share*, DimensionKernel, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_zzd1_nd_out_par(const Z*, Z*, const Share*, const int*, DftNode*, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_z2_nd_par(Z*, const Share*, DimensionKernel, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_z1_nd_par(Z*, const Share*, const int*, DftNode*, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_z2_nd_out_par(const Z*, Z*, const Share*, DimensionKernel, DimensionKernel, DftNode*, void*);
int zqr_dft_r7v_z1_nd_out_par(Z*, const Share*, const int*, DftNode*, DimensionKernel, DftNode*, void*);

void zqr_dft_r7v_gather_s_s(int, int, float*, int, const float*, int, int);
void zqr_dft_r7v_scatter_d_d(int, int, const double*, int, double*, int, int);
void zqr_dft_r7v_gather_c_c(int, int, C*, int, const C*, int, int);
void zqr_dft_r7v_gather_d_z(int, int, Z*, int, const double*, int, int);
void zqr_dft_r7v_scatter_s_c(int, int, const C*, int, float*, int, int);
void zqr_dft_r7v_gather_dd_dd(int, int, double*, double*, int, const double*, const double*, int, int);
void zqr_dft_r7v_dft_row_ddcopy_6(const double*, const int*, const int*, int, double*);
void zqr_dft_r7v_dft_row_scopy_back_5(float*, const int*, const int*, const C*);
void zqr_dft_r7v_dft_ccopy(const int*, const C*, const int*, C*, const int*);
void zqr_dft_r7v_dft_dscal(const int*, const double*, double*, const int*);
}

namespace {

// Adds 1 to every element of the line; fails when the budget is used up.
int budget;
// It walks adjacent elements and ignores the strides of the node, so a pass has to bring a strided
// line together before the call and spread it afterwards. A call that fails leaves its line alone,
// hence the budget is also the number of lines that get changed. in and out may be the same.
template <class T> int add_one(void* in, void* out, DftNode* d, void*)
{
    if (budget-- <= 0) return DFTI_ZQR_INTERNAL_ERROR;
    for (int i = 0; i < d->length; i++) ((T*)out)[i] = ((T*)in)[i] + T(1);
    return 0;
}

// add_one changes real parts only, so for an array that began with zeros this is the number of
// additions made.
double sum(const std::vector<Z>& x)
{
    return std::accumulate(x.begin(), x.end(), 0.0, [](double s, Z z) { return s + z.re; });
}

TEST(Passes, Lines)
{
    // The lengths differ to show which node a pass goes by: the one over columns works with first
    // and its 5 elements, the one over rows with the next dimension and its 3.
    DftNode second = {}, first = {};
    first.next_dimension = &second;
    first.length = 5;
    second.length = 3;
    int status;
    for (int stride : {1, 2}) {
        for (int failing : {0, 1}) {
            std::vector<Z> x(200, Z(0));
            const int dist = 20, count = 7;
            // With a budget of 3 the fourth of seven lines fails. Three lines of 5 give a sum of
            // 15 instead of 35, the third line is complete up to its last element, and the fourth
            // still holds 0.
            budget = failing ? 3 : 100;
            zqr_dft_r7v_z2_c_dft(x.data(), &stride, &dist, &count, add_one<Z>, &first, &status, nullptr);
            EXPECT_EQ(status, failing ? DFTI_ZQR_INTERNAL_ERROR : 0);
            EXPECT_EQ(sum(x), failing ? 15 : 35);
            EXPECT_EQ(x[2 * dist + 4 * stride].re, 1);
            EXPECT_EQ(x[3 * dist].re, !failing);
        }
    }
    budget = 100;
    std::vector<Z> x(60, Z(0));
    // Now the lines lie side by side, with their elements 20 apart. 19 lines of 3 elements give
    // 57, and the last column, at 19, 39 and 59, belongs to no line.
    const int dist = 1, stride = 20, count = 19, none = -1;
    zqr_dft_r7v_z2_r_dft(x.data(), &dist, &stride, &count, add_one<Z>, &first, &status, nullptr);
    EXPECT_EQ(sum(x), 57);
    EXPECT_EQ(x[19].re + x[39].re + x[59].re, 0);
    // A negative count means no lines: the status is still set, to 0, and the array stays as it
    // is.
    zqr_dft_r7v_z2_c_dft(x.data(), &dist, &stride, &none, add_one<Z>, &first, &status, nullptr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(sum(x), 57);

    // From lines of their own to interleaved ones.
    std::vector<Z> y(60, Z(0)), expected = y;
    std::iota(x.begin(), x.end(), 0);
    const int lines = 4, apart = 7;
    for (int line = 0; line < lines; line++)
        for (int i = 0; i < first.length; i++) expected[line + i * apart] = Z(line * apart + i + 1);
    zqr_dft_r7v_z2_c_out_dft(x.data(), y.data(), &dist, &apart, &apart, &dist, &lines, add_one<Z>, &first, &status,
                             nullptr);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(y, expected);
}

// An odd real line of n numbers has a spectrum of n + 1, an even one of n + 2: nothing beyond them may change.
TEST(Passes, RealLinesKeepTheirPlace)
{
    const int stride = 2, dist = 30, count = 2, one = 1;
    for (int n : {7, 8}) {
        DftNode d = {};
        d.length = n;
        d.packed_format = DFTI_CCS_FORMAT;
        // In real numbers: 8 for n = 7 and 10 for n = 8.
        const int spectrum = n / 2 * 2 + 2;
        std::vector<double> x(60, 5);
        // It ignores the input and writes one whole spectrum of ones, so counting the ones tells
        // how many numbers the pass has put back.
        const DimensionKernel fill = [](void*, void* out, DftNode* d, void*) {
            std::fill_n((double*)out, d->length / 2 * 2 + 2, 1);
            return 0;
        };
        int status;
        zqr_dft_r7v_dz2_c_dft(x.data(), &stride, &dist, &count, fill, &d, &status, nullptr);
        EXPECT_EQ(std::count(x.begin(), x.end(), 1), 2 * spectrum);
        std::vector<Z> y(60, Z(5));
        // Two spectra of n / 2 + 1 complex numbers each are together as many as `spectrum`: 2 * 4
        // = 8 for n = 7.
        zqr_dft_r7v_ddz2_c_out_dft(x.data(), y.data(), &one, &dist, &stride, &dist, &count, fill, &d, &status, nullptr);
        EXPECT_EQ(std::count(y.begin(), y.end(), Z(1, 1)), spectrum);
    }
}

// In place, where results may lie on lines that are still to be read.
TEST(Passes, RealBatchInPlace)
{
    const int n = 6, count = 5;
    DftNode d = {};
    d.length = n;
    d.placement = DFTI_INPLACE;
    // The real lines are interleaved: element i of a line is at line + 5 * i, and the next line
    // starts one number further.
    d.in_stride = count;
    d.input_distance = 1;
    const DimensionKernel spread = [](void* in, void* out, DftNode* d, void*) {
        double x[n];
        // The line is copied first because in and out may be the same memory, where writing a
        // complex number would cover the next real one.
        memcpy(x, in, sizeof x);
        for (int k = 0; k < d->length / 2 + 1; k++) ((Z*)out)[k] = Z(x[k], -1);
        return 0;
    };
    // Room for five spectra of 4 complex numbers, which is more than the 30 reals need. The
    // numbers equal their own positions, so element k of a line becomes the complex number at that
    // same position.
    std::vector<double> x(2 * count * (n / 2 + 1));
    std::iota(x.begin(), x.end(), 0);
    EXPECT_EQ(zqr_dft_r7v_xdzdft_out_mult(&d, x.data(), (Z*)x.data(), spread, count, nullptr), 0);
    for (int i = 0; i < count * (n / 2 + 1); i++) EXPECT_EQ(((Z*)x.data())[i], Z(i, -1));

    budget = 100;
    DftNode first = {};
    first.next_dimension = &d;
    // Each row has 8 reals, of which the first 6 are taken as 3 complex columns. add_one<Z>
    // changes the real part of each, so the even places below 6 become 1, while places 6 and 7
    // stay 0.
    const int dist = 1, stride = 8, pairs = 3;
    int status;
    std::vector<double> y(8 * n, 0);
    zqr_dft_r7v_dz2_r_dft(y.data(), &dist, &stride, &pairs, add_one<Z>, &first, &status, nullptr);
    for (int i = 0; i < 8 * n; i++) EXPECT_EQ(y[i], i % 8 < 6 && i % 2 == 0);
}

// A real array of three dimensions, its planes and then the rest, as threads do it.
TEST(Passes, RealArrayInShares)
{
    // The last dimension of 9 reals has a spectrum of m = 9 / 2 + 1 = 5 numbers, which makes 5 * 6
    // * 5 = 150 in all.
    const int n[3] = {5, 6, 9}, third = 2, m = 5, total = 270, spectrum = 150;
    const int reals[4] = {0, 54, 9, 1}, complexes[4] = {0, 30, 5, 1};
    std::vector<double> x(total), back(total);
    for (double& v : x) v = rand() % 100;
    std::vector<Z> expected(spectrum), y(spectrum), z(spectrum);
    // The order matters: the forward round fills `expected`, which the backward round takes as its
    // input.
    for (bool backward : {false, true}) {
        DFTI_DESCRIPTOR_HANDLE h;
        ASSERT_EQ(DftiCreateDescriptor(&h, DFTI_DOUBLE, DFTI_REAL, 3, n), 0);
        DftiSetValue(h, DFTI_CONJUGATE_EVEN_STORAGE, DFTI_COMPLEX_COMPLEX);
        DftiSetValue(h, DFTI_PLACEMENT, DFTI_NOT_INPLACE);
        DftiSetValue(h, DFTI_INPUT_STRIDES, backward ? complexes : reals);
        DftiSetValue(h, DFTI_OUTPUT_STRIDES, backward ? reals : complexes);
        DftiSetValue(h, DFTI_BACKWARD_SCALE, 1.0 / total);
        ASSERT_EQ(DftiCommitDescriptor(h), 0);
        auto* node = (DftNode*)h;
        // The last node of the chain is the dimension that runs across the planes.
        DftNode* d = node->next_dimension->next_dimension;
        std::vector<char> work(node->work_size + 64);
        if (!backward) {
            ASSERT_EQ(DftiComputeForward(h, x.data(), expected.data()), 0);
            // The five planes are split as 2 and 3. All of them must be finished before the next
            // loop, whose lines run through every plane.
            for (Share s : {Share{0, 2}, Share{2, 3}})
                zqr_dft_r7v_ddz2_nd_out_par(x.data(), y.data(), &s, nullptr, nullptr, node, work.data());
            // The lines across the planes are shared by rows, 4 and 2 of the 6, and transformed in
            // place in y.
            for (Share s : {Share{0, 4}, Share{4, 2}}) {
                zqr_dft_r7v_ddz1_nd_out_par(y.data(), &s, &third, node, d->kernels[zqr::dft::double_complex][0], d,
                                            work.data());
            }
            for (int i = 0; i < spectrum; i++) EXPECT_NEAR(y[i].re, expected[i].re, 1e-10);
            // One plane by itself, for comparison with the share of one plane below. y is handed
            // over here as well, so it is filled again only afterwards.
            zqr_dft_r7v_xdzzdft2d_tmp(x.data(), z.data(), &reals[3], &reals[2], &complexes[3], 0, y.data(), node,
                                      work.data());
            Share one = {0, 1};
            zqr_dft_r7v_ddz2_nd_out_par(x.data(), y.data(), &one, nullptr, nullptr, node, work.data());
            for (int i = 0; i < m * n[1]; i++) EXPECT_NEAR(y[i].im, z[i].im, 1e-10);
        } else {
            // Backward the steps are reversed: first the lines across the planes, from `expected`
            // into y, then the planes, from y into real numbers. The scale of 1 / 270 brings back
            // x itself.
            for (Share s : {Share{0, 4}, Share{4, 2}}) {
                zqr_dft_r7v_zzd1_nd_out_par(expected.data(), y.data(), &s, &third, node,
                                            d->kernels[zqr::dft::double_complex][1], d, work.data());
            }
            for (Share s : {Share{0, 2}, Share{2, 3}})
                zqr_dft_r7v_zzd2_nd_out_par(y.data(), back.data(), &s, nullptr, nullptr, node, work.data());
            for (int i = 0; i < total; i++) EXPECT_NEAR(back[i], x[i], 1e-10);
        }
        DftiFreeDescriptor(&h);
    }
}

// Threads with uneven shares visit every position once.
TEST(Passes, ArraysInShares)
{
    const int n[4] = {4, 3, 5, 2}, total = 120;
    DftNode d[4] = {};
    // The strides become 1, 4, 12 and 60: the first dimension is the densest.
    for (int k = 0, stride = 1; k < 4; stride *= n[k++]) {
        d[k].length = n[k];
        d[k].in_stride = d[k].out_stride = stride;
        d[k].next_dimension = k < 3 ? &d[k + 1] : nullptr;
    }
    budget = 1000;
    std::vector<Z> x(total, Z(0));
    // A plane is 4 * 3 = 12 elements, so there are 10 planes, split as 3 and 7. Both kernels of a
    // plane add 1, which gives 2 everywhere; an element missed or visited twice would differ.
    for (Share s : {Share{0, 3}, Share{3, 7}})
        EXPECT_EQ(zqr_dft_r7v_z2_nd_par(x.data(), &s, add_one<Z>, add_one<Z>, d, nullptr), 0);
    EXPECT_EQ(x, std::vector<Z>(total, Z(2)));
    for (int k = 0; k < 4; k++) {
        // A position stands for a whole row along the first dimension, or along the second when
        // the first is being transformed. For k = 0 to 3 that makes 10, 10, 6 and 15 positions.
        const int positions = total / n[k] / n[k == 0];
        for (Share s : {Share{0, 1}, Share{1, positions - 1}})
            zqr_dft_r7v_z1_nd_par(x.data(), &s, &k, d, add_one<Z>, &d[k], nullptr);
        EXPECT_EQ(x, std::vector<Z>(total, Z(3 + k)));
    }

    // The same into every other place of a second array.
    for (DftNode& dimension : d) dimension.out_stride *= 2;
    // The places between the results are expected to remain 0, so a write into the gaps is noticed
    // too.
    std::vector<Z> y(2 * total, Z(0)), expected = y;
    const auto expect = [&](int value) {
        for (int i = 0; i < total; i++) expected[2 * i] = Z(value);
        EXPECT_EQ(y, expected);
    };
    budget = 1000;
    for (Share s : {Share{0, 3}, Share{3, 7}})
        EXPECT_EQ(zqr_dft_r7v_z2_nd_out_par(x.data(), y.data(), &s, add_one<Z>, add_one<Z>, d, nullptr), 0);
    // The source still holds the 6 from the passes above, and the output has 6 + 2 = 8.
    EXPECT_EQ(x, std::vector<Z>(total, Z(6)));
    expect(8);
    // The planes have already covered dimensions 0 and 1. What is left runs in place in y, by the
    // output strides, and adds 1 for each dimension: 9, then 10.
    for (int k = 2; k < 4; k++) {
        for (Share s : {Share{0, 1}, Share{1, total / n[k] / n[0] - 1}})
            zqr_dft_r7v_z1_nd_out_par(y.data(), &s, &k, d, add_one<Z>, &d[k], nullptr);
        expect(7 + k);
    }
}

TEST(Moves, AnyShape)
{
    for (int n : {0, 1, 5, 8}) {
        for (int m : {1, 3, 8, 16}) {
            for (int dist : {1, 40}) {
                // Either the lines are adjacent and their elements 17 apart, enough for 16 lines,
                // or the lines are 40 apart and their elements 2. In both cases no two elements
                // share a place.
                const int stride = dist == 1 ? 17 : 2;
                // Rows are 9 long while n is at most 8, so at least one element after each line
                // must keep its -1.
                std::vector<C> x(800), rows(200, C(-1));
                for (size_t i = 0; i < x.size(); i++) x[i] = C(i, 0.5f);
                zqr_dft_r7v_gather_c_c(n, m, rows.data(), 9, x.data(), stride, dist);
                for (int v = 0; v < m; v++) {
                    for (int i = 0; i < 9; i++) EXPECT_EQ(rows[v * 9 + i], i < n ? x[v * dist + i * stride] : C(-1));
                }
                std::vector<float> y(2000, -1);
                // These steps count single floats; the odd one shows that pairs need not start at
                // a multiple of their size. The imaginary 0.5 occurs nowhere else, so n * m of
                // them means that no pair was lost or overwritten.
                zqr_dft_r7v_scatter_s_c(n, m, rows.data(), 9, y.data(), 2 * stride + 1, 2 * dist);
                EXPECT_EQ(std::count(y.begin(), y.end(), 0.5f), n * m);
                // Without elements there is no last one, and the index could become negative.
                if (n) EXPECT_EQ(y[(m - 1) * 2 * dist + (n - 1) * (2 * stride + 1)], rows[(m - 1) * 9 + n - 1].re);
            }
        }
    }
}

TEST(Moves, Kinds)
{
    double x[40], re[12], im[12];
    std::iota(x, x + 40, 0);
    Z pairs[2];
    // A step may be negative, and here it counts doubles: the pairs start at x[9] and then x[6].
    zqr_dft_r7v_gather_d_z(2, 1, pairs, 0, x + 9, -3, 0);
    EXPECT_TRUE(pairs[0] == Z(9, 10) && pairs[1] == Z(6, 7));
    zqr_dft_r7v_gather_dd_dd(2, 2, re, im, 2, x, x + 20, 5, 1);
    EXPECT_EQ((std::vector<double>{re[0], re[1], re[2], re[3], im[3]}), (std::vector<double>{0, 5, 1, 6, 26}));

    const int one = 1, three = 3, zero = 0, seven = 7, none = -1;
    // Nothing moves.
    zqr_dft_r7v_gather_s_s(none, 4, nullptr, 9, nullptr, 5, 1);
    zqr_dft_r7v_scatter_d_d(none, 4, nullptr, 9, nullptr, 5, 1);
    zqr_dft_r7v_dft_row_ddcopy_6(x, &seven, &none, 2, nullptr);

    zqr_dft_r7v_dft_row_ddcopy_6(x, &seven, &one, 2, re);  // also a single row
    for (int j = 0; j < 6; j++) EXPECT_EQ(re[2 * j], x[j]);
    const C block[5] = {C(1, 2), C(3, 4), C(5, 6), C(7, 8), C(9, 10)};
    float row[12] = {};
    // Five complex numbers fill ten floats of the row, and the one after them must stay 0.
    zqr_dft_r7v_dft_row_scopy_back_5(row, &seven, &one, block);
    EXPECT_EQ(memcmp(row, block, sizeof block), 0);
    EXPECT_EQ(row[10], 0);

    C to[3] = {};
    // With a destination step of zero this copy writes nothing.
    zqr_dft_r7v_dft_ccopy(&three, block, &one, to, &zero);
    EXPECT_EQ(to[0], C(0));
    const double half = 0.5;
    // With a step of zero the scaling does run, three times on the same element: 8, 4, 2, 1.
    zqr_dft_r7v_dft_dscal(&three, &half, x + 8, &zero);
    EXPECT_EQ(x[8], 1);
}

} // namespace
